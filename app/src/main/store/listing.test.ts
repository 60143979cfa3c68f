/*
 * Pins down what the reads of a document return: sorted rows, windows, group members, incomplete
 * entries, journals and identifier look-ups. Each test opens a small BibTeX text as a fresh state
 * and compares cite keys in the order they come back. Sort numbers are kept per state between
 * calls, so two tests edit a state that was already listed and ask again.
 */
import { expect, test } from 'vitest'
import { parse } from '#core/bibtex/read.ts'
import type { PublicationQuery, SortSpec } from '#core/shared/contract.ts'
import { groupEdit } from './groups.ts'
import { distinctJournals, findItemByIdentifier, incompleteItemIds, listPublications } from './listing.ts'
import { createState } from './state.ts'
import type { DocumentState } from './state.ts'

const open = (text: string, path = '/x/a.bib') => createState(parse(text), 'doc-1', path)

const keysOf = (state: DocumentState, ids: string[]) => ids.map(id => state.itemsById.get(id)!.citeKey).join(' ')

function list(state: DocumentState, query: Partial<PublicationQuery> = {}): string {
  // A negative limit means up to the last row, so a query lists everything unless the test narrows
  // it.
  const { rows, total } = listPublications(state, { documentId: 'doc-1', offset: 0, limit: -1, ...query })
  return `${rows.map(row => row.citeKey).join(' ')} of ${total}`
}

/** `-year title` sorts by year, latest first, then by title. */
const by = (keys: string): { sort: SortSpec[] } => ({
  sort: keys.split(' ').map(key => ({ key: key.replace('-', ''), direction: key[0] === '-' ? 'desc' : 'asc' })),
})

test('rows are sorted as people expect, and equal ones stay in library order', () => {
  const state = open(`
    @misc{k10, title = {Éclair}, year = 2001, read = {yes}, local-url = {/a.pdf}}
    @book{k9, title = {eclair}, year = 1999, note = {b}}
    @misc{K2, title = {Zebra}, author = {Ann Zed}, read = {no}, rating = 4}
    @misc{k1, title = {ECLAIR}, author = {Bob Abel}, date = {2001-07}, note = {a}}`)
  // The three spellings of "eclair" compare as equal, so `-title` turns the titles round but still
  // gives k10 k9 k1. K2 has no year and comes first when ascending; an unknown column falls back
  // to the cite key.
  const cases: [string, string][] = [
    ['citekey', 'k1 K2 k9 k10'],
    ['title', 'k10 k9 k1 K2'],
    ['-title', 'K2 k10 k9 k1'],
    ['year citeKey', 'K2 k9 k1 k10'],
    ['-year -citeKey', 'k10 k1 k9 K2'],
    ['authors', 'k10 k9 K2 k1'],
    ['Type', 'k9 k10 K2 k1'],
    ['read', 'K2 k9 k1 k10'],
    ['-files -rating', 'k10 K2 k9 k1'],
    ['nonsense', 'k1 K2 k9 k10'],
  ]
  for (const [keys, expected] of cases) expect(list(state, by(keys)), keys).toBe(`${expected} of 4`)
  expect(list(state)).toBe('k1 K2 k9 k10 of 4')
  // The extra field must be spelled just as the sort key is, since the row's value is looked up by
  // that spelling. Entries without a note sort as empty text, ahead of "a" and "b".
  expect(list(state, { ...by('nOTE'), extraFields: ['nOTE'] })).toBe('k10 K2 k1 k9 of 4')
})

test('the order after many edits is that of a library opened with them', () => {
  const state = open(Array.from({ length: 60 }, (_, i) => `@misc{k${i}, title = {t ${i}}}`).join(''))
  list(state, by('title'))
  // Each new "t 5 …" title lands between "t 5" and the one before, halving the gap between their
  // numbers. A double runs out after some fifty halvings, which forces a renumbering. The "T …"
  // titles add texts that differ from others only in case.
  for (let i = 0; i < 300; i++) {
    // Ever closer to "t 5" from above, so that the room between two neighbours runs out.
    state.library.items[i % 60]!.setField('Title', i % 3 ? `t 5 ${1000 - i}` : `T ${(i * 7) % 60}`)
    // Skipped listings let several new texts reach the next one together.
    if (i % 10 > 7) continue
    const titles = state.library.items.map(
      item => `@misc{${item.citeKey}, title = {${item.stringValueOfField('Title')}}}`,
    )
    // The newly opened state has no kept numbers, so it shows the order that the reused ones must
    // match.
    expect(list(state, by('title'))).toBe(list(open(titles.join('')), by('title')))
  }
})

