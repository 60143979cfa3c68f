import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { encodeTmrlFile } from '#core/bibtex/attachment.ts'
import { openLibrary } from './libraries.ts'
import { startProgram, type Program } from './program.ts'

let program: Program
beforeAll(async () => {
  program = await startProgram()
})
afterAll(() => program?.stop())

const keys = (page: Page) => page.locator('.tq-td--mono').allTextContents()
const selected = (page: Page) => page.locator('.tq-tr--selected .tq-td--mono').allTextContents()
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const textbox = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
const save = (page: Page) => page.keyboard.press('Control+s')

async function choose(page: Page, menu: string, item: string) {
  await page.getByRole('menuitem', { name: menu, exact: true }).click()
  await page.getByRole('menuitem', { name: item }).click()
}

async function openDialog(page: Page, menu: string, item: string) {
  await choose(page, menu, item)
  await page.getByRole('dialog').waitFor()
}

test('find and replace by keyboard: a look first, then all at once', async () => {
  const many = Array.from({ length: 42 }, (_, n) => `@misc{k${n}, note = {Science \\& Art}}`).join('\n')
  const { page, row, text } = await openLibrary(program, `${many}\n@misc{other, title = {Arts & Crafts}}`)
  const { keyboard } = page
  await page.locator('.tq-search__input').fill('science')
  await page.getByText('42 of 43 rows').waitFor()
  await keyboard.press('Control+Alt+f')
  await page.getByRole('dialog', { name: 'Find and replace' }).waitFor()
  await page.getByText('— in Library (search filter active — 42 shown)').waitFor()
  await keyboard.type('&')
  await keyboard.press('Enter')
  await page.getByText('42 occurrence(s) in 42 field(s).').waitFor()
  await keyboard.press('Tab')
  await keyboard.type('$$ $&')
  await page.getByText('k0 · Note: Science & Art → Science $$ $& Art').waitFor()
  expect(await page.locator('.tq-match').last().textContent()).toBe('… and 2 more')

  for (let tabs = 0; tabs < 5; tabs++) await keyboard.press('Tab')
  await keyboard.press('Enter')
  await page.getByText('Replaced 42 occurrence(s) in 42 field(s).').waitFor()
  await expect.poll(() => page.evaluate(() => document.activeElement!.textContent)).toBe('Replace All')
  await keyboard.press('Escape')
  await expect.poll(() => page.evaluate(() => document.activeElement!.className)).toContain('tq-search__input')
  await page.locator('.tq-search__input').fill('')
  await row('k7').click()
  await page.getByText('$& Art').first().waitFor()
  await save(page)
  await expect.poll(text).toContain('title = {Arts \\& Crafts}')
})

test('a double click on Replace All replaces once', async () => {
  const { page, text } = await openLibrary(program, '@misc{a, title = {A cat}}')
  await openDialog(page, 'Edit', 'Find & Replace')
  await textbox(page, 'Find').fill('cat')
  await textbox(page, 'Replace').fill('cats')
  await button(page, 'Replace All').click()
  await page.getByText('Replaced 1 occurrence(s) in 1 field(s).').waitFor()
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await expect.poll(() => button(page, 'Replace All').isEnabled()).toBe(true)
  await page.keyboard.press('Escape')
  await save(page)
  await expect.poll(text).toContain('{A cats}')
})

test('duplicates are merged one group at a time, and Undo brings them back', async () => {
  const { page, row, text } = await openLibrary(
    program,
    `@misc{a, keywords = {a, b}} @misc{A, keywords = {b; c}} @misc{x, title = {T}} @misc{y, title = {T}}`,
  )
  await openDialog(page, 'Publication', 'Find Duplicates…')
  await page.getByText('— 2 groups, 4 entries').waitFor()
  await button(page, 'Merge').first().dblclick()
  await page.getByText('— 1 groups, 2 entries').waitFor()
  await button(page, 'Merge').press('Enter')
  await page.getByText('No duplicates found.').waitFor()
  await page.keyboard.press('Escape')
  expect(await keys(page)).toEqual(['a', 'x'])
  await save(page)
  await expect.poll(text).toContain('keywords = {a, b, c}')
  await choose(page, 'Edit', 'Undo Merge Entries')
  await row('y').waitFor()
  await choose(page, 'Edit', 'Undo Merge Entries')
  await row('A').waitFor()
})

test('End and Home reach the ends of a long list', async () => {
  const twins = Array.from({ length: 500 }, (_, n) => `@misc{k${n}, note = {A}} @misc{K${n}, note = {B}}`).join('\n')
  const { page } = await openLibrary(program, twins)
  await openDialog(page, 'Publication', 'Find Duplicates…')
  const last = page.getByRole('dialog').getByText('K499', { exact: true })
  await page.getByText('Identical cite key').first().click()
  await page.keyboard.press('End')
  await last.waitFor()
  await page.keyboard.press('Home')
  await last.waitFor({ state: 'detached' })
  await expect.poll(() => page.locator('.tq-longlist').evaluate(list => list.parentElement!.scrollTop)).toBe(0)
})

