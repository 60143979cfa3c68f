/**
 * A document and its file: saving it, noticing that another program changed it, and the text encoding it is kept in.
 */
import { readFileSync, statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { tmrlFileKey } from '#core/bibtex/attachment.ts'
import type { BibLibrary } from '#core/bibtex/read.ts'
import { MAX_FIELDS, serialize } from '#core/bibtex/write.ts'
import type { EncodingPreview, SaveResult } from '#core/shared/contract.ts'
import { decodeBibAs, doubtOf, encodeBib, encodingLabel, isUnicode, lostChars, tellsEncoding } from './encodings.ts'
import type { Doubt, EncodedBib } from './encodings.ts'
import { documentFolder, rebasedAttachments, rebasedLinks, setAttachment } from './entryFiles.ts'
import type { Attachment } from './entryFiles.ts'
import { noteDisk, sameFile } from '../disk/sameFile.ts'
import { giveUpMovedFiles, noteClosedFile, settleMovedFiles } from './movedFiles.ts'
import type { DocumentState, StoreContext } from './state.ts'
import { isWriteProtected, replaceFile } from '../disk/replaceFile.ts'
import { wholeText } from './text.ts'
import { rebuildFromText } from './undo.ts'
import { dropUnsavedCopy } from './unsavedCopy.ts'

export interface SaveOptions {
  /** Save although another program changed the file since it was read. */
  force?: boolean
  /** The encoding to save in from now on. */
  encoding?: string
  /** Write "?" for characters that the encoding lacks; without it such a save fails. */
  allowLossy?: boolean
}

export interface FileStamp {
  mtimeMs: number
  size: number
}

class ExternalChangeError extends Error {
  override readonly name = 'ExternalChangeError'
  readonly path: string

  constructor(path: string) {
    super(`"${path}" has changed on disk since it was opened; the save was not forced.`)
    this.path = path
  }
}

/** Writes the document to its own file or to `targetPath`, which then becomes its file. */
export function saveDocument(
  state: DocumentState,
  context: StoreContext,
  targetPath?: string,
  options: SaveOptions = {},
): SaveResult {
  if (!targetPath && !state.path) throw new Error('This document has no file yet: choose one to save it in.')
  const target = resolve(targetPath || state.path)
  const lookAtFile = () => {
    if (!options.force && target === resolve(state.path) && diskChangedSinceLoad(state)) {
      throw new ExternalChangeError(target)
    }
  }
  lookAtFile()
  if (isWriteProtected(target)) {
    throw new Error(`"${target}" is write-protected. Save As keeps your changes in another file.`)
  }
  checkReading(state, target)
  const encoding = options.encoding ?? state.encoding
  const hadBom = state.hadBom && encoding === state.encoding
  const folders = [documentFolder(state.path), dirname(target)] as const
  const moved = rebasedAttachments(state.library, ...folders)
  const links = rebasedLinks(state.library, ...folders)
  const { dirty } = state
  const linksBefore = links.map(({ item, field }) => ({ item, field, value: item.rawValueOfField(field)! }))
  try {
    for (const { item, field, value } of links) item.setField(field, value)
    const { bytes, lossy } = encodeLibrary(state.library, encoding, hadBom, library =>
      serializeDocument({ ...state, library }, moved),
    )
    if (lossy && !options.allowLossy) {
      const chars = lostChars(serializeDocument(state, moved), encoding).join('  ')
      throw new Error(`"${target}" was not saved: ${encodingLabel(encoding)} has no characters for  ${chars}`)
    }
    // Another program may save at the same time, and writing takes a while.
    replaceFile(target, bytes, { backup: true, lastLook: lookAtFile })
  } catch (error) {
    for (const { item, field, value } of linksBefore) item.setField(field, value)
    state.dirty = dirty
    const { cause } = error as Error
    throw cause instanceof ExternalChangeError ? cause : error
  }

  for (const { item, field, record } of moved) setAttachment(state.library, item, field, record)
  if (!sameFile(state.path, target)) noteClosedFile(context, state.path)
  state.path = target
  state.dirty = false
  state.encoding = encoding
  state.hadBom = hadBom
  state.pdfPathItems = undefined
  restamp(state, fileStamp(target))
  // First the copy: its links may lead to the places that are cleared now.
  dropUnsavedCopy(state)
  settleMovedFiles(state, context)
  return { documentId: state.documentId, path: target }
}

/** The library as a file. Where the bytes alone would be read in another encoding, the header names it. */
export function encodeLibrary(
  library: BibLibrary,
  encoding: string,
  withBom: boolean,
  write: (library: BibLibrary) => string = serialize,
): EncodedBib {
  const encoded = encodeBib(write(library), encoding, withBom)
  if (tellsEncoding(encoded.bytes, encoding)) return encoded
  const header = { ...library.header, savedEncoding: encodingLabel(encoding) }
  return encodeBib(write({ ...library, header }), encoding, withBom)
}

/** What the user has to confirm before the document can be saved: its encoding is a guess. */
export function openDoubt({ doubt }: DocumentState): Doubt | undefined {
  return doubt?.words.length && !doubt.isSettled ? doubt : undefined
}

export function settleDoubt({ doubt }: DocumentState): void {
  if (doubt) doubt.isSettled = true
}

/** Throws while the encoding is a guess: letters that were misread are written as TeX, and no encoding brings them back. */
export function checkReading(state: DocumentState, target: string): void {
  const doubt = openDoubt(state)
  if (!doubt) return
  throw new Error(
    `"${target}" was not saved: its text encoding is a guess, which may have got these words wrong:  ${doubt.words.join('  ')}\n` +
      'Save it in its window to confirm them, or choose another encoding in File > Text Encoding.',
  )
}

/** The document as the text of a `.bib` file, with other records for some of its attached files if asked for. */
export function serializeDocument(state: DocumentState, attachments: readonly Attachment[] = []): string {
  const { library } = state
  if (attachments.length) {
    const tmrlFiles = new Map(library.tmrlFiles)
    for (const { item, field, record } of attachments) tmrlFiles.set(tmrlFileKey(item.id, field), record)
    return serialize({ ...library, tmrlFiles })
  }
  // Undo keeps entries that are too large for BibTeX; a file must not.
  const tooLarge = library.items.some(item => item.fieldNames().length > MAX_FIELDS)
  return tooLarge ? serialize(library) : wholeText(state)
}

/** Whether another program changed the file since it was last read or written. */
export function diskChangedSinceLoad(state: DocumentState): boolean {
  if (state.savedMtimeMs === undefined) return false
  const now = fileStamp(state.path)
  return now !== undefined && (now.mtimeMs !== state.savedMtimeMs || now.size !== state.savedSize)
}

/** What a save in the encoding would lose. */
export function saveEncodingPreview(state: DocumentState, encoding = state.encoding): EncodingPreview {
  const lost = isUnicode(encoding) ? [] : lostChars(serializeDocument(state), encoding)
  return { encoding, lossy: lost.length > 0, lostChars: lost }
}

/** Saves in another encoding from now on; the entries stay. */
export function convertEncoding(state: DocumentState, encoding: string): void {
  encodingLabel(encoding)
  state.encoding = encoding
  state.hadBom = false
  state.dirty = true
}

/** Reads the file again, as one in another encoding. Unsaved changes are lost, the undo steps stay. */
export function rereadAs(state: DocumentState, context: StoreContext, encoding: string): void {
  const stamp = fileStamp(state.path)
  const bytes = readFileSync(state.path)
  const decoded = decodeBibAs(bytes, encoding)
  const misread = decodeBibAs(bytes, state.encoding)
  rebuildFromText(state, decoded.text)
  // Undo can still bring back what was read in the other encoding.
  const doubt = doubtOf(misread)
  for (const step of [...state.history.undo, ...state.history.redo]) step.doubt = doubt
  state.doubt = undefined
  state.encoding = decoded.encoding
  state.hadBom = decoded.hadBom
  state.dirty = false
  restamp(state, stamp)
  dropUnsavedCopy(state)
  giveUpMovedFiles(state, context)
}

export function restamp(state: DocumentState, stamp: FileStamp | undefined): void {
  state.savedMtimeMs = stamp?.mtimeMs
  state.savedSize = stamp?.size
}

export function fileStamp(path: string): FileStamp | undefined {
  try {
    const found = statSync(path)
    noteDisk(path, found)
    return { mtimeMs: found.mtimeMs, size: found.size }
  } catch {
    return undefined
  }
}
