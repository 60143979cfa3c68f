// What a screen reader is told of the windows, as the browser itself works it out.
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary } from './libraries.ts'
import { startProgram, type Program } from './program.ts'

let program: Program
beforeAll(async () => {
  program = await startProgram({ env: { LC_ALL: 'de_DE.UTF-8' } })
})
afterAll(() => program?.stop())

interface Heard {
  ignored: boolean
  role: string
  name: string
  focusable?: boolean
  focused?: boolean
  /** Of what sets a size. */
  valuetext?: string
}

async function heard(page: Page): Promise<Heard[]> {
  const session = await page.context().newCDPSession(page)
  const { nodes } = await session.send('Accessibility.getFullAXTree')
  await session.detach()
  return nodes.map(({ ignored, role, name, properties = [] }) => ({
    ...Object.fromEntries(properties.map(each => [each.name, each.value.value])),
    ignored,
    role: String(role?.value),
    name: String(name?.value ?? ''),
  }))
}

/** What the keyboard or the ear comes upon and has no name. */
const nameless = async (page: Page) =>
  (await heard(page)).filter(
    ({ ignored, role, name, focusable }) => !ignored && !name && (focusable || role === 'image' || role === 'dialog'),
  )

const TEXT = `@article{a, title = {On $$\\sum_{i=0}^{n} \\frac{a_i}{b_i}$$ things}, year = 2001, keywords = {x}}
@article{b, title = {Other}}`

test('the list is a table with named rows, a formula is called what was typed and stays in its line', async () => {
  const { page, row } = await openLibrary(program, TEXT)
  expect(await page.evaluate(() => [navigator.language, document.documentElement.lang])).toEqual(['de-DE', 'de'])
  await row('b').click()
  await page.keyboard.press('ArrowUp')
  const formula = page.getByRole('img', { name: '\\sum_{i=0}^{n} \\frac{a_i}{b_i}' }).first()
  await formula.waitFor()
  const [line, drawn] = await Promise.all([row('a').boundingBox(), row('a').locator('mjx-container svg').boundingBox()])
  expect(drawn!.y).toBeGreaterThanOrEqual(line!.y)
  expect(drawn!.y + drawn!.height).toBeLessThanOrEqual(line!.y + line!.height)

  expect((await heard(page)).find(({ focused, role }) => focused && role !== 'RootWebArea')).toMatchObject({
    role: 'grid',
    name: 'Library',
  })
  const grid = page.getByRole('grid')
  expect(await grid.getAttribute('aria-rowcount')).toBe('3')
  const active = page.locator(`[id="${await grid.getAttribute('aria-activedescendant')}"]`)
  expect(await active.getAttribute('aria-rowindex')).toBe('2')
  expect(await active.textContent()).toContain('article')
})

test('whatever takes the keyboard has a name, in every window', async () => {
  const { page, row } = await openLibrary(program, TEXT)
  expect(await nameless(page)).toEqual([])
  await row('a').click({ button: 'right' })
  expect(await page.getByRole('menuitemradio').count()).toBe(8)
  expect(await nameless(page)).toEqual([])
  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+o')
  await page.getByRole('dialog').waitFor()
  expect(await nameless(page)).toEqual([])
  await page.keyboard.press('Escape')
  const editor = await program.nextPage(() => row('a').dblclick())
  await editor.getByRole('textbox').first().waitFor()
  expect(await nameless(editor)).toEqual([])
})

test('the buttons above the groups show words where all of them fit', async () => {
  const { page } = await openLibrary(program, TEXT)
  const words = () => page.locator('.tq-sidebar .tq-panebar').innerText()
  expect(await words()).toBe('')
  expect(await page.getByRole('button', { name: 'Intelligent' }).getAttribute('title')).toBe('Neue intelligente Gruppe')
  await page.setViewportSize({ width: 1600, height: 720 })
  for (let steps = 0; steps < 15; steps++) await page.locator('.tq-splitter').first().press('ArrowRight')
  await expect.poll(words).toMatch(/^Gruppe\s+Intelligent\s+Ordner$/)
})
