/**
 * The files and links of an entry: attachments that the program manages (`Tmrl-File-1`, `Tmrl-File-2`, …) and the
 * fields that hold a path or an address. Paths of managed attachments are relative to the folder of the library's file.
 */
import { existsSync } from 'node:fs'
import { dirname, isAbsolute, relative, resolve, sep } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { BibItem } from '#core/model/item.ts'
import type { BibLibrary } from '#core/bibtex/read.ts'
import type { FileRef } from '#core/shared/contract.ts'
import { encodeTmrlFile, relativePathOf, TMRL_FILE_RE, tmrlFileKey } from '#core/bibtex/attachment.ts'
import type { TmrlFilePlist } from '#core/bibtex/attachment.ts'
import { detexify } from '#core/tex/display.ts'
import { addressOf } from '#core/tex/syntax.ts'
import { bookmarkOf } from '../disk/bookmarks.ts'
import { changeLinkedFiles, linkedFiles } from './linkedFiles.ts'

/** Lower-case names of the fields that hold a local path, with or without "file://", and of those that hold a link. */
export const URL_FIELDS_LOCAL: ReadonlySet<string> = new Set(['local-url', 'local-file', 'file'])
export const URL_FIELDS_REMOTE: ReadonlySet<string> = new Set(['url', 'doi'])

const FILE_SCHEME_RE = /^file:\/\/(localhost)?/i

/** Each file and link of the entry once, managed attachments first. */
export function itemFiles(item: BibItem, library: BibLibrary, documentPath: string): FileRef[] {
  const files = new Map<string, FileRef>()
  const add = (kind: FileRef['kind'], url: string, field?: string) => {
    if (!files.has(url))
      files.set(url, { kind, displayName: displayNameForUrl(kind, url), url, ...(field && { field }) })
  }
  const names = item.fieldNames()
  for (const name of names) {
    const path = TMRL_FILE_RE.test(name) && attachedFilePath(item, name, library, documentPath)
    if (path) add('file', path, name)
  }
  for (const file of item.files) add(file.kind, file.url)
  for (const name of names) {
    const lower = name.toLowerCase()
    const kind = URL_FIELDS_LOCAL.has(lower) ? 'file' : URL_FIELDS_REMOTE.has(lower) ? 'url' : undefined
    const text = kind && item.stringValueOfField(name).trim()
    if (text) for (const url of kind === 'file' ? linkedFiles(text) : [text]) add(kind, url)
  }
  return [...files.values()]
}

/** Absolute paths of the entry's files. Some people put web addresses into the fields for paths. */
export function itemFilePaths(item: BibItem, library: BibLibrary, documentPath: string): string[] {
  return itemFiles(item, library, documentPath)
    .filter(({ kind, url }) => kind === 'file' && !/^https?:/i.test(url))
    .map(({ url }) => linkedPath(documentFolder(documentPath), url))
}

export function itemPdfPaths(item: BibItem, library: BibLibrary, documentPath: string): string[] {
  return itemFilePaths(item, library, documentPath).filter(path => /\.pdf$/i.test(path))
}

/** Where the file of a managed attachment lies; nothing when its record is missing or names none. */
export function attachedFilePath(
  item: BibItem,
  field: string,
  library: BibLibrary,
  documentPath: string,
): string | undefined {
  const record = library.tmrlFiles.get(tmrlFileKey(item.id, field))
  const path = record && relativePathOf(record)
  return path ? resolveFrom(documentFolder(documentPath), path) : undefined
}

/** The name of a file, the whole address of a link: its last part alone may be `_28` or `&y=2`. */
export function displayNameForUrl(kind: FileRef['kind'], url: string): string {
  if (kind === 'url') return addressOf(url)
  return shownPath(url).split(/[/\\]/).findLast(Boolean) ?? url
}

/**
 * Where the file lies that a link names: relative paths start from the library's folder. Other programs write TeX into
 * paths and leave out the first slash, and a Mac may take accents apart, so what isn't there as it is written is sought
 * as they mean it.
 */
export function linkedPath(folder = '', url: string, isThere: (path: string) => boolean = existsSync): string {
  const shown = shownPath(url)
  const paths = new Set([localPath(url), shown, shown.normalize('NFC'), shown.normalize('NFD')])
  const folders = isAbsolute(shown) ? [folder] : [folder, '/']
  if (paths.size * folders.length > 1) {
    for (const from of folders) {
      for (const path of paths) {
        const place = resolve(from, path)
        if (isThere(place)) return place
      }
    }
  }
  return resolve(folder, shown)
}

