import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary } from './libraries.ts'
import { standInForNetwork, type Network } from './network.ts'
import { pdfOf } from './pdfs.ts'
import { startProgram, type Program } from './program.ts'

/**
 * A location in the form of Unpaywall's answers; with null it names a page but no PDF.
 */
const place = (url: string | null) => ({ url: 'https://repo.org/1', url_for_pdf: url, license: null, is_best: true })

/** Where the copy of each DOI is said to be. */
const COPIES: Record<string, string> = {
  '10.1000/free': 'https://repo.org/free.pdf',
  '10.1000/login': 'https://repo.org/login',
  '10.1000/router': 'https://repo.org/router',
  '10.1000/seals': 'https://repo.org/seals.pdf',
}

/**
 * Title (apart from markup and case) and year agree with the library's `seals` entry, but the
 * author is Li and not Roe. That makes it a possible match, which is not attached without a
 * review.
 */
const seals = {
  DOI: '10.1000/seals',
  title: ['Sleeping <i>seals</i>'],
  author: [{ given: 'Bo', family: 'Li', sequence: 'first', affiliation: [] }],
  issued: { 'date-parts': [[1998]] },
}

let network: Network
let program: Program
let paper: Uint8Array
let book: Uint8Array
/** When the busy service says that it is. */
let refused = Promise.resolve()
beforeAll(async () => {
  paper = await pdfOf('A free paper')
  // The many pages put the last one far below the first, so that the review has to draw it after a
  // long scroll.
  book = await pdfOf(...Array.from({ length: 300 }, (_, page) => `Page ${page + 1}`))
  network = await standInForNetwork(async url => {
    if (url.host === 'api.crossref.org') return JSON.stringify({ status: 'ok', message: { items: [seals] } })
    if (url.host === 'api.unpaywall.org') {
      // The DOI is the rest of the path: `/v2/10.1000/free` gives `10.1000/free`.
      const copy = COPIES[url.pathname.slice('/v2/'.length)]
      // `refused` is read at each request, so a test can put a pending promise there and hold the
      // answer back. This has to come before the check of `copy`, as the busy DOI has none and
      // would get 404.
      if (url.pathname.endsWith('busy')) return refused.then(() => 503)
      if (!copy) return 404
      // The best location has no PDF and the copy stands second in the list, so the search must
      // look beyond `best_oa_location`.
      return JSON.stringify({ is_oa: true, best_oa_location: place(null), oa_locations: [place(null), place(copy)] })
    }
    // A redirect into a private network, which the program must not follow; the first test checks
    // that the address was never asked for.
    if (url.pathname === '/router') return { location: 'https://192.168.0.1/' }
    return { '/free.pdf': paper, '/seals.pdf': book }[url.pathname] ?? '<!DOCTYPE html><title>Log in</title>'
  })
  program = await startProgram({ env: network.env })
})
afterAll(async () => {
  await program?.stop()
  network?.stop()
})

async function find(page: Page): Promise<void> {
  await page.getByRole('menuitem', { name: 'Publication' }).click()
  await page.getByRole('menuitem', { name: 'Find Open-Access PDFs…' }).click()
}

/**
 * One entry for each outcome. `seals` has no DOI and must be found by its title, `login` has its
 * DOI just in the URL, and `known` counts as having a file although `gone.pdf` is not there.
 */
const LIBRARY = `
  @article{busy, title = {E}, doi = {10.1000/busy}}
  @article{free one, title = {A}, doi = {10.1000/free}}
  @article{known, title = {B}, doi = {10.1000/free}, file = {gone.pdf}}
  @article{login, title = {C}, url = {https://doi.org/10.1000/login}}
  @article{router, title = {D}, doi = {10.1000/router}}
  @article{seals, title = {Sleeping Seals}, author = {Roe, Ada}, year = 1998}
  @article{unknown, title = {F}, doi = {10.1000/unknown}}`

