// The commands that read and write a library's file and ask the user on the way: open, new, save as, revert, text
// encodings, and selecting what a LaTeX document cites.

import { readFileSync, writeFileSync } from 'node:fs'
import { basename } from 'node:path'
import type { AuxSelection } from '#core/shared/contract.ts'
import { afterReplacement } from './changes.ts'
import type { Handlers } from './handlers.ts'
import { saveWithEncodingGuard } from './saveGuard.ts'
import { t } from './texts.ts'
import { ask, report, reportFailure, type Shell } from './shell.ts'
import { encodingLabel } from './store/encodings.ts'

export const BIBTEX_FILES = { name: 'BibTeX', extensions: ['bib'] }
const ALL_FILES = { name: 'All Files', extensions: ['*'] }

/**
 * Some requests are answered when the work is done, others as soon as it has begun. The
 * `satisfies` check holds every handler to its contract while keeping its own exact type.
 */
export function libraryRequests(shell: Shell) {
  const { windows } = shell
  return {
    openDocument: ({ path }) => windows.openPath(path),
    closeDocument: request => {
      // The answer is held until the menu is rebuilt. The Window menu lists the open libraries, so
      // it has to be built after the close, or it would still show this one.
      const closed = windows.closeDocument(request)
      shell.buildMenu()
      return closed
    },
    openDialog: () => inBackground(showOpenDialog(shell)),
    newDocument: () => inBackground(newDocument(shell)),
    openEditor: ({ documentId, itemId }) => {
      windows.openEntry('editor', documentId, itemId)
      return { ok: true }
    },
    openAnnotation: ({ documentId, itemId }) => {
      windows.openEntry('annotation', documentId, itemId)
      return { ok: true }
    },
    async saveDocument({ documentId, targetPath }) {
      await shell.scripts.idle(documentId) // what a script has done by half is not for the file
      return saveWithEncodingGuard(shell, documentId, targetPath, windows.windowForDoc(documentId))
    },
    selectFromAux: request => selectFromAux(shell, request),
  } satisfies Partial<Handlers>
}

/**
 * Answers before the work has ended, so `ok` tells the page that a dialog was started, not that a
 * library was opened. The catch is needed because nobody awaits the promise: a late failure would
 * otherwise be an unhandled rejection.
 */
function inBackground(work: Promise<void>): { ok: boolean } {
  work.catch((failure: unknown) => console.error('[open] failed:', failure))
  return { ok: true }
}

export async function showOpenDialog({ desktop, windows }: Shell): Promise<void> {
  const parent = windows.dialogParent()
  // Takes the first chosen path. An empty list, as when nothing was chosen, leaves `path`
  // undefined and nothing is opened.
  const [path] = await desktop.openDialog({
    parent,
    title: t('dialog.openTitle'),
    filters: [BIBTEX_FILES, ALL_FILES],
  })
  if (path) windows.openOrReport(path)
}

/**
 * Puts an empty file on the disk first and then opens it like an existing one, so the new library
 * has a path from the start.
 */
export async function newDocument(shell: Shell): Promise<void> {
  const { desktop, windows } = shell
  const parent = windows.dialogParent()
  const path = await desktop.saveDialog({
    parent,
    title: t('dialog.newBibTitle'),
    defaultPath: 'Untitled.bib',
    filters: [BIBTEX_FILES],
  })
  if (!path) return
  try {
    // Has to come before the write, which would empty the file of a library that is open. Its
    // result isn't used, so it can stop the next steps only by throwing into the catch below.
    windows.refuseOpenFile(path)
    writeFileSync(path, '')
    windows.openPath(path)
  } catch (failure) {
    reportFailure(shell, t('dialog.couldNotCreate'), failure)
  }
}

/** Sends what is being typed in the document's windows, then has its page save as its own Save does. */
export async function saveFocused({ windows }: Shell): Promise<void> {
  const documentId = windows.focusedDocId()
  if (!documentId) return
  // Awaited so that the text still in an input field has arrived before the page is told to save.
  // Sent the other way round, the save could miss the last words typed.
  await windows.commitEdits(documentId)
  windows.notify(windows.windowForDoc(documentId), 'menuCommand', 'save')
}

export async function saveDocumentAs(shell: Shell): Promise<void> {
  const { desktop, store, windows } = shell
  // The library and its window are settled before the dialog opens. Whatever gets the focus while
  // the user picks a name, this library is the one saved.
  const documentId = windows.focusedDocId()
  const window = windows.windowForDoc(documentId)
  if (!documentId || !window) return
  const path = await desktop.saveDialog({
    parent: window,
    title: t('dialog.saveAsTitle'),
    defaultPath: store.documentPath(documentId),
    filters: [BIBTEX_FILES],
  })
  if (!path) return
  try {
    await windows.commitEdits(documentId)
    const saved = await saveWithEncodingGuard(shell, documentId, path, window)
    // The user can still turn back at the encoding question. Then the list of recent files and the
    // windows stay as they were.
    if (saved.cancelled) return
    // Uses the path that the save reports, not the one that the dialog gave.
    desktop.addRecent(saved.path)
    afterReplacement(shell, documentId)
  } catch (failure) {
    reportFailure(shell, t('dialog.couldNotSave'), failure, window)
  }
}

