// Covers of journals: those of a collection that may lie in the program's resources, and the user's own, dropped onto an
// entry or chosen among the pictures that Wikipedia shows of journals.

import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { CoverProposal } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { child, type XmlNode } from '#core/shared/xml.ts'
import { collapseWhitespace } from '#core/tex/whitespace.ts'
import { freePath } from '../disk/freePath.ts'
import { replaceFile } from '../disk/replaceFile.ts'
import type { JournalRef } from '../store/listing.ts'
import { readJson, textAt } from './lookup/hits.ts'
import { download, fetchWithTimeout, readText } from './net.ts'

interface CoverHit {
  file: string
  kind: string
  /** Whether the picture lies in the user's folder. */
  userFile: boolean
}

/** ISSNs and names are normalized. A journal's ISSN-L stands for all its ISSNs. */
interface CoverIndex {
  issnLToCover: Map<string, CoverHit>
  issnToIssnL: Map<string, string>
  nameToIssnL: Map<string, string>
  nameToCover: Map<string, CoverHit>
}

interface LoadedCovers {
  /** Empty when the program came without covers. */
  dir: string
  userDir: string
  index: CoverIndex
}

const normalizeIssn = (issn: string): string => issn.replace(/[^\dx]/gi, '').toUpperCase()

const asciiName = (name: string): string =>
  name
    .toLowerCase()
    .replace(/^the\s+/, '')
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()

/** Names in other scripts have nothing but themselves to tell them apart. */
function normalizeName(name: string): string {
  const written = collapseWhitespace(name.normalize('NFC')).toLowerCase()
  return /(?!\p{Script=Latin})\p{L}/u.test(written) ? written : asciiName(written) || written
}

// ---- The records on the disk

type Stored = Record<string, unknown>

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')
const issnsOf = ({ issn }: Stored): string[] => [issn].flat().map(textOf).map(normalizeIssn).filter(Boolean)

/** Fails when the file holds no list. */
function parseRecords(path: string): Stored[] {
  const list: unknown = JSON.parse(readFileSync(path, 'utf8'))
  if (!Array.isArray(list)) throw new Error(`"${path}" holds no list`)
  return list.filter((record): record is Stored => typeof record === 'object' && record !== null)
}

function readRecords(path: string): Stored[] {
  try {
    return parseRecords(path)
  } catch {
    return []
  }
}

function buildCoverIndex(manifest: Stored[], records: Stored[], named: Stored[]): CoverIndex {
  const index: CoverIndex = {
    issnLToCover: new Map(),
    issnToIssnL: new Map(),
    nameToIssnL: new Map(),
    nameToCover: new Map(),
  }
  for (const record of manifest) {
    const [issnL, file] = [normalizeIssn(textOf(record.issnL)), textOf(record.file)]
    const kind = textOf(record.kind) || 'unknown'
    if (issnL && file) index.issnLToCover.set(issnL, { file, kind, userFile: false })
  }
  for (const record of records) {
    const issnL = normalizeIssn(textOf(record.issnL))
    if (!issnL) continue
    for (const issn of [issnL, ...issnsOf(record)]) index.issnToIssnL.set(issn, issnL)
    const name = normalizeName(textOf(record.name))
    if (name) index.nameToIssnL.set(name, issnL)
  }
  addNamed(index, named, false)
  return index
}

/** The user's covers go before all others; shipped ones that are known by name don't replace any of the manifest. */
function addNamed(index: CoverIndex, records: Stored[], userFile: boolean): void {
  for (const record of records) {
    const [name, file] = [textOf(record.name), textOf(record.file)]
    if (!name || !file) continue
    const hit = { file, kind: textOf(record.kind) || (userFile ? 'user' : 'wikipedia'), userFile }
    index.nameToCover.set(normalizeName(name), hit)
    const issns = issnsOf(record)
    const issnL = normalizeIssn(textOf(record.issnL)) || issns[0]
    if (!issnL) continue
    if (userFile || !index.issnLToCover.has(issnL)) index.issnLToCover.set(issnL, hit)
    for (const issn of [issnL, ...issns]) index.issnToIssnL.set(issn, issnL)
  }
}

const mergeUserCovers = (index: CoverIndex, records: Stored[]): void => addNamed(index, records, true)

// ---- Finding a cover

const findJournalsDir = (appPath: string): string =>
  [join(appPath, 'resources'), join(dirname(appPath), 'resources'), join(dirname(appPath), 'app/resources')]
    .map(resources => join(resources, 'journals'))
    .find(folder => existsSync(join(folder, 'covers/index.json'))) ?? ''

export const userCoversDir = (userDataPath: string): string => join(userDataPath, 'journal-covers')

let loaded: LoadedCovers | undefined

export function loadCoverIndex(appPath: string, userDataPath: string): LoadedCovers {
  if (loaded) return loaded
  const dir = findJournalsDir(appPath)
  const shipped = (file: string) => (dir ? readRecords(join(dir, file)) : [])
  const index = buildCoverIndex(
    shipped('covers/index.json'),
    [...shipped('philosophy.json'), ...shipped('top-journals.json')],
    shipped('covers/wikipedia-index.json'),
  )
  const userDir = userCoversDir(userDataPath)
  mergeUserCovers(index, readRecords(join(userDir, 'index.json')))
  return (loaded = { dir, userDir, index })
}

/** Call it after covers were saved. */
export function invalidateCoverIndex(): void {
  loaded = undefined
}

export function resolveCover(index: CoverIndex, { journal, issn }: JournalRef): CoverHit | undefined {
  const own = normalizeIssn(issn)
  const name = normalizeName(journal)
  return (
    index.issnLToCover.get(index.issnToIssnL.get(own) ?? own) ??
    index.nameToCover.get(name) ??
    index.issnLToCover.get(index.nameToIssnL.get(name) ?? '')
  )
}

