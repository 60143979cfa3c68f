/*
 * Checks how dropped PDFs are placed, on two levels. The first three tests run `importPdfsSmart`
 * against small hand-made dependencies that record what was asked and attached. The others run
 * `importFilesSmart` on a real library, with only the reading of PDF text replaced, so that the
 * search for an existing entry and the comparison of files take part too. The last one also
 * replaces `fetch`, to see the pace of the requests.
 */
import { basename } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import type { OnlineResult } from '#core/shared/contract.ts'
import type { Shell } from '../../shell.ts'
import { file, open, pathsOf, store, useFolder } from '../../store/attachedFiles.fixture.ts'
import { NoAnswer } from '../lookup/sources.ts'
import { PACES } from '../net.ts'
import { importFilesSmart, importPdfsSmart, type SmartImportDeps } from './pdfImport.ts'

/** A library with one entry, `known`, and a service that knows some works. */
function importing(files: Record<string, string[]>, works: Record<string, string | Error>) {
  // Maps an identifier to its entry. `importEntry` adds to it, so a later PDF of the same run
  // finds the entry that an earlier one made.
  const entries = new Map([['10.1000/known', 'known']])
  const attached: string[] = []
  const asked: string[] = []
  const lookUp = async (id: string) => {
    asked.push(id)
    // A string is the title of the work that is found, an `Error` is thrown, and an identifier
    // that isn't listed gives an empty list, as from a service that doesn't know it.
    const found = works[id]
    if (found instanceof Error) throw found
    return found ? [{ entryType: 'article', title: found, fields: { Doi: id } } as unknown as OnlineResult] : []
  }
  const deps: SmartImportDeps = {
    pages: async path => files[path] ?? [],
    findExisting: (_kind, id) => entries.get(id),
    // Written with TeX signs, because the comparison keeps letters and digits only:
    // `thex2ofknownends` is what the first page must hold.
    titleOf: () => 'The $x^2$ of Known Ends',
    hasFile: () => false,
    addAttachment: (itemId, path) => void attached.push(`${itemId} ${path}`),
    lookUp: { doi: lookUp, arxivId: lookUp },
    // `lookUp` puts whichever identifier was asked for into `Doi`, so a preprint becomes
    // `new:1109.1549`.
    importEntry(_type, { Doi }) {
      entries.set(Doi!, `new:${Doi}`)
      return entries.get(Doi!)
    },
    open: () => true,
  }
  return importPdfsSmart(Object.keys(files), deps).then(result => ({ ...result, attached, asked }))
}

test('each PDF goes where its identifier says', async () => {
  // `b.pdf` names both kinds, and the DOI is tried first. `c.pdf` has the same DOI with a full
  // stop behind it and must join the entry that `b.pdf` made, so the order of the files matters.
  // The DOI of `e.pdf` is unknown to the service, which ends the matter: its arXiv number isn't
  // tried. `g.pdf` has no pages at all.
  const result = await importing(
    {
      'a.pdf': ['doi:10.1000/known'],
      'b.pdf': ['doi:10.1000/new arXiv:1109.1549'],
      'c.pdf': ['10.1000/new.'],
      'd.pdf': ['arXiv:1109.1549'],
      'e.pdf': ['doi:10.1000/unheard arXiv:1109.1549'],
      'f.pdf': ['nothing'],
      'g.pdf': [],
    },
    { '10.1000/new': 'New', '1109.1549': 'Preprint' },
  )
  expect(result.attached).toEqual([
    'known a.pdf',
    'new:10.1000/new b.pdf',
    'new:10.1000/new c.pdf',
    'new:1109.1549 d.pdf',
  ])
  expect(result.review).toEqual(['e.pdf', 'f.pdf', 'g.pdf'])
  expect(result.summary).toEqual({ created: 2, linked: 2, review: 3 })
  expect(result.addedIds).toHaveLength(4)
})

test('an identifier behind the first page counts only for the work that the first page names', async () => {
  // Here the title decides, as the DOI is on page two. In `new.pdf` the ligature falls apart into
  // `ffi` and the umlaut loses its dots, so both titles become `uberdieeffizienz`. `preprint.pdf`
  // cites a known work whose title it lacks; that DOI is passed over and the arXiv number on page
  // one is used.
  const { attached, review } = await importing(
    {
      'own.pdf': ['The x2 of\nknown EnDs, by Roe', 'doi:10.1000/known'],
      'citing.pdf': ['Something else', 'We follow doi:10.1000/known'],
      'new.pdf': ['Über die Eﬃzienz', '10.1000/new'],
      'citing new.pdf': ['Something else', '10.1000/other'],
      'preprint.pdf': ['arXiv:1109.1549', 'We follow doi:10.1000/known'],
    },
    { '10.1000/new': 'Uber die Effizienz', '10.1000/other': 'Other', '1109.1549': 'Preprint' },
  )
  expect(attached).toEqual(['known own.pdf', 'new:10.1000/new new.pdf', 'new:1109.1549 preprint.pdf'])
  expect(review).toEqual(['citing.pdf', 'citing new.pdf'])
})

