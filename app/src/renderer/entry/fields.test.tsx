/*
 * Checks, without rendering, how stored text and field names choose what an editor shows, and
 * which suggestions match the typed text.
 */
import { expect, test } from 'vitest'
import { fieldEditorKind, triStateUi } from './fields.tsx'
import { matching } from './SuggestingBox.tsx'

test('stored three-state values and the kinds of fields that an entry lacks', () => {
  // '1' is in neither list of triStateUi, so it gives '' just as an empty value does.
  expect(['Yes', ' 2', 'off', '1', ''].map(triStateUi)).toEqual(['2', '2', '0', '', ''])
  expect(['KEYWORDS ', 'rating', 'Read', 'Title'].map(fieldEditorKind)).toEqual([
    'keywords',
    'rating',
    'boolean',
    'plain',
  ])
})

test('values that begin with what is typed are offered first, and not the text itself', () => {
  const values = ['Ann Donner', 'Don Knuth', 'don', 'Roe']
  expect([matching(values, 'don'), matching(values, ' ')]).toEqual([['Don Knuth', 'Ann Donner'], []])
})
