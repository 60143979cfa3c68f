// Works as OpenAlex describes them.

import { withoutResolver } from '#core/model/doi.ts'
import type { OnlineResult } from '#core/shared/contract.ts'
import { child, listed, type XmlNode } from '#core/shared/xml.ts'
import { htmlAt, makeResult, resolvable, textAt } from './hits.ts'

/**
 * A type that is missing here, or empty, becomes `article` in the parser below, so only kinds that
 * should differ need an entry.
 */
const OPENALEX_TYPE: Record<string, string> = {
  article: 'article',
  'journal-article': 'article',
  'proceedings-article': 'inproceedings',
  'book-chapter': 'incollection',
  book: 'book',
  monograph: 'book',
  dissertation: 'phdthesis',
  report: 'techreport',
  dataset: 'misc',
  preprint: 'article',
}

export const parseOpenAlex = (answer: XmlNode): OnlineResult[] =>
  listed(child(answer, 'results')).map(work => {
    const text = (...path: string[]) => htmlAt(work, ...path)
    // Pages 12 and 19 become `12--19`. A first page alone stands as it is, and a last page without
    // a first is dropped, because `first` is then empty.
    const [first, last] = [text('biblio', 'first_page'), text('biblio', 'last_page')]
    // The first text that isn't empty wins: `display_name` steps in for a missing title, and
    // `raw_author_name` for an author without a display name.
    return makeResult('openalex', OPENALEX_TYPE[text('type')] ?? 'article', {
      title: text('title') || text('display_name'),
      authors: listed(child(work, 'authorships')).map(
        authorship => htmlAt(authorship, 'author', 'display_name') || htmlAt(authorship, 'raw_author_name'),
      ),
      year: text('publication_year'),
      venue: text('primary_location', 'source', 'display_name'),
      ...resolvable(withoutResolver(textAt(work, 'doi'))),
      more: {
        Volume: text('biblio', 'volume'),
        Number: text('biblio', 'issue'),
        Pages: first && last ? `${first}--${last}` : first,
      },
    })
  })
