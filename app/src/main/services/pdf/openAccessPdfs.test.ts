/*
 * Runs the search for PDFs in a started program with a scripted desktop and a temporary profile,
 * where fetch is replaced. The helper opens a library from text, looks up all its entries and
 * answers the results with the DOIs that were asked for. Its fetch goes by the host: a search by
 * title gets one fixed record, a look-up by DOI what the test's callback says, and any other
 * address a short PDF.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { OaProgress } from '#core/shared/contract.ts'
import { scriptedDesktop } from '../../../desktop/testDesktop.ts'
import { updateSettings } from '../../settings.ts'
import type { Shell } from '../../shell.ts'
import { start } from '../../start.ts'
import { locateOaPdfs } from './openAccessPdfs.ts'

let folder: string
let shell: Shell
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'found-'))
  const paths = { userData: folder, temp: folder, app: folder, resources: folder }
  shell = (await start(scriptedDesktop({ paths })))!
  updateSettings({ contactEmail: 'ada@x.org' })
  // Vitest runs the returned function after each test.
  return () => {
    vi.unstubAllGlobals()
    rmSync(folder, { recursive: true })
  }
})

/** What is found for any title. */
const TITLED = {
  DOI: '10.1/t',
  title: ['On the Growth of Things'],
  author: [{ family: 'Doe', given: 'Ann' }],
  issued: { 'date-parts': [[2019]] },
}

/** Looks for the PDFs of a library that was never saved. `copyOf` tells where a DOI's is, or how the service refuses. */
async function find(bibtex: string, copyOf: (doi: string) => string | number) {
  const asked: string[] = []
  vi.stubGlobal('fetch', async (address: string) => {
    const { host, pathname } = new URL(address)
    if (host === 'api.crossref.org') return Response.json({ message: { items: [TITLED] } })
    if (host !== 'api.unpaywall.org') return new Response('%PDF-1.7')
    // What follows the prefix is the DOI with its slash: “/v2/10.1/5” gives “10.1/5”.
    asked.push(pathname.slice('/v2/'.length))
    const copy = copyOf(asked.at(-1)!)
    // A number is the status of a refusal: 403 is a failure, while 404 is an answer that there is
    // no copy.
    if (typeof copy === 'number') return new Response(null, { status: copy })
    return Response.json({ best_oa_location: { url_for_pdf: copy } })
  })
  const { documentId } = shell.store.openText(bibtex, '')
  const itemIds = shell.store.itemsOf(documentId).map(({ id }) => id)
  const told: OaProgress[] = []
  const { results } = await locateOaPdfs(shell, { documentId, itemIds }, progress => told.push(progress))
  // Holds for each call: progress is told once per result, in the same order.
  expect(told.map(({ result }) => result)).toEqual(results)
  return { asked, results, documentId }
}

// All three keys become a_b as a file name, and the third entry has its DOI only inside its URL.
test('PDFs that would get one name get each their own', async () => {
  const { results, documentId } = await find(
    '@misc{a b, doi = {10.1/1}} @misc{a/b, doi = {10.1/2}} @misc{a:b, url = {https://publisher.org/doi/10.1000/3}}',
    doi => `https://a.org/${doi}`,
  )
  // Which entry gets the plain name depends on which is saved first, so both sides are sorted. The
  // hyphen sorts before the dot, which puts a_b.pdf last.
  const names = ['a_b-2.pdf', 'a_b-3.pdf', 'a_b.pdf']
  expect(results.map(({ fileName }) => `${fileName}`).toSorted()).toEqual(names)
  expect(readdirSync(join(folder, 'Found PDFs')).toSorted()).toEqual(names)
  expect(results.map(({ itemId }) => shell.store.itemPdfPaths(documentId, itemId).length)).toEqual([1, 1, 1])
})

// The chapter is skipped, not searched for in vain: without the book's DOI it has nothing to
// search with.
test("a chapter doesn't get the PDF of its book", async () => {
  const { results } = await find(
    '@incollection{chapter, crossref = {book}} @book{book, title = {B}, doi = {10.1/b}}',
    () => 'https://a.org/b',
  )
  const statuses = results.map(({ citeKey, status }) => `${citeKey} ${status}`)
  expect(statuses.toSorted()).toEqual(['book attached', 'chapter skipped'])
})

// The record has 5 words and the entry with its subtitle 13, so only 5/13, about 0.38, of the full
// wording is found. That must still be enough to attach.
test('a search by title has the subtitle, which may be missing in what is found', async () => {
  const { results } = await find(
    '@book{a, title = {On the Growth of Things}, subtitle = {Seven Lectures for Young Gardeners and Their Parents}}',
    () => 'https://a.org/t',
  )
  expect(results[0]!.status).toBe('attached')
})

// Title and author are the same in both entries, so the year alone decides: the record is of 2019,
// ten years from the second. The first has its year only as part of a date.
test('a paper of the same title gets no PDF of another year', async () => {
  const work = 'author = {Doe, Ann}, title = {On the Growth of Things}'
  const { results } = await find(
    `@article{same, ${work}, date = {2019-05}} @article{other, ${work}, date = {2009}}`,
    () => 'https://a.org/t',
  )
  const statuses = results.map(({ citeKey, status }) => `${citeKey} ${status}`)
  expect(statuses.toSorted()).toEqual(['other none', 'same attached'])
})

const entries = Array.from({ length: 30 }, (_, i) => `@misc{k${i}, doi = {10.1/${i}}}`).join('\n')

test('eight failures in a row stop the search, fewer do not', async () => {
  const failing = await find(entries, () => 403)
  const stopped = failing.results.filter(({ message }) => message.startsWith('Stopped'))
  expect(failing.results.length).toBe(30)
  // The eighth failure stops the run while up to five other look-ups are under way, which makes 13
  // at most.
  expect(failing.asked.length).toBeLessThan(8 + 6)
  // Entries that were never asked for are reported as stopped, so none is lost.
  expect(stopped.length).toBe(30 - failing.asked.length)
  expect(failing.results[0]).toMatchObject({ status: 'error', message: 'Lookup HTTP 403' })

  // The number follows the five signs of “10.1/”. Multiples of 7 get a 404, which ends the row of
  // failures; just six refusals lie between two of them in the list, fewer than eight.
  const { results } = await find(entries, doi => (Number(doi.slice(5)) % 7 ? 403 : 404))
  expect(results.filter(({ status }) => status === 'skipped')).toEqual([])
})

test('a library that is closed meanwhile ends its search', async () => {
  const { results, asked } = await find(entries, doi => {
    // Closes the library in the middle of a look-up. The helper hasn't answered its id yet, so it
    // is reached as the last one open.
    if (doi === '10.1/3') shell.store.closeDocument({ documentId: shell.store.openDocumentIds().at(-1)! })
    return 'https://a.org/b'
  })
  // Upper bounds only, since it isn't fixed how many look-ups under way still finish.
  expect(results.length).toBeLessThan(4)
  expect(asked.length).toBeLessThan(10)
})
