/*
 * Checks the pure helpers behind the table: sharing out width, moving a column and finding a row
 * by typing. The width cases run on one set of four columns, so their numbers can be compared with
 * each other.
 */
import { expect, test } from 'vitest'
import type { PublicationRow } from '#core/shared/contract.ts'
import { storeT } from '../state/translate.ts'
import { buildColumns, columnWidths, nextTypeMatch, reorderColumns } from './columns.tsx'

/**
 * The base widths are 160, 240, 360 and 160, in all 920. They can give up 56, 144, 196 and 40, in
 * all 436; a viewport of 920 - 436 / 2 therefore takes half of each.
 */
const columns = buildColumns(['citeKey', 'authors', 'title', 'Journal'], storeT('en'))

test.each([
  ['spare room goes to the growing columns', {}, 1000 + 20, [160, 240 + 100 / 3, 360 + 100 / 3, 160 + 100 / 3]],
  ['a column that the user sized keeps its width', { title: 300 }, 860 + 100, [160, 290, 300, 210]],
  [
    'where room lacks, columns give up theirs',
    {},
    920 - 436 / 2,
    [160 - 56 / 2, 240 - 144 / 2, 360 - 196 / 2, 160 - 40 / 2],
  ],
  ['down to a width that can be read, but for those that the user sized', { authors: 240 }, 300, [104, 240, 164, 120]],
])('%s', (_, stored, viewport, widths) => {
  expect(columnWidths(columns, stored, viewport).map(Math.round)).toEqual(widths.map(Math.round))
})

test('a field may be called like something that every object has', () => {
  const [column] = buildColumns(['__proto__'], storeT('en'))
  // The row has no such field of its own, so the cell must be empty instead of showing the
  // object's prototype.
  expect(column!.cell({ extra: { Journal: 'J' } } as unknown as PublicationRow)).toBe('')
  expect(columnWidths([column!], {}, 160)).toEqual([160])
})

test('a column goes before the one it is dropped on', () => {
  expect(reorderColumns(['A', 'B', 'C'], 'A', 'C')).toEqual(['B', 'A', 'C'])
  expect(reorderColumns(['A', 'B'], 'A', 'B')).toEqual(['A', 'B'])
  expect(reorderColumns(['A', 'B'], 'X', 'B')).toEqual(['A', 'B'])
})

test('typing finds the next row by the sorted column, around the end', () => {
  const rows = ['Smith', 'Adams', 'smile'].map(authorsDisplay => ({ authorsDisplay }) as PublicationRow)
  expect(nextTypeMatch(rows, 1, 'sm', 'authors')).toBe(2)
  // A start just past the last row wraps to index 0.
  expect(nextTypeMatch(rows, 3, 'sm', 'authors')).toBe(0)
  expect(nextTypeMatch(rows, 0, 'x', 'authors')).toBe(-1)
})
