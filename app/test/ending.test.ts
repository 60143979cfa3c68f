// The program is ended from outside: by a signal, a closed terminal, a display or browser that is gone.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { findBrowser } from '../src/desktop/browser.ts'
import { openLibrary } from './libraries.ts'
import { closes, launchProgram, removeProfile, startProgram, type Program } from './program.ts'

let profile: string
let program: Program | undefined

beforeEach(() => {
  profile = mkdtempSync(join(tmpdir(), 'quireworks-'))
})
// The process goes first and by SIGKILL, which no question about unsaved work can hold up; the
// profile is removed last, when nothing writes into it any more.
afterEach(async () => {
  program?.process.kill('SIGKILL')
  await program?.browser.close()
  await removeProfile(profile)
})

/**
 * Keeps the newest run in the shared variable, where changedLibrary and the teardown look for it.
 * A second start in one test therefore waits until the first run has ended.
 */
const start = async (env?: Record<string, string>) => (program = await startProgram({ profile, env }))
/**
 * Node sets exitCode after an ordinary exit and signalCode after a kill, and both are null until
 * then. An exit code of 0 counts as ended too, since ?? passes over null and undefined alone.
 */
const ended = ({ process }: Program) => expect.poll(() => process.exitCode ?? process.signalCode).not.toBe(null)
const kept = () => readdirSync(join(profile, 'unsaved'))
const press = (page: Page, name: string) =>
  page.getByRole('alertdialog').getByRole('button', { name, exact: true }).click()

/** A library whose first entry has just been deleted. */
async function changedLibrary(name: string) {
  const library = await openLibrary(program!, '@misc{gone}\n@misc{stays, title = {50\\% é}}', name)
  await library.row('gone').click()
  await library.page.keyboard.press('Delete')
  await library.page.getByText('•').waitFor()
  return library
}

/** As with a display: the program sees one, and its browser does without. */
const browserUnseen = (commands = `exec '${findBrowser()}' --headless=new "$@"`) => {
  const path = join(profile, 'browser.sh')
  writeFileSync(path, `#!/bin/sh\n${commands}\n`, { mode: 0o755 })
  return { DISPLAY: ':99', QUIREWORKS_BROWSER: path }
}

test('what was unsaved is there at the next start, until it is saved or given up', async () => {
  const first = await start()
  const libraries = [await changedLibrary('a.bib'), await changedLibrary('b.bib')]
  first.process.kill('SIGTERM')
  await ended(first)
  // The signal ended the program without writing the deletions into the libraries themselves.
  for (const { text } of libraries) expect(text()).toContain('gone')

  // Changed while no program runs, so the copy of b.bib that is brought back disagrees with its
  // file.
  writeFileSync(libraries[1]!.path, '@misc{another}')
  const next = await start()
  const titles = () => Promise.all(next.pages().map(page => page.title()))
  await expect.poll(async () => (await titles()).sort()).toEqual(['a.bib — Quireworks', 'b.bib — Quireworks'])
  // The two windows may come back in either order: ofA is 0 or 1, and 1 - ofA is the other one.
  const ofA = (await titles()).indexOf('a.bib — Quireworks')
  const [a, b] = [next.pages()[ofA]!, next.pages()[1 - ofA]!]
  for (const page of [a, b]) {
    await page.getByText('•').waitFor()
    await expect.poll(() => page.locator('.tq-td--mono').allTextContents()).toEqual(['stays'])
  }
  await b.getByText('“b.bib” was modified outside the app').waitFor()
  await press(b, 'OK')
  await b.keyboard.press('Control+s')
  await press(b, 'Overwrite')
  await expect.poll(libraries[1]!.text).toContain('title = {50\\% ')
  // Saving b removed its copy; that of a stays until its window is closed with Don’t Save.
  await expect.poll(kept).toEqual(['a.bib.json'])
  await a.close({ runBeforeUnload: true })
  await closes(a, press(a, 'Don’t Save'))
  await expect.poll(kept).toEqual([])
})

