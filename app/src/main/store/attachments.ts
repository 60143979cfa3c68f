/**
 * The files that entries point to: attaching them, and finding those that are gone.
 */
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import { checkRoom } from '#core/bibtex/write.ts'
import type { BibItem } from '#core/model/item.ts'
import type { BrokenLink, EditOutcome } from '#core/shared/contract.ts'
import { isFolder } from '../disk/isFolder.ts'
import { sameFile } from '../disk/sameFile.ts'
import {
  attachedFilePath,
  documentFolder,
  itemFiles,
  linkedPath,
  nextTmrlFileIndex,
  recordOf,
  removeAttachmentField,
  setAttachment,
  shownPath,
} from './entryFiles.ts'
import { fileAttachments } from './filing.ts'
import { isMovedFile } from './movedFiles.ts'
import { itemOf } from './state.ts'
import type { DocumentState, StoreContext } from './state.ts'
import { snapshot } from './undo.ts'
import { outcomeFor } from './views.ts'

/**
 * Attaches those paths that the entry doesn't have yet: of x, x and y, with x attached already,
 * only y is added. One folder among them stops the whole call before any field is set. Whether a
 * path exists is not checked here.
 */
export function addAttachments(
  state: DocumentState,
  context: StoreContext,
  itemId: string,
  paths: readonly string[],
): EditOutcome {
  // Has to come before the first change, since undo returns to the state that is kept here.
  snapshot(state)
  const item = itemOf(state, itemId)
  const folder = paths.find(isFolder)
  if (folder) throw new Error(`“${basename(folder)}” is a folder, and only files can be attached.`)
  const fresh = [...new Set(paths)].filter(path => !isAttached(state, item, path))
  if (!fresh.length) return outcomeFor(state, context, item)
  // Asked once for all new fields and before the first is set, so that a failure here leaves no
  // part of them behind.
  checkRoom(item, fresh.length)
  // Read once and then counted up: if 4 is next, two files become Tmrl-File-4 and Tmrl-File-5.
  let number = nextTmrlFileIndex(item)
  for (const path of fresh) setAttachment(state.library, item, `Tmrl-File-${number++}`, recordOf(state.path, path))
  const { autoFileOnAdd, rezazuFolder } = context.settings
  if (autoFileOnAdd && rezazuFolder) fileAttachments(state, context, [item])
  return outcomeFor(state, context, item)
}

/** Whether the entry has the file already: filing may have put it in another place, too. */
function isAttached(state: DocumentState, item: BibItem, path: string): boolean {
  // Only fields that match TMRL_FILE_RE are compared, so a link in another field doesn't keep a
  // file from being attached.
  return item.fieldNames().some(field => {
    const attached = TMRL_FILE_RE.test(field) && attachedFilePath(item, field, state.library, state.path)
    return attached && (sameFile(attached, path) || isMovedFile(state, attached, path))
  })
}

/** The file itself stays where it is. */
export function removeAttachment(
  state: DocumentState,
  context: StoreContext,
  itemId: string,
  field: string,
): EditOutcome {
  snapshot(state)
  const item = itemOf(state, itemId)
  removeAttachmentField(state.library, item, field)
  return outcomeFor(state, context, item)
}

/** Points an attachment to another file. */
export function relocateAttachment(
  state: DocumentState,
  context: StoreContext,
  itemId: string,
  field: string,
  path: string,
): EditOutcome {
  snapshot(state)
  const item = itemOf(state, itemId)
  // Without this, the record of a file could be written over an ordinary field such as Title.
  if (!TMRL_FILE_RE.test(field)) throw new Error(`Not a managed attachment: ${field}`)
  setAttachment(state.library, item, field, recordOf(state.path, path))
  return outcomeFor(state, context, item)
}

/** The file behind one of the entry's own links, if it exists: the only files that a window may read. */
export function attachmentPath(state: DocumentState, itemId: string, url: string): string | undefined {
  // The url has to be the text of the link as the entry has it. Another spelling of the same path
  // gives undefined, even if the file exists.
  const isOwn = localFiles(state, itemId).some(file => file.url === url)
  const path = linkedPath(documentFolder(state.path), url)
  return isOwn && existsSync(path) ? path : undefined
}

/**
 * Resolves each link from the library's folder and looks on the disk for it, so the answer holds
 * only for the moment of the call.
 */
export function findBrokenLinks(state: DocumentState): BrokenLink[] {
  return state.library.items.flatMap(({ id, citeKey }) =>
    localFiles(state, id)
      .filter(({ url }) => !existsSync(linkedPath(documentFolder(state.path), url)))
      .map(({ url, displayName, field }) => {
        // The field is given only where the link has one; relocateAttachment needs it to point the
        // link elsewhere.
        return { itemId: id, citeKey, displayName, path: shownPath(url), ...(field && { field }) }
      }),
  )
}

/**
 * An unknown entry has no files here, so attachmentPath answers undefined for it.
 */
function localFiles(state: DocumentState, itemId: string) {
  const item = state.itemsById.get(itemId)
  return item ? itemFiles(item, state.library, state.path).filter(({ kind }) => kind === 'file') : []
}
