/*
 * Runs the indexing of linked PDFs against an index kept in a map, with an `extract` that returns
 * or throws what the test needs, so no real PDF is read. Texts go from `extract` through `put`
 * into the map, whose key order shows the order of storing. The first test then searches through
 * the same index; the others change or close the document, or make `put` fail, in the middle of a
 * run.
 */
import { expect, test } from 'vitest'
import { parse } from '#core/bibtex/read.ts'
import { DEFAULT_SETTINGS } from '#core/shared/settings.ts'
import { ftsSearch } from './listing.ts'
import { indexAttachments } from './pdfIndexing.ts'
import { createState, replaceLibrary } from './state.ts'
import type { PdfIndex } from './state.ts'

const open = (text: string) => createState(parse(text), 'doc-1', '/x/a.bib')

/** Holds one text for each path; a search finds the paths whose text contains the query. */
function pdfIndexOf(texts: Map<string, string>): PdfIndex {
  return {
    available: true,
    outdated: async paths => paths.filter(path => !texts.has(path)),
    put: async (path, text) => void texts.set(path, text),
    search: query => [...texts].filter(([, text]) => text.includes(query)).map(([path]) => path),
  }
}

test('entries found through their PDFs come after those found by their fields', async () => {
  const state = open(`
    @misc{a, file = {shared.pdf}} @misc{b, title = {Whales}, file = {own.PDF}}
    @misc{c, file = {file:///x/shared.pdf}} @misc{d, file = {broken.pdf}} @misc{e, file = {notes.txt}}
    @misc{f, file = {scan.pdf}}`)
  const texts = new Map<string, string>()
  const pdfIndex = pdfIndexOf(texts)
  const progress: string[] = []
  const extract = async (path: string) => {
    if (path.includes('broken')) throw new Error('Not a PDF')
    if (path.includes('scan')) return '\n\n'
    return 'about whales'
  }
  const run = () => indexAttachments(state, pdfIndex, extract, (done, total) => progress.push(`${done}/${total}`))
  // Two runs started at once must report as one: the progress below holds a single series.
  await Promise.all([run(), run()])
  expect([...texts.keys()]).toEqual(['/x/shared.pdf', '/x/own.PDF'])
  // Four files, because a and c share one path and notes.txt is no PDF. The broken and the blank
  // one count as done though they leave no text in the index.
  expect(progress).toEqual(['0/4', '1/4', '2/4', '3/4', '4/4'])

  const found = (includePdf: boolean, index?: PdfIndex) => {
    const context = { docs: new Map(), settings: DEFAULT_SETTINGS, ...(index && { pdfIndex: index }) }
    const { ids } = ftsSearch(state, context, 'whales', includePdf)
    return ids.map(id => state.itemsById.get(id)!.citeKey).join(' ')
  }
  // b matches by its title and comes first; a and c follow through shared.pdf. That own.PDF
  // matches too doesn't list b twice.
  expect([found(false, pdfIndex), found(true), found(true, pdfIndex)]).toEqual(['b', 'b', 'b a c'])
  state.library.items[2]!.removeField('File')
  // The index still holds the text of shared.pdf, but c no longer links it.
  expect(found(true, pdfIndex)).toBe('b a')
})

test('undo and new files while PDFs are read leave none out', async () => {
  const state = open('@misc{a, file = {1.pdf}} @misc{b, file = {2.pdf}}')
  const texts = new Map<string, string>()
  const progress: string[] = []
  const tell = (done: number, total: number) => progress.push(`${done}/${total}`)
  const extract = async (path: string) => {
    // Entry a gets another file while the first list is being read. That list is finished, then
    // 3.pdf has a count of its own, 0/1 to 1/1.
    if (path === '/x/1.pdf') replaceLibrary(state, parse('@misc{a, file = {3.pdf}} @misc{b, file = {2.pdf}}'))
    return 'text'
  }
  await indexAttachments(state, pdfIndexOf(texts), extract, tell)
  expect([...texts.keys()]).toEqual(['/x/1.pdf', '/x/2.pdf', '/x/3.pdf'])
  expect(progress).toEqual(['0/2', '1/2', '2/2', '0/1', '1/1'])
})

test('a document that is closed while its PDFs are read is left alone', async () => {
  const state = open('@misc{a, file = {1.pdf}} @misc{b, file = {2.pdf}}')
  const texts = new Map<string, string>()
  await indexAttachments(state, pdfIndexOf(texts), async () => {
    // Set during the first file: its text is still stored, but none follows for 2.pdf.
    state.closed = true
    return 'text'
  })
  expect([...texts.keys()]).toEqual(['/x/1.pdf'])
})

test('an index that can’t be written ends the run with its reason', async () => {
  const state = open('@misc{a, file = {1.pdf}} @misc{b, file = {2.pdf}}')
  // A failing `extract` costs one file, a failing `put` the whole run.
  const full = { ...pdfIndexOf(new Map()), put: () => Promise.reject(new Error('disk is full')) }
  const progress: number[] = []
  const run = indexAttachments(
    state,
    full,
    async () => 'text',
    done => progress.push(done),
  )
  await expect(run).rejects.toThrow('disk is full')
  expect(progress).toEqual([0])
})
