/*
 * Checks `readsBack` with chosen names of each kind, then compares its answer for cite keys with
 * what the parser really makes of them.
 */
import { expect, it } from 'vitest'
import { type NameKind, readsBack } from './names.ts'
import { parse } from './read.ts'

it.each<[NameKind, string[], string[]]>([
  ['citeKey', ['Müller:2001', '1999', 'a b', 'a{b}c', 'O"Brien', ''], ['a}b', 'a{b', 'a,b', 'a%b', ' a', 'a\r']],
  ['type', ['article', 'online-video'], ['', 'a b', 'größe', 'Comment', 'string', 'a{b']],
  ['field', ['Date-Added', 'a b', 'Größe'], ['', 'a=b', 'a,b', 'a}b', 'a%b', '@a{b}']],
  ['macro', ['jan', 'a:b'], ['', '12', 'a b', 'a#b', 'a"b', '{a}', 'a=b,']],
])('tells which names a %s may have', (kind, good, bad) => {
  expect(good.filter(name => !readsBack(kind, name))).toEqual([])
  expect(bad.filter(name => readsBack(kind, name))).toEqual([])
})

it('says of every short cite key what the reader does', () => {
  // The empty string among them makes the three loops cover shorter names too, down to none at
  // all.
  const characters = ['', ...'aB1 \n{}",=%#@()\\-é'.split('')]
  for (const first of characters) {
    for (const second of characters) {
      for (const third of characters) {
        const name = first + second + third
        const { items } = parse(`@misc{${name},\n\tnote = {x}}\n@misc{end}`)
        // The second entry counts as well: a bad key may swallow what follows its own entry.
        const intact = items.length === 2 && items[0]?.citeKey === name && items[0].stringValueOfField('note') === 'x'
        expect([name, readsBack('citeKey', name)]).toEqual([name, intact])
      }
    }
  }
})
