// The dialogs of the library window by name. The store says which one is open; its code is loaded when it first opens.

import { useEffect, useState, type ComponentType } from 'react'
import { ErrorBoundary } from '../parts/ErrorBoundary.tsx'
import { Modal } from '../parts/Modal.tsx'
import { useStore, type DialogName, type OpenDialog } from '../state/store.ts'

export interface DialogProps extends Omit<OpenDialog, 'name'> {
  onClose: () => void
}

/** As React's own, but the dialog is there as soon as its code is: that one keeps the user waiting for 0.3 s. */
function lazy(load: () => Promise<{ default: ComponentType<DialogProps> }>): ComponentType<DialogProps> {
  let Loaded: ComponentType<DialogProps> | undefined
  return function Lazy(props) {
    const [, setReady] = useState(false)
    useEffect(() => {
      if (Loaded) return
      load().then(
        module => {
          Loaded = module.default
          setReady(true)
        },
        // An update has taken the file away: the box around the dialog says so.
        (error: unknown) =>
          setReady(() => {
            throw error
          }),
      )
    }, [])
    return Loaded && <Loaded {...props} />
  }
}

const DIALOGS: Record<DialogName, ComponentType<DialogProps>> = {
  online: lazy(async () => ({ default: (await import('./OnlineSearch.tsx')).OnlineSearch })),
  findReplace: lazy(async () => ({ default: (await import('./FindReplace.tsx')).FindReplace })),
  findDuplicates: lazy(async () => ({ default: (await import('./FindDuplicates.tsx')).FindDuplicates })),
  findBrokenLinks: lazy(async () => ({ default: (await import('./BrokenLinks.tsx')).BrokenLinks })),
  editMacros: lazy(async () => ({ default: (await import('./MacroEditor.tsx')).MacroEditor })),
  scriptConsole: lazy(async () => ({ default: (await import('./ScriptConsole.tsx')).ScriptConsole })),
  preferences: lazy(async () => ({ default: (await import('./Preferences.tsx')).Preferences })),
  pdfReview: lazy(async () => ({ default: (await import('./PdfReviewDialog.tsx')).PdfReviewDialog })),
  oaReview: lazy(async () => ({ default: (await import('./OaPdfReview.tsx')).OaPdfReview })),
  smartGroup: lazy(async () => ({ default: (await import('./SmartGroupDialog.tsx')).SmartGroupDialog })),
}

export function Dialogs() {
  const dialog = useStore(state => state.dialog)
  const onClose = useStore(state => state.closeDialog)
  if (!dialog) return null
  const { name, ...about } = dialog
  const Dialog = DIALOGS[name]
  return (
    <ErrorBoundary
      key={JSON.stringify(dialog)}
      frame={message => (
        <Modal title="Quireworks" onClose={onClose}>
          {message}
        </Modal>
      )}
    >
      <Dialog {...about} onClose={onClose} />
    </ErrorBoundary>
  )
}