test('a service that is silent twice in a row is asked no more', async () => {
  const silent = new NoAnswer('silence')
  const names = ['s1', 'failing', 's2', 's3', 'new', 'known']
  // The count goes 1 for `s1`, back to 0 for `failing`, since an HTTP error is an answer, then 1
  // and 2 for `s2` and `s3`. After that `new` is not looked up and goes to review, while `known`
  // is still linked, because the library is searched before any service.
  const { asked, summary } = await importing(
    Object.fromEntries(names.map(name => [`${name}.pdf`, [`doi:10.1000/${name}`]])),
    { '10.1000/s1': silent, '10.1000/failing': new Error('HTTP 500'), '10.1000/s2': silent, '10.1000/s3': silent },
  )
  expect(asked).toEqual(['s1', 'failing', 's2', 's3'].map(name => `10.1000/${name}`))
  expect(summary).toEqual({ created: 0, linked: 1, review: 5 })
})

useFolder()
// The fake `fetch` must not outlive its test.
afterEach(() => vi.unstubAllGlobals())

/** Drops PDFs, each with the text of its pages, onto the library. */
function drop(documentId: string, texts: Record<string, string>) {
  // A form feed stands between the pages of a text; without one, everything is on the first page.
  const pool = { pages: async (path: string) => texts[path]!.split('\f') }
  return importFilesSmart({ store, indexing: { pool } } as unknown as Shell, documentId, Object.keys(texts))
}

test('a PDF joins its entry unless that has the same file, whatever their names', async () => {
  // What counts is the content: the supplement has the name of the first file but other bytes and
  // is added, the copy has another name but the same bytes and is not. All four drops report
  // `linked`, even those that attach nothing.
  const { documentId, ids } = open('@misc{a, doi = {10.1000/x}}')
  const first = file('paper.pdf', 'the paper')
  const supplement = file('supplement/paper.pdf', 'the data')
  const copy = file('copy.pdf', 'the paper')
  for (const path of [first, supplement, copy, first])
    expect((await drop(documentId, { [path]: 'doi:10.1000/x' })).summary).toMatchObject({ linked: 1 })
  expect(pathsOf(documentId, ids[0]).filter(url => url.endsWith('.pdf'))).toEqual([first, supplement])
})

test('a preprint joins its entry by its number or by its DOI, whichever the two have', async () => {
  // Each entry has only one of the two forms, and each PDF brings the other one. The versions `v1`
  // and `v3` must not keep them apart.
  const { documentId, ids } = open(`@misc{a, eprint = {2101.00001v1}} @misc{b, doi = {10.48550/arXiv.2101.00002}}`)
  const { addedIds } = await drop(documentId, {
    [file('a.pdf')]: 'https://doi.org/10.48550/arXiv.2101.00001',
    [file('b.pdf')]: 'arXiv:2101.00002v3 [cs.LG]',
  })
  expect(addedIds).toEqual(ids)
})

test('a citing paper may name the main title; the subtitle of a book is not that of its chapters', async () => {
  // All three DOIs are on the second page, so the first page must hold the entry's title. `On
  // Emma` lacks the subtitle and goes to review. The page of the chapter says only `Ends`; it
  // would fail too if the book's subtitle were added to the chapter's title.
  const { documentId, ids } = open(`@incollection{c, title = {Ends}, doi = {10.1000/c}, crossref = {b}}
    @book{b, title = {Emma}, subtitle = {A Novel}, doi = {10.1000/b}}`)
  const { addedIds, summary } = await drop(documentId, {
    [file('chapter.pdf')]: 'Ends\fdoi:10.1000/c',
    [file('citing.pdf')]: 'On Emma\fdoi:10.1000/b',
    [file('book.pdf')]: 'Emma\nA Novel\fdoi:10.1000/b',
  })
  expect(addedIds).toEqual(ids)
  expect(summary).toMatchObject({ linked: 2, review: 1 })
})

test('all preprints of one drop are recognised, though arXiv refuses whoever asks again too soon', async () => {
  // A tenth of the time that arXiv wants, and of the time that it is given.
  const pace = PACES.get('export.arxiv.org')!
  PACES.set('export.arxiv.org', { ...pace, gapMs: pace.gapMs / 10 })
  onTestFinished(() => void PACES.set('export.arxiv.org', pace))
  // The first request can't be too soon.
  let before = -Infinity
  vi.stubGlobal('fetch', async (url: string) => {
    const now = performance.now()
    const isTooSoon = now - before < 300
    // A refused request counts as well, so the next one has to wait from there.
    before = now
    const id = new URL(url).searchParams.get('id_list')
    const entry = `<entry><id>http://arxiv.org/abs/${id}</id><title>Preprint ${id}</title></entry>`
    return isTooSoon ? new Response(null, { status: 429 }) : new Response(`<feed>${entry}</feed>`)
  })
  const { documentId } = open('')
  const numbers = [1, 2, 3, 4, 5].map(number => `2101.0000${number}`)
  const { summary } = await drop(
    documentId,
    Object.fromEntries(numbers.map(number => [file(`${number}.pdf`), `arXiv:${number}`])),
  )
  expect(summary).toEqual({ created: 5, linked: 0, review: 0 })
  const entries = store.itemsOf(documentId)
  expect(entries.map(item => item.stringValueOfField('Eprint'))).toEqual(numbers)
  // The order of the drop is kept, and each entry has its own PDF.
  expect(entries.map(({ id }) => basename(pathsOf(documentId, id)[0]!))).toEqual(numbers.map(number => `${number}.pdf`))
})
