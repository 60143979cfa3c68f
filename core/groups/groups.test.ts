/*
 * Checks how groups are built from the records of a library and which entries they hold. Static
 * and smart groups are made from dictionaries and asked about three fixed entries through
 * `membersOf`; the author and keyword groups are computed from a parsed library as a tree of
 * nodes, with the members kept by group id.
 */
import { expect, test } from 'vitest'
import { parse } from '../bibtex/read.ts'
import { plistInteger } from '../bibtex/plist.ts'
import type { GroupDict } from '../bibtex/plist.ts'
import { authorGroupId, buildCategoryGroups, buildGroupFromDict, dictsOf } from './groups.ts'

const { items } = parse('@misc{a1, year = 2001} @misc{B2, title = {X}} @misc{c3, year = 2001, title = {x}}')

const membersOf = (kind: 'static' | 'smart', dict: GroupDict) => {
  const group = buildGroupFromDict(kind, dict)
  return items.filter(item => group?.containsItem(item)).map(item => item.citeKey)
}

test('a static group holds the entries that it lists, letter case aside', () => {
  // `b2` finds `B2`, while the empty piece and the unknown `gone` add nothing.
  expect(membersOf('static', { 'group name': 'g', keys: 'a1, b2,,gone ' })).toEqual(['a1', 'B2'])
  // Keys given as a list instead of a text are not read, so the group stays empty.
  expect(membersOf('static', { keys: ['a1'] })).toEqual([])
})

/**
 * Comparison 4 is `Equal`, written once as a plist integer and once as text, since both forms have
 * to be read alike.
 */
const year = { key: 'Year', comparison: plistInteger('4'), value: '2001' }
const title = { key: 'Title', comparison: '4', value: 'x', version: 0 }

test.each([
  [{}, ['a1', 'B2', 'c3']],
  [{ conditions: [] }, ['a1', 'B2', 'c3']],
  [{ conditions: [year, title] }, ['c3']],
  [{ conditions: [year, title], conjunction: plistInteger('1') }, ['a1', 'B2', 'c3']],
  [{ conditions: [year, title], conjunction: '1' }, ['a1', 'B2', 'c3']],
  [{ conditions: [year, title], conjunction: 2 }, ['c3']],
  [{ conditions: [{ key: 'Title', comparison: {}, value: 'X' }] }, ['B2']],
])('smart group %o', (dict: GroupDict, expected) => {
  // Only conjunction 1 means or; 2 acts as and. An unreadable comparison becomes 0, a group
  // comparison that minds letter case, so `X` finds `B2` but not the `x` of `c3`.
  expect(membersOf('smart', dict)).toEqual(expected)
})

test('a record holds a list of groups or a single one', () => {
  expect(dictsOf({ 'group name': 'g' })).toEqual([{ 'group name': 'g' }])
  expect(dictsOf('g')).toEqual([])
  expect(dictsOf(plistInteger('1'))).toEqual([])
})

test('authors and keywords are groups, however they are written', () => {
  const library = parse(String.raw`
    @misc{1, author = {M{\"u}ller, Jos{\'e} and Zed, A.}, keywords = {AI; {\"A}pfel}}
    @misc{2, author = {José Müller and {Bosch GmbH}}, keywords = {ai, {}, vision: new}}
    @misc{3, title = {None}, author = {Jos\'e M\"{u}ller}}`)
  const [first, second, third] = library.items.map(item => item.id)
  const { nodes, members } = buildCategoryGroups(library, 'doc-1')
  // Counts are entries, not subgroups: `Keywords` has three groups but 2 entries. `AI` and `ai`
  // share a group under the first spelling, `{}` makes none, and names are sorted as shown, so `A.
  // Zed` comes first.
  expect(nodes.map(({ kind, name, count, parentId }) => [kind, name, count, parentId])).toEqual([
    ['category', 'Authors', 3, undefined],
    ['author', 'A. Zed', 1, 'doc-1:cat:authors'],
    ['author', 'Bosch GmbH', 1, 'doc-1:cat:authors'],
    ['author', 'José Müller', 3, 'doc-1:cat:authors'],
    ['category', 'Keywords', 2, undefined],
    ['category', 'AI', 2, 'doc-1:cat:keywords'],
    ['category', 'Äpfel', 1, 'doc-1:cat:keywords'],
    ['category', 'vision: new', 1, 'doc-1:cat:keywords'],
  ])
  expect(nodes.map(({ storedName }) => storedName).filter(Boolean)).toEqual(['{Bosch GmbH}'])
  // The id is the same for a spelling that mixes TeX and plain letters and occurs in none of the
  // entries.
  expect(members.get(authorGroupId('doc-1', 'M{\\"u}ller, José'))).toEqual(new Set([first, second, third]))
  const ids = new Set(nodes.map(({ id }) => id))
  // The ids were collected before the library changes here. `Aardvark` now sorts ahead of `AI`,
  // yet it alone has a new id, so ids don't depend on position.
  library.items.pop()
  library.items[0]!.setField('keywords', 'AI, Aardvark')
  const fresh = buildCategoryGroups(library, 'doc-1').nodes.filter(({ id }) => !ids.has(id))
  expect(fresh.map(({ name }) => name)).toEqual(['Aardvark'])
  expect(buildCategoryGroups({ items: [] }, 'doc-1').nodes).toEqual([])
})
