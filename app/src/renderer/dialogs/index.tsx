// The dialogs of the library window by name. The store says which one is open; its code is loaded when it first opens.

import type { ComponentType } from 'react'
import { ErrorBoundary } from '../parts/ErrorBoundary.tsx'
import { lazy } from '../parts/lazy.tsx'
import { Modal } from '../parts/Modal.tsx'
import { useStore, type DialogName, type OpenDialog } from '../state/store.ts'

/**
 * Draws the dialog that the store holds as open, or nothing when there is none. The name picks a
 * component from a table of lazily imported ones, and the remaining details of the open dialog are
 * passed on as props together with the store's close action. An error boundary around it shows a
 * failure in a modal that can still be closed.
 */
export interface DialogProps extends Omit<OpenDialog, 'name'> {
  onClose: () => void
}

/**
 * Typed as a full record, so a new dialog name does not compile until it has an entry here.
 */
const DIALOGS: Record<DialogName, ComponentType<DialogProps>> = {
  online: lazy(async () => (await import('./OnlineSearch.tsx')).OnlineSearch),
  findReplace: lazy(async () => (await import('./FindReplace.tsx')).FindReplace),
  findDuplicates: lazy(async () => (await import('./FindDuplicates.tsx')).FindDuplicates),
  findBrokenLinks: lazy(async () => (await import('./BrokenLinks.tsx')).BrokenLinks),
  editMacros: lazy(async () => (await import('./MacroEditor.tsx')).MacroEditor),
  scriptConsole: lazy(async () => (await import('./ScriptConsole.tsx')).ScriptConsole),
  preferences: lazy(async () => (await import('./Preferences.tsx')).Preferences),
  pdfReview: lazy(async () => (await import('./PdfReviewDialog.tsx')).PdfReviewDialog),
  oaReview: lazy(async () => (await import('./OaPdfReview.tsx')).OaPdfReview),
  smartGroup: lazy(async () => (await import('./SmartGroupDialog.tsx')).SmartGroupDialog),
}

export function Dialogs() {
  const dialog = useStore(state => state.dialog)
  const onClose = useStore(state => state.closeDialog)
  if (!dialog) return null
  const { name, ...about } = dialog
  const Dialog = DIALOGS[name]
  // The key covers the name and all details, so opening the same dialog for another group starts
  // with fresh state and a reset boundary.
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
