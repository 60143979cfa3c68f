import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import type { IncomingHttpHeaders } from 'node:http'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary } from './libraries.ts'
import { standInForNetwork, type Network } from './network.ts'
import { startProgram, type Program } from './program.ts'

/** What the model says next: its content, or the status with which the service refuses. */
type Said = object[] | number

const asked: { key: unknown; messages: unknown[] }[] = []
const saying: (Said | Promise<Said>)[] = []
async function answer(_: URL, body: string, headers: IncomingHttpHeaders) {
  const { messages } = JSON.parse(body) as { messages: unknown[] }
  asked.push({ key: headers['x-api-key'], messages })
  const said = await saying.shift()!
  return typeof said === 'number' ? said : JSON.stringify({ content: said })
}

const says = (text: string) => ({ type: 'text', text })
let calls = 0
const uses = (name: string, input: object) => ({ type: 'tool_use', id: `call${++calls}`, name, input })

let network: Network
let program: Program
let profile: string
let tools: string
/** Starts the program with a keyring and the model that the test plays. */
async function start() {
  program = await startProgram({
    profile,
    env: { PATH: [tools, process.env.PATH].join(delimiter), ...network.env },
  })
}

beforeAll(async () => {
  profile = mkdtempSync(join(tmpdir(), 'quireworks-'))
  tools = mkdtempSync(join(tmpdir(), 'keyring-'))
  const keyring = join(tools, 'key')
  const script = `#!/bin/sh\nif [ "$1" = store ]; then cat > '${keyring}'; else cat '${keyring}'; fi\n`
  writeFileSync(join(tools, 'secret-tool'), script, { mode: 0o755 })
  network = await standInForNetwork(answer)
  await start()
})
afterAll(async () => {
  await program?.stop()
  network?.stop()
  for (const folder of [profile, tools]) rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

const keyField = (page: Page) => page.locator('.tq-assistant input')
const log = (page: Page) => page.getByRole('log')
async function saveKey(page: Page, key: string) {
  await page.locator('.tq-assistant input:focus').waitFor() // the keyboard goes there by itself
  await page.keyboard.type(key)
  await page.keyboard.press('Enter')
  await keyField(page).waitFor({ state: 'detached' })
}
async function send(page: Page, message: string, ...said: (Said | Promise<Said>)[]) {
  saying.push(...said)
  const composer = page.getByPlaceholder('Message the assistant…')
  await composer.fill(message)
  await composer.press('Enter')
}

test('a refused key can be replaced; the new one outlives the program and stands nowhere in the clear', async () => {
  const [wrong, right] = ['sk-ant-wrong-Ogre7', 'sk-ant-right-Ogre8']
  const { page } = await openLibrary(program, '@misc{a, title = {Alpha}}')
  await page.keyboard.press('Control+j')
  await saveKey(page, wrong)
  await send(page, 'Hello', 401)
  await page.getByText('HTTP 401:').waitFor()
  await saveKey(page, right)
  await send(page, 'Hello again', [says('Good day.')])
  await log(page).getByText('Good day.').waitFor()
  await program.stop()

  const files = readdirSync(profile, { recursive: true, encoding: 'utf8' }).map(name => join(profile, name))
  const texts = files
    .filter(path => statSync(path, { throwIfNoEntry: false })?.isFile())
    .map(path => readFileSync(path))
  expect(texts.length).toBeGreaterThan(10)
  for (const text of [...texts, Buffer.from(program.output())])
    for (const encoding of ['utf8', 'utf16le'] as const) expect(text.includes('Ogre', 0, encoding)).toBe(false)

  await start()
  const { page: later } = await openLibrary(program, '@misc{a, title = {Alpha}}')
  await send(later, 'Still there?', [says('Yes.')])
  await log(later).getByText('Yes.').waitFor()
  expect(asked.map(({ key }) => key)).toEqual([wrong, right, right])
  expect(new Set(network.asked)).toEqual(new Set(['https://api.anthropic.com/v1/messages']))
})

test('approved changes show with the reply, over the window of the library that was asked about', async () => {
  const { page, row } = await openLibrary(program, '@misc{a, title = {A}}\n@misc{b, title = {B}}', 'thesis.bib')
  const thinking = Promise.withResolvers<Said>()
  await send(page, 'Find entries without a year and set them to 1999', thinking.promise, [says('One is set.')])
  const { page: other } = await openLibrary(program, '@misc{a, title = {Other}}', 'other.bib')
  await other.locator('.tq-tr').click()
  const set = (citeKey: string) => uses('set_field', { citeKey, field: 'Year', value: '1999' })
  thinking.resolve([set('a'), set('b')])

  const box = page.getByRole('alertdialog')
  await box.getByText('thesis.bib').waitFor()
  await box.getByRole('button', { name: 'Deny' }).click()
  await box.getByText('"citeKey": "b"').waitFor()
  await box.getByRole('button', { name: 'Approve' }).click()
  await log(page).getByText('One is set.').waitFor()
  expect(await log(page).locator('code').innerText()).toBe('✗ set_field (declined)  ✓ set_field')
  await expect.poll(() => row('1999').allInnerTexts()).toEqual([expect.stringContaining('B')])
  await page.getByTitle('Unsaved changes', { exact: false }).waitFor()
  await page.locator('.tq-tr').first().click()
  await page.keyboard.press('Control+z')
  await expect.poll(() => row('1999').count()).toBe(0)
})

test('a message sent from a panel that was hidden and shown waits for the turn before', async () => {
  const { page } = await openLibrary(program, '@misc{a, title = {A}}')
  const thinking = Promise.withResolvers<Said>()
  const before = asked.length
  await send(page, 'First', thinking.promise)
  await page.getByRole('button', { name: 'Close', exact: true }).click()
  await page.getByRole('button', { name: 'Claude', exact: true }).click()
  await send(page, 'Second', [says('Both are answered.')])
  await log(page).getByText('Thinking…').waitFor()
  thinking.resolve([says('The first is answered.')])
  await log(page).getByText('Both are answered.').waitFor()
  expect(asked.slice(before).map(({ messages }) => messages.length)).toEqual([1, 3])
})
