/*
 * Writes a handful of files to a temporary folder, reads them all at once through one `PdfPool`,
 * and compares the texts in the order of the list. At the end the pool is destroyed and asked once
 * more.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { pdfOf } from '../../../../test/pdfs.ts'
import { PdfPool } from './pdfText.ts'

/** Text in a Japanese encoding and a font that the file doesn't hold. */
const JAPANESE = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] /Contents 4 0 R /Resources <</Font <</F 5 0 R>>>>>> endobj
4 0 obj <</Length 38>> stream
BT /F 20 Tf 20 90 Td <8abf8e9a> Tj ET
endstream endobj
5 0 obj <</Type /Font /Subtype /Type0 /BaseFont /Mincho /Encoding /90ms-RKSJ-H /DescendantFonts [6 0 R]>> endobj
6 0 obj <</Type /Font /Subtype /CIDFontType0 /BaseFont /Mincho /FontDescriptor 7 0 R
  /CIDSystemInfo <</Registry (Adobe) /Ordering (Japan1) /Supplement 2>>>> endobj
7 0 obj <</Type /FontDescriptor /FontName /Mincho /Flags 4 /ItalicAngle 0 /Ascent 800 /Descent -200
  /FontBBox [0 -200 1000 800] /CapHeight 700 /StemV 80>> endobj
trailer <</Root 1 0 R>>
`

test('the text of a PDF, up to the page limit; of anything else there is none', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'text-'))
  const pool = new PdfPool()
  const three = await pdfOf('one', 'two', 'three')
  // `text.txt` holds a proper PDF, so it is its name alone that keeps it from being read. A limit
  // of 0 means all pages.
  const files: [name: string, bytes: string | Uint8Array, maxPages: number, text: string][] = [
    ['all.PDF', three, 0, 'one\ntwo\nthree\n'],
    ['some.pdf', three, 2, 'one\ntwo\n'],
    ['text.txt', three, 0, ''],
    ['damaged.pdf', '%PDF-1.4', 0, ''],
    ['japanese.pdf', JAPANESE, 0, '漢字\n'],
  ]
  for (const [name, bytes] of files) writeFileSync(join(folder, name), bytes)
  // Reading this one would never end. It joins the list only after the files are written, or the
  // loop above would write through the link to the device.
  if (process.platform !== 'win32') {
    symlinkSync('/dev/zero', join(folder, 'endless.pdf'))
    files.push(['endless.pdf', '', 0, ''])
  }
  const texts = files.map(([name, , maxPages]) => pool.extract(join(folder, name), maxPages))
  expect(await Promise.all(texts)).toEqual(files.map(([, , , text]) => text))
  await pool.destroy()
  // The file is still there; `pages` turns the failure of the ended threads into an empty list.
  expect(await pool.extract(join(folder, 'some.pdf'))).toBe('')
  rmSync(folder, { recursive: true })
})
