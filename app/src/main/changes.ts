// What follows a change of a document, whoever made it: a window, the menu, a script, another program.

import type { DesktopWindow } from '../desktop/desktop.ts'
import { keepUnsavedSoon } from './recovery.ts'
import type { Shell } from './shell.ts'

/** Call it after every change. All windows look at the document anew, except `by`, which has changed it and knows. */
export function afterChange(shell: Shell, documentId: string, by?: DesktopWindow): void {
  shell.windows.broadcastDocumentChanged(documentId, by)
  followUp(shell, documentId)
}

function followUp(shell: Shell, documentId: string): void {
  shell.indexing.follow(documentId)
  keepUnsavedSoon(shell, documentId)
  shell.buildMenu() // Undo names the next step.
}

/** Call it instead when the document's own window has to show it from the beginning. */
export function afterReplacement(shell: Shell, documentId: string): void {
  shell.windows.notifyDocumentOpened(documentId)
  afterChange(shell, documentId, shell.windows.windowForDoc(documentId))
}

/** Call it instead after what a link or a request of the bridge changed: no other window is told. */
export function refreshDocument(shell: Shell, documentId: string): void {
  shell.windows.notifyDocumentOpened(documentId)
  followUp(shell, documentId)
}

/** Goes one step back or forward in the focused document. What is being typed there counts as its last change. */
export async function step(shell: Shell, direction: 'undo' | 'redo'): Promise<void> {
  const { store, windows } = shell
  const documentId = windows.focusedDocId()
  if (!documentId) return
  await windows.commitEdits(documentId)
  if (store[direction](documentId)) afterChange(shell, documentId)
}
