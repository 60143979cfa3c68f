// Preprints as arXiv describes them. Its texts hold no tags: a "<" is a sign there.

import type { OnlineResult } from '#core/shared/contract.ts'
import { child, listed, readXml, xmlText, type XmlNode } from '#core/shared/xml.ts'
import { collapseWhitespace } from '#core/tex/whitespace.ts'
import { makeResult } from './hits.ts'

const ABSTRACT_PAGE = /^https?:\/\/(?:[a-z]+\.)?arxiv\.org\/abs\//i

export function parseArxiv(atom: string): OnlineResult[] {
  const { feed } = readXml(atom) as { feed?: XmlNode }
  // A feed without entries is a valid answer and gives an empty list further down; only a missing
  // feed throws, as when a web page comes back.
  if (feed === undefined) throw new Error('The answer holds no feed.')
  // An entry that returns an empty list here vanishes from the results.
  return listed(child(feed, 'entry')).flatMap(entry => {
    const text = (name: string) => collapseWhitespace(xmlText(child(entry, name)))
    const url = text('id')
    // An error comes as an entry too.
    if (!ABSTRACT_PAGE.test(url)) return []
    return makeResult('arxiv', 'article', {
      title: text('title'),
      authors: listed(child(entry, 'author')).map(author => collapseWhitespace(xmlText(child(author, 'name')))),
      year: text('published').slice(0, 4),
      doi: text('arxiv:doi'),
      url,
      more: {
        Eprint: url.replace(ABSTRACT_PAGE, ''),
        Archiveprefix: 'arXiv',
        Abstract: text('summary'),
      },
    })
  })
}
