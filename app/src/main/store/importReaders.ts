// Reads RIS and EndNote text, tagged or XML, into records shaped like BibTeX entries. Lines, tags and elements that are
// not known are passed over.

import { plainDoi } from '#core/model/doi.ts'
import { BOOKTITLE_DUP_TYPES } from '#core/model/item.ts'
import { splitList } from '#core/model/lists.ts'
import { ENGLISH_MONTHS, MONTH_KEYS } from '#core/model/values.ts'
import { ATTRIBUTE, child, listed, readXml, xmlText } from '#core/shared/xml.ts'
import { joinNames } from './foreignNames.ts'

export interface ImportRecord {
  entryType: string
  /** By BibTeX field name. */
  fields: Record<string, string>
}

const typeIn = (table: Record<string, string>, label: string): string =>
  Object.hasOwn(table, label) ? table[label]! : 'misc'

const lastYear = (text: string): string => text.match(/\d{4}/g)?.at(-1) ?? text
const numberField = (text: string): string => (/^\d{4}-\d{3}[\dx]$/i.test(text) ? 'Issn' : 'Isbn')

/** The first range of pages, as BibTeX writes it. */
const normPages = (text: string): string => text.replace(/(\d)\s*[-–—]\s*(\d)/, '$1--$2')

/** Addresses are not wrapped: what follows is another one, or something else. */
const firstLine = (text: string): string => text.split('\n', 1)[0]!

const PUBLISHER_FIELDS = new Map([
  ['phdthesis', 'School'],
  ['mastersthesis', 'School'],
  ['techreport', 'Institution'],
  ['thesis', 'Institution'],
  ['report', 'Institution'],
])

/** Where BibTeX looks for whom other programs call the publisher. */
export const publisherField = (entryType: string): string => PUBLISHER_FIELDS.get(entryType) ?? 'Publisher'

/** What a work appeared in. A whole book can only be one of a series. */
const containerFields = (entryType: string, container: string, series: string): Record<string, string> =>
  entryType === 'book'
    ? { Series: series || container }
    : { [entryType === 'article' ? 'Journal' : 'Booktitle']: container, Series: series }

/** What stands in TeX for the tags that publishers put into titles. */
const TEX_OF_TAG: Record<string, [start: string, end: string]> = {
  i: ['\\emph{', '}'],
  em: ['\\emph{', '}'],
  sub: ['$_{', '}$'],
  sup: ['$^{', '}$'],
}

/** `<i>E. coli</i> in CO<sub>2</sub>` → `\emph{E. coli} in CO$_{2}$` */
const withoutTags = (title: string): string =>
  title.replace(/<(i|em|sub|sup)>([^<>{}$]+)<\/\1>/gi, (_, tag: string, text: string) =>
    TEX_OF_TAG[tag.toLowerCase()]!.join(text),
  )

const unwrapped = (text: string): string => text.replace(/(?<!\s)\s*\n\s*/g, ' ')

/** With those fields that have a text, in one line each. Abstracts keep theirs. */
function recordOf(entryType: string, fields: Record<string, string>): ImportRecord {
  const given = Object.entries({ ...fields, Title: withoutTags(fields.Title ?? '') }).filter(([, text]) => text)
  const inOneLine = given.map(([name, text]) => [name, name === 'Abstract' ? text : unwrapped(text)])
  return { entryType, fields: Object.fromEntries(inOneLine) as Record<string, string> }
}

// ---- Tagged lines

type TaggedValue = [tag: string, value: string]

/** Further lines continue a value. What the pattern finds without a tag is passed over, with the lines behind it. */
function taggedValues(text: string, pattern: RegExp): TaggedValue[] {
  const values: TaggedValue[] = []
  for (const line of text.split(/\r?\n/)) {
    const found = pattern.exec(line)
    if (found) values.push([found[1] ?? '', found[2] ?? ''])
    else if (values.length) values.at(-1)![1] += `\n${line.trim()}`
  }
  return values
}

/** Finds what a record has for some tags: everything in its order, or only the last. */
function finderIn(record: TaggedValue[]) {
  const all = (...tags: string[]) =>
    record.flatMap(([tag, value]) => (tags.includes(tag) && value.trim() ? value.trim() : []))
  return { all, last: (...tags: string[]) => all(...tags).at(-1) ?? '' }
}

