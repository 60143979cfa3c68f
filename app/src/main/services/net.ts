// How the program behaves in the network: it asks services at a pace they can bear, and downloads only from public
// addresses, whatever a service's answer or a redirect names.

import { setTimeout as sleep } from 'node:timers/promises'
import type { Bytes } from '#core/shared/contract.ts'
import { reasonOf } from '#core/shared/messageOf.ts'

export const UA = 'Quireworks (bibliography manager)'

const MIN_GAP_MS = 35
const MAX_RETRIES = 3
const LOOKUP_TIMEOUT_MS = 15_000
const PDF_TIMEOUT_MS = 45_000
const MAX_REDIRECTS = 5
const MAX_REMEMBERED = 4000
const MAX_BYTES = 200 * 2 ** 20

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

/** The time is for the whole answer, its body included. */
export async function fetchWithTimeout<T>(
  url: string,
  init: RequestInit,
  ms: number,
  read: (answer: Response) => Promise<T>,
): Promise<T> {
  const signal = AbortSignal.timeout(ms)
  try {
    return await read(await fetch(url, { ...init, signal }))
  } catch (failure) {
    throw new Error(signal.aborted ? `No answer after ${ms / 1000} s` : reasonOf(failure), { cause: failure })
  }
}

let nextSlot = 0

/** Lets callers go one by one, in the order in which they came. */
async function throttle(): Promise<void> {
  const now = Date.now()
  const slot = Math.max(now, nextSlot)
  nextSlot = slot + MIN_GAP_MS
  if (slot > now) await sleep(slot - now)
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

/** Nothing when a refusal holds no JSON; an answer that succeeds without any is a failure. */
const readJson = async (answer: Response): Promise<unknown> =>
  answer.ok ? answer.json() : answer.json().catch(() => undefined)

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

async function readBytes(answer: Response): Promise<Bytes | undefined> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of answer.body ?? []) {
    size += chunk.length
    if (size > MAX_BYTES) return undefined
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
        if (answer.ok) return { bytes: await readBytes(answer) }
        await answer.body?.cancel()
        return { location: answer.status < 400 ? answer.headers.get('location') : null }
      })
      if (!location) return bytes
      url = new URL(location, url).href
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