/** The path that a link names, as people read it. */
export function shownPath(url: string): string {
  // Most backslashes of Windows are no TeX.
  return localPath(/\{\\|\\[^a-z\d\s.\\/]/i.test(url) ? detexify(url) : url)
}

/** The path that a link to a local file names. Only what has a file scheme is percent-encoded. */
export function localPath(url: string): string {
  const path = url.replace(FILE_SCHEME_RE, '')
  if (path === url) return url
  try {
    return decodeURIComponent(path).replace(/^\/(?=[a-z]:[/\\])/i, '')
  } catch {
    return path
  }
}

/** Whether the field holds links to files. */
export const isFileLink = (field: string): boolean => URL_FIELDS_LOCAL.has(field.toLowerCase())

/** Whether such a field with the new text would lead to nothing where the old one leads to a file. */
export function breaksLink(documentPath: string, oldText: string, newText: string): boolean {
  const works = (link: string | undefined) => !!link && existsSync(linkedPath(documentFolder(documentPath), link))
  const links = linkedFiles(newText)
  return linkedFiles(oldText).some((link, i) => works(link) && !works(links[i]))
}

/** The number for the entry's next managed attachment. */
export function nextTmrlFileIndex(item: BibItem): number {
  const numbers = item.fieldNames().map(name => Number(TMRL_FILE_RE.exec(name)?.[1] ?? 0))
  return Math.max(0, ...numbers) + 1
}

/** Sets a managed attachment: the field's text and the record that is kept beside it. */
export function setAttachment(library: BibLibrary, item: BibItem, field: string, record: TmrlFilePlist): void {
  const text = encodeTmrlFile(record)
  library.tmrlFiles.set(tmrlFileKey(item.id, field), record)
  item.setField(field, text)
}

/** What a managed attachment holds of a file. */
export function recordOf(documentPath: string, path: string): TmrlFilePlist {
  const bookmark = bookmarkOf(path)
  return { relativePath: storedPath(documentFolder(documentPath), path), ...(bookmark && { bookmark }) }
}

export function removeAttachmentField(library: BibLibrary, item: BibItem, field: string): void {
  library.tmrlFiles.delete(tmrlFileKey(item.id, field))
  item.removeField(field)
}

/** The folder that relative paths start from; nothing for a document without a file. */
export function documentFolder(documentPath: string): string | undefined {
  return documentPath ? dirname(documentPath) : undefined
}

/** A path as a managed attachment stores it: relative to the folder where that is possible, written with "/". */
export function storedPath(folder: string | undefined, path: string): string {
  if (folder === undefined) return path
  const stored = relative(folder, path)
  return isAbsolute(stored) ? stored : stored.replaceAll(sep, '/')
}

/** One managed attachment of a library: what `setAttachment` takes. */
export interface Attachment {
  item: BibItem
  field: string
  record: TmrlFilePlist
}

/** The attachments whose stored path must change so that it names the same file from another folder. */
export function rebasedAttachments(
  library: BibLibrary,
  from: string | undefined,
  to: string | undefined,
): Attachment[] {
  if (from === to || !library.tmrlFiles.size) return []
  const rebased: Attachment[] = []
  for (const item of library.items) {
    for (const field of item.fieldNames()) {
      const record = TMRL_FILE_RE.test(field) && library.tmrlFiles.get(tmrlFileKey(item.id, field))
      const path = record && relativePathOf(record)
      // Without a folder all paths had to be absolute.
      if (!record || !path || isAbsolute(path) !== (from === undefined)) continue
      const relativePath = storedPath(to, resolve(from ?? '', path))
      const moved = { ...record, relativePath }
      if (relativePath !== path && canBeWritten(moved)) rebased.push({ item, field, record: moved })
    }
  }
  return rebased
}

/**
 * Lets links of an entry lead to other files: `change` gets what each names, and answers an absolute path or nothing.
 * Relative paths will start from the folder of the file `to`.
 */
export function relinkFiles(
  { library, path }: { library: BibLibrary; path: string },
  item: BibItem,
  to: string,
  change: (link: string) => string | undefined,
): void {
  for (const field of item.fieldNames()) {
    if (TMRL_FILE_RE.test(field)) {
      const old = attachedFilePath(item, field, library, path)
      const changed = old && change(old)
      if (changed) setAttachment(library, item, field, recordOf(to, changed))
    } else if (isFileLink(field)) {
      const old = item.stringValueOfField(field)
      const text = changeLinkedFiles(old, link => {
        const changed = change(link)
        if (!changed) return undefined
        const scheme = FILE_SCHEME_RE.exec(link)?.[0]
        if (scheme) return scheme + pathToFileURL(changed).pathname
        return isAbsolute(link) ? changed : storedPath(documentFolder(to), changed)
      })
      if (text !== old) item.setField(field, text)
    }
  }
}

/** Lets the relative paths of a library that was read from one folder name the same files from another. */
export function rebaseFiles(library: BibLibrary, from: string | undefined, to: string | undefined): void {
  for (const { item, field, record } of rebasedAttachments(library, from, to)) {
    setAttachment(library, item, field, record)
  }
  for (const { item, field, value } of rebasedLinks(library, from, to)) item.setField(field, value)
}

/** The link fields whose value must change for it. A relative path that names no file is left as it is. */
export function rebasedLinks(
  { items }: BibLibrary,
  from: string | undefined,
  to: string | undefined,
): { item: BibItem; field: string; value: string }[] {
  if (from === undefined || from === to) return []
  return items.flatMap(item =>
    item.fieldNames().flatMap(field => {
      if (!isFileLink(field)) return []
      const old = item.stringValueOfField(field)
      const value = changeLinkedFiles(old, path => {
        if (FILE_SCHEME_RE.test(path) || isAbsolute(path)) return undefined
        const file = linkedPath(from, path)
        // A path that lacks its first slash leads there from anywhere.
        const leadsThere = to !== undefined && linkedPath(to, path) === file
        return leadsThere || !existsSync(file) ? undefined : storedPath(to, file)
      })
      return value === old ? [] : [{ item, field, value }]
    }),
  )
}

/** Records of other programs may hold what can be read but not written; those stay as they are. */
function canBeWritten(record: TmrlFilePlist): boolean {
  try {
    encodeTmrlFile(record)
    return true
  } catch {
    return false
  }
}

function resolveFrom(folder: string | undefined, path: string): string {
  return folder === undefined || isAbsolute(path) ? path : resolve(folder, path)
}