test('work outlasts a sudden end, and a damaged copy of it is told of once', async () => {
  const first = await start()
  const { row } = await changedLibrary('a.bib')
  await expect.poll(kept).toEqual(['a.bib.json'])
  const editor = await first.nextPage(() => row('stays').dblclick())
  await editor.getByLabel('Title', { exact: true }).click()
  await editor.keyboard.type('still being typed ')
  // The title has not been left yet, so the copy also takes in text that still rests in its box.
  await expect.poll(() => readFileSync(join(profile, 'unsaved/a.bib.json'), 'utf8')).toContain('still being typed')
  await editor.keyboard.type('on')
  expect(await editor.getByLabel('Title', { exact: true }).inputValue()).toContain('still being typed on')
  first.process.kill('SIGKILL')
  await ended(first)
  // JSON that breaks off in the middle of a string, as a write that was cut short would leave it.
  writeFileSync(join(profile, 'unsaved/b.bib.json'), '{"path": "/b.b')

  const next = await start()
  await next.page.getByText('•').waitFor()
  expect(await next.page.locator('.tq-td--mono').allTextContents()).toEqual(['stays'])
  await press(next.page, 'OK')
  // The damaged copy is renamed, while that of a.bib stays because its restored library is still
  // unsaved.
  expect(kept().sort()).toEqual(['a.bib.json', 'b.bib.json.damaged'])
})

test('where questions can be asked, the first signal asks and the next one ends', async () => {
  const run = await start(browserUnseen())
  await changedLibrary('a.bib')
  run.process.stdout!.destroy()
  run.process.stderr!.destroy()
  // npm passes on the Ctrl+C that the terminal sends to all.
  run.process.kill('SIGINT')
  // Two signals 20 ms apart have to count as one. Taken for a second request, the later one would
  // end the program before Cancel can be pressed.
  await sleep(20)
  run.process.kill('SIGINT')
  await press(run.page, 'Cancel')
  await sleep(600)
  // The program complains that it can't write its settings, to a console that is gone.
  mkdirSync(join(profile, 'settings.json'))
  for (const autosave of [false, false])
    await run.page.evaluate(patch => globalThis.tomarel.updateSettings({ patch }), { autosave })
  // A null exit code means that the program still runs, after Cancel and after the failed writes.
  expect([run.process.exitCode, kept()]).toEqual([null, ['a.bib.json']])
  run.process.kill('SIGHUP')
  await ended(run)
  expect(kept()).toEqual(['a.bib.json'])
})

test('a browser that cannot be started again ends the program, and nothing is lost', async () => {
  const run = await start(browserUnseen())
  await changedLibrary('a.bib')
  // The running browser is not touched by this; the new script is met when the program tries to
  // start one again.
  browserUnseen('echo "Missing X server" >&2; exit 1')
  const session = await run.browser.newBrowserCDPSession()
  // The browser dies before it can answer, so the rejected call is expected.
  await session.send('Browser.crash').catch(() => {})
  await expect.poll(() => run.process.exitCode).toBe(1)
  expect(run.output()).toContain('Missing X server')
  expect(readFileSync(join(profile, 'unsaved', 'a.bib.json'), 'utf8')).toContain('stays')
})

test('a browser too old for the windows ends the start, which says what they need', async () => {
  // The script speaks the DevTools protocol over pipes: it reads commands from descriptor 3,
  // writes to descriptor 4 and ends each message with a zero byte. It answers ids 1 to 5 alike,
  // whatever was asked, and cat then keeps it alive while commands can still come.
  const firstPage = '{"method":"Target.attachedToTarget","params":{"targetInfo":{"url":"data:"}}}'
  const env = browserUnseen(`
    printf '${firstPage}\\0' >&4
    for id in 1 2 3 4 5; do printf '{"id":%s,"result":{"product":"Chrome/139.0.1"}}\\0' $id; done >&4
    cat <&3 >&2`)
  const { ended, output } = launchProgram({ profile, env })
  expect([await ended, output()]).toEqual([
    1,
    expect.stringContaining('has version 139; the windows need 140 or later'),
  ])
})