test('an entry chosen in a dialog is shown, whatever hid it', async () => {
  const { page } = await openLibrary(program, '@misc{k, title = {One}} @misc{K, title = {Two}} @misc{z, title = {Z}}')
  await page.locator('.tq-search__input').fill('z')
  await page.getByText('1 of 3 rows').waitFor()
  await openDialog(page, 'Publication', 'Find Duplicates…')
  await page.getByRole('button', { name: 'K Two' }).click()
  await expect.poll(() => selected(page)).toEqual(['K'])
  expect(await page.getByRole('dialog').count()).toBe(0)
})

test('a dialog that can’t be drawn leaves the window, which can be loaded again', async () => {
  const { page, row } = await openLibrary(program, '@misc{a, title = {A}}')
  await page.evaluate(() => {
    // Stands for a fault in what this dialog draws.
    const replace = Reflect.get(String.prototype, 'replace') as (...given: unknown[]) => string
    String.prototype.replace = function (this: string, ...given: unknown[]) {
      if (given[0] === '🎉') throw new Error('A fault')
      return replace.apply(this, given)
    }
  })
  const message = page.getByText('This part of the window can’t be shown.')
  await openDialog(page, 'Publication', 'Find Duplicates…')
  await message.waitFor()
  await page.keyboard.press('Escape')
  await row('a').click()
  await openDialog(page, 'Publication', 'Find Duplicates…')
  await button(page, 'Load the Window Again').click()
  await message.waitFor({ state: 'detached' })
  await row('a').click()
})

test('a dialog whose file an update has taken away says so, and the window can be loaded again', async () => {
  const { page, row } = await openLibrary(program, '@misc{a, title = {A}}')
  await page.route('**/FindDuplicates*.js', route => route.abort())
  await openDialog(page, 'Publication', 'Find Duplicates…')
  await button(page, 'Load the Window Again').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await row('a').click()
})

test('lost files are located or taken out', async () => {
  const file = (path: string) => `tmrl-file-1 = {${encodeTmrlFile({ relativePath: path })}}`
  const { page, path } = await openLibrary(
    program,
    `@misc{a, ${file('lost/a.pdf')}} @misc{b, ${file('lost/b.pdf')}} @misc{c, ${file('lost/c.pdf')}}
    @misc{d, local-url = {lost/d.pdf}}`,
  )
  const moved = join(dirname(path), 'moved/a.pdf')
  mkdirSync(dirname(moved))
  writeFileSync(moved, '')
  await openDialog(page, 'Publication', 'Find Broken Links…')
  await page.getByText('— 4 missing files').waitFor()
  expect(await page.getByText('field link').count()).toBe(1)
  await button(page, 'Locate…').first().click()
  await page.getByRole('textbox', { name: 'Folder' }).fill(moved)
  await page.keyboard.press('Enter')
  await page.getByText('— 3 missing files').waitFor()
  await button(page, 'Remove').first().dblclick()
  await page.getByText('— 2 missing files').waitFor()
  expect(await page.locator('.tq-item b').allTextContents()).toEqual(['c.pdf', 'd.pdf'])
  await button(page, 'c').click()
  await expect.poll(() => selected(page)).toEqual(['c'])
})

test('macros are changed, added and removed at once', async () => {
  const { page, text } = await openLibrary(program, '@string{pub = {Press}} @string{j = {J } # pub} @misc{a, note = j}')
  await button(page, '@string…').click()
  await textbox(page, 'j').fill('{J. } # pub')
  await textbox(page, 'name').fill(' new ')
  await textbox(page, 'value').fill(' N')
  // Keys that end the composing of a word are not for the dialog.
  const input = await page.context().newCDPSession(page)
  for (const key of ['Enter', 'Escape']) {
    await input.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
    await page.keyboard.press(key)
  }
  expect(await textbox(page, 'name').inputValue()).toBe(' new ')
  await textbox(page, 'value').fill(' N')
  await page.keyboard.press('Enter')
  await textbox(page, 'new').fill('N')
  await page.keyboard.press('Escape')
  await expect.poll(() => page.evaluate(() => document.activeElement!.textContent)).toBe('@string…')
  await save(page)
  await expect.poll(text).toContain('@string{new = {N}}')
  expect(text()).toContain('@string{j = {J. } # pub}')

  await button(page, '@string…').click()
  await textbox(page, 'j').fill('{J. } # j')
  await page.keyboard.press('Tab')
  await page.getByRole('dialog').getByText('would create a cycle').waitFor()
  await button(page, 'Remove new').click()
  await textbox(page, 'new').waitFor({ state: 'detached' })
})

test('the manual is searched by the browser, and scrolls by keys after a link in it was followed', async () => {
  const manual = await program.nextPage(() => program.page.keyboard.press('F1'))
  const top = () => manual.getByRole('main').evaluate(({ scrollTop }) => scrollTop)
  await manual.getByRole('navigation').getByRole('link').nth(5).click()
  await expect.poll(top).toBeGreaterThan(5000)
  const chapter = await top()
  await manual.keyboard.press('PageDown')
  await expect.poll(top).toBeGreaterThan(chapter)
  const isLeftToBrowser = manual.evaluate(() => {
    const options = { key: 'f', ctrlKey: true, bubbles: true, cancelable: true }
    return document.body.dispatchEvent(new KeyboardEvent('keydown', options))
  })
  expect(await isLeftToBrowser).toBe(true)
  await manual.close()
})
