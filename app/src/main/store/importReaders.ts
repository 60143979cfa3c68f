// Reads RIS and EndNote text, tagged or XML, into records shaped like BibTeX entries. Lines, tags and elements that are
// not known are passed over.

import { plainDoi } from '#core/model/doi.ts'
import { splitList } from '#core/model/lists.ts'
import { splitNameList } from '#core/names/person.ts'
import { ATTRIBUTE, child, listed, readXml, xmlText } from '#core/shared/xml.ts'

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

/** As a BibTeX field has them. Braces keep the name of an organization whole that holds an "and" itself. */
export const joinNames = (names: string[]): string =>
  names.map(name => (splitNameList(name).length > 1 && !isList(name) ? `{${name}}` : name)).join(' and ')

/** Some programs write `Doe, A. and Roe, B.` where one name belongs. */
const isList = (names: string): boolean => splitNameList(names).every(name => name.includes(','))

/** A record while its lines are read. */
class Draft {
  readonly type: string
  readonly #fields: Record<string, string> = {}
  readonly #lists: Record<string, string[]> = { Author: [], Editor: [], Keywords: [] }

  constructor(type: string) {
    this.type = type
  }

  set(field: string, value: string): void {
    this.#fields[field] = value
  }

  add(field: 'Author' | 'Editor' | 'Keywords', ...values: string[]): void {
    this.#lists[field]!.push(...values)
  }

