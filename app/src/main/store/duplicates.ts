// The search for entries that are there more than once.

import { comparedFields, equivalenceKey, itemsEquivalent } from '#core/model/equivalence.ts'
import type { BibItem } from '#core/model/item.ts'
import { sharedTypeManager } from '#core/model/types.ts'
import { authorsEquivalent } from '#core/names/person.ts'
import type { PersonName } from '#core/names/person.ts'
import type { DuplicateGroup } from '#core/shared/contract.ts'
import { shownText } from './fields.ts'
import type { DocumentState } from './state.ts'

/** Groups of entries that share a cite key, then groups of entries that say the same. */
export function findDuplicates({ library }: DocumentState): { groups: DuplicateGroup[]; total: number } {
  const { items } = library
  const byCiteKey = Map.groupBy(items, comparedCiteKey)
  byCiteKey.delete('')
  const sameCiteKey = [...byCiteKey.values()].filter(group => group.length > 1)
  const involved = new Set(sameCiteKey.flat())

  // A content group is dropped if all its members share a key already and it is as long as the key
  // group of its first member. Two of three entries with one key are thus still listed as saying
  // the same.
  const alreadyListed = (group: BibItem[]) =>
    group.every(item => involved.has(item)) && group.length === byCiteKey.get(comparedCiteKey(group[0]!))?.length
  const sameContent = [...Map.groupBy(items, item => equivalenceKey(item, sharedTypeManager)).values()]
    .flatMap(bucket => splitByContent(bucket as [BibItem, ...BibItem[]]))
    .filter(group => group.length > 1 && !alreadyListed(group))
  // Added only after the filter above has run, which must see the members of cite key groups
  // alone. As a set, it counts an entry in groups of both kinds once.
  for (const item of sameContent.flat()) involved.add(item)

  const groups = [
    ...sameCiteKey.map(group => duplicateGroup('citeKey', group)),
    ...sameContent.map(group => duplicateGroup('content', group)),
  ]
  return { groups, total: involved.size }
}

/**
 * A key of nothing but spaces gives '', the one group that findDuplicates throws away.
 */
function comparedCiteKey({ citeKey }: BibItem): string {
  return citeKey.trim().toLowerCase()
}

/**
 * Compares each entry with the first member of the groups found so far. Groups of one may come
 * back; the caller filters them out.
 */
function splitByContent(items: [BibItem, ...BibItem[]]): BibItem[][] {
  const [one, ...others] = items
  if (!others.length) return []
  const personFields = [...comparedFields(one, one, sharedTypeManager)].filter(field =>
    sharedTypeManager.isPersonField(field),
  )
  const groups: { people: PersonName[]; members: [BibItem, ...BibItem[]] }[] = []
  for (const item of items) {
    const people = personFields.flatMap(field => item.peopleForField(field))
    // Names are told apart at once, and there may be thousands of them beside one title.
    const isSame = (person: PersonName, i: number) => !!people[i] && authorsEquivalent(person, people[i])
    // The names only rule out: a longer list of people in the item passes, as does any item when
    // the group has none. itemsEquivalent then decides.
    const group = groups.find(
      known => known.people.every(isSame) && itemsEquivalent(known.members[0], item, sharedTypeManager),
    )
    if (group) group.members.push(item)
    else groups.push({ people, members: [item] })
  }
  return groups.map(({ members }) => members)
}

function duplicateGroup(kind: DuplicateGroup['kind'], items: BibItem[]): DuplicateGroup {
  const entries = items.map(item => {
    return {
      id: item.id,
      citeKey: item.citeKey,
      title: shownText(item, 'Title'),
    }
  })
  return { kind, entries }
}
