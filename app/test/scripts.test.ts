import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary } from './libraries.ts'
import { lookInto, startProgram, type Program } from './program.ts'

let program: Program
beforeAll(async () => {
  program = await startProgram()
})
afterAll(() => program?.stop())

/** A library, and its script console. */
async function openConsole(text: string) {
  const library = await openLibrary(program, text)
  const { page } = library
  await page.keyboard.press('Control+Alt+j')
  const editor = page.locator('.cm-content')
  const said = page.getByRole('log')
  await editor.waitFor()
  return {
    ...library,
    editor,
    said,
    /** Runs the code and waits for the text in its output. */
    run: async (code: string, text: string) => {
      await editor.fill(code)
      await editor.press('Control+Enter')
      await said.getByText(text).waitFor()
    },
    close: () => page.getByRole('button', { name: 'Close', exact: true }).click(),
  }
}

test('the console runs a script once, the window shows its changes, and one Undo takes them back', async () => {
  const { page, editor, said, row, run, close } = await openConsole('@misc{a, title = {Old}}\n@misc{b, title = {Old}}')
  await editor.press('Control+Enter')
  await said.getByText('2 entries').waitFor()
  expect(await said.innerText()).toBe('2 entries\n⇒ [\n  "a",\n  "b"\n]')

  const code = `for (const e of quireworks.activeDocument.entries()) e.setField('Title', e.field('Title') + 'er')`
  await editor.fill(code)
  await editor.press('Control+Enter')
  await editor.press('Control+Enter')
  await said.getByText('Script ran (no output).').waitFor()
  await expect.poll(() => row('Older').count()).toBe(2)
  expect(await editor.innerText()).toBe(code)

  await run('console.log("so far")\nnull.x', "Error (line 2): Cannot read properties of null (reading 'x')")
  await editor.press('Escape')
  await close()
  await page.keyboard.press('Control+z')
  await expect.poll(() => row('Old').count()).toBe(2)
})

test('a window shows what a change hook made of its own edit', async () => {
  const { row, run, close } = await openConsole('@misc{a, title = {Old}}')
  await run(
    `quireworks.onChange(() => {
      const entry = quireworks.activeDocument.get('a')
      const title = entry.field('Title').replace('.', '')
      entry.setField('Title', title).setField('Year', title)
    })`,
    'Script ran',
  )
  await close()
  const editor = await program.nextPage(() => row('Old').dblclick())
  const title = editor.getByLabel('Title', { exact: true })
  await title.fill('1984.')
  await title.press('Tab')
  await expect
    .poll(() => row('a').locator('.tq-td').allTextContents())
    .toEqual(expect.arrayContaining(['1984', '1984']))
  await expect.poll(() => title.inputValue()).toBe('1984')
  await expect.poll(() => editor.getByLabel('Year', { exact: true }).inputValue()).toBe('1984')
})

test('a script waits while the user decides about the network', async () => {
  const server = createServer((_, response) => response.end('Hello.')).listen(0, '127.0.0.1')
  await new Promise(resolve => server.once('listening', resolve))
  const { port } = server.address() as AddressInfo
  const { run } = await openConsole('@misc{a}')
  const ran = run(`return quireworks.fetch('http://127.0.0.1:${port}').text`, '⇒ Hello.')
  const box = await lookInto(join(program.profile, 'box'))
  await box.contexts()[0]!.pages()[0]!.getByRole('button', { name: 'Allow' }).click()
  await ran
  server.close()
})
