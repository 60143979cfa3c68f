import { mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary } from './libraries.ts'
import { standInForNetwork, type Network } from './network.ts'
import { scanOf, writePdf } from './pdfs.ts'
import { startProgram, type Program } from './program.ts'

const work = (DOI: string, title: string) =>
  JSON.stringify({
    message: { DOI, title: [title], type: 'journal-article', author: [{ family: 'Roe', given: 'R.' }] },
  })

let network: Network
let program: Program
beforeAll(async () => {
  // The DOI arrives with its slash encoded, hence `%2F`. Other requests get 404.
  network = await standInForNetwork(url =>
    url.pathname.endsWith('10.1000%2Fnew') ? work('10.1000/new', 'Of <i>Whales</i> &amp; Men') : 404,
  )
  program = await startProgram({ env: network.env })
})
afterAll(async () => {
  await program?.stop()
  network?.stop()
})

const keys = (page: Page) => page.locator('.tq-td--mono').allTextContents()
const search = (page: Page, text: string) => page.getByRole('textbox', { name: 'Filter publications' }).fill(text)

/**
 * Sends the events of a file drag through the DevTools protocol, with paths of real files. The
 * point lies 40 to the right of and 60 below the corner of `onto`, which must be visible or it has
 * no box.
 */
async function drop(page: Page, files: string[], onto = '.tq-table__body'): Promise<void> {
  const session = await page.context().newCDPSession(page)
  const { x, y } = (await page.locator(onto).boundingBox())!
  const data = { items: [], files, dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: x + 40, y: y + 60, data })
}

test('dropped PDFs join their entry, become one, or wait for their review', async () => {
  const folder = join(program.profile, 'dropped')
  mkdirSync(folder)
  const files = [
    await writePdf(join(folder, 'known.pdf'), 'Known work, doi:10.1000/a_b.'),
    await writePdf(join(folder, 'new.pdf'), 'New work, https://doi.org/10.1000/new'),
    await writePdf(join(folder, 'notes.pdf'), 'My notes'),
    await writePdf(join(folder, 'more notes.pdf'), 'My notes'),
  ]
  // The entry writes the DOI as a link, with a capital and an escaped underscore, while the PDF
  // has `10.1000/a_b` and a full stop after it. They must still be taken for the same.
  const { page, text } = await openLibrary(program, '@misc{k, title = {T}, doi = {https://doi.org/10.1000/A\\_b}}')
  await drop(page, files)
  const review = page.getByRole('dialog', { name: 'Review dropped PDFs' })
  await review.getByText('Review dropped PDFs (2)').waitFor()
  expect(await page.locator('.tq-footer').textContent()).toContain(
    'Imported: 1 from identifier, 1 linked to existing, 2 to review',
  )

  await review.getByLabel('Title', { exact: true }).fill('Typed at last')
  await review.getByRole('button', { name: 'Accept' }).click()
  await review.getByText('Review dropped PDFs (1)').waitFor()
  // Accepting moves on to the next file, whose title is proposed from its file name.
  await expect.poll(() => review.getByLabel('Title', { exact: true }).inputValue()).toBe('more notes')

  // The window doesn't close over what is being reviewed.
  await page.keyboard.press('Control+w')
  const question = page.getByRole('alertdialog')
  await question.getByText('Discard 1 remaining PDF(s)?').waitFor()
  await question.getByRole('button', { name: 'Keep Editing' }).click()
  await review.getByRole('button', { name: 'Discard' }).click()
  await review.waitFor({ state: 'detached' })

  await page.keyboard.press('Control+s')
  await expect.poll(text).toContain('title = {Typed at last}')
  // The markup of the answer is gone, and `&amp;` has become an ampersand escaped for BibTeX.
  expect(text()).toContain('title = {Of Whales \\& Men}')
  // The linked, the imported and the accepted PDF; the discarded one leaves no trace.
  expect(text().match(/tmrl-file-1/g)).toHaveLength(3)
})

/** What the table shows for a search, once the main process has answered it. */
async function finds(page: Page, text: string): Promise<string[]> {
  // Emptied first, so that the same text is a change again and a polled search really runs anew.
  await search(page, '')
  await search(page, text)
  // This request is sent after the search, so its answer should come after the search's too; the
  // frame then lets the table be drawn.
  await page.evaluate(() => tomarel.getSettings({}).then(() => new Promise(requestAnimationFrame)))
  return keys(page)
}

