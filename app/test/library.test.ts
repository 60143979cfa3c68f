/*
 * Drives the running program through its library window with keys, mouse and menus, and checks the
 * rows, the selection, the focus and the file on the disk. One program serves the whole run: the
 * first test works in its first window, the later ones open libraries of their own, and settings
 * changed by a test are not put back. The small helpers read the window as it is at the moment of
 * the call, which is why checks after a command are mostly polled. Keys often follow each other
 * without a wait, because what they act on in quick succession is part of what is tested.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary } from './libraries.ts'
import { startProgram, type Program } from './program.ts'

let program: Program
beforeAll(async () => {
  program = await startProgram()
})
afterAll(() => program?.stop())

/**
 * Titles run against the keys, and years alternate: k1 is Title 5 of 2010, k2 is Title 4 of 2000,
 * and so on to k5, Title 1 of 2010. A search for 2010 therefore finds k1, k3 and k5, and a sort by
 * title reverses the keys.
 */
const FIVE = [1, 2, 3, 4, 5].map(n => `@book{k${n}, title = {Title ${6 - n}}, year = {20${n % 2}0}}`).join('\n')

/**
 * The cite keys in the order of the rows. This doesn't wait for rows to appear, so a caller that
 * has just changed the list has to poll.
 */
const keys = (page: Page) => page.locator('.tq-td--mono').allTextContents()
const selected = (page: Page) => page.locator('.tq-tr--selected .tq-td--mono').allTextContents()
const group = (page: Page, name: string) => page.getByRole('treeitem', { name, exact: true })
/**
 * Level, name and number of entries run together: '1 Library5' is the item Library on level 1 with
 * five entries.
 */
const groups = (page: Page) =>
  page.getByRole('treeitem').evaluateAll(rows => rows.map(row => `${row.ariaLevel} ${row.textContent}`))

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

/** Makes a group or folder with its button and names it; `end` leaves the name's box. */
async function create(page: Page, kind: 'Group' | 'Folder', name: string, end = () => page.keyboard.press('Enter')) {
  await press(page, kind)
  await page.locator('.tq-group__rename').fill(name)
  await end()
  // `end` may do more than leave the box, such as start the next group, so the name in the tree is
  // the sign that this one is finished.
  await group(page, name).waitFor()
}

