// Books as Open Library describes them.

import type { OnlineResult } from '#core/shared/contract.ts'
import { child, listed, type XmlNode } from '#core/shared/xml.ts'
import { htmlAt, makeResult, textAt } from './hits.ts'
import { withSubtitle } from './titles.ts'

/** At most one: the answer is a record from what was asked for to what was found. */
export function parseOpenLibrary(answer: XmlNode, isbn: string): OnlineResult[] {
  const book = child(answer, `ISBN:${isbn}`)
  if (book === undefined) return []
  const names = (member: string) =>
    listed(child(book, member))
      .map(one => htmlAt(one, 'name'))
      .filter(Boolean)
  return [
    makeResult('isbn', 'book', {
      title: withSubtitle(htmlAt(book, 'title'), htmlAt(book, 'subtitle')),
      authors: names('authors'),
      year: /\d{4}/.exec(htmlAt(book, 'publish_date'))?.[0] ?? '',
      more: {
        Publisher: names('publishers').join(', '),
        Address: names('publish_places').join(', '),
        Isbn: isbn,
        Url: textAt(book, 'url'),
      },
    }),
  ]
}
