/**
 * Writes a library, unsaved changes included, as a new one with copies of all its files. The original and its files stay
 * untouched.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import { parse } from '#core/bibtex/read.ts'
import type { BibItem } from '#core/model/item.ts'
import { documentFolder, linkedPath, rebaseFiles, relinkFiles } from './entryFiles.ts'
import { filedPath } from './filing.ts'
import { copyWithAttributes } from '../disk/bookmarks.ts'
import { freePath } from '../disk/freePath.ts'
import { refuseFolder } from '../disk/isFolder.ts'
import { replaceFile } from '../disk/replaceFile.ts'
import { sameFile } from '../disk/sameFile.ts'
import { checkReading, encodeLibrary, serializeDocument } from './saving.ts'
import type { DocumentState, StoreContext } from './state.ts'

export interface CloneResult {
  /** Absolute path of the new library. */
  path: string
  entries: number
  /** Numbers of files. */
  copied: number
  notCopied: number
  errors: string[]
}

/** `filesTo` is the folder for the copies, which get the names that filing would give them. */
export function cloneDocument(
  state: DocumentState,
  context: StoreContext,
  targetPath: string,
  filesTo: string,
): CloneResult {
  const { docs, settings } = context
  const target = resolve(targetPath)
  if (sameFile(state.path, target)) {
    throw new Error('A clone must be written to a different file from the original.')
  }
  if ([...docs.values()].some(({ path }) => sameFile(path, target))) {
    throw new Error(`“${basename(target)}” is already open; choose a different file for the clone.`)
  }
  if (!filesTo) throw new Error('No folder was given for the cloned attachments.')
  checkReading(state, target)

  const library = parse(serializeDocument(state), true)
  // A file that can't be copied is linked where it is.
  rebaseFiles(library, documentFolder(state.path), undefined)
  const result: CloneResult = { path: target, entries: library.items.length, copied: 0, notCopied: 0, errors: [] }

  /** Answers where the copy lies, or nothing after a failure. */
  const copy = (item: BibItem, source: string): string | undefined => {
    try {
      if (!existsSync(source)) throw new Error('file not found')
      refuseFolder(source)
      const place = resolve(filedPath(filesTo, settings.autoFileFormat, item, source))
      mkdirSync(dirname(place), { recursive: true })
      const destination = freePath(place)
      copyWithAttributes(source, destination)
      result.copied++
      return destination
    } catch (error) {
      result.notCopied++
      result.errors.push(`${item.citeKey}: ${basename(source)}: ${(error as Error).message}`)
      return undefined
    }
  }

  for (const item of library.items) {
    relinkFiles({ library, path: state.path }, item, target, link =>
      copy(item, linkedPath(documentFolder(state.path), link)),
    )
  }

  const { bytes, lossy } = encodeLibrary(library, state.encoding, state.hadBom)
  if (lossy) {
    result.errors.push(
      `Some characters cannot be written in this bibliography's ${state.encoding} encoding and were replaced.`,
    )
  }
  mkdirSync(dirname(target), { recursive: true })
  replaceFile(target, bytes)
  return result
}