test('opened by keyboard alone: search, walk the table, label an entry, make a group, save', async () => {
  const { page, profile } = program
  const path = join(profile, 'keyboard.bib')
  writeFileSync(path, FIVE)
  const { keyboard } = page
  // Gives tag and class names, so that a check can tell the table's body, the search box and a
  // group in the tree from one another.
  const focus = () =>
    page.evaluate(() => {
      const { tagName, className } = document.activeElement!
      return `${tagName} ${className}`
    })

  await keyboard.press('Control+o')
  await page.getByRole('textbox', { name: 'Folder' }).fill(path)
  await keyboard.press('Enter')
  await page.getByText('Title 5').waitFor()
  await expect.poll(focus).toBe('DIV tq-table__body')

  await keyboard.press('Control+f')
  await expect.poll(focus).toContain('tq-search__input')
  await keyboard.type('2010')
  await expect.poll(() => keys(page)).toEqual(['k1', 'k3', 'k5'])
  // The first Down leaves the search box for its first hit, k1; the second goes on to k3.
  await keyboard.press('ArrowDown')
  await keyboard.press('ArrowDown')
  expect(await selected(page)).toEqual(['k3'])

  await keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Edit Annotation…' }).waitFor()
  await keyboard.press('ArrowDown')
  await keyboard.press('ArrowDown')
  await keyboard.press('Enter')
  // The label shows as a colour in the row's style here, and after saving as Tmrl-Color = {1} in
  // the file.
  await expect.poll(() => page.locator('.tq-tr--selected').getAttribute('style')).toContain('255, 59, 48')
  expect(await focus()).toBe('DIV tq-table__body')

  // The space after 'tq-group' keeps longer names such as tq-group__rename from matching. The
  // limit of five ends the loop if the focus doesn't come to the tree.
  for (let tabs = 0; !(await focus()).includes('tq-group ') && tabs < 5; tabs++) await keyboard.press('Shift+Tab')
  // Three more steps back lead from the tree to the button that makes a group. A control added
  // between them would change this number.
  for (let tabs = 0; tabs < 3; tabs++) await keyboard.press('Shift+Tab')
  await keyboard.press('Enter')
  await page.locator('.tq-group__rename').waitFor()
  await keyboard.type('Mine')
  await keyboard.press('Enter')
  await expect.poll(focus).toContain('tq-group ')

  await keyboard.press('Control+s')
  await expect.poll(() => readFileSync(path, 'utf8')).toContain('Mine')
  // [^@]* can't run past the start of another entry, so the colour has to stand in k3 itself.
  expect(readFileSync(path, 'utf8')).toMatch(/@book\{k3,[^@]*Tmrl-Color = \{1\}/i)

  await keyboard.press('Delete')
  await group(page, 'Mine').waitFor({ state: 'detached' })
  await expect.poll(focus).toContain('tq-group ')
})

test('a search shows its best hits, however far the list was scrolled', async () => {
  // Odd numbers below 300 make 150 titles with 'Odd', which is the count awaited below.
  const many = Array.from({ length: 300 }, (_, n) => `@misc{m${n}, title = {${n % 2 ? 'Odd' : 'Even'}}}`).join('\n')
  const { page } = await openLibrary(program, many)
  const body = page.locator('.tq-table__body')
  await body.evaluate(list => list.scrollTo(0, list.scrollHeight))
  await page.locator('.tq-search__input').fill('odd')
  await page.getByText('150 of 300 rows').waitFor()
  await expect.poll(() => body.evaluate(list => list.scrollTop)).toBe(0)
})

test('Down leads from the search to the entry that commands are for, else to the first hit', async () => {
  const { page, row } = await openLibrary(program, FIVE)
  const search = page.locator('.tq-search__input')
  // An entry that was clicked keeps its place as long as it is a hit, as k3 is for 2010. k2 is of
  // 2000 and no hit for 2010, so Down takes the first hit, k1; for 2000, k3 gives way to k2.
  for (const [clicked, query, chosen] of [
    ['k2', '2010', 'k1'],
    ['k3', '2010', 'k3'],
    ['k3', '2000', 'k2'],
  ] as const) {
    // Without this the last round's search could still hide the row that is to be clicked.
    await search.fill('')
    await row(clicked).click()
    await search.fill(query)
    await row(clicked === chosen ? 'k5' : chosen).waitFor()
    await page.keyboard.press('ArrowDown')
    expect(await selected(page)).toEqual([chosen])
  }
  // The last round has left k2 chosen, and Enter must open that entry.
  const editor = await program.nextPage(() => page.keyboard.press('Enter'))
  await expect.poll(() => editor.title()).toContain('k2')
})

test('a title that no one could read leaves the window in use', async () => {
  // A hundred thousand formulas in one title, 400,000 characters in all.
  const { page, row } = await openLibrary(program, `@misc{a, title = {${'$x$ '.repeat(1e5)}}} @misc{b, title = {B}}`)
  // The first drawn formula shows that work on the long title has begun; from then on a click on
  // the other row must still be served.
  await page.locator('.tq-td .tq-math svg').first().waitFor()
  await row('b').click()
  await expect.poll(() => selected(page)).toEqual(['b'])
})

test('clicks and keys select, and the selection is dragged as a cite command', async () => {
  // In a replacement text, `$&` stands for the matched part. This key shows that cite keys are put
  // into the template as they are.
  const keysOf = ['a$&b', 'b', 'c', 'd', 'e']
  const { page, row } = await openLibrary(program, keysOf.map(key => `@misc{${key}, title = {T}}`).join('\n'))
  await row('b').click()
  await row('e').click({ modifiers: ['Control'] })
  // The range now runs from b, the row of the plain click, to d, one above the row of the Control
  // click. So c and d come in and e drops out.
  await page.keyboard.press('Shift+ArrowUp')
  expect(await selected(page)).toEqual(['b', 'c', 'd'])
  // Of the selected rows, the one without the multi class is the one that the keys go on from.
  expect(await page.locator('.tq-tr--selected:not(.tq-tr--multi) .tq-td--mono').textContent()).toBe('d')

  await row('a$&b').click()
  await row('c').click({ modifiers: ['Control'] })
  // Covers each case of the template: %K becomes the keys joined by commas, %% a single percent
  // sign, and the unknown %x stays. %%K must become %K and not the keys, so the text has to be
  // read from left to right in one pass.
  await page.evaluate(patch => tomarel.updateSettings({ patch }), { citeCommandTemplate: '\\cite{%K} 100%% %x %%K' })
  await page.evaluate(() => dispatchEvent(new Event('focus'))) // the window reads the settings anew
  const drag = () =>
    row('c').evaluate(line => {
      // A drag made by hand with its own DataTransfer. Listeners run within dispatchEvent, so what
      // they have put in can be read right after it.
      const dataTransfer = new DataTransfer()
      line.dispatchEvent(new DragEvent('dragstart', { bubbles: true, dataTransfer }))
      return dataTransfer.types.map(type => [type, dataTransfer.getData(type)])
    })
  // Each poll drags anew, until the window has taken up the changed template.
  await expect.poll(drag).toEqual([
    ['text/plain', '\\cite{a$&b,c} 100% %x %K'],
    ['application/x-tomarel-citekeys', 'a$&b,c'],
  ])
})

test('a label chosen on a fresh copy is the copy’s', async () => {
  const { page, row } = await openLibrary(program, FIVE)
  await row('k1').click()
  await press(page, 'Duplicate')
  await row('k1-copy').click({ button: 'right' })
  await page.getByRole('menuitemradio', { name: 'Green' }).click()
  await expect.poll(() => row('k1-copy').getAttribute('style')).toContain('52, 199, 89')
  // k1 was selected until the copy was made, so a label applied to a stale selection would land
  // here. The exact match of `row` keeps 'k1' from finding 'k1-copy' too.
  expect(await row('k1').getAttribute('style')).not.toContain('52, 199, 89')
})

test('each key acts on what the keys before it have left', async () => {
  const { page, row } = await openLibrary(program, FIVE)
  await row('k2').click()
  // Starting at k2, the copy is made and deleted, Down reaches k3 and Delete removes it. Up goes
  // to k2, which is deleted and brought back by the undo, and the last Down selects it again. A
  // key that acted on an older state would leave other rows.
  const steps = ['Control+Shift+D', 'Delete', 'ArrowDown', 'Delete', 'ArrowUp', 'Delete', 'Control+z', 'ArrowDown']
  for (const key of steps) await page.keyboard.press(key)
  // Either alone is so on the way there too.
  await expect.poll(async () => [await keys(page), await selected(page)]).toEqual([['k1', 'k2', 'k4', 'k5'], ['k2']])
})

test('after a deletion the keys go on from its place, until another list is shown', async () => {
  const { page, row } = await openLibrary(program, FIVE)
  // Presses the keys without waiting in between, then waits for the list and the selection
  // together. With no keys it just checks what is there.
  const leaves = async (pressed: string[], rows: string[], chosen: string[]) => {
    for (const key of pressed) await page.keyboard.press(key)
    await expect.poll(async () => [await keys(page), await selected(page)]).toEqual([rows, chosen])
  }
  await row('k2').click()
  await row('k3').click({ modifiers: ['Shift'] })
  // The first Delete takes both selected rows and leaves nothing selected, so the second has
  // nothing to delete.
  await leaves(['Delete', 'Delete'], ['k1', 'k4', 'k5'], [])
  // Down selects k4, the row that moved up into the gap; after its deletion Up selects k1, the row
  // before the gap.
  await leaves(['ArrowDown'], ['k1', 'k4', 'k5'], ['k4'])
  await leaves(['Delete', 'ArrowUp'], ['k1', 'k5'], ['k1'])
  // Two steps back for two deletions: first k4 returns, then k2 and k3 together. The selection
  // stays on k1.
  await leaves(['Control+z', 'Control+z'], ['k1', 'k2', 'k3', 'k4', 'k5'], ['k1'])
  await row('k4').click()
  await leaves(['Delete'], ['k1', 'k2', 'k3', 'k5'], [])
  await page.locator('.tq-search__input').fill('2010')
  await leaves([], ['k1', 'k3', 'k5'], [])
  await page.locator('.tq-table__body').focus()
  // The gap left by k4 belonged to the full list. In the list of hits Down starts at the top with
  // k1, not at k5, which would follow the gap.
  await leaves(['ArrowDown'], ['k1', 'k3', 'k5'], ['k1'])
})

test('the Delete button is off while its entry is out of sight', async () => {
  const { page, row } = await openLibrary(program, FIVE)
  const button = page.getByRole('toolbar').getByRole('button', { name: 'Delete' })
  // k2 is of 2000, so the search for 2010 hides it without ending its selection: once the search
  // is emptied, the button is on again with no new click.
  await row('k2').click()
  await page.locator('.tq-search__input').fill('2010')
  await expect.poll(() => button.isDisabled()).toBe(true)
  await page.locator('.tq-search__input').fill('')
  await expect.poll(() => button.isDisabled()).toBe(false)
})

test('in a narrow window a splitter changes the pane that it was dragged for', async () => {
  const { page } = await openLibrary(program, FIVE)
  await page.setViewportSize({ width: 1000, height: 600 })
  const width = (pane: string) => page.locator(pane).evaluate(element => (element as HTMLElement).offsetWidth)
  const before = await width('.tq-sidebar')
  const { x, y } = (await page.locator('.tq-splitter').first().boundingBox())!
  await page.mouse.move(x + 2, y + 99)
  await page.mouse.down()
  // From x + 2 to x + 62 in steps of one pixel, so that errors in the single moves would add up
  // and miss the exact 60 expected below.
  await page.mouse.move(x + 62, y + 99, { steps: 60 })
  await page.mouse.up()
  expect(await width('.tq-sidebar')).toBe(before + 60)
  const { layout } = await page.evaluate(() => tomarel.getSettings({}))
  // The stored widths count as well as the shown one: the left pane has grown by 60, and the right
  // one must still be stored with 340.
  expect(layout).toMatchObject({ leftPaneWidth: before + 60, rightPaneWidth: 340 })
})

test('a double click on Duplicate makes one copy', async () => {
  const { page } = await openLibrary(program, FIVE)
  await page.locator('.tq-tr').first().click()
  await page.getByRole('toolbar').getByRole('button', { name: 'Duplicate' }).dblclick()
  await expect.poll(() => keys(page)).toContain('k1-copy')
  // The poll ends with the first copy. The pause gives a second one time to appear before the rows
  // are counted, five and one copy.
  await sleep(300)
  expect(await keys(page)).toHaveLength(6)
})

test('a double click on Delete deletes one entry', async () => {
  const { page, row } = await openLibrary(program, FIVE)
  await row('k3').click()
  await page.getByRole('toolbar').getByRole('button', { name: 'Delete' }).dblclick()
  // If the second click had deleted k4 as well, the list would be one row shorter. Down finds k4
  // in the place of k3.
  await page.keyboard.press('ArrowDown')
  await expect.poll(async () => [await keys(page), await selected(page)]).toEqual([['k1', 'k2', 'k4', 'k5'], ['k4']])
})

test('in the table, Edit > Select All and Delete mean its entries', async () => {
  const { page, row } = await openLibrary(program, FIVE)
  const choose = async (name: string) => {
    await page.getByRole('menuitem', { name: 'Edit', exact: true }).click()
    await page.getByRole('menuitem', { name, exact: true }).click()
  }
  await row('k2').click()
  await choose('Delete')
  await expect.poll(() => keys(page)).toEqual(['k1', 'k3', 'k4', 'k5'])
  // With the focus in the tree of groups, Select All still has to select the rows of the table.
  await group(page, 'Library').focus()
  // The match is exact, and the item's name includes its shortcut.
  await choose('Select All Ctrl+A')
  await expect.poll(() => selected(page)).toEqual(['k1', 'k3', 'k4', 'k5'])
})

test('a citation is copied as text, and one that can’t be made says so', async () => {
  const { page, row } = await openLibrary(
    program,
    '@misc{full, title = {The $k$-core of CO$_2$}, year = 2020}\n@misc{empty, note = {x}}',
  )
  const copyCitation = async () => {
    await page.getByRole('menuitem', { name: 'Edit', exact: true }).click()
    await page.getByRole('menuitem', { name: 'Copy Citation', exact: true }).click()
  }
  await row('full').click()
  await copyCitation()
  // The copied text has the formulas resolved: $k$ becomes k and CO$_2$ becomes CO₂.
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()), { timeout: 10_000 })
    .toBe('The k-core of CO₂. (2020).')
  const failure = page.getByText('There is nothing to cite yet')
  await row('empty').click()
  await copyCitation()
  await failure.waitFor()
  await page.keyboard.press('Control+f')
  // The message must be gone before the command is given again by its shortcut; otherwise the last
  // wait would be met by the old message.
  await failure.waitFor({ state: 'detached' })
  await page.keyboard.press('Control+Alt+r')
  await failure.waitFor()
})

