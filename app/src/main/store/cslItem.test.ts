/*
 * Checks how a BibTeX or BibLaTeX entry becomes the record for the citation processor. The first
 * test and the two date tables at the end compare fields of the record itself. The long table
 * instead compares what three styles print from the converted entry and from a record written by
 * hand, so the two may differ where the print doesn't. All cases pass their text through one
 * helper that opens it in a store of its own, so no entry is left over from another case. A
 * crossref parent stands in the same text after its child, which is why the tables read the first
 * item.
 */
import { expect, test } from 'vitest'
import { cslBibliography, cslCitation } from '../render/citations.ts'
import type { CslItem } from '../render/csl.ts'
import { toCslItem } from './cslItem.ts'
import { DocumentStore } from './documentStore.ts'

function itemsIn(text: string): CslItem[] {
  const store = new DocumentStore()
  // Parents are converted along with their children, in the order of the text, so a caller picks
  // its entry by position. The empty path means that the text belongs to no file.
  return store.itemsOf(store.openText(text, '').documentId).map(toCslItem)
}

test('the record for the citation processor', () => {
  // The paper has no title of its own and takes “Proc” from its parent. Its booktitle is then the
  // same text, and containerOf drops a container that only repeats the title, so no
  // container-title may appear. The year 2001a keeps its four digits and loses the letter. The DOI
  // is read as stored, without TeX conversion, so its underscore stays and only the spaces around
  // it go.
  const [item, , plain] = itemsIn(`
    @inproceedings{c, crossref = {p}, author = {van der M{\\"u}ller, Jr., Al and {CERN} and others}, pages = {1--10}, year = {2001a}}
    @proceedings{p, title = {{P}roc}, booktitle = {{P}roc}, editor = {E}, doi = { 10.1/a_b }}
    @glossdef{g}`)
  // A field too many fails here just as a missing one does. “and others” becomes a literal name at
  // the end of the list, and CERN in braces is one family name without a given name.
  expect(item).toEqual({
    id: 'c',
    type: 'paper-conference',
    title: 'Proc',
    page: '1–10',
    DOI: '10.1/a_b',
    author: [
      { family: 'Müller', given: 'Al', 'non-dropping-particle': 'van der', suffix: 'Jr.' },
      { family: 'CERN' },
      { literal: 'others' },
    ],
    editor: [{ family: 'E' }],
    issued: { 'date-parts': [[2001]] },
  })
  // An entry type that CSL_TYPE doesn't list becomes “document”. Empty strings, empty lists and
  // undefined values are removed from the record, so an entry without fields leaves only these
  // two.
  expect(plain).toEqual({ id: 'g', type: 'document' })
})

/**
 * Wrapped in an object so that a row can spread it into its record; it stands for author={Doe,
 * Ann}.
 */
const doe = { author: [{ family: 'Doe', given: 'Ann' }] }
/**
 * A bare list, unlike the author above, because one row uses it for translators.
 */
const editor = [
  { family: 'Brown', given: 'A.' },
  { family: 'White', given: 'B.' },
]
/**
 * For rows whose date comes down to the year 2001. A row with a range or a fuller date spells it
 * out, as 2001/2002 gives two lists of parts and 2001-03-04 gives one list of three.
 */
const issued = { 'date-parts': [[2001]] }

