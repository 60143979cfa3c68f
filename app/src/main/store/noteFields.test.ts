import { expect, test } from 'vitest'
import type { BibItem } from '#core/model/item.ts'
import { parse } from '#core/bibtex/read.ts'
import { readAbstract, readAnnotation, writeAbstract, writeAnnotation } from './noteFields.ts'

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
  writeAbstract(item, '', 'plain')
  writeAnnotation(item, '', 'readable')
  expect(item.fieldNames()).toEqual([])
})
