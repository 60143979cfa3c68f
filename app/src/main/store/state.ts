/**
 * An open document, and what every operation on one may use.
 *
 * An operation is a plain function over this state:
 *
 *   export function setItemColor(state: DocumentState, itemIds: string[], color: number) {
 *     snapshot(state, 'Color Label')       // undo.ts: first of all, before anything is checked or changed
 *     for (const id of itemIds) itemOf(state, id).setField(…)
 *   }
 *
 * One that needs the settings, the PDF index or another document takes the store's `StoreContext` as its second
 * argument, after the state. `DocumentStore` has a method of one line for each operation.
 *
 * - Entries are changed through their own methods (`setField`, `setType`, …) and enter and leave the library through
 *   `addItems` and `removeItems`. Everything else notices by itself: that there are unsaved changes, undo,
 *   the search index, what is kept for speed.
 * - What is slow to make from an entry is kept with `perEntry`. What is made from the whole library may be kept for as
 *   long as `state.revision` stays the same.
 * - The cite keys of the library's entries are changed by `changeCiteKeys` of citeKeys.ts, and operations take entries out
 *   with its `removeEntries`: what names them follows.
 * - An entry that gets a Crossref moves before its parent by itself. `library.items` is then another list.
 * - A comment with an empty line below it, such as a heading, stays in its place when the entry after it moves or goes.
 * - Macros are defined and removed in `fileTier(state)`. Group records, preambles and the header are changed in place:
 *   nobody notices that, so who does it sets `state.dirty`.
 * - Attached files: `setAttachment` and `removeAttachmentField` of entryFiles.ts.
 * - After an `await`, `state.library` may be another one (undo) and `state.closed` true: compare before going on.
 */
import { isComplex } from '#core/model/values.ts'
import type { MacroResolver } from '#core/model/values.ts'
import { fieldTypeSets, sharedTypeManager } from '#core/model/types.ts'
import type { FieldTypeSet } from '#core/model/types.ts'
import type { BibItem, CrossrefStore, ItemChange } from '#core/model/item.ts'
import type { BibLibrary } from '#core/bibtex/read.ts'
import { tmrlFileKey } from '#core/bibtex/attachment.ts'
import { buildMacroString } from '#core/bibtex/write.ts'
import { TakenKeys } from '#core/formats/unique.ts'
import { FAILURES } from '#core/shared/failures.ts'
import type { Settings } from '#core/shared/settings.ts'
import type { Doubt } from './encodings.ts'
import type { MovedFile } from './movedFiles.ts'
import type { FtsIndex } from './search.ts'
import type { EntryText, LibraryText } from './text.ts'
import type { UndoHistory } from './undo.ts'

export interface DocumentState {
  readonly documentId: string
  /** Absolute path of the file; empty for a document that was opened from text alone. */
  path: string
  /** When the document was opened in this run of the program. */
  readonly openedAt: Date
  closed: boolean
  library: BibLibrary
  readonly itemsById: Map<string, BibItem>
  /** Finds an entry by its cite key, letter case aside: the first one in library order. */
  readonly crossrefStore: CrossrefStore

  /** There are unsaved changes. */
  dirty: boolean
  encoding: string
  hadBom: boolean
  /** Set while the encoding is a guess. Nothing is saved before the user has settled it. */
  doubt?: Doubt
  /** The file's time and size when it was last read or written; absent without a file. */
  savedMtimeMs?: number
  savedSize?: number
  /** The file that keeps the unsaved document for the next start: unsavedCopy.ts. */
  unsavedCopy?: string

  history: UndoHistory
  /** Files that stand in two places until the document is saved, and the libraries that were closed since: movedFiles.ts. */
  movedFiles: MovedFile[]
  closedMeanwhile: string[]
  /** Grows with every change of an entry, of the list of entries or of a macro. */
  revision: number
  /** The entries' search index as it was last brought up to date: ask for it with `fieldIndex` of fieldIndex.ts. */
  fts?: FtsIndex
  /** The entries that link a PDF, by its absolute path; dropped with every change. */
  pdfPathItems?: Map<string, string[]>
  /** The run that is taking the text of attached PDFs into their index, and the PDFs that it or one before it saw to. */
  indexingRun?: object
  readonly indexedPdfs: Set<string>
  /** It holds drafts for this library and closes with it. */
  draftsFor?: string

  readonly upkeep: Upkeep
}

