// Finds out where an open-access copy of a work lies: by its DOI, else by the record that fits its title, year and first
// author best. The matching itself needs no network.

import { plainDoi } from '#core/model/doi.ts'
import { politeGet, rateLimitError, UA } from './net.ts'

/** What is known of the work; any of it may be empty. */
export interface OaWork {
  doi: string
  title: string
  year: string
  /** Surname of the first author. */
  authorLast: string
}

export interface OaCandidate {
  doi?: string
  title: string
  year?: number
  /** Given name first. */
  authors: string[]
}

export interface OaPdfHit {
  pdfUrl: string
  license?: string
}

export type OaOutcome =
  | { status: 'attach'; via: 'doi'; pdfUrl: string; license?: string }
  | { status: 'attach'; via: 'fuzzy'; pdfUrl: string; license?: string; matchedTitle: string; score: number }
  | { status: 'candidate'; pdfUrl: string; matchedTitle: string; score: number; year?: string; reason: string }
  | { status: 'none'; reason: string }

export interface OaLookupDeps {
  oaPdfForDoi: (doi: string) => Promise<OaPdfHit | undefined>
  resolveByTitle: (work: OaWork) => Promise<OaCandidate[]>
}

// ---- Matching

/** Only letters of the English alphabet and digits are compared: a title in another script matches nothing. */
export const normalizeTitle = (title: string): string =>
  title
    .replace(/\$[^$]*\$/g, ' ')
    .replace(/\\[a-z]+/gi, ' ')
    .replace(/\\[^a-z]/gi, '')
    .replace(/[{}]/g, '')
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9 ]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()

export const titleTokens = (title: string): Set<string> => new Set(normalizeTitle(title).split(' ').filter(Boolean))

/** From an author field as it is stored. */
export function firstAuthorSurname(authors: string): string {
  const first = authors.split(/\s+and\s+/i)[0]!.trim()
  return first.includes(',') ? first.slice(0, first.indexOf(',')).trim() : (first.split(/\s+/).at(-1) ?? '')
}

interface Match {
  score: number
  /** Good enough to attach unseen. */
  confident: boolean
  /** Good enough to show. */
  plausible: boolean
}

export function scoreCandidate({ title, year, authorLast }: OaWork, candidate: OaCandidate): Match {
  const wanted = titleTokens(title)
  const found = titleTokens(candidate.title)
  const common = wanted.intersection(found).size
  const jaccard = wanted.size && found.size ? common / wanted.union(found).size : 0
  const coverage = wanted.size ? common / wanted.size : 0
  const fits = (least: number, leastCoverage: number) =>
    jaccard >= least || (wanted.size >= 3 && coverage >= leastCoverage)

  const yearFits = !year || candidate.year === undefined || Math.abs(Number.parseInt(year, 10) - candidate.year) <= 1
  const author = normalizeTitle(authorLast)
  const authorFits = !author || candidate.authors.some(name => normalizeTitle(name).includes(author))
  return {
    score: Math.max(jaccard, coverage),
    confident: fits(0.7, 0.85) && yearFits && authorFits,
    plausible: fits(0.45, 0.7) && yearFits,
  }
}

/** Fails when a look-up does. */
export async function locateOa(work: OaWork, deps: OaLookupDeps = defaultDeps): Promise<OaOutcome> {
  if (work.doi) {
    const hit = await deps.oaPdfForDoi(work.doi)
    if (hit) return { status: 'attach', via: 'doi', ...hit }
    return { status: 'none', reason: 'No open-access copy is available for this DOI.' }
  }
  const title = work.title.trim()
  if (!title) return { status: 'none', reason: 'No DOI or title to search with.' }

  const matches = (await deps.resolveByTitle({ ...work, title }))
    .flatMap(({ doi, ...candidate }) => (doi ? [{ doi, ...candidate, ...scoreCandidate(work, candidate) }] : []))
    .sort((a, b) => b.score - a.score)
  const [best] = matches
  // The best one alone decides whether the work was found at all.
  if (!best?.plausible) return { status: 'none', reason: 'No matching record found.' }

  const confident = matches.filter(match => match.confident).slice(0, 2)
  for (const { doi, title: matchedTitle, score } of confident) {
    const hit = await deps.oaPdfForDoi(doi)
    if (hit) return { status: 'attach', via: 'fuzzy', ...hit, matchedTitle, score }
  }
  if (confident[0])
    return { status: 'none', reason: `Matched “${confident[0].title}” but no open-access PDF was found.` }
  const hit = await deps.oaPdfForDoi(best.doi)
  if (!hit) return { status: 'none', reason: 'No open-access PDF found.' }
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

const UNPAYWALL = 'https://api.unpaywall.org/v2/'
const CROSSREF = 'https://api.crossref.org/works'

/** Both services want to know whom to write to. */
let contactEmail = ''

export function setContactEmail(address = ''): void {
  contactEmail = address.trim()
}

type Json = Record<string, unknown>
const record = (value: unknown): Json => (typeof value === 'object' && value ? (value as Json) : {})
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : value === undefined || value === null ? [] : [value]) // prettier-ignore
const text = (value: unknown): string => (typeof value === 'string' ? value : '')

const succeeded = (status: number) => status >= 200 && status < 300

export async function unpaywallPdf(stored: string): Promise<OaPdfHit | undefined> {
  if (!contactEmail) throw new Error('Set a contact email in Preferences → Citations to use Find Open-Access PDFs.')
  const doi = plainDoi(stored)
  if (!doi) return undefined
  // The slash stays one; other signs would end the path.
  const path = encodeURIComponent(doi).replaceAll('%2F', '/')
  const { status, json } = await politeGet(`${UNPAYWALL}${path}?email=${encodeURIComponent(contactEmail)}`)
  const answer = record(json)
  // It refuses a contact address with the status that unknown works get, but says so.
  if (status === 422 && text(answer.message)) throw new Error(text(answer.message))
  if (status === 404 || status === 422) return undefined
  if (!succeeded(status)) throw rateLimitError(status)
  const places = [answer.best_oa_location, ...list(answer.oa_locations)].map(record)
  const place = places.find(({ url_for_pdf: url }) => text(url))
  return place && { pdfUrl: text(place.url_for_pdf), ...(text(place.license) && { license: text(place.license) }) }
}

export async function crossrefResolve({ title }: OaWork): Promise<OaCandidate[]> {
  const query = new URLSearchParams({ 'query.bibliographic': title, rows: '5', select: 'DOI,title,author,issued' })
  if (contactEmail) query.set('mailto', contactEmail)
  const agent = contactEmail ? `${UA} (mailto:${contactEmail})` : UA
  const { status, json } = await politeGet(`${CROSSREF}?${query}`, agent)
  if (!succeeded(status)) throw rateLimitError(status)
  return list(record(record(json).message).items).map(item => {
    const { DOI, title: titles, author, issued } = record(item)
    const [year] = list(list(record(issued)['date-parts'])[0])
    const authors = list(author).map(person => {
      const { given, family, name } = record(person)
      return text(family) ? `${text(given)} ${text(family)}`.trim() : text(name)
    })
    return {
      ...(text(DOI) && { doi: text(DOI) }),
      title: text(list(titles)[0]),
      ...(typeof year === 'number' && { year }),
      authors: authors.filter(Boolean),
    }
  })
}

const defaultDeps: OaLookupDeps = { oaPdfForDoi: unpaywallPdf, resolveByTitle: crossrefResolve }
