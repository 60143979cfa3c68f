/*
 * Writes notes and abstracts in their storage forms and reads them back, checking both the text
 * and which field is left holding it. A second test packs texts of several sizes to see which are
 * unpacked on reading.
 */
import { expect, test } from 'vitest'
import type { BibItem } from '#core/model/item.ts'
import { parse } from '#core/bibtex/read.ts'
import { encodeCompressed, readAbstract, readAnnotation, writeAbstract, writeAnnotation } from './noteFields.ts'

const entry = (fields: string): BibItem => parse(`@misc{k, ${fields}}`).items[0]!

test('every form reads back, and one form replaces the other', () => {
  const item = entry('annote = {old {\\o}}')
  expect(readAnnotation(item)).toBe('old {\\o}')
  const text = '50% of {x} and %25, ü'
  for (const mode of ['readable', 'compressed', 'readable'] as const) {
    writeAnnotation(item, text, mode)
    expect(readAnnotation(item)).toBe(text)
    expect(item.fieldNames()).toEqual([mode === 'readable' ? 'Annote' : 'Tmrl-Annotation'])
  }
  writeAbstract(item, text, 'compressed')
  writeAbstract(item, '10% less', 'plain')
  expect(readAbstract(item)).toBe('10% less')
  // Stored as it stands this would read back as `a{b`, so even plain mode escapes it, to
  // `a%257Bb`.
  writeAbstract(item, 'a%7Bb', 'plain')
  expect(readAbstract(item)).toBe('a%7Bb')
  writeAbstract(item, '', 'plain')
  writeAnnotation(item, '', 'readable')
  expect(item.fieldNames()).toEqual([])
})

test('a packed text that would fill the memory stays packed, one that is only long does not', () => {
  const read = (text: string) => {
    const packed = encodeCompressed(text)
    const note = readAnnotation(entry(`tmrl-annotation = {${packed}}`))
    return note === packed ? 'packed' : note === text && 'unpacked'
  }
  // About 119,000 characters: over the fixed limit of 100,000, yet allowed because the limit grows
  // to 100 times the packed length.
  const words = Array.from({ length: 30_000 }, (_, i) => i.toString(36)).join(' ')
  expect([words, `${words} 日本`, '', 'a'.repeat(99_000), 'a'.repeat(1e7)].map(read)).toEqual([
    ...Array<string>(4).fill('unpacked'),
    'packed',
  ])
})
