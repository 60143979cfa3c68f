/**
 * Filing: moves the files that the program manages into the user's folder, under names made from their entries.
 */
import { existsSync } from 'node:fs'
import { basename, extname, join, parse, resolve } from 'node:path'
import { TMRL_FILE_RE, tmrlFileKey } from '#core/bibtex/attachment.ts'
import { filingPath } from '#core/formats/format.ts'
import type { BibItem } from '#core/model/item.ts'
import type { AutoFileResult, ConsolidateResult } from '#core/shared/contract.ts'
import { DEFAULT_SETTINGS } from '#core/shared/settings.ts'
import { bookmarkOf } from '../disk/bookmarks.ts'
import { refuseFolder } from '../disk/isFolder.ts'
import { sameFile } from '../disk/sameFile.ts'
import { attachedFilePath, recordOf, setAttachment } from './entryFiles.ts'
import { isLinkedTwice, moveFile } from './movedFiles.ts'
import { itemOf } from './state.ts'
import type { DocumentState, StoreContext } from './state.ts'
import { snapshot } from './undo.ts'
import { detailFor } from './views.ts'

export function autoFile(state: DocumentState, context: StoreContext, itemId: string): AutoFileResult {
  snapshot(state)
  const item = itemOf(state, itemId)
  const { moved, errors } = fileAttachments(state, context, [item])[0]!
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
  const affected = filed.filter(({ moved, refreshed }) => moved || refreshed)
  const refreshed = affected.reduce((sum, each) => sum + each.refreshed, 0)
  return {
    scanned: items.length,
    itemsAffected: affected.length,
    moved: affected.reduce((sum, { moved }) => sum + moved, 0),
    ...(refreshed && { refreshed }),
    dirty: state.dirty,
    errors: filed.flatMap(({ item, errors }) => errors.map(error => `${item.citeKey}: ${error}`)),
  }
}

/** Where a file of the entry belongs in the folder. Without a format it gets the name that the default one makes. */
export function filedPath(folder: string, format: string, item: BibItem, source: string): string {
  const extension = extname(source)
  const parts = filingPath(format || DEFAULT_SETTINGS.autoFileFormat, item).split('/')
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
  /** Files that got a bookmark where they are. */
  refreshed: number
  errors: string[]
}

/** Moves the entries' managed files to where they belong. A file that fails stays, and its link with it. */
export function fileAttachments(state: DocumentState, context: StoreContext, items: readonly BibItem[]): Filed[] {
  const { rezazuFolder, autoFileFormat } = context.settings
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

  const file = (item: BibItem, field: string, source: string): 'moved' | 'refreshed' | undefined => {
    if (!existsSync(source)) throw new Error('file not found')
    refuseFolder(source)
    const sharing = holders.get(source)!
    // Where it is filed for one of its entries, a shared file stays.
    const placeFor = (holder: BibItem) => filedPath(rezazuFolder, autoFileFormat, holder, source)
    if (sharing.some(holder => isFiledAt(source, placeFor(holder.item)))) {
      return addBookmark(state, item, field, source) ? 'refreshed' : undefined
    }
    const destination = freePlace(source, placeFor(item))
    moveFile(state, source, destination)
    const record = recordOf(state.path, destination)
    for (const holder of sharing) setAttachment(state.library, holder.item, holder.field, record)
    holders.delete(source)
    holders.set(destination, sharing)
    return 'moved'
  }

  return items.map(item => {
    const filed: Filed = { item, moved: 0, refreshed: 0, errors: [] }
    for (const field of item.fieldNames()) {
      const source = managedFile(state, item, field)
      if (!source) continue
      try {
        const outcome = file(item, field, source)
        if (outcome) filed[outcome]++
      } catch (error) {
        filed.errors.push(`${basename(source)}: ${(error as Error).message}`)
      }
    }
    return filed
  })
}

/** Answers whether the attachment lacked a bookmark and has got one. */
function addBookmark({ library }: DocumentState, item: BibItem, field: string, path: string): boolean {
  const record = library.tmrlFiles.get(tmrlFileKey(item.id, field))!
  const bookmark = 'bookmark' in record ? undefined : bookmarkOf(path)
  if (bookmark) setAttachment(library, item, field, { ...record, bookmark })
  return bookmark !== undefined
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
