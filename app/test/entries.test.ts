/*
 * Drives the editing of entries in real browser windows, from single fields, keywords and ratings
 * to notes, attachments and commands, and checks what reaches the .bib file. One program serves
 * all the tests, so they share its settings and profile, while each opens a library of its own.
 * The usual path is openLibrary, editEntry, some typing, then saved, which presses Ctrl+S in the
 * library's window and polls the file. The text given to saved ends that wait, so it should be
 * something that the file did not hold before.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary, type Library } from './libraries.ts'
import { closes, startProgram, type Program } from './program.ts'

let program: Program
beforeAll(async () => {
  program = await startProgram()
  await program.page.evaluate(() => {
    const customTypes = { note: { required: [], optional: ['Keywords'] } }
    return tomarel.updateSettings({ patch: { annotationStorage: 'readable', customTypes } })
  })
})
afterAll(() => program?.stop())

/**
 * The row is found by text that it shows, such as a cite key or a title. The wait for the form
 * matters because the window exists before there is anything in it to type into.
 */
async function editEntry(library: Library, row: string): Promise<Page> {
  const page = await program.nextPage(() => library.row(row).dblclick())
  await page.locator('.tq-form').waitFor()
  return page
}

/** Saves, and answers the file once it holds the text. */
async function saved({ page, text }: Library, holds: string): Promise<string> {
  await page.keyboard.press('Control+s')
  await expect.poll(text).toContain(holds)
  return text()
}

/**
 * Leaves the caret in the value box with nothing confirmed, so that the caller decides whether
 * Tab, a save or a lost focus sends the value. The name may be one that the entry already has.
 */
async function addField(page: Page, name: string, value: string) {
  await page.getByRole('button', { name: 'Add a field' }).click()
  await page.keyboard.type(name)
  await page.keyboard.press('Tab')
  await page.keyboard.type(value)
}

test('only what the user changed is written', async () => {
  const library = await openLibrary(
    program,
    '@misc{k,\n  title = {Deep\nLearning},\n  note = {Mine},\n  keywords = {a; b:c},\n  rating = {7}\n}\n@misc{l,\n  rating = {2}\n}',
  )
  const page = await editEntry(library, 'k')
  // Passing through a box without typing must not count as a change, even where the value holds a
  // line break.
  await page.getByLabel('Title', { exact: true }).focus()
  await page.getByLabel('Note', { exact: true }).focus()
  // A new row with the name of an existing field and no value goes away when the user clicks
  // elsewhere, and leaves that field alone.
  await page.getByRole('button', { name: 'Add a field' }).click()
  await page.keyboard.type('Note')
  await page.getByText('Fields', { exact: true }).click()
  await expect.poll(() => page.getByPlaceholder('Field name').count()).toBe(0)
  expect(await library.page.getByText('•').count()).toBe(0)

  // The same for keywords: going in and out must not rewrite their unusual separators.
  await page.getByLabel('Add a keyword…').focus()
  await page.getByLabel('Cite Key').focus()
  await page.getByRole('radio', { name: '5 stars' }).click()
  const other = await editEntry(library, 'l')
  await other.getByRole('radio', { name: '3 stars' }).click()
  // Waits until the star is shown as set before saving, as two windows have changed the library by
  // now.
  await expect.poll(() => other.getByRole('radio', { name: '3 stars' }).isChecked()).toBe(true)
  const text = await saved(library, 'rating = {3}')
  // Both entries have changed, yet the fields of k that were merely visited keep their exact
  // spelling, line break included.
  expect(text).toContain('title = {Deep\nLearning}')
  expect(text).toContain('note = {Mine}')
  expect(text).toContain('keywords = {a; b:c}')
  expect(text).not.toContain('{7}')
})

