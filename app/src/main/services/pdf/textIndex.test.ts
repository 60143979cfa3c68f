/*
 * Runs the index on real files and a real SQLite database in a temporary folder made anew for each
 * test. The files hold a few letters, for the index looks only at their time, size and bytes and
 * is handed the text. Some tests alter the closed database through SQL, to see what the next
 * opening makes of it.
 */
import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { PdfTextIndex } from './textIndex.ts'

let folder: string
let index: PdfTextIndex
const inFolder = (name: string) => join(folder, name)
const write = (name: string, bytes: string) => writeFileSync(inFolder(name), bytes)
const reason = (name: string, pages = 40) => index.check(inFolder(name), pages).reason

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'index-'))
  index = new PdfTextIndex(inFolder('pdf-index.db'))
})
afterEach(() => {
  index.close()
  rmSync(folder, { recursive: true })
})

test('a PDF is read again only when its bytes or the page limit changed', () => {
  expect(reason('a.pdf')).toBe('missing')
  write('a.pdf', 'one')
  expect(index.check(inFolder('a.pdf'), 40)).toEqual({ extract: true, reason: 'new' })
  index.put(inFolder('a.pdf'), 'Whales and their songs', 40)
  expect(index.check(inFolder('a.pdf'), 40)).toEqual({ extract: false, reason: 'unchanged' })
  // The limit is compared before time and size, so an untouched file is read again too.
  expect(reason('a.pdf', 0)).toBe('page-limit')
  utimesSync(inFolder('a.pdf'), 1, 1)
  // The first check hashes the file, finds the same bytes and stores the new time for the second.
  expect([reason('a.pdf'), reason('a.pdf')]).toEqual(['restamped', 'unchanged'])
  // As long as the old content, so only time and digest tell the two apart.
  write('a.pdf', 'two')
  expect(reason('a.pdf')).toBe('changed')

  expect(index.search('song wha')).toEqual([inFolder('a.pdf')])
  for (const text of ['Seals', 'Otters']) index.put(inFolder('a.pdf'), text, 40)
  // Each put deletes the words of the one before, so Seals is gone too.
  expect([index.search('whale'), index.search('seal'), index.search('o')]).toEqual([[], [], [inFolder('a.pdf')]])
  expect(index.count()).toBe(1)
})

test('files that are gone are dropped, those of a missing drive kept', () => {
  mkdirSync(inFolder('drive'))
  for (const name of ['a.pdf', 'drive/b.pdf']) {
    write(name, name)
    index.put(inFolder(name), 'text', 40)
  }
  rmSync(inFolder('a.pdf'))
  renameSync(inFolder('drive'), inFolder('elsewhere'))
  // The folder of a.pdf still exists, so the file counts as gone; that of b.pdf is away too, as
  // with an unplugged drive.
  expect(index.evictMissing()).toBe(1)
  renameSync(inFolder('elsewhere'), inFolder('drive'))
  expect(index.search('text')).toEqual([inFolder('drive/b.pdf')])
})

test('text in a JSON file is taken over, but for broken records', () => {
  for (const name of ['a.pdf', 'b.pdf', 'c.pdf']) write(name, name)
  index.put(inFolder('c.pdf'), 'newer', 40)
  const stamp = { mtimeMs: 1, size: 1 }
  const entries = {
    [inFolder('a.pdf')]: { text: 'older', ...stamp },
    [inFolder('b.pdf')]: { text: 'no stamp' },
    [inFolder('c.pdf')]: { text: 'older', ...stamp },
    [inFolder('gone.pdf')]: { text: 'older', ...stamp },
    [inFolder('null.pdf')]: null,
  }
  write('cache.json', JSON.stringify({ entries }))
  // c.pdf counts as imported beside a.pdf, though its newer text is kept. b.pdf lacks a stamp,
  // gone.pdf a file and null.pdf a record.
  expect(index.importLegacyJson(inFolder('cache.json'))).toEqual({ imported: 2, skipped: 3 })
  expect(existsSync(inFolder('cache.json.bak'))).toBe(true)
  expect(index.search('older')).toEqual([inFolder('a.pdf')])
  // The imported stamp doesn't match the file, and an import stores no digest to compare the bytes
  // with.
  expect(reason('a.pdf')).toBe('unknown-hash')
})

test.each([
  ['of another version', 'PRAGMA user_version = 2'],
  [
    'without the words’ beginnings',
    "DROP TABLE pdf_fts; CREATE VIRTUAL TABLE pdf_fts USING fts5(body, content='', contentless_delete=1)",
  ],
])('a database %s is emptied', (_, sql) => {
  write('a.pdf', 'one')
  index.put(inFolder('a.pdf'), 'text', 40)
  index.close()
  const database = new DatabaseSync(inFolder('pdf-index.db'))
  database.exec(sql)
  database.close()
  // The first opening drops the tables and counts 0; the second finds version and prefixes in
  // order and keeps the file put in between.
  for (const kept of [0, 1]) {
    index = new PdfTextIndex(inFolder('pdf-index.db'))
    expect([index.available, index.count()]).toEqual([true, kept])
    index.put(inFolder('a.pdf'), 'text', 40)
    index.close()
  }
})

test('Chinese texts that were indexed as one word are read again, the others stay', () => {
  for (const name of ['a.pdf', 'b.pdf']) write(name, name)
  index.put(inFolder('a.pdf'), 'Whales', 40)
  index.put(inFolder('b.pdf'), '基于深度学习的图像识别研究', 40)
  expect(index.search('图像识别')).toEqual([inFolder('b.pdf')])
  index.close()
  const database = new DatabaseSync(inFolder('pdf-index.db'))
  // Row 9 holds the sentence as one word. As pdf_words is gone, the next start looks for such
  // words and sets the pages of b.pdf to -1, which is never 40.
  database.exec(`DROP TABLE pdf_words; INSERT INTO pdf_fts(rowid, body) VALUES (9, '基于深度学习的图像识别研究');
    UPDATE files SET fts_rowid = 9 WHERE path LIKE '%b.pdf'`)
  database.close()
  for (let start = 1; start <= 2; start++) {
    index = new PdfTextIndex(inFolder('pdf-index.db'))
    expect(['a.pdf', 'b.pdf'].map(name => reason(name))).toEqual([
      'unchanged',
      start === 1 ? 'page-limit' : 'unchanged',
    ])
    expect(index.search('whales')).toEqual([inFolder('a.pdf')])
    index.put(inFolder('b.pdf'), '基于深度学习的图像识别研究', 40)
    index.close()
  }
})

test('what is no database leaves the search working', () => {
  write('a.pdf', 'one')
  const broken = new PdfTextIndex(inFolder('a.pdf'))
  // The file exists, but without a database the check answers as for a missing one, so no text is
  // taken in vain.
  expect([broken.available, broken.search('text'), broken.check(inFolder('a.pdf'), 40).extract]).toEqual([
    false,
    [],
    false,
  ])
})
