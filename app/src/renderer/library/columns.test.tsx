import { expect, test } from 'vitest'
import type { PublicationRow } from '#core/shared/contract.ts'
import { storeT } from '../state/translate.ts'
import { buildColumns, columnWidths, formatCiteCommand, nextTypeMatch, reorderColumns } from './columns.tsx'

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

test('the cite command of dragged entries, whatever their keys hold', () => {
  expect(formatCiteCommand('\\cite{%K} 100%% %x %%K', ['a$&b', 'c'])).toBe('\\cite{a$&b,c} 100% %x %K')
})

test('a column goes before the one it is dropped on', () => {
  expect(reorderColumns(['A', 'B', 'C'], 'A', 'C')).toEqual(['B', 'A', 'C'])
  expect(reorderColumns(['A', 'B'], 'A', 'B')).toEqual(['A', 'B'])
  expect(reorderColumns(['A', 'B'], 'X', 'B')).toEqual(['A', 'B'])
})

test('typing finds the next row by the sorted column, around the end', () => {
  const rows = ['Smith', 'Adams', 'smile'].map(authorsDisplay => ({ authorsDisplay }) as PublicationRow)
  expect(nextTypeMatch(rows, 1, 'sm', 'authors')).toBe(2)
  expect(nextTypeMatch(rows, 3, 'sm', 'authors')).toBe(0)
  expect(nextTypeMatch(rows, 0, 'x', 'authors')).toBe(-1)
})