test('a new entry is written from its first field on, and its rows stay where they are', async () => {
  const library = await openLibrary(program, '@misc{k, title = {T}}')
  const page = await program.nextPage(() => library.page.keyboard.press('Control+n'))
  const names = () => page.locator('.tq-form > section .tq-field__name').allTextContents()
  // The caret has to stand in Author by itself, since the name is typed without a click.
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Author')
  const before = await names()
  await page.keyboard.type('Doe, Jane')
  // Four Tabs lead from Author to Volume, as volume = {13} shows further down.
  for (let tabs = 0; tabs < 4; tabs++) await page.keyboard.press('Tab')
  await page.keyboard.type('13')
  await page.getByLabel('Title', { exact: true }).fill('Long enough '.repeat(9))
  await page.getByLabel('Journal', { exact: true }).click()
  await page.keyboard.type('J')
  await page.keyboard.press('Enter')
  const text = await saved(library, 'journal = {J}')
  expect(text).toContain('volume = {13}')
  // Rows that have received a value must not move up among the filled ones.
  expect(await names()).toEqual(before)
})

test('a Delete pressed at once after Ctrl+N leaves the new entry there', async () => {
  const library = await openLibrary(program, '@misc{kelvin, title = {T}}')
  const editor = await program.nextPage(async () => {
    // With the program's process halted, the browser still takes both keys, so Delete is pressed
    // before the program can have answered Ctrl+N. Once it goes on, neither the new entry nor
    // kelvin may be gone.
    program.process.kill('SIGSTOP')
    for (const key of ['Control+n', 'Delete']) await library.page.keyboard.press(key)
    program.process.kill('SIGCONT')
  })
  await editor.getByLabel('Author', { exact: true }).fill('Lee')
  await editor.keyboard.press('Tab')
  expect(await saved(library, 'author = {Lee}')).toContain('kelvin')
})

test('a box keeps the focus when its text is sent at rest, and follows what others change then', async () => {
  const library = await openLibrary(program, '@misc{k, journal = {Deep\nLearning}}')
  const page = await editEntry(library, 'k')
  const journal = page.getByLabel('Journal', { exact: true })
  await journal.focus()
  // End stops behind Deep, at the end of the first line, so Delete takes away the line break and
  // the value really changes.
  for (const key of ['Control+Home', 'End', 'Delete']) await page.keyboard.press(key)
  // The box is never left here, so the mark in the library's window shows that a pause in typing
  // is enough to send the text.
  await library.page.getByText('•').waitFor()
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Journal')

  // The address of an editor window ends in editor= and the two ids, encoded and joined by ::,
  // which is all that a command from another window needs.
  const [documentId, itemId] = decodeURIComponent(page.url().split('editor=')[1]!).split('::')
  await library.page.evaluate(
    ([documentId, itemId]) =>
      tomarel.applyEdit({ documentId, command: { kind: 'setField', itemId, field: 'Journal', value: 'Nature' } }),
    [documentId!, itemId!] as const,
  )
  // The box still has the focus, but nothing unsent is in it, so it has to take over the new
  // value.
  await expect.poll(() => journal.inputValue()).toBe('Nature')
  await saved(library, 'Nature')
})

test('a value with a macro keeps it when it rests half written', async () => {
  const library = await openLibrary(program, '@string{nat = {Nature}} @misc{k, journal = nat # { (London)}}')
  const page = await editEntry(library, 'k')
  await page.clock.install()
  // The brace is still open here, so the value is no complete BibTeX expression. If it were sent
  // as plain text after the pause, the reference to nat would be lost.
  await page.getByLabel('Journal', { exact: true }).fill('nat # { (Ber')
  // The installed clock makes twenty seconds pass at once, enough for timers that wait for a pause
  // in typing.
  await page.clock.runFor(20_000)
  await page.keyboard.type('lin)}')
  await page.keyboard.press('Tab')
  await saved(library, 'journal = nat # { (Berlin)}')
})

test('a double click removes one keyword, and sets a rating', async () => {
  const library = await openLibrary(program, '@misc{k, keywords = {a, b, c}, rating = {1}}')
  const page = await editEntry(library, 'k')
  // After the first click the next keyword may slide under the pointer; the second click must not
  // remove b as well.
  await page.getByRole('button', { name: 'Remove keyword a' }).dblclick()
  // The second click on the same star has to leave the rating at 4.
  await page.getByRole('radio', { name: '4 stars' }).dblclick()
  expect(await saved(library, 'rating = {4}')).toContain('keywords = {b, c}')
})

