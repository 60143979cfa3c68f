/*
 * Checks which entries the conditions and filters of smart groups hold, and how the dates and
 * group values beneath them are read. The tables of conditions go through `holds`, which makes a
 * new condition and a new entry for each call, so no converted text is carried from one row to the
 * next. All entries share one type manager, whose override has to be set before a condition asks
 * it for the type of a key. Files, the current time and the session start are handed in as
 * options, so that the results don't hang on the clock or on an open document.
 */
import { describe, expect, test } from 'vitest'
import { createBibItem } from '../model/item.ts'
import { TypeManager } from '../model/types.ts'
import { texify } from '../tex/texify.ts'
import {
  AttachmentComparison,
  Condition,
  Conjunction,
  DateComparison,
  type EvalOptions,
  Filter,
  parseTomarelDate,
  splitGroupFieldValue,
  StringComparison,
} from './conditions.ts'

const types = new TypeManager()
// Without this, `Checked` would be compared as text, and the rows below that expect `mixed` for an
// empty field would fail.
types.setFieldTypeOverrides({ 'Three state fields': ['Checked'] })

function entry(fields: Record<string, string>) {
  return createBibItem({ type: 'article', fields: new Map(Object.entries(fields)) }, types)
}

function holds(key: string, comparison: number, value: string, fields: Record<string, string>, options?: EvalOptions) {
  return new Condition({ key, comparison, value }).evaluate(entry(fields), options)
}

const { GroupContain, GroupNotContain, Contain, NotContain, Equal, NotEqual, StartWith, EndWith, Smaller, Larger } =
  StringComparison

describe('text', () => {
  // Stored as a file has it, with TeX and wrapped lines, while most values sought below are in
  // readable form: both sides are converted before they are compared.
  const book = {
    Title: 'The {G}r{\\"o}{\\ss}e of R\\&D',
    Year: '2020',
    Keywords: 'AI; {\\"A}pfel, Robots',
    Abstract: '\n  Wrapped in\n  the file',
    Journal: 'J. of the\n ACM',
  }
  // An empty key holds for every entry. `date-added` is not the exact `Date-Added`, so it counts
  // as text, and its empty text contains the empty value. As a date key, comparison 2 would mean
  // this week and turn down an entry without a date.
  test.each([
    ['', Contain, 'x', true],
    ['title', Contain, 'Größe of r&d', true],
    ['Title', Contain, '{\\"o}', true],
    ['Title', NotContain, '', false],
    ['Title', Equal, 'the größe of R&D', true],
    ['Title', NotEqual, 'größe', true],
    ['Title', StartWith, 'the g', true],
    ['Title', EndWith, 'R&D', true],
    ['Title', EndWith, 'The', false],
    ['Title', 12, 'größe', true],
    ['Year', Smaller, '10000', true],
    ['Year', Larger, '2020', false],
    ['Title', Contain, '{', true],
    ['Year', Contain, '{', false],
    ['Any Field', Equal, 'THE GRÖSSE OF R&D', false],
    ['Any Field', Equal, 'the größe of r&d', true],
    ['Any Field', Equal, '202', false],
    ['Any Field', NotEqual, '2020', false],
    ['Any Field', StartWith, 'ai', true],
    ['Any Field', EndWith, '20', true],
    ['Any Field', EndWith, 'ai', false],
    ['Any Field', NotContain, 'äpfel', false],
    ['Keywords', GroupContain, 'Äpfel', true],
    ['Keywords', GroupContain, 'ai', false],
    ['Keywords', GroupNotContain, 'Rob', true],
    ['Any Field', GroupContain, 'Robots', true],
    ['date-added', Contain, '', true],
    ['Abstract', StartWith, 'wrapped in the', true],
    ['Any Field', Contain, 'in the file', true],
    ['Journal', GroupContain, 'J. of the ACM', true],
  ])('%s %i %s: %s', (key, comparison, value, expected) => {
    // Comparison 12 is unknown and falls through to a search anywhere in the text. 2020 is smaller
    // than 10000 because digits compare as numbers. For `Any Field`, separators stand around the
    // fields: `20` ends one, but `202` is the whole of none. `GRÖSSE` in lower case is `grösse`,
    // which differs from `größe`.
    expect(holds(key, comparison, value, book)).toBe(expected)
  })

  test('what BibLaTeX calls otherwise', () => {
    const article = { Date: '2019-05-12', Journaltitle: 'Nature' }
    expect(holds('Year', Equal, '2019', article)).toBe(true)
    // Group comparisons read the field on a path of their own, so the other name has to be found
    // there too.
    expect(holds('Journal', GroupContain, 'Nature', article)).toBe(true)
  })

  test('a match outlives saving, whatever the text is saved as', () => {
    const value = 'Don’t pay 5–10% (“±2 €”)'
    expect(holds('Title', Equal, value, { Title: value })).toBe(true)
    // Field and value both pass through `asReopened`, so they meet in the same form even if
    // `texify` wrote the characters as commands.
    expect(holds('Title', Equal, value, { Title: texify(value) })).toBe(true)
  })

  test('people', () => {
    const author = { Author: 'Jos{\\\'e} M{\\"u}ller and B. Baker' }
    // People are compared as names, not as text: a further given name does no harm, but the bare
    // initial `J.` does not match `José`.
    expect(holds('Author', GroupContain, 'Müller, José Maria', author)).toBe(true)
    expect(holds('Author', GroupContain, 'Müller, J.', author)).toBe(false)
    expect(holds('Any Field', GroupNotContain, 'Baker, B.', author)).toBe(false)
    const child = entry({ Crossref: 'p' })
    // The store answers any cite key with the parent, which is enough for the child's `Crossref`
    // to lead to its authors.
    child.setStore({ itemForCiteKey: () => entry(author) })
    expect(new Condition({ key: 'Author', comparison: GroupContain, value: 'B. Baker' }).evaluate(child)).toBe(true)
    // Only group comparisons look at inherited values; a text comparison sees the child's own
    // fields.
    expect(new Condition({ key: 'Author', comparison: Contain, value: 'Baker' }).evaluate(child)).toBe(false)
  })
})