test('headers sort, by mouse and by keyboard', async () => {
  const { page } = await openLibrary(program, FIVE)
  const header = (name: string) => page.getByRole('columnheader', { name }).locator('.tq-th__label')
  await header('Year').click()
  await header('Title').click({ modifiers: ['Shift'] })
  // Year comes first, title second: k4 (Title 2) and k2 (Title 4) of 2000, then k5, k3 and k1 of
  // 2010 with Titles 1, 3 and 5.
  await expect.poll(() => keys(page)).toEqual(['k4', 'k2', 'k5', 'k3', 'k1'])
  await header('Cite Key').focus()
  // Enter without Shift replaces both earlier sorts with one by cite key, and the second Enter
  // turns it round.
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await expect.poll(() => keys(page)).toEqual(['k5', 'k4', 'k3', 'k2', 'k1'])
})

test('a header that was clicked or dragged leaves the keys to the rows', async () => {
  const { page, row } = await openLibrary(program, FIVE)
  const header = (name: string) => page.getByRole('columnheader', { name }).locator('.tq-th__label')
  await row('k4').click()
  await header('Title').click()
  await page.keyboard.press('ArrowDown')
  // Sorted by title the rows run from k5 to k1, so the one below k4 is k3.
  await expect.poll(() => selected(page)).toEqual(['k3'])
  await header('Title').dragTo(header('Year'))
  await page.keyboard.press('Delete')
  // The order is still that by title, so dragging the header has not sorted again, and Delete has
  // reached the selected k3.
  await expect.poll(() => keys(page)).toEqual(['k5', 'k4', 'k2', 'k1'])
})

