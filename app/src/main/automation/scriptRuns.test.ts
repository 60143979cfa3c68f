/*
 * Runs scripts in the whole program, started on a scripted desktop with real files in a temporary
 * folder and, where the network matters, a server on this machine. `open` writes a library, starts
 * the program on it and gives back its parts with `run`; `edit` then plays a user in the first
 * window, and `runHalf` holds a script in the middle of a fetch so that a test can act meanwhile.
 * `folder` is new for each test, while `desktop` is set by `open`, so whatever answers boxes or
 * asks windows has to come after it.
 */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createServer, type RequestListener, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setImmediate } from 'node:timers/promises'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Settings } from '#core/shared/settings.ts'
import { scriptedDesktop, type ScriptedDesktop } from '../../desktop/testDesktop.ts'
import { startForTest } from './fixture/startedLibrary.ts'
import { requestForScript } from './webRequest.ts'

let folder: string
let desktop: ScriptedDesktop
// Vitest calls the function that is returned here after the test, so the folder goes even when the
// test fails.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'scripts-'))
  return () => rmSync(folder, { recursive: true })
})

/** The program with a library; `run` runs a script on it. */
async function open(text: string, settings: Partial<Settings> = {}) {
  const path = join(folder, 'library.bib')
  writeFileSync(path, text)
  writeFileSync(join(folder, 'settings.json'), JSON.stringify(settings))
  desktop = scriptedDesktop({ args: [path], paths: { userData: folder, temp: folder, app: folder, resources: folder } })
  const shell = await startForTest(desktop)
  await setImmediate()
  const documentId = shell.store.openDocumentIds()[0]!
  return { ...shell, documentId, run: (code: string) => shell.scripts.run(documentId, code) }
}

