// Decides where a publication's PDF can be had freely. Its DOI leads there at once. Without one, a search by title gives
// candidates, and how alike they are tells whether the PDF may be taken, must be looked at first, or belongs to another.

import { plainDoi } from '#core/model/doi.ts'
import { parseAuthorField } from '#core/names/person.ts'
import { child, listed, type XmlNode } from '#core/shared/xml.ts'
import { toDisplay } from '#core/tex/display.ts'
import { overHttps, politeGet, rateLimitError, UA } from '../net.ts'
import { parseCrossref } from './crossref.ts'
import { htmlAt, readJson, textAt } from './hits.ts'
import { normalizeTitle, type Titled } from './titles.ts'

/** What is known of the publication; any text may be empty. */
export interface OaInput extends Titled {
  doi: string
  year: string
  /** The surname of the first author. */
  authorLast: string
}

export type OaOutcome =
  | ({ status: 'attach'; via: 'doi' } & OaPdfHit)
  | ({ status: 'attach'; via: 'fuzzy'; matchedTitle: string; score: number } & OaPdfHit)
  | { status: 'candidate'; pdfUrl: string; matchedTitle: string; score: number; year?: string; reason: string }
  | { status: 'none'; reason: string }

export interface OaPdfHit {
  pdfUrl: string
  license?: string
}

export interface OaCandidate extends Titled {
  doi?: string
  year?: number
  /** As people read them. */
  authors: string[]
}

export interface OaLookupDeps {
  oaPdfForDoi: (doi: string) => Promise<OaPdfHit | undefined>
  resolveByTitle: (input: OaInput) => Promise<OaCandidate[]>
}

// ---- How alike two works are

const titleTokens = (text: string): Set<string> => new Set(normalizeTitle(text).split(' ').filter(Boolean))

export function firstAuthorSurname(authors: string): string {
  const [first] = parseAuthorField(authors).authors
  return first ? toDisplay(`${first.von} ${first.last}`).trim() : ''
}

interface Likeness {
  score: number
  strong: boolean
  plausible: boolean
}

function compareTitles(title: string, other: string): Likeness {
  const [ours, theirs] = [titleTokens(title), titleTokens(other)]
  const shared = ours.intersection(theirs).size
  const jaccard = shared && shared / ours.union(theirs).size
  const coverage = shared && shared / ours.size
  const isAlike = (least: number, covered: number) => jaccard >= least || (coverage >= covered && ours.size >= 3)
  return { score: Math.max(jaccard, coverage), strong: isAlike(0.7, 0.85), plausible: isAlike(0.45, 0.7) }
}

export function scoreCandidate(
  { title, mainTitle, year, authorLast }: Omit<OaInput, 'doi'>,
  candidate: OaCandidate,
): { score: number; confident: boolean; plausible: boolean } {
  const titles = [compareTitles(title, candidate.title)]
  // Where only one of the two has a subtitle, the other may leave it out.
  if (!mainTitle !== !candidate.mainTitle)
    titles.push(compareTitles(mainTitle ?? title, candidate.mainTitle ?? candidate.title))

  const yearFits = !year || candidate.year === undefined || Math.abs(Number(year) - candidate.year) <= 1
  const surname = normalizeTitle(authorLast)
  const authorFits = !surname || candidate.authors.some(author => normalizeTitle(author).includes(surname))
  return {
    score: Math.max(...titles.map(({ score }) => score)),
    confident: titles.some(({ strong }) => strong) && yearFits && authorFits,
    plausible: titles.some(({ plausible }) => plausible) && yearFits,
  }
}

// ---- The decision

const none = (reason: string): OaOutcome => ({ status: 'none', reason })

/** So many of the best matches are asked for a PDF. */
const TRIES = 2

