// What follows a change of a document, whoever made it: a window, the menu, a script, another program.

import type { DesktopWindow } from '../desktop/desktop.ts'
import type { Shell } from './shell.ts'

/** Call it after every change. All windows look at the document anew, except `by`, which has changed it and knows. */
export function afterChange({ windows, indexing, buildMenu }: Shell, documentId: string, by?: DesktopWindow): void {
  windows.broadcastDocumentChanged(documentId, by)
  indexing.follow(documentId)
  buildMenu() // Undo names the next step.
}

/** Call it instead when the document's own window has to show it from the beginning. */
export function afterReplacement(shell: Shell, documentId: string): void {
  shell.windows.notifyDocumentOpened(documentId)
  afterChange(shell, documentId, shell.windows.windowForDoc(documentId))
}

/** Call it instead after what a link or a request of the bridge changed: no other window is told. */
export function refreshDocument({ windows, indexing, buildMenu }: Shell, documentId: string): void {
  windows.notifyDocumentOpened(documentId)
  indexing.follow(documentId)
  buildMenu()
}

/** Goes one step back or forward in the focused document. What is being typed there counts as its last change. */
export async function step(shell: Shell, direction: 'undo' | 'redo'): Promise<void> {
  const { store, windows } = shell
  const documentId = windows.focusedDocId()
  if (!documentId) return
  await windows.commitEdits(documentId)
  if (store[direction](documentId)) afterChange(shell, documentId)
}