export async function revertToSaved(shell: Shell): Promise<void> {
  const { store, windows } = shell
  const documentId = windows.focusedDocId()
  const window = windows.windowForDoc(documentId)
  if (!documentId || !window) return
  const answer = await ask(shell, {
    parent: window,
    message: t('dialog.revertConfirm'),
    detail: t('dialog.revertDetail'),
    buttons: [t('dialog.revert'), t('common.cancel')],
    default: 0,
    cancel: 1,
  })
  // The answer is the index of the button, so 0 is the revert. The library may have been closed
  // while the question stood open, hence the second look at the store before its path is read.
  if (answer !== 0 || !store.has(documentId)) return
  const path = store.documentPath(documentId)
  try {
    // Loads the file into the same window, in place of what that window shows.
    windows.loadDocumentInto(window, path)
  } catch (failure) {
    reportFailure(shell, t('dialog.couldNotOpen', { path }), failure, window)
  }
}

/** Reads the focused document's file again, as one in another encoding. */
export async function reinterpretEncoding(shell: Shell, encoding: string): Promise<void> {
  const { store, windows } = shell
  const documentId = windows.focusedDocId()
  if (!documentId) return
  // While there is an open doubt about the encoding, the one named by the doubt counts as the
  // current one. Otherwise it is the encoding the document has.
  const readAs = store.openDoubt(documentId)?.encoding ?? store.documentEncoding(documentId)
  // Choosing the encoding in which the file was read needs no second reading, so unsaved changes
  // stay and no question is asked.
  if (readAs === encoding) {
    store.settleDoubt(documentId) // the user has chosen it now
    return
  }
  const window = windows.windowForDoc(documentId)
  // Reading the file again replaces what is in memory, so the user is asked when there are unsaved
  // changes. The default button here is the cancel, at index 1.
  if (store.isDirty(documentId)) {
    const answer = await ask(shell, {
      parent: window,
      message: t('encoding.rereadTitle'),
      detail: t('encoding.rereadDetail', { encoding: encodingLabel(encoding) }),
      buttons: [t('encoding.reread'), t('common.cancel')],
      default: 1,
      cancel: 1,
    })
    if (answer !== 0 || !store.has(documentId)) return
  }
  try {
    // If this throws, the windows of the entries stay open and nothing is announced. They are
    // closed after it succeeds, because they show entries of the text as it was read before.
    store.setDocumentEncoding(documentId, encoding)
    windows.closeEntries(documentId)
    afterReplacement(shell, documentId)
  } catch (failure) {
    reportFailure(shell, t('dialog.couldNotOpen', { path: store.documentPath(documentId) }), failure, window)
  }
}

export function convertEncodingToUtf8(shell: Shell): void {
  const { store, windows } = shell
  const documentId = windows.focusedDocId()
  if (!documentId || store.documentEncoding(documentId) === 'utf8') return
  // The third argument sets this apart from reinterpretEncoding, which leaves it out to have the
  // file read again. Here the content stays and takes on a new encoding, so there is no question
  // about unsaved changes.
  store.setDocumentEncoding(documentId, 'utf8', true)
  afterReplacement(shell, documentId)
}

/**
 * The most missing keys that the message names, which keeps the box at a readable size.
 */
const KEYS_SHOWN = 15

export async function selectFromAux(shell: Shell, { documentId }: { documentId: string }): Promise<AuxSelection> {
  const { desktop, store, windows } = shell
  const parent = windows.dialogParent()
  const [path] = await desktop.openDialog({
    parent,
    title: t('dialog.selectFromAuxTitle'),
    filters: [{ name: 'LaTeX aux', extensions: ['aux'] }, ALL_FILES],
  })
  // Cancelling is a result of its own, told apart by `canceled` from a file in which no key
  // matched.
  if (!path) return { canceled: true, matchedIds: [], matchedKeys: [], missingKeys: [] }
  const selection = store.selectFromAux(documentId, readFileSync(path, 'utf8'))
  const { length: count } = selection.matchedIds
  const missing = selection.missingKeys
  // With 17 missing keys the text names the first 15 and ends in ", …"; with exactly 15 it names
  // them all and has no ellipsis.
  const list = missing.slice(0, KEYS_SHOWN).join(', ') + (missing.length > KEYS_SHOWN ? ', …' : '')
  const key = count === 0 ? 'dialog.auxNoMatch' : count === 1 ? 'dialog.auxSelected' : 'dialog.auxSelectedPlural'
  // The detail is spread in only when keys are missing: a length of 0 spreads to nothing, so the
  // box then has just its message.
  report(shell, 'info', {
    parent,
    message: t(key, { count, file: basename(path) }),
    ...(missing.length && {
      detail: t(missing.length === 1 ? 'dialog.auxMissing' : 'dialog.auxMissingPlural', {
        count: missing.length,
        list,
      }),
    }),
  })
  // The page gets the full lists of keys, not the shortened one from the message.
  return { canceled: false, ...selection }
}