/** Some programs write each keyword on a line of its own. */
const joinKeywords = (values: string[]): string => splitList(values.join('\n').replaceAll('\n', ';')).join(', ')

// ---- RIS

const RIS_TYPES: Record<string, string> = {
  JOUR: 'article',
  EJOUR: 'article',
  MGZN: 'article',
  NEWS: 'article',
  BOOK: 'book',
  EBOOK: 'book',
  EDBOOK: 'book',
  CHAP: 'incollection',
  ECHAP: 'incollection',
  CPAPER: 'inproceedings',
  CONF: 'inproceedings',
  THES: 'phdthesis',
  RPRT: 'techreport',
  UNPB: 'unpublished',
}

/** What is found by its day alone. */
const DATED = new Set(['NEWS', 'MGZN', 'PCOMM'])

/** `1912/04/16/` and `1912 Apr 16` → `April 16`; what isn't a month stays as it is: `1912///Spring` → `Spring` */
function monthAndDayOf(date: string): string {
  const [, given = '', day] = /^\d{4}[\s/-](\d\d?|[a-z]{3,})\.?(?:[\s/-](\d\d?)?)?(?:[/T].*)?$/i.exec(date) ?? []
  const month = ENGLISH_MONTHS[(Number(given) || MONTH_KEYS.indexOf(given.slice(0, 3).toLowerCase()) + 1) - 1]
  if (month) return [month, Number(day)].filter(Boolean).join(' ')
  const withoutYear = date.replace(/(?<![\s,/])[\s,/]*\b\d{4}\b[\s,/]*/, '')
  return /\p{L}/u.test(withoutYear) ? withoutYear : ''
}

/** A copied title may hold a line separator (U+2028), which "." doesn't match. */
const RIS_LINE = /^([A-Z][A-Z0-9]) {2}- ?([^\r]*)$|^[A-Z][A-Z0-9] +-/

export function parseRis(text: string): ImportRecord[] {
  const records: TaggedValue[][] = []
  let open: TaggedValue[] | undefined
  for (const line of taggedValues(text, RIS_LINE)) {
    if (line[0] === 'TY') records.push((open = []))
    if (line[0] === 'ER') open = undefined
    open?.push(line)
  }
  return records.map(risRecord)
}

/** Whether the pages tell where a paper stands. Of papers that have only a number, each begins with page 1. */
export const isFoundBy = (pages: string): boolean => /^(?!1\b)./.test(pages)

function risRecord(record: TaggedValue[]): ImportRecord {
  const { all, last } = finderIn(record)
  const type = last('TY').toUpperCase()
  const entryType = typeIn(RIS_TYPES, type)
  const isPart = BOOKTITLE_DUP_TYPES.has(entryType)
  const book = last('BT')
  const [firstPage, lastPage] = [last('SP'), last('EP')]
  const years = all('PY', 'Y1')
  const dates = [...all('DA'), ...years]
  const articleNumber = entryType === 'article' ? last('C7') : ''
  const pages = firstPage && lastPage ? `${firstPage}--${lastPage}` : firstPage
  // One page alone beside the number says how many the paper has.
  const tellsPlace = pages === articleNumber || (/[-–]/.test(pages) && isFoundBy(pages))
  const number = last('SN')
  return recordOf(entryType, {
    Author: joinNames(all('AU', 'A1')),
    Editor: joinNames(all('A2', 'ED')),
    Title: last('TI', 'T1') || (isPart ? '' : book),
    ...containerFields(entryType, (isPart && book) || last('T2', 'JO', 'JF'), last('T3')),
    // Some only tell the days: `27-30 June 2016`
    Year:
      dates.findLast(date => /^\d{4}/.test(date))?.slice(0, 4) ?? years[0] ?? /\b\d{4}\b/.exec(last('DA'))?.[0] ?? '',
    Month: (DATED.has(type) && dates.map(monthAndDayOf).find(Boolean)) || '',
    Volume: last('VL'),
    Number: last('IS'),
    Pages: pages || articleNumber,
    Eid: pages && !tellsPlace ? articleNumber : '',
    Edition: last('ET'),
    [publisherField(entryType)]: last('PB'),
    Address: last('CY'),
    [numberField(number)]: number,
    Doi: plainDoi(firstLine(last('DO'))),
    Url: firstLine(last('UR')),
    Keywords: joinKeywords(all('KW')),
    Abstract: last('AB', 'N2'),
  })
}

