// Works as CrossRef describes them.

import type { OnlineResult } from '#core/shared/contract.ts'
import { child, listed, xmlText, type XmlNode } from '#core/shared/xml.ts'
import { joinNames, wholeName } from '../../store/foreignNames.ts'
import { publisherField } from '../../store/importReaders.ts'
import { htmlAt, makeResult, resolvable, textAt, textOfHtml } from './hits.ts'
import { withSubtitle } from './titles.ts'

/**
 * The entry type also decides whether the venue is written as Journal or Booktitle, and
 * parseCrossref takes a type without a row here for an article.
 */
const CROSSREF_TYPE: Record<string, string> = {
  'journal-article': 'article',
  'proceedings-article': 'inproceedings',
  'book-chapter': 'incollection',
  book: 'book',
  monograph: 'book',
  'edited-book': 'book',
  'reference-book': 'book',
  dissertation: 'phdthesis',
  report: 'techreport',
  'posted-content': 'misc',
  dataset: 'misc',
}

/** What the work appeared in. The book of a paper stands behind its series, and a whole book has only a series. */
function placeOf(work: XmlNode, entryType: string): { venue: string; series: string } {
  // For a chapter, ['Lecture Notes', 'Handbook'] gives the venue "Handbook" and the series
  // "Lecture Notes". A single title becomes the venue and leaves the series empty, but for a book
  // it becomes the series.
  const containers = listed(child(work, 'container-title')).map(title => textOfHtml(xmlText(title)))
  const [first = ''] = containers
  if (entryType === 'article') return { venue: first, series: '' }
  const venue = entryType === 'book' ? '' : (containers.at(-1) ?? '')
  return { venue, series: first === venue ? '' : first }
}

interface Person {
  stored: string
  shown: string
}

/**
 * Somebody without any name is dropped here, so a list such as [{}] counts as having no authors
 * when parseCrossref decides about editors.
 */
const peopleAt = (work: XmlNode, role: 'author' | 'editor'): Person[] =>
  listed(child(work, role)).flatMap(person => {
    const [family, given, name] = [htmlAt(person, 'family'), htmlAt(person, 'given'), htmlAt(person, 'name')]
    if (family && given) return { stored: `${family}, ${given}`, shown: `${given} ${family}` }
    // One name alone can't be split into family and given name, so wholeName prepares it for
    // BibTeX: "ATLAS Collaboration" is stored in braces, "Cher" as it is.
    const whole = family || name
    return whole ? { stored: wholeName(whole), shown: whole } : []
  })

export const parseCrossref = (answer: XmlNode): OnlineResult[] =>
  listed(child(answer, 'message', 'items')).map(work => {
    const text = (...path: string[]) => htmlAt(work, ...path)
    // Dates are lists within a list: [[2001, 5]] gives [2001, 5] here, and its first number
    // becomes the year below.
    const [date] = listed(child(work, 'issued', 'date-parts'))
    const entryType = CROSSREF_TYPE[text('type')] ?? 'article'
    const { venue, series } = placeOf(work, entryType)
    const authors = peopleAt(work, 'author')
    // A chapter has them too, but they are those of its book.
    const editors = entryType === 'book' && !authors.length ? peopleAt(work, 'editor') : []
    // Empty texts may be passed freely, since makeResult leaves their fields out. In Pages the
    // first hyphen alone is doubled, and the article number steps in where there are no pages.
    return makeResult('crossref', entryType, {
      title: withSubtitle(text('title'), text('subtitle')),
      authors: authors.map(({ stored }) => stored),
      authorsShown: [...authors, ...editors].map(({ shown }) => shown),
      year: xmlText(listed(date)[0]),
      venue,
      ...resolvable(textAt(work, 'DOI')),
      more: {
        Editor: joinNames(editors.map(({ stored }) => stored)),
        Series: series,
        Volume: text('volume'),
        Number: text('issue'),
        Pages: text('page').replace('-', '--') || text('article-number'),
        [publisherField(entryType)]: text('publisher'),
      },
    })
  })
