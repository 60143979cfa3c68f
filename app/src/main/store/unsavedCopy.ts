/**
 * An unsaved document as a file, from which the next run of the program opens it as it was. The document owns its copy:
 * saving or closing the one removes the other.
 */
import { readFileSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { parse } from '#core/bibtex/read.ts'
import { freePath } from '../disk/freePath.ts'
import { replaceFile } from '../disk/replaceFile.ts'
import { createState, nextDocumentId } from './state.ts'
import type { DocumentState } from './state.ts'
import { wholeText } from './text.ts'
import { rebuildFromText } from './undo.ts'

type UnsavedCopy = Pick<DocumentState, 'path' | 'encoding' | 'hadBom' | 'savedMtimeMs' | 'savedSize' | 'movedFiles'> & {
  text: string
}

export function writeUnsavedCopy(state: DocumentState, folder: string): void {
  const { path, encoding, hadBom, savedMtimeMs, savedSize, movedFiles } = state
  if (!state.dirty || !path) return
  const copy: UnsavedCopy = { path, encoding, hadBom, savedMtimeMs, savedSize, movedFiles, text: wholeText(state) }
  const file = state.unsavedCopy ?? freePath(join(folder, `${basename(path).slice(0, 40)}.json`))
  replaceFile(file, Buffer.from(JSON.stringify(copy)))
  state.unsavedCopy = file
}

export function readUnsavedCopy(file: string): DocumentState {
  const { text, ...rest } = JSON.parse(readFileSync(file, 'utf8')) as UnsavedCopy
  const state = createState(parse(''), nextDocumentId(), rest.path)
  rebuildFromText(state, text)
  Object.assign(state, rest, { dirty: true, unsavedCopy: file })
  return state
}

export function dropUnsavedCopy(state: DocumentState): void {
  if (state.unsavedCopy) rmSync(state.unsavedCopy, { force: true })
  state.unsavedCopy = undefined
}
