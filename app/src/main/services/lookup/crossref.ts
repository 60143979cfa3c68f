// Works as CrossRef describes them.

import type { OnlineResult } from '#core/shared/contract.ts'
import { child, listed, xmlText, type XmlNode } from '#core/shared/xml.ts'
import { htmlAt, makeResult, resolvable, textAt } from './hits.ts'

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

export const parseCrossref = (answer: XmlNode): OnlineResult[] =>
  listed(child(answer, 'message', 'items')).map(work => {
    const text = (...path: string[]) => htmlAt(work, ...path)
    const people = listed(child(work, 'author')).map(person => {
      const [family, given, name] = [htmlAt(person, 'family'), htmlAt(person, 'given'), htmlAt(person, 'name')]
      return family
        ? { stored: given ? `${family}, ${given}` : family, shown: given ? `${given} ${family}` : family }
        : { stored: name, shown: name }
    })
    const [date] = listed(child(work, 'issued', 'date-parts'))
    return makeResult('crossref', CROSSREF_TYPE[text('type')] ?? 'article', {
      title: text('title'),
      authors: people.map(({ stored }) => stored),
      authorsShown: people.map(({ shown }) => shown),
      year: xmlText(listed(date)[0]),
      venue: text('container-title'),
      ...resolvable(textAt(work, 'DOI')),
      more: {
        Volume: text('volume'),
        Number: text('issue'),
        Pages: text('page').replace('-', '--'),
        Publisher: text('publisher'),
      },
    })
  })
