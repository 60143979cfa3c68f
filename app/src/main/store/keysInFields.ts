/**
 * The cite keys by which the fields of an entry name others: as its Crossref, in lists, in cite commands, and in the
 * links of notes, as `[[key]]`.
 */
import type { BibItem } from '#core/model/item.ts'
import { fieldKey, sharedTypeManager } from '#core/model/types.ts'
import { detexify } from '#core/tex/display.ts'
import { CITE_LINK_RE } from '../render/notes.ts'
import { ANNOTATION_FIELD, changeAnnotation, isCompressedField, readAnnotation } from './noteFields.ts'
import { replaceAt } from './replaceShown.ts'
import type { DocumentState } from './state.ts'

/** In which BibLaTeX entries name others that they take fields from, or that are printed with them. */
export const BIBLATEX_KEY_FIELDS = ['xdata', 'xref', 'related', 'entryset']
const KEY_FIELDS = new Set(['crossref', ...BIBLATEX_KEY_FIELDS])

/** Whether the field holds nothing but cite keys. */
export const isKeyField = (name: string): boolean =>
  KEY_FIELDS.has(fieldKey(name)) || sharedTypeManager.isCitationField(name)

const NOTE = fieldKey(ANNOTATION_FIELD)
const isNote = (name: string): boolean => fieldKey(name) === NOTE

/** All that comes before the keys is short, or thousands of unclosed commands would each be read to the end of the text. */
const CITES = /\\[a-z]{0,20}cite[a-z]{0,20}\*?(?:\[[^\]]{0,2000}\]){0,2}\{((?:[^{}\\]|\\_)*)\}/dgi
const CITES_AND_LINKS = new RegExp(`${CITES.source}|${CITE_LINK_RE.source}`, CITES.flags)

interface KeyPlace {
  from: number
  to: number
  /** Without the backslash that a saved text has before "_". */
  key: string
}

/** Where a text of the field names entries. */
const keyPlaces = (field: string, text: string): KeyPlace[] =>
  isKeyField(field)
    ? placesInList(text, 0, sharedTypeManager.isCitationField(field) ? CITATION : KEY)
    : citationsIn(field, text).flatMap(({ keys }) => keys)

/** A link or a cite command, with all that belongs to it. */
export interface Citation {
  from: number
  to: number
  /** As `\cite`; empty for a link. */
  command: string
  /** At least one. */
  keys: KeyPlace[]
}

export function citationsIn(field: string, text: string): Citation[] {
  if (!/[\\[]/.test(text)) return []
  return Array.from(text.matchAll(isNote(field) ? CITES_AND_LINKS : CITES), ({ 0: whole, index, indices }) => {
    const [start, end] = indices![1] ?? indices![2]!
    const keys = placesInList(text.slice(start, end), start)
    return { from: index, to: index + whole.length, command: /^[^[{]*/.exec(whole)![0], keys }
  }).filter(({ keys }) => keys.length > 0)
}

const KEY = /[^\s,](?:[^,]*[^\s,])?/g
/** These lists may have semicolons too. */
const CITATION = /[^\s,;](?:[^,;]*[^\s,;])?/g

function placesInList(list: string, start: number, pattern = KEY): KeyPlace[] {
  return Array.from(list.matchAll(pattern), ({ 0: key, index }) => {
    const from = start + index
    return { from, to: from + key.length, key: detexify(key) }
  })
}

/** The fields that hold text as it is. A note may be stored in another form. */
const plainFields = (item: BibItem): string[] =>
  item.fieldNames().filter(name => !isNote(name) && !isCompressedField(name))

/** Puts other cite keys in the place of those for which there is one, given in lower case. */
export function replaceKeys(item: BibItem, newKeyOf: (key: string) => string | undefined): void {
  const replaceIn = (field: string, text: string) =>
    replaceAt(
      text,
      keyPlaces(field, text).map(({ from, to, key }) => {
        return { from, to, text: newKeyOf(key.toLowerCase()) ?? text.slice(from, to) }
      }),
    )
  for (const field of plainFields(item)) {
    const before = item.stringValueOfField(field)
    const text = replaceIn(field, before)
    if (text !== before) item.setField(field, text)
  }
  changeAnnotation(item, note => replaceIn(ANNOTATION_FIELD, note))
}

/** Who names whom, as it was when last asked. Entries are known by their ids. */
interface Named {
  keysOf: Map<string, ReadonlySet<string>>
  naming: Map<string, Set<string>>
}
const lastNamed = new WeakMap<DocumentState, Named>()

/** The entries with a field that names the cite key, letter case aside. */
export function itemsNaming(state: DocumentState, citeKey: string): BibItem[] {
  let named = lastNamed.get(state)
  if (!named) lastNamed.set(state, (named = { keysOf: new Map(), naming: new Map() }))
  const { namesStale } = state.upkeep
  for (const id of namesStale) {
    const item = state.itemsById.get(id)
    update(named, id, item ? keysIn(item) : new Set())
  }
  namesStale.clear()
  return Array.from(named.naming.get(citeKey.toLowerCase()) ?? [], id => state.itemsById.get(id)!)
}

function update({ keysOf, naming }: Named, id: string, keys: ReadonlySet<string>): void {
  for (const key of keysOf.get(id) ?? []) naming.get(key)!.delete(id)
  if (keys.size) keysOf.set(id, keys)
  else keysOf.delete(id)
  for (const key of keys) {
    const ids = naming.get(key)
    if (ids) ids.add(id)
    else naming.set(key, new Set([id]))
  }
}

function keysIn(item: BibItem): Set<string> {
  const keys = new Set<string>()
  const read = (field: string, text: string) => {
    for (const { key } of keyPlaces(field, text)) keys.add(key.toLowerCase())
  }
  for (const field of plainFields(item)) read(field, item.stringValueOfField(field))
  read(ANNOTATION_FIELD, readAnnotation(item))
  return keys
}
