// Asks hosted services about publications.

import { withoutResolver } from '#core/model/doi.ts'
import type { OnlineResult } from '#core/shared/contract.ts'
import { parseCrossref } from './crossref.ts'

const CROSSREF = 'https://api.crossref.org/works'
const UA = 'Quireworks (bibliography manager)'
const LIMIT_MS = 15_000

/** At most one. */
export async function searchDoi(query: string): Promise<OnlineResult[]> {
  const doi = withoutResolver(query)
  if (!doi) return []
  const signal = AbortSignal.timeout(LIMIT_MS)
  const answer = await fetch(`${CROSSREF}/${encodeURIComponent(doi)}`, { headers: { 'User-Agent': UA }, signal })
  if (!answer.ok) throw new Error(`DOI lookup HTTP ${answer.status}`)
  const { message } = (await answer.json()) as { message?: object }
  return message ? parseCrossref({ message: { items: [message] } }) : []
}
