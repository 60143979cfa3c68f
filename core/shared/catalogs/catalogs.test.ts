/*
 * Holds the translated catalogs to the shape of the English one. Each language in the table is run
 * through the same three tests: its texts keep the placeholders and markup of English, it quotes
 * names in its own way, and exactly the listed texts read the same as in English. What a language
 * may do differently is written down as data in the tables, so a deliberate change to a
 * translation often needs a change here too.
 */
import { describe, expect, test } from 'vitest'
import { CATALOGS } from '../i18n.ts'
import { en, type Catalog } from './en.ts'

type Key = keyof Catalog
/**
 * The English catalog sets both the keys and their order for the other languages.
 */
const KEYS = Object.keys(en) as Key[]

/**
 * Texts that put a `{name}` in quotation marks, checked against the quoted form of each language.
 */
const QUOTED: Key[] = [
  'dialog.saveBeforeClose',
  'dialog.fileExists',
  'dialog.assistantRun',
  'sidebar.editConditions',
  'sidebar.exportFolder',
  'sidebar.deleteGroup',
]

// Names of formats and services, which no language translates; only French says "\bibitem" in words of its own.
const NAMES = `menu.file.exportBibtex menu.file.exportRis menu.file.exportCsv menu.file.exportHtml menu.edit.copyAs.ris
  menu.edit.copyAs.bibitem prefs.html toolbar.macros panel.claude`

/** For each language how it quotes a name, and the further texts that it writes like English. */
const LANGUAGES: Record<string, [quoted: string, likeEnglish: string]> = {
  'zh-Hans': ['“{name}”', ''],
  es: ['“{name}”', 'menu.publication.macros prefs.section.general footer.error detail.triStateNo'],
  hi: ['“{name}”', 'column.citeKey prefs.autofile'],
  ar: ['“{name}”', ''],
  fr: [
    '« {name} »',
    `dialog.ok menu.publication menu.publication.macros column.type prefs.citations prefs.format header.publication
    header.publications panel.annotation detail.citation smart.addCondition`,
  ],
  pt: ['“{name}”', 'dialog.ok menu.publication.macros'],
  ru: ['«{name}»', 'dialog.ok'],
  de: [
    '„{name}“',
    `dialog.ok prefs.theme.system prefs.format prefs.optional prefs.optionalLabel prefs.text prefs.panels toolbar.online
    common.name panel.details fr.inGroup`,
  ],
  ja: ['「{name}」', 'dialog.ok'],
  bn: ['“{name}”', 'column.citeKey prefs.autofile'],
  id: ['“{name}”', 'dialog.ok menu.edit prefs.format prefs.model detail.edit sidebar.folder editor.docTitle view.edit'],
  ur: ['“{name}”', 'column.citeKey prefs.citeKeys'],
  it: [
    '“{name}”',
    'dialog.ok dialog.file menu.file toolbar.online sidebar.smart fr.inGroup detail.triStateNo detail.fileChip',
  ],
  ko: ['“{name}”', ''],
  tr: ['“{name}”', 'menu.edit.copyAs.minimalBibtex prefs.model'],
  vi: ['“{name}”', 'dialog.ok'],
  pl: ['„{name}”', 'dialog.ok dialog.problems prefs.format prefs.model toolbar.online sidebar.folder'],
  uk: ['«{name}»', 'dialog.ok'],
  nl: [
    '“{name}”',
    'window.help dialog.ok menu.help column.type prefs.model toolbar.online panel.details smart.cmp.is fr.inGroup',
  ],
  fa: ['«{name}»', ''],
  th: ['“{name}”', ''],
  sv: [
    '”{name}”',
    `dialog.ok dialog.problems menu.edit.copyAs.minimalBibtex prefs.theme.system prefs.format prefs.text toolbar.online
    sidebar.smart`,
  ],
  el: ['«{name}»', 'dialog.ok'],
  cs: ['„{name}“', 'dialog.ok prefs.model prefs.text toolbar.online'],
  ro: ['„{name}”', 'dialog.ok prefs.section.general prefs.format prefs.model prefs.text toolbar.online'],
  hu: ['„{name}”', 'dialog.ok toolbar.online'],
  da: [
    '“{name}”',
    `dialog.ok dialog.problems menu.edit.find menu.edit.copyAs.minimalBibtex column.type prefs.theme.system prefs.format
    prefs.model toolbar.online panel.annotation detail.citation detail.links sidebar.smart assistant.send smart.match
    fr.find`,
  ],
  fi: ['”{name}”', 'dialog.ok'],
  he: ['„{name}”', ''],
}

