/**
 * Undo and redo. A step holds the library as text, one text for each entry, and shares what didn't change with the step
 * before: at 20,000 entries a step costs a list of references. Restoring reads only the texts of entries that changed
 * since; all others stay as they are, and every entry keeps its id.
 */
import { BOOKTITLE_DUP_TYPES } from '#core/model/item.ts'
import type { BibItem } from '#core/model/item.ts'
import { parse } from '#core/bibtex/read.ts'
import type { BibLibrary } from '#core/bibtex/read.ts'
import { ENTRY_SEPARATOR } from '#core/bibtex/write.ts'
import { tmrlFileKey, tmrlFileOwner } from '#core/bibtex/attachment.ts'
import type { UndoState } from '#core/shared/contract.ts'
import type { Doubt } from './encodings.ts'
import { documentFolder, rebaseFiles } from './entryFiles.ts'
import { departuresSoFar, followMovedFiles } from './movedFiles.ts'
import { nextDocumentId, replaceLibrary } from './state.ts'
import type { DocumentState } from './state.ts'
import { copyOfKept, joinText, libraryText, sameText, unsharedLength } from './text.ts'
import type { EntryText, LibraryText } from './text.ts'

interface UndoStep {
  label: string
  text: LibraryText
  /** The library's file, from which the paths of attached files were relative. */
  path: string
  /** With it `followMovedFiles` finds these files. */
  departures: number
  /** The doubt whether this text was read in the right encoding. */
  doubt: Doubt | undefined
  /** How much text it holds that the library after it doesn't share; 0 for the last step, from which that may change. */
  unshared: number
}

export interface UndoHistory {
  /** Oldest first. */
  undo: UndoStep[]
  /** The next one last. */
  redo: UndoStep[]
  /** How the library was when the last operation began. It counts as a step as soon as the library is another. */
  begun?: UndoStep
  /** What is done right now belongs to a group: operations take no steps of their own. */
  inGroup: boolean
}

/** Operations that make one step. Others may come between them: those are steps of their own, and begin another here. */
export interface UndoGroup {
  readonly label: string
  /** Its last step. */
  step?: UndoStep
  /** The time of the file, if the library was as it is there when this step began. */
  cleanAt?: number | undefined
}

export const UNDO_LIMIT = 100

/** A change of all entries leaves a whole library of its own in each step: this many characters are kept at most. */
const TEXT_LIMIT = 300_000_000

/**
 * Begins an undo step, which the Edit menu shows as "Undo " and the label. Every operation calls it first of all, before
 * it checks or changes anything. One that then fails or changes nothing leaves no step and nothing else to do: Undo and
 * Redo stay as they were.
 */
export function snapshot(state: DocumentState, label = 'Edit'): void {
  if (state.history.inGroup) return
  settleStep(state)
  begin(state, label)
}

function begin(state: DocumentState, label: string): void {
  state.history.begun = stepOf(state, label)
}

function stepOf(state: DocumentState, label: string): UndoStep {
  const { path, doubt } = state
  return { label, text: libraryText(state), path, departures: departuresSoFar(), doubt, unshared: 0 }
}

/** Makes a step of what was begun, or forgets it when the library is the same as before. */
function settleStep(state: DocumentState): void {
  const { history } = state
  const { begun, undo, inGroup } = history
  if (!begun) return
  const isChanged = !sameText(libraryText(state), begun.text)
  // The group may still change something.
  if (isChanged || !inGroup) history.begun = undefined
  if (!isChanged) return
  const top = undo.at(-1)
  if (top) top.unshared = unsharedLength(top.text, begun.text)
  undo.push(begun)
  let kept = undo.reduce((sum, step) => sum + step.unshared, 0)
  while (undo.length > UNDO_LIMIT || kept > TEXT_LIMIT) kept -= undo.shift()!.unshared
  history.redo = []
}

/** Does something as a part of the group, or of the one in which it is done already. */
export function withinUndoGroup<T>(state: DocumentState, group: UndoGroup, body: () => T): T {
  const { history } = state
  if (history.inGroup) return body()
  if (!group.step || history.begun !== group.step) {
    settleStep(state)
    if (!isLastStep(state, group)) {
      begin(state, group.label)
      group.step = history.begun!
      group.cleanAt = state.dirty ? undefined : state.savedMtimeMs
    }
  }
  history.inGroup = true
  try {
    return body()
  } finally {
    history.inGroup = false
  }
}

const isLastStep = ({ history: { undo, redo } }: DocumentState, { step }: UndoGroup): boolean =>
  step !== undefined && undo.at(-1) === step && !redo.length