test('a row follows its parent when another entry with the same cite key becomes the first', () => {
  const state = open(`@misc{kid, crossref = {twin}} @misc{top} @misc{twin, year = 2001}
    @misc{twin, year = 2002, crossref = {mover}} @misc{mover}`)
  const yearOfKid = () => listPublications(state, { documentId: 'doc-1', offset: 0, limit: 1 }).rows[0]!.year
  expect(yearOfKid()).toBe('2001')
  // Only `mover` is edited, not `kid` or a twin, yet the year of `kid` must change.
  state.library.items[4]!.setField('Crossref', 'top')
  expect(yearOfKid()).toBe('2002')
})

test('a window of the rows, and the rows of a group', () => {
  const state = open('@misc{a, author = {Ann Zed}} @misc{b, keywords = {red}} @misc{c, author = {Zed, Ann}}')
  const { groupId } = groupEdit(state, { kind: 'createStatic', name: 'G', citeKeys: ['c', 'b'] })
  // The total counts the whole scope before the window is cut, a negative offset counts as 0, and
  // the group lists b before c although it was created with c first.
  const cases: [Partial<PublicationQuery>, string][] = [
    [{ offset: 1 }, 'b c of 3'],
    [{ offset: -5, limit: 1 }, 'a of 3'],
    [{ offset: 1, limit: 9 }, 'b c of 3'],
    [{ offset: 9 }, ' of 3'],
    [{ limit: 0 }, ' of 3'],
    [{ groupId: '' }, 'a b c of 3'],
    [{ groupId: 'doc-1:library' }, 'a b c of 3'],
    [{ groupId, limit: 1 }, 'b of 2'],
    [{ groupId: 'g#0#7' }, ' of 0'],
    [{ groupId: 'gone' }, ' of 0'],
  ]
  for (const [query, expected] of cases) expect(list(state, query), JSON.stringify(query)).toBe(expected)
})

test('incomplete entries lack a required field, their own or inherited', () => {
  const state = open(`
    @book{full, author = {A}, title = {T}, publisher = {P}, year = 1}
    @book{dated, author = {A}, title = {T}, publisher = {P}, date = {2019-05}}
    @article{biblatex, author = {A}, title = {T}, journaltitle = {J}, date = 2019}
    @book{child, crossref = {full}} @book{blank, crossref = {full}, title = {T}, year = {}}
    @book{bare, author = {A}, title = {T}, publisher = {P}, year = { }} @unheardof{x}`)
  // `child` inherits all it lacks, but the empty year of `blank` hides the inherited one. A type
  // without required fields is never incomplete.
  expect(keysOf(state, incompleteItemIds(state))).toBe('blank bare')
})

test('journals are listed once, with the first ISSN that is known', () => {
  const state = open(`
    @article{a, journal = {Nature }} @article{b, journal = {NATURE}, issn = {1}} @article{c, journal = {nature}, issn = {2}}
    @misc{d, booktitle = {Proc}, issn = {3}} @misc{e} @article{f, journal = {Science \\& Justice f{\\"u}r}}
    @article{g, journal = {{Science} \\& Justice für}}`)
  // The ISSN 1 fills the gap left by the first Nature; the later 2 is ignored.
  expect(distinctJournals(state)).toEqual([
    { journal: 'Nature', issn: '1' },
    { journal: 'Proc', issn: '3' },
    { journal: 'Science & Justice für', issn: '' },
  ])
})

test.each([
  [{ doi: ' https://doi.org/10.1/ABC ' }, 'a'],
  [{ doi: 'http://dx.doi.org/10.1/abc' }, 'a'],
  [{ doi: '10.1/ab' }, undefined],
  [{ doi: '10.1/a_b<1>' }, 'c'],
  [{ arxivId: 'ARXIV: 2101.00001V3' }, 'b'],
  [{ doi: '10.1/none', arxivId: '2101.00001' }, 'b'],
  [{ doi: '', arxivId: ' ' }, undefined],
  [{}, undefined],
])('%j finds %s', (query, expected) => {
  // The entry `none` has neither identifier, so a blank query would find it if empty values were
  // compared.
  const state = open(
    '@misc{none} @misc{a, doi = {doi:10.1/abc}} @misc{b, eprint = {2101.00001}} @misc{c, doi = {10.1/a{\\_}b%3C1%3e}}',
  )
  expect(state.itemsById.get(findItemByIdentifier(state, query) ?? '')?.citeKey).toBe(expected)
})