/** What changes leave behind for those who keep something made from entries: text.ts, fieldIndex.ts, keysInFields.ts. */
interface Upkeep {
  byCiteKey: KeyedEntries
  /** By the key by which others mean them, which is not always their cite key: citeKeys.ts. */
  byName: KeyedEntries
  /** For making cite keys that no entry has. */
  citeKeys: TakenKeys
  byCrossref: KeyedEntries
  /** What `perEntry` keeps. */
  kept: Map<BibItem, unknown[]>
  /** The library as text when last asked for, the text of each entry in it, and what changed since. */
  text: LibraryText
  texts: Map<BibItem, EntryText>
  textStale: Set<BibItem>
  reordered: boolean
  /** Set while Crossrefs only follow their parents' new cite keys: entries keep their places then. */
  keepsPlaces: boolean
  /** Ids of the entries that the search index doesn't hold as they are now, or at all, or still does. */
  searchStale: Set<string>
  /** Ids of the entries that may name others than before, or that came or left. */
  namesStale: Set<string>
  fieldTypes: string
  itemChanged: (change: ItemChange) => void
}

/** The text of attached PDFs, shared by all documents. */
export interface PdfIndex {
  readonly available: boolean
  /** Those of the PDFs whose text has to be taken, for the first time or anew. */
  outdated(paths: string[], pageLimit: number): Promise<string[]>
  put(path: string, text: string, pageLimit: number): Promise<void>
  /** Absolute paths, best match first. */
  search(query: string): string[]
}

/** What an operation may need besides its document. `DocumentStore` is one. */
export interface StoreContext {
  readonly docs: ReadonlyMap<string, DocumentState>
  /** The user's settings as they are now. */
  readonly settings: Readonly<Settings>
  readonly pdfIndex?: PdfIndex
}

/** A document of its own over a library: what `DocumentStore` registers, and all that a test of an operation needs. */
export function createState(library: BibLibrary, documentId: string, path = ''): DocumentState {
  const state: DocumentState = {
    documentId,
    path,
    openedAt: new Date(),
    closed: false,
    library,
    itemsById: new Map(),
    crossrefStore: { itemForCiteKey: citeKey => itemForCiteKey(state, citeKey) },
    dirty: false,
    encoding: 'utf8',
    hadBom: false,
    history: { undo: [], redo: [], inGroup: false },
    movedFiles: [],
    closedMeanwhile: [],
    revision: 0,
    indexedPdfs: new Set(),
    upkeep: {
      byCiteKey: new KeyedEntries(),
      byName: new KeyedEntries(),
      citeKeys: new TakenKeys(key => state.upkeep.byCiteKey.get(key).length > 0),
      byCrossref: new KeyedEntries(),
      kept: new Map(),
      text: {
        around: { front: '', head: '', ending: '', tail: '' },
        kept: { header: library.header, preambles: [] },
        pages: [],
      },
      texts: new Map(),
      textStale: new Set(),
      reordered: false,
      keepsPlaces: false,
      searchStale: new Set(),
      namesStale: new Set(),
      fieldTypes: fieldTypeSettings(),
      itemChanged: change => itemChanged(state, change),
    },
  }
  replaceLibrary(state, library)
  return state
}

/** Puts another library in the place of the document's, as undo does. Entries that are in both are left as they are. */
export function replaceLibrary(state: DocumentState, library: BibLibrary): void {
  const sameMacros = buildMacroString(library.macroResolver) === buildMacroString(state.library.macroResolver)
  const staying = new Set(library.items)
  for (const item of state.itemsById.values()) if (!staying.has(item)) forget(state, item)
  state.library = library
  for (const item of library.items) if (state.itemsById.get(item.id) !== item) adopt(state, item)
  fileTier(state).subscribe(() => {
    if (state.library !== library) return
    dropMadeFromMacros(state)
    changed(state)
  })
  state.upkeep.reordered = true
  if (!sameMacros) dropMadeFromMacros(state)
  startRevision(state)
}

/** The document's own `@string` definitions. */
export function fileTier(state: DocumentState): MacroResolver {
  return state.library.macroResolver.parent ?? state.library.macroResolver
}

export function itemOf(state: DocumentState, itemId: string): BibItem {
  const item = state.itemsById.get(itemId)
  if (!item) throw new Error(`${FAILURES.noEntry}: ${itemId}`)
  return item
}

