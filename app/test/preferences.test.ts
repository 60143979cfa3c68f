/*
 * Works the preferences dialog as a user would and compares what the window shows with what
 * `settings.json` holds. All tests share one program and one profile, so a setting made in one
 * test is still there in the next, and each test opens a library of its own. Since saving takes a
 * moment, the file is mostly polled. Some tests open a second window to check that changes reach
 * it, or are not lost between the two.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Settings } from '#core/shared/settings.ts'
import { openLibrary } from './libraries.ts'
import { startProgram, type Program } from './program.ts'

/**
 * Made here and not by `startProgram`, so that a style can be put in before the start. `stop`
 * leaves a profile that it was given, so it is removed below.
 */
const profile = mkdtempSync(join(tmpdir(), 'preferences-'))
let program: Program
beforeAll(async () => {
  mkdirSync(join(profile, 'csl-styles'))
  writeFileSync(join(profile, 'csl-styles/mine.csl'), '<style><info><title>Mine</title></info></style>')
  program = await startProgram({ profile })
})
afterAll(async () => {
  await program?.stop()
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
})

const KNUTH = '@book{Knuth:1984, author = {Donald E. Knuth}, title = {The TeXbook}, year = {1984}}'

/**
 * Reads the file afresh at each call, which lets it be polled.
 */
const stored = () => JSON.parse(readFileSync(join(profile, 'settings.json'), 'utf8')) as Settings

/**
 * Opens the dialog at a section and answers helpers bound to it. Names must match exactly, or
 * `Preview` and similar short ones could fit several elements. The helpers are locators, looked up
 * at each use, so they also work on a dialog that was closed and opened again.
 */
async function openPreferences(page: Page, section: string) {
  await page.keyboard.press('Control+,')
  const dialog = page.getByRole('dialog', { name: 'Preferences' })
  const control = (name: string) => dialog.getByLabel(name, { exact: true })
  const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click()
  await press(section)
  return { dialog, control, press, editor: dialog.locator('.cm-content') }
}

test('what is being typed is saved when Escape or a press beside the dialog closes it', async () => {
  const { page } = await openLibrary(program, KNUTH)
  // Two different formats, so that the second round can't pass on what the first has stored.
  for (const [format, close] of [
    ['%a1', () => page.keyboard.press('Escape')],
    ['%a2', () => page.mouse.click(5, 400)],
  ] as const) {
    const { dialog, control } = await openPreferences(page, 'Cite keys')
    await control('Format').fill(format)
    // The field still has the focus here: nothing but the closing itself can make it save.
    await close()
    await dialog.waitFor({ state: 'detached' })
    await expect.poll(() => stored().citeKeyFormat).toBe(format)
  }
})

test('a citation style is removed by keyboard, and Escape closes the dialog', async () => {
  const { page } = await openLibrary(program, KNUTH)
  const { dialog } = await openPreferences(page, 'Citations')
  // The button that has the focus vanishes with its style. Escape must reach the dialog all the
  // same, which the last two lines check.
  await dialog.getByRole('listitem').filter({ hasText: 'Mine' }).getByRole('button', { name: 'Remove' }).press('Enter')
  await dialog.getByText('No styles installed yet').waitFor()
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
})

/** Section, label, what is chosen or typed (nothing: pressed), and what is stored then. */
const CONTROLS: [string, string, string | undefined, Partial<Settings>][] = [
  ['General', 'Language', 'en', { locale: 'en' }],
  ['General', 'Theme', 'dark', { theme: 'dark' }],
  ['General', 'Autosave', undefined, { autosave: true }],
  ['General', 'Autosave', undefined, { autosave: false }],
  ['General', 'pages', '12.7', { ftsPageLimit: 12 }],
  ['General', 'All', undefined, { ftsPageLimit: 0 }],
  ['Citations', 'Default style', 'vancouver', { defaultCiteStyle: 'vancouver' }],
  ['Citations', 'Inline citation style', 'harvard1', { inlineCiteStyle: 'harvard1' }],
  ['Citations', 'Link URLs & DOIs', undefined, { citationAutolink: false }],
  ['Citations', 'Contact email', ' ada@example.org ', { contactEmail: 'ada@example.org' }],
  ['Citations', 'Drag / Copy cite', '\\citep{%K} ', { citeCommandTemplate: '\\citep{%K} ' }],
  ['Citations', 'BibTeX style (.bst)', ' abbrv', { texBibStyle: 'abbrv' }],
  ['Citations', 'BibTeX style (.bst)', '', { texBibStyle: 'plain' }],
  ['Citations', 'TeX bin directory', ' /tex ', { texBinDir: '/tex' }],
  ['Files', 'File name', '%a1', { autoFileFormat: '%a1' }],
  ['Files', 'Write notes as', 'readable', { annotationStorage: 'readable' }],
  ['Files', 'Write abstracts as', 'compressed', { abstractStorage: 'compressed' }],
  ['Fields', 'Default type', 'book', { defaultEntryType: 'book' }],
  ['Fields', 'Tri-state fields', ' Refereed,, Seen ', { fieldTypes: { triState: ['Refereed', 'Seen'] } as never }],
  ['Claude Assistant', 'Model', '', { agentModel: '' }],
]

