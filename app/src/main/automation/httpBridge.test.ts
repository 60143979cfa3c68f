/*
 * Sends real HTTP requests to the bridge on the local machine and compares whole replies, the
 * status first. `openBridge` starts a library, waits for `bridge.json` to learn the port and the
 * token, and returns `ask`, which sends that token unless it is given other headers. The tests
 * cover who is let in, what each method answers, how changes reach the undo steps and the window,
 * and who may read the token's file.
 */
import { chmodSync, readFileSync, statSync } from 'node:fs'
import { request, type OutgoingHttpHeaders } from 'node:http'
import { text } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import { startBridge } from './httpBridge.ts'
import { startLibrary } from './fixture/startedLibrary.ts'

/**
 * `part10` stands before `part9`, so the sorting of the list shows. Both parts have neither
 * publisher nor year and get them from `Book`.
 */
const LIBRARY = `@book{Book, title = {The {\\"O}l Book}, publisher = {P}, year = 1999}
@inbook{part10, title = {Ten}, author = {Doe, Jane}, crossref = {Book}, abstract = {50%25}, annote = {Mine}}
@inbook{part9, title = {Nine}, crossref = {Book}}`

async function openBridge(library = LIBRARY) {
  const started = await startLibrary(library)
  // Until the file is there and complete, reading or parsing it throws, and `waitFor` tries again
  // for up to ten seconds.
  const place = await vi.waitFor(
    () => JSON.parse(readFileSync(started.at('bridge.json'), 'utf8')) as { port: number; token: string; pid: number },
    10_000,
  )
  /** Answers the status and the reply. The target goes out as it is given. */
  async function ask(path: string, headers: OutgoingHttpHeaders = { 'x-tomarel-token': place.token }) {
    const { promise, resolve, reject } = Promise.withResolvers<string>()
    const sent = request({ host: '127.0.0.1', port: place.port, path, headers, method: 'POST' }, answer => {
      text(answer).then(body => resolve(`${answer.statusCode} ${body}`), reject)
    })
    sent.on('error', reject).end('a body that nobody reads')
    return promise
  }
  return { ...started, place, ask }
}

const METHODS = '200 {"ok":true,"methods":["ping","list","get","search","export","add","set"]}'
const FORBIDDEN = '403 {"ok":false,"error":"forbidden"}'

test('only who has the whole token is let in', async () => {
  const { ask, place, entries } = await openBridge()
  const { token } = place
  const inHeader = { 'X-Tomarel-Token': token }
  expect(token).toMatch(/^[0-9a-f]{48}$/)
  // A token in the header counts before one in the query, even if the header is empty. A token one
  // character short or long is refused, and so is the right one under a foreign host name.
  for (const [target, headers, reply] of [
    ['/', inHeader, METHODS],
    ['//', inHeader, METHODS],
    [`/ping?token=${token}`, {}, METHODS],
    ['/?token=wrong', inHeader, METHODS],
    ['/', {}, FORBIDDEN],
    ['//', {}, FORBIDDEN],
    ['http://[', inHeader, FORBIDDEN],
    [`/add?title=T&token=${token}`, { 'x-tomarel-token': '' }, FORBIDDEN],
    [`/add?title=T&token=${token.slice(1)}`, {}, FORBIDDEN],
    [`/add?title=T&token=${token}0`, {}, FORBIDDEN],
    ['/add?title=T', { ...inHeader, host: `rebound.example:${place.port}` }, FORBIDDEN],
  ] as const)
    expect([target, await ask(target, headers)]).toEqual([target, reply])
  // None of the refused `add` requests has left an entry.
  expect(entries()).toHaveLength(3)
})