test('a new field gets a name that BibTeX reads', async () => {
  const library = await openLibrary(program, '@misc{k, title = {T}}')
  const page = await editEntry(library, 'k')
  const name = page.getByPlaceholder('Field name')
  await page.getByRole('button', { name: 'Add a field' }).click()
  await page.keyboard.type('2nd Date')
  await page.getByPlaceholder('Value').fill('2001')
  await page.keyboard.press('Enter')
  // The space has become a hyphen, but a name that begins with a digit is still refused, and its
  // box stays open for another one.
  await page.getByText('“2nd-Date”').waitFor()
  await name.fill('Access Date')
  await name.press('Enter')
  // The name box disappears once the name is accepted; Access Date is then written as access-date.
  await name.waitFor({ state: 'detached' })
  await saved(library, 'access-date = {2001}')
})

test('Tab leads to where keywords are typed, and a field that the entry has is gone on with', async () => {
  const library = await openLibrary(program, '@note{k, note = {Mine}, keywords = {a, b}, annote = {Read}}')
  const page = await editEntry(library, 'k')
  await page.getByLabel('Cite Key').focus()
  for (let tabs = 0; tabs < 3; tabs++) await page.keyboard.press('Tab')
  await page.keyboard.type('machine learning')
  await page.keyboard.press('Enter')
  // The names differ in case from those in the file or match them. Either way the text is added to
  // what is there: Mine and “, again” give “Mine, again”, and c becomes one more keyword.
  for (const [name, text] of [
    ['Note', ', again'],
    ['annote', ' twice'],
    ['keywords', 'c'],
  ] as const) {
    await addField(page, name, text)
    await page.keyboard.press('Tab')
  }
  const text = await saved(library, 'a, b, machine learning, c}')
  expect(text).toContain('note = {Mine, again}')
  expect(text).toContain('annote = {Read twice}')
})

test('who saves while typing a keyword or a new field goes on with it', async () => {
  const library = await openLibrary(program, '@note{k, title = {T}}')
  const page = await editEntry(library, 'k')
  await page.getByLabel('Add a keyword…').click()
  await page.keyboard.type('machine')
  // Saving writes the unfinished keyword but must leave the caret behind it, so that “ learning”
  // continues the same keyword and does not begin a second one.
  await saved(library, 'keywords = {machine}')
  await page.keyboard.type(' learning')
  // Each round saves after the first text and then types the second. Springer is in the file
  // before Verlag follows, and the rest is sent at the latest by the next save. Rating has no
  // second text, because its value turns into stars.
  for (const [name, text, more] of [
    ['Publisher', 'Springer', ' Verlag'],
    ['Annote', 'Seen', ' twice'],
    ['Rating', '4', ''],
  ] as const) {
    await addField(page, name, text)
    await saved(library, `${name.toLowerCase()} = {${text}}`)
    await page.keyboard.type(more)
  }
  await expect.poll(() => page.getByRole('radio', { name: '4 stars' }).isChecked()).toBe(true)
  const text = await saved(library, 'annote = {Seen twice}')
  expect(text).toContain('publisher = {Springer Verlag}')
  expect(text).toContain('keywords = {machine learning}')
})

test('who fetches the rest of a new field’s value from another window goes on where the caret was', async () => {
  const library = await openLibrary(program, '@misc{k, title = {T}}')
  const page = await editEntry(library, 'k')
  await addField(page, 'Publisher', 'Sprger')
  // Three steps back from the end of Sprger put the caret between Spr and ger, where “in” makes it
  // Springer.
  for (let times = 0; times < 3; times++) await page.keyboard.press('ArrowLeft')
  // What a page hears when its window comes to rest: the box stays the active one.
  await page.evaluate(() => document.activeElement!.dispatchEvent(new FocusEvent('focusout', { bubbles: true })))
  // The new row has now become an ordinary field with its own label, and the caret has to be
  // carried over into that box.
  await page.getByLabel('Publisher', { exact: true }).waitFor()
  await page.keyboard.type('in')
  await saved(library, 'publisher = {Springer}')
})