test.each([
  ['Read', Equal, 'no', {}, true],
  ['Read', Contain, 'yes', { Read: 'Y' }, true],
  ['Read', NotContain, '1', { Read: 'true' }, false],
  ['Checked', Equal, 'mixed', {}, true],
  ['Checked', Equal, 'off', { Checked: '0' }, true],
  ['Checked', Larger, '1', { Checked: '2' }, true],
  ['Rating', Smaller, '3', {}, true],
  ['Rating', Larger, '3', { Rating: '5' }, true],
  ['Rating', EndWith, '3', { Rating: '3' }, true],
  ['Tmrl-Color', Equal, 'clear', {}, true],
  ['Tmrl-Color', NotEqual, 'RED', { 'Tmrl-Color': 'red' }, false],
] as [string, number, string, Record<string, string>, boolean][])(
  '%s %i %s on %j: %s',
  (key, code, value, fields, expected) => {
    // For typed keys, containing, starting and ending all mean equal. An empty field still has a
    // value: no for `Read`, mixed for `Checked`, 0 for `Rating`, `clear` for the color. `Checked`
    // 2 is on and 1 is mixed, so 2 is larger.
    expect(holds(key, code, value, fields)).toBe(expected)
  },
)

test.each([
  ['Local File', AttachmentComparison.CountEqual, '1', true],
  ['Remote URL', AttachmentComparison.CountLarger, '1', true],
  ['Remote URL', AttachmentComparison.CountSmaller, '2', false],
  ['Remote URL', AttachmentComparison.StartWith, 'HTTPS:', true],
  ['Remote URL', AttachmentComparison.EndWith, '/a', true],
  ['Remote URL', AttachmentComparison.NotContain, 'x.org', false],
  ['Local File', AttachmentComparison.NotContain, 'x.org', true],
  ['Local File', 9, 'papers', true],
])('%s %i %s: %s', (key, comparison, value, expected) => {
  // The key picks the kind first: `Remote URL` counts two of these, so more than 1 but not fewer
  // than 2. One matching file is enough for a text comparison, and `NotContain` needs all of the
  // kind to lack the text.
  const filesOf = () => [
    { kind: 'file' as const, url: '/papers/a.pdf' },
    { kind: 'url' as const, url: 'http://x.org/a' },
    { kind: 'url' as const, url: 'https://x.org/b' },
  ]
  expect(holds(key, comparison, value, {}, { filesOf })).toBe(expected)
})

