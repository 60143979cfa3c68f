// Asks hosted services about publications. Each source is a record: what it makes of a query, and how it finds that.

import { plainDoi } from '#core/model/doi.ts'
import type { OnlineResult, OnlineSource } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { child, listed, xmlText } from '#core/shared/xml.ts'
import { fetchWithTimeout, readText, UA } from '../net.ts'
import { parseArxiv } from './arxiv.ts'
import { parseCrossref } from './crossref.ts'
import { readJson, textAt } from './hits.ts'
import { extractArxivId } from './identifiers.ts'
import { parseOpenAlex } from './openalex.ts'
import { parseOpenLibrary } from './openLibrary.ts'
import { parsePubmed } from './pubmed.ts'

/** The answer's text. The name begins the message of a refusal. */
type Ask = (name: string, url: string) => Promise<string>

interface Source {
  /** What the query asks for. Nobody is asked for nothing. */
  wanted: (query: string) => string
  find: (wanted: string, ask: Ask) => Promise<OnlineResult[]>
}

const CROSSREF = 'https://api.crossref.org/works'
const ARXIV = 'https://export.arxiv.org/api/query'
const OPENALEX = 'https://api.openalex.org/works'
const OPEN_LIBRARY = 'https://openlibrary.org/api/books'
const PUBMED = 'https://eutils.ncbi.nlm.nih.gov/entrez/eutils'

const asTyped = (query: string): string => (query.trim() ? query : '')
const part = encodeURIComponent

const SOURCES: Record<OnlineSource | 'arxivId', Source> = {
  crossref: {
    wanted: asTyped,
    find: async (query, ask) =>
      parseCrossref(readJson(await ask('CrossRef', `${CROSSREF}?query=${part(query)}&rows=20`))),
  },
  doi: {
    wanted: plainDoi,
    async find(doi, ask) {
      // CrossRef has none of arXiv's own DOIs.
      if (extractArxivId(doi)) return SOURCES.arxiv.find(doi, ask)
      const work = child(readJson(await ask('DOI lookup', `${CROSSREF}/${part(doi)}`)), 'message')
      return work === undefined ? [] : parseCrossref({ message: { items: [work] } })
    },
  },
  arxiv: {
    wanted: asTyped,
    async find(query, ask) {
      const id = extractArxivId(query)
      if (id) return SOURCES.arxivId.find(id, ask)
      return parseArxiv(await ask('arXiv', `${ARXIV}?search_query=${part(`all:${query}`)}&max_results=20`))
    },
  },
  arxivId: {
    wanted: query => query.trim().replace(/^arxiv:\s*/i, ''),
    find: async (id, ask) => parseArxiv(await ask('arXiv', `${ARXIV}?id_list=${part(id)}&max_results=1`)),
  },
  openalex: {
    wanted: asTyped,
    find: async (query, ask) =>
      parseOpenAlex(readJson(await ask('OpenAlex', `${OPENALEX}?search=${part(query)}&per_page=20`))),
  },
  isbn: {
    wanted: query => query.replace(/[^\dx]/gi, ''),
    async find(isbn, ask) {
      const url = `${OPEN_LIBRARY}?bibkeys=ISBN:${isbn}&format=json&jscmd=data`
      return parseOpenLibrary(readJson(await ask('Open Library', url)), isbn)
    },
  },
  pubmed: {
    wanted: asTyped,
    async find(query, ask) {
      const search = `${PUBMED}/esearch.fcgi?db=pubmed&retmode=json&retmax=20&term=${part(query)}`
      const answer = readJson(await ask('PubMed esearch', search))
      // It sends them as if all were well.
      const failure = textAt(answer, 'esearchresult', 'ERROR') || textAt(answer, 'error')
      if (failure) throw new Error(`PubMed: ${failure}`)
      const ids = listed(child(answer, 'esearchresult', 'idlist')).map(xmlText)
      if (!ids.length) return []
      return parsePubmed(await ask('PubMed efetch', `${PUBMED}/efetch.fcgi?db=pubmed&retmode=xml&id=${ids.join()}`))
    },
  },
}

const LIMIT_MS = 15_000

/** In the order of the service's answer. */
async function lookUp({ wanted, find }: Source, query: string): Promise<OnlineResult[]> {
  const asked = wanted(query)
  return asked ? find(asked, request) : []
}

/** CrossRef answers for a source that is not known. */
export const searchOnline = (source: string, query: string): Promise<OnlineResult[]> =>
  lookUp(Object.hasOwn(SOURCES, source) ? SOURCES[source as OnlineSource] : SOURCES.crossref, query)

/** At most one. */
export const searchDoi = (doi: string): Promise<OnlineResult[]> => lookUp(SOURCES.doi, doi)
export const searchArxivById = (id: string): Promise<OnlineResult[]> => lookUp(SOURCES.arxivId, id)

/** The service said nothing at all: asking again would only take as long. */
export class NoAnswer extends Error {}

const request: Ask = async (name, url) => {
  const init = { headers: { 'User-Agent': UA } }
  const { ok, status, text } = await fetchWithTimeout(url, init, LIMIT_MS, async answer => ({
    ok: answer.ok,
    status: answer.status,
    text: await readText(answer),
  })).catch((failure: unknown) => {
    throw new NoAnswer(messageOf(failure))
  })
  if (!ok) throw new Error(`${name} HTTP ${status}`)
  return text
}
