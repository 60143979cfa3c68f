/*
 * Runs formats against one sample entry and compares the exact result, first as cite keys through
 * `parseFormat`, then as relative paths through `filingPath`. Each case overrides only the fields
 * it is about. Without options every key counts as free.
 */
import { expect, test } from 'vitest'
import { createBibItem } from '../model/item.ts'
import { sharedTypeManager } from '../model/types.ts'
import { filingPath, parseFormat } from './format.ts'

/**
 * The solidus in Keywords and the dot in the folder `a.b` are there to be mistaken for a folder
 * and an extension.
 */
const fields = {
  Author: 'Alder, Maren and Brook, Tomas and Cedar, Ilse',
  Title: 'On the {Rate} of Decay of Isotopes',
  Year: '1998',
  Month: 'dec',
  Keywords: 'decay; nuclear/physics',
  Read: 'No',
  'Local-Url': '/papers/a.b/old name.PDF',
}

function entry(changes: Record<string, string> = {}, citeKey = 'p/q:1') {
  return createBibItem({ citeKey, fields: new Map(Object.entries({ ...fields, ...changes })) }, sharedTypeManager)
}

// With three authors, `[/etal1]2` names one, because the final digit replaces the count; `%1`
// keeps the digit as text, and 7 is dropped without effect, not being below 2. `%f{Year` lacks its
// brace and yields nothing, so the fallback numbers an empty name: `1`.
test.each([
  // people
  ['%a1', 'Alder'],
  ['%a[/]2', 'Alder/Brook'],
  ['%a[/][/etal1]2', 'Alder/etal'],
  ['%a[/][/etal%1]2', 'Alder/Brook/etal1'],
  ['%a[/][/etal1]3', 'Alder/Brook/Cedar'],
  ['%a[/][/etal7]2', 'Alder/Brook/etal'],
  ['%a-1', 'Cedar'],
  ['%a-x', 'AlderBrookCedar-x'],
  ['%a13', 'Ald'],
  ['%a[ and ][ et al.]2', 'Alder and Brook et al.'],
  ['%A1', 'Alder.M'],
  ['%A[ ][_]2', 'Alder_M Brook_T'],
  // titles
  ['%t8', 'On-the-R'],
  ['%T2', 'On-the-Rate-of-Decay'],
  ['%T[3]2', 'Rate-Decay'],
  ['%c{Title}', 'RDI'],
  ['%c{Title}0', 'OTRODOI'],
  // dates
  ['%y %Y %m', '98 1998 12'],
  // lists and fields
  ['%k', 'decaynuclear/physics'],
  ['%k[-][+]', 'decay+nuclear-physics'],
  ['%k[-][+]1', 'decay'],
  ['%w{Title}[ {][][_]3', 'On_the_Rate'],
  ['%f{Title}[_]5', 'On-th'],
  ['%f{Cite Key}x', 'x'],
  ['%s{Read}[yes][no]', 'no'],
  ['%l|%L|%e|%E[pdf]', 'old-name|old-name.PDF|.PDF|PDF'],
  // syntax
  ['%%%[%-%x%b%i{Key}5%', '%[-'],
  ['%f{Year', '1'],
  ['a%a[, %] ]2', 'aAlder, ] Brook'],
  ['a%a[, %', 'aAlder, Brook, Cedar'],
])('%s gives %s', (format, expected) => {
  expect(parseFormat(format, entry())).toBe(expected)
})

// Two digits below 50 belong to 2000, others to 1900. Text without digits counts as year 0, while
// an empty field leaves just the blank between the specifiers.
test.each([
  ['07', '07 2007'],
  ['49', '49 2049'],
  ['50', '50 1950'],
  ['in press', '00 0'],
  ['', ' '],
])('the year "%s" gives "%s"', (Year, expected) => {
  expect(parseFormat('%y %Y', entry({ Year }))).toBe(expected)
})

test('the date of a BibLaTeX entry has its year', () => {
  expect(parseFormat('%Y %f{Journal}', entry({ Year: '', Date: '2019-05-12', Journaltitle: 'J' }))).toBe('2019 J')
})

test('months are numbers, and January when nothing is known', () => {
  // `Spring` matches no month and 13 is too large, so both become 01. Letters win over digits:
  // `August 3` is 08.
  const months = ['Spring', '13', '7', 'August 3'].map(Month => parseFormat('%m', entry({ Month })))
  expect(months).toEqual(['01', '01', '07', '08'])
})

test('editors stand in for authors only where the format allows it', () => {
  const edited = entry({ Author: '', Editor: 'Doe, Jane' })
  expect(parseFormat('x%a1%p1', edited)).toBe('xDoe')
})

test('chance is bounded', () => {
  // A random value of 0 picks the first character each time; `%R` without a number gives one
  // letter and `%d0` none.
  expect(parseFormat('%r3%R%d0', entry(), undefined, { random: () => 0 })).toBe('aaaA')
  expect(parseFormat('%d999999999', entry())).toHaveLength(100)
})

// Only a solidus in the format makes a folder; one from a value becomes "-". Empty folders are
// dropped, which also keeps `/%t2%u0` relative. Its `2` counts UTF-16 units, so one `𠮷` remains.
test.each([
  ['%p1/%T5', {}, 'Alder/On the Rate of Decay of Isotopes'],
  ['%p1/%T5', { Author: 'A/B, C', Title: 'TCP/IP: a {S}tudy' }, 'A-B/TCP-IP a Study'],
  ['%T2 %c{Title}0 %w{Title}1', { Title: "D{\\v e}jiny {\\v c}esk{\\'e}" }, 'Dějiny české DČ Dějiny'],
  ['%p1/%T5', { Author: '..', Title: '..' }, '__/__'],
  ['%p1/%T5', { Author: '', Title: '' }, 'untitled'],
  ['%p1/%T5', { Author: '' }, 'On the Rate of Decay of Isotopes'],
  ['%f{Cite Key}', {}, 'p-q1'],
  ['%t/%T', { Title: 'Le temps\n\t  perdu : étude :' }, 'Le temps perdu étude/Le temps perdu étude'],
  ['/%t2%u0', { Title: '𠮷𠮷' }, '𠮷'],
])('files %s of %o at %s', (format, changes, expected) => {
  expect(filingPath(format, entry(changes))).toBe(expected)
})
