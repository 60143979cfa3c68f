/*
 * Checks how stored settings are filled up with defaults, brought up to date and written back, and
 * what becomes of a file that can't be used. The module holds its settings between calls, so a
 * test loads from its own temporary folder before it updates anything. `store` prepares the file,
 * and `stored` reads what is really in it.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sharedTypeManager } from '#core/model/types.ts'
import { DEFAULT_SETTINGS } from '#core/shared/settings.ts'
import { loadSettings, updateSettings } from './settings.ts'

let folder: string
let file: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'settings-'))
  file = join(folder, 'settings.json')
})
afterEach(() => {
  rmSync(folder, { recursive: true })
  // With the folder gone there is no file to find, so the next test doesn't start from this one's
  // settings.
  loadSettings(folder)
})

const store = (settings: object) => writeFileSync(file, JSON.stringify(settings))
const stored = () => JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown>

test('a stored record gains what it lacks and keeps what it has', () => {
  store({ layout: { leftPaneWidth: 300 }, fieldTypes: { rating: ['Stars'] }, later: 1 })
  const settings = loadSettings(folder)
  expect(settings.layout).toEqual({ ...DEFAULT_SETTINGS.layout, leftPaneWidth: 300 })
  expect(settings.fieldTypes.person).toEqual(['Author', 'Editor'])
  expect(sharedTypeManager.isRatingField('stars')).toBe(true)
  // Loading alone doesn't write the defaults into the file: it still has the three entries from
  // above.
  expect(Object.keys(stored())).toHaveLength(3)

  updateSettings({ layout: { ...settings.layout, bottomPanelVisible: true } })
  // An entry that the program doesn't know, `later`, has to survive the writing.
  expect(stored()).toMatchObject({ later: 1, layout: { leftPaneWidth: 300, bottomPanelVisible: true } })
})

test('a setting without a value goes back to its default, in the file too', () => {
  loadSettings(folder)
  updateSettings({ bottomForks: [{ name: 'Mine', body: 'x' }], activeBottomFork: 'Mine' })
  expect('activeBottomFork' in updateSettings({ activeBottomFork: undefined })).toBe(false)
  expect(stored()).not.toHaveProperty('activeBottomFork')
})

test('a single template and the old cite key format are brought up to date, in the file too', () => {
  const detailsForks = ['Custom', 'Custom 2'].map(name => ({ name, body: 'x' }))
  store({ citeKeyFormat: '%a1:%Y%u2', detailsForks, detailsTemplate: 'old' })
  const { citeKeyFormat, activeDetailsFork, detailsForks: forks } = loadSettings(folder)
  expect(citeKeyFormat).toBe(DEFAULT_SETTINGS.citeKeyFormat)
  // `Custom` and `Custom 2` are taken, so the old template gets the next number and becomes the
  // active one.
  expect(activeDetailsFork).toBe('Custom 3')
  expect(forks[2]).toEqual({ name: 'Custom 3', body: 'old' })
  expect(stored()).not.toHaveProperty('detailsTemplate')
})

test.each([
  ['no JSON', '{"theme": "dark"', {}],
  ['no record', 'null', {}],
  [
    'values of the wrong kind',
    '{"theme":"dark","columns":"title","detailsForks":[{"name":"A"}],"customTypes":{"x":1}}',
    { theme: 'dark' },
  ],
])('a file with %s does not stop the start, and is kept', (_what, text, taken) => {
  writeFileSync(file, text)
  // The name for the copy is already taken, so the damaged text has to go to
  // `settings.json-1.broken` and leave the earlier copy alone.
  writeFileSync(`${file}.broken`, 'an earlier one')
  expect(loadSettings(folder)).toEqual({ ...DEFAULT_SETTINGS, ...taken })
  expect(readFileSync(file, 'utf8')).toBe(text)

  updateSettings({ autosave: true })
  updateSettings({ autosave: false })
  expect(readFileSync(file.replace(/$/, '-1.broken'), 'utf8')).toBe(text)
  expect(stored()).toMatchObject(taken)
  // The settings and two copies: the second update must not put another one aside.
  expect(readdirSync(folder)).toHaveLength(3)
})

test('settings that cannot be written hold until the program ends', () => {
  const report = vi.spyOn(console, 'error').mockImplementation(() => {})
  writeFileSync(file, '')
  // No folder can be made below a plain file, so writing is sure to fail here. The change still
  // holds in memory, and the failure is reported once.
  loadSettings(join(file, 'no folder'))
  expect(updateSettings({ theme: 'dark' }).theme).toBe('dark')
  expect(report).toHaveBeenCalledOnce()
  report.mockRestore()
})
