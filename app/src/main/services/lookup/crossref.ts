// Works as CrossRef describes them.

import type { OnlineResult } from '#core/shared/contract.ts'
import { makeResult, textOfHtml } from './hits.ts'

/** Everything may be missing. */
interface Work {
  type?: string
  title?: string[] | string
  'container-title'?: string[] | string
  author?: { family?: string; given?: string; name?: string }[]
  issued?: { 'date-parts'?: (number | null)[][] }
  DOI?: string
  volume?: string
  issue?: string
  page?: string
  publisher?: string
}
export interface CrossrefAnswer {
  message?: { items?: Work[] }
}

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

const firstText = (value: string[] | string | undefined): string =>
  textOfHtml((Array.isArray(value) ? value[0] : value) ?? '')

export const parseCrossref = ({ message }: CrossrefAnswer): OnlineResult[] =>
  (message?.items ?? []).map(work => {
    const people = (work.author ?? []).map(person => {
      const [family, given, name] = [person.family, person.given, person.name].map(text => textOfHtml(text ?? ''))
      return family
        ? { stored: given ? `${family}, ${given}` : family, shown: given ? `${given} ${family}` : family }
        : { stored: name ?? '', shown: name ?? '' }
    })
    return makeResult('crossref', CROSSREF_TYPE[work.type ?? ''] ?? 'article', {
      title: firstText(work.title),
      authors: people.map(({ stored }) => stored),
      authorsShown: people.map(({ shown }) => shown),
      year: String(work.issued?.['date-parts']?.[0]?.[0] ?? ''),
      venue: firstText(work['container-title']),
      ...(work.DOI && { doi: work.DOI, url: `https://doi.org/${work.DOI}` }),
      more: {
        Volume: work.volume ?? '',
        Number: work.issue ?? '',
        Pages: (work.page ?? '').replace('-', '--'),
        Publisher: textOfHtml(work.publisher ?? ''),
      },
    })
  })
