/*
 * Runs the recognition thread on PDFs made on the spot and reads the results back with `withPdf`.
 * One thread and one folder serve both tests, so the thread must go on working after a task that
 * failed. The tests look at where the words are, at what must stay unchanged (pictures, links, the
 * backup), and at the cases in which the file is left alone.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, lstatSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PDFDocument, PDFName, PDFRawStream, StandardFonts } from '@cantoo/pdf-lib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { pdfOf, scanOf } from '../../../../test/pdfs.ts'
import { WorkerThread } from '../worker.ts'
import { withPdf } from './pages.ts'
import type { RecognitionProgress, RecognitionTask } from './recognitionThread.ts'

let folder: string
let thread: WorkerThread<RecognitionTask, boolean, RecognitionProgress>
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'scans-'))
  thread = new WorkerThread(new URL('recognitionThread.ts', import.meta.url))
})
// The thread ends first, so that it no longer uses the folder when that is removed.
afterAll(async () => {
  await thread.end()
  rmSync(folder, { recursive: true })
})
const inFolder = (name: string) => join(folder, name)
/**
 * Answers whether the file was replaced. The backup is put beside it, with `.old` at the end of
 * its name.
 */
const recognise = (name: string, onProgress?: (progress: RecognitionProgress) => void) =>
  thread.ask(
    { lang: 'eng', pdf: { path: inFolder(name), backup: inFolder(`${name}.old`) } },
    { ...(onProgress && { onProgress }) },
  )

/** Each page's words, with the place where the first begins on the page as it is seen. */
const words = (name: string) =>
  withPdf(new Uint8Array(readFileSync(inFolder(name))), async pdf => {
    const pages: { text: string; x: number; y: number }[] = []
    for (let number = 1; number <= pdf.numPages; number++) {
      const page = await pdf.getPage(number)
      const { items } = await page.getTextContent()
      const found = items.flatMap(item => ('str' in item && item.str.trim() ? [item] : []))
      // The last two numbers of the matrix are where the text starts in the PDF's own coordinates.
      // The viewport takes the turn and the crop of the page into account and counts y from the
      // top.
      const [, , , , left, bottom] = found[0]?.transform ?? []
      const [x, y] = page.getViewport({ scale: 1 }).convertToViewportPoint(left, bottom)
      pages.push({ text: found.map(({ str }) => str).join(' '), x, y })
    }
    return pages
  })

/**
 * The contents are compared as they are stored, still compressed, so a picture that was encoded
 * anew would show up as different.
 */
async function picturesOf(bytes: Uint8Array): Promise<Buffer[]> {
  const { context } = await PDFDocument.load(bytes)
  return context
    .enumerateIndirectObjects()
    .flatMap(([, object]) =>
      object instanceof PDFRawStream && object.dict.get(PDFName.of('Subtype')) === PDFName.of('Image')
        ? [Buffer.from(object.contents)]
        : [],
    )
}

test('a scan gets its words where they are seen, and keeps its pages', async () => {
  const scan = await scanOf('Whales sing', [0, 90, 180, 270, 0, 0])
  const [, , , , cropped, written] = scan.getPages()
  // The box begins 15 to the right of the page's edge, so words seen at x = 24 are now seen at 9.
  // It also cuts 7 off the top, which moves y from 48 to 41.
  cropped!.setCropBox(15, 20, 200, 45)
  written!.drawText('A page with text of its own, which is not read twice.', {
    size: 5,
    font: await scan.embedFont(StandardFonts.Helvetica),
  })
  const original = await scan.save()
  writeFileSync(inFolder('real.pdf'), original)
  // Recognition is asked for the link: the file behind it must change, and the link must remain a
  // link.
  symlinkSync('real.pdf', inFolder('scan.pdf'))
  const told: number[] = []
  expect(await recognise('scan.pdf', ({ page, pages }) => told.push(page, pages))).toBe(true)
  // Pages are told as 0 to 6 of 6: once before the first page is done, then after each.
  expect(told).toEqual([0, 1, 2, 3, 4, 5, 6].flatMap(page => [page, 6]))

  const pages = await words('scan.pdf')
  for (const { text, x, y } of pages.slice(0, 4)) {
    expect(text).toBe('Whales sing')
    expect(Math.hypot(x - 24, y - 48)).toBeLessThan(4)
  }
  expect(pages[4]!.text).toBe('Whales sing')
  expect(Math.hypot(pages[4]!.x - 9, pages[4]!.y - 41)).toBeLessThan(4)
  // The pattern is bound at both ends, so other words before or after the page's own would fail.
  expect(pages[5]!.text).toMatch(/^A page .* twice\.$/)

  expect(lstatSync(inFolder('scan.pdf')).isSymbolicLink()).toBe(true)
  expect(readFileSync(inFolder('scan.pdf.old'))).toEqual(Buffer.from(original))
  const searchable = readFileSync(inFolder('real.pdf'))
  expect(searchable.length).toBeLessThan(original.length + 20_000)
  expect(await picturesOf(searchable)).toEqual(await picturesOf(original))
  // By now each page has text, so a second run finds nothing to do.
  expect(await recognise('scan.pdf')).toBe(false)
})

test('what is no scan stays as it is, and what cannot be read fails', async () => {
  writeFileSync(inFolder('text.pdf'), await pdfOf('x'.repeat(50)))
  writeFileSync(inFolder('damaged.pdf'), '%PDF-1.4 and no more')
  expect(await recognise('text.pdf')).toBe(false)
  await expect(recognise('damaged.pdf')).rejects.toThrow()

  writeFileSync(inFolder('edited.pdf'), await (await scanOf('Edited', [0, 0, 0])).save())
  // Called at each report of progress, so the file changes while the thread is at work on it. The
  // thread must notice this and must not write over the other program's version.
  const edit = () => writeFileSync(inFolder('edited.pdf'), 'by another program')
  await expect(recognise('edited.pdf', edit)).rejects.toThrow('changed by another program')
  expect(readFileSync(inFolder('edited.pdf'), 'utf8')).toBe('by another program')

  const scan = await scanOf('Protected words')
  // Without a user password the file can be opened by anyone; only changing it is forbidden. It
  // gets its words all the same.
  scan.encrypt({ ownerPassword: 'mine', permissions: { modifying: false } })
  writeFileSync(inFolder('protected.pdf'), await scan.save())
  expect(await recognise('protected.pdf')).toBe(true)
  expect((await words('protected.pdf'))[0]!.text).toBe('Protected words')
  // Neither success nor failure may leave a temporary file behind.
  expect(readdirSync(folder).filter(name => name.includes('.tmp'))).toEqual([])
})
