/*
 * Checks how an open-access PDF is found for an entry: titles and names are made comparable,
 * candidates are scored against the entry, and locateOa settles on attaching, proposing or giving
 * up. Its decisions run on lookups that decide passes in, without any request. The calls to
 * Unpaywall and CrossRef meet a global fetch that answer replaces. The contact email and that stub
 * outlast a single test, so both are reset after each one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import {
  crossrefResolve,
  firstAuthorSurname,
  locateOa,
  scoreCandidate,
  setContactEmail,
  unpaywallPdf,
  type OaCandidate,
} from './openAccess.ts'
import { normalizeTitle } from './titles.ts'

afterEach(() => {
  // The check below that a missing email is refused depends on this reset.
  setContactEmail('')
  vi.unstubAllGlobals()
})

// Accents go, whether written in TeX or as letters, and so do formulas and punctuation. Chinese
// signs stay.
test.each([
  [String.raw`The {\"U}ber-\emph{Theory} of $x^2$ {R}ays`, 'the uber theory of rays'],
  [String.raw`Th\'eorie  \& Praxis`, 'theorie praxis'],
  ['Ça va?  AI：物理学报', 'ca va ai 物理学报'],
])('%s is compared as "%s"', (title, compared) => expect(normalizeTitle(title)).toBe(compared))

// "And" separates names in any case. Before a comma the whole "van der Berg" is the surname,
// without one it is the last word, and a name in braces stays whole.
test.each([
  ['van der Berg, Jan And Roe, Ada', 'van der Berg'],
  ['Ada Roe and others', 'Roe'],
  ['{Food and Agriculture Organization}', 'Food and Agriculture Organization'],
  ['', ''],
])('the first author of "%s" is %s', (authors, surname) => expect(firstAuthorSurname(authors)).toBe(surname))

/**
 * The year of an entry is text and may be anything, while that of a candidate is a number.
 */
const whales = { title: 'The Songs of Whales', year: '2001', authorLast: 'Roe' }
const found: OaCandidate = { doi: '10.1/1', title: 'Songs of the whales', year: 2001, authors: ['Ada Roe'] }

/**
 * The entry has the short title and the service the long one; mainTitle is the part that both can
 * share.
 */
const short = { ...whales, title: 'XGBoost' }
const whole = { title: 'XGBoost: a scalable tree boosting system', mainTitle: 'XGBoost' }

// One year apart still matches, two years or an unreadable year don't, and other authors lower a
// match to plausible. Titles may differ by a subtitle on one side, but not by two different ones.
// Titles without words match nothing, and a single Latin word shared by Chinese titles is not
// enough.
test.each([
  ['the same words', whales, found, 'confident'],
  ['a year beside it', whales, { ...found, year: 2002 }, 'confident'],
  ['two years away', whales, { ...found, year: 2003 }, 'another'],
  ['a year that is none', { ...whales, year: 'in press' }, found, 'another'],
  ['other authors', whales, { ...found, authors: ['Bo Li'] }, 'plausible'],
  ['an accent more', whales, { ...found, authors: ['Ada Roé'] }, 'confident'],
  ['a longer title', whales, { ...found, title: 'The songs of whales: a study of twelve years at sea' }, 'confident'],
  ['two of many words', { ...whales, title: 'Whale songs' }, { ...found, title: 'Whale songs at sea' }, 'plausible'],
  ['a subtitle that the entry lacks', short, { ...found, ...whole }, 'confident'],
  ['a subtitle that the service lacks', { ...whales, ...whole }, { ...found, title: short.title }, 'confident'],
  ['a subtitle in the title', { ...whales, title: whole.title }, { ...found, ...whole }, 'confident'],
  [
    'two subtitles',
    { ...whales, ...whole },
    { ...found, title: 'XGBoost: notes for teachers', mainTitle: 'XGBoost' },
    'another',
  ],
  ['no title', { ...whales, title: '?' }, { ...found, title: '!' }, 'another'],
  ['one Latin word', { ...whales, title: 'AI在医学中的应用' }, { ...found, title: 'AI与法律' }, 'another'],
])('%s: %j and %j', (_, ours, theirs, expected) => {
  const { confident, plausible } = scoreCandidate(ours, theirs)
  expect(confident ? 'confident' : plausible ? 'plausible' : 'another').toBe(expected)
})

/** Decides with these candidates and free PDFs; answers who was asked too. */
async function decide(candidates: OaCandidate[], free: string[], input = {}) {
  // Keeps the order of the lookups: "title 1 2" means a search by title, then the DOIs 1 and 2.
  const asked: string[] = []
  const outcome = await locateOa(
    { doi: '', ...whales, ...input },
    {
      async oaPdfForDoi(doi) {
        asked.push(doi)
        return free.includes(doi) ? { pdfUrl: `https://a.org/${doi}` } : undefined
      },
      async resolveByTitle() {
        asked.push('title')
        return candidates
      },
    },
  )
  // A possible match is reported by its reason, a sure one by the address of its PDF.
  return [outcome.status, 'reason' in outcome ? outcome.reason : outcome.pdfUrl, asked.join(' ')]
}

const other = { ...found, authors: ['Bo Li'] }
/**
 * Three equally sure matches, told apart by DOI alone.
 */
const [one, two, three] = ['1', '2', '3'].map(doi => ({ ...found, doi }))

