/*
 * Checks which addresses may be fetched and remembered, how downloads follow redirects, and how
 * look-ups are timed, spaced and repeated. Tests of traffic replace the global `fetch` and judge
 * the calls that reach it; one uses a real server on the loopback address, which works because
 * `fetchWithTimeout` itself doesn't judge addresses. Clocks are real, so limits on time leave some
 * slack. The remembered addresses and the queues live in the imported module and carry over from
 * test to test.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import {
  downloadPdf,
  fetchWithTimeout,
  isPubliclyFetchable,
  isRememberedUrl,
  nextBackoffMs,
  politeGet,
  RateLimitError,
  readText,
  rememberFetchableUrl,
} from './net.ts'

// The test with a real server needs the real `fetch` back after the stub of the download test.
afterEach(() => vi.unstubAllGlobals())

const NUMBERS = ['10.0.0.5', '172.20.1.1', '192.168.1.1', '169.254.169.254', '100.64.0.1', '192.0.2.1', '224.0.0.1']
const LOOPS = ['127.0.0.1', '0.0.0.0', '2130706433', '0x7f.1', '127.0.0.1.', '[::1]', '[::]', '[::ffff:10.1.2.3]']
/**
 * In `::ffff:a01:203` the group `a01` holds the bytes 10 and 1, so it is judged like 10.1.x.x.
 * `febf` is the upper end of the link-local range.
 */
const LOCAL = ['[::ffff:a01:203]', '[fd00::1]', '[fe80::1]', '[febf::1]', 'localhost', 'localhost.', 'a.localhost']
/**
 * `intranet` fails for want of a dot, and the last two because they carry a user name, though
 * their host is public.
 */
const NAMES = [
  'LOCALHOST.localdomain',
  'printer.local.',
  'db.internal',
  'intranet',
  'ada@example.org',
  'a:b@example.org',
]

test.each([...NUMBERS, ...LOOPS, ...LOCAL, ...NAMES])('nothing is fetched from %s', host => {
  expect(isPubliclyFetchable(`https://${host}/x.pdf`)).toBe(false)
})

// The first two lie just past the private ranges, which end at 172.31 and 100.127.
test.each(['172.32.0.1', '100.128.0.1', '[2001:db8::1]', 'example.org:8443', 'example.org.'])(
  '%s is public, but for plain text',
  host => {
    expect([isPubliclyFetchable(`https://${host}/`), isPubliclyFetchable(`http://${host}/`)]).toEqual([true, false])
  },
)

test('the last 4000 public addresses are remembered', () => {
  // This adds 4001 addresses, one more than are kept, so number 0, the oldest, has to go.
  for (let number = 0; number <= 4000; number++) rememberFetchableUrl(`https://example.org/${number}`)
  rememberFetchableUrl('https://localhost/')
  expect([0, 1, 4000].map(number => isRememberedUrl(`https://example.org/${number}`))).toEqual([false, true, true])
  expect(isRememberedUrl('https://localhost/')).toBe(false)
})

/** Answers each address with what the table says; a redirect is the address that it leads to. */
function standIn(answers: Record<string, string | number>): string[] {
  const asked: string[] = []
  vi.stubGlobal('fetch', async (url: string) => {
    asked.push(url)
    const answer = answers[url] ?? 404
    // A `retry-after` of 0 makes `politeGet` repeat at once instead of backing off for seconds.
    if (typeof answer === 'number') return new Response(null, { status: answer, headers: { 'retry-after': '0' } })
    const leadsOn = /^(https?:|\/)/.test(answer)
    return leadsOn ? new Response(null, { status: 302, headers: { location: answer } }) : new Response(answer)
  })
  return asked
}

test('a download follows its redirects, but never into the own network', async () => {
  // The table has `b.org/3` only under https: the download succeeds only if the redirect to http
  // is raised to it.
  const asked = standIn({
    'https://a.org/1': '/2',
    'https://a.org/2': 'http://b.org/3',
    'https://b.org/3': '%PDF-1.7',
    'https://a.org/router': 'https://192.168.0.1/',
    'https://a.org/login': '<html>',
    'https://a.org/round': '/round',
  })
  expect(Buffer.from((await downloadPdf('https://a.org/1'))!).toString()).toBe('%PDF-1.7')
  for (const page of ['router', 'login', 'gone', 'round'])
    expect(await downloadPdf(`https://a.org/${page}`)).toBeUndefined()
  // An undefined result could also come from a request that failed; the list shows that none was
  // made.
  expect(asked.filter(url => url.includes('192.168'))).toEqual([])
  // The first request and five redirects make six.
  expect(asked.filter(url => url.endsWith('round'))).toHaveLength(6)
})

