/*
 * Holds back `stat` for one chosen file and checks that work which depends on its disk stays
 * pending until the disk answers. `silence` replaces the function for the whole process and hands
 * back the call that wakes the disk; `isSettled` tells whether a promise is done within a tenth of
 * a second. The tests therefore look at the work first, then wake the disk, and only then await
 * the results.
 */
import fs from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { parse } from '#core/bibtex/read.ts'
import { startLibrary } from '../automation/fixture/startedLibrary.ts'
import { indexAttachments } from '../store/pdfIndexing.ts'
import { createState } from '../store/state.ts'

/** Lets the disk of a file say nothing until it is woken. */
function silence(file: string): () => void {
  const { promise, resolve: wake } = Promise.withResolvers<void>()
  // The real function has to be taken before the spy is set, or `onceAwake` would call itself.
  const { stat } = fs
  const onceAwake = async (path: string) => {
    if (path === file) await promise
    return stat(path)
  }
  vi.spyOn(fs, 'stat').mockImplementation(onceAwake as typeof stat)
  // Modules that import `stat` by name see the replacement only after this call, and the real one
  // again only after the same call below.
  syncBuiltinESMExports()
  onTestFinished(() => {
    vi.restoreAllMocks()
    syncBuiltinESMExports()
  })
  return wake
}

async function isSettled(work: Promise<unknown>): Promise<boolean> {
  return Promise.race([work.then(() => true), sleep(100, false)])
}

test.each(['refs.bib', 'paper.pdf'])('nobody looks for a paper while the disk of %s is silent', async name => {
  const { window, documentId, store, at, write } = await startLibrary('@misc{a, file = {paper.pdf}}')
  write('paper.pdf', 'text')
  const itemId = store.itemsOf(documentId)[0]!.id
  const wake = silence(at(name))
  const reading = window.request('readAttachment', { documentId, itemId, url: 'paper.pdf' })
  expect(await isSettled(reading)).toBe(false)
  const opening = window.request('openExternal', { target: 'paper.pdf', kind: 'file' })
  // Opening the paper waits for the paper's own disk, but not for that of the library.
  expect(await isSettled(opening)).toBe(name === 'refs.bib')
  wake()
  expect(await reading).toEqual({ data: new TextEncoder().encode('text') })
  expect(await opening).toEqual({ ok: true })
})

test('nobody looks for the PDFs of a library while its disk is silent', async () => {
  const state = createState(parse('@misc{a, file = {paper.pdf}}'), 'doc-1', '/x/refs.bib')
  const wake = silence('/x/refs.bib')
  const found = vi.fn(async () => [])
  const index = { available: true, outdated: found, put: async () => {}, search: () => [] }
  const indexing = indexAttachments(state, index, async () => '')
  expect(await isSettled(indexing)).toBe(false)
  wake()
  await indexing
  // The relative name in the entry was resolved against the library's folder.
  expect(found).toHaveBeenCalledWith(['/x/paper.pdf'], 40)
})
