/*
 * Checks how typed text becomes words and phrases, and then a query for SQLite's full-text search.
 */
import { expect, test } from 'vitest'
import { parseSearchQuery, toMatchQuery } from './searchQuery.ts'

// Parentheses split words but keep them in one token, so `S0140-6736(97)11096*` gets a single `*`,
// after its last word.
test.each([
  ['Graph "neural network" (2019)', '"graph"* "neural network" "2019"*'],
  ['*** () ""', ''],
  ['"machine  learn', '"machine learn"'],
  ['foo"bar baz"qux', '"foo"* "bar baz" "qux"*'],
  ['"graph"', '"graph"'],
  ['"a(b)" S0140-6736(97)11096*', '"a b" "s0140-6736 97 11096"*'],
  ['a-b OR c:d', '"a-b"* "or"* "c:d"*'],
])('%s is searched as %s', (query, match) => {
  expect(toMatchQuery(query)).toBe(match)
})

test('a query is split into words and phrases', () => {
  expect(parseSearchQuery('Foo "( Bar* )"')).toEqual([
    { words: ['foo'], phrase: false },
    { words: ['bar'], phrase: true },
  ])
})
