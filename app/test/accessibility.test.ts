// What a screen reader is told of the windows, as the browser itself works it out.
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { COLOR_FIELD } from '#core/model/colors.ts'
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
  description: string
  selected?: boolean
  /** Of what sets a size. */
  valuetext?: string
}

async function heard(page: Page): Promise<Heard[]> {
  const session = await page.context().newCDPSession(page)
  const { nodes } = await session.send('Accessibility.getFullAXTree')
  await session.detach()
  return nodes.map(({ ignored, role, name, description, properties = [] }) => ({
    ...Object.fromEntries(properties.map(each => [each.name, each.value.value])),
    ignored,
    role: String(role?.value),
    name: String(name?.value ?? ''),
    description: String(description?.value ?? ''),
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
  await page.keyboard.press('Control+Alt+j')
  await page.getByRole('textbox', { name: 'Script' }).waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'Schließen' }).click()
  const editor = await program.nextPage(() => row('a').dblclick())
  await editor.getByRole('textbox').first().waitFor()
  expect(await nameless(editor)).toEqual([])
})

test('whoever listens is told what a search found, the group and colour chosen, and that a cite key is taken', async () => {
  const { page, row } = await openLibrary(program, `${TEXT}\n@misc{B, ${COLOR_FIELD} = {4}}`)
  const told = () => page.getByRole('status').filter({ hasText: /./ }).allInnerTexts()
  const group = async () => (await heard(page)).find(({ role, selected }) => role === 'treeitem' && selected)?.name
  expect(await group()).toBe('Library')
  expect((await heard(page)).filter(({ role, description }) => role === 'row' && description)).toMatchObject([
    { name: expect.stringContaining('misc'), description: 'Green' },
  ])
  await page.locator('.tq-search__input').fill('other')
  await expect.poll(told).toEqual(['Library: 1 von 3 Zeilen'])
  await page.getByRole('treeitem', { name: 'Keywords' }).click()
  await expect.poll(group).toBe('Keywords')

  await page.locator('.tq-search__input').fill('')
  const editor = await program.nextPage(() => row('a').dblclick())
  const key = editor.getByRole('textbox', { name: 'Zitierschlüssel' })
  await key.fill('b')
  await editor.getByRole('status').getByRole('img', { name: 'Another entry already uses this cite key' }).waitFor()
  expect((await heard(editor)).find(({ focused, role }) => focused && role === 'textbox')).toMatchObject({
    description: 'Another entry already uses this cite key',
  })
})

test('with forced colours one sees what is selected, and the colours of labels', async () => {
  const { page, row } = await openLibrary(program, TEXT)
  await page.emulateMedia({ forcedColors: 'active' })
  const look = async (place: Locator) => {
    await page.mouse.move(0, 0)
    return (await place.screenshot()).toString('base64')
  }
  const changes = async (place: Locator, act = () => place.click()) => {
    const before = await look(place)
    await act()
    await expect.poll(() => look(place)).not.toBe(before)
  }
  await changes(row('b'))
  await changes(page.getByRole('treeitem').last())
  await row('a').click()
  await page.getByRole('img', { name: 'sum' }).first().waitFor()
  await changes(row('a'), async () => {
    const color = (name: string) => page.getByRole('menuitemradio', { name })
    await row('a').click({ button: 'right' })
    expect(await look(color('Red'))).not.toBe(await look(color('Green')))
    await color('Red').click()
  })
  await page.keyboard.press('Control+,')
  await changes(page.getByRole('dialog').getByRole('navigation').getByRole('button').last())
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
