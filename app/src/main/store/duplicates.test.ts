/*
 * Searches one small library for entries that share a key or a content, and compares the groups in
 * order.
 */
import { expect, test } from 'vitest'
import { parse } from '#core/bibtex/read.ts'
import { findDuplicates } from './duplicates.ts'
import { createState } from './state.ts'

test('duplicates share a cite key or say the same; a group is listed once', () => {
  const library = parse(`@misc{Key, title = {{S}ame}} @misc{key, title = {{S}ame}}
    @misc{a, title = {Other}} @misc{b, title = {Other}} @misc{c, title = {Alone}}
    @misc{, title = {X}} @misc{, title = {Y}}`)
  const { groups, total } = findDuplicates(createState(library, 'doc-0'))
  expect(groups.map(({ kind, entries }) => [kind, ...entries.map(entry => entry.citeKey)])).toEqual([
    ['citeKey', 'Key', 'key'],
    ['content', 'a', 'b'],
  ])
  expect(groups[0]!.entries[0]!.title).toBe('Same')
  // Key, key, a and b count; c stands alone, and the two empty keys form no group.
  expect(total).toBe(4)
})
