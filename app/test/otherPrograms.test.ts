/*
 * Adds publications to an open library from outside, by requests to the program's local port and
 * by links given to a second process, and checks the rows of the window after each way.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary } from './libraries.ts'
import { launchProgram, startProgram, type Program } from './program.ts'

let program: Program
beforeAll(async () => {
  program = await startProgram()
})
afterAll(() => program?.stop())

test('links and requests of other programs change the library that its window shows', async () => {
  const { page } = await openLibrary(program, '@book{a, title = {Alpha}}')
  const titles = () => page.locator('.tq-tr').evaluateAll(rows => rows.map(row => row.textContent))
  const { port, token } = JSON.parse(readFileSync(join(program.profile, 'bridge.json'), 'utf8')) as Record<
    string,
    string
  >
  const address = `http://localhost:${port}/add?type=book&author=Knuth,+Donald&year=1984&title=T&token=${token}`
  const added = async () => ((await (await fetch(address)).json()) as { citeKey: string }).citeKey
  // The same request twice gives two entries, and the second key gets an `a` to stay unique.
  expect([await added(), await added()]).toEqual(['Knuth:1984', 'Knuth:1984a'])
  await expect.poll(titles).toHaveLength(3)

  for (const [button, title] of [
    ['Cancel', 'Unwanted'],
    ['Allow', 'From a link'],
  ] as const) {
    const args = [`x-tomarel://new?type=book&title=${encodeURIComponent(title)}`]
    // The second process shares the profile, hands its link over and ends with 0, while the
    // question appears in the first one's window.
    expect(await launchProgram({ args, profile: program.profile }).ended).toBe(0)
    await page.getByRole('alertdialog').getByRole('button', { name: button }).click()
  }
  // Three rows from before and the allowed one; the cancelled link adds nothing.
  await expect.poll(titles).toHaveLength(4)
  expect((await titles()).join()).toContain('From a link')
})