/** Fails when a look-up fails. */
export async function locateOa(input: OaInput, lookups: OaLookupDeps = defaultDeps): Promise<OaOutcome> {
  const { oaPdfForDoi, resolveByTitle } = lookups
  if (input.doi) {
    const hit = await oaPdfForDoi(input.doi)
    return hit ? { status: 'attach', via: 'doi', ...hit } : none('No open-access copy is available for this DOI.')
  }
  const title = input.title.trim()
  if (!title) return none('No DOI or title to search with.')

  const matches = (await resolveByTitle({ ...input, title }))
    .flatMap(({ doi, ...work }) => (doi ? [{ doi, ...work, ...scoreCandidate({ ...input, title }, work) }] : []))
    .toSorted((a, b) => b.score - a.score)
  const [best] = matches
  if (!best?.plausible) return none('No matching record found.')

  const sure = matches.filter(({ confident }) => confident)
  for (const { doi, title: matchedTitle, score } of sure.slice(0, TRIES)) {
    const hit = await oaPdfForDoi(doi)
    if (hit) return { status: 'attach', via: 'fuzzy', matchedTitle, score, ...hit }
  }
  if (sure[0]) return none(`Matched “${sure[0].title}” but no open-access PDF was found.`)

  const hit = await oaPdfForDoi(best.doi)
  if (!hit) return none('No open-access PDF found.')
  return {
    status: 'candidate',
    pdfUrl: hit.pdfUrl,
    matchedTitle: best.title,
    score: best.score,
    ...(best.year !== undefined && { year: String(best.year) }),
    reason: 'Possible match — review before attaching.',
  }
}

// ---- The services

/** Whom the services may write to when the program troubles them. */
let contactEmail = ''
export const setContactEmail = (address: string): void => void (contactEmail = address.trim())

/** The answer to a request that succeeded, without the members that are null. */
function readAnswer({ status, json }: { status: number; json?: unknown }): XmlNode {
  if (status < 200 || status > 299) throw rateLimitError(status)
  return readJson(JSON.stringify(json))
}

export async function unpaywallPdf(storedDoi: string): Promise<OaPdfHit | undefined> {
  if (!contactEmail) throw new Error('Set a contact email in Preferences → Citations to use Find Open-Access PDFs.')
  const doi = plainDoi(storedDoi)
  if (!doi) return undefined
  const path = encodeURI(doi).replace(/[?#]/g, encodeURIComponent)
  const email = encodeURIComponent(contactEmail)
  const answer = await politeGet(`https://api.unpaywall.org/v2/${path}?email=${email}`)
  if (answer.status === 404 || answer.status === 422) {
    // 422 also means that the contact address was refused: the answer says so.
    const { message } = (answer.json ?? {}) as { message?: unknown }
    if (answer.status === 422 && typeof message === 'string' && message) throw new Error(message)
    return undefined
  }
  const work = readAnswer(answer)
  const places = [child(work, 'best_oa_location'), ...listed(child(work, 'oa_locations'))]
  const place = places.find(each => textAt(each, 'url_for_pdf'))
  if (!place) return undefined
  const license = textAt(place, 'license')
  return { pdfUrl: overHttps(textAt(place, 'url_for_pdf')), ...(license && { license }) }
}

export async function crossrefResolve({ title }: OaInput): Promise<OaCandidate[]> {
  const query = new URLSearchParams({
    'query.bibliographic': title,
    rows: '5',
    select: 'DOI,title,subtitle,author,issued',
    ...(contactEmail && { mailto: contactEmail }),
  })
  const userAgent = contactEmail ? `${UA} (mailto:${encodeURI(contactEmail)})` : UA
  const answer = readAnswer(await politeGet(`https://api.crossref.org/works?${query}`, userAgent))
  const works = listed(child(answer, 'message', 'items'))
  return parseCrossref(answer).map(({ doi, title: found, year, authorsDisplay }, index) => ({
    ...(doi && { doi }),
    title: found,
    ...(textAt(works[index], 'subtitle') && { mainTitle: htmlAt(works[index], 'title') }),
    ...(year && { year: Number(year) }),
    authors: authorsDisplay.split(', ').filter(Boolean),
  }))
}

const defaultDeps: OaLookupDeps = { oaPdfForDoi: unpaywallPdf, resolveByTitle: crossrefResolve }