// ---- EndNote

const ENDNOTE_TYPES: Record<string, string> = {
  'journal article': 'article',
  'electronic article': 'article',
  book: 'book',
  'edited book': 'book',
  'book section': 'incollection',
  'conference proceedings': 'inproceedings',
  'conference paper': 'inproceedings',
  thesis: 'phdthesis',
  report: 'techreport',
  manuscript: 'unpublished',
  'unpublished work': 'unpublished',
}

const bibType = (label: string): string => typeIn(ENDNOTE_TYPES, label.trim().toLowerCase())

export const parseEndnote = (text: string): ImportRecord[] =>
  /^\s*(<\?xml|<xml\b)/i.test(text) ? parseEndnoteXml(text) : parseEndnoteTagged(text)

function parseEndnoteTagged(text: string): ImportRecord[] {
  const records: TaggedValue[][] = []
  let open: TaggedValue[] | undefined
  for (const [tag, lines] of taggedValues(text, /^%(.)\s?([^\r]*)$/)) {
    // A blank line ends a record.
    const [value = '', ...behind] = lines.split(/\n(?:\n|$)/)
    if (tag === '0' || !open) records.push((open = []))
    open.push([tag, value])
    if (behind.length) open = undefined
  }
  return records.map(endnoteRecord).filter(({ fields }) => Object.keys(fields).length)
}

function endnoteRecord(record: TaggedValue[]): ImportRecord {
  const { all, last } = finderIn(record)
  const entryType = bibType(last('0'))
  const number = last('@')
  return recordOf(entryType, {
    Author: joinNames(all('A')),
    Editor: joinNames(all('E')),
    Title: last('T'),
    Journal: last('J'),
    ...containerFields(entryType, (entryType === 'article' && last('J')) || last('B'), last('S')),
    Year: lastYear(last('D')),
    Volume: last('V'),
    Number: last('N'),
    Pages: normPages(last('P')),
    Edition: last('7'),
    [publisherField(entryType)]: last('I'),
    Address: last('C'),
    [numberField(number)]: number,
    Doi: plainDoi(firstLine(last('R'))),
    Url: firstLine(last('U')),
    Keywords: joinKeywords(all('K')),
    Abstract: last('X'),
    Note: last('Z', '1'),
    Language: last('G'),
  })
}

function parseEndnoteXml(text: string): ImportRecord[] {
  const root = readXml(text)
  return listed(child(root, 'xml', 'records', 'record')).map(record => {
    const textAt = (...path: string[]) => xmlText(child(record, ...path)).trim()
    const listAt = (...path: string[]) =>
      listed(child(record, ...path))
        .map(xmlText)
        .filter(Boolean)
    const entryType = bibType(textAt('ref-type', `${ATTRIBUTE}name`))
    const isbn = textAt('isbn')
    return recordOf(entryType, {
      Author: joinNames(listAt('contributors', 'authors', 'author')),
      Editor: joinNames(listAt('contributors', 'secondary-authors', 'author')),
      Title: textAt('titles', 'title'),
      ...containerFields(
        entryType,
        textAt('titles', 'secondary-title') || textAt('periodical', 'full-title'),
        textAt('titles', 'tertiary-title'),
      ),
      Year: lastYear(textAt('dates', 'year')),
      Volume: textAt('volume'),
      Number: textAt('number'),
      Pages: normPages(textAt('pages')),
      Edition: textAt('edition'),
      [publisherField(entryType)]: textAt('publisher'),
      Address: textAt('pub-location'),
      Keywords: listAt('keywords', 'keyword').join(', '),
      Url: textAt('urls', 'related-urls', 'url'),
      Doi: plainDoi(textAt('electronic-resource-num')),
      [numberField(isbn)]: isbn,
      Abstract: textAt('abstract'),
    })
  })
}
