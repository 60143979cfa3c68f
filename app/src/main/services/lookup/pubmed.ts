// Articles as PubMed describes them.

import type { OnlineResult } from '#core/shared/contract.ts'
import { ATTRIBUTE, child, listed, readXml, xmlText, type XmlNode } from '#core/shared/xml.ts'
import { collapseWhitespace } from '#core/tex/whitespace.ts'
import { wholeName } from '../../store/foreignNames.ts'
import { makeResult, textOfHtml } from './hits.ts'

/** Elements whose text holds `<i>`, `<sup>` and the like. */
const MARKUP = ['ArticleTitle', 'AbstractText', 'CollectiveName']

/** Every title ends with a full stop, which styles add themselves. That of "in the U.S." belongs to it. */
const FULL_STOP = /(?<!\.\p{L}?)\.$/u

export function parsePubmed(xml: string): OnlineResult[] {
  // `MARKUP` names just the elements that are read through `marked` below; one that is read that
  // way should be listed there as well.
  const { PubmedArticleSet: found } = readXml(xml, MARKUP) as { PubmedArticleSet?: XmlNode }
  // An answer with another root counts as a failure, so that the caller doesn't take it for a
  // search without matches.
  if (found === undefined) throw new Error('The answer holds no articles.')
  return listed(child(found, 'PubmedArticle')).map(entry => {
    const citation = child(entry, 'MedlineCitation')
    const article = child(citation, 'Article')
    const issue = child(article, 'Journal', 'JournalIssue')
    const text = (node: XmlNode, ...path: string[]) => collapseWhitespace(xmlText(child(node, ...path)))
    const marked = (node: XmlNode) => textOfHtml(xmlText(node))
    // The title loses one full stop at most, and an ellipsis keeps all of its own. A `MedlineDate`
    // such as `1998 Dec-1999 Jan` gives its first four digits in a row, 1998. In the pages only
    // the first hyphen is doubled: `123-9` becomes `123--9`.
    return makeResult('pubmed', 'article', {
      title: marked(child(article, 'ArticleTitle')).replace(FULL_STOP, ''),
      authors: listed(child(article, 'AuthorList', 'Author')).map(author => {
        // A collective name goes before the parts of a personal one. `Smith` and `Ada` give
        // `Smith, Ada`; a family name alone stands without a comma, and a given name alone gives
        // an empty text.
        const family = text(author, 'LastName')
        const given = text(author, 'ForeName') || text(author, 'Initials')
        return wholeName(marked(child(author, 'CollectiveName'))) || (family && given ? `${family}, ${given}` : family)
      }),
      year: text(issue, 'PubDate', 'Year') || (/\d{4}/.exec(text(issue, 'PubDate', 'MedlineDate'))?.[0] ?? ''),
      venue: text(article, 'Journal', 'Title'),
      doi: listed(child(article, 'ELocationID'))
        .filter(id => text(id, `${ATTRIBUTE}EIdType`) === 'doi')
        .map(id => collapseWhitespace(xmlText(id)))
        .find(Boolean),
      more: {
        Volume: text(issue, 'Volume'),
        Number: text(issue, 'Issue'),
        Pages: text(article, 'Pagination', 'MedlinePgn').replace('-', '--'),
        Pmid: text(citation, 'PMID'),
        Abstract: listed(child(article, 'Abstract', 'AbstractText'))
          .map(marked)
          .filter(Boolean)
          .join(' '),
      },
    })
  })
}
