// How the program behaves in the network: it asks services at a pace they can bear, and downloads only from public
// addresses, whatever a service's answer or a redirect names.

import { setTimeout as sleep } from 'node:timers/promises'
import type { Bytes } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'

export const UA = 'Quireworks (bibliography manager)'

const MAX_RETRIES = 3
const LOOKUP_TIMEOUT_MS = 15_000
const PDF_TIMEOUT_MS = 45_000
const MAX_REDIRECTS = 5
const MAX_REMEMBERED = 4000
const MAX_BYTES = 200 * 2 ** 20
/** All windows stand still while an answer is read. */
const MAX_ANSWER_BYTES = 20 * 2 ** 20

const BLOCKED_NAMES = ['localhost', 'localhost.localdomain', 'ip6-localhost', 'broadcasthost']

const isPrivateIpv4 = (a: number, b: number): boolean =>
  a === 0 ||
  a === 10 ||
  a === 127 ||
  (a === 169 && b === 254) ||
  (a === 172 && b >= 16 && b <= 31) ||
  (a === 192 && (b === 168 || b === 0)) ||
  (a === 100 && b >= 64 && b <= 127) ||
  a >= 224

function isPrivateIpv6(address: string): boolean {
  const mapped = /^::ffff:([\da-f]{1,4}):[\da-f]{1,4}$/.exec(address)
  if (mapped) {
    const high = parseInt(mapped[1]!, 16)
    return isPrivateIpv4(high >> 8, high & 255)
  }
  return /^(::1?$|fe[89ab][\da-f]|f[cd])/.test(address)
}

/** Judges the address as it is written: names are not resolved. */
export function isPubliclyFetchable(address: string): boolean {
  const url = URL.parse(address)
  if (url?.protocol !== 'https:' || url.username || url.password) return false
  // The parser has brought every spelling of a number address to the one that is judged here.
  const host = url.hostname.replace(/\.$/, '')
  if (host.startsWith('[')) return !isPrivateIpv6(host.slice(1, -1))
  const numbers = /^(\d+)\.(\d+)\.\d+\.\d+$/.exec(host)
  if (numbers) return !isPrivateIpv4(Number(numbers[1]), Number(numbers[2]))
  return host.includes('.') && !BLOCKED_NAMES.includes(host) && !/\.(local|internal|localhost)$/.test(host)
}

/** Old addresses have the plain form of what is long since served safely. */
export const overHttps = (address: string): string => address.replace(/^http:/i, 'https:')

const remembered = new Set<string>()

/** Pages may ask only for addresses that a look-up gave. */
export function rememberFetchableUrl(url: string): void {
  if (!isPubliclyFetchable(url)) return
  remembered.add(url)
  if (remembered.size > MAX_REMEMBERED) remembered.delete(remembered.values().next().value!)
}

export const isRememberedUrl = (url: string): boolean => remembered.has(url)

export const looksLikePdf = (bytes: Uint8Array): boolean =>
  Buffer.from(bytes.buffer, bytes.byteOffset, Math.min(bytes.length, 5)).toString('latin1') === '%PDF-'

/** The time is for the whole answer, its body included, and begins when the service may be asked. */
export const fetchWithTimeout = <T>(
  url: string,
  init: RequestInit,
  ms: number,
  read: (answer: Response) => Promise<T>,
): Promise<T> =>
  inTurn(url, async () => {
    const signal = AbortSignal.timeout(ms)
    try {
      return await read(await fetch(url, { ...init, signal }))
    } catch (failure) {
      const { host } = new URL(url)
      const reason = signal.aborted ? `No answer from ${host} after ${ms / 1000} s` : reasonOf(failure, host)
      throw new Error(reason, { cause: failure })
    }
  })

const UNREACHABLE = /^(ENOTFOUND|EAI_AGAIN|ENET|EHOST|ECONN|ETIMEDOUT|UND_ERR_CONNECT)/

/** `fetch failed` is all that the failure of a request itself says. */
function reasonOf(failure: unknown, host: string): string {
  const { cause } = failure as { cause?: NodeJS.ErrnoException }
  if (UNREACHABLE.test(cause?.code ?? '')) return `${host} can’t be reached. Is there a connection to the internet?`
  return cause?.message || messageOf(failure)
}

interface Pace {
  /** Between the starts of two requests. */
  gapMs: number
  /** So many may be under way. */
  atOnce: number
}

/** What services allow: they refuse those who ask more at once, or sooner. */
export const PACES = new Map<string, Pace>([
  ['api.crossref.org', { gapMs: 350, atOnce: 3 }],
  ['eutils.ncbi.nlm.nih.gov', { gapMs: 350, atOnce: 3 }],
  // One in three seconds, counted from when a request gets there: the first takes longer.
  ['export.arxiv.org', { gapMs: 3500, atOnce: 1 }],
])

