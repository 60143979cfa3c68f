/**
 * Gives entries other cite keys, and has all that names them follow: Crossrefs, other fields, notes and static groups.
 *
 * Every entry has a name: the key by which these mean it. That is its cite key, unless another entry had the same one
 * first. Then it keeps its last name until the key is free: a book doesn't lose its chapters to another because both have
 * one key for a while. A file may have a key twice from the start. There static groups mean both entries, and all else
 * means the first.
 */
import type { BibItem } from '#core/model/item.ts'
import { replaceMembers } from './groups.ts'
import { itemsNaming, replaceKeys } from './keysInFields.ts'
import { itemsWithCrossref, moveBeforeParent, removeItems } from './state.ts'
import type { DocumentState } from './state.ts'

export interface CiteKeyChanges {
  changes: { from: string; to: string }[]
  /** How many Crossrefs were changed with them. */
  crossrefUpdated: number
}

export function changeCiteKeys(
  state: DocumentState,
  items: readonly BibItem[],
  newKeyOf: (item: BibItem) => string,
): CiteKeyChanges {
  const before = beforeChange(state)
  const changes: CiteKeyChanges['changes'] = []
  for (const item of items) {
    const from = item.citeKey
    const to = newKeyOf(item)
    if (to === from) continue
    for (const key of [from, to]) remember(state, before, key)
    item.setCiteKey(to)
    changes.push({ from, to })
    takeNames(state, [item], before)
  }
  return { changes, crossrefUpdated: follow(state, before) }
}

/**
 * Tells, while the entries get new cite keys, whether one may keep its own. Of several with the same key that is the one
 * that others mean by it, and the next one that asks when that has given it up.
 */
export function keyOwners({ library, upkeep }: DocumentState, items: readonly BibItem[]): (item: BibItem) => boolean {
  const { byCiteKey, byName } = upkeep
  const owners = new Map<string, BibItem>()
  const isOwner = (item: BibItem) => {
    const key = item.citeKey.toLowerCase()
    const owner = owners.get(key)
    if (owner && owner !== item && owner.citeKey.toLowerCase() === key) return false
    owners.set(key, item)
    return true
  }
  if (items.some(({ citeKey }) => citeKey && byCiteKey.get(citeKey).length > 1))
    for (const item of library.items)
      if (byName.keyOf(item)?.toLowerCase() === item.citeKey.toLowerCase()) isOwner(item)
  return isOwner
}

/** Takes entries out of the library. What names them names their heir from now on, if there is one. */
export function removeEntries(state: DocumentState, items: readonly BibItem[], heir?: BibItem): void {
  const before = beforeChange(state)
  const names = new Set(items.flatMap(item => [item.citeKey, state.upkeep.byName.keyOf(item)!]))
  for (const name of names) {
    remember(state, before, name)
    for (const child of itemsWithCrossref(state, name)) before.orphans.add(child)
  }
  removeItems(state, items)
  takeNames(
    state,
    [...names].flatMap(name => firstWith(state, name)),
    before,
  )
  follow(state, before, heir)
}

/** What a change of names starts from. */
interface Before {
  order: readonly BibItem[]
  /** The entries that a name meant, by the name in lower case; only names that the change touches. */
  meant: Map<string, Meant[]>
  /** The entries whose Crossref may lead to another parent than before, or to their first. */
  orphans: Set<BibItem>
}
interface Meant {
  item: BibItem
  name: string
}

const beforeChange = (state: DocumentState): Before => {
  return { order: state.library.items, meant: new Map(), orphans: new Set() }
}

function remember(state: DocumentState, { meant, orphans }: Before, name: string): void {
  const { byCiteKey, byName } = state.upkeep
  const key = name.toLowerCase()
  if (meant.has(key)) return
  const entries = byName.get(key).map(item => ({ item, name: byName.keyOf(item)! }))
  meant.set(key, entries)
  if (!byCiteKey.get(key).length) for (const child of itemsWithCrossref(state, key)) orphans.add(child)
}

/** Names entries by their cite keys where these are free, and then others by the names that this leaves. */
function takeNames(state: DocumentState, items: readonly BibItem[], before: Before): void {
  const { byName, textStale } = state.upkeep
  const taking = [...items]
  for (const item of taking) {
    const renamed = renamedWith(state, item)
    const names = renamed.map(each => byName.keyOf(each)!)
    for (const name of names) remember(state, before, name)
    for (const each of renamed) {
      byName.set(each, each.citeKey)
      textStale.add(each)
    }
    for (const name of names)
      if (byName.get(name).every(other => byName.keyOf(other) !== other.citeKey)) taking.push(...firstWith(state, name))
  }
}

/** The entry that gets a cite key for its name when that becomes free. */
const firstWith = (state: DocumentState, citeKey: string): readonly BibItem[] =>
  state.upkeep.byCiteKey.get(citeKey).slice(0, 1)

/**
 * The entry and all that have to be named by their cite keys together with it, since each has the name of the next one.
 * None while one of them can't.
 */
function renamedWith({ upkeep: { byName } }: DocumentState, first: BibItem): BibItem[] {
  const renamed = new Set([first])
  for (const { citeKey } of renamed) {
    if (!citeKey) return []
    for (const other of byName.get(citeKey)) {
      if (other === first) continue
      if (renamed.has(other) || byName.keyOf(other) === other.citeKey) return []
      renamed.add(other)
    }
  }
  return [...renamed]
}

/** Has everything name the entries that it meant before, or their heir. Answers how many Crossrefs changed. */
function follow(state: DocumentState, { order, meant, orphans }: Before, heir?: BibItem): number {
  const { byName } = state.upkeep
  const newNameOf = ({ item, name }: Meant) => {
    const newName = byName.keyOf(item) ?? (heir && byName.keyOf(heir))
    return newName === name ? undefined : newName
  }
  const changed = new Map([...meant].filter(([, entries]) => entries.some(newNameOf)))
  if (changed.size) {
    replaceMembers(state, key => {
      const entries = changed.get(key.toLowerCase()) ?? []
      const newNames = entries.flatMap(entry => newNameOf(entry) || [])
      return newNames.length && newNames.length === entries.length ? newNames : [key, ...newNames]
    })
  }

  const newNames = new Map<string, string>()
  for (const [key, entries] of changed) {
    const newName = itemsNaming(state, key).length && newNameOf(firstOf(entries, order))
    if (newName) newNames.set(key, newName)
  }
  let crossrefUpdated = 0
  // Children have the parents that they had.
  state.upkeep.keepsPlaces = true
  try {
    for (const item of new Set([...newNames.keys()].flatMap(key => itemsNaming(state, key)))) {
      const crossref = item.crossrefKey()
      // Who merges a book into its chapter leaves that without a parent.
      if (item === heir && newNames.get(crossref?.toLowerCase() ?? '') === byName.keyOf(heir))
        heir.removeField('Crossref')
      replaceKeys(item, key => newNames.get(key))
      if (item.crossrefKey() !== crossref) crossrefUpdated++
    }
  } finally {
    state.upkeep.keepsPlaces = false
  }
  for (const orphan of orphans) moveBeforeParent(state, orphan)
  return crossrefUpdated
}

function firstOf(entries: readonly Meant[], order: readonly BibItem[]): Meant {
  if (entries.length < 2) return entries[0]!
  const first = order.find(item => entries.some(entry => entry.item === item))
  return entries.find(({ item }) => item === first)!
}