test('the only keyword is replaced by keyboard', async () => {
  const library = await openLibrary(program, '@misc{k, keywords = {wood}}')
  const page = await editEntry(library, 'k')
  await page.getByLabel('Add a keyword…').click()
  // In the empty box Backspace takes away the keyword before it. The entry then has none left, and
  // the box must still keep the focus for what is typed next.
  await page.keyboard.press('Backspace')
  await page.keyboard.type('tree')
  await saved(library, 'keywords = {tree}')
})

test('authors that Undo brings back are gone on with', async () => {
  const library = await openLibrary(program, '@misc{k, author = {Ann}}')
  const page = await editEntry(library, 'k')
  const author = page.getByLabel('Author', { exact: true })
  await author.fill('')
  await page.keyboard.press('Control+s')
  // Waits for the empty value to reach the file, so that Undo has a finished change to take back.
  await expect.poll(library.text).not.toContain('Ann')
  await page.getByRole('menuitem', { name: 'Edit', exact: true }).click()
  await page.getByRole('menuitem', { name: /^Undo/ }).click()
  await expect.poll(() => author.inputValue()).toBe('Ann')
  // Typed without a click: after the menu closes, the focus is in the box again, with the caret
  // behind Ann.
  await page.keyboard.type(' Alder')
  await saved(library, 'author = {Ann Alder}')
})

test('what is typed into a box that Tab leads to replaces its text, also one that has just come', async () => {
  const library = await openLibrary(program, '@incollection{k, author = {Hall}}')
  const page = await editEntry(library, 'k')
  const book = page.getByLabel('Booktitle', { exact: true })
  await page.getByLabel('Title', { exact: true }).fill('Encoding')
  await page.keyboard.press('Tab')
  // Leaving the title fills in the book title, which arrives in a box that already has the focus.
  // Its text has to be selected all the same, or Culture would be added to Encoding.
  await expect.poll(() => book.inputValue()).toBe('Encoding')
  await page.keyboard.type('Culture')
  await saved(library, 'booktitle = {Culture}')
  await page.keyboard.type(', Media')
  // Coming back by Tab selects the whole text again; End drops the selection, so the next words
  // are added and replace nothing.
  for (const key of ['Shift+Tab', 'Tab', 'End']) await page.keyboard.press(key)
  await page.keyboard.type(', Language')
  await saved(library, 'booktitle = {Culture, Media, Language}')
})

test('keywords typed in one go are all kept, in their place', async () => {
  const library = await openLibrary(program, '@note{k, title = {T}}')
  const page = await editEntry(library, 'k')
  await page.getByLabel('Add a keyword…').click()
  // The first keyword makes the row a field of the entry.
  await page.keyboard.type('a,')
  await page.getByTitle('Remove Keywords').waitFor({ state: 'attached' })
  // Typed without waiting for the program after each comma, so keywords that are still on their
  // way must neither overtake nor replace one another. Backspace then removes g, the last.
  await page.keyboard.type('b,c,d,e,f,g,')
  await page.keyboard.press('Backspace')
  await saved(library, 'keywords = {a, b, c, d, e, f}')
  // The keys walk back from the end to the place between e and f, where x is put in. The last
  // comma leaves the caret behind x, so y follows it: e, x, y, f.
  for (const key of ['ArrowLeft', 'Home', 'ArrowLeft', ',', 'x', ',']) await page.keyboard.press(key)
  await saved(library, 'e, x, f}')
  await page.keyboard.type('y,')
  await saved(library, 'e, x, y, f}')
})

