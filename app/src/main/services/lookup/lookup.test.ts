/*
 * Checks how identifiers are drawn from text, how the answers of the publication services become
 * results, and which requests the look-ups send. The parsers are given literal answers directly,
 * while the later tests go through searchOnline, searchDoi and searchArxivById with a stub in
 * place of the global fetch, so nothing reaches the network. The pace table of net.ts is shared
 * state: it is emptied before the tests and filled again after them. Stubbed globals are undone
 * after each test.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { PACES } from '../net.ts'
import { parseArxiv } from './arxiv.ts'
import { parseCrossref } from './crossref.ts'
import { makeResult, readJson } from './hits.ts'
import { extractArxivId, extractDoi } from './identifiers.ts'
import { parseOpenAlex } from './openalex.ts'
import { parseOpenLibrary } from './openLibrary.ts'
import { parsePubmed } from './pubmed.ts'
import { NoAnswer, searchArxivById, searchDoi, searchOnline } from './sources.ts'

// In the first row the pattern runs on to "10.1000/a_b(2)-c.)." and then loses the signs at its
// end, while the brackets inside stay. "110.1000/x" fails because no word begins at its "10", and
// "10.12/x" because at least four digits must follow the first dot.
test.each([
  ['(see doi:10.1000/a_b(2)-c.).', '10.1000/a_b(2)-c', undefined],
  ['https://doi.org/10.1000/X/y;', '10.1000/X/y', undefined],
  ['110.1000/x and 10.12/x', undefined, undefined],
  ['ArXiv: 1109.1549v2 [math.PR]', undefined, '1109.1549v2'],
  ['arxiv.org/pdf/math-ph/0504030v1', undefined, 'math-ph/0504030v1'],
  ['1109.1549', undefined, undefined],
  ['https://doi.org/10.48550/arXiv.1706.03762.', '10.48550/arXiv.1706.03762', '1706.03762'],
])('identifiers in "%s"', (text, doi, arxivId) => {
  expect([extractDoi(text), extractArxivId(text)]).toEqual([doi, arxivId])
})

test('a CrossRef work becomes fields that BibTeX and TeX can read', () => {
  // The items cover one case each: an article with prices beside a formula, a chapter in a series,
  // a whole book, a thesis, and a work of unknown type full of nulls.
  const answer = {
    message: {
      items: [
        {
          type: 'journal-article',
          title: ['The $100 laptop &amp; <i>its</i>\n  $x^2$ &lt; $5 &amp;amp; $6'],
          'container-title': ['Science &amp; Society'],
          author: [{ family: 'Roe', given: 'R.' }, { family: 'Cher' }, { name: 'ATLAS Collaboration' }, {}],
          issued: { 'date-parts': [[2001, 5]] },
          DOI: '10.1000/x',
          page: '12-15-17',
        },
        {
          type: 'book-chapter',
          title: 'CO<sub>2</sub> at 10<sup>&minus;5</sup> m<sup>3</sup>',
          'container-title': ['Lecture Notes', 'Handbook'],
          'article-number': 'e7',
        },
        { type: 'monograph', 'container-title': ['Lecture Notes'], publisher: 'P' },
        { type: 'dissertation', publisher: 'University of Life' },
        { type: 'unheard-of', issued: { 'date-parts': [[null]] }, title: null, author: null },
      ],
    },
  }
  // The detour through JSON matters, because readJson turns the nulls of the last item into
  // missing members.
  const [article, chapter, book, thesis, report] = parseCrossref(readJson(JSON.stringify(answer)))
  expect(article).toMatchObject({ authorsDisplay: 'R. Roe, Cher, ATLAS Collaboration', year: '2001' })
  // The whole object is compared, so an empty Volume or Number would fail. Entities are decoded
  // once, which leaves "&amp;" of "&amp;amp;", and tags go before that, so that the decoded "<"
  // isn't taken for one. The dollars of prices are escaped, those of the formula are not.
  expect(article!.fields).toEqual({
    Author: 'Roe, R. and Cher and {ATLAS Collaboration}',
    Title: 'The \\$100 laptop & its $x^2$ < \\$5 &amp; \\$6',
    Year: '2001',
    Journal: 'Science & Society',
    Doi: '10.1000/x',
    Url: 'https://doi.org/10.1000/x',
    Pages: '12--15-17',
  })
  // A raised number is kept as a power only behind a digit: "10" gets its exponent, while "m"
  // simply loses the tag around its 3.
  expect(chapter).toMatchObject({
    title: 'CO2 at 10⁻⁵ m3',
    fields: { Title: 'CO2 at 10$^{-5}$ m3', Booktitle: 'Handbook', Series: 'Lecture Notes', Pages: 'e7' },
  })
  // A whole book has no venue, so its container is the series and no Booktitle is written.
  expect(book!.fields).toEqual({ Series: 'Lecture Notes', Publisher: 'P' })
  // The publisher of a thesis goes into School, as publisherField names the field by entry type.
  expect(thesis!.fields).toEqual({ School: 'University of Life' })
  expect(report).toMatchObject({ entryType: 'article', fields: {} })
})

// A colon joins the two unless the title ends in a mark of its own, such as "?". A subtitle that
// is in the title already isn't added again, whatever its case or closing full stop. Whole words
// count: "Art" is no part of "Artists and the Start".
test.each([
  ['XGBoost', 'A Scalable System', 'XGBoost: A Scalable System'],
  ['Why Whales?', 'An Essay', 'Why Whales? An Essay'],
  ['XGBoost: a scalable system', 'A Scalable System.', 'XGBoost: a scalable system'],
  ['XGBoost', 'XGBoost &#8211; A Scalable System', 'XGBoost – A Scalable System'],
  ['Art', 'Artists and the Start', 'Art: Artists and the Start'],
  ['The Start', 'Art', 'The Start: Art'],
  ['物理', '入门', '物理: 入门'],
  ['Wale', ['Ein Essay', 'An Essay'], 'Wale: Ein Essay'], // the second one translates it
  ['Whales', [], 'Whales'],
])('the title "%s" with the subtitle "%s" is "%s"', (title, subtitle, whole) => {
  // Both parsers must join titles alike, though CrossRef wraps the title in a list and Open
  // Library gives it bare.
  const [work] = parseCrossref({ message: { items: [{ title: [title], subtitle }] } })
  const [book] = parseOpenLibrary({ 'ISBN:1': { title, subtitle } }, '1')
  expect([work!.title, work!.fields.Title, book!.title]).toEqual([whole, whole, whole])
})

test('editors stand for the missing authors of whole books only', () => {
  const editor = [{ family: 'Roe', given: 'Ada' }, { name: 'Seal Board' }]
  // The first book has an author without a name, which counts as none, so its editors are shown.
  // The second has a real author, and the editors of the chapter belong to its book; both lose
  // them.
  const items = [
    { type: 'edited-book', author: [{}], editor },
    { type: 'book', author: [{ family: 'Li' }], editor },
    { type: 'book-chapter', editor },
  ]
  const found = parseCrossref({ message: { items } })
  expect(found.map(({ authorsDisplay, fields }) => [authorsDisplay, fields])).toEqual([
    ['Ada Roe, Seal Board', { Editor: 'Roe, Ada and {Seal Board}' }],
    ['Li', { Author: 'Li' }],
    ['', {}],
  ])
})

test('a "~" stays a sign, but in formulas, in addresses and in the TeX of arXiv', () => {
  const title = '~50% at ~10°C for $5 and $a~b$'
  const found = { title, authors: [], year: '', url: 'https://x.org/~a/$5', more: { Abstract: '~5' } }
  const TILDE = '{\\textasciitilde}'
  // Outside formulas "~" becomes a command that prints the sign, but in $a~b$ it stays and is
  // shown as a blank. The address keeps even its dollar unescaped, and the abstract its tilde.
  expect(makeResult('crossref', 'article', found)).toMatchObject({
    title: '~50% at ~10°C for $5 and a b',
    fields: { Title: `${TILDE}50% at ${TILDE}10°C for \\$5 and $a~b$`, Url: 'https://x.org/~a/$5', Abstract: '~5' },
  })
  // What arXiv sends is TeX already, so this tilde is a real blank and must not be rewritten.
  expect(makeResult('arxiv', 'article', { ...found, title: 'Fig.~2' }).fields.Title).toBe('Fig.~2')
})

/**
 * Wraps the entries in a feed that declares the prefix of arxiv:doi.
 */
