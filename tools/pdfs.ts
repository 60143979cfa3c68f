// Measures what PDFs cost: their part of the search, and how long a window waits while they are read.

import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { standInForNetwork } from '../app/test/network.ts'
import { pdfOf, scanOf } from '../app/test/pdfs.ts'
import { startProgram } from '../app/test/program.ts'
import { PdfTextIndex } from '../app/src/main/services/pdf/textIndex.ts'
import { DocumentStore } from '../app/src/main/store/documentStore.ts'

/**
 * The label of the first row spells this number out, so change both together.
 */
const PDFS = 2000
const PAGE_LIMIT = 40

/**
 * The label, the measured value and the figure it is set against.
 */
type Row = (work: string, value: number, reach: number) => void
type Median = (runs: number, body: (run: number) => unknown) => number

/** Each PDF has a hundred entries' worth of words. */
export function measurePdfSearch(folder: string, text: string, row: Row, median: Median): void {
  // Throws if the folder is already there, so each measurement needs a fresh parent folder.
  const pdfs = join(folder, 'pdfs')
  mkdirSync(pdfs)
  const paths = Array.from({ length: PDFS }, (_, i) => join(pdfs, `${i}.pdf`))
  const index = new PdfTextIndex(join(folder, 'pdf-index.db'))
  // The files hold only their number; the words go straight to the index, so no PDF is parsed
  // here.
  for (const [i, path] of paths.entries()) {
    writeFileSync(path, `${i}`)
    // Windows of 70,000 characters start 6,700 apart and wrap around. With a text of 1,000,000
    // characters the starts stay below 930,000, so PDF 139 begins at 931,300 - 930,000 = 1,300.
    // The text must be longer than one window.
    const start = (i * 6700) % (text.length - 70_000)
    index.put(path, text.slice(start, start + 70_000), PAGE_LIMIT)
  }
  const outdated = () => paths.filter(path => index.check(path, PAGE_LIMIT).extract)
  row(
    '2,000 unchanged PDFs checked',
    median(5, () => outdated()),
    100,
  )

  const store = new DocumentStore()
  const links = paths.map((path, i) => `@misc{p${i}, title = {Linked}, file = {${path}}}`).join('\n')
  const { documentId } = store.openText(links, join(folder, 'linking.bib'))
  store.setPdfIndex({
    available: true,
    // The index is filled already, so put does nothing and searches go straight to it.
    outdated: async () => outdated(),
    put: async () => {},
    search: query => index.search(query),
  })
  // This search is not timed, which keeps the cost of a first one out of the medians below.
  store.ftsSearch(documentId, 'network', true)
  // Each run takes another letter, so no query repeats; more than five runs would need a longer
  // string.
  row(
    'first letter of a search in their text',
    median(5, run => store.ftsSearch(documentId, 'pnsme'[run]!, true)),
    30,
  )
  // The query grows by a letter per run, from "pe" to "percolatio" in the ninth.
  row(
    'a search in their text as typed',
    median(9, run => store.ftsSearch(documentId, 'percolation'.slice(0, run + 2), true)),
    30,
  )
  index.close()
}

const FOUND = 200

/**
 * How long the slowest of many small requests takes while PDFs are indexed, recognised and imported all at once, and
 * while others are found online.
 */
export async function measureWaits(row: Row): Promise<void> {
  const article = await pdfOf(...Array.from({ length: 40 }, () => 'some words of an article '.repeat(100)))
  // Whatever the DOI, the lookup names the same address, which serves the article; other hosts get
  // 404.
  const network = await standInForNetwork(({ host }) =>
    host === 'api.unpaywall.org'
      ? '{"best_oa_location":{"url_for_pdf":"https://example.org/1.pdf"}}'
      : host === 'example.org'
        ? article
        : 404,
  )
  const program = await startProgram({ env: network.env })
  const folder = join(program.profile, 'pdfs')
  mkdirSync(folder)
  const scan = await (await scanOf('Some words of a scanned page', [0, 0, 0, 0, 0, 0])).save()
  // Index 0 is falsy, so the scan comes first and the other 99 are articles.
  const names = Array.from({ length: 100 }, (_, i) => (i ? `article${i}` : 'a scan'))
  for (const name of names) writeFileSync(join(folder, `${name}.pdf`), name === 'a scan' ? scan : article)
  const path = join(program.profile, 'waits.bib')
  const entries = names.map((name, i) => `@misc{k${i}, title = {T}, file = {pdfs/${name}.pdf}}`)
  // These have a DOI but no file, which leaves a PDF to be found for them.
  for (let i = 0; i < FOUND; i++) entries.push(`@misc{n${i}, title = {T}, doi = {10.1000/${i}}}`)
  writeFileSync(path, entries.join('\n'))

  // The function runs in the page and can't see variables out here, so the path and the dropped
  // files are passed in.
  const [reading, finding] = await program.page.evaluate(
    async ({ path, dropped }) => {
      const { documentId } = await tomarel.openDocument(path)
      const { rows } = await tomarel.listPublications({ documentId, offset: 0, limit: -1 })
      const request = { documentId, itemId: rows[0]!.id }
      const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
      // What a fresh window does for the first time is not measured here.
      for (let i = 0; i < 20; i++) await Promise.all([tomarel.getItemDetail(request), pause(150)])
      // The work has already begun when it is passed in. Small requests follow one another, 5 ms
      // apart, until all of it settles: waits of 3, 41 and 7 ms give 41. A request still open at
      // that moment counts too, and the final await passes on a failure of the work.
      async function longestDuring(work: Promise<unknown>[]): Promise<number> {
        let running = true
        const end = Promise.all(work).finally(() => (running = false))
        let longest = 0
        while (running) {
          const start = performance.now()
          await tomarel.getItemDetail(request)
          longest = Math.max(longest, performance.now() - start)
          await pause(5)
        }
        await end
        return longest
      }
      // Building the array starts all three jobs before the first request is timed.
      const reading = await longestDuring([
        tomarel.updateSettings({ patch: { fullTextSearch: true } }),
        tomarel.ocrScannedPdfs({ documentId, itemIds: [request.itemId] }),
        tomarel.importFiles({ documentId, paths: dropped }),
      ])
      await tomarel.updateSettings({ patch: { contactEmail: 'ada@example.org' } })
      // The rows were listed before the import, so imported entries are not among these.
      const itemIds = rows.map(({ id }) => id)
      return [reading, await longestDuring([tomarel.findOpenAccessPdf({ documentId, itemIds })])] as const
    },
    { path, dropped: names.slice(1, 30).map(name => join(folder, `${name}.pdf`)) },
  )
  row('longest wait of a window while PDFs are read', reading, 50)
  row(`the same while ${FOUND} are found online`, finding, 50)
  await program.stop()
  network.stop()
}
