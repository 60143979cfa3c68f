// An entry as the record that the citation processor formats.

import type { BibItem } from '#core/model/item.ts'
import type { PersonName } from '#core/names/person.ts'
import { toDisplay } from '#core/tex/display.ts'
import type { CslItem, CslName } from '../render/csl.ts'
import { textOf } from './fields.ts'
import { readAbstract } from './noteFields.ts'
import { perEntry } from './state.ts'

const shown = (item: BibItem, field: string): string => toDisplay(textOf(item, field))
const stored = (item: BibItem, field: string): string => item.stringValueOfField(field, true).trim()

const CSL_TYPE: Record<string, string> = {
  article: 'article-journal',
  book: 'book',
  inbook: 'chapter',
  incollection: 'chapter',
  inproceedings: 'paper-conference',
  conference: 'paper-conference',
  proceedings: 'book',
  phdthesis: 'thesis',
  mastersthesis: 'thesis',
  techreport: 'report',
  manual: 'book',
  misc: 'document',
  unpublished: 'manuscript',
  booklet: 'pamphlet',
}

const withoutEmpty = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value && (value as string).length !== 0)) as T

export function toCslName({ last, first, von, jr, name }: PersonName): CslName {
  const parts = { given: toDisplay(first), 'non-dropping-particle': toDisplay(von), suffix: toDisplay(jr) }
  return withoutEmpty(last ? { family: toDisplay(last), ...parts } : { ...parts, literal: toDisplay(name) })
}

/** With "others" as the last one where the field says so: nobody is to be cited as the only author who isn't. */
function cslNames(item: BibItem, field: 'Author' | 'Editor'): CslName[] {
  const { authors, hasOthers } = item.parsedAuthorField(field)
  return [...authors.map(toCslName), ...(hasOthers && authors.length ? [{ literal: 'others' }] : [])]
}

export function toCslItem(item: BibItem): CslItem {
  const year = Number.parseInt(stored(item, 'Year'), 10)
  return withoutEmpty<CslItem>({
    id: item.citeKey || item.id,
    type: (Object.hasOwn(CSL_TYPE, item.type) && CSL_TYPE[item.type]) || 'document',
    title: shown(item, 'Title'),
    'container-title': shown(item, 'Journal') || shown(item, 'Booktitle'),
    volume: stored(item, 'Volume'),
    issue: stored(item, 'Number'),
    page: shown(item, 'Pages').replaceAll('--', '–'),
    publisher: shown(item, 'Publisher'),
    'publisher-place': shown(item, 'Address'),
    DOI: stored(item, 'Doi'),
    URL: stored(item, 'Url'),
    abstract: toDisplay(readAbstract(item)),
    author: cslNames(item, 'Author'),
    editor: cslNames(item, 'Editor'),
    ...(Number.isNaN(year) ? {} : { issued: { 'date-parts': [[year]] } }),
  })
}

export const cslItemOf = perEntry(toCslItem)