test('free PDFs are attached, and a possible match after its review', async () => {
  const { page, path, row, text } = await openLibrary(program, LIBRARY)
  await page.locator('.tq-table__body').press('Control+a')
  await find(page)
  await page.getByText('Set a contact email in Preferences → Citations to use Find Open-Access PDFs.').waitFor()
  expect(network.asked).toEqual([])

  await page.evaluate(() => tomarel.updateSettings({ patch: { contactEmail: 'ada@x.org' } }))
  // The setting was changed past the preferences dialog, and the focus event makes the window take
  // it up.
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await find(page)
  const panel = page.getByRole('dialog', { name: 'Find Open-Access PDFs' })
  await panel.getByText('Possible match — “Sleeping seals” (1998). Not attached.').waitFor()
  await panel.getByRole('button', { name: 'Review…' }).click()
  const review = page.getByRole('dialog', { name: 'Review open-access PDF' })
  await review.locator('canvas').first().waitFor()
  await review.locator('.tq-pages').evaluate(pages => pages.scrollTo(0, pages.scrollHeight))
  await review.locator('.tq-pages > :last-child canvas').waitFor()
  await review.getByRole('button', { name: 'Attach' }).click()
  await panel.getByText('— 2 of 7 attached').waitFor()
  const lines = await panel.locator('.tq-row').allInnerTexts()
  // Sorted, because the lines need not come in the order of the library.
  expect(lines.map(line => line.replaceAll('\n', ' ')).toSorted()).toEqual([
    'Attached free one Attached (matched by DOI).',
    'Attached seals Attached (reviewed).',
    'Error busy Lookup HTTP 503',
    'Error login The open-access link did not return a PDF.',
    'Error router The open-access link did not return a PDF.',
    'No OA copy unknown No open-access copy is available for this DOI.',
    'Skipped known Already has a file attachment.',
  ])
  expect(network.asked.filter(url => url.includes('192.168'))).toEqual([])

  // All seven rows were selected until now; a click on a line of the panel leaves its own entry
  // selected and `login` not.
  await panel.getByText('seals', { exact: true }).click()
  expect(await row('seals').getAttribute('aria-selected')).toBe('true')
  expect(await row('login').getAttribute('aria-selected')).toBe('false')
  await page.keyboard.press('Control+s')
  await expect.poll(text).toContain('tmrl-file-1')
  const folder = join(path, '..')
  expect(Buffer.compare(readFileSync(join(folder, 'free_one.pdf')), paper)).toBe(0)
  expect(Buffer.compare(readFileSync(join(folder, 'seals.pdf')), book)).toBe(0)
  // Neither the login page nor anything else was saved as a PDF.
  expect(readdirSync(folder).filter(name => name.endsWith('.pdf'))).toHaveLength(2)
})

test('a search goes on unseen when its panel is closed, and only one runs at a time', async () => {
  const { page, row } = await openLibrary(
    program,
    '@misc{busy, doi = {10.1000/busy}} @misc{free, doi = {10.1000/free}}',
    'unseen.bib',
  )
  const panel = page.getByRole('dialog', { name: 'Find Open-Access PDFs' })
  await page.locator('.tq-table__body').press('Control+a')
  await row('free').click({ button: 'right' })
  const { promise, resolve } = Promise.withResolvers<void>()
  refused = promise
  await page.getByRole('menuitem', { name: 'Find Open-Access PDF…' }).click()
  await panel.getByRole('button', { name: 'Close' }).click()
  // The rows that are loaded for the first PDF take the message away.
  const refusal = page.getByText('A Find Open-Access PDFs run is already in progress.')
  // Each round asks for a search again, as a message that was taken away would not come back by
  // itself.
  await expect.poll(() => find(page).then(() => refusal.count())).toBe(1)
  // Until here the run could not end, since the answer for `busy` was still pending.
  resolve()
  await row('free').locator('.tq-td--icon svg').first().waitFor()
  expect(await panel.count()).toBe(0)
  // Requests are turned down until the first run is over, so the search is repeated until one
  // opens the panel.
  await expect
    .poll(async () => {
      await find(page)
      return panel.count()
    })
    .toBe(1)
})