const atom = (entries: string) => `<?xml version="1.0"?><feed xmlns:arxiv="x">${entries}</feed>`

test('an arXiv preprint keeps its signs, and an error is none', () => {
  const preprint = `<entry><id>http://arxiv.org/abs/1109.1549v2</id><title>Bounds for
    p &lt; 1/2 &amp; more</title><published>2011-09-07T00:00:00Z</published><summary> A  proof. </summary>
    <author><name>Ada Roe</name></author><arxiv:doi>10.1000/y</arxiv:doi></entry>`
  const error = '<entry><id>http://arxiv.org/api/errors#incorrect_id_format</id><title>Error</title></entry>'
  // The error comes first but its id is no abstract page, so the preprint alone is left. The line
  // break in the title and the double blank in the abstract shrink to one blank each.
  expect(parseArxiv(atom(error + preprint)).map(({ fields }) => fields)).toEqual([
    {
      Author: 'Ada Roe',
      Title: 'Bounds for p < 1/2 & more',
      Year: '2011',
      Doi: '10.1000/y',
      Url: 'http://arxiv.org/abs/1109.1549v2',
      Eprint: '1109.1549v2',
      Archiveprefix: 'arXiv',
      Abstract: 'A proof.',
    },
  ])
  // No entries means nothing found, which is not a failure.
  expect(parseArxiv(atom(''))).toEqual([])
})