/** Takes back the group's last step, unless something else was done since. */
export function takeBack(state: DocumentState, group: UndoGroup): void {
  settleStep(state)
  if (!isLastStep(state, group)) return
  undo(state)
  if (group.cleanAt !== undefined && group.cleanAt === state.savedMtimeMs) state.dirty = false
}

export function undoState(state: DocumentState): UndoState {
  settleStep(state)
  const undo = state.history.undo.at(-1)
  const redo = state.history.redo.at(-1)
  return {
    canUndo: !!undo,
    canRedo: !!redo,
    ...(undo && { undoLabel: undo.label }),
    ...(redo && { redoLabel: redo.label }),
  }
}

/** Answers whether there was a step. */
export function undo(state: DocumentState): boolean {
  return travel(state, 'undo', 'redo')
}

export function redo(state: DocumentState): boolean {
  return travel(state, 'redo', 'undo')
}

function travel(state: DocumentState, from: 'undo' | 'redo', to: 'undo' | 'redo'): boolean {
  settleStep(state)
  const { history } = state
  const step = history[from].at(-1)
  if (!step) return false
  const now = stepOf(state, step.label)
  now.unshared = unsharedLength(now.text, step.text)
  restore(state, step)
  history[from].pop()
  history[to].push(now)
  return true
}

function restore(state: DocumentState, { text, path, departures, doubt }: UndoStep): void {
  const { texts } = state.upkeep
  const entries = text.pages.flat()
  // An entry that still has the very text of the step was not touched since, and stays as it is.
  const staying = entries.map(entry => {
    const item = state.itemsById.get(entry.id)
    return item && texts.get(item) === entry ? item : undefined
  })
  const changed = entries.filter((_, i) => !staying[i])
  const { head, tail } = text.around
  const source = head + changed.map(entry => entry.text.slice(entry.start)).join(ENTRY_SEPARATOR) + tail
  const library = parse(source, true)
  const read = library.items
  if (read.length === changed.length) {
    Object.assign(library, copyOfKept(text.kept))
    read.forEach((item, i) => {
      const entry = changed[i]!
      item.comment = entry.text.slice(0, entry.start)
      // Reading gives a paper without a booktitle one.
      const hasBooktitle = !BOOKTITLE_DUP_TYPES.has(item.type) || entry.text.includes('\tbooktitle = ', entry.start)
      if (!hasBooktitle) item.removeField('Booktitle')
      giveId(item, entry.id, library)
    })
    const next = read.values()
    library.items = staying.map(item => item ?? next.next().value!)
    const kept = new Set(staying.map(item => item?.id))
    for (const [key, record] of state.library.tmrlFiles)
      if (kept.has(tmrlFileOwner(key))) library.tmrlFiles.set(key, record)
    for (const item of staying) item?.setMacroResolver(library.macroResolver)
    nextDocumentId()
    replaceLibrary(state, library)
    rememberText(state, text, read, changed)
  } else {
    // An entry reads as more than one or as none: the ids no longer tell which is which.
    rebuildFromText(state, joinText(text.around, entries), true)
  }
  followMovedFiles(state, staying, path, departures)
  rebaseFiles(state.library, documentFolder(path), documentFolder(state.path))
  state.doubt = doubt
  state.dirty = true
}

/** Replaces all that is known of the document by what the text reads as. Its entries get new item ids. */
export function rebuildFromText(state: DocumentState, text: string, isWhole = false): void {
  const library = parse(text, isWhole)
  settleStep(state)
  nextDocumentId()
  replaceLibrary(state, library)
}

/** Gives an entry the id it had, under which its attached files are then found too. */
function giveId(item: BibItem, id: string, library: BibLibrary): void {
  if (library.tmrlFiles.size) {
    for (const name of item.fieldNames()) {
      const record = library.tmrlFiles.get(tmrlFileKey(item.id, name))
      if (!record) continue
      library.tmrlFiles.delete(tmrlFileKey(item.id, name))
      library.tmrlFiles.set(tmrlFileKey(id, name), record)
    }
  }
  item.reassignId(id)
}

/** The restored text is that of the restored entries, so none has to be written for it. */
function rememberText({ upkeep }: DocumentState, text: LibraryText, read: BibItem[], from: EntryText[]): void {
  upkeep.text = text
  upkeep.reordered = false
  read.forEach((item, i) => {
    upkeep.byName.set(item, from[i]!.name)
    upkeep.texts.set(item, from[i]!)
    upkeep.textStale.delete(item)
  })
}