test('of a title without end the beginning is drawn, and all of it can be edited', async () => {
  // 200,000 formulas of four characters each, less the last space, make 799,999 characters.
  const title = '$x$ '.repeat(200_000).trim()
  const library = await openLibrary(program, `@misc{k, title = {${title}}}`)
  const length = (page: Page, part: string) => page.locator(part).evaluate(({ textContent }) => textContent.length)
  await library.row('k').click()
  await expect.poll(() => length(library.page, '.tq-detail .tq-card__title')).toBeGreaterThan(1000)
  // Counts the text that was really put into the page. Less than half of the title shows that it
  // was cut, while the check before it shows that a good part is there.
  expect(await length(library.page, '.tq-detail')).toBeLessThan(title.length / 2)
  const page = await editEntry(library, 'k')
  expect(await length(page, '.tq-card__title')).toBeLessThan(title.length / 2)
  expect(await page.getByLabel('Title', { exact: true }).inputValue()).toBe(title)
})

test('a wide formula in one field leaves the others inside the pane', async () => {
  // In the template the first two dollar signs are text and the third opens the placeholder, so
  // the field holds one displayed formula with 99 summands x and a final 1.
  const { page, row } = await openLibrary(program, `@misc{a, abstract = {$$${'x + '.repeat(99)}1$$}, title = {A}}`)
  await row('a').click()
  await page.locator('.tq-viewfields mjx-container').waitFor()
  // The difference is the width that sticks out of the pane sideways; zero means that it cannot be
  // scrolled that way.
  expect(await page.locator('.tq-detail').evaluate(pane => pane.scrollWidth - pane.clientWidth)).toBe(0)
})

test('notes that are still being typed are kept when their window closes', async () => {
  const library = await openLibrary(program, '@misc{k, title = {T}, annote = {, now}}')
  const page = await editEntry(library, 'k')
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  // There is nothing to undo yet.
  await page.locator('.cm-content').press('Control+z')
  // The caret is at the start of the notes, so the text lands before “, now”.
  await page.keyboard.type('Read *this*')
  // The window is closed straight after the last key, so the notes have to be sent on the way out
  // and not after a pause.
  await closes(page, page.close({ runBeforeUnload: true }))
  await saved(library, 'Read *this*, now')
})

test('what is written without a pause is sent every quarter of a minute', async () => {
  const library = await openLibrary(program, '@misc{k, title = {T}}')
  const { page, row } = library
  const editor = await editEntry(library, 'k')
  await editor.getByRole('button', { name: 'Edit', exact: true }).click()
  await row('k').click({ button: 'right' })
  const notes = await program.nextPage(() => page.getByRole('menuitem', { name: 'Edit Annotation…' }).click())
  // The third value is the time between two keys in milliseconds. It has to be shorter than the
  // pause after which that box sends its text, or the mark would appear too early.
  for (const [window, box, pause] of [
    [editor, editor.getByLabel('Title', { exact: true }), 2000],
    [editor, editor.locator('.cm-content'), 2000],
    [notes, notes.locator('.cm-content'), 900],
  ] as const) {
    await box.press('Control+End')
    await window.clock.install({ time: 0 })
    // From here on, time in the window moves by runFor alone, however long the real key presses
    // take.
    await window.clock.pauseAt(1000)
    // With steps of 2000 the last key comes at 14,000 ms, still without a mark, and the clock then
    // runs on to 16,000. With steps of 900 these are 14,400 and 15,300. Both pass 15 seconds
    // without a real pause.
    for (let time = 0; time <= 15_000; time += pause) {
      await window.keyboard.type('x')
      expect(await page.getByText('•').count()).toBe(0)
      await window.clock.runFor(pause)
    }
    await page.getByText('•').waitFor()
    await window.clock.resume()
    // Clears the mark, so that the next box starts from a saved library.
    await page.keyboard.press('Control+s')
    await page.getByText('•').waitFor({ state: 'detached' })
  }
})

test('a work that is cited in notes stands there as soon as they are written', async () => {
  const library = await openLibrary(program, '@misc{k, title = {T}}\n@book{b, author = {Doe, Ann}, year = 2020}')
  const page = await editEntry(library, 'k')
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  await page.locator('.cm-content').fill('So \\citet[p. 4]{b}.')
  await page.getByRole('button', { name: 'Done', exact: true }).click()
  // The citation is already resolved to author and year when the editor closes, before anything is
  // saved.
  await expect.poll(() => page.locator('.tq-notes').textContent()).toBe('So Doe (2020, p. 4).\n')
  await saved(library, 'So')
})