// `part9` is listed before `part10`, as numbers and not letter by letter. `+PART10+` is the key
// with blanks around it and other letter case. `jANE+d` finds the author with the first name in
// front, though the field says `Doe, Jane`.
test.each([
  [
    '/list',
    '200 {"ok":true,"entries":[{"citeKey":"Book","title":"The Öl Book","type":"book","year":"1999"},' +
      '{"citeKey":"part9","title":"Nine","type":"inbook","year":"1999"},' +
      '{"citeKey":"part10","title":"Ten","type":"inbook","year":"1999"}]}',
  ],
  [
    '/get?citeKey=+PART10+',
    '200 {"ok":true,"entry":{"citeKey":"part10","type":"inbook","fields":{"Title":"Ten","Author":"Doe, Jane",' +
      '"Crossref":"Book","Abstract":"50%","Publisher":"P","Year":"1999"}}}',
  ],
  ['/get?citeKey=No', '400 {"ok":false,"error":"No entry with cite key \\"No\\"."}'],
  ['/search?q=jANE+d', '200 {"ok":true,"entries":[{"citeKey":"part10","title":"Ten"}]}'],
  ['/export?format=rtf', '400 {"ok":false,"error":"Export format \\"rtf\\" is not supported yet."}'],
  ['/list/', '400 {"ok":false,"error":"Unknown method \\"list/\\"."}'],
  ['/constructor', '400 {"ok":false,"error":"Unknown method \\"constructor\\"."}'],
  ['/set?citeKey=Book&field=a%7Db&value=x', '400 {"ok":false,"error":"“a}b” can\'t be the name of a field."}'],
])('%s', async (target, reply) => {
  const { ask } = await openBridge()
  expect(await ask(target)).toBe(reply)
})

test('each change is an undo step of its own that the window shows', async () => {
  const { ask, desktop, store, documentId, entries, told } = await openBridge('')
  // `type` sets the entry type; neither `Type` nor `token` may end up as a field, as the field
  // names below show.
  const knuth = '/add?type=book&Type=x&token=x&author=Knuth,+Donald&year=1984&title=T'
  expect(await ask(knuth)).toBe('200 {"ok":true,"mutated":true,"citeKey":"Knuth:1984"}')
  // The same request again makes a second entry, whose key gets an `a` to stay unique.
  expect(await ask(knuth)).toBe('200 {"ok":true,"mutated":true,"citeKey":"Knuth:1984a"}')
  expect(entries()).toEqual(['Knuth:1984 book T', 'Knuth:1984a book T'])
  expect(store.itemsOf(documentId)[0]!.fieldNames()).toEqual(['Author', 'Year', 'Title'])

  // Each `ä` becomes six characters in the target, about 60,000 in all, far more than Node's HTTP
  // server accepts by default.
  const note = `100% {sure} ${'ä'.repeat(10_000)}`
  await ask(`/set?citeKey=Knuth:1984&field=Annote&value=${encodeURIComponent(note)}`)
  expect(store.getItemDetail({ documentId, itemId: store.itemsOf(documentId)[0]!.id }).notesRaw).toBe(note)
  // An empty value removes the title.
  expect(await ask('/set?citeKey=Knuth:1984&field=title&value=')).toBe('200 {"ok":true,"mutated":true}')
  expect(entries()).toEqual(['Knuth:1984 book ', 'Knuth:1984a book T'])
  // One notice for the opening and one for each of the four changes.
  expect([told('documentOpened'), told('documentChanged')]).toEqual([5, 0])

  // The menu undoes the last change, the removed title. The direct calls then take back the note,
  // the second entry and the first.
  desktop.choose('Edit', 'Undo Set Field')
  await vi.waitFor(() => expect(entries()[0]).toBe('Knuth:1984 book T'))
  store.undo(documentId)
  expect(store.undo(documentId) && entries()).toEqual(['Knuth:1984 book T'])
  expect(store.undo(documentId) && entries()).toEqual([])
})

test('without a library only ping answers', async () => {
  const { ask, shell, documentId } = await openBridge()
  shell.windows.closeDocument({ documentId })
  expect([await ask('/ping'), await ask('/list')]).toEqual([METHODS, '400 {"ok":false,"error":"No document is open."}'])
})

test.runIf(process.platform !== 'win32')('nobody else can read the token, whoever could read the old one', async () => {
  const { shell, at, place } = await openBridge()
  // Anyone may read the old file now. Writing into it would keep these permissions, so the new
  // token needs more than a mode given at creation.
  chmodSync(at('bridge.json'), 0o644)
  startBridge(shell)
  // Waits until the second start has put a new token in place; before that the mode would still be
  // that of the old file.
  await expect.poll(() => readFileSync(at('bridge.json'), 'utf8')).not.toContain(place.token)
  expect(statSync(at('bridge.json')).mode & 0o777).toBe(0o600)
})