/** Lets callers go one by one, in the order in which they came. */
function paced(gapMs: number): () => Promise<void> {
  let next = Promise.resolve()
  return () => {
    const turn = next
    next = turn.then(() => sleep(gapMs))
    return turn
  }
}

const throttle = paced(35)

interface Queue {
  slot: () => Promise<void>
  places: number
  waiting: (() => void)[]
}

/** By host, from the first request on. */
const queues = new Map<string, Queue>()

function queueFor(url: string): Queue | undefined {
  const host = URL.parse(url)?.host ?? ''
  const pace = PACES.get(host)
  if (pace && !queues.has(host)) queues.set(host, { slot: paced(pace.gapMs), places: pace.atOnce, waiting: [] })
  return queues.get(host)
}

async function inTurn<T>(url: string, ask: () => Promise<T>): Promise<T> {
  const queue = queueFor(url)
  if (!queue) return ask()
  if (queue.places) queue.places--
  else await new Promise<void>(resolve => queue.waiting.push(resolve))
  try {
    await queue.slot()
    return await ask()
  } finally {
    const next = queue.waiting.shift()
    if (next) next()
    else queue.places++
  }
}

export function nextBackoffMs(attempt: number, retryAfter: string | null, jitter = Math.random()): number {
  const seconds = retryAfter?.trim() ? Number(retryAfter) : NaN
  if (seconds >= 0 && seconds < Infinity) return Math.min(seconds * 1000, 5000)
  return Math.round(Math.min(500 * 2 ** (attempt - 1), 16_000) * (1 + 0.25 * jitter))
}

/** A service keeps refusing because it was asked too often: others of the same run will fare no better. */
export class RateLimitError extends Error {
  override name = 'RateLimitError'
}

export const rateLimitError = (status: number): Error =>
  status === 429
    ? new RateLimitError('The lookup service is rate-limiting requests — wait a moment or run a smaller selection.')
    : new Error(`Lookup HTTP ${status}`)

/** The text of what a service answers. */
export async function readText(answer: Response): Promise<string> {
  const bytes = await readBytes(answer, MAX_ANSWER_BYTES)
  if (!bytes) throw new Error('The answer is too long.')
  return new TextDecoder().decode(bytes)
}

/** Nothing when a refusal holds no JSON; an answer that succeeds without any is a failure. */
function readJson(answer: Response): Promise<unknown> {
  const json = readText(answer).then(text => JSON.parse(text) as unknown)
  return answer.ok ? json : json.catch(() => undefined)
}

/** Asks a service for JSON, again when it is busy. Other refusals are answers: the caller judges the status. */
export async function politeGet(url: string, userAgent = UA): Promise<{ status: number; json?: unknown }> {
  for (let attempt = 0; ; attempt++) {
    let failure: unknown
    let retryAfter: string | null = null
    await throttle()
    try {
      const init = { headers: { 'User-Agent': userAgent } }
      const answer = await fetchWithTimeout(url, init, LOOKUP_TIMEOUT_MS, async response => {
        retryAfter = response.headers.get('retry-after')
        return { status: response.status, json: await readJson(response) }
      })
      if (answer.status !== 429 && answer.status < 500) return answer
      failure = rateLimitError(answer.status)
    } catch (error) {
      failure = error
    }
    if (attempt === MAX_RETRIES) throw failure
    await sleep(nextBackoffMs(attempt + 1, retryAfter))
  }
}

/** Nothing when there are too many. */
async function readBytes(answer: Response, most: number): Promise<Bytes | undefined> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of answer.body ?? []) {
    size += chunk.length
    if (size > most) return undefined
    chunks.push(chunk)
  }
  return Buffer.concat(chunks, size)
}

/** The bytes behind an address; nothing when they don't come, are too many or lie at an address that is not public. */
export async function download(address: string, ms: number, userAgent = UA): Promise<Bytes | undefined> {
  const init: RequestInit = { headers: { 'User-Agent': userAgent }, redirect: 'manual' }
  let url = address
  try {
    for (let request = 0; request <= MAX_REDIRECTS; request++) {
      if (!isPubliclyFetchable(url)) return undefined
      const { bytes, location } = await fetchWithTimeout(url, init, ms, async answer => {
        if (answer.ok) return { bytes: await readBytes(answer, MAX_BYTES) }
        await answer.body?.cancel()
        return { location: answer.status < 400 ? answer.headers.get('location') : null }
      })
      if (!location) return bytes
      url = overHttps(new URL(location, url).href)
    }
  } catch {
    // The caller says what did not come.
  }
  return undefined
}

export async function downloadPdf(url: string): Promise<Bytes | undefined> {
  const bytes = await download(url, PDF_TIMEOUT_MS)
  return bytes && looksLikePdf(bytes) ? bytes : undefined
}