/** The first entry in library order that has the cite key, letter case aside. */
export function itemForCiteKey(state: DocumentState, citeKey: string): BibItem | undefined {
  const items = state.upkeep.byCiteKey.get(citeKey)
  return items.length < 2 ? items[0] : state.library.items.find(item => items.includes(item))
}

/** The entries whose own Crossref names the cite key, letter case aside. */
export function itemsWithCrossref(state: DocumentState, citeKey: string): readonly BibItem[] {
  return state.upkeep.byCrossref.get(citeKey)
}

/** Adds entries to the end of the library, or before the entry at `position`. */
export function addItems(state: DocumentState, items: readonly BibItem[], position?: number): void {
  const all = state.library.items
  if (position === undefined) for (const item of items) all.push(item)
  else state.library.items = [...all.slice(0, position), ...items, ...all.slice(position)]
  for (const item of items) {
    item.setMacroResolver(state.library.macroResolver)
    adopt(state, item)
  }
  for (const item of items) moveBeforeParent(state, item)
  state.upkeep.reordered = true
  changed(state)
}

/**
 * BibTeX refuses a Crossref to an entry that it has read already. Children that the entry would leave behind follow it;
 * in damaged files entries may be each other's parents.
 */
export function moveBeforeParent(state: DocumentState, item: BibItem, moved = new Set<BibItem>()): void {
  const parent = item.crossrefParent()
  if (!parent || moved.has(item)) return
  const { items } = state.library
  const [from, to] = [items.indexOf(item), items.indexOf(parent)]
  if (from < to) return
  leaveComment(state, item, items[from + 1])
  // What heads the book heads its chapter too.
  leaveComment(state, parent, item)
  state.library.items = items.toSpliced(from, 1).toSpliced(to, 0, item)
  state.upkeep.reordered = true
  // Of entries that share a cite key, another may be the first now, and the parent.
  dropChildren(state, item.citeKey)
  moved.add(item)
  for (const child of itemsWithCrossref(state, item.citeKey)) moveBeforeParent(state, child, moved)
}

/** Takes entries out of the library, with the records of their attached files. */
export function removeItems(state: DocumentState, items: Iterable<BibItem>): void {
  const leaving = new Set(items)
  let next: BibItem | undefined
  for (const item of state.library.items.toReversed()) {
    if (leaving.has(item)) leaveComment(state, item, next)
    else next = item
  }
  state.library.items = state.library.items.filter(item => !leaving.has(item))
  for (const item of leaving) {
    forget(state, item)
    for (const name of item.fieldNames()) state.library.tmrlFiles.delete(tmrlFileKey(item.id, name))
  }
  state.upkeep.reordered = true
  changed(state)
}

/** Hands what stands above an entry, down to the last empty line, to the next one or to the end of the library. */
function leaveComment({ library, upkeep }: DocumentState, item: BibItem, next: BibItem | undefined): void {
  const [comment] = /^[^]*\n[^\S\n]*\n/.exec(item.comment) ?? []
  if (!comment) return
  item.comment = item.comment.slice(comment.length)
  upkeep.textStale.add(item)
  if (next) {
    next.comment = comment + next.comment
    upkeep.textStale.add(next)
  } else {
    library.ending = library.ending ? comment + library.ending : comment.trimEnd()
  }
}

let slots = 0

/**
 * Keeps what `make` answers for an entry until the entry, its crossref parent, a macro that one of them uses or the
 * field-type settings change. Call it once, at the top of a module:
 *
 *   const sortKeys = perEntry(item => new Map<string, string>())
 */
export function perEntry<T>(make: (item: BibItem, state: DocumentState) => T) {
  const slot = slots++
  return (state: DocumentState, item: BibItem): T => {
    let values = state.upkeep.kept.get(item)
    if (!values) state.upkeep.kept.set(item, (values = []))
    if (!(slot in values)) values[slot] = make(item, state)
    return values[slot] as T
  }
}

/** Drops everything that depends on the field-type settings when they are others than before. */
export function noticeFieldTypes(state: DocumentState): void {
  const settings = fieldTypeSettings()
  if (settings === state.upkeep.fieldTypes) return
  state.upkeep.fieldTypes = settings
  for (const item of state.library.items) {
    state.upkeep.textStale.add(item)
    state.upkeep.namesStale.add(item.id)
  }
  state.upkeep.kept.clear()
  startRevision(state)
}

function fieldTypeSettings(): string {
  const sets = Object.keys(fieldTypeSets) as FieldTypeSet[]
  return sets.map(set => sharedTypeManager.fieldArray(set).join()).join('\n')
}

