/*
 * Tests the TeX preview with small shell scripts in place of the TeX programs. The setup puts them
 * in a folder of the profile, points the setting `texBinDir` there and opens one library that both
 * tests share. Each test then swaps in the scripts it needs through `provide` before it selects
 * entries, so what those scripts write decides what the panel gets to show.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { PDFDocument } from '@cantoo/pdf-lib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary, type Library } from './libraries.ts'
import { startProgram, type Program } from './program.ts'

let program: Program
let library: Library
let bin: string

/** Puts a stand-in for one of TeX's programs in place. */
const provide = (name: string, script: string) =>
  writeFileSync(join(bin, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })

beforeAll(async () => {
  program = await startProgram()
  bin = join(program.profile, 'tex')
  mkdirSync(bin)
  // Empty scripts succeed and write nothing. Later calls of `provide` overwrite these files, which
  // keep the mode they were created with.
  for (const name of ['latex', 'pdflatex', 'bibtex', 'dvisvgm']) provide(name, '')
  await program.page.evaluate(texBinDir => tomarel.updateSettings({ patch: { texBinDir } }), bin)
  // The keys run from k10 to k39, all of one length, so that none is part of another.
  const entries = Array.from({ length: 30 }, (_, n) => `@misc{k${n + 10}, title = {T}}`)
  library = await openLibrary(program, entries.join('\n'))
  await library.page.keyboard.press('Control+Alt+5')
  await library.page.getByText('Select one or more publications to preview').waitFor()
})
afterAll(() => program?.stop())

test('the list of the last selection shows, and nothing in it can act', async () => {
  // As slow as a TeX; it notes when it finds another one at work.
  provide(
    'latex',
    `for run in $(cat ${bin}/runs); do kill -0 $run && touch ${bin}/two; done
echo $$ > ${bin}/runs; sleep 0.2; touch preview.dvi`,
  )
  // The page number is also the width of the shape: 1 on the first page, 2 on the second. Both
  // pages call their shape `g`, as separate drawings may.
  const drawing = (page: number, body: string) => `cat > preview-${page}.svg <<END
<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width="9" height="9" onload="x()">
<defs><path id="g" d="M0 0h${page}v1z"/></defs><use xlink:href="#g"/>${body}</svg>\nEND\n`
  const hostile = `<script>x()</script><a xlink:href="javascript:x()">a</a><style>* { display: none }</style>
<foreignObject><iframe xmlns="http://www.w3.org/1999/xhtml"/></foreignObject><use href="//example.org/#g" style="x"/>`
  // The shell fills in `$(grep …)` when the script runs, so the second page shows which entries
  // `preview.tex` cites at that time.
  provide('dvisvgm', drawing(1, hostile) + drawing(2, '<text>$(grep nocite preview.tex)</text>'))

  const { page, row } = library
  for (const key of ['k10', 'k11', 'k12', 'k13', 'k14']) {
    await row(key).click()
    await sleep(450)
  }
  await page.getByText('\\nocite{k14}').waitFor()
  // `latex` makes the file `two` if the process noted by the run before is still alive, so its
  // absence means that runs did not overlap.
  expect(existsSync(join(bin, 'two'))).toBe(false)

  const list = page.locator('.tq-bottompanel__body')
  expect(await list.innerHTML()).not.toMatch(/script|<a|style|foreign|iframe|onload|example/i)
  const widths = (uses: Element[]) => uses.map(use => (use as SVGUseElement).getBBox().width)
  // In order: the first page's shape, the hostile `use` that has lost its outside target and draws
  // nothing, and the second page's shape. If the two ids `g` clashed, the last width would be 1 as
  // well.
  expect(await list.locator('use').evaluateAll(widths)).toEqual([1, 0, 2])
})

test('of a long PDF, the pages near the view are drawn', async () => {
  const pdf = await PDFDocument.create()
  for (let number = 0; number < 300; number++) pdf.addPage([300, 400])
  writeFileSync(join(bin, 'long.pdf'), await pdf.save())
  provide('pdflatex', `cp ${bin}/long.pdf preview.pdf`)
  const { page, row } = library
  await row('k10').click()
  await page.keyboard.press('Control+a')
  const pages = page.locator('.tq-pages > div')
  await pages.first().locator('canvas').waitFor()
  // Every page has its place from the start, though few have a canvas.
  expect(await pages.count()).toBe(300)
  await pages.last().scrollIntoViewIfNeeded()
  await pages.last().locator('canvas').waitFor()
  expect(await page.locator('.tq-pages canvas').count()).toBeLessThan(5)

  provide('pdflatex', 'echo no PDF > preview.pdf')
  // Leaving the preview and coming back makes it run again, now with the broken output.
  await page.getByRole('radio', { name: 'Tabbed' }).click()
  await page.getByRole('radio', { name: 'LaTeX Preview' }).click()
  await page.getByText('Invalid PDF structure.').waitFor()
})
