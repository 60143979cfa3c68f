/*
 * Checks how a language is picked, how a key becomes a text, and which texts the program still
 * names. The first tests call resolveLocale and makeT directly and share no state. The last one
 * reads the source files themselves, so adding or dropping the use of a key there can change its
 * result.
 */
import { globSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { ENGLISH, LOCALES, makeT, resolveLocale } from './i18n.ts'

// Cut to two letters, 'fil' would become the code of Finnish, so it needs its own rule; 'zh-TW'
// becomes 'zh', which is no offered code, and ends in English.
test.each([
  ['system', 'pt-BR', 'pt'],
  ['xx', 'de-AT', 'de'],
  ['fr', 'en', 'fr'],
  ['', undefined, 'en'],
  ['system', 'zh-Hans', 'zh-Hans'],
  ['system', 'zh', 'zh-Hans'],
  ['system', 'zh-CN', 'zh-Hans'],
  ['system', 'zh-Hans-SG', 'zh-Hans'],
  ['system', 'zh-TW', 'en'],
  ['system', 'zh-Hant-HK', 'en'],
  ['system', 'fi-FI', 'fi'],
  ['system', 'fil', 'en'],
  ['system', 'fil-PH', 'en'],
])('the setting "%s" on a system in %s gives %s', (setting, system, code) => {
  expect(resolveLocale(setting, system)).toBe(code)
})

test('placeholders are filled once, and only by parameters that are there', () => {
  const t = makeT('en')
  expect(t('footer.rowsOf')).toBe('{filtered} of {total} rows')
  expect(t('footer.rowsOf', { filtered: 0 })).toBe('0 of {total} rows')
  // A value that looks like a placeholder, or like the '$&' of String.replace, must come out as it
  // is.
  expect(t('footer.rowsOf', { filtered: '{total}', total: '$&' })).toBe('{total} of $& rows')
})

test('keys are named as they are on the keyboard', () => {
  expect(makeT('en', true)('prefs.autosaveHint')).toContain('Undo (⌘Z) / Redo (⇧⌘Z)')
  expect(makeT('en')('prefs.autosaveHint')).toContain('Undo (Ctrl+Z) / Redo (Ctrl+Shift+Z)')
  for (const { code } of LOCALES)
    for (const key of ['header.unsaved', 'welcome.hint', 'prefs.autosaveHint', 'prefs.assistantHint'] as const)
      expect(makeT(code)(key)).not.toMatch(/[⌘⇧]/)
})

test('every language shows English where it has no text of its own', () => {
  expect(LOCALES).toHaveLength(30)
  for (const { code } of LOCALES) expect(makeT(code)('save.overwrite')).toBe('Overwrite')
})

test('every text is shown somewhere, but for ten that only the catalogs hold', () => {
  // The paths are relative to the working directory, which has to be the one holding app and core.
  const code = globSync('{app/src,core}/**/*.{ts,tsx}', { exclude: ['**/catalogs/*', '**/*.test.*'] })
    .map(file => readFileSync(file, 'utf8'))
    .join()
  // Some keys are put together: `prefs.theme.${theme}`
  const families = [...code.matchAll(/`([a-zA-Z]+(?:\.[a-zA-Z]+)+\.)\$\{\w+\}`/g)].map(([, family]) => family!)
  const named = new Set([...code.matchAll(/(['"])([\w.]+)\1/g)].map(([, , text]) => text!))
  const unused = Object.keys(ENGLISH).filter(key => !named.has(key) && !families.some(each => key.startsWith(each)))
  expect(unused.sort()).toEqual([
    'batch.delete',
    'detail.loading',
    'fr.invalidPattern',
    'menu.help',
    'prefs.leaveEmptyDefault',
    'prefs.loadPreset',
    'prefs.loadPresetAria',
    'prefs.reset',
    'prefs.resetTitle',
    'window.texPreview',
  ])
})
