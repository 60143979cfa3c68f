// Entries as text for other programs: BibTeX, RIS, CSV, an HTML page, and whatever a user's template makes of them.

import { TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import { withoutResolver } from '#core/model/doi.ts'
import { BOOKTITLE_DUP_TYPES, type BibItem } from '#core/model/item.ts'
import { splitList } from '#core/model/lists.ts'
import type { ExportFormat } from '#core/shared/contract.ts'
import { OTHERS, splitNameList } from '#core/names/person.ts'
import { toDisplay } from '#core/tex/display.ts'
import { charactersInFormulas, formulasAsText } from '#core/tex/formulas.ts'
import { asBibtex, exportBibtex, exportMinimalBibtex } from './bibtexExport.ts'
import { articleNumberOf, fullTitle, isWholeBook } from './cslItem.ts'
import { otherForm, shownText, textOf } from './fields.ts'
import { risName } from './foreignNames.ts'
import { publisherField } from './importReaders.ts'
import { compileTemplate } from '../render/panels.ts'
import { serializeDocument } from './saving.ts'
import type { DocumentState } from './state.ts'

/** Tables and other bibliography programs take ranges as they are stored: `12--34`. */
const pagesOf = (item: BibItem): string => shownText(item, 'Pages').replaceAll('–', '--')

/**
 * The order of the fields is their precedence: the first one with any text wins, and with none the
 * answer is an empty string, which RIS then leaves out.
 */
const either = (item: BibItem, ...fields: string[]): string =>
  fields.map(field => shownText(item, field)).find(Boolean) ?? ''

/**
 * Passing `shownText` as the reader gives both parts in display form on one line, inherited where
 * need be. Title `B` with subtitle `On b` becomes `B: On b`.
 */
const wholeTitle = (item: BibItem): string => fullTitle(item, 'Title', 'Subtitle', shownText)

/** What the work appeared in. A chapter may only name its book, whose title is not its own; a whole book is in nothing. */
function venueOf(item: BibItem): string {
  // The test is for a missing Booktitle, not an empty one: `booktitle = {}` counts as given and
  // keeps the parent's title from standing in.
  const namesBook = BOOKTITLE_DUP_TYPES.has(item.type) && item.rawValueOfField('Booktitle') === undefined
  const parent = namesBook ? item.crossrefParent() : undefined
  const venue =
    shownText(item, 'Journal') ||
    fullTitle(item, 'Booktitle', 'Booksubtitle', shownText) ||
    (parent ? wholeTitle(parent) : '')
  // A venue that repeats the entry's own title is dropped. The title is compared with and without
  // its subtitle, so title `P`, subtitle `Q` and booktitle `P` give no venue, although the whole
  // title is `P: Q`.
  return [wholeTitle(item), shownText(item, 'Title')].includes(venue) ? '' : venue
}

/** `others` stands for further people, who have no names: readers want to know of them, other programs don't. */
const authorList = (item: BibItem, others = ''): string[] =>
  splitNameList(textOf(item, 'Author'))
    .map(name => (name === OTHERS ? others : toDisplay(name)))
    .filter(Boolean)

// ---- Templates

/** What an export template sees. */
export interface TemplateContext {
  title: string
  /**
   * Counts the entries in this context, after any limit, not those of the document.
   */
  count: number
  entries: TemplateEntry[]
}

interface TemplateEntry {
  citeKey: string
  type: string
  /**
   * Has no key for a field whose shown text is empty, nor for the records of attached files.
   */
  fields: Record<string, string>
  authors: string[]
  authorsText: string
  title: string
  year: string
  venue: string
  volume: string
  pages: string
  /**
   * Without a resolver, so a template that wants a link has to add one.
   */
  doi: string
}

function templateEntry(item: BibItem): TemplateEntry {
  // Without a prototype, a field called `constructor` is a key like others, and asking for a name
  // that isn't there finds nothing inherited.
  const fields = Object.create(null) as Record<string, string>
  for (const name of item.fieldNames()) {
    if (TMRL_FILE_RE.test(name)) continue
    // Notes and abstracts keep their lines.
    const value = otherForm(name) ? toDisplay(textOf(item, name)).trim() : shownText(item, name)
    if (value) fields[name] = value
  }
  const authors = authorList(item, 'et al.')
  return {
    citeKey: item.citeKey,
    type: item.type,
    fields,
    authors,
    authorsText: authors.join(', '),
    title: wholeTitle(item),
    year: shownText(item, 'Year'),
    venue: isWholeBook(item) ? '' : venueOf(item),
    volume: shownText(item, 'Volume'),
    pages: shownText(item, 'Pages') || articleNumberOf(item),
    doi: withoutResolver(shownText(item, 'Doi')), // templates put the resolver in front
  }
}

function contextOf(items: readonly BibItem[], title: string): TemplateContext {
  const entries = items.map(templateEntry)
  return { title, count: entries.length, entries }
}

/**
 * Each part brings its own punctuation inside its `if`, so a missing one leaves no stray dots or
 * brackets. Volume and pages sit within the venue's block and don't appear without it. The values
 * must be escaped when they are filled in: `exportHtml` looks for formulas between a `>` and the
 * next `<`, and a bare bracket in a title would upset that.
 */
const HTML_TEMPLATE = `<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>{{title}}</title>
<style>
body { max-width: 820px; margin: 2rem auto; padding: 0 1rem; font: 15px/1.5 system-ui, sans-serif; }
.ref { padding-left: 2rem; text-indent: -2rem; }
.authors { font-weight: 600; }
.venue { font-style: italic; }
.key { color: #666; font: 12px ui-monospace, monospace; }
.count { color: #666; }
</style>
</head>
<body>
<h1>{{title}} <span class="count">({{count}})</span></h1>
{{#each entries}}
<p class="ref">{{#if authorsText}}<span class="authors">{{authorsText}}</span> {{/if}}{{#if year}}({{year}}). {{/if}}{{#if title}}<span class="title">{{title}}</span>. {{/if}}{{#if venue}}<span class="venue">{{venue}}</span>{{#if volume}}, {{volume}}{{/if}}{{#if pages}}, {{pages}}{{/if}}. {{/if}}{{#if doi}}<a href="https://doi.org/{{doi}}">https://doi.org/{{doi}}</a> {{/if}}<span class="key">[{{citeKey}}]</span></p>
{{/each}}
</body>
</html>
`

/** Nothing sets formulas there, unlike where a user's template may lead. */
export const exportHtml = (items: readonly BibItem[], title = 'Bibliography'): string =>
  compileTemplate(HTML_TEMPLATE)(contextOf(items, title)).replace(/>[^<]+/g, formulasAsText)

// ---- RIS and CSV

const RIS_TYPE: Record<string, string> = {
  article: 'JOUR',
  book: 'BOOK',
  inbook: 'CHAP',
  incollection: 'CHAP',
  inproceedings: 'CPAPER',
  conference: 'CPAPER',
  proceedings: 'CONF',
  phdthesis: 'THES',
  mastersthesis: 'THES',
  thesis: 'THES',
  techreport: 'RPRT',
  report: 'RPRT',
  unpublished: 'UNPB',
}

function risPages(item: BibItem): [string, string][] {
  const pages = pagesOf(item)
  // Both ends must be digits only, with one or more dashes between them. The minus sign is listed
  // by itself because it doesn't belong to the dash class `Pd`. `12 -- 34` gives 12 and 34;
  // `12:1--12:14` and `e1234` don't match, and the empty array then leaves both ends undefined.
  const [, first, last] = /^(\d+)\s*[\p{Pd}−]+\s*(\d+)$/u.exec(pages) ?? []
  // Without a range, all of the text goes into SP, or else the article number. If that is empty
  // too, `exportRis` drops the pair.
  return first && last
    ? [
        ['SP', first],
        ['EP', last],
      ]
    : [['SP', pages || articleNumberOf(item)]]
}

/**
 * Unlike `authorList`, this hands over the names as they are stored, not in display form, and
 * leaves their conversion to `risName`.
 */
const risNames = (item: BibItem, field: string): string[] =>
  splitNameList(textOf(item, field))
    .filter(name => name !== OTHERS)
    .map(risName)

/**
 * Builds a list of tag and value pairs for each entry, empty values included, and filters them in
 * one place at the end. No entries give an empty string.
 */
export function exportRis(items: readonly BibItem[]): string {
  const lines = items.flatMap(item => {
    // The order here is the order in the output, with TY first to open the record. `hasOwn` keeps
    // a type such as `constructor` from picking up an inherited member, so it becomes GEN. For PB,
    // the field that belongs to the type goes first: a techreport with institution `I` and
    // publisher `P` exports `I`.
    const tags: [string, string][] = [
      ['TY', (Object.hasOwn(RIS_TYPE, item.type) && RIS_TYPE[item.type]) || 'GEN'],
      ...risNames(item, 'Author').map((name): [string, string] => ['AU', name]),
      ...risNames(item, 'Editor').map((name): [string, string] => ['A2', name]),
      ['TI', wholeTitle(item)],
      ['T2', venueOf(item)],
      ['T3', shownText(item, 'Series')],
      ['PY', shownText(item, 'Year')],
      ['VL', shownText(item, 'Volume')],
      ['IS', shownText(item, 'Number')],
      ...risPages(item),
      ['ET', shownText(item, 'Edition')],
      ['PB', either(item, publisherField(item.type), 'Publisher', 'School', 'Institution')],
      ['CY', shownText(item, 'Address')],
      ['SN', either(item, 'Isbn', 'Issn')],
      ['DO', shownText(item, 'Doi')],
      ['UR', shownText(item, 'Url')],
      ['AB', shownText(item, 'Abstract')],
      ...splitList(shownText(item, 'Keywords')).map((keyword): [string, string] => ['KW', keyword]),
      ['ID', item.citeKey],
    ]
    // ER is added after the filter, which would otherwise remove it for having no value. The empty
    // string behind it becomes the blank line between records.
    return [
      ...tags.filter(([, value]) => value).map(([tag, value]) => `${tag}  - ${charactersInFormulas(value)}`),
      'ER  - ',
      '',
    ]
  })
  return lines.join('\n')
}

/**
 * Has to match the order of the cells in `exportCsv`, which nothing checks: a new column needs a
 * change in both places. Journal holds whatever `venueOf` finds, so it may be the title of a book.
 */
const CSV_COLUMNS = 'Cite Key,Type,Authors,Title,Year,Journal,Volume,Pages,Publisher,DOI'

/**
 * Quotes are doubled inside a quoted cell, so `A, "b"` becomes `"A, ""b"""`. Text without a comma,
 * quote or line break stays bare.
 */
const csvCell = (text: string): string => (/[",\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text)

export function exportCsv(items: readonly BibItem[]): string {
  // Quoting comes last, after formulas have become characters, so that it judges the text that is
  // really written.
  const rows = items.map(item =>
    [
      item.citeKey,
      item.type,
      authorList(item).join('; '),
      wholeTitle(item),
      shownText(item, 'Year'),
      venueOf(item),
      shownText(item, 'Volume'),
      pagesOf(item),
      ...['Publisher', 'Doi'].map(field => shownText(item, field)),
    ]
      .map(cell => csvCell(charactersInFormulas(cell)))
      .join(','),
  )
  return `${[CSV_COLUMNS, ...rows].join('\n')}\n`
}

// ---- Of a document

/** The entries of the ids, in their order, or all of them. */
const chosen = ({ library, itemsById }: DocumentState, itemIds?: string[]): readonly BibItem[] =>
  itemIds ? itemIds.flatMap(id => itemsById.get(id) ?? []) : library.items

/** The entry alone, with the macros that it uses. */
export const entryText = (state: DocumentState, itemId: string): string => asBibtex(state, chosen(state, [itemId]))

/**
 * Takes what follows the last slash or backslash, less a `.bib` in any case: `/l/Thesis.BIB` gives
 * `Thesis`. The lazy group is what leaves the suffix to the second one. An empty name falls back
 * to `Bibliography`.
 */
const titleOf = ({ path }: DocumentState): string => /([^/\\]*?)(\.bib)?$/i.exec(path)?.[1] || 'Bibliography'

/**
 * Without ids it exports the whole document; with an empty list it exports no entries, so a caller
 * must not pass one to mean everything.
 */
export function exportText(state: DocumentState, format: ExportFormat, itemIds?: string[]): string {
  const items = chosen(state, itemIds)
  switch (format) {
    case 'bibtex':
      // The whole document is written by `serializeDocument`. A choice of entries goes through
      // `exportBibtex`, which also gathers the parents, macros and preambles they depend on.
      return itemIds ? exportBibtex(state, items) : serializeDocument(state)
    case 'bibtex-minimal':
      return exportMinimalBibtex(state, items)
    case 'ris':
      return exportRis(items)
    case 'csv':
      return exportCsv(items)
    case 'html':
      return exportHtml(items, titleOf(state))
    default:
      // `satisfies never` stops the type check as soon as a format is added to `ExportFormat`
      // without a case here; the error itself is for values that get past the types.
      throw new Error(`Export format "${String(format satisfies never)}" is not supported yet.`)
  }
}

export function templateContext(
  state: DocumentState,
  { itemIds, limit }: { itemIds?: string[]; limit?: number } = {},
): TemplateContext {
  // Unlike in `exportText`, an empty list means all entries here.
  const items = chosen(state, itemIds?.length ? itemIds : undefined)
  // Cutting before `contextOf` spares the work for entries beyond the limit and makes `count`
  // agree with what is listed. No limit keeps them all.
  return contextOf(items.slice(0, limit), titleOf(state))
}
