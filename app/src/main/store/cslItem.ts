// An entry as the record that the citation processor formats.

import type { BibItem } from '#core/model/item.ts'
import { languageCode } from '#core/model/language.ts'
import { MONTH_KEYS } from '#core/model/values.ts'
import type { PersonName } from '#core/names/person.ts'
import { toDisplay } from '#core/tex/display.ts'
import { formulasAsText } from '#core/tex/formulas.ts'
import { rewriteAroundMaths } from '#core/tex/maths.ts'
import { collapseWhitespace } from '#core/tex/whitespace.ts'
import { OTHERS, type CslItem, type CslName } from '../render/csl.ts'
import { textOf } from './fields.ts'
import { isFoundBy } from './importReaders.ts'
import { readAbstract } from './noteFields.ts'
import { perEntry } from './state.ts'

const shown = (item: BibItem, field: string): string =>
  formulasAsText(collapseWhitespace(toDisplay(textOf(item, field))))

/** A character, or all that stands in a pair of braces. */
const PIECE = String.raw`(?:[^{}]|\{[^{}]*\})`

/** The braces after it hold its letter: \"{o}, \c {c}. */
const ACCENT = String.raw`\\(?:["'^~=.\x60]|[cvuHkrbdt]) *`

/** What is emphasised in a title, such as the name of a species, and what gets no capitals. */
const KEPT = new RegExp(
  [
    String.raw`\$`, // a formula
    String.raw`\\(?:emph|textit|textsl) *\{(${PIECE}{1,500})\}`, // \emph{E. coli}
    String.raw`\{\\(?:em|it|sl|itshape)(?![a-z]) *(${PIECE}{1,500})\}`, // {\em E. coli}
    String.raw`((?<!${ACCENT}|[\\\p{L}\p{N}])\{\p{Ll}${PIECE}{0,500}\}|<i>[^<]{1,500}<\/i>)`, // {p53}
  ].join('|'),
  'gu',
)

/** What BibLaTeX puts into the quotation marks of the language. */
const QUOTED = new RegExp(String.raw`\\enquote\*? *\{(${PIECE}{1,500})\}`, 'g')

const WHOLE_IN_BRACES = new RegExp(String.raw`^\{(${PIECE}*)\}$`)

/** Many styles write titles with capitals. */
const withoutCapitals = (text: string): string => `<span class="nocase">${text}</span>`

/** The processor would take minutes over thousands of tags, and no real title has them. */
const LONGEST_TAGGED = 10_000

const markKept = (found: string): string =>
  found.replace(KEPT, (_, a?: string, b?: string, part?: string) => withoutCapitals(part ?? `<i>${a ?? b}</i>`))

/** A title as the processor reads it, with tags around what is emphasised and what gets no capitals. */
function titleIn(item: BibItem, field: string): string {
  const text = textOf(item, field).trim().replace(QUOTED, "``$1''")
  if (text.length > LONGEST_TAGGED) return shown(item, field)
  const tagged = rewriteAroundMaths(
    WHOLE_IN_BRACES.exec(text)?.[1] ?? text,
    KEPT,
    found => (found === '$' ? undefined : markKept(found)),
    formula => (/^\p{Ll}/u.test(formulasAsText(formula)) ? withoutCapitals(formula) : formula),
  )
  // In `$n$th` and `{m}RNA` the word goes on.
  return formulasAsText(collapseWhitespace(toDisplay(tagged))).replace(/<\/span>([\p{L}\p{N}]+)/gu, '$1</span>')
}

const stored = (item: BibItem, field: string): string => item.stringValueOfField(field, true).trim()

