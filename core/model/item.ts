// One publication: its cite key, its type and its fields, values as written in the file. Fields are found in any letter
// case. A field that the entry lacks may come from the entry that its Crossref names, when the caller asks for that.

import { type ParsedAuthorField, parseAuthorField, type PersonName } from '../names/person.ts'
import { fieldKey, type TypeManager } from './types.ts'
import {
  Emitter,
  expandComplexValue,
  type FieldValue,
  isComplex,
  type MacroLookup,
  type MacroResolver,
  normalizeValue,
  valuesEqual,
} from './values.ts'

export const FieldNames = {
  Author: 'Author',
  Editor: 'Editor',
  Title: 'Title',
  Booktitle: 'Booktitle',
  Crossref: 'Crossref',
  Year: 'Year',
  DateAdded: 'Date-Added',
  DateModified: 'Date-Modified',
} as const

/** A file or an address that an entry was made with. */
export interface LinkedFile {
  readonly kind: 'file' | 'url'
  /** An absolute path or a URL. */
  readonly url: string
}

/** Finds the entry that a Crossref names; letter case does not count. */
export interface CrossrefStore {
  itemForCiteKey(citeKey: string): BibItem | undefined
}

export type ItemChange = { readonly item: BibItem; readonly itemId: string } & (
  | { readonly type: 'type' | 'citeKey'; readonly oldValue: string; readonly newValue: string }
  | {
      readonly type: 'field'
      readonly field: string
      /** Absent when the field is new. */
      readonly oldValue?: FieldValue
      /** Absent when the field was removed. */
      readonly newValue?: FieldValue
    }
  | { readonly type: 'files' }
)

export interface BibItemInit {
  readonly id?: string
  readonly idGenerator?: () => string
  readonly citeKey?: string
  readonly type?: string
  readonly files?: readonly LinkedFile[]
  readonly dateAdded?: string
  readonly dateModified?: string
  readonly macroResolver?: MacroResolver
  readonly typeManager?: TypeManager
  readonly store?: CrossrefStore
  /** A map, or pairs in order. */
  readonly fields?: Iterable<readonly [string, FieldValue]>
}

/** Papers in books: their title stands in for a missing booktitle. */
export const BOOKTITLE_DUP_TYPES: ReadonlySet<string> = new Set([
  'inbook',
  'incollection',
  'inproceedings',
  'conference',
])

export function createBibItem(init: BibItemInit, typeManager = init.typeManager): BibItem {
  if (!typeManager) throw new Error('createBibItem requires a TypeManager (pass one or set init.typeManager)')
  return new BibItem(init, typeManager)
}

function generateId(): string {
  if (typeof crypto !== 'undefined') return crypto.randomUUID()
  return `bib-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 10)}`
}

/** How a field name that is new to an entry is kept: one without capitals gets a first one. */
function canonicalCasing(name: string): string {
  return /[A-Z]/.test(name) ? name : name.charAt(0).toUpperCase() + name.slice(1)
}

/** Nothing but white space. A macro counts as a value even when it expands to nothing. */
export function isEmptyValue(value: FieldValue | undefined): boolean {
  return value === undefined || (isComplex(value) ? value.length === 0 : value.trim() === '')
}

const noMacros: MacroLookup = { definitionOf: () => undefined }

const noFiles: readonly LinkedFile[] = []

const usualNames = new Map<string, string>()

/** Nearly every field name is written so, `cited-by` as `Cited-By`: an entry remembers only the others. */
function usualName(key: string): string {
  let name = usualNames.get(key)
  if (name === undefined) {
    name = key.replace(/(^|[- ])\S/g, start => start.toUpperCase())
    if (usualNames.size < 10_000) usualNames.set(key, name)
  }
  return name
}

export class BibItem {
  readonly typeManager: TypeManager
  /** The lines before the entry in its file, with the last line break: people order their libraries with them. */
  comment = ''
  #id: string
  #citeKey: string
  #type: string
  #files: readonly LinkedFile[]
  #dateAdded: string | undefined
  #dateModified: string | undefined
  #macroResolver: MacroResolver | undefined
  #store: CrossrefStore | undefined
  /** By lower-cased name, in the order in which they were first set. */
  readonly #fields = new Map<string, FieldValue>()
  /** The names that are written in an unusual way, by lower-cased name. */
  #names: Map<string, string> | undefined
  /** The people of a field, with the text they were read from. */
  #people: Map<string, { readonly text: string; readonly parsed: ParsedAuthorField }> | undefined
  #changes: Emitter<ItemChange> | undefined