// Each entry beside the record that somebody who knows the styles would write for it.
test.each<[string, Omit<CslItem, 'id'>]>([
  [
    '@phdthesis{k, author={Doe, Ann}, title={T}, school={MIT}, year=2001}',
    { type: 'thesis', ...doe, title: 'T', genre: 'PhD thesis', publisher: 'MIT', issued },
  ],
  [
    '@thesis{k, author={Doe, Ann}, title={T}, institution={MIT}, type={mathesis}, date={2001-05}}',
    { type: 'thesis', ...doe, title: 'T', genre: "Master's thesis", publisher: 'MIT', issued },
  ],
  [
    '@techreport{k, author={Doe, Ann}, title={T}, institution={NASA}, type={Working Paper}, number=12, year=2001}',
    { type: 'report', ...doe, title: 'T', genre: 'Working Paper', number: '12', publisher: 'NASA', issued },
  ],
  [
    '@manual{k, title={T}, organization={R Team}, location={Vienna}, edition={Second}, year=2001}',
    { type: 'book', title: 'T', edition: '2', publisher: 'R Team', 'publisher-place': 'Vienna', issued },
  ],
  [
    '@article{k, author={Doe, Ann}, title={T}, journaltitle={J}, date={2001/2002}, volume=3, number=4, type={Journal Article}}',
    {
      type: 'article-journal',
      ...doe,
      title: 'T',
      'container-title': 'J',
      volume: '3',
      issue: '4',
      issued: { 'date-parts': [[2001], [2002]] },
    },
  ],
  [
    '@article{k, author={Doe, Ann}, title={T}, journal={J}, year={in press}}',
    { type: 'article-journal', ...doe, title: 'T', 'container-title': 'J', issued: { literal: 'in press' } },
  ],
  [
    '@online{k, author={Doe, Ann}, title={T}, url={https://x.org/a}, date={2001-03-04}}',
    { type: 'webpage', ...doe, title: 'T', URL: 'https://x.org/a', issued: { 'date-parts': [[2001, 3, 4]] } },
  ],
  [
    '@misc{k, author={Doe, Ann}, title={T}, howpublished={\\url{https://x.org/a\\_b}}, year=2001, urldate={2021-02-03}}',
    {
      type: 'document',
      ...doe,
      title: 'T',
      URL: 'https://x.org/a_b',
      issued,
      accessed: { 'date-parts': [[2021, 2, 3]] },
    },
  ],
  [
    '@misc{k, author={Doe, Ann}, title={T}, howpublished={At https://x.org/a.}, year=2001, urldate={Feb. 2021}}',
    { type: 'document', ...doe, title: 'T', URL: 'https://x.org/a', issued, accessed: { literal: 'Feb. 2021' } },
  ],
  [
    '@article{k, author={Doe, Ann}, title={CO$_2$}, eprint={2001.01234}, archivePrefix={arXiv}, year=2001}',
    {
      type: 'article',
      ...doe,
      title: 'CO₂',
      number: 'arXiv:2001.01234',
      publisher: 'arXiv',
      URL: 'https://arxiv.org/abs/2001.01234',
      issued,
    },
  ],
  [
    '@article{k, author={Doe, Ann}, title={T}, journal={J}, eprint={hep-th/0101001}, doi={10.1/x}, year=2001}',
    { type: 'article-journal', ...doe, title: 'T', 'container-title': 'J', DOI: '10.1/x', issued },
  ],
  [
    `@incollection{k, author={Doe, Ann}, title={T?}, crossref={b}}
    @book{b, title={B}, subtitle={On T}, publisher={MIT}, date=2001}`,
    { type: 'chapter', ...doe, title: 'T?', 'container-title': 'B: On T', publisher: 'MIT', issued },
  ],
  [
    '@book{k, author={Doe, Ann}, title={T: on it}, subtitle={On it}, booktitle={T: on it}, publisher={MIT}, date=2001}',
    { type: 'book', ...doe, title: 'T: on it', publisher: 'MIT', issued },
  ],
  [
    `@inproceedings{k, author={Doe, Ann}, title={T}, crossref={p}, pages={3--9}}
    @proceedings{p, title={Proc}, editor={Brown, A. and White, B.}, series={LNCS}, number=7, publisher={ACM}, year=2001}`,
    {
      type: 'paper-conference',
      ...doe,
      title: 'T',
      'container-title': 'Proc',
      'collection-title': 'LNCS',
      'collection-number': '7',
      editor,
      page: '3–9',
      publisher: 'ACM',
      issued,
    },
  ],
  [
    '@inbook{k, author={Doe, Ann}, title={Whole\n  book}, publisher={MIT}, pages={3--9}, year=2001}',
    { type: 'book', ...doe, title: 'Whole book', publisher: 'MIT', page: '3–9', issued },
  ],
  [
    '@incollection{k, author={Doe, Ann}, title={T}, booktitle={B}, edition={3rd ed.}, publisher={MIT}, year=2001}',
    { type: 'chapter', ...doe, title: 'T', 'container-title': 'B', edition: '3', publisher: 'MIT', issued },
  ],
  [
    '@collection{k, editor={Brown, A. and White, B.}, title={T}, publisher={OUP}, location={Oxford}, date=2001}',
    { type: 'book', title: 'T', editor, publisher: 'OUP', 'publisher-place': 'Oxford', issued },
  ],
  [
    `@article{k, author={Doe, Ann}, title={On \\emph{{E}. coli} and {\\it Zea mays} at $\\textit{x}$}, journal={J}, year=2001,
    month={8~} # jul, volume=3, eid={e12}}`,
    {
      type: 'article-journal',
      ...doe,
      title: 'On <i>E. coli</i> and <i>Zea mays</i> at x',
      'container-title': 'J',
      volume: '3',
      number: 'e12',
      page: 'e12',
      issued: { 'date-parts': [[2001, 7, 8]] },
    },
  ],
  ...['arXiv preprint arXiv:1706.03762', 'arXiv:1706.03762 [cs]', 'CoRR}, volume={abs/1706.03762'].map(
    (journal): [string, Omit<CslItem, 'id'>] => [
      `@article{k, author={Doe, Ann}, title={T}, journal={${journal}}, year=2001}`,
      {
        type: 'article',
        ...doe,
        title: 'T',
        number: 'arXiv:1706.03762',
        publisher: 'arXiv',
        URL: 'https://arxiv.org/abs/1706.03762',
        issued,
      },
    ],
  ),
  [
    '@mvbook{k, author={Doe, Ann}, title={T}, translator={Brown, A. and White, B.}, publisher={MIT}, year=2001}',
    { type: 'book', ...doe, title: 'T', translator: editor, publisher: 'MIT', issued },
  ],
  ...[
    ['journal={J}, series={2}', 'J'],
    ['journal={J}, series={newseries}', 'J, New Series'],
    ['journal={J}, series={Series B}', 'J, Series B'],
    ['journal={J, Series B}, series={Series B}', 'J, Series B'],
    ['journal={Journal}, series={A}', 'Journal, A'],
    ['journal={J. Phys. A: Math. Gen.}, series={A}', 'J. Phys. A: Math. Gen.'],
  ].map(([journal, container]): [string, Omit<CslItem, 'id'>] => [
    `@article{k, author={Doe, Ann}, title={T}, ${journal}, volume=3, articleno=7, year={2001--2002}}`,
    {
      type: 'article-journal',
      ...doe,
      title: 'T',
      'container-title': container!,
      volume: '3',
      number: '7',
      page: '7',
      issued: { 'date-parts': [[2001], [2002]] },
    },
  ]),
  ...Object.entries({
    '1590--1615': { page: '1590–1615' },
    '1--26': { page: '1–26', number: '9298765' },
  }).map(([pages, place]): [string, Omit<CslItem, 'id'>] => [
    `@article{k, author={Doe, Ann}, title={T}, journal={J}, pages={${pages}}, art_number={9298765}, year=2001}`,
    { type: 'article-journal', ...doe, title: 'T', 'container-title': 'J', ...place, issued },
  ]),
  ...['xvi+496', '496 pp.'].map((pages): [string, Omit<CslItem, 'id'>] => [
    `@book{k, author={Doe, Ann}, title={T}, pages={${pages}}, year=2001}`,
    { type: 'book', ...doe, title: 'T', issued },
  ]),
  [
    '@article{k, author={Doe, Ann}, title={T}, journal={J}, pages={123+}, year=2001}',
    { type: 'article-journal', ...doe, title: 'T', 'container-title': 'J', page: '123+', issued },
  ],
  [
    '@letter{k, author={Doe, Ann}, title={To Roe}, maintitle={Doe Papers}, year=2001}',
    { type: 'document', ...doe, title: 'Doe Papers. To Roe', issued },
  ],
  [
    '@book{k, author={Doe, Ann}, title={Works: Letters}, maintitle={Works}, volume=2, year=2001}',
    { type: 'book', ...doe, title: 'Works: Letters', volume: '2', issued },
  ],
  [
    `@incollection{k, author={Doe, Ann}, title={T}, crossref={b}}
    @book{b, title={Letters}, maintitle={Works}, mainsubtitle={All of them}, volume=2, year=2001}`,
    {
      type: 'chapter',
      ...doe,
      title: 'T',
      'container-title': 'Works: All of them. Letters',
      volume: '2',
      issued,
    },
  ],
  [
    '@unpublished{k, author={Doe, Ann}, title={T}, note={Talk in Rome}, year=2001}',
    { type: 'manuscript', ...doe, title: 'T', publisher: 'Talk in Rome', issued },
  ],
  [
    '@unpublished{k, author={Doe, Ann}, title={T}, note={\\url{https://x.org/a}}, url={https://x.org/a}, year=2001}',
    { type: 'manuscript', ...doe, title: 'T', URL: 'https://x.org/a', issued },
  ],
  [
    '@proceedings{k, editor={Brown, A. and White, B.}, title={Proceedings of T}, booktitle={T 7}, number={7-8}, year=2001}',
    { type: 'book', editor, title: 'Proceedings of T', number: '7-8', issued },
  ],
  [
    '@patent{k, author={Doe, Ann}, title={T}, number={US12}, year=2001}',
    { type: 'patent', ...doe, title: 'T', number: 'US12', issued },
  ],
  [
    '@booklet{k, author={Doe, Ann}, title={T}, howpublished={Garden Club}, year=2001}',
    { type: 'pamphlet', ...doe, title: 'T', publisher: 'Garden Club', issued },
  ],
  [
    '@software{k, author={Doe, Ann}, title={T}, version={1.2}, url={https://x.org/a}, year=2001}',
    { type: 'software', ...doe, title: 'T', version: '1.2', URL: 'https://x.org/a', issued },
  ],
])('%s', (entry, record) => {
  const print = (item: CslItem) =>
    ['apa', 'vancouver', 'harvard1'].map(style => [cslBibliography([item], style, 'html'), cslCitation([item], style)])
  // The rows leave out the id, and their entries all have the key k, which is added here. Item 0
  // is the entry under test; a parent after it matters only through what the entry takes from it.
  expect(print(itemsIn(entry)[0]!)).toEqual(print({ id: 'k', ...record }))
})