/**
 * Answers the size in bytes, by which the tests later recognise the untouched file.
 */
async function writeScan(path: string, text: string, pages = 1): Promise<number> {
  const bytes = await (
    await scanOf(
      text,
      Array.from({ length: pages }, () => 0 as const),
    )
  ).save()
  writeFileSync(path, bytes)
  return bytes.length
}

const linking = (folder: string, names: string[]) =>
  names.map(name => `@misc{${name}, title = {T}, file = {${folder}/${name}.pdf}}`).join('\n')

async function startOcr(page: Page): Promise<void> {
  await page.getByRole('menuitem', { name: 'Publication' }).click()
  await page.getByRole('menuitem', { name: 'OCR Scanned PDFs…' }).click()
}

test('the words inside PDFs find their entries, also those of scans and of PDFs that come later', async () => {
  const folder = join(program.profile, 'indexed')
  mkdirSync(folder)
  // `chimera.pdf` is written now but linked by no entry until the second library opens.
  for (const word of ['axolotl', 'basilisk', 'chimera'])
    await writePdf(join(folder, `${word}.pdf`), `All about the ${word}`, `Second page: ${word}2`)
  const scan = join(folder, 'scan.pdf')
  const size = await writeScan(scan, 'Cormorant colonies')
  const { page, row } = await openLibrary(program, linking('indexed', ['axolotl', 'basilisk', 'scan']))

  // The word is in the PDFs, but their contents are not searched until the button is pressed.
  expect(await finds(page, 'about')).toEqual([])
  await page.getByRole('button', { name: 'Search PDF contents' }).click()
  // The plural finds the singular, so words are compared by their stems.
  await expect.poll(() => finds(page, 'axolotls')).toEqual(['axolotl'])

  await search(page, '')
  await row('scan').click()
  await startOcr(page)
  const panel = page.getByRole('dialog', { name: 'OCR Scanned PDFs' })
  await panel.getByText('Text added').waitFor()
  expect(await panel.getByText('— 1 of 1 OCR’d').count()).toBe(1)
  await expect.poll(() => finds(page, 'cormorant')).toEqual(['scan'])
  const backups = join(program.profile, 'OCR Backups')
  // The backup has the size that the scan had before text was added.
  expect(readdirSync(backups).map(name => statSync(join(backups, name)).size)).toEqual([size])

  const other = await openLibrary(program, linking('indexed', ['chimera']))
  await expect.poll(() => finds(other.page, 'chimera2')).toEqual(['chimera'])
  // With a limit of one page, words of the second page such as `axolotl2` must leave the index,
  // while `about` on the first page is still found.
  await other.page.evaluate(() => tomarel.updateSettings({ patch: { ftsPageLimit: 1 } }))
  await expect.poll(() => finds(page, 'axolotl2')).toEqual([])
  await expect.poll(() => finds(other.page, 'chimera2')).toEqual([])
  expect(await finds(other.page, 'about')).toEqual(['chimera'])

  await search(page, '')
  await row('basilisk').click()
  await drop(page, [join(folder, 'chimera.pdf')], '.tq-detail')
  await expect.poll(() => finds(page, 'chimera about')).toEqual(['basilisk'])
})

test('whoever quits during the recognition finds each PDF whole, and nothing beside it', async () => {
  const own = await startProgram()
  const folder = join(own.profile, 'scans')
  mkdirSync(folder)
  const names = ['one', 'two']
  let size = 0
  // `size` ends as that of `two.pdf`, the last one written. Sixty pages keep the recognition busy
  // long enough to be interrupted.
  for (const name of names) size = await writeScan(join(folder, `${name}.pdf`), 'Some words', 60)
  const { page } = await openLibrary(own, linking('scans', names))
  await page.locator('.tq-table__body').press('Control+a')
  await startOcr(page)
  // The progress shows that the recognition is under way when the signal comes.
  await page.getByText('of 60').waitFor()
  const start = Date.now()
  own.process.kill('SIGINT')
  // The listener is added in the same turn as the signal is sent, so the event can't be missed.
  await new Promise(resolve => own.process.on('close', resolve))
  expect(Date.now() - start).toBeLessThan(10_000)
  expect(readdirSync(folder).sort()).toEqual(['one.pdf', 'two.pdf'])
  expect(statSync(join(folder, 'two.pdf')).size).toBe(size)
  // The process is gone already, but this still closes the connection to the browser and removes
  // the profile.
  await own.stop()
})
