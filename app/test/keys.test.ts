// Where a key arrives that follows a command at once, also while the program can't answer yet.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary } from './libraries.ts'
import { startProgram, type Program } from './program.ts'

let program: Program
beforeAll(async () => {
  program = await startProgram()
})
afterAll(() => program?.stop())

/**
 * What is shown when no key has had an effect. A row of the table names just the fields that its
 * keys change, and the merge below has the others checked as untouched.
 */
const NOTHING = { author: '', title: '', search: '', dialog: [] as string[], opened: 0 }

test.each([
  ['Control+s x y Tab z', { author: 'xy', title: 'z' }],
  ['Control+s Control+k x Backspace y Tab z', { author: 'y', title: 'z' }],
  ['Control+f o a k ArrowDown Enter', { search: 'oak', opened: 1 }],
  ['Control+s Control+f o a k', { search: 'oak' }],
  ['Control+Alt+f o Tab e', { dialog: ['o', 'e'] }],
])('%s in the window of an entry', async (keys, expected) => {
  const library = await openLibrary(program, '@article{elm}\n@article{oak}')
  const { page, row } = library
  const editor = await program.nextPage(() => row('elm').dblclick())
  const author = editor.getByLabel('Author', { exact: true })
  await author.click()
  // Counted with the editor already open, so `opened` is 1 in the row where Enter opens oak and 0
  // elsewhere.
  const before = program.pages().length

  // The stopped process can answer nothing until SIGCONT, so the whole sequence of keys is pressed
  // before any reply to the command in it.
  program.process.kill('SIGSTOP')
  for (const key of keys.split(' ')) await editor.keyboard.press(key)
  const authorAtOnce = await author.inputValue()
  program.process.kill('SIGCONT')

  const shown = async () => ({
    author: await author.inputValue(),
    title: await editor.getByLabel('Title', { exact: true }).inputValue(),
    search: await page.locator('.tq-search__input').inputValue(),
    dialog: await page
      .locator('[aria-modal=true] input:not([type])')
      .evaluateAll(all => all.map(box => (box as HTMLInputElement).value)),
    opened: program.pages().length - before,
  })
  const all = { ...NOTHING, ...expected }
  await expect.poll(shown).toEqual(all)
  // Read during the stop, so the field must have had its final text by then: 'xy' in the first
  // row, and '' where the letters were meant for the search.
  expect(authorAtOnce).toBe(all.author)
})

test.each([
  'File > Clone Bibliography…',
  'File > Export > BibTeX…',
  'File > Export > RIS…',
  'File > Export > CSV…',
  'File > Export > HTML…',
  'File > Export > RTF (formatted bibliography)…',
  'File > Export > Selected Entries (BibTeX)…',
  'File > Import > From File',
  'File > Select Publications from .aux File…',
  'Publication > Add File Attachment…',
])('what is typed right after %s is meant for the file dialog', async path => {
  const { row } = await openLibrary(program, '@article{elm}')
  const editor = await program.nextPage(() => row('elm').dblclick())
  const author = editor.getByLabel('Author', { exact: true })
  await author.click()

  program.process.kill('SIGSTOP')
  for (const name of path.split(' > ')) await editor.getByRole('menuitem', { name }).click()
  await editor.keyboard.type('new')
  const authorAtOnce = await author.inputValue()
  program.process.kill('SIGCONT')

  // The chooser may be in any of the open windows. indexOf gives the first one that holds exactly
  // one chooser, or -1 while there is none.
  const dialogs = program.pages().map(page => page.locator('.tq-chooser'))
  const open = async () => (await Promise.all(dialogs.map(each => each.count()))).indexOf(1)
  await expect.poll(open).toBeGreaterThanOrEqual(0)
  const dialog = dialogs[await open()]!
  const name = dialog.getByLabel('File name')
  // Choosers without a name box skip this. The word boundary accepts 'new' and 'new.bib' but not
  // 'newlibrary'.
  if (await name.count()) await expect.poll(() => name.inputValue()).toMatch(/^new\b/)
  expect([authorAtOnce, await author.inputValue()]).toEqual(['', ''])
  // The next row runs in the same program, where a chooser left open would be found first.
  await dialog.press('Escape')
})