// Names are matched by their first three letters, so “Sept.” gives 9. A day counts only if there
// is exactly one number for it: “June 3–5” has two and keeps just the month. In month={7} the 7 is
// the month and isn't taken for a day as well, so the day comes from its own field. Two names, a
// season or a number above 12 give no month, and without a month there is no day.
test.each([
  ['month=jan', [1]],
  ['month={Sept.}', [9]],
  ['month={7}, day={08}', [7, 8]],
  ['month=jun # "~3--5"', [6]],
  ['month=jan # "/" # feb', []],
  ['month={Spring}', []],
  ['month={13}', []],
])('the date of an entry with %s', (fields, monthAndDay) => {
  // The year must survive a month that can't be read: for “Spring” the parts are just [2001], not
  // a literal date.
  expect(itemsIn(`@misc{k, title={T}, year=2001, ${fields}}`)[0]!.issued).toEqual({
    'date-parts': [[2001, ...monthAndDay]],
  })
})

// Text without a usable number stays literal, while 800 is a year though it lacks four digits.
// BibLaTeX counts a year 0, so -0043 becomes -44. A short end year borrows its first digits:
// 1909--49 ends in 19 + 49 = 1949. After a hyphen or slash a number up to 12 may be a month, so
// 2010/11 stays 2010, but 2010--12 ends in 2012. 2010--08 would end in 2008, before it began, so
// only 2010 remains.
test.each<[string, CslItem['issued']]>([
  ['year={44 BC}', { literal: '44 BC' }],
  ['year={10th century}', { literal: '10th century' }],
  ['year={800}', { 'date-parts': [[800]] }],
  ['date={-0043}', { 'date-parts': [[-44]] }],
  ['year={1909--49}', { 'date-parts': [[1909], [1949]] }],
  ['year={1909/49}', { 'date-parts': [[1909], [1949]] }],
  ['year={2010--12}', { 'date-parts': [[2010], [2012]] }],
  ...['2010-05', '2010/11', '2010a', '2010--08', '2010--'].map((year): [string, CslItem['issued']] => [
    `year={${year}}`,
    { 'date-parts': [[2010]] },
  ]),
])('a work with %s', (field, issued) => expect(itemsIn(`@misc{k, ${field}}`)[0]!.issued).toEqual(issued))
