// Asks hosted services about publications. Each source is a record: where it asks, and how it reads the answer.

import { plainDoi } from '#core/model/doi.ts'
import type { OnlineResult } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { parseArxiv } from './arxiv.ts'
import { parseCrossref } from './crossref.ts'

interface Source {
  /** Begins the messages of its failures. */
  name: string
  /** Nothing when the query comes to nothing: then nobody is asked. */
  address: (query: string) => string | undefined
  read: (answer: string) => OnlineResult[]
}

const CROSSREF = 'https://api.crossref.org/works'
const ARXIV = 'https://export.arxiv.org/api/query'

const SOURCES = {
  doi: {
    name: 'DOI lookup',
    address(query) {
      const doi = plainDoi(query)
      return doi && `${CROSSREF}/${encodeURIComponent(doi)}`
    },
    read(answer) {
      const { message } = JSON.parse(answer) as { message?: object }
      return message ? parseCrossref({ message: { items: [message] } }) : []
    },
  },
  arxivId: {
    name: 'arXiv',
    address(query) {
      const id = query.trim().replace(/^arxiv:\s*/i, '')
      return id && `${ARXIV}?id_list=${encodeURIComponent(id)}&max_results=1`
    },
    read: parseArxiv,
  },
} satisfies Record<string, Source>

/** In the order of the service's answer. */
async function lookUp({ name, address, read }: Source, query: string): Promise<OnlineResult[]> {
  const url = address(query)
  return url ? read(await ask(name, url)) : []
}

/** At most one. */
export const searchDoi = (doi: string): Promise<OnlineResult[]> => lookUp(SOURCES.doi, doi)
export const searchArxivById = (id: string): Promise<OnlineResult[]> => lookUp(SOURCES.arxivId, id)

const UA = 'Quireworks (bibliography manager)'
const LIMIT_MS = 15_000

/** The service said nothing at all: asking again would only take as long. */
export class NoAnswer extends Error {}

async function ask(name: string, url: string): Promise<string> {
  const signal = AbortSignal.timeout(LIMIT_MS)
  const { ok, status, text } = await fetch(url, { headers: { 'User-Agent': UA }, signal })
    .then(async answer => ({ ok: answer.ok, status: answer.status, text: await answer.text() }))
    .catch((failure: unknown) => {
      throw new NoAnswer(signal.aborted ? `${name}: no answer after ${LIMIT_MS / 1000} s` : messageOf(failure))
    })
  if (!ok) throw new Error(`${name} HTTP ${status}`)
  return text
}
