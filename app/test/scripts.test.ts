/*
 * Drives a running program through its windows to check the script console: what a script prints,
 * returns or throws is shown, its edits reach the library window, and a script that runs away is
 * stopped. One program is started up front and shared, while each test opens a library of its own
 * through `openConsole`. The last test starts a second program, because it kills it. Script
 * processes are found with `ps` and told apart by their parent's id.
 */
import { execFileSync } from 'node:child_process'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary } from './libraries.ts'
import { removeProfile, startProgram, type Program } from './program.ts'

let program: Program
beforeAll(async () => {
  program = await startProgram()
})
// `program` is still unset if the start failed, and then there is nothing to stop.
afterAll(() => program?.stop())

/** A library, and its script console. */
async function openConsole(text: string, inside = program) {
  const library = await openLibrary(inside, text)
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
      // `fill` replaces the whole text, so nothing of an earlier script runs again.
      await editor.fill(code)
      await editor.press('Control+Enter')
      await said.getByText(text).waitFor()
    },
    close: () => page.getByRole('button', { name: 'Close', exact: true }).click(),
  }
}

test('the console runs a script once, the window shows its changes, and one Undo takes them back', async () => {
  const { page, editor, said, row, run, close } = await openConsole('@misc{a, title = {Old}}\n@misc{b, title = {Old}}')
  // Nothing was typed yet: this runs the script that the console opens with. The output checked
  // below is one logged line, then the returned list of cite keys.
  await editor.press('Control+Enter')
  await said.getByText('2 entries').waitFor()
  expect(await said.innerText()).toBe('2 entries\n⇒ [\n  "a",\n  "b"\n]')

  const code = `for (const e of quireworks.activeDocument.entries()) e.setField('Title', e.field('Title') + 'er')`
  await editor.fill(code)
  // Both shortcuts are sent without waiting for the first run. One run makes "Older" of "Old"; a
  // second would make "Olderer".
  await Promise.all([editor.press('Control+Enter'), editor.press('Control+Enter')])
  await said.getByText('Script ran (no output).').waitFor()
  await expect.poll(() => row('Older').count()).toBe(2)
  // The shortcut must not leave a line break in the script.
  expect(await editor.innerText()).toBe(code)

  // The code fails on its second line, and that number must be reported as the user counts lines.
  // This script changes no entry, so the single Undo below still has to reach back to the first
  // script's edits.
  await run('console.log("so far")\nnull.x', "Error (line 2): Cannot read properties of null (reading 'x')")
  await close()
  await page.keyboard.press('Control+z')
  await expect.poll(() => row('Old').count()).toBe(2)
})

test('Escape ends a search in the script, then leaves the script, then closes the console', async () => {
  const { page, editor } = await openConsole('@misc{a}')
  const search = page.locator('.cm-search')
  await editor.press('Control+f')
  await search.waitFor()
  await page.keyboard.press('Escape')
  await search.waitFor({ state: 'detached' })
  // The keyboard types into whatever has the focus, so this shows that closing the search gave it
  // back to the script.
  await page.keyboard.type('typed')
  expect(await editor.innerText()).toContain('typed')
  await page.keyboard.press('Escape')
  expect(await page.evaluate(() => document.activeElement!.textContent)).toBe('Run')
  await page.keyboard.press('Escape')
  await editor.waitFor({ state: 'detached' })
})

test('a window shows what a change hook made of its own edit', async () => {
  const { row, run, close } = await openConsole('@misc{a, title = {Old}}')
  // The hook has to stay in force after its script has ended and the console is closed. For the
  // title "1984." typed below, it removes the dot and writes "1984" to both Title and Year.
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
  // The editor's own field held "1984." as typed, and must take over what the hook made of it.
  await expect.poll(() => title.inputValue()).toBe('1984')
  await expect.poll(() => editor.getByLabel('Year', { exact: true }).inputValue()).toBe('1984')
})

test('a script waits while the user decides about the network', async () => {
  // Port 0 lets the system pick a free port, which is read back below once the server listens.
  const server = createServer((_, response) => response.end('Hello.')).listen(0, '127.0.0.1')
  await new Promise(resolve => server.once('listening', resolve))
  const { port } = server.address() as AddressInfo
  const { page, run } = await openConsole('@misc{a}')
  // Not awaited yet: the script can't finish before the dialog is answered, so waiting here would
  // never get to the click.
  const ran = run(`return quireworks.fetch('http://127.0.0.1:${port}').text`, '⇒ Hello.')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Allow' }).click()
  await ran
  server.close()
})

/** The processes in which scripts run. */
const scriptProcesses = () =>
  execFileSync('ps', ['-A', '-o', 'pid=,ppid=,args='], { encoding: 'utf8' })
    .split('\n')
    .flatMap(line => {
      // A line such as ` 812  640 node sandboxProcess` gives the id "812" and the parent 640.
      // Lines that don't match leave `id` undefined and drop out.
      const [, id, parent] = /^\s*(\d+)\s+(\d+)\s.*sandboxProcess/.exec(line) ?? []
      return id ? { id, parent: Number(parent) } : []
    })

const scriptsOf = ({ process }: Program) =>
  scriptProcesses().flatMap(({ id, parent }) => (parent === process.pid ? id : []))

test('a runaway script ends alone, and all windows can be used meanwhile', async () => {
  const other = await openLibrary(program, '@misc{gone}\n@misc{stays}')
  const { page, editor, said, row } = await openConsole('@misc{a, title = {Old}}')
  const before = scriptsOf(program)
  // The code itself is done at once. Setting that one element gives the array a length of
  // 3540201239, and it is the returned result that keeps the process busy.
  await editor.fill('const seen = []; seen[3540201238] = 1; return seen')
  await editor.press('Control+Enter')
  await other.row('gone').click()
  await other.page.keyboard.press('Delete')
  await expect.poll(() => other.row('gone').count()).toBe(0)
  // The script must still be running here, or the deletion in the other window would prove
  // nothing.
  expect(await said.getByText('stopped').count()).toBe(0)
  await said.getByText('The script was stopped after 10 s.').waitFor()
  // Comparing ids shows both that the runaway's process is gone and that those from before were
  // neither ended nor replaced.
  expect(scriptsOf(program)).toEqual(before)

  await editor.fill('return Array.from({ length: 1e9 })')
  await editor.press('Control+Enter')
  // Which limit is met first, memory or time, may differ between machines, so either message will
  // do.
  await said.getByText(/too much memory|after 10 s/).waitFor()
  await page.keyboard.press('Escape')
  await row('Old').waitFor()
})

test('no script outlasts a program that is killed', async () => {
  const killed = await startProgram()
  const { editor } = await openConsole('@misc{a}', killed)
  await editor.fill('for (;;);')
  await editor.press('Control+Enter')
  await expect.poll(() => scriptsOf(killed).length).toBe(1)
  // The id is kept, because a process whose parent dies gets another parent and `scriptsOf` would
  // no longer find it.
  const [script] = scriptsOf(killed)
  // SIGKILL can't be caught, so the program has no chance to end its scripts itself.
  killed.process.kill('SIGKILL')
  await expect.poll(() => scriptProcesses().some(({ id }) => id === script)).toBe(false)
  await killed.browser.close()
  await removeProfile(killed.profile)
})