test('one thing may stand where others have a list, and nothing where others have a name', () => {
  // The null item must yield no work. The null given name leaves the family name to stand alone,
  // and the missing DOI leaves out Doi and Url.
  const crossref = { message: { items: [null, { title: 'One', author: { family: 'Roe', given: null }, DOI: null }] } }
  expect(parseCrossref(readJson(JSON.stringify(crossref))).map(({ fields }) => fields)).toEqual([
    { Author: 'Roe', Title: 'One' },
  ])
  // A single work stands here where a list is usual. The first author is null, so the raw name is
  // used; the second has no name at all and is dropped.
  const openAlex = {
    results: {
      title: 'Two &amp; <i>more</i>',
      doi: 'https://doi.org/10.1000/x',
      type: 'book-chapter',
      publication_year: 1999,
      primary_location: { source: { display_name: 'Handbook' } },
      authorships: [{ author: null, raw_author_name: 'R. Roe' }, { author: { display_name: null } }],
      biblio: { volume: '1', first_page: '5', last_page: '9' },
    },
  }
  expect(parseOpenAlex(readJson(JSON.stringify(openAlex)))).toMatchObject([
    {
      entryType: 'incollection',
      authorsDisplay: 'R. Roe',
      url: 'https://doi.org/10.1000/x',
      fields: { Title: 'Two & more', Year: '1999', Booktitle: 'Handbook', Doi: '10.1000/x', Pages: '5--9' },
    },
  ])
})

test('a PubMed article keeps the order of its words, and groups among its authors whole', () => {
  const [found] = parsePubmed(`<PubmedArticleSet><PubmedArticle><MedlineCitation><PMID Version="1">012</PMID><Article>
    <ArticleTitle>10<sup>5</sup> seals.</ArticleTitle><Journal><Title>Ear &amp; Eye</Title></Journal>
    <ELocationID EIdType="pii" ValidYN="Y">S1</ELocationID><ELocationID EIdType="doi" ValidYN="Y">10.1000/z</ELocationID>
    <Abstract><AbstractText Label="AIM">To see <b>if</b> p &lt; 5.</AbstractText><AbstractText Label="END">It is.
    </AbstractText></Abstract><AuthorList><Author><CollectiveName>RECOVERY Trial Team</CollectiveName></Author>
    <Author><LastName>Roe</LastName><ForeName>Ada B</ForeName><Initials>AB</Initials></Author><Author/></AuthorList>
    </Article></MedlineCitation></PubmedArticle></PubmedArticleSet>`)
  // Without a separate list for people, the stored names are shown in their BibTeX order, merely
  // without braces: "Roe, Ada B".
  expect(found!.authorsDisplay).toBe('RECOVERY Trial Team, Roe, Ada B')
  // The identifier keeps its leading zero because it stays text. The DOI comes from the location
  // marked "doi", not from the "pii" before it, and the parts of the abstract are joined without
  // their labels.
  expect(found!.fields).toEqual({
    Author: '{RECOVERY Trial Team} and Roe, Ada B',
    Title: '10$^{5}$ seals',
    Journal: 'Ear & Eye',
    Doi: '10.1000/z',
    Pmid: '012',
    Abstract: 'To see if p < 5. It is.',
  })
})

// The closing full stop goes, unless it belongs to an abbreviation like "U.S."; a single letter as
// in "Hepatitis B." is none. "1984" must come out as text, not as a number.
test.each([
  ['A trial.', 'A trial'],
  ['Trials in the U.S.', 'Trials in the U.S.'],
  ['Hepatitis B.', 'Hepatitis B'],
  ['Why?', 'Why?'],
  ['1984', '1984'],
])('the title "%s" of PubMed is stored as "%s"', (title, stored) => {
  const article = `<MedlineCitation><Article><ArticleTitle>${title}</ArticleTitle></Article></MedlineCitation>`
  const [found] = parsePubmed(`<PubmedArticleSet><PubmedArticle>${article}</PubmedArticle></PubmedArticleSet>`)
  expect(found!.fields.Title).toBe(stored)
})