const CSL_TYPE: Record<string, string> = {
  article: 'article-journal',
  periodical: 'article-journal',
  suppperiodical: 'article-journal',
  review: 'article-journal',
  book: 'book',
  mvbook: 'book',
  commented: 'book',
  collection: 'book',
  mvcollection: 'book',
  reference: 'book',
  mvreference: 'book',
  inbook: 'chapter',
  bookinbook: 'chapter',
  suppbook: 'chapter',
  incollection: 'chapter',
  suppcollection: 'chapter',
  inreference: 'chapter',
  inproceedings: 'paper-conference',
  conference: 'paper-conference',
  proceedings: 'book',
  mvproceedings: 'book',
  phdthesis: 'thesis',
  mastersthesis: 'thesis',
  jurthesis: 'thesis',
  thesis: 'thesis',
  techreport: 'report',
  report: 'report',
  manual: 'book',
  misc: 'document',
  online: 'webpage',
  electronic: 'webpage',
  webpage: 'webpage',
  url: 'webpage',
  software: 'software',
  dataset: 'dataset',
  patent: 'patent',
  unpublished: 'manuscript',
  booklet: 'pamphlet',
}

/** By the type of the entry, and by what BibLaTeX entries hold as their `type`. */
const GENRE: Record<string, string> = {
  phdthesis: 'PhD thesis',
  mastersthesis: "Master's thesis",
  mathesis: "Master's thesis",
  bathesis: "Bachelor's thesis",
  candthesis: 'Candidate thesis',
  techreport: 'Technical report',
  resreport: 'Research report',
}

/** Styles number editions themselves. */
const EDITIONS = 'first second third fourth fifth sixth seventh eighth ninth tenth'.split(' ')

const inTable = (table: Record<string, string>, key: string): string | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined

const withoutEmpty = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value && (value as string).length !== 0)) as T

function toCslName({ last, first, von, jr, name }: PersonName): CslName {
  const parts = { given: toDisplay(first), 'non-dropping-particle': toDisplay(von), suffix: toDisplay(jr) }
  return withoutEmpty(last ? { family: toDisplay(last), ...parts } : { ...parts, literal: toDisplay(name) })
}

function cslNames(item: BibItem, field: 'Author' | 'Editor' | 'Translator'): CslName[] {
  const { authors, hasOthers } = item.parsedAuthorField(field, true)
  return [...authors.map(toCslName), ...(hasOthers && authors.length ? [OTHERS] : [])]
}

/** With one sign between them: a title may end with its own. */
export const joinTitles = (first: string, sign: ':' | '.', second: string): string =>
  `${first}${/[:.?!]$/.test(first) ? '' : sign} ${second}`

/** A title with BibLaTeX's subtitle, which may stand in the title as well. That of a parent belongs to its own title. */
export function fullTitle(item: BibItem, title: string, subtitle: string, read = titleIn): string {
  const main = read(item, title)
  const sub = item.isFieldInherited(subtitle) && !item.isFieldInherited(title) ? '' : read(item, subtitle)
  return !main || !sub || main.toLowerCase().endsWith(sub.toLowerCase()) ? main : joinTitles(main, ':', sub)
}

/** The title of a volume after that of the whole work, with which it may begin itself. */
function withMainTitle(item: BibItem, title: string): string {
  const main = fullTitle(item, 'Maintitle', 'Mainsubtitle')
  if (!main || !title) return main || title
  return title.toLowerCase().startsWith(main.toLowerCase()) ? title : joinTitles(main, '.', title)
}

/** Its booktitle is for its papers, which inherit it. */
export const isWholeBook = (item: BibItem): boolean => inTable(CSL_TYPE, item.type) === 'book'

const isPart = (type: string): boolean => type === 'chapter' || type === 'paper-conference'

/** What the work appeared in. A book's papers may only name the book. */
function containerOf(item: BibItem, type: string, title: string): string {
  if (isWholeBook(item)) return ''
  const takesBooks = isPart(type) && item.rawValueOfField('Booktitle') === undefined
  const parent = takesBooks ? item.crossrefParent() : undefined
  const container =
    shown(item, 'Journal') ||
    fullTitle(item, 'Booktitle', 'Booksubtitle') ||
    (parent ? fullTitle(parent, 'Title', 'Subtitle') : '')
  const other = [title, titleIn(item, 'Title')].includes(container) ? '' : container
  return isPart(type) ? withMainTitle(item, other) : other
}

