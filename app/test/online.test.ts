/*
 * Tests what the program fetches from online catalogues and Wikipedia, with canned answers from a
 * local server in place of the real services. The server starts first, because the program gets
 * its address through the environment, and it stops last. Each request is answered by its host or
 * path, from tables that hold well-formed, sparse and broken replies. The first test follows hits
 * from the search dialog into the table, the file and the undo steps; the second follows covers
 * from a drop or a download to the windows that show them.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createCanvas } from '@napi-rs/canvas'
import { openLibrary } from './libraries.ts'
import { standInForNetwork, type Network } from './network.ts'
import { startProgram, type Program } from './program.ts'

/**
 * Holds what a simple reading would trip over: markup and an entity in the title, an empty list, a
 * null, and an author that is a body with a name but no family name.
 */
const work = {
  DOI: '10.1000/Whales<1>',
  type: 'journal-article',
  title: ['Of <i>Whales</i> &amp; Men'],
  'short-title': [],
  'container-title': ['Marine Letters'],
  author: [
    { given: 'Ada', family: 'Roe', sequence: 'first', affiliation: [] },
    { name: 'Board of Whales and Seals', sequence: 'additional' },
  ],
  issued: { 'date-parts': [[2001, 5, 4]] },
  volume: null,
  page: '12-15',
}

/**
 * Found by path alone, whatever the host. The path stays encoded, hence %2F in the key of the DOI.
 * Two services share /works: a query listed in CROSSREF gets that answer, and another, such as
 * 'seas', gets OPENALEX.
 */
const ANSWERS: Record<string, (query: URLSearchParams) => string | number> = {
  '/works': query => CROSSREF[query.get('query') ?? ''] ?? OPENALEX,
  '/works/10.1000%2Fbook': () =>
    JSON.stringify({ status: 'ok', message: { ...work, DOI: '10.1000/book', type: 'monograph', title: ['A Book'] } }),
  '/api/query': () => `<?xml version="1.0" encoding="UTF-8"?>
    <feed xmlns="http://www.w3.org/2005/Atom"><title>ArXiv Query</title><entry><id>http://arxiv.org/abs/2101.00001v2</id>
    <title>Bounds for\n  n &lt; 5</title><published>2021-01-01T00:00:00Z</published><summary>Short.</summary>
    <author><name>Bo Li</name></author><category term="math.PR"/></entry></feed>`,
  '/api/books': query =>
    JSON.stringify({
      [query.get('bibkeys')!]: {
        url: 'https://openlibrary.org/books/OL1M/1984',
        title: '1984',
        authors: [{ url: 'https://openlibrary.org/authors/OL1A', name: 'George Orwell' }],
        publishers: [{ name: 'Secker & Warburg' }],
        publish_places: [{ name: 'London' }],
        publish_date: 'June 8, 1949',
      },
    }),
  '/entrez/eutils/esearch.fcgi': () => JSON.stringify({ header: {}, esearchresult: { count: '1', idlist: ['0123'] } }),
  '/entrez/eutils/efetch.fcgi': query => `<?xml version="1.0" ?>
    <!DOCTYPE PubmedArticleSet PUBLIC "-//NLM//DTD PubMedArticle, 1st January 2019//EN" "https://dtd.nlm.nih.gov/x.dtd">
    <PubmedArticleSet><PubmedArticle><MedlineCitation Status="MEDLINE"><PMID Version="1">${query.get('id')}</PMID><Article>
    <Journal><JournalIssue CitedMedium="Print"><Volume>7</Volume><PubDate><MedlineDate>1998 Nov-Dec</MedlineDate></PubDate>
    </JournalIssue><Title>Journal of Seals</Title></Journal>
    <ArticleTitle>How <i>Phoca vitulina</i> sleeps.</ArticleTitle><Pagination><MedlinePgn>44</MedlinePgn></Pagination>
    <AuthorList><Author><LastName>Doe</LastName><Initials>J</Initials></Author></AuthorList>
    </Article></MedlineCitation></PubmedArticle></PubmedArticleSet>`,
}