test('an annotation window follows its library, and says when its text can no longer be saved', async () => {
  const library = await openLibrary(program, '@misc{k, title = {T}, journal = {Nature}, annote = {zero}}')
  await library.row('k').click({ button: 'right' })
  const page = await program.nextPage(() => library.page.getByRole('menuitem', { name: 'Edit Annotation…' }).click())
  const status = page.getByRole('status')
  const notes = page.locator('.cm-content')
  await page.getByTitle('Nature').waitFor() // the journal's cover
  await notes.fill('one')
  await expect.poll(() => status.textContent()).toBe('Saved')
  // Undo is pressed in the library's window, and the open notes have to follow it back and forth.
  await library.page.keyboard.press('Control+z')
  await expect.poll(() => notes.textContent()).toBe('zero')
  await library.page.keyboard.press('Control+Shift+z')
  await expect.poll(() => notes.textContent()).toBe('one')
  await saved(library, 'one')
  // The library closes while the window with its notes stays open, so what is typed there next has
  // nowhere to go.
  await closes(library.page, library.page.close({ runBeforeUnload: true }))
  await notes.press('Control+End')
  await notes.pressSequentially(' two')
  await page.getByRole('alert').waitFor()
  // An empty status matters here: Saved must not be left standing beside text that was not taken.
  expect(await status.textContent()).toBe('')
  expect(await notes.textContent()).toBe('one two')

  // The first attempt to close is held back, because the text would be lost. Half a second later
  // the window is still there and gives the reason; the second attempt goes through.
  await page.close({ runBeforeUnload: true })
  await sleep(500)
  expect(await page.getByRole('alert').textContent()).toContain('The library of this entry has been closed')
  await closes(page, page.close({ runBeforeUnload: true }))
})

test('what was typed while an entry was deleted is saved when Undo brings it back', async () => {
  const library = await openLibrary(program, '@misc{k, title = {Old}}')
  const page = await editEntry(library, 'k')
  await library.row('k').click()
  await library.page.keyboard.press('Delete')
  await page.getByRole('alert').waitFor()
  await page.getByLabel('Title', { exact: true }).fill('New')
  await page.keyboard.press('Tab')
  await sleep(5500) // by then the window has sent what rests in the field once more, in vain
  await library.page.keyboard.press('Control+z')
  // The row shows New without another key in the editor, so its window has sent the waiting title
  // by itself once the entry was back.
  await library.row('New').waitFor()
  await page.getByRole('alert').waitFor({ state: 'detached' })
  await closes(page, page.close({ runBeforeUnload: true }))
  await saved(library, 'title = {New}')
})

