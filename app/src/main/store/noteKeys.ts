/**
 * The entries that notes name by their cite keys, in links as `[[key]]` and in cite commands. Notes follow when one of
 * these gets another key.
 */
import type { BibItem } from '#core/model/item.ts'
import { detexify } from '#core/tex/display.ts'
import { CITE_LINK_RE, CITE_RE } from '../render/notes.ts'
import { changeAnnotation, readAnnotation } from './noteFields.ts'
import type { DocumentState } from './state.ts'

const CITES = new RegExp(CITE_RE.source, 'gi')

/** Puts another key, or the same, in the place of each that a note names. */
function replaceKeys(note: string, newKeyOf: (key: string) => string): string {
  return note
    .replace(CITES, command => {
      const start = command.lastIndexOf('{') + 1
      return command.slice(0, start) + command.slice(start).replace(/[^\s,}](?:[^,}]*[^\s,}])?/g, newKeyOf)
    })
    .replace(CITE_LINK_RE, link => link.replace(/[^\s[\]](?:[^[\]]*[^\s[\]])?/, newKeyOf))
}

/** A saved note has `\_` for the "_" of a key. */
const comparedKey = (key: string): string => detexify(key).toLowerCase()

/** Has the notes of these entries name others by their new cite keys, given by the lower-cased old ones. */
export function followInNotes(items: Iterable<BibItem>, renames: ReadonlyMap<string, string>): void {
  const newKeyOf = (key: string) => renames.get(comparedKey(key)) || key
  for (const item of items) changeAnnotation(item, note => replaceKeys(note, newKeyOf))
}

/** Who names whom, as it was when last asked. Entries are known by their ids. */
interface Named {
  keysOf: Map<string, ReadonlySet<string>>
  naming: Map<string, Set<string>>
}
const lastNamed = new WeakMap<DocumentState, Named>()

/** The entries whose notes name the cite key, letter case aside. */
export function itemsNaming(state: DocumentState, citeKey: string): BibItem[] {
  let named = lastNamed.get(state)
  if (!named) lastNamed.set(state, (named = { keysOf: new Map(), naming: new Map() }))
  const { notesStale } = state.upkeep
  for (const id of notesStale) {
    const item = state.itemsById.get(id)
    update(named, id, item ? keysIn(readAnnotation(item)) : new Set())
  }
  notesStale.clear()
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

function keysIn(note: string): Set<string> {
  const keys = new Set<string>()
  replaceKeys(note, key => {
    keys.add(comparedKey(key))
    return key
  })
  return keys
}