test('every control saves what it was set to', async () => {
  const { page } = await openLibrary(program, KNUTH)
  const { control, press } = await openPreferences(page, 'General')
  // The order of the table counts, as the settings build on each other: `Autosave` is switched on
  // and then off, and an emptied BibTeX style falls back to `plain` after `abbrv`. Some values are
  // tidied on the way: `12.7` is stored as 12, and ` Refereed,, Seen ` as two names.
  for (const [section, label, value, setting] of CONTROLS) {
    await press(section)
    const one = control(label)
    // Without a value the control is pressed, a list gets its option chosen, and a text field is
    // filled and then left with Tab, so that it saves.
    if (value === undefined) await one.click()
    else if (await one.evaluate(element => element.tagName === 'SELECT')) await one.selectOption(value)
    else await one.fill(value).then(() => one.press('Tab'))
    // Compares just the setting in question and leaves the others aside.
    await expect.poll(stored).toMatchObject(setting)
  }
  // The theme was chosen near the start of the table and must still hold after all the later
  // changes.
  expect(await page.locator('html').getAttribute('data-theme')).toBe('dark')
})

test('a language shows at once in menu, dialog and boxes, and in another window when that gets the focus', async () => {
  // Opened before the change, so this window has to learn of the new language later.
  const other = await openLibrary(program, KNUTH)
  const { page, row } = await openLibrary(program, KNUTH)
  const menu = (name: string, of = page) => of.getByRole('menuitem', { name, exact: true })
  const { control } = await openPreferences(page, 'General')
  await control('Language').selectOption('de')
  await page.getByRole('dialog', { name: 'Einstellungen' }).waitFor()
  await page.keyboard.press('Escape')
  await row('Knuth:1984').click()
  // Duplicates the selected entry: the count goes from one to two, which also shows the plural in
  // German.
  await page.keyboard.press('Control+Shift+D')
  await page.getByText('2 Publikationen', { exact: true }).waitFor()
  await menu('Datei').click()
  await menu('Auf gesicherte Version zurücksetzen').click()
  // Going back to the saved version drops the duplicate, so the singular is shown.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Zurücksetzen' }).click()
  await page.getByText('1 Publikation', { exact: true }).waitFor()

  // The event stands for the user's turning to this window, at which it takes up the language.
  await other.page.evaluate(() => dispatchEvent(new Event('focus')))
  await other.page.getByText('1 Publikation', { exact: true }).waitFor()
  await menu('Datei', other.page).waitFor()
  await other.page.keyboard.press('Control+,')
  // Besides checking the way back, this leaves the shared profile in English, which the tests
  // below need for their labels.
  await other.page.getByLabel('Sprache').selectOption('en')
  await menu('File', other.page).waitFor()
})

test('columns and entry types show at once in table and lists', async () => {
  const { page } = await openLibrary(program, KNUTH)
  const { dialog, control, press } = await openPreferences(page, 'Display')
  const headers = () => page.locator('.tq-th').allTextContents()
  // The number of columns at the start is taken from the table, so the test needs no knowledge of
  // the default ones.
  const { length } = await headers()
  await control('Add a field (e.g. Journal)').fill('RATING')
  await page.keyboard.press('Enter')
  await control('Add a field (e.g. Journal)').fill(' Publisher ')
  await page.keyboard.press('Enter')
  await expect.poll(headers).toHaveLength(length + 2)
  // `RATING` is stored in lower case, and ` Publisher ` without its spaces.
  expect(stored().columns.slice(-2)).toEqual(['rating', 'Publisher'])
  // A double click must remove one column, not two: from `length + 2` to `length + 1`.
  await dialog.getByRole('button', { name: 'Remove column' }).last().dblclick()
  await expect.poll(headers).toHaveLength(length + 1)

  await press('Fields')
  // At the end a single custom type is stored, so these names may give no more than one: `dataset`
  // and `DataSet` differ in case alone, `ARTICLE` is a type already, and `comment` is no entry in
  // BibTeX.
  for (const name of ['data set', 'ARTICLE', 'dataset', 'DataSet', 'comment']) {
    await control('New type name (e.g. dataset)').fill(name)
    await press('Add entry type')
  }
  await control('Type name').fill('data')
  // Two steps with Tab lead from the name to the required fields. Renaming the type must not take
  // the focus away, or the text typed next would go astray.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await page.keyboard.type('Author,Doi')
  await page.keyboard.press('Escape')
  // `Author,Doi` is split at the comma, and Escape has saved it while it was still being typed.
  await expect.poll(() => stored().customTypes).toEqual({ data: { required: ['Author', 'Doi'], optional: [] } })
  await openPreferences(page, 'Fields')
  await control('Default type').selectOption('data')
  await expect.poll(() => stored().defaultEntryType).toBe('data')
})