test('a new group goes into the selected folder, the next one to the top', async () => {
  const { page } = await openLibrary(program, FIVE)
  await create(page, 'Folder', 'Thesis')
  // Here the box of X is left by pressing the Group button, which starts the next group at once.
  // Escape then ends the naming of that one, and it keeps the name New Group.
  await create(page, 'Group', 'X', () => press(page, 'Group'))
  await page.locator('.tq-group__rename').press('Escape')
  await expect.poll(() => groups(page)).toEqual(['1 Library5', '1 Thesis', '2 X0', '1 New Group0'])
})

test('a double-click on a group’s × deletes that group only', async () => {
  const { page } = await openLibrary(program, FIVE)
  for (const name of ['A', 'B', 'C']) await create(page, 'Group', name)
  await group(page, 'A').hover()
  // Once A is gone, B moves up to where the pointer is, and the second click must not delete it.
  await group(page, 'A').getByRole('button', { name: 'Delete' }).dblclick()
  await expect.poll(() => groups(page)).toEqual(['1 Library5', '1 B0', '1 C0'])
})

test('a pressed button of a group leaves the keys to the tree, and they never mean a group that took its place', async () => {
  const { page } = await openLibrary(program, FIVE)
  for (const name of ['A', 'B', 'C', 'D']) await create(page, 'Group', name)
  await group(page, 'C').click()
  const left = ['1 Library5', '1 B0', '1 C0', '1 D0']
  await group(page, 'A').hover()
  await group(page, 'A').getByRole('button', { name: 'Delete' }).click()
  await expect.poll(() => groups(page)).toEqual(left)
  // B has taken the place of A by now, and these keys must not delete it. B is still there to be
  // clicked in the next step.
  for (const key of ['Enter', 'Delete']) await page.keyboard.press(key)
  await group(page, 'B').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  // toSpliced returns a copy without B, so `left` stays whole for the last check.
  await expect.poll(() => groups(page)).toEqual(left.toSpliced(1, 1))
  await page.keyboard.press('Delete')
  // Down goes on from the gap that B left and so comes to C, which Enter selects.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => group(page, 'C').getAttribute('aria-selected')).toBe('true')
  expect(await groups(page)).toEqual(left.toSpliced(1, 1))
})