  record(entryType: string): ImportRecord {
    const fields = { ...this.#fields }
    for (const [name, values] of Object.entries(this.#lists))
      if (values.length) fields[name] = name === 'Keywords' ? values.join(', ') : joinNames(values)
    return { entryType, fields }
  }
}

// ---- RIS

const RIS_TYPES: Record<string, string> = {
  JOUR: 'article',
  BOOK: 'book',
  CHAP: 'incollection',
  CPAPER: 'inproceedings',
  CONF: 'inproceedings',
  THES: 'phdthesis',
  RPRT: 'techreport',
  UNPB: 'unpublished',
}

/** The tags that fill one field with the value as it is. */
const RIS_FIELDS: Record<string, string> = {
  TI: 'Title',
  T1: 'Title',
  VL: 'Volume',
  IS: 'Number',
  PB: 'Publisher',
  CY: 'Address',
  SN: 'Isbn',
  UR: 'Url',
  AB: 'Abstract',
  N2: 'Abstract',
}

const RIS_TAGS: Record<string, (draft: Draft, value: string) => void> = {
  ...Object.fromEntries(
    Object.entries(RIS_FIELDS).map(([tag, field]) => [tag, (draft: Draft, value: string) => draft.set(field, value)]),
  ),
  ...Object.fromEntries(['AU', 'A1'].map(tag => [tag, (draft: Draft, value: string) => draft.add('Author', value)])),
  ...Object.fromEntries(['A2', 'ED'].map(tag => [tag, (draft: Draft, value: string) => draft.add('Editor', value)])),
  ...Object.fromEntries(
    ['T2', 'JO', 'JF'].map(tag => [
      tag,
      (draft: Draft, value: string) => draft.set(draft.type === 'JOUR' ? 'Journal' : 'Booktitle', value),
    ]),
  ),
  ...Object.fromEntries(
    ['PY', 'Y1'].map(tag => [
      tag,
      (draft: Draft, value: string) => draft.set('Year', /^\d{4}/.test(value) ? value.slice(0, 4) : value),
    ]),
  ),
  KW: (draft, value) => draft.add('Keywords', value),
  DO: (draft, value) => draft.set('Doi', plainDoi(value)),
}

export function parseRis(text: string): ImportRecord[] {
  const records: ImportRecord[] = []
  let draft: Draft | undefined
  let pages: [first: string, last: string] = ['', '']
  const end = () => {
    if (!draft) return
    const [first, last] = pages
    if (first) draft.set('Pages', last ? `${first}--${last}` : first)
    records.push(draft.record(typeIn(RIS_TYPES, draft.type)))
    draft = undefined
    pages = ['', '']
  }
  for (const line of text.split(/\r?\n/)) {
    // A copied title may hold a line separator (U+2028), which "." doesn't match.
    const [, tag, rest = ''] = /^([A-Z][A-Z0-9]) {2}- ?([^\r]*)$/.exec(line) ?? []
    if (!tag) continue
    const value = rest.trim()
    if (tag === 'TY' || tag === 'ER') end()
    if (tag === 'TY') draft = new Draft(value.toUpperCase())
    if (!draft || !value) continue
    if (tag === 'SP') pages[0] = value
    else if (tag === 'EP') pages[1] = value
    else if (Object.hasOwn(RIS_TAGS, tag)) RIS_TAGS[tag]!(draft, value)
  }
  end()
  return records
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

const ENDNOTE_FIELDS: Record<string, string> = {
  T: 'Title',
  J: 'Journal',
  B: 'Booktitle',
  V: 'Volume',
  N: 'Number',
  I: 'Publisher',
  C: 'Address',
  X: 'Abstract',
  U: 'Url',
  Z: 'Note',
  1: 'Note',
  G: 'Language',
}

const ENDNOTE_TAGS: Record<string, (draft: Draft, value: string) => void> = {
  ...Object.fromEntries(
    Object.entries(ENDNOTE_FIELDS).map(([tag, field]) => [
      tag,
      (draft: Draft, value: string) => draft.set(field, value),
    ]),
  ),
  A: (draft, value) => draft.add('Author', value),
  E: (draft, value) => draft.add('Editor', value),
  K: (draft, value) => draft.add('Keywords', ...splitList(value)),
  D: (draft, value) => draft.set('Year', lastYear(value)),
  P: (draft, value) => draft.set('Pages', normPages(value)),
  R: (draft, value) => draft.set('Doi', plainDoi(value)),
  '@': (draft, value) => draft.set(numberField(value), value),
}

function parseEndnoteTagged(text: string): ImportRecord[] {
  const records: ImportRecord[] = []
  let draft: Draft | undefined
  const end = () => {
    const record = draft?.record(bibType(draft.type))
    if (record && Object.keys(record.fields).length) records.push(record)
    draft = undefined
  }
  for (const line of text.split(/\r?\n/)) {
    const [, tag, rest = ''] = /^%(.)\s?([^\r]*)$/.exec(line) ?? []
    if (!tag) {
      if (!line.trim()) end()
      continue
    }
    const value = rest.trim()
    if (tag === '0') {
      end()
      draft = new Draft(value)
      continue
    }
    draft ??= new Draft('')
    if (value && Object.hasOwn(ENDNOTE_TAGS, tag)) ENDNOTE_TAGS[tag]!(draft, value)
  }
  end()
  return records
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
    const all: Record<string, string> = {
      Author: joinNames(listAt('contributors', 'authors', 'author')),
      Editor: joinNames(listAt('contributors', 'secondary-authors', 'author')),
      Title: textAt('titles', 'title'),
      [entryType === 'article' ? 'Journal' : 'Booktitle']:
        textAt('titles', 'secondary-title') || textAt('periodical', 'full-title'),
      Year: lastYear(textAt('dates', 'year')),
      Volume: textAt('volume'),
      Number: textAt('number'),
      Pages: normPages(textAt('pages')),
      Publisher: textAt('publisher'),
      Address: textAt('pub-location'),
      Keywords: listAt('keywords', 'keyword').join(', '),
      Url: textAt('urls', 'related-urls', 'url'),
      Doi: plainDoi(textAt('electronic-resource-num')),
      [numberField(isbn)]: isbn,
      Abstract: textAt('abstract'),
    }
    return { entryType, fields: Object.fromEntries(Object.entries(all).filter(([, value]) => value)) }
  })
}
