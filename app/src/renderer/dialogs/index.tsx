// The dialogs of the library window by name. The store says which one is open; its code is loaded when it first opens.

import { lazy, Suspense, type ComponentType } from 'react'
import type { UnbuiltDialog } from '#core/shared/unbuilt.ts'
import { useStore, type DialogName, type OpenDialog } from '../state/store.ts'

export interface DialogProps extends Omit<OpenDialog, 'name'> {
  onClose: () => void
}

const DIALOGS: Record<Exclude<DialogName, UnbuiltDialog>, ComponentType<DialogProps>> = {
  findReplace: lazy(async () => ({ default: (await import('./FindReplace.tsx')).FindReplace })),
  findDuplicates: lazy(async () => ({ default: (await import('./FindDuplicates.tsx')).FindDuplicates })),
  findBrokenLinks: lazy(async () => ({ default: (await import('./BrokenLinks.tsx')).BrokenLinks })),
  editMacros: lazy(async () => ({ default: (await import('./MacroEditor.tsx')).MacroEditor })),
  scriptConsole: lazy(async () => ({ default: (await import('./ScriptConsole.tsx')).ScriptConsole })),
  smartGroup: lazy(async () => ({ default: (await import('./SmartGroupDialog.tsx')).SmartGroupDialog })),
}

export function Dialogs() {
  const dialog = useStore(state => state.dialog)
  const onClose = useStore(state => state.closeDialog)
  if (!dialog || !(dialog.name in DIALOGS)) return null
  const { name, ...about } = dialog
  const Dialog = DIALOGS[name as keyof typeof DIALOGS]
  return (
    <Suspense>
      <Dialog key={JSON.stringify(dialog)} {...about} onClose={onClose} />
    </Suspense>
  )
}