async function serve(answer: RequestListener) {
  // Port 0 lets the system choose a free one; the address below reads which it was.
  const server = createServer(answer).listen(0, '127.0.0.1')
  onTestFinished(() => {
    // `close` alone waits for open connections, and some tests leave a request without an answer.
    server.close().closeAllConnections()
  })
  await once(server, 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

const MANUAL = readFileSync(join(import.meta.dirname, '../../../../docs/help/10-scripts.md'), 'utf8')
const blocks = (language: string) =>
  [...MANUAL.matchAll(new RegExp(`\`\`\`${language}\n(.*?)\`\`\``, 'gs'))].map(b => b[1]!)

test('every example of the manual runs and logs what it says', async () => {
  const address = await serve((_, response) => {
    response.setHeader('content-type', 'text/plain').writeHead(404).end('No.')
  })
  mkdirSync(join(folder, 'filed'))
  for (const example of blocks('js')) {
    // Each example starts from the manual's first BibTeX block, so none depends on what an earlier
    // one changed in the library.
    const { run } = await open(blocks('bibtex')[0]!, { rezazuFolder: join(folder, 'filed') })
    if (example.includes('fetch(')) desktop.answers.push('Allow')
    // Sends the example's first https address to the server above; the path after the host stays.
    const { output, error } = await run(example.replace(/https:\/\/[^/']+/, address))
    expect.soft(error, example).toBeUndefined()
    // A comment `// → text` in an example promises a logged line. Other output is filtered out,
    // but the promised lines must come in their order and as often as they are written.
    const said = [...example.matchAll(/\/\/ → (.*)/g)].map(([, text]) => text)
    expect
      .soft(
        output.filter(line => said.includes(line)),
        example,
      )
      .toEqual(said)
  }
})

test('the manual names every member that scripts see', async () => {
  const { run } = await open('@misc{a}')
  const { result } = await run(`
    const doc = quireworks.activeDocument
    return [quireworks, doc, doc.entries()[0]].flatMap(each => [
      ...Object.keys(each),
      ...Object.getOwnPropertyNames(Object.getPrototypeOf(each)).filter(name => name !== 'constructor'),
    ])`)
  const members = result as string[]
  // 9 for the program, 26 for a document and 20 for an entry. A new member fails here until the
  // number is raised, and then below until an example uses it.
  expect(members).toHaveLength(55)
  const examples = blocks('js').join('\n')
  // Whole words are looked for, so one example with `toBibTeX` serves both the document and the
  // entry.
  expect(members.filter(name => !new RegExp(`\\b${name}\\b`).test(examples))).toEqual([])
})

/** Changes an entry as a page does. */
const edit = (documentId: string, itemId: string, value: string) =>
  desktop.windows()[0]!.request('applyEdit', {
    documentId,
    command: { kind: 'setField', itemId, field: 'Title', value },
  })

// A row is the code and the part of the answer that must match; one that names no `result` says
// that there is none.
test.each([
  [
    'console.log("n", 1, { a: 2 }); return new Date(0)',
    { output: ['n 1 {"a":2}'], result: '1970-01-01T00:00:00.000Z' },
  ],
  [
    'console.log(doc.entries()[0])',
    { output: [expect.stringMatching(/^{"id":".*","citeKey":"a","type":"misc","fields":{/)] },
  ],
  ['return [doc.entries()[0], undefined, 2n]', { result: [{ citeKey: 'a' }, null, '2'] }],
  ['const list = []; list.push(list); return list', { result: '' }],
  ['return () => 1', { output: [] }],
  ['return (async () => [await doc.count()])()', { result: [1] }],
  ['1;\nreturn (async () => { await 1; null.x })()', { error: { message: expect.stringContaining('null'), line: 2 } }],
  ['console.log(new TypeError("No."))', { output: ['TypeError: No.'] }],
  ['return doc.bibliography("a")', { result: 'Old. (n.d.).\n' }],
  ['for (;;) console.log("x".repeat(1e7))', { error: { message: 'The script has printed too much.', line: 1 } }],
  ['return "x".repeat(4e7)', { error: { message: 'The result is too long.' } }],
  ['1\nconst x = ;', { error: { message: "Unexpected token ';'", line: 2 } }],
  ['1\n\n  doc.entries()[0].setCiteKey("a,b")', { error: { message: "“a,b” can't be a cite key.", line: 3 } }],
  ['throw "No."', { error: { message: 'No.' } }],
  [
    'const e = doc.entries()[0]; e.delete(); console.log(e.toBibTeX()); e.citeKey',
    { output: [''], error: { message: expect.stringContaining('Entry no longer exists (id ') } },
  ],
  [
    'const other = quireworks.document("x"); return [other.count(), other.getById("y") ?? 0, other.name]',
    { error: { message: 'Unknown documentId: x' } },
  ],
  ['const [e] = doc.entries(); e.citeKey; e.setField("Title", "Last")', { mutated: true }],
  [
    `const [e] = doc.entries()
     e.citeKey
     e.setField('Title', 'One').setField('Note', 'Two')
     try { e.setField('a b', 'x') } catch (error) { console.log(error.message) }
     return [e.field('title'), e.field('note'), doc.search('two').length]`,
    { output: [expect.stringContaining('“a b”')], result: ['One', 'Two', 1] },
  ],
  ['doc.entries()[0].attach("")', { error: { message: '“” is no absolute path.' } }],
  ['doc.save("copy.bib")', { error: { message: '“copy.bib” is no absolute path.' } }],
  ['doc.addEntry({ type: "misc", citeKey: "a,b" })', { error: { message: "“a,b” can't be a cite key." } }],
  [
    'quireworks.onChange(() => 1)(); for (;;) quireworks.onChange(() => 1)',
    { error: { message: 'There are too many change hooks.' } },
  ],
  [
    `doc.import('@misc{b, title = {B}, crossref = {a}}')
     const [a, b] = ['a', 'b'].map(key => doc.get(key))
     const before = [a.field('title'), b.field('TITLE'), b.field('Crossref'), b.field('None')]
     a.setField('Title', 'New').setCiteKey('c')
     return [...before, a.field('Title'), a.citeKey, b.field('Crossref')].join()`,
    { result: 'Old,B,a,,New,c,c' },
  ],
  ['return doc.export("rtf")', { error: { message: expect.stringContaining('rtf') } }],
  ['doc.entries()[0].autoFile()', { error: { message: 'No Rezazu folder is configured (set one in Preferences).' } }],
  [
    'const e = doc.entries()[0]; e.setField("Annote", e.field("Annote") + "x"); return e.setField("Title", null).fieldNames().length + e.field("Annote")',
    { result: '1A {note}x' },
  ],
])('%s', async (code, expected) => {
  const { store, documentId, run } = await open('@misc{a, title = {Old}}')
  const itemId = store.itemsOf(documentId)[0]!.id
  // An edit before the run, so that there is an undo state to compare with, and a field whose
  // braces a script must get back unaltered.
  store.applyEdit({ documentId, command: { kind: 'setField', itemId, field: 'Annote', value: 'A {note}' } })
  const before = store.undoState(documentId)
  // The declaration stands on the same line as the code, so that the lines in errors count as in
  // the row.
  const answer = await run(`const doc = quireworks.activeDocument; ${code}`)
  expect(answer).toMatchObject(expected)
  expect('result' in answer).toBe('result' in expected)
  // A run that changed something shows as one step, with the label as the sole difference; one
  // that changed nothing leaves Undo as it was.
  expect(store.undoState(documentId)).toEqual(answer.mutated ? { ...before, undoLabel: 'Run Script' } : before)
})

test('a script that is stopped in the middle of a transaction leaves one undo step, and nothing open', async () => {
  const { store, documentId, run } = await open('@misc{a, title = {Old}}')
  const { id } = store.itemsOf(documentId)[0]!
  // The loop has no end, so the run goes on until the program's own limit stops it, with the
  // transaction still open and a hook set.
  const { error, mutated } = await run(`quireworks.onChange(() => 1)
    quireworks.activeDocument.transaction('Two', doc => { doc.entries()[0].setField('Title', 'New'); for (;;); })`)
  expect([error?.message, mutated]).toEqual(['The script was stopped after 10 s.', true])
  expect(store.undoState(documentId).undoLabel).toBe('Run Script')
  // Were the transaction still open, this edit would join it; its own label shows that it doesn't.
  // Undo then goes from `Newer` to `New` to `Old`.
  await edit(documentId, id, 'Newer')
  expect(store.undoState(documentId).undoLabel).toBe('Set Field')
  store.undo(documentId)
  store.undo(documentId)
  expect(store.fieldValue(documentId, id, 'Title')).toBe('Old')
})

/** Runs a script that stops half-way until it gets an answer. */
async function runHalf(
  code = `const entry = quireworks.activeDocument.entries()[0].setField('Title', 'Half')
    FETCH
    entry.setField('Title', 'Whole')`,
) {
  // Resolves when the script's request arrives. The first change has been made by then, and the
  // script stands still until the test ends the response.
  const asked = Promise.withResolvers<ServerResponse>()
  const address = await serve((_, response) => asked.resolve(response))
  const opened = await open('@misc{a, title = {Old}}')
  const { store, documentId } = opened
  const { id } = store.itemsOf(documentId)[0]!
  desktop.answers.push('Allow')
  writeFileSync(join(folder, 'other.bib'), '@misc{b}')
  desktop.fire('openFile', join(folder, 'other.bib'))
  const ran = opened.run(code.replace('FETCH', `quireworks.fetch('${address}')`))
  // The promise `ran` goes inside an object, because an async function that returned it directly
  // would wait for it.
  return { ...opened, ran, id, title: () => store.fieldValue(documentId, id, 'Title'), response: await asked.promise }
}

test('while a script runs, windows are answered, and what they change follows as a step of its own', async () => {
  const { store, documentId, id, ran, title, response } = await runHalf()
  // Neither this nor the save is awaited here: both are held back until the run ends, and waiting
  // now would keep the response below from being sent.
  const edited = edit(documentId, id, 'New')
  const saved = desktop.windows()[0]!.request('saveDocument', { documentId })
  // Reading isn't held back, and shows the state half-way through the run.
  const detail = await desktop.windows()[0]!.request('getItemDetail', { documentId, itemId: id })
  expect(detail).toMatchObject({ previewHtml: expect.stringContaining('Half') })
  response.end()
  expect(await ran).toMatchObject({ mutated: true })
  await Promise.all([edited, saved])
  expect(readFileSync(store.documentPath(documentId), 'utf8')).not.toContain('Half')
  expect(title()).toBe('New')
  // The script's two changes are one step, so `Half` doesn't come back on the way to `Old`.
  store.undo(documentId)
  expect(title()).toBe('Whole')
  store.undo(documentId)
  expect(title()).toBe('Old')
})

test('a library that closes stops its script, and keeps nothing half done', async () => {
  const { id, ran, title, store, documentId } = await runHalf()
  // Answers that the window stays, so the library can be looked at after its script was stopped.
  desktop.windows()[0]!.onClosing(async () => false)
  expect(await desktop.windows()[0]!.tryClose()).toBe(false) // without a question: nothing is unsaved
  expect((await ran).error?.message).toBe('The script was stopped: its library was to be closed.')
  expect(title()).toBe('Old')
  await edit(documentId, id, 'New')
  expect(store.undoState(documentId).undoLabel).toBe('Set Field')
})

test('change hooks follow the edits of windows, each as a step of its own that Undo takes back', async () => {
  const { store, documentId, run } = await open('@misc{a, title = {Old}}')
  const { id } = store.itemsOf(documentId)[0]!
  const window = desktop.windows()[0]!
  const told = () => window.notices.filter(({ name }) => name === 'documentChanged').length
  const title = () => store.fieldValue(documentId, id, 'Title')
  // Two hooks add `x` and `y` and then throw: an error after the change doesn't take it back. The
  // third is removed at once by the call at its end, so its throw never happens.
  await run(`for (const letter of 'xy') quireworks.onChange(({ documentId }) => {
    const entry = quireworks.document(documentId).get('a')
    entry.setField('Title', entry.field('Title') + letter)
    throw new Error('Too late.')
  })
  quireworks.onChange(() => { throw 1 })()`)
  expect([title(), told()]).toEqual(['Old', 0])

  await edit(documentId, id, 'New')
  // From `New` to `Newx` to `Newxy`, and yet the window is told once.
  expect([title(), told()]).toEqual(['Newxy', 1])
  // Each hook's change is one step, so one Undo takes away `y` alone. The menu command isn't
  // awaited, hence the polling.
  desktop.choose('Edit', 'Undo Script hook')
  await vi.waitFor(() => expect(title()).toBe('Newx'))

  // A new run, even an empty one, drops the hooks of the one before.
  await run('')
  await edit(documentId, id, 'Last')
  expect([title(), told()]).toEqual(['Last', 2]) // undo told it too
})

test('a window learns what hooks made of its edit, also when they were called for the edit before', async () => {
  const { store, documentId, run } = await open('@misc{a, title = {Old}}')
  const { id } = store.itemsOf(documentId)[0]!
  await run(`quireworks.onChange(() => {
    const entry = quireworks.activeDocument.get('a')
    if (entry.field('Title').endsWith('.')) entry.setField('Title', entry.field('Title').slice(0, -1))
  })`)
  const { notices } = desktop.windows()[0]!
  // Both go out before either is answered. The hook cuts the dot from the title, `2.` to `2`, and
  // two notices follow the one from the start.
  await Promise.all([edit(documentId, id, '1.'), edit(documentId, id, '2.')])
  expect([store.fieldValue(documentId, id, 'Title'), notices.length]).toEqual(['2', 3]) // the first says what is open
})

test('a change hook that never ends is dropped', async () => {
  const { store, documentId, run } = await open('@misc{a, title = {Old}}')
  const { id } = store.itemsOf(documentId)[0]!
  await run('quireworks.onChange(() => { for (;;); })')
  desktop.answers.push('OK')
  await edit(documentId, id, 'New')
  expect(desktop.boxes).toMatchObject([
    {
      message: 'A script no longer follows the changes of “library.bib”',
      detail: 'The script was stopped after 2 s.',
    },
  ])
  // The hook held the first edit for 2 s; less than 1 s now shows that it isn't called any more.
  const start = performance.now()
  await edit(documentId, id, 'Newer')
  expect(performance.now() - start).toBeLessThan(1000)
  expect(store.fieldValue(documentId, id, 'Title')).toBe('Newer')
})

test('a script saves as the user does, and not onto the file of another window', async () => {
  const { store, documentId, run } = await open('@misc{a}')
  const other = join(folder, 'other.bib')
  writeFileSync(other, '@misc{b}')
  desktop.fire('openFile', other)
  const save = (path: string) => run(`quireworks.activeDocument.save(${JSON.stringify(path)})`)
  expect((await save(other)).error?.message).toBe('“other.bib” is already open; choose a different file.')
  expect(readFileSync(other, 'utf8')).toBe('@misc{b}')
  expect((await save(join(folder, 'third.bib'))).error).toBeUndefined()
  expect(store.documentPath(documentId)).toBe(join(folder, 'third.bib'))
  expect(desktop.windows()[0]!.title).toBe('third.bib — Quireworks')
})

test('changes in another library are steps there, and its window learns of them', async () => {
  const { store, run } = await open('@misc{a}')
  writeFileSync(join(folder, 'other.bib'), '@misc{b}')
  desktop.fire('openFile', join(folder, 'other.bib'))
  const other = store.openDocumentIds()[1]!
  store.openText('@misc{draft}', '') // has no window
  const { result, mutated } = await run(`
    const [, other, ...more] = quireworks.documents()
    other.transaction('Both', () => { for (const name of ['Note', 'Year']) other.get('b').setField(name, 1) })
    return more.length`)
  // No third document is listed, as the draft has no window. `mutated` speaks of the run's own
  // library, which stayed as it was.
  expect([result, mutated]).toEqual([0, false])
  expect(store.undoState(other).undoLabel).toBe('Both')
  expect(desktop.windows()[1]!.notices.at(-1)).toEqual({ name: 'documentChanged', payload: { documentId: other } })
})

test('what a user changes in another library during a transaction is a step of its own', async () => {
  const { store, ran, response } = await runHalf(`const [, other] = quireworks.documents()
    const set = value => other.get('b').setField('Note', value)
    other.transaction('Two', () => { set('1'); FETCH; set('2') })`)
  const [, other] = store.openDocumentIds()
  const { id } = store.itemsOf(other!)[0]!
  // Awaited while the script still stands still: an edit in a library other than the run's own
  // isn't held back.
  await edit(other!, id, 'New')
  response.end()
  await ran
  const seen = () => ['Title', 'Note'].map(name => store.fieldValue(other!, id, name)).join()
  const steps = [seen()]
  // Undoes until nothing is left, noting title and note each time. The user's step lies between
  // `1` and `2`, so the transaction comes apart into two.
  while (store.undo(other!)) steps.push(seen())
  expect(steps).toEqual(['New,2', 'New,1', ',1', ','])
})

test('the network is asked for once in a run', async () => {
  const { run } = await open('@misc{a}')
  const address = await serve((request, response) => {
    // `/never` gets no answer, for the timeout below; `/long` sends 9,000,000 characters, more
    // than the 8,388,608 bytes allowed; the rest answer with their method.
    if (request.url !== '/never') response.end(request.url === '/long' ? 'x'.repeat(9e6) : request.method)
  })
  const code = `const fetch = (...args) => { try { return quireworks.fetch(...args).text } catch (error) { return error.message } }
    return [fetch('${address}/a', { method: 'POST', body: 1 }), fetch('${address}/long'), fetch('nowhere')]`
  // One answer for each run: the first covers all three requests, and the second refuses all
  // three.
  desktop.answers.push('Allow', 'Cancel')
  expect((await run(code)).result).toEqual([
    'POST',
    'fetch failed: response too large (> 8388608 bytes)',
    'fetch failed: Invalid URL',
  ])
  expect((await run(code)).result).toEqual(Array(3).fill('Network access was denied.'))
  expect(desktop.boxes.map(({ detail }) => detail)).toEqual(Array(2).fill(expect.stringContaining(`${address}/a`)))
  // Called without a script so that the test can set a limit of 300 ms.
  await expect(requestForScript(`${address}/never`, {}, 300)).rejects.toThrow(
    `fetch timed out after 300ms: ${address}/never`,
  )
})