  constructor(init: BibItemInit, typeManager: TypeManager) {
    this.typeManager = typeManager
    this.#id = init.id ?? (init.idGenerator ?? generateId)()
    this.#citeKey = init.citeKey ?? ''
    this.#type = init.type?.toLowerCase() ?? 'misc'
    this.#files = init.files ? [...init.files] : noFiles
    this.#dateAdded = init.dateAdded
    this.#dateModified = init.dateModified
    this.#macroResolver = init.macroResolver
    this.#store = init.store
    if (init.fields) for (const [field, value] of init.fields) this.#set(field, value)
    // A plain date among the fields has replaced the one given beside them.
    if (this.#dateAdded !== undefined) this.#set(FieldNames.DateAdded, this.#dateAdded)
    if (this.#dateModified !== undefined) this.#set(FieldNames.DateModified, this.#dateModified)
    this.maybeDuplicateTitleToBooktitle()
  }

  /** Unique within the run, never written to the file. */
  get id(): string {
    return this.#id
  }

  /** Gives an entry that was read again the id under which the windows know it. */
  reassignId(next: string): void {
    if (next) this.#id = next
  }

  get citeKey(): string {
    return this.#citeKey
  }

  /** Always in lower case. */
  get type(): string {
    return this.#type
  }

  get files(): readonly LinkedFile[] {
    return this.#files
  }

  /** The last plain text of Date-Added, also after the field was removed. */
  get dateAdded(): string | undefined {
    return this.#dateAdded
  }

  /** As `dateAdded`, for Date-Modified. */
  get dateModified(): string | undefined {
    return this.#dateModified
  }

  get macroResolver(): MacroResolver | undefined {
    return this.#macroResolver
  }

  /** Told of every change after it was made. */
  get changes(): Emitter<ItemChange> {
    return (this.#changes ??= new Emitter())
  }

  subscribe(listener: (change: ItemChange) => void): () => void {
    return this.changes.subscribe(listener)
  }

  setStore(store: CrossrefStore | undefined): void {
    this.#store = store
  }

  setMacroResolver(resolver: MacroResolver | undefined): void {
    this.#macroResolver = resolver
  }

  setType(type: string): void {
    const oldValue = this.#type
    const newValue = type.toLowerCase()
    if (newValue === oldValue) return
    this.#type = newValue
    this.#changes?.emit({ type: 'type', item: this, itemId: this.#id, oldValue, newValue })
  }

  setCiteKey(citeKey: string): void {
    const oldValue = this.#citeKey
    if (citeKey === oldValue) return
    this.#citeKey = citeKey
    this.#changes?.emit({ type: 'citeKey', item: this, itemId: this.#id, oldValue, newValue: citeKey })
  }

  /** The fields of the entry, in the order in which they were first set. */
  fieldNames(): string[] {
    return Array.from(this.#fields.keys(), key => this.#nameOf(key))
  }

  /** The field's name as the entry holds it. */
  canonicalFieldName(field: string): string | undefined {
    const key = fieldKey(field)
    return this.#fields.has(key) ? this.#nameOf(key) : undefined
  }

  #nameOf(key: string): string {
    return this.#names?.get(key) ?? usualName(key)
  }

  /** The entry's own value as stored. */
  rawValueOfField(field: string): FieldValue | undefined {
    return this.#fields.get(fieldKey(field))
  }

  /**
   * With `inherit`, the crossref parent's value where the entry lacks the field; a grandparent is never asked. An empty
   * field is not lacking: BibTeX prints nothing for it.
   */
  valueOfField(field: string, inherit = false): FieldValue | undefined {
    const own = this.rawValueOfField(field)
    return inherit && own === undefined ? this.#inheritedValue(field) : own
  }

  /** The value as text, macros expanded. */
  stringValueOfField(field: string, inherit = false): string {
    const value = this.valueOfField(field, inherit)
    if (value === undefined) return ''
    return isComplex(value) ? expandComplexValue(value, this.#macroResolver ?? noMacros) : value
  }

  isFieldInherited(field: string): boolean {
    return this.rawValueOfField(field) === undefined && this.#inheritedValue(field) !== undefined
  }

  #inheritedValue(field: string): FieldValue | undefined {
    if (this.typeManager.isCitationField(field)) return undefined
    const value = this.crossrefParent()?.rawValueOfField(field)
    return isEmptyValue(value) ? undefined : value
  }

  /** Empty text is a value too; `removeField` removes. An equal value is no change. */
  setField(field: string, value: FieldValue): void {
    const changed = this.#set(field, value)
    if (changed && fieldKey(field) === 'title') this.maybeDuplicateTitleToBooktitle()
  }

  #set(field: string, value: FieldValue): boolean {
    const key = fieldKey(field)
    const oldValue = this.#fields.get(key)
    const newValue = normalizeValue(value)
    if (oldValue === undefined) this.#rememberName(key, field)
    else if (valuesEqual(oldValue, newValue)) return false
    this.#fields.set(key, newValue)
    if (!isComplex(newValue)) {
      if (key === 'date-added') this.#dateAdded = newValue
      if (key === 'date-modified') this.#dateModified = newValue
    }
    this.#changes?.emit({ type: 'field', item: this, itemId: this.#id, field: this.#nameOf(key), oldValue, newValue })
    return true
  }

  #rememberName(key: string, field: string): void {
    if (field === usualName(key)) this.#names?.delete(key)
    else (this.#names ??= new Map()).set(key, canonicalCasing(field))
  }

  removeField(field: string): void {
    const key = fieldKey(field)
    const oldValue = this.#fields.get(key)
    if (oldValue === undefined) return
    this.#fields.delete(key)
    this.#changes?.emit({ type: 'field', item: this, itemId: this.#id, field: this.#nameOf(key), oldValue })
  }

  peopleForField(field: string = FieldNames.Author, inherit = false): readonly PersonName[] {
    return this.parsedAuthorField(field, inherit).authors
  }

  /** The people in a field, read once for as long as its text stays the same. */
  parsedAuthorField(field: string = FieldNames.Author, inherit = false): ParsedAuthorField {
    const text = this.stringValueOfField(field, inherit)
    const key = fieldKey(field)
    const known = this.#people?.get(key)
    if (known?.text === text) return known.parsed
    const parsed = parseAuthorField(text)
    this.#people ??= new Map()
    this.#people.set(key, { text, parsed })
    return parsed
  }

  authors(inherit = false): readonly PersonName[] {
    return this.peopleForField(FieldNames.Author, inherit)
  }

  editors(inherit = false): readonly PersonName[] {
    return this.peopleForField(FieldNames.Editor, inherit)
  }

  /** 0 to 5 stars. */
  ratingValueOfField(field: string): number {
    const stars = Number.parseInt(this.stringValueOfField(field), 10) || 0
    return Math.min(Math.max(stars, 0), 5)
  }

  boolValueOfField(field: string): boolean {
    return this.stringValueOfField(field).toLowerCase() === 'yes'
  }

  /** 1 on, -1 off, 0 mixed. */
  triStateValueOfField(field: string): -1 | 0 | 1 {
    const text = this.stringValueOfField(field).trim().toLowerCase()
    const number = Number.parseInt(text, 10)
    if (text === 'yes' || text === 'on' || number >= 2) return 1
    if (text === 'no' || text === 'off' || number <= 0) return -1
    return 0
  }

  /** The cite key that the entry's own Crossref names. */
  crossrefKey(): string | undefined {
    if (isEmptyValue(this.rawValueOfField(FieldNames.Crossref))) return undefined
    return this.stringValueOfField(FieldNames.Crossref) || undefined
  }

  crossrefParent(): BibItem | undefined {
    const key = this.crossrefKey()
    const parent = key === undefined ? undefined : this.#store?.itemForCiteKey(key)
    return parent === this ? undefined : parent
  }

  /**
   * May the entry name `candidate` as its Crossref? 'none' stands in the way, or it is the entry itself, an entry with a
   * parent of its own, or this entry is a parent among `allItems`: crossrefs are one level deep.
   */
  canSetCrossref(candidate: string, allItems?: Iterable<BibItem>): 'none' | 'self' | 'chain' | 'isCrossreffed' {
    if (!candidate.trim()) return 'none'
    if (candidate.toLowerCase() === this.#citeKey.toLowerCase()) return 'self'
    const parent = this.#store?.itemForCiteKey(candidate)
    if (parent && !isEmptyValue(parent.rawValueOfField(FieldNames.Crossref))) return 'chain'
    return allItems && this.citeKeyIsCrossreffed(this.#citeKey, allItems) ? 'isCrossreffed' : 'none'
  }

  /** Does another of the entries name the cite key as its Crossref? */
  citeKeyIsCrossreffed(citeKey: string, allItems: Iterable<BibItem>): boolean {
    const key = citeKey.toLowerCase()
    for (const item of allItems) {
      if (item !== this && item.crossrefKey()?.toLowerCase() === key) return true
    }
    return false
  }

  /**
   * Gives a paper without a booktitle its title for one. A paper with a Crossref gets none: its own would hide that of
   * the book.
   */
  maybeDuplicateTitleToBooktitle(): void {
    if (!BOOKTITLE_DUP_TYPES.has(this.#type) || !isEmptyValue(this.rawValueOfField(FieldNames.Crossref))) return
    this.duplicateTitleToBooktitle()
  }

  /** Answers whether the booktitle changed. */
  duplicateTitleToBooktitle(overwrite = false): boolean {
    const title = this.rawValueOfField(FieldNames.Title)
    if (title === undefined || isEmptyValue(title)) return false
    if (!overwrite && !isEmptyValue(this.rawValueOfField(FieldNames.Booktitle))) return false
    return this.#set(FieldNames.Booktitle, title)
  }

  setFiles(files: readonly LinkedFile[]): void {
    this.#files = [...files]
    this.#changes?.emit({ type: 'files', item: this, itemId: this.#id })
  }

  addFile(file: LinkedFile): void {
    this.setFiles([...this.#files, file])
  }

  toJSON() {
    return {
      id: this.#id,
      citeKey: this.#citeKey,
      type: this.#type,
      fields: Object.fromEntries(Array.from(this.#fields, ([key, value]) => [this.#nameOf(key), value])),
      files: [...this.#files],
      ...(this.#dateAdded !== undefined && { dateAdded: this.#dateAdded }),
      ...(this.#dateModified !== undefined && { dateModified: this.#dateModified }),
    }
  }
}