/** What a translation keeps of the English text, whatever its words. */
function frame(text: string) {
  // Code spans go first, so that braces and asterisks inside them count neither as placeholders
  // nor as markup.
  const prose = text.replaceAll(/`[^`]*`/g, '')
  // Bold is removed before emphasis is counted, or its double asterisks would be taken for single
  // ones.
  const plain = prose.replaceAll(/\*\*[^*]+\*\*/g, '')
  // For "Use **{name}** or *x*" this gives one placeholder, one bold and one emphasis.
  // Placeholders are sorted because word order differs between languages, whereas code spans must
  // match letter for letter and in order. `lineBreaks` takes in the rest of the line after each
  // break, so that text must equal the English too. `stray` catches markers left without a
  // partner.
  return {
    empty: !text.trim(),
    placeholders: (prose.match(/\{\w+\}/g) ?? []).toSorted(),
    code: text.match(/`[^`]*`/g),
    bold: prose.match(/\*\*[^*]+\*\*/g)?.length ?? 0,
    emphasis: plain.match(/\*[^*]+\*/g)?.length ?? 0,
    stray: plain.replaceAll(/\*[^*]+\*/g, '').match(/[*`]/g),
    lineBreaks: text.match(/\n.*/g),
    ellipsis: text.endsWith('…'),
    blankBefore: text.startsWith(' '),
    blankAfter: text.endsWith(' '),
  }
}

/** Where a language departs from the English frame. */
const DEPARTURES: Record<string, Partial<Record<Key, Partial<ReturnType<typeof frame>>>>> = {
  'zh-Hans': { 'header.savingInline': { blankBefore: false } },
  ja: { 'header.savingInline': { blankBefore: false } },
  fa: { 'prefs.columnsHint': { bold: 4 } },
}

// The languages come from the table above, so a new catalog is covered here once it has an entry
// there.
describe.each(Object.entries(LANGUAGES))('%s:', (code, [quoted, likeEnglish]) => {
  const catalog = CATALOGS[code]!

  test('every text keeps the placeholders, markup and line breaks of English', () => {
    // Compares order as well as presence. A failure ends the test here, before `frame` could be
    // handed a missing text.
    expect(Object.keys(catalog)).toEqual(KEYS)
    // Soft expectations go on after a failure, so one run reports all the texts that differ, by
    // key. A departure replaces just the fields it names: for `fa`, `prefs.columnsHint` must have
    // 4 bold parts and otherwise match English.
    for (const key of KEYS)
      expect.soft(frame(catalog[key]), key).toEqual({ ...frame(en[key]), ...DEPARTURES[code]?.[key] })
  })

  test('names are quoted as the language does', () => {
    // Spanish uses two styles: guillemets in the dialogs and curly quotes in the sidebar.
    for (const key of QUOTED)
      expect.soft(catalog[key], key).toContain(code === 'es' && key.startsWith('dialog.') ? '«{name}»' : quoted)
  })

  test('only texts that the language writes like English are left in English', () => {
    // The lists are template strings that may run over several lines, hence the split at any
    // whitespace.
    const expected = `${NAMES} ${likeEnglish}`.split(/\s+/)
    const same = KEYS.filter(key => catalog[key] === en[key])
    // The check works both ways: an unlisted text left in English fails, and so does a listed one
    // that has since been translated. Filtering `KEYS` puts the expected keys in the same order as
    // `same`, whatever their order in the lists.
    expect(same).toEqual(
      KEYS.filter(key => expected.includes(key) && !(code === 'fr' && key === 'menu.edit.copyAs.bibitem')),
    )
  })
})