/**
 * Copied before the table is cleared, or there would be nothing to restore it from.
 */
const paces = new Map(PACES)
beforeAll(() => PACES.clear())
afterAll(() => paces.forEach((pace, host) => PACES.set(host, pace))) // other files share the module
afterEach(() => vi.unstubAllGlobals())

test('a query that comes to nothing is not sent, and a web page is no answer', async () => {
  // The search of PubMed gets an empty object, every other request a web page.
  const fetch = vi.fn(async (url: string) => new Response(url.includes('esearch') ? '{}' : '<html></html>'))
  vi.stubGlobal('fetch', fetch)
  for (const source of ['crossref', 'openalex', 'pubmed', 'arxiv', 'doi', 'isbn'])
    expect(await searchOnline(source, ' ')).toEqual([])
  // "Emma" holds no ISBN, so this look-up ends before any request.
  expect(await searchOnline('isbn', 'Emma')).toEqual([])
  expect(fetch).not.toHaveBeenCalled()
  expect(await searchOnline('pubmed', 'seals')).toEqual([])
  // An answer without ids ends the PubMed search, so no second request asks for articles. The
  // count covers the whole test and must be checked before arXiv is asked.
  expect(fetch).toHaveBeenCalledOnce()
  await expect(searchOnline('arxiv', 'x')).rejects.toThrow('The answer holds no feed.')
  expect(() => parsePubmed('<html></html>')).toThrow('The answer holds no articles.')
})

// Both come with status 200, so the failure can be told from the body alone, in either of two
// places.
test.each([{ esearchresult: { ERROR: 'Search failed' } }, { error: 'Search failed' }])(
  'PubMed tells its failures as answers: %j',
  async answer => {
    vi.stubGlobal('fetch', async () => new Response(JSON.stringify(answer)))
    await expect(searchOnline('pubmed', 'seals')).rejects.toThrow('PubMed: Search failed')
  },
)

test('a look-up asks for the bare identifier, and for none not at all', async () => {
  // Collects every address in the order of the calls; the list at the end is compared with it.
  const asked: string[] = []
  vi.stubGlobal('fetch', async (url: string) => {
    asked.push(url)
    return new Response(url.includes('arxiv') ? atom('') : '{}', { status: url.includes('gone') ? 404 : 200 })
  })
  // TeX escapes and percent signs are undone before the DOI is encoded anew, and the blank one
  // sends nothing.
  for (const doi of ['doi: 10.1000/a{\\_}b%3Cc', ' ']) expect(await searchDoi(doi)).toEqual([])
  for (const id of ['arXiv: 1109.1549', 'arxiv:']) expect(await searchArxivById(id)).toEqual([])
  // CrossRef doesn't know the DOIs of arXiv, and arXiv finds no words in them.
  expect(await searchOnline('arxiv', '10.48550/arXiv.1706.03762')).toEqual([])
  // DOIs of arXiv are turned into identifiers and sent to arXiv instead, with the version kept
  // where one is given.
  for (const doi of ['https://doi.org/10.48550/arXiv.1706.03762', '10.48550/arxiv.math/0309136', 'arXiv:1706.03762v2'])
    expect(await searchDoi(doi)).toEqual([])
  await expect(searchDoi('10.1000/gone')).rejects.toThrow('DOI lookup HTTP 404')
  // Everything up to the last slash is cut off, so a slash within an identifier shows up only if
  // it was encoded as %2F. Seven addresses for more calls prove that the empty identifiers were
  // not sent.
  expect(asked.map(url => url.replace(/^.*\//, ''))).toEqual([
    '10.1000%2Fa_b%3Cc',
    'query?id_list=1109.1549&max_results=1',
    'query?id_list=1706.03762&max_results=1',
    'query?id_list=1706.03762&max_results=1',
    'query?id_list=math%2F0309136&max_results=1',
    'query?id_list=1706.03762v2&max_results=1',
    '10.1000%2Fgone',
  ])
  // The message of fetch itself says little; the reason is in its cause, and that is what NoAnswer
  // must carry.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('fetch failed', { cause: new Error('no such host') })))
  await expect(searchDoi('10.1000/x')).rejects.toEqual(new NoAnswer('no such host'))
})