/**
 * The query picks the kind of reply: good, empty, a bare status, or a body that is no usable JSON.
 * The empty string of `nothing` is passed on as an empty body, since ?? gives way just for null
 * and undefined.
 */
const CROSSREF: Record<string, string | number> = {
  whales: JSON.stringify({ status: 'ok', message: { 'total-results': 1, items: [work] } }),
  unknown: JSON.stringify({ status: 'ok', message: { 'total-results': 0, items: [] } }),
  busy: 503,
  page: '<!DOCTYPE html><title>Log in</title>',
  half: '{"message":{"items":[{"DOI":"10.1',
  nothing: '',
  null: 'null',
}

/**
 * Many fields are null here, even the title, so the entry's title has to come from display_name.
 */
const OPENALEX = JSON.stringify({
  meta: { count: 1 },
  results: [
    {
      id: 'https://openalex.org/W1',
      doi: null,
      title: null,
      display_name: 'Open <sub>x</sub> Seas',
      publication_year: 2020,
      type: 'preprint',
      primary_location: { source: null },
      authorships: [{ author: { display_name: 'Cy Poe' }, raw_author_name: 'Poe C' }],
      biblio: { volume: null, issue: null, first_page: '9', last_page: null },
    },
  ],
})

let network: Network
let program: Program
beforeAll(async () => {
  network = await standInForNetwork(url => {
    if (url.host === 'en.wikipedia.org') return wikipedia(url.searchParams.get('gsrsearch')!)
    if (url.host === 'upload.wikimedia.org') return picture('#c33')
    return ANSWERS[url.pathname]?.(url.searchParams) ?? 404
  })
  program = await startProgram({ env: network.env })
})
afterAll(async () => {
  // If the start failed, one or both of these are still undefined.
  await program?.stop()
  network?.stop()
})

test('hits of every source are imported one after the other, and each is one step back', async () => {
  const { page, text } = await openLibrary(program, '@misc{k, title = {T}}')
  await page.getByRole('button', { name: 'Online…' }).click()
  const dialog = page.getByRole('dialog', { name: 'Online search' })
  const search = async (source: string, query: string) => {
    await dialog.getByRole('combobox').selectOption(source)
    await dialog.getByRole('textbox').fill(query)
    await dialog.getByRole('textbox').press('Enter')
  }
  const rows = page.locator('.tq-tr')

  // Typed as a user might: the spaced and hyphenated ISBN has to arrive in the entry as 014x, and
  // the DOI with its prefix has to find the book.
  const queries = { CrossRef: 'whales', OpenAlex: 'seas', PubMed: 'seals', arXiv: 'n < 5', 'ISBN (book)': '0-14 x' }
  for (const [source, query] of Object.entries({ ...queries, 'DOI lookup': 'doi:10.1000/book' })) {
    // Six sources add one row each to the single entry of the file, which makes seven.
    const before = await rows.count()
    await search(source, query)
    await dialog.getByRole('button', { name: 'Import', exact: true }).click()
    await expect.poll(() => rows.count()).toBe(before + 1)
    expect(await dialog.getByRole('button', { name: 'Imported' }).isDisabled()).toBe(true)
  }

  // The first four replies fail by their status or as JSON. 'null' is valid JSON without data, so
  // it needs a message of its own.
  for (const [query, message] of Object.entries({
    busy: 'CrossRef HTTP 503',
    page: 'Unexpected token',
    half: 'Unterminated string',
    nothing: 'Unexpected end',
    null: 'The answer holds no data.',
  })) {
    await search('CrossRef', query)
    await dialog.getByRole('alert').getByText(message).waitFor()
  }
  await search('CrossRef', 'unknown')
  await dialog.getByText('No publications').waitFor()
  await search('CrossRef', 'whales')
  await dialog.getByText('Ada Roe, Board of Whales and Seals · 2001 · Marine Letters · 10.1000/Whales<1>').waitFor()

  // The button that imported it is off now, and the keys still reach the dialog.
  await dialog.getByRole('button', { name: 'Import', exact: true }).click()
  await expect.poll(() => rows.count()).toBe(8)
  // The Import button that had the focus is now disabled. Going back from it must reach Search,
  // and Enter there runs the query again, which offers the same hit for a second import.
  await page.keyboard.press('Shift+Tab')
  expect(await dialog.locator(':focus').textContent()).toBe('Search')
  await page.keyboard.press('Enter')
  await dialog.getByRole('button', { name: 'Import', exact: true }).click()
  await expect.poll(() => rows.count()).toBe(9)
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  // The keys go on from what was imported.
  await page.keyboard.press('Shift+ArrowUp')
  // The selection covers the last import and the row above it, so one Delete takes two rows, from
  // 9 to 7, and one undo brings both back.
  await page.keyboard.press('Delete')
  await expect.poll(() => rows.count()).toBe(7)
  await page.keyboard.press('Control+z')
  await expect.poll(() => rows.count()).toBe(9)
  await page.keyboard.press('Control+s')
  await expect.poll(text).toContain('title = {1984}')
  // The body's name is braced so that its 'and' doesn't split it into two authors. Tags are
  // dropped, & is escaped, the full stop after the PubMed title is gone, and the id keeps its
  // leading zero.
  for (const line of [
    'author = {Roe, Ada and {Board of Whales and Seals}}',
    'title = {Of Whales \\& Men}',
    'title = {Open x Seas}',
    'title = {How Phoca vitulina sleeps}',
    'pmid = {0123}',
    'isbn = {014x}',
  ])
    expect(text()).toContain(line)
  // Eight imports are undone one by one, from nine rows down to the one of the file. Saving in
  // between has not cut off these steps.
  for (let left = 8; left > 0; left--) {
    await page.keyboard.press('Control+z')
    await expect.poll(() => rows.count()).toBe(left)
  }
})

