/**
 * The files that entries point to: attaching them, finding those that are gone, and filing them in the user's folder
 * under names made from their entries.
 */
import { existsSync } from 'node:fs'
import { basename, extname, join, parse, resolve } from 'node:path'
import { TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import type { TmrlFilePlist } from '#core/bibtex/attachment.ts'
import { checkRoom } from '#core/bibtex/write.ts'
import { filingPath } from '#core/formats/format.ts'
import type { BibItem } from '#core/model/item.ts'
import type { AutoFileResult, BrokenLink, ConsolidateResult, EditOutcome } from '#core/shared/contract.ts'
import { DEFAULT_SETTINGS } from '#core/shared/settings.ts'
import {
  attachedFilePath,
  documentFolder,
  itemFiles,
  localPath,
  nextTmrlFileIndex,
  removeAttachmentField,
  setAttachment,
  storedPath,
} from './entryFiles.ts'
import { isLinkedTwice, moveFile } from './movedFiles.ts'
import { sameFile } from '../disk/sameFile.ts'
import { itemOf } from './state.ts'
import type { DocumentState, StoreContext } from './state.ts'
import { snapshot } from './undo.ts'
import { detailFor, dirtyDetail } from './views.ts'

export function addAttachments(
  state: DocumentState,
  context: StoreContext,
  itemId: string,
  paths: readonly string[],
): EditOutcome {
  snapshot(state)
  const item = itemOf(state, itemId)
  checkRoom(item, paths.length)
  let number = nextTmrlFileIndex(item)
  for (const path of paths) setAttachment(state.library, item, `Tmrl-File-${number++}`, recordOf(state, path))
  const { autoFileOnAdd, rezazuFolder } = context.settings
  if (autoFileOnAdd && rezazuFolder) fileAttachments(state, context, [item])
  return dirtyDetail(state, context, item)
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
  return dirtyDetail(state, context, item)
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
  if (!TMRL_FILE_RE.test(field)) throw new Error(`Not a managed attachment: ${field}`)
  setAttachment(state.library, item, field, recordOf(state, path))
  return dirtyDetail(state, context, item)
}

function recordOf(state: DocumentState, path: string): TmrlFilePlist {
  return { relativePath: storedPath(documentFolder(state.path), path) }
}

/** Where a link to a local file leads: a relative one starts from the library's folder. */
export function linkedPath(state: DocumentState, url: string): string {
  return resolve(documentFolder(state.path) ?? '', localPath(url))
}

/** The file behind one of the entry's own links, if it exists: the only files that a window may read. */
export function attachmentPath(state: DocumentState, itemId: string, url: string): string | undefined {
  const isOwn = localFiles(state, itemId).some(file => file.url === url)
  const path = linkedPath(state, url)
  return isOwn && existsSync(path) ? path : undefined
}

/** Lower-case names of the entry's files. */
export function itemAttachmentNames(state: DocumentState, itemId: string): string[] {
  return localFiles(state, itemId).map(({ displayName }) => displayName.toLowerCase())
}

export function findBrokenLinks(state: DocumentState): BrokenLink[] {
  return state.library.items.flatMap(({ id, citeKey }) =>
    localFiles(state, id)
      .filter(({ url }) => !existsSync(linkedPath(state, url)))
      .map(({ url, displayName, field }) => {
        return { itemId: id, citeKey, displayName, path: localPath(url), ...(field && { field }) }
      }),
  )
}

function localFiles(state: DocumentState, itemId: string) {
  const item = state.itemsById.get(itemId)
  return item ? itemFiles(item, state.library, state.path).filter(({ kind }) => kind === 'file') : []
}

// Filing

export function autoFile(state: DocumentState, context: StoreContext, itemId: string): AutoFileResult {
  snapshot(state)
  const item = itemOf(state, itemId)
  const { moved, errors } = fileAttachments(state, context, [item])[0]!
  if (moved) state.dirty = true
  return { moved, errors, dirty: state.dirty, detail: detailFor(state, context, item) }
}

/** Files the attachments of the given entries, or of all. */
export function consolidateLinkedFiles(
  state: DocumentState,
  context: StoreContext,
  itemIds: readonly string[] = [],
): ConsolidateResult {
  snapshot(state)
  const items = itemIds.length ? itemIds.flatMap(id => state.itemsById.get(id) ?? []) : state.library.items
  const filed = fileAttachments(state, context, items)
  const affected = filed.filter(({ moved }) => moved)
  if (affected.length) state.dirty = true
  return {
    scanned: items.length,
    itemsAffected: affected.length,
    moved: affected.reduce((sum, { moved }) => sum + moved, 0),
    dirty: state.dirty,
    errors: filed.flatMap(({ item, errors }) => errors.map(error => `${item.citeKey}: ${error}`)),
  }
}

/** Where a file of the entry belongs in the folder. */
export function filedPath(folder: string, format: string, item: BibItem, source: string): string {
  const extension = extname(source)
  const parts = filingPath(format, item).split('/')
  const name = shortened(parts.pop()!, LONGEST_NAME - Buffer.byteLength(extension)) + extension
  return join(folder, ...parts.map(part => shortened(part, LONGEST_NAME)), name)
}

/** In bytes. Disks take 255: this leaves room for a number. */
const LONGEST_NAME = 240

function shortened(name: string, bytes: number): string {
  const { read } = new TextEncoder().encodeInto(name, new Uint8Array(Math.max(bytes, 0)))
  return read < name.length ? name.slice(0, read).trimEnd() : name
}

/** Whether the file lies where it belongs, or beside it under a number that an earlier filing gave it. */
export function isFiledAt(source: string, filed: string): boolean {
  const [from, to] = [parse(resolve(source)), parse(resolve(filed))]
  if (!sameFile(from.dir, to.dir)) return false
  if (from.base === to.base) return true
  const isNumbered = from.name.startsWith(`${to.name}-`) && /^\d+$/.test(from.name.slice(to.name.length + 1))
  return isNumbered && from.ext.toLowerCase() === to.ext.toLowerCase()
}

interface Filed {
  item: BibItem
  moved: number
  errors: string[]
}

/** Moves the entries' managed files to where they belong. A file that fails stays, and its link with it. */
function fileAttachments(state: DocumentState, { settings }: StoreContext, items: readonly BibItem[]): Filed[] {
  const { rezazuFolder } = settings
  const autoFileFormat = settings.autoFileFormat || DEFAULT_SETTINGS.autoFileFormat
  if (!rezazuFolder) throw new Error('No Rezazu folder is configured (set one in Preferences).')
  const holders = holdersOfFiles(state)

  // Thousands of files may get one name: none looks again where those before it have been.
  const numbers = new Map<string, number>()
  const freePlace = (source: string, place: string): string => {
    const { dir, name, ext } = parse(place)
    for (let number = numbers.get(place) ?? 0; ; number++) {
      const path = number ? join(dir, `${name}-${number}${ext}`) : place
      // A run that was cut off may have put the file there already.
      if (existsSync(path) && (holders.has(path) || !isLinkedTwice(source, path))) continue
      numbers.set(place, number)
      return path
    }
  }

  /** Answers whether the file had to move. */
  const file = (item: BibItem, source: string): boolean => {
    if (!existsSync(source)) throw new Error('file not found')
    const sharing = holders.get(source)!
    // Where it is filed for one of its entries, a shared file stays.
    const placeFor = (holder: BibItem) => filedPath(rezazuFolder, autoFileFormat, holder, source)
    if (sharing.some(holder => isFiledAt(source, placeFor(holder.item)))) return false
    const destination = freePlace(source, placeFor(item))
    moveFile(state, source, destination)
    for (const holder of sharing) setAttachment(state.library, holder.item, holder.field, recordOf(state, destination))
    holders.delete(source)
    holders.set(destination, sharing)
    return true
  }

  return items.map(item => {
    const filed: Filed = { item, moved: 0, errors: [] }
    for (const field of item.fieldNames()) {
      const source = managedFile(state, item, field)
      if (!source) continue
      try {
        if (file(item, source)) filed.moved++
      } catch (error) {
        filed.errors.push(`${basename(source)}: ${(error as Error).message}`)
      }
    }
    return filed
  })
}

function managedFile({ library, path }: DocumentState, item: BibItem, field: string): string | undefined {
  return TMRL_FILE_RE.test(field) ? attachedFilePath(item, field, library, path) : undefined
}

/** Which fields of which entries hold each file: a duplicated entry shares the files of the first. */
function holdersOfFiles(state: DocumentState): Map<string, { item: BibItem; field: string }[]> {
  const holders = new Map<string, { item: BibItem; field: string }[]>()
  for (const item of state.library.items) {
    for (const field of item.fieldNames()) {
      const path = managedFile(state, item, field)
      if (!path) continue
      const sharing = holders.get(path)
      if (sharing) sharing.push({ item, field })
      else holders.set(path, [{ item, field }])
    }
  }
  return holders
}