/** What BibLaTeX prints for them in the language of the document. */
const SERIES: Record<string, string> = { newseries: 'New Series', oldseries: 'Old Series' }

/** The journal with its series, such as "Series B", unless that is only a number: some styles run it into the volume. */
function withSeries(journal: string, series: string): string {
  if (/^\d*$/.test(series)) return journal
  const named = new RegExp(String.raw`(?<![\p{L}\p{N}])${RegExp.escape(series)}(?![\p{L}\p{N}])`, 'iu')
  return named.test(journal) ? journal : [journal, series].filter(Boolean).join(', ')
}

/** Small words that English names of journals don't have. */
const FOREIGN_WORDS = new Set(
  `d das de degli dei del della delle den der des di die do dos du e el en et het i im l la las le les los och og
  sur und van voor vom von y zur`.split(/\s+/),
)

/** A tag around a quotation mark without its other half, as in `Jahrb"ucher`, would be printed. */
const BETWEEN_LONE_QUOTES = /(?:(?<!\S)["“][^"“”]*"|[^"])+/g

/** Only English names get capitals, and of these none that begins with a small letter on purpose: `npj Climate`. */
function withOwnCapitals(journal: string): string {
  const isForeign = /(?![a-z])\p{L}/iu.test(journal) || journal.split(/[\s'’]+/).some(word => FOREIGN_WORDS.has(word))
  const keepsItsOwn = isForeign || /^(?!the )\p{Ll}+ [\p{Lu}\d]/u.test(journal)
  return keepsItsOwn && journal.length <= LONGEST_TAGGED
    ? journal.replace(BETWEEN_LONE_QUOTES, part => withoutCapitals(part))
    : journal
}

/** The kind of a work that has no kind of its own in the style. Other entries hold all sorts of things as their type. */
function genreOf(item: BibItem, type: string): string {
  if (item.type !== 'manual' && !['thesis', 'report', 'document', 'webpage'].includes(type)) return ''
  const given = shown(item, 'Type')
  return inTable(GENRE, given.toLowerCase()) ?? (given || inTable(GENRE, item.type) || '')
}

/** BibLaTeX's field, and what publishers have for it. */
const ARTICLE_NUMBERS = ['Eid', 'Articleno']
/** Databases also number papers that have pages: nobody else knows those numbers. */
const DATABASE_NUMBERS = ['Article-Number', 'Art_number']

/** What a paper has instead of pages, or beside its own count of them. */
export function articleNumberOf(item: BibItem): string {
  const fields = isFoundBy(shown(item, 'Pages')) ? ARTICLE_NUMBERS : [...ARTICLE_NUMBERS, ...DATABASE_NUMBERS]
  return fields.map(field => shown(item, field)).find(Boolean) ?? ''
}

/** How many pages a whole work has: `xvi+496`. */
const SIZE = /\d ?pp?\.?$|\+ ?\d/

/** `1--5,9` → `1–5, 9`, as the processor knows lists. A comma may also stand in a number: `10,123--10,135`. */
function pagesOf(item: BibItem, container: string): string {
  const pages = shown(item, 'Pages').replaceAll('--', '–')
  if (!container && SIZE.test(pages)) return ''
  return /^\d{1,3},\d{3}(?:–\d{1,3},\d{3})?$/.test(pages) ? pages : pages.replace(/,(?=\S)/g, ', ')
}

/** A number counts within the journal, for itself, or within the series. */
function numberOf(
  item: BibItem,
  type: string,
  series: string,
): Pick<CslItem, 'issue' | 'number' | 'collection-number'> {
  const number = shown(item, 'Number')
  if (type === 'article-journal') {
    // Some styles have a place of its own for the number of an article. Pages such as 12:1–12:15 begin with it.
    const articleNumber = articleNumberOf(item)
    const isInPages = shown(item, 'Pages').startsWith(`${articleNumber}:`)
    return { issue: number || shown(item, 'Issue'), number: isInPages ? '' : articleNumber }
  }
  if (series && type !== 'report' && type !== 'patent') return { 'collection-number': number }
  return isPart(type) ? { issue: number } : { number }
}

function editionOf(item: BibItem): string {
  const edition = shown(item, 'Edition')
  const ordinal = edition.replace(/\s+ed(?:ition|n)?\.?$/i, '').toLowerCase()
  const number = EDITIONS.indexOf(ordinal) + 1 || Number(/^(\d+)(?:st|nd|rd|th)?$/.exec(ordinal)?.[1])
  return number ? String(number) : edition
}

/** `2019-05-12`, `2019-05` or `2019` at the beginning of a date, as numbers. */
function datePartsOf(date: string): number[] {
  const [, year, month, day] = /^(-?\d{4})(?:-(0[1-9]|1[0-2])(?:-(\d\d))?)?(?!\d)/.exec(date.trim()) ?? []
  const parts = [year, month, day].filter(Boolean).map(Number)
  if (parts[0]! < 0) parts[0]!-- // BibLaTeX counts a year 0: -0043 is 44 BC.
  return parts
}

/** `July`, `8 July`, `7` or `jul` with a day of its own, as numbers. No numbers for `Spring` or `January/February`. */
function monthAndDayOf(item: BibItem): number[] {
  const text = shown(item, 'Month')
  const names = text.match(/\p{L}{3,}/gu) ?? []
  const months = names.length
    ? names.map(name => MONTH_KEYS.indexOf(name.slice(0, 3).toLowerCase()) + 1)
    : [Number(text)]
  const month = months.length === 1 ? months[0]! : 0
  if (!(month >= 1 && month <= 12)) return []
  const days = `${names.length ? text : ''} ${shown(item, 'Day')}`.match(/\d+/g) ?? []
  const day = days.length === 1 ? Number(days[0]) : 0
  return day >= 1 && day <= 31 ? [month, day] : [month]
}

/** The end of `1909--1949`, `1909--49` or `1909/49`. The second number of `2010-05` and `2010/11` may be a month. */
function lastYearOf(years: string): number | undefined {
  const [, first, sign, last] = /^(\d{4})\s*([/–-])\s*(\d{1,2}|\d{4})$/.exec(years) ?? []
  if (!first || !last || (sign !== '–' && Number(last) <= 12)) return undefined
  const year = Number(first.slice(0, -last.length) + last)
  return year > Number(first) ? year : undefined
}

function issuedIn(item: BibItem): CslItem['issued'] {
  const text = shown(item, 'Year')
  if (!text) return undefined
  const year = datePartsOf(text)[0] ?? Number(text)
  if (Number.isNaN(year)) return { literal: text } // `in press`, `44 BC`
  const dates = stored(item, 'Date').split('/').map(datePartsOf)
  if (dates[0]![0] === year) return { 'date-parts': dates.filter(date => date.length) }
  const lastYear = lastYearOf(text)
  return { 'date-parts': lastYear ? [[year], [lastYear]] : [[year, ...monthAndDayOf(item)]] }
}

function dateIn(item: BibItem, ...fields: string[]): CslItem['accessed'] {
  const date = fields.map(field => shown(item, field)).find(Boolean) ?? ''
  const parts = datePartsOf(date)
  return parts.length ? { 'date-parts': [parts] } : date ? { literal: date } : undefined
}

/** BibTeX has no field for an address: people write it into `howpublished`. */
function addressIn(howPublished: string): string {
  const [, inCommand, plain] = /\\url\s*\{([^{}]+)\}|(https?:\/\/[^\s{}]+[^\s{}.,;])/.exec(howPublished) ?? []
  return (inCommand ?? plain ?? '').trim()
}

const ARXIV_NUMBER =
  /^(?:(?:arxiv|corr|preprint|e-prints?)[\s:,]*)*(?:abs\/)?(\d{4}\.\d{4,5}(?:v\d+)?|[a-z-]+(?:\.[a-z]{2})?\/\d{7}(?:v\d+)?)(?:\s*\[[\w.-]+\])?$/i

/** Search engines have it as a journal: `arXiv preprint arXiv:1706.03762`, or `CoRR` with the volume `abs/1706.03762`. */
const ARXIV_AS_JOURNAL = /^(?:arxiv\b|corr$)/i

function arxivNumberOf(item: BibItem, container: string): string | undefined {
  const archive = stored(item, 'Archiveprefix') || stored(item, 'Eprinttype')
  const eprint = /^(?:arxiv)?$/i.test(archive) ? stored(item, 'Eprint') : ''
  const places = [eprint, ...(ARXIV_AS_JOURNAL.test(container) ? [container, stored(item, 'Volume')] : [])]
  return places.map(place => ARXIV_NUMBER.exec(place)?.[1]).find(Boolean)
}

/** Types of works that may have appeared on arXiv alone. */
const MAYBE_PREPRINT = new Set(['article-journal', 'document', 'webpage', 'manuscript'])

export function toCslItem(item: BibItem): CslItem {
  const type = inTable(CSL_TYPE, item.type) ?? 'document'
  const givenSeries = shown(item, 'Series')
  const series = inTable(SERIES, givenSeries.toLowerCase()) ?? givenSeries
  const address = addressIn(stored(item, 'Howpublished'))
  const url = stored(item, 'Url') || address
  const publishers = ['Publisher', 'School', 'Institution', 'Organization', ...(address ? [] : ['Howpublished'])]
  if (item.type === 'unpublished') publishers.push('Note') // BibTeX prints it.
  const title = fullTitle(item, 'Title', 'Subtitle')
  const isArticle = type === 'article-journal'
  const container = containerOf(item, type, title)
  const doi = stored(item, 'Doi')
  const arxivNumber = arxivNumberOf(item, container)
  return withoutEmpty<CslItem>({
    id: item.citeKey || item.id,
    type,
    title: isPart(type) ? title : withMainTitle(item, title),
    'container-title': isArticle ? withOwnCapitals(withSeries(container, series)) : container,
    'collection-title': isArticle ? '' : series,
    edition: editionOf(item),
    version: shown(item, 'Version'),
    genre: genreOf(item, type),
    volume: shown(item, 'Volume'),
    ...numberOf(item, type, series),
    page: pagesOf(item, container) || articleNumberOf(item),
    publisher: publishers.map(field => shown(item, field)).find(text => text && text !== url) ?? '',
    'publisher-place': shown(item, 'Address'),
    DOI: doi,
    URL: url || (arxivNumber && !doi ? `https://arxiv.org/abs/${arxivNumber}` : ''),
    language: languageCode(shown(item, 'Langid')) ?? languageCode(shown(item, 'Language')) ?? '',
    abstract: toDisplay(readAbstract(item)),
    author: cslNames(item, 'Author'),
    editor: cslNames(item, 'Editor'),
    translator: cslNames(item, 'Translator'),
    issued: issuedIn(item),
    'original-date': dateIn(item, 'Origdate'),
    accessed: dateIn(item, 'Urldate', 'Lastchecked'),
    // What appeared elsewhere too is cited from there.
    ...(arxivNumber &&
      (!container || ARXIV_AS_JOURNAL.test(container)) &&
      MAYBE_PREPRINT.has(type) && {
        type: 'article',
        number: `arXiv:${arxivNumber}`,
        publisher: 'arXiv',
        'container-title': '',
        volume: '',
        issue: '',
        page: '',
      }),
  })
}

export const cslItemOf = perEntry(toCslItem)
