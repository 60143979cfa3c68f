/**
 * Which entries are in which groups. Sidebars ask that after every change, so what an entry tells of it is kept until the
 * entry changes.
 */
import { EntryTexts, keyTypeForKey } from '#core/groups/conditions.ts'
import type { ConditionKeyType, EvalOptions } from '#core/groups/conditions.ts'
import { buildCategoryGroups, categoriesOfItem, sameCategories, SmartGroup, StaticGroup } from '#core/groups/groups.ts'
import type { CategoryGroups, Group } from '#core/groups/groups.ts'
import type { BibItem } from '#core/model/item.ts'
import { sharedTypeManager } from '#core/model/types.ts'
import { itemFiles } from './entryFiles.ts'
import { perEntry } from './state.ts'
import type { DocumentState } from './state.ts'

/** The entries of a stored group in library order. */
export function groupMembers(state: DocumentState, group: Group): BibItem[] {
  const members: BibItem[] = []
  findMembers(state, [group], (_, item) => members.push(item))
  return members
}

/** Tells the entries of each group, by its index. Goes from an entry to its groups, for these are few. */
export function findMembers(
  state: DocumentState,
  groups: readonly (Group | undefined)[],
  found: (index: number, item: BibItem) => void,
): void {
  if (!groups.length) return
  const byCiteKey = new Map<string, number[]>()
  const byFilter: number[][] = []
  const others: [index: number, group: Group][] = []
  for (const [i, group] of groups.entries()) {
    if (group instanceof StaticGroup) {
      for (const key of group.keys) {
        const listing = byCiteKey.get(key)
        if (listing) listing.push(i)
        else byCiteKey.set(key, [i])
      }
    } else if (group instanceof SmartGroup && dependsOnEntryAlone(group)) {
      ;(byFilter[filterNumber(state, group)] ??= []).push(i)
    } else if (group) {
      others.push([i, group])
    }
  }
  const options = evalOpts(state)
  for (const item of state.library.items) {
    byCiteKey.get(item.citeKey.toLowerCase())?.forEach(i => found(i, item))
    if (byFilter.length) for (const number of filtersOf(state, item)) byFilter[number]?.forEach(i => found(i, item))
    if (!others.length) continue
    const asked = { ...options, texts: new EntryTexts(item) }
    for (const [i, group] of others) if (group.containsItem(item, asked)) found(i, item)
  }
}

/** The smart groups of a document that look at nothing but an entry's fields: one for each filter, and its number. */
interface Filters {
  groups: SmartGroup[]
  numbers: Map<string, number>
}
const knownFilters = new WeakMap<DocumentState, Filters>()

function filterNumber(state: DocumentState, group: SmartGroup): number {
  let known = knownFilters.get(state)
  if (!known) knownFilters.set(state, (known = { groups: [], numbers: new Map() }))
  const filter = JSON.stringify(group.filter)
  let number = known.numbers.get(filter)
  if (number === undefined) known.numbers.set(filter, (number = known.groups.push(group) - 1))
  return number
}

/** The numbers of the filters that let an entry through, of as many as it was asked for. */
const passedFilters = perEntry(() => ({ asked: 0, numbers: [] as number[] }))

function filtersOf(state: DocumentState, item: BibItem): readonly number[] {
  const { groups } = knownFilters.get(state)!
  const passed = passedFilters(state, item)
  if (passed.asked < groups.length) {
    const texts = new EntryTexts(item)
    for (; passed.asked < groups.length; passed.asked++)
      if (groups[passed.asked]!.containsItem(item, { texts })) passed.numbers.push(passed.asked)
  }
  return passed.numbers
}

function dependsOnEntryAlone({ filter }: SmartGroup): boolean {
  const others: ConditionKeyType[] = ['date', 'attachment']
  return !filter.conditions.some(({ key }) => others.includes(keyTypeForKey(key, sharedTypeManager)))
}

/** What the conditions of smart groups ask of the document. */
function evalOpts(state: DocumentState): EvalOptions {
  return {
    sessionStart: state.openedAt.getTime(),
    filesOf: item => itemFiles(item, state.library, state.path),
  }
}

// Categories

const categoriesOfEntry = perEntry(item => ({ id: item.id, ...categoriesOfItem(item) }))

interface LastCategories {
  revision: number
  ofEntries: ReturnType<typeof categoriesOfEntry>[]
  groups: CategoryGroups
}
const lastCategories = new WeakMap<DocumentState, LastCategories>()

/** The groups that authors and keywords make. Most changes leave them as they are. */
export function categoriesOf(state: DocumentState): CategoryGroups {
  const { revision, library } = state
  const last = lastCategories.get(state)
  if (last?.revision === revision) return last.groups
  const ofEntries = library.items.map(item => categoriesOfEntry(state, item))
  const isSame =
    last?.ofEntries.length === ofEntries.length &&
    last.ofEntries.every((before, i) => before.id === ofEntries[i]!.id && sameCategories(before, ofEntries[i]!))
  const groups = isSame
    ? last.groups
    : buildCategoryGroups(library, state.documentId, item => categoriesOfEntry(state, item))
  lastCategories.set(state, { revision, ofEntries, groups })
  return groups
}