describe('dates', () => {
  // A Wednesday.
  const now = new Date(2021, 2, 31, 15, 30).getTime()
  // With no first weekday given, weeks begin on Sunday: Wednesday the 31st less 3 days is the
  // 28th.
  const { Today, Yesterday, ThisWeek, LastWeek, Exactly, InLast, NotInLast, Between } = DateComparison

  // The first and the last day that the condition takes; empty where it is open.
  test.each([
    [Today, '', '2021-03-31', ''],
    [Yesterday, '', '2021-03-30', '2021-03-30'],
    [ThisWeek, '', '2021-03-28', ''],
    [LastWeek, '', '2021-03-21', '2021-03-27'],
    [Exactly, '0 2', '2021-03-28', '2021-04-03'],
    [Exactly, '1 3', '2021-02-01', '2021-02-28'],
    [InLast, '2 1', '2021-03-30', ''],
    [InLast, '1 4', '2021-01-01', ''],
    [NotInLast, '1 3', '', '2021-02-28'],
    [Between, '3 1 1', '2021-03-28', '2021-03-30'],
    [Between, '1 3 1', '2021-03-28', '2021-03-30'],
    [DateComparison.Date, '2021-03-28', '2021-03-28', '2021-03-28'],
    [DateComparison.Date, 'some day', '', ''],
    [DateComparison.AfterDate, '2021-03-28', '2021-03-29', ''],
    [DateComparison.BeforeDate, '2021-03-28', '', '2021-03-27'],
    [DateComparison.InDateRange, '2021-03-01 to 2021-03-28', '2021-03-01', '2021-03-28'],
    [DateComparison.InDateRange, ' to 2021-03-28', '', '2021-03-28'],
    [13, '', '', ''],
  ])('%i %s: from %s to %s', (comparison, value, first, last) => {
    const takes = (date: string) => holds('Date-Added', comparison, value, { 'Date-Added': date }, { now })
    // Counts days in UTC so that `toISOString` can't shift the date; day 0 of March carries over
    // to February 28. The time has no zone, so the condition reads the result as local.
    const neighbour = (date: string, days: number, time: string) => {
      const [year = 0, month = 1, day = 1] = date.split('-').map(Number)
      return `${new Date(Date.UTC(year, month - 1, day + days)).toISOString().slice(0, 10)} ${time}`
    }
    // An open side is tried with a date far beyond it. For `1 3`, exactly one month ago, the
    // window runs from February 1 up to, not including, March 1, so the last second of February 28
    // still counts.
    expect(takes(first ? `${first} 00:00:00` : '1800-01-01')).toBe(true)
    expect(takes(last ? `${last} 23:59:59` : '2999-01-01')).toBe(true)
    if (first) expect(takes(neighbour(first, -1, '23:59:59'))).toBe(false)
    if (last) expect(takes(neighbour(last, 1, '00:00:00'))).toBe(false)
    // A missing date fails a window that has a start, and passes one that has only an end or is
    // open on both sides.
    expect(holds('Date-Added', comparison, value, {}, { now }), 'an entry without a date').toBe(!first)
  })

  test('the session began when the document was opened', () => {
    const fields = { 'Date-Modified': '2021-03-31 15:29:00' }
    expect(holds('Date-Modified', DateComparison.ThisSession, '', fields, { sessionStart: now })).toBe(false)
    // Moved back by 60,000 ms, the session starts at 15:29:00, the very instant of the change: the
    // start belongs to the window.
    expect(holds('Date-Modified', DateComparison.ThisSession, '', fields, { sessionStart: now - 60_000 })).toBe(true)
  })

  // A time with a zone is fixed in UTC: 10:20:30 at -05:30 is 15:50:30. Others are local, and
  // month 13 carries over into January of the next year. The instant 0 is a date, unlike
  // `undefined`.
  test.each([
    ['2021-03-04 10:20:30 +0100', Date.UTC(2021, 2, 4, 9, 20, 30)],
    ['2021-03-04T10:20:30-05:30', Date.UTC(2021, 2, 4, 15, 50, 30)],
    ['1970-01-01T00:00:00Z', 0],
    ['2021-03-04 10:20:30', new Date(2021, 2, 4, 10, 20, 30).getTime()],
    [' 2021-13-01 ', new Date(2022, 0, 1).getTime()],
    ['2021', new Date(2021, 0, 1).getTime()],
    ['4 March 2021', new Date(2021, 2, 4).getTime()],
    ['soon', undefined],
    ['', undefined],
  ])('%j', (text, instant) => expect(parseTomarelDate(text)).toBe(instant))
})

test('conditions are joined by and or or', () => {
  const conditions = ['a', 'b'].map(value => new Condition({ key: 'Title', comparison: Contain, value }))
  // The last filter has no conditions and so holds every entry.
  const filters = [new Filter(conditions), new Filter(conditions, Conjunction.Or), new Filter([])]
  expect(filters.map(filter => filter.evaluate(entry({ Title: 'a' })))).toEqual([false, true, true])
  expect(filters.map(filter => filter.evaluate(entry({ Title: 'ab' })))).toEqual([true, true, true])
  expect(filters.map(filter => filter.evaluate(entry({ Title: 'c' })))).toEqual([false, false, true])
})

// Semicolons and commas take precedence: `and` separates only where neither occurs, so `y and z`
// stays whole. The comma of the TeX command `\,` separates nothing, and empty pieces are dropped.
test.each([
  ['a; b, c', ['a', 'b', 'c']],
  ['x  AND y', ['x', 'y']],
  ['x, y and z;', ['x', 'y and z']],
  ['machine\n  learning, x', ['machine learning', 'x']],
  ['20 $\\,^{\\circ}$C, x', ['20 $\\,^{\\circ}$C', 'x']],
  ['  ', []],
])('the group values of %j', (text, values) => expect(splitGroupFieldValue(text)).toEqual(values))