test('an answer that stops half-way fails in time', async () => {
  // The headers and one byte arrive but the body never ends, so the time limit must also cover
  // reading it.
  const server = createServer((_, response) => void response.writeHead(200).write('{'))
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  await expect(fetchWithTimeout(url, {}, 100, answer => answer.text())).rejects.toThrow(
    /^No answer from .* after 0.1 s$/,
  )
  server.closeAllConnections()
  server.close()
})

test('look-ups keep their distance, and a busy service is asked again', async () => {
  const asked = standIn({ 'https://a.org/': '{"a":1}', 'https://a.org/busy': 429, 'https://a.org/down': 503 })
  const start = Date.now()
  const answers = await Promise.all(['', 'gone', ''].map(page => politeGet(`https://a.org/${page}`)))
  expect(answers).toEqual([{ status: 200, json: { a: 1 } }, { status: 404 }, { status: 200, json: { a: 1 } }])
  // With 35 ms between turns the third request starts after about 70 ms; 69 allows for rounding.
  expect(Date.now() - start).toBeGreaterThanOrEqual(69)
  await expect(politeGet('https://a.org/busy')).rejects.toBeInstanceOf(RateLimitError)
  await expect(politeGet('https://a.org/down')).rejects.toThrow('Lookup HTTP 503')
  // Two addresses are asked four times each: once, and three times again.
  expect(asked.slice(3)).toHaveLength(8)
})

test('three requests at once go to Crossref, a while apart, however they are made', async () => {
  const started: number[] = []
  // Held back so that each request stays under way until the test answers it.
  const answers: ((answer: Response) => void)[] = []
  vi.stubGlobal('fetch', () => {
    started.push(performance.now())
    return new Promise(resolve => answers.push(resolve))
  })
  const url = 'https://api.crossref.org/works'
  const read = (answer: Response) => answer.text()
  const all = [...[1, 2, 3].map(() => fetchWithTimeout(url, {}, 5000, read)), politeGet(url)]
  // Starts fall at about 0, 350 and 700 ms. The gap alone would let a fourth go at 1050, so three
  // starts by 1200 show the limit on requests at once.
  await sleep(1200)
  expect(started).toHaveLength(3)
  answers[0]!(new Response())
  await vi.waitFor(() => expect(started).toHaveLength(4))
  // The repeat after a 429 has to queue for Crossref again, and its gap is measured with the
  // others.
  answers[3]!(new Response(null, { status: 429, headers: { 'retry-after': '0' } }))
  await vi.waitFor(() => expect(started).toHaveLength(5))
  // Settling a promise again does nothing, so only the requests still open get this answer.
  for (const answer of answers) answer(new Response('{}'))
  await Promise.all(all)
  const gaps = started.slice(1).map((time, i) => time - started[i]!)
  expect(Math.min(...gaps)).toBeGreaterThan(300)
})

test('a long answer is not read, and a missing connection is told in words', async () => {
  const megabyte = new Uint8Array(2 ** 20).fill(0x20)
  let sent = 0
  vi.stubGlobal('fetch', async (url: string) => {
    const cause = Object.assign(new Error('getaddrinfo ENOTFOUND a.org'), { code: 'ENOTFOUND' })
    if (url.endsWith('off')) throw new TypeError('fetch failed', { cause })
    const endless = new ReadableStream({
      pull(stream) {
        sent++
        stream.enqueue(megabyte)
      },
    })
    return new Response(endless)
  })
  await expect(fetchWithTimeout('https://a.org/', {}, 5000, readText)).rejects.toThrow('The answer is too long.')
  // The limit of 20 MiB is passed by the 21st chunk; a few more may have been pulled ahead.
  expect(sent).toBeLessThan(25)
  await expect(fetchWithTimeout('https://a.org/off', {}, 5000, readText)).rejects.toThrow(
    'a.org can’t be reached. Is there a connection to the internet?',
  )
})

// Without a usable number of seconds the wait is 500 ms, doubled per attempt: the third gives
// 2000, and the ninth would give 128,000 but stops at 16,000. A date is no number, and 120 seconds
// are cut to 5.
test.each([
  [1, null, 500],
  [3, 'Wed, 21 Oct 2026 07:28:00 GMT', 2000],
  [9, null, 16_000],
  [1, '120', 5000],
  [1, '2', 2000],
])('attempt %i after "%s" waits %i ms', (attempt, retryAfter, ms) => {
  // The jitter of 0 keeps the result exact; otherwise up to a quarter is added to the program's
  // own waits.
  expect(nextBackoffMs(attempt, retryAfter, 0)).toBe(ms)
})
