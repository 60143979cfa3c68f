/*
 * Checks the logic of the keyword field without rendering it: `settled` turns the draft into
 * keywords, and `tokenKey` answers the next state and caret for a key. Both work on plain states,
 * which `tokens` writes as short strings.
 */
import { expect, test } from 'vitest'
import { settled, tokenKey } from './TokenInput.tsx'

/** `a b|draft|c`: the keywords before the insertion point, what is typed there, and those after it. */
function tokens(text: string) {
  // An empty part gives an empty list or draft, as in `a||c`.
  const [before, draft, after] = text.split('|').map(part => part.trim())
  const list = (part = '') => part.split(' ').filter(Boolean)
  return { before: list(before), draft: draft!, after: list(after) }
}

test('typed text becomes keywords, without those that are there already', () => {
  // "graph" and "X:Y" are dropped because case doesn't count.
  expect(settled(tokens('GRAPH|graph; x:y, X:Y|z'))).toEqual(tokens('GRAPH x:y||z'))
})

test('a keyword that the caret only passes stays whole', () => {
  const caret = { atStart: true, atEnd: true }
  // Written out, since the short form splits keywords at spaces.
  const state = { before: ['a', 'health and safety'], draft: '', after: [] }
  const within = tokenKey(state, 'ArrowLeft', caret)!.state
  expect(within.draft).toBe('health and safety')
  expect(tokenKey(within, 'ArrowRight', caret)!.state).toEqual(state)
})

// Undefined as the new state means that `tokenKey` leaves the key alone.
test.each([
  ['Enter', 'a|b|c', 'a b||c', undefined],
  ['ArrowLeft', 'a b||c', 'a|b|c', 'end'],
  ['ArrowLeft', 'a|x|c', '|a|x c', 'end'],
  ['ArrowRight', 'a||b c', 'a|b|c', 'start'],
  ['ArrowRight', 'a|x|', 'a x||', 'start'],
  ['Backspace', 'a b||c', 'a||c', undefined],
  ['Delete', 'a||b c', 'a||c', undefined],
  ['Backspace', 'a|x|c', undefined, undefined],
  ['ArrowLeft', '||c', undefined, undefined],
])('%s in %s gives %s', (key, from, to, caret) => {
  const result = tokenKey(tokens(from), key, { atStart: true, atEnd: true })
  expect(result?.state).toEqual(to === undefined ? undefined : tokens(to))
  expect(result?.caret).toBe(caret)
})
