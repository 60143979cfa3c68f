/**
 * An unsaved document as a file, from which the next run of the program opens it as it was. The document owns its copy:
 * saving or closing the one removes the other.
 */
import { readFileSync, renameSync, rmSync } from 'node:fs'
import { open, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { parse } from '#core/bibtex/read.ts'
import { ENTRY_SEPARATOR } from '#core/bibtex/write.ts'
import { freePath } from '../disk/freePath.ts'
import { replaceFile } from '../disk/replaceFile.ts'
import { noteDisk } from '../disk/sameFile.ts'
import { createState, nextDocumentId } from './state.ts'
import type { DocumentState } from './state.ts'
import { libraryText, writeAhead } from './text.ts'
import { rebuildFromText } from './undo.ts'

type UnsavedCopy = Pick<
  DocumentState,
  'path' | 'encoding' | 'hadBom' | 'doubt' | 'savedMtimeMs' | 'savedSize' | 'movedFiles' | 'closedMeanwhile'
> & { text: string }

/** The last copy that was begun of each document. It has the last word: one that was begun before it is given up. */
const begun = new WeakMap<DocumentState, object>()

/** Writes the copy at once: the program may end at any moment. */
export function writeUnsavedCopy(state: DocumentState, folder: string): void {
  if (!hasUnsaved(state)) return
  begun.set(state, {})
  const file = fileOf(state, folder)
  replaceFile(file, Buffer.from([...piecesOf(state)].join('')))
  state.unsavedCopy = file
}

/** Writes the copy a little at a time, while the document may be worked on: it holds the document as it is now. */
export async function writeUnsavedCopyAhead(state: DocumentState, folder: string): Promise<void> {
  while (!state.closed && writeAhead(state)) await setImmediate()
  if (!hasUnsaved(state)) return
  const copy = {}
  begun.set(state, copy)
  const isLast = () => begun.get(state) === copy
  const temporary = join(folder, `${state.documentId}.part`)
  try {
    const file = await open(temporary, 'w', 0o600)
    try {
      for (const piece of piecesOf(state)) {
        if (!isLast()) return
        await file.writeFile(piece)
      }
      await file.sync()
    } finally {
      await file.close()
    }
    if (!isLast()) return
    // In one go with choosing its name, or the copy of another document might take that.
    const target = fileOf(state, folder)
    renameSync(temporary, target)
    state.unsavedCopy = target
  } finally {
    await rm(temporary, { force: true })
  }
}

const hasUnsaved = ({ dirty, path, closed }: DocumentState): boolean => dirty && path !== '' && !closed

const fileOf = ({ unsavedCopy, path }: DocumentState, folder: string): string =>
  unsavedCopy ?? freePath(join(folder, `${basename(path).slice(0, 40)}.json`))

/** The copy in pieces of some hundred entries. What they hold is settled when the first one is taken. */
function* piecesOf(state: DocumentState): Generator<string> {
  const { path, encoding, hadBom, doubt, savedMtimeMs, savedSize, movedFiles, closedMeanwhile } = state
  const { around, pages } = libraryText(state)
  const document = { path, encoding, hadBom, doubt, savedMtimeMs, savedSize }
  const rest: Omit<UnsavedCopy, 'text'> = { ...document, movedFiles, closedMeanwhile }
  const inJson = (text: string) => JSON.stringify(text).slice(1, -1)
  yield `${JSON.stringify(rest).slice(0, -1)},"text":"${inJson(around.front + around.head)}`
  for (const [index, page] of pages.entries())
    yield inJson((index ? ENTRY_SEPARATOR : '') + page.map(({ text }) => text).join(ENTRY_SEPARATOR))
  yield `${inJson(around.ending + around.tail)}"}`
}

/** Needs the copy only, and not the disk of the library. */
export function readUnsavedCopy(file: string): DocumentState {
  const { text, ...rest } = JSON.parse(readFileSync(file, 'utf8')) as UnsavedCopy
  const state = createState(parse(''), nextDocumentId(), rest.path)
  noteDisk(rest.path)
  rebuildFromText(state, text)
  Object.assign(state, rest, { dirty: true, unsavedCopy: file })
  return state
}

export function dropUnsavedCopy(state: DocumentState): void {
  begun.delete(state)
  if (state.unsavedCopy) rmSync(state.unsavedCopy, { force: true })
  state.unsavedCopy = undefined
}