// A page of 612 × 792 points.
const PDF = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 612 792]>> endobj
trailer <</Root 1 0 R>>
`

test('files are shown and opened from the entry that they belong to', async () => {
  const files = ['a', 'b'].map(name => join(program.profile, `${name}.pdf`))
  for (const file of files) writeFileSync(file, PDF)
  const { page, row } = await openLibrary(
    program,
    files.map((file, i) => `@misc{k${i}, title = {T}, local-url = {${file}}}`).join('\n'),
  )
  await row('k0').click()
  await row('k1').click({ modifiers: ['Shift'] })
  // Both entries are selected, yet the button in the row of k0 opens the file of that entry alone.
  await page.locator('[data-item]', { hasText: 'k0' }).locator('[data-open-files]').click()
  await expect.poll(() => program.opened()).toEqual([files[0]])

  await page.keyboard.press('Control+Alt+4')
  await row('k0').click()
  await page.getByRole('tab', { name: 'Attachments' }).click()
  // The page is drawn 320 pixels wide; 320 × 792 / 612 is 414.1, which rounded up gives 415.
  expect(await page.locator('canvas').evaluate(({ width, height }: HTMLCanvasElement) => [width, height])).toEqual([
    320, 415,
  ])
})

test('a file dropped on the details is attached, and the open tab stays', async () => {
  const file = join(program.profile, 'dropped.pdf')
  writeFileSync(file, PDF)
  const library = await openLibrary(program, '@misc{k, title = {T}}')
  const { page } = library
  await library.row('k').click()
  await page.keyboard.press('Control+Alt+4')
  await page.getByRole('tab', { name: 'Attachments' }).click()
  // Playwright's mouse cannot bring a file in from outside, so the drag is sent through the
  // DevTools protocol. A mask of 1 allows copying.
  const session = await page.context().newCDPSession(page)
  const { x, y } = (await page.locator('.tq-detail').boundingBox())!
  const data = { items: [], files: [file], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: x + 20, y: y + 20, data })
  await page.locator('.tq-thumb').waitFor()
  // The attachment is written to the entry as a field named tmrl-file-1.
  await saved(library, 'tmrl-file-1')

  // Where nothing takes it, a file leaves the program as it is.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: 5, y: 45, data })

  // The program that the file comes from never says that the drag is over.
  const hint = page.getByText('Drop .bib or files to import')
  const list = (await page.locator('.tq-table').boundingBox())!
  // Neither a drop nor a leave follows, so the hint has no event of the drag to end on.
  for (const type of ['dragEnter', 'dragOver'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: list.x + 50, y: list.y + 100, data })
  await hint.waitFor()
  // A plain mouse move cannot happen during a drag, so it is taken as the sign that the drag is
  // over.
  await page.mouse.move(list.x + 60, list.y + 100)
  await hint.waitFor({ state: 'detached' })
  // The page still works after the file that nothing took: the entry opens as usual.
  await editEntry(library, 'k')
})

test('a command given in the window of an entry is about that entry', async () => {
  const library = await openLibrary(
    program,
    '@article{a, author = {Ada Byron}, title = {Engine}}\n@article{b, author = {Bo Lee}, title = {Other}}',
  )
  const editor = await editEntry(library, 'Engine')
  // From here on another entry is selected in the library, so a command that went by that
  // selection would hit Other.
  await library.row('Other').click()
  await editor.getByLabel('Year', { exact: true }).fill('1843')
  // The year is still being typed when the cite key is made, and it has to be part of the key
  // already.
  await editor.keyboard.press('Control+k')
  await expect.poll(() => editor.getByLabel('Cite Key').inputValue()).toMatch(/1843/)
  // Duplicates the entry of this window; the copy is selected in the library, although Other was
  // selected before.
  await editor.keyboard.press('Control+Shift+d')
  await expect.poll(() => library.page.locator('.tq-tr[aria-selected="true"]').textContent()).toContain('Engine')
  await library.row('Other').click()

  // A dialog in the library's window must not keep Ctrl+S in the editor from saving.
  await library.page.keyboard.press('Control+,')
  await library.page.getByRole('dialog').waitFor()
  await editor.keyboard.press('Control+s')
  await expect.poll(library.text).toContain('1843')
  await library.page.keyboard.press('Escape')

  await editor.getByRole('menuitem', { name: 'Publication', exact: true }).click()
  await closes(editor, editor.getByRole('menuitem', { name: 'Delete Publication' }).click())
  await library.page.keyboard.press('Control+s')
  // The duplicate had made three titles, Engine twice and Other once; deleting one entry leaves
  // two.
  await expect.poll(() => library.text().match(/Engine|Other/g)).toHaveLength(2)
})

// Ctrl+Q ends the program that all these tests share, so this one has to come last.
test('what is being typed in an editor window is saved on the way out', async () => {
  const library = await openLibrary(program, '@misc{k, title = {Old}}')
  const page = await editEntry(library, 'k')
  await page.getByLabel('Title', { exact: true }).fill('New')
  await page.keyboard.press('Control+q')
  // The question appears in the library's window, not where the keys were pressed, and Save has to
  // include the title that was never left.
  const save = library.page.getByRole('alertdialog').getByRole('button', { name: 'Save', exact: true })
  await closes(library.page, save.click())
  await expect.poll(library.text).toContain('title = {New}')
})