/** Always inside the folder of covers, whatever the record says. */
export const coverPathOf = ({ dir, userDir }: LoadedCovers, { file, userFile }: CoverHit): string =>
  join(userFile ? userDir : join(dir, 'covers'), basename(file))

// ---- The user's covers

interface UserCover {
  name: string
  kind: 'user' | 'wikipedia'
  ext: string
  bytes: Uint8Array
  issn?: string | undefined
  sourceUrl?: string
  wikiTitle?: string
}

/** Answers the name of the file. A cover that the journal had is replaced; its picture stays in the folder. */
export function saveUserCover(userDir: string, cover: UserCover): string {
  const { name, kind, bytes, issn, sourceUrl, wikiTitle } = cover
  mkdirSync(userDir, { recursive: true })
  const list = join(userDir, 'index.json')
  const others = recordsToExtend(list).filter(record => normalizeName(textOf(record.name)) !== normalizeName(name))

  const taken = new Set(others.map(record => textOf(record.file)))
  const slug = asciiName(name).replaceAll(' ', '-').slice(0, 60) || 'journal'
  const ext = cover.ext.toLowerCase().replace(/[^a-z0-9]/g, '') || 'jpg'
  let file = `${slug}-${kind}.${ext}`
  for (let number = 2; taken.has(file); number++) file = `${slug}-${kind}-${number}.${ext}`

  replaceFile(join(userDir, file), bytes)
  const record = { name, file, kind, ...(issn && { issn: [issn] }), sourceUrl, wikiTitle }
  replaceFile(list, Buffer.from(JSON.stringify([...others, record], null, 2)))
  return file
}

/** A list that can't be read is kept under another name before a new one takes its place. */
function recordsToExtend(path: string): Stored[] {
  if (!existsSync(path)) return []
  try {
    return parseRecords(path)
  } catch {
    renameSync(path, freePath(`${path}.broken`))
    return []
  }
}

// ---- Wikipedia

const LIMIT_MS = 8000
const SEARCH = 'https://en.wikipedia.org/w/api.php'
const UA = 'Tomarel-Kestrel/0.1 (journal cover fetcher; https://quireworks.invalid)'

export const extFromUrl = (url: string): string =>
  (/\.(jpe?g|png|gif|webp|svg)(?=$|[?#])/i.exec(url)?.[1] ?? 'jpg').toLowerCase().replace('jpeg', 'jpg')

/** How such files begin. */
const PICTURE = /^(\xff\xd8\xff|\x89PNG|GIF8|RIFF[^]{4}WEBP|\s*(<[?!][^>]*>\s*)*<svg[\s>])/
const isPicture = (bytes: Uint8Array): boolean => PICTURE.test(Buffer.from(bytes.subarray(0, 1000)).toString('latin1'))

/** Nothing when Wikipedia shows no picture of the journal. */
async function fetchWikipediaCover(journal: string): Promise<Omit<CoverProposal, 'journal'> | undefined> {
  const query = new URLSearchParams({
    format: 'json',
    action: 'query',
    generator: 'search',
    gsrsearch: `${journal} academic journal`,
    gsrlimit: '3',
    prop: 'pageimages',
    piprop: 'thumbnail',
    pithumbsize: '512',
    pilicense: 'any', // covers are hardly ever free
    redirects: '1',
    origin: '*',
  })
  const headers = { 'User-Agent': UA, 'Api-User-Agent': UA }
  const found = await fetchWithTimeout(`${SEARCH}?${query}`, { headers }, LIMIT_MS, async answer => {
    if (!answer.ok) throw new Error(`Wikipedia HTTP ${answer.status}`)
    return readJson(await readText(answer))
  })
  const rank = (page: XmlNode) => Number(textAt(page, 'index') || 99)
  const page = Object.values((child(found, 'query', 'pages') ?? {}) as Record<string, XmlNode>)
    .sort((a, b) => rank(a) - rank(b))
    .find(each => textAt(each, 'thumbnail', 'source'))
  if (page === undefined) return undefined
  const sourceUrl = textAt(page, 'thumbnail', 'source')
  const data = await download(sourceUrl, LIMIT_MS, UA)
  if (!data || !isPicture(data)) throw new Error(`No picture came from ${sourceUrl}`)
  return { data, ext: extFromUrl(sourceUrl), sourceUrl, wikiTitle: textAt(page, 'title') || journal }
}

/** A scan asks for so many journals at most. */
const SCAN_CAP = 80
/** So many failures in a row are enough: there is no connection, or Wikipedia has enough of us. */
const MAX_FAILURES = 3

/** Looks for covers of journals that have none, one after the other. What was found before a failure counts. */
export async function scanForCovers(journals: JournalRef[], index: CoverIndex) {
  const missing = journals.filter(journal => !resolveCover(index, journal))
  const asked = missing.slice(0, SCAN_CAP)
  const proposals: CoverProposal[] = []
  let failures = 0
  let error: string | undefined
  for (const { journal, issn } of asked) {
    try {
      const proposal = await fetchWikipediaCover(journal)
      if (proposal) proposals.push({ journal, ...(issn && { issn }), ...proposal })
      failures = 0
    } catch (failure) {
      if (++failures < Math.min(MAX_FAILURES, asked.length)) continue
      error = messageOf(failure)
      break
    }
  }
  return {
    proposals,
    missing: missing.length,
    ...(missing.length > SCAN_CAP && { capped: true }),
    ...(error && { error }),
  }
}
