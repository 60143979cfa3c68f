/*
 * Packs lists with one `SentRows`, unpacks a clone of each delivery with a `KnownRows`, and counts
 * the rows that travelled in full.
 */
import { expect, test } from 'vitest'
import type { PublicationRow } from './contract.ts'
import { KnownRows, SentRows } from './rows.ts'

const row = (id: string, more: Partial<PublicationRow> = {}) => ({ id, rating: 0, ...more }) as PublicationRow

test('a page is sent what is new and sees the same list', () => {
  const sent = new SentRows()
  let page = new KnownRows()
  const [a, b] = [row('a', { color: '#ff0000' }), row('b')]
  const list = (rows: PublicationRow[]) => {
    const delivery = sent.pack({ rows, total: rows.length }, page.count)
    expect(page.unpack(structuredClone(delivery))).toEqual({ rows, total: rows.length })
    // Fresh rows travel column by column, so the length of the first column is their number.
    return (JSON.parse(new TextDecoder().decode(delivery.fresh)) as unknown[][])[0]!.length
  }
  expect(list([a, b])).toBe(2)
  expect(list([b, a])).toBe(0)
  expect(list([row('b', { rating: 3 }), a])).toBe(1)
  // Its count is 0 where three rows were sent, so `pack` resets and sends both again.
  page = new KnownRows() // loaded again
  expect(list([a, b])).toBe(2)
  expect(list([])).toBe(0)
})