test('half an author’s name is not saved, and can be typed to its end', async () => {
  const { page, text } = await openLibrary(program, '@misc{a, author = {Ann Alder}}\n@misc{b, title = {B}}')
  await group(page, 'Authors').click()
  // Opens Authors, goes to its first name and starts to rename it.
  for (const key of ['ArrowRight', 'ArrowDown', 'F2']) await page.keyboard.press(key)
  await page.locator('.tq-group__rename').fill('Ann Oa')
  // The save comes while the box holds 'Ann Oa'. It must leave the box open with the caret at the
  // end, so that the k typed next completes 'Ann Oak'.
  await page.keyboard.press('Control+s')
  await page.keyboard.type('k')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Control+s')
  await expect.poll(text).toContain('author = {Ann Oak}')
})

test('a group is deleted as soon as its name is entered', async () => {
  const { page } = await openLibrary(program, FIVE)
  await press(page, 'Group')
  await page.locator('.tq-group__rename').fill('Mine')
  await page.keyboard.press('Enter')
  // Pressed without waiting for the name to show in the tree, unlike in `create`.
  await page.keyboard.press('Delete')
  await expect.poll(() => groups(page)).toEqual(['1 Library5'])
})

test('autosave asks once about a file that another program changed', async () => {
  // Set before the library is opened. Nothing sets it back, so autosave is on in the next test
  // too.
  await program.page.evaluate(() => tomarel.updateSettings({ patch: { autosave: true } }))
  const { page, path, row, text } = await openLibrary(program, FIVE)
  await row('k1').click()
  writeFileSync(path, '% mine')
  await page.keyboard.press('Delete')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  // Time for autosave to try again after Cancel; a second question would be open by the check
  // below.
  await sleep(1700)
  expect(await page.getByRole('alertdialog').count()).toBe(0)
  expect(text()).toBe('% mine')
})

test('a file whose encoding is a guess is left alone until its words are confirmed, once', async () => {
  // In Latin-1, È is the single byte C8. UTF-8 would need a continuation byte after it, but an e
  // follows, so the file can't be read as UTF-8.
  const old = Buffer.from('@misc{a, title = {Èech}}\n@misc{b}\n@misc{c}', 'latin1')
  const { page, row, text } = await openLibrary(program, old)
  const answer = async (name: string) => {
    const box = page.getByRole('alertdialog')
    expect(await box.textContent()).toContain('Èech')
    await box.getByRole('button', { name }).click()
  }
  await row('b').click()
  await page.keyboard.press('Delete')
  await page.keyboard.press('Control+s')
  await answer('Cancel')
  // Both sides decode the same bytes as UTF-8 and so get the same replacement character, which
  // makes them equal if the file is untouched.
  expect(text()).toBe(old.toString())
  await page.keyboard.press('Control+s')
  await answer('They Are Right')
  await expect.poll(text).toContain('{\\`E}ech')
  await row('c').click()
  await page.keyboard.press('Delete')
  await page.keyboard.press('Control+s')
  // No answer is given this time: a question asked again would hold up the save, and c would stay
  // in the file.
  await expect.poll(text).not.toContain('@misc{c}')
})