const JOURNALS_ON_WIKIPEDIA = ['Marine Letters', 'Acta Nova']

/**
 * Offers three pages for a known journal, out of order. The first by index has no picture, the
 * second is the journal, and the third has a picture at a local address that must not be fetched.
 * For an unknown search the spread adds nothing, and the answer has no query part.
 */
const wikipedia = (search: string) => {
  const journal = JOURNALS_ON_WIKIPEDIA.find(name => search === `${name} academic journal`)
  const source = 'https://upload.wikimedia.org/cover.png?width=512'
  return JSON.stringify({
    batchcomplete: '',
    ...(journal && {
      query: {
        pages: {
          7: { pageid: 7, ns: 0, title: 'Other', index: 3, thumbnail: { source: 'https://127.0.0.1/x.png' } },
          8: { pageid: 8, ns: 0, title: `${journal} (journal)`, index: 2, thumbnail: { source, width: 512 } },
          9: { pageid: 9, ns: 0, title: 'List of journals', index: 1 },
        },
      },
    }),
  })
}

/**
 * One flat colour, so that the picture is still recognized after it has been scaled or stored in
 * another format.
 */
function picture(color: string, width = 30, height = 40): Buffer {
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  context.fillStyle = color
  context.fillRect(0, 0, width, height)
  return canvas.toBuffer('image/png')
}

/** The cover that a window shows: its colour, or the initials of a made one. */
const cover = (page: Page) =>
  page.locator('tq-journal-cover').evaluate(element => {
    const [shown] = element.children
    if (!(shown instanceof HTMLImageElement)) return element.textContent
    const context = new OffscreenCanvas(1, 1).getContext('2d')!
    context.drawImage(shown, 0, 0, 1, 1)
    // The picture was squeezed into one pixel. Dividing by 51 leaves steps from 0 to 5, which
    // absorbs small losses of compression: #c33 is 204, 51, 51 and gives '4,1,1'.
    return context
      .getImageData(0, 0, 1, 1)
      .data.slice(0, 3)
      .map(part => Math.round(part / 51))
      .join()
  })

