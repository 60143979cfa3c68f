/*
 * Builds entries, makes a key for each beside a set of taken ones and compares the result. The
 * tables pass plain lists, so their cases stand alone; the last test shares one TakenKeys, so the
 * order of its steps counts.
 */
import { expect, test } from 'vitest'
import { createBibItem } from '../model/item.ts'
import { sharedTypeManager } from '../model/types.ts'
import { generateCiteKey, TakenKeys } from './unique.ts'

const DEFAULT = '%p[/][/etal1]2:%Y%u0'

function generate(format: string, taken: string[] = [], citeKey = '', changes: Record<string, string> = {}) {
  const fields = { Author: 'Alder, Maren', Year: '1998', Title: 'On the {Rate} of Decay of Isotopes', ...changes }
  const item = createBibItem({ citeKey, fields: new Map(Object.entries(fields)) }, sharedTypeManager)
  return generateCiteKey(format, item, taken)
}

const letters = Array.from('abcdefghijklmnopqrstuvwxyz')

// With `[title]2` the last letter is hash % 26, here 5 or `f`; the universal form draws the first
// from t to w, hence `wf` beside `df`. `AlderZ` comes back though taken, since no one-letter
// ending is free.
test.each([
  [DEFAULT, [], 'Alder:1998'],
  [DEFAULT, ['alder:1998'], 'Alder:1998a'],
  [DEFAULT, ['Alder:1998', ...letters.map(letter => `Alder:1998${letter}`)], 'Alder:1998aa'],
  ['%a1:%Y%u', [], 'Alder:1998a'],
  ['%a1:%Y%u2x', ['Alder:1998aax'], 'Alder:1998abx'],
  ['%a1%U1', letters.map(letter => `alder${letter}`), 'AlderZ'],
  ['%a1%n0', ['', 1, 2, 3, 4, 5, 6, 7, 8, 9].map(end => `Alder${end}`), 'Alder10'],
  ['%a1%u[-]0', ['Alder'], 'Alder-a'],
  ['%b', ['1'], '2'],
  // letters from a field's text
  ['%a1:%Y%u[title]2', [], 'Alder:1998wf'],
  ['%a1_%Y%u[title]2', [], 'Alder_1998df'],
  ['%a1_%Y%u[title]2', ['alder_1998df'], 'Alder_1998aa'],
  ['%a1:%Y%u[doi][title]2', [], 'Alder:1998wf'],
  // what would end a key in the file is left out before the key is compared
  ['%a1,%Y}%u0 ', ['alder1998'], 'Alder1998a'],
  [',', ['1'], '2'],
  // and so is what BibTeX or Biber can't read; words are joined as those of a title
  ['%a1 %Y', [], 'Alder-1998'],
  ["%a1  %x#~'%Y =%u0", ['alder-1998'], 'Alder-1998-a'],
])('%s beside %s gives %s', (format, taken, expected) => {
  expect(generate(format, taken)).toBe(expected)
})

// Both spellings reduce to `10.9999/alpha.7` before hashing, so the letters must agree.
test.each(['10.9999/alpha.7', 'https://doi.org/10.9999%2Falpha.7'])('%s chooses the letters', Doi => {
  expect(generate('%a1:%Y%u[doi]2', [], '', { Doi })).toBe('Alder:1998el')
})

// `Alderc` lacks the `-` of its format, so it is not kept, and the bare `Alder` is free.
test.each([
  [DEFAULT, 'Alder:1998c', 'Alder:1998c'],
  [DEFAULT, 'Alder:1998C', 'Alder:1998a'],
  ['%a1%u[-]0', 'Alder-c', 'Alder-c'],
  ['%a1%u[-]0', 'Alderc', 'Alder'],
])('%s for an entry with the key %s gives %s', (format, citeKey, expected) => {
  expect(generate(format, ['Alder:1998', citeKey], citeKey)).toBe(expected)
})

test(
  'thousands of entries without author and year get keys soon, and those that are given up',
  { timeout: 5000 },
  () => {
    const keys = new Set<string>()
    const taken = new TakenKeys(key => keys.has(key))
    const next = (citeKey?: string) => {
      const item = createBibItem({ ...(citeKey && { citeKey }) }, sharedTypeManager)
      const key = generateCiteKey(DEFAULT, item, taken)
      keys.add(key.toLowerCase())
      return key
    }
    const made = Array.from({ length: 20_000 }, () => next())
    // The bare key and 26 + 676 + 17,576 endings fill places 0 to 18,278, so place 19,999 is
    // four-letter ending 1,720 = 2 × 676 + 14 × 26 + 4, `acoe`.
    expect([made[1], made[27], made.at(-1)]).toEqual([':a', ':aa', ':acoe'])

    expect(next(':C')).toBe(':c')
    keys.delete(':b')
    // The search has already passed all one-letter endings, so it must be told that `:b` is free
    // again.
    taken.release(':b')
    expect([next(), next()]).toEqual([':b', ':acof'])
  },
)