function adopt(state: DocumentState, item: BibItem): void {
  const { byCiteKey, byName, byCrossref, textStale, searchStale, namesStale } = state.upkeep
  state.itemsById.set(item.id, item)
  item.setStore(state.crossrefStore)
  byCiteKey.set(item, item.citeKey)
  byName.set(item, item.citeKey)
  byCrossref.set(item, item.crossrefKey())
  textStale.add(item)
  searchStale.add(item.id)
  namesStale.add(item.id)
  dropChildren(state, item.citeKey)
  item.subscribe(state.upkeep.itemChanged)
}

function itemChanged(state: DocumentState, change: ItemChange): void {
  const { item } = change
  if (state.itemsById.get(item.id) !== item) return
  if (change.type === 'citeKey') {
    state.upkeep.byCiteKey.set(item, item.citeKey)
    state.upkeep.citeKeys.release(change.oldValue)
    dropChildren(state, change.oldValue)
  }
  if (change.type === 'field' && change.field.toLowerCase() === 'crossref') {
    state.upkeep.byCrossref.set(item, item.crossrefKey())
    if (!state.upkeep.keepsPlaces) moveBeforeParent(state, item)
  }
  state.upkeep.textStale.add(item)
  dropKept(state, item)
  changed(state)
}

function forget(state: DocumentState, item: BibItem): void {
  const { byCiteKey, byName, citeKeys, byCrossref, kept, texts, textStale, searchStale, namesStale } = state.upkeep
  state.itemsById.delete(item.id)
  byCiteKey.set(item, undefined)
  byName.set(item, undefined)
  citeKeys.release(item.citeKey)
  byCrossref.set(item, undefined)
  kept.delete(item)
  textStale.delete(item)
  texts.delete(item)
  searchStale.add(item.id)
  namesStale.add(item.id)
  dropChildren(state, item.citeKey)
}

/** Drops what is kept for an entry and for the entries that inherit from it. */
function dropKept(state: DocumentState, item: BibItem): void {
  state.upkeep.kept.delete(item)
  state.upkeep.searchStale.add(item.id)
  state.upkeep.namesStale.add(item.id)
  dropChildren(state, item.citeKey)
}

function dropChildren(state: DocumentState, citeKey: string): void {
  for (const child of itemsWithCrossref(state, citeKey)) state.upkeep.kept.delete(child)
}

function dropMadeFromMacros(state: DocumentState): void {
  for (const item of state.library.items) {
    if (!item.fieldNames().some(name => isComplex(item.rawValueOfField(name) ?? ''))) continue
    state.upkeep.byCrossref.set(item, item.crossrefKey())
    dropKept(state, item)
  }
}

/** Every change of the library's content ends here. */
function changed(state: DocumentState): void {
  state.dirty = true
  startRevision(state)
}

function startRevision(state: DocumentState): void {
  state.revision++
  state.pdfPathItems = undefined
}

/** Drawn for every library that is read, so the numbers of the open documents may have gaps. */
export function nextDocumentId(): string {
  return `doc-${++documentNumber}`
}

let documentNumber = 0

/** Entries by a key of theirs, letter case aside. */
class KeyedEntries {
  readonly #entries = new Map<string, BibItem[]>()
  readonly #keys = new Map<BibItem, string>()

  get(key: string): readonly BibItem[] {
    return this.#entries.get(key.toLowerCase()) ?? []
  }

  /** As it was given. */
  keyOf(item: BibItem): string | undefined {
    return this.#keys.get(item)
  }

  /** Enters the item under its new key; without one it is taken out. */
  set(item: BibItem, newKey: string | undefined): void {
    const key = newKey?.toLowerCase()
    const oldKey = this.#keys.get(item)?.toLowerCase()
    if (newKey === undefined) this.#keys.delete(item)
    else this.#keys.set(item, newKey)
    if (key === oldKey) return
    if (oldKey !== undefined) {
      const items = this.#entries.get(oldKey)!
      if (items.length === 1) this.#entries.delete(oldKey)
      // Thousands that share a key leave it in their order, and `splice` would move all others each time.
      else if (items[0] === item) items.shift()
      else items.splice(items.indexOf(item), 1)
    }
    if (key === undefined) return
    const items = this.#entries.get(key)
    if (items) items.push(item)
    else this.#entries.set(key, [item])
  }
}
