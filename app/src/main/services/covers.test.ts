/*
 * Runs the covers code against a temporary folder that serves as both the program's folder and the
 * user's data folder. Shipped lists are written as JSON and user covers go through saveUserCover;
 * lookups then read both back from the disk. Scans get a stubbed fetch, so nothing reaches the
 * network. The index is cached in the module, so it has to be dropped between tests and after each
 * save.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  coverPathOf,
  extFromUrl,
  invalidateCoverIndex,
  loadCoverIndex,
  resolveCover,
  saveUserCover,
  scanForCovers,
  userCoversDir,
} from './covers.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'covers-'))
  invalidateCoverIndex()
})
afterEach(() => {
  rmSync(folder, { recursive: true })
  vi.unstubAllGlobals()
})

function ship(file: string, records: unknown): void {
  mkdirSync(join(folder, 'resources/journals/covers'), { recursive: true })
  writeFileSync(join(folder, 'resources/journals', file), JSON.stringify(records))
}

/** Where the cover lies, as a new start finds it. */
function coverOf(journal: string, issn = ''): string | undefined {
  // Without this, loadCoverIndex would answer with the index cached before the latest save.
  invalidateCoverIndex()
  const loaded = loadCoverIndex(folder, folder)
  const hit = resolveCover(loaded.index, { journal, issn })
  return hit && coverPathOf(loaded, hit).slice(folder.length + 1)
}

/**
 * The picture's bytes are the journal's name, so reading a file back tells whose cover it is.
 */
const save = (name: string, more: { ext?: string; issn?: string } = {}) =>
  saveUserCover(userCoversDir(folder), { name, kind: 'user', ext: 'jpg', bytes: Buffer.from(name), ...more })

test('shipped covers are found by any ISSN or name of the journal; the user’s go before them', () => {
  // The null and the record without a file are skipped, and only the last part of the path is
  // used, so the cover is a.jpg in the covers folder.
  ship('covers/index.json', [null, { issnL: '1111-1111', file: '../../a.jpg' }, { issnL: '2222-2222' }])
  ship('philosophy.json', [{ issnL: '1111-1111', issn: ['1234-567x'], name: 'The Mind' }])
  // The first record shares its ISSN with the manifest's a.jpg, which stays in place for that
  // ISSN; b.jpg is reachable by name alone.
  ship('covers/wikipedia-index.json', [
    { name: 'Mind, again', file: 'b.jpg', issn: '1111-1111' },
    { name: 'Ethics', file: 'c.jpg' },
  ])
  const shipped = 'resources/journals/covers'
  expect(coverOf('', '1234567X')).toBe(`${shipped}/a.jpg`)
  // The unknown ISSN finds nothing, so the name decides: "The Mind" was indexed as "mind", which
  // leads to ISSN-L 1111-1111 and a.jpg.
  expect(coverOf('MIND', '9999-9999')).toBe(`${shipped}/a.jpg`)
  expect(coverOf('Mind again')).toBe(`${shipped}/b.jpg`)
  expect(coverOf('Logic')).toBeUndefined()

  save('Mind', { issn: '1111-1111' })
  save('The Ethics')
  // The user's cover was saved under the ISSN-L, yet it is found by the journal's other ISSN,
  // because both lead to the same key.
  expect(coverOf('', '1234-567X')).toBe('journal-covers/mind-user.jpg')
  expect(coverOf('Ethics')).toBe('journal-covers/ethics-user.jpg')
})

test('each journal has a cover of its own, whatever its script, and a file inside the folder', () => {
  // File names keep only ASCII letters and digits. The first two become 1 and 2; the next two keep
  // nothing, so both fall back to "journal" and the later one gets a number.
  const names = ['Серия 1', 'Серия 2', '物理学报', 'Вопросы философии', 'für Physik']
  for (const name of names) save(name)
  const read = (name: string) => readFileSync(join(folder, coverOf(name)!), 'utf8')
  expect(names.map(read)).toEqual(names)
  expect(coverOf('СЕРИЯ  1')).toBe(coverOf('Серия 1'))

  // The name is cut to 60 characters, and the extension loses its dots and slashes, which leaves
  // "jpgx".
  expect(save('X'.repeat(80), { ext: '.JPG/../../x' })).toBe(`${'x'.repeat(60)}-user.jpgx`)
  expect(readdirSync(folder)).toEqual(['journal-covers'])
})

test('a list of covers that can’t be read is kept', () => {
  const list = join(userCoversDir(folder), 'index.json')
  save('Mind')
  writeFileSync(list, '[{"name":')
  save('Ethics')
  expect(readFileSync(`${list}.broken`, 'utf8')).toBe('[{"name":')
  // The new list starts empty, so Mind is gone from it and remains only in what was set aside.
  expect(JSON.parse(readFileSync(list, 'utf8'))).toEqual([{ name: 'Ethics', file: 'ethics-user.jpg', kind: 'user' }])
})

test('a scan asks for 80 journals at most, and ends when nobody answers', async () => {
  const journals = Array.from({ length: 100 }, (_, number) => ({ journal: `Journal ${number}`, issn: '' }))
  // An answer without pages means no picture, not a failure, so the scan goes on to its cap;
  // missing still counts all 100.
  const answer = vi.fn(() => Promise.resolve(new Response('{"batchcomplete":""}')))
  vi.stubGlobal('fetch', answer)
  const { index } = loadCoverIndex(folder, folder)
  expect(await scanForCovers(journals, index)).toEqual({ proposals: [], missing: 100, capped: true })
  expect(answer).toHaveBeenCalledTimes(80)

  const silence = vi.fn(() => Promise.reject(new TypeError('fetch failed', { cause: new Error('no such host') })))
  vi.stubGlobal('fetch', silence)
  expect(await scanForCovers(journals, index)).toMatchObject({ missing: 100, error: 'no such host' })
  expect(silence).toHaveBeenCalledTimes(3)
  // The limit of three failures shrinks to the number of journals asked, so a single failure is
  // enough to report the error here.
  expect(await scanForCovers(journals.slice(0, 1), index)).toMatchObject({ missing: 1, error: 'no such host' })
})

test('only a picture becomes a cover', async () => {
  const files: Record<string, BodyInit> = {
    png: Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    svg: '<?xml version="1.0"?>\n<!-- Cover -->\n<svg xmlns="http://www.w3.org/2000/svg"/>',
    page: '<!DOCTYPE html><html><svg></svg></html>',
    none: '',
  }
  // Plays both the search and the picture's host: the first word searched for becomes the path of
  // the picture, which picks the entry in files.
  vi.stubGlobal('fetch', async (address: string) => {
    const url = new URL(address)
    if (url.host === 'upload.org') return new Response(files[url.pathname.slice(1)])
    const source = `https://upload.org/${url.searchParams.get('gsrsearch')!.split(' ')[0]}`
    return Response.json({ query: { pages: { 1: { title: 'T', thumbnail: { source } } } } })
  })
  const journals = Object.keys(files).map(journal => ({ journal, issn: '' }))
  const { proposals } = await scanForCovers(journals, loadCoverIndex(folder, folder).index)
  expect(proposals.map(({ journal }) => journal)).toEqual(['png', 'svg'])
})

// In the second address ".svg" doesn't count, as an extension must be followed by the end, "?" or
// "#". Without any, jpg is assumed.
test.each([
  ['https://x.org/a.JPEG?width=512', 'jpg'],
  ['https://x.org/a.svg.png#x', 'png'],
  ['https://x.org/a', 'jpg'],
])('the extension of %s is %s', (url, extension) => {
  expect(extFromUrl(url)).toBe(extension)
})
