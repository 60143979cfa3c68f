// An entry as the record that the citation processor formats.

import { collapseWhitespace } from '#core/formats/sanitize.ts'
import type { BibItem } from '#core/model/item.ts'
import type { PersonName } from '#core/names/person.ts'
import { toDisplay } from '#core/tex/display.ts'
import { OTHERS, type CslItem, type CslName } from '../render/csl.ts'
import { textOf } from './fields.ts'
import { readAbstract } from './noteFields.ts'
import { perEntry } from './state.ts'

const shown = (item: BibItem, field: string): string => collapseWhitespace(toDisplay(textOf(item, field)))
const stored = (item: BibItem, field: string): string => item.stringValueOfField(field, true).trim()

const CSL_TYPE: Record<string, string> = {
  article: 'article-journal',
  book: 'book',
  collection: 'book',
  inbook: 'chapter',
  incollection: 'chapter',
  inproceedings: 'paper-conference',
  conference: 'paper-conference',
  proceedings: 'book',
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

function cslNames(item: BibItem, field: 'Author' | 'Editor'): CslName[] {
  const { authors, hasOthers } = item.parsedAuthorField(field, true)
  return [...authors.map(toCslName), ...(hasOthers && authors.length ? [OTHERS] : [])]
}

/** What the work appeared in. A whole book often has its own title there, and a book's papers may only name the book. */
function containerOf(item: BibItem, type: string, title: string): string {
  const isPart = type === 'chapter' || type === 'paper-conference'
  const parent = isPart ? item.crossrefParent() : undefined
  const container = shown(item, 'Journal') || shown(item, 'Booktitle') || (parent ? shown(parent, 'Title') : '')
  return container === title ? '' : container
}

/** The kind of a work that has no kind of its own in the style. Other entries hold all sorts of things as their type. */
function genreOf(item: BibItem, type: string): string {
  if (item.type !== 'manual' && !['thesis', 'report', 'document', 'webpage'].includes(type)) return ''
  const given = shown(item, 'Type')
  return inTable(GENRE, given.toLowerCase()) ?? (given || inTable(GENRE, item.type) || '')
}

/** A number counts within the journal, for itself, or within the series. */
function numberOf(
  item: BibItem,
  type: string,
  series: string,
): Pick<CslItem, 'issue' | 'number' | 'collection-number'> {
  const number = shown(item, 'Number')
  if (type === 'report') return { number }
  return series && type !== 'article-journal' ? { 'collection-number': number } : { issue: number }
}

function editionOf(item: BibItem): string {
  const edition = shown(item, 'Edition')
  const ordinal = edition.replace(/\s+ed(?:ition|n)?\.?$/i, '').toLowerCase()
  const number = EDITIONS.indexOf(ordinal) + 1 || Number(/^(\d+)(?:st|nd|rd|th)?$/.exec(ordinal)?.[1])
  return number ? String(number) : edition
}

function issuedIn(year: string): CslItem['issued'] {
  const number = Number.parseInt(year, 10)
  return Number.isNaN(number) ? { literal: year } : { 'date-parts': [[number]] }
}

export function toCslItem(item: BibItem): CslItem {
  const type = inTable(CSL_TYPE, item.type) ?? 'document'
  const title = shown(item, 'Title')
  const series = shown(item, 'Series')
  const year = shown(item, 'Year')
  const publisher = ['Publisher', 'School', 'Institution', 'Organization'].find(field => shown(item, field))
  return withoutEmpty<CslItem>({
    id: item.citeKey || item.id,
    type,
    title,
    'container-title': containerOf(item, type, title),
    'collection-title': series,
    edition: editionOf(item),
    genre: genreOf(item, type),
    volume: shown(item, 'Volume'),
    ...numberOf(item, type, series),
    page: shown(item, 'Pages').replaceAll('--', '–'),
    publisher: publisher ? shown(item, publisher) : '',
    'publisher-place': shown(item, 'Address'),
    DOI: stored(item, 'Doi'),
    URL: stored(item, 'Url'),
    abstract: toDisplay(readAbstract(item)),
    author: cslNames(item, 'Author'),
    editor: cslNames(item, 'Editor'),
    ...(year && { issued: issuedIn(year) }),
  })
}

export const cslItemOf = perEntry(toCslItem)