// An entry with a DOI is never searched by title, even when there is no copy. After a search two
// sure matches are tried at most, so the free copy of the third goes unused. If the best title is
// of another year, the next candidate isn't tried in its place.
test.each([
  ['its own DOI', [found], ['d'], { doi: 'd' }, ['attach', 'https://a.org/d', 'd']],
  ['a DOI without a copy', [found], [], { doi: 'd' }, ['none', 'No open-access copy is available for this DOI.', 'd']],
  ['no title', [found], [], { title: ' ' }, ['none', 'No DOI or title to search with.', '']],
  ['a sure match', [one!, two!], ['2'], {}, ['attach', 'https://a.org/2', 'title 1 2']],
  [
    'two sure matches without a copy',
    [one!, two!, three!],
    ['3'],
    {},
    ['none', 'Matched “Songs of the whales” but no open-access PDF was found.', 'title 1 2'],
  ],
  [
    'a possible match',
    [other],
    ['10.1/1'],
    {},
    ['candidate', 'Possible match — review before attaching.', 'title 10.1/1'],
  ],
  ['a possible match without a copy', [other], [], {}, ['none', 'No open-access PDF found.', 'title 10.1/1']],
  [
    'the best match of another year',
    [
      { ...one!, title: whales.title, year: 1990 },
      { ...two!, title: `${whales.title} again` },
    ],
    ['2'],
    {},
    ['none', 'No matching record found.', 'title'],
  ],
  ['a match without a DOI', [{ ...found, doi: '' }], [], {}, ['none', 'No matching record found.', 'title']],
] as const)('%s decides', async (_, candidates, free, input, expected) => {
  expect(await decide([...candidates], [...free], input)).toEqual(expected)
})

/** One answer for every request; the addresses and user agents asked with. */
function answer(body: unknown, status = 200) {
  // Filled in pairs as requests are made, address first and user agent second, so callers read it
  // after their call.
  const asked: string[] = []
  vi.stubGlobal('fetch', async (url: string, { headers }: { headers: Record<string, string> }) => {
    asked.push(url, headers['User-Agent']!)
    return new Response(JSON.stringify(body), { status })
  })
  return asked
}

test('the free copy is the best one, or the first that is a PDF', async () => {
  await expect(unpaywallPdf('10.1/1')).rejects.toThrow('Set a contact email in Preferences')
  setContactEmail(' ada+lib@x.org ')
  // The best location has no PDF, so the first one in the list that has is taken, and its http
  // address becomes https.
  const page = { url: 'https://a.org/1', url_for_pdf: null, license: null }
  const pdf = { url: 'https://b.org/1', url_for_pdf: 'http://b.org/1.pdf', license: 'cc-by' }
  const asked = answer({ doi: '10.1/1', is_oa: true, best_oa_location: page, oa_locations: [page, pdf] })
  expect(await unpaywallPdf(String.raw`https://doi.org/10.1000/a\_b%3C1%3E?#`)).toEqual({
    pdfUrl: 'https://b.org/1.pdf',
    license: 'cc-by',
  })
  // The DOI is decoded and encoded anew, so "?" and "#" stay part of the path. The "+" of the
  // email is encoded too, since a query would read it as a blank.
  expect(asked[0]).toBe('https://api.unpaywall.org/v2/10.1000/a_b%3C1%3E%3F%23?email=ada%2Blib%40x.org')
  answer({ doi: '10.1/1', is_oa: false, best_oa_location: null, oa_locations: [] })
  expect(await unpaywallPdf('10.1/1')).toBeUndefined()
  // An unknown DOI is an ordinary outcome and gives nothing, whereas the 422 below must surface
  // with the message of the service.
  answer({ error: true, message: '10.1/1 is not in our database' }, 404)
  expect(await unpaywallPdf('10.1/1')).toBeUndefined()
  answer({ error: true, message: 'Please use your own email address' }, 422)
  await expect(unpaywallPdf('10.1/1')).rejects.toThrow('Please use your own email address')
})

test('works are found by their title', async () => {
  setContactEmail('ada@x.org')
  const author = [{ family: 'Roe', given: 'Ada' }, { name: 'Seal Board' }, { family: null, name: null }]
  const title = { title: ['<i>Phoca</i> &amp; us'], subtitle: ['A Life'] }
  const work = { DOI: '10.1/A', ...title, author, issued: { 'date-parts': [[2001, 5]] } }
  const asked = answer({ message: { items: [work, { DOI: null, title: [], issued: { 'date-parts': [[null]] } }] } })
  // The title includes the subtitle and mainTitle doesn't, which lets scoreCandidate compare
  // either. A work without data still comes back, with an empty title and no authors.
  expect(await crossrefResolve({ doi: '', ...whales, title: 'Phoca & us' })).toEqual([
    {
      doi: '10.1/A',
      title: 'Phoca & us: A Life',
      mainTitle: 'Phoca & us',
      year: 2001,
      authors: ['Ada Roe', 'Seal Board'],
    },
    { title: '', authors: [] },
  ])
  // One request was made; the email goes out both in the address and in the user agent.
  expect(asked).toEqual([
    'https://api.crossref.org/works?query.bibliographic=Phoca+%26+us&rows=5&select=DOI%2Ctitle%2Csubtitle%2Cauthor%2Cissued&mailto=ada%40x.org',
    'Quireworks (bibliography manager) (mailto:ada@x.org)',
  ])
})
