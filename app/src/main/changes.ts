// What follows a change of a document, whoever made it: a window, the menu, a script, another program.

import type { DesktopWindow } from '../desktop/desktop.ts'
import { fireDocumentChange } from './automation/scriptRuns.ts'
import type { Shell } from './shell.ts'

/**
 * Call it after every change. The document's change hooks run; then windows look at it anew, except `by`, which has
 * changed it and knows.
 */
export function afterChange(shell: Shell, documentId: string, by?: DesktopWindow): void {
  const changedMore = fireDocumentChange(shell, documentId)
  showChange(shell, documentId, changedMore ? undefined : by)
}

/** The same without change hooks. After an undo they would do at once what was undone; what a script did they ignore. */
export function showChange({ windows, indexing, buildMenu }: Shell, documentId: string, by?: DesktopWindow): void {
  windows.broadcastDocumentChanged(documentId, by)
  indexing.follow(documentId)
  buildMenu() // Undo names the next step.
}

/** Call it instead when the document's own window has to show it from the beginning. */
export function afterReplacement(shell: Shell, documentId: string): void {
  shell.windows.notifyDocumentOpened(documentId)
  showChange(shell, documentId, shell.windows.windowForDoc(documentId))
}

/** Goes one step back or forward in the focused document. What is being typed there counts as its last change. */
export async function step(shell: Shell, direction: 'undo' | 'redo'): Promise<void> {
  const { store, windows } = shell
  const documentId = windows.focusedDocId()
  if (!documentId) return
  await windows.commitEdits(documentId)
  if (store[direction](documentId)) showChange(shell, documentId)
}

/** Call it after what a link or a request of the bridge changed: no other window is told. */
export function refreshDocument({ windows, buildMenu }: Shell, documentId: string): void {
  windows.notifyDocumentOpened(documentId)
  buildMenu()
}