test('export templates: written, looked at, exported, and added in two windows', async () => {
  const { page } = await openLibrary(program, KNUTH)
  const { dialog, control, press, editor } = await openPreferences(page, 'Templates')
  await press('Add export template')
  await press('Preview')
  await press('Text')
  const output = dialog.locator('.tq-output')
  await expect.poll(() => output.textContent()).toBe('Donald E. Knuth (1984). The TeXbook. . [Knuth:1984]\n')

  await editor.fill('<script>parent.document.title = "taken"</script><p id="p">{{#each entries}}{{title}}{{/each}}</p>')
  // The edited text has not been saved explicitly; adding a template must keep it, as the
  // `<script>` at the start of the first body shows.
  await press('Add export template')
  await expect.poll(() => control('Template name').count()).toBe(2)
  expect(stored().exportTemplates.map(({ name, body }) => [name, body.slice(0, 8)])).toEqual([
    ['Template', '<script>'],
    ['Template 2', '{{#each '],
  ])
  // The frame opens with the text of the earlier preview, and gets the new one while it still loads.
  const preview = dialog.getByRole('button', { name: 'Preview', exact: true }).first()
  // Both clicks happen within one call in the page, so that the second follows before the frame
  // has finished loading.
  await preview.evaluate((button: HTMLElement) => {
    button.click()
    button.parentElement!.querySelector<HTMLElement>('.tq-rptab:last-child')!.click()
  })
  await dialog.frameLocator('iframe').getByText('The TeXbook', { exact: true }).waitFor()
  // The script in the template must not reach the window around its frame.
  expect(await page.title()).not.toBe('taken')

  const other = await openLibrary(program, KNUTH)
  const second = await openPreferences(other.page, 'Templates')
  await second.press('Add export template')
  await expect.poll(() => stored().exportTemplates).toHaveLength(3)
  // Event and click follow each other at once, leaving no time to fetch the settings in between.
  // The new template must still join the three that are stored, including the other window's, and
  // not replace them.
  await dialog.getByRole('button', { name: 'Add export template' }).evaluate((button: HTMLElement) => {
    dispatchEvent(new Event('focus')) // the press that brings the window forward
    button.click()
  })
  await expect.poll(() => stored().exportTemplates).toHaveLength(4)

  await page.keyboard.press('Escape')
  await page.getByRole('menuitem', { name: 'File' }).click()
  await page.getByRole('menuitem', { name: 'Export', exact: true }).click()
  // The third template came from the other window and must be offered in this one's menu too.
  await page.getByRole('menuitem', { name: 'Template 3' }).waitFor()
})

test('the detail pane follows its template: made, renamed, removed', async () => {
  const { page, row } = await openLibrary(program, KNUTH)
  await row('Knuth:1984').click()
  const { control, press, editor } = await openPreferences(page, 'Panels')
  const pane = page.locator('.tq-rightpane')
  // More than one panel offers presets; the first list belongs to the detail pane.
  await control('New from preset…').first().selectOption('Compact summary')
  await pane.locator('.tq-compact').waitFor()
  // Its styles leave the window alone, or no button here could be pressed.
  await editor.fill('<style>button { display: none !important }</style>Mine: {{title}}')
  await control('Template name').fill('Short')
  await press('Preview')
  await pane.getByText('Mine: The TeXbook').waitFor()
  // The setting refers to the template by name, so it has to follow the renaming or the pane would
  // lose its template.
  await expect.poll(() => stored().activeDetailsFork).toBe('Short')
  await press('Delete template')
  await pane.getByText('Fields').waitFor()
  // Removing the active template removes the reference as well, and the pane shows its fields
  // again.
  expect(stored()).not.toHaveProperty('activeDetailsFork')
})
