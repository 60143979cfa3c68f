/*
 * Checks which stretches of text the finders mark, by offsets or by names alone, without an
 * editor.
 */
import { expect, test } from 'vitest'
import { findMathSpans, handlebarsMarks, mathMarks, tableMarks } from './editorMarks.ts'

// In the first case the `$` at 2 can't close, being followed by another; the one at 3 does, so the
// span ends at 4.
test.each([
  ['$a$$b$', [[0, 4]]],
  ['x $a$ y $$b$$ z', [[2, 5], [8, 13]]], // prettier-ignore
  ['costs \\$5 or \\$6', []],
  ['$a$ and $b', [[0, 3]]],
])('inline math of %s', (text, spans) => expect(findMathSpans(text)).toEqual(spans))

test('a display block over three lines, its opening indented', () => {
  const marks = mathMarks([
    { from: 0, text: ' $$' },
    { from: 4, text: '\\leftarrow x^2' },
    { from: 19, text: '$$' },
  ])
  // Offsets count line breaks: 14 characters from 4 and a break lead to 19. Delimiters come first,
  // then the inner marks by kind, not by position.
  expect(marks).toEqual([
    { from: 1, to: 3, name: 'delimiter' },
    { from: 19, to: 21, name: 'delimiter' },
    { from: 4, to: 9, name: 'command' },
    { from: 16, to: 17, name: 'operator' },
  ])
})

test('tables and template expressions', () => {
  expect(tableMarks([{ from: 0, text: '| a | b |' }]).map(mark => mark.name)).toEqual(['table', 'pipe', 'pipe', 'pipe'])
  expect(tableMarks([{ from: 0, text: 'a | b' }])).toEqual([])
  const names = handlebarsMarks([{ from: 0, text: '{{#each x}}{{{this}}}{{else}}{{y}}{{/each}}' }]).map(
    mark => mark.name,
  )
  expect(names).toEqual(['block', 'expression', 'block', 'expression', 'block'])
})