async function dropPicture(page: Page, png: Buffer): Promise<void> {
  // The bytes go into the page as a plain list of numbers and become a file there.
  const bytes = [...png]
  await page.locator('tq-journal-cover').evaluate((element, bytes) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([new Uint8Array(bytes)], 'cover.png', { type: 'image/png' }))
    // The order of a real drag. The events share one DataTransfer and can be cancelled, as a drop
    // target has to do to accept a drop.
    for (const type of ['dragenter', 'dragover', 'drop'])
      element.firstElementChild!.dispatchEvent(
        new DragEvent(type, { bubbles: true, cancelable: true, composed: true, dataTransfer }),
      )
  }, bytes)
}

test('a journal has the cover that was dropped onto one of its entries, or chosen from Wikipedia', async () => {
  const { page, row } = await openLibrary(
    program,
    `@article{a, journal = {Вопросы философии}} @article{b, journal = {物理学报}} @article{c, journal = {物理学报}}
    @article{d, journal = {Marine Letters}} @article{e, journal = {Acta Nova}, issn = {1234-567x}} @misc{f}`,
  )
  await row('a').click()
  await expect.poll(() => cover(page)).toBe('ВОП')
  // Larger than the others and wider than high, so it also tests a picture that doesn't have the
  // shape of a cover.
  await dropPicture(page, picture('#00f', 1000, 750))
  await expect.poll(() => cover(page)).toBe('0,0,5')
  await row('b').click()
  await expect.poll(() => cover(page)).toBe('物理学')
  await dropPicture(page, picture('#0f0'))
  await expect.poll(() => cover(page)).toBe('0,5,0')
  await row('c').click()
  // Nothing was dropped here: c shows the picture because it names the same journal as b.
  await expect.poll(() => cover(page)).toBe('0,5,0')
  await row('a').click()
  // Neither title has Latin letters to make a file name of, yet the second cover must not replace
  // the first. The folder's list below shows the two names.
  await expect.poll(() => cover(page)).toBe('0,0,5')
  // A file dropped on the cover must not also be taken as something to add to the library.
  expect(await page.locator('.tq-tr').count()).toBe(6)

  await row('d').click()
  await page.getByRole('menuitem', { name: 'Tools' }).click()
  await page.getByRole('menuitem', { name: 'Download Missing Journal Covers…' }).click()
  const dialog = page.getByRole('dialog', { name: 'Download Journal Covers' })
  // The journals of a, b and c have covers by now and f has none to name, which leaves those of d
  // and e.
  await dialog.getByText('Found 2 candidate cover(s) for 2 journal(s) without one.').waitFor()
  await dialog.getByRole('checkbox').nth(1).uncheck()
  // Finding candidates changes nothing yet; the initials stay until Save.
  expect(await cover(page)).toBe('ML')
  await dialog.getByRole('button', { name: 'Save 1' }).click()
  await expect.poll(() => cover(page)).toBe('4,1,1')
  await row('e').click()
  await expect.poll(() => cover(page)).toBe('AN')
  const editor = await program.nextPage(() => row('e').dblclick())
  await editor.getByLabel('Journal', { exact: true }).fill('Marine Letters')
  await editor.keyboard.press('Tab')
  // The cover follows the journal's name, so the edit changes it in the editor and in the library
  // window, with no further download.
  await expect.poll(() => cover(editor)).toBe('4,1,1')
  await expect.poll(() => cover(page)).toBe('4,1,1')
  expect(network.asked.filter(url => url.includes('127.0.0.1'))).toEqual([])
  const folder = join(program.profile, 'journal-covers')
  expect(readdirSync(folder).toSorted()).toEqual([
    'index.json',
    'journal-user-2.jpg',
    'journal-user.jpg',
    'marine-letters-wikipedia.png',
  ])
})
