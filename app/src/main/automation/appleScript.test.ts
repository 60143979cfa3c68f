import { readFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { setImmediate } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { encodeCompressed } from '../store/noteFields.ts'
import { startLibrary } from './fixture/startedLibrary.ts'
import { initScripting, ScriptingService, type ScriptingReply } from './appleScript.ts'

/**
 * `z-book` is entry 0 and `a-part` entry 1, in the order of this text. The part has no publisher,
 * year or abstract of its own and can only get them from the book through `crossref`. Its first
 * author, `v L, J, F`, has a different letter for each part of a name, so that mixed-up parts
 * would show.
 */
const LIBRARY = `@string{pub = {Press}}
@book{z-book, title = {Book}, publisher = pub, date = {1999-05}, tmrl-abstract = {${encodeCompressed('All {of} it')}}}
@inbook{a-part, title = {Part}, author = {v L, J, F and Roe, Jane}, crossref = {z-book}, keywords = {k},
  tmrl-annotation = {${encodeCompressed('Read 50%')}}}`

/**
 * A test that needs other contents can pass its own BibTeX text; those here all use `LIBRARY`.
 */
async function startScripting(library = LIBRARY) {
  const started = await startLibrary(library)
  const { shell, store, documentId } = started
  const changed: string[] = []
  // Each report of a change adds one document id to `changed`, so its length tells how many times
  // the service reported.
  const service = new ScriptingService(shell, id => changed.push(id))
  const ask = (request: object | string) => {
    // A string goes out untouched, which lets a test send text that is not JSON at all.
    const reply = service.dispatch(typeof request === 'string' ? request : JSON.stringify(request))
    const { ok, ...rest } = JSON.parse(reply) as ScriptingReply
    // A success is cut down to its bare value and a failure to `{ error }`.
    // `{"ok":false,"error":"No such group"}` thus becomes `{ error: 'No such group' }`, and the
    // two can't be taken for each other.
    return ok && 'value' in rest ? rest.value : rest
  }
  // The position is looked up at the time of the call. After a deletion the same number means
  // another entry, and past the end `itemId` is undefined.
  const entry = (index: number) => ({ kind: 'publication', documentId, itemId: store.itemsOf(documentId)[index]?.id })
  const document = { kind: 'document', documentId }
  const get = (ref: object, name: string) => ask({ op: 'getProperty', ref, name })
  const set = (ref: object, name: string, value?: unknown) => ask({ op: 'setProperty', ref, name, value })
  const elements = (ref: object, element: string) => ask({ op: 'elements', ref, element }) as { itemId: string }[]
  // `JSON.stringify` drops an undefined `ref` or `params`, so the service sees a request without
  // them.
  const command = (name: string, ref?: object, params?: object) => ask({ op: 'command', name, ref, params })
  return { ...started, changed, ask, entry, document, get, set, elements, command }
}

test('what scripts see of documents, groups, publications, fields and people', async () => {
  const { documentId, ask, entry, document, get, elements, at } = await startScripting()
  const [book, part] = [entry(0), entry(1)]
  const application = { kind: 'application' }
  const count = (ref: object, element: string) => ask({ op: 'count', ref, element })
  // The capital and the plural ending are part of the check: `Documents` has to lead to the class
  // `document`.
  expect(elements(application, 'Documents')).toEqual([document])
  expect(elements(document, 'publication')).toEqual([book, part])
  const [library] = elements(document, 'library group')
  // The document gives its entries in the order of the text, the group in that of the publication
  // list, where `a-part` comes before `z-book`.
  expect(elements(library!, 'publications')).toEqual([part, book])
  // The six groups are the five field groups and the library group. A class with no groups counts
  // 0 and is not an error.
  expect(['field groups', 'groups', 'static groups'].map(each => count(document, each))).toEqual([5, 6, 0])
  // Only the entry's own fields count: title, author, crossref, keywords and the annotation. The
  // inherited publisher is not among them.
  expect(count(part, 'fields')).toBe(5)

  const read = (ref: object, ...names: string[]) => names.map(name => get(ref, name))
  expect(read(application, 'name', 'Version')).toEqual(['Quireworks', '0.0.0'])
  expect(read(document, 'name', 'path', 'file', 'modified')).toEqual([
    'refs.bib',
    at('refs.bib'),
    at('refs.bib'),
    false,
  ])
  expect(read(library!, 'name', 'id')).toEqual(['Library', `${documentId}:library`])
  // The year 1999 comes from the book's date, `1999-05`. A missing date is null, a missing rating
  // 0 and a missing URL empty text.
  expect(read(part, 'cite key', 'type', 'publication year', 'added date', 'rating', 'url')).toEqual([
    'a-part',
    'inbook',
    '1999',
    null,
    0,
    '',
  ])
  const field = (name: string) => ({ ...part, kind: 'field', name })
  // A field reference reads the entry's own text, so the value is empty although `inherited` says
  // that the book supplies one.
  expect(read(field('Publisher'), 'name', 'value', 'inherited')).toEqual(['Publisher', '', true])
  const [author, jane] = elements(part, 'authors')
  expect(read(author!, 'name', 'full name', 'first name', 'last name', 'von name part', 'jr part')).toEqual([
    'v L, J, F',
    'F v L, J',
    'F',
    'L',
    'v',
    'J',
  ])
  expect(read(jane!, 'name', 'full name')).toEqual(['Roe, Jane', 'Jane Roe'])
})

test('notes and abstracts are read as they were written, and can be written back', async () => {
  const { entry, get, set, command } = await startScripting()
  const [book, part] = [entry(0), entry(1)]
  // The part has no abstract, so the second value is the book's.
  expect([get(part, 'note'), get(part, 'abstract'), get(book, 'abstract')]).toEqual([
    'Read 50%',
    'All {of} it',
    'All {of} it',
  ])
  // `Annote` as a field and `note` as a property lead to the same text, so a write through one
  // must show in the other.
  const note = { ...part, kind: 'field', name: 'Annote' }
  // Reads, appends and writes back as a script would. The percent sign has to come through the
  // round trip unchanged.
  set(note, 'value', `${String(get(note, 'value'))}!`)
  expect([get(part, 'note'), get(note, 'value')]).toEqual(['Read 50%!', 'Read 50%!'])
  // Letter case doesn't matter, and only the book is found: the part merely inherits that
  // abstract. A search without text finds nothing instead of everything.
  expect([command('search', undefined, { for: '{OF}' }), command('search')]).toEqual([['z-book'], []])
})

test('each write is an undo step and is told', async () => {
  const { store, documentId, entry, get, set, changed } = await startScripting()
  const part = entry(1)
  expect(set(part, 'rating', 3)).toBeNull()
  set(part, 'Cite Key', 'part')
  set(part, 'type', 'Misc')
  // Null is written as empty text, which removes the part's own title. That is why the title reads
  // `Book` below: it now comes from the crossref.
  set(part, 'title', null)
  set({ ...part, kind: 'field', name: 'Volume' }, 'value', 7)
  expect(['rating', 'cite key', 'type', 'title'].map(name => get(part, name))).toEqual([3, 'part', 'misc', 'Book'])
  expect(changed).toEqual(Array(5).fill(documentId))
  // Five writes give five steps; the sixth undo finds nothing left and answers false.
  expect(Array.from({ length: 6 }, () => store.undo(documentId))).toEqual([true, true, true, true, true, false])
})

test('commands make, copy, name and delete publications', async () => {
  const { documentId, entry, command, entries, changed } = await startScripting()
  // `color` is no writable property and is dropped without an error, `Title` is matched in spite
  // of its capital, and the null note becomes empty text.
  const properties = { type: 'book', Title: 'X', 'cite key': 'k', color: 'red', note: null }
  // `entry(2)` is evaluated after the command has run, so it already finds the new entry.
  expect(command('Make', undefined, { withProperties: properties })).toEqual(entry(2))
  expect(command('duplicate', entry(2))).toEqual(entry(3))
  expect(command('generate cite key', entry(1))).toBe('L/Roe:')
  // The entries behind this one move up by one place; `entry(1)` no longer means `a-part` from
  // here on.
  expect(command('delete', entry(0))).toBeNull()
  expect(entries()).toEqual(['L/Roe: inbook Part', 'k book X', 'k-copy book X'])
  // One report for each of the four commands, also for `make`, which writes to the store twice.
  expect(changed).toEqual(Array(4).fill(documentId))
  // The comma makes the cite key invalid. The check comes before the import, so no half-made entry
  // stays behind and the count below is still three.
  expect(command('make', undefined, { properties: { title: 'Y', 'cite key': 'a,b' } })).toHaveProperty('error')
  expect(entries()).toHaveLength(3)
})

test('an export has the publications that it names, or all', async () => {
  const { document, entry, command, at } = await startScripting()
  const exported = (params: object) => command('export', document, params) as string
  // The document in the list is skipped since only publications name entries, and the format is
  // found in spite of its capitals.
  expect(exported({ as: 'RIS', for: [entry(1), document] }).match(/^ID.*/gm)).toEqual(['ID  - a-part'])
  expect(exported({ as: 'pdf' })).toContain('@string{pub')
  // A list without publications exports nothing, while no list at all means the whole library.
  expect(exported({ for: [document] })).toBe('')
  // `rtf` is a name that the service knows, so it doesn't fall back to BibTeX; the export itself
  // refuses it.
  expect(exported({ as: 'rtf' })).toEqual({ error: 'Export format "rtf" is not supported yet.' })
  // With a path, the reply is the path and the text goes to the file.
  expect(exported({ as: 'csv', to: at('out.csv') })).toBe(at('out.csv'))
  expect(readFileSync(at('out.csv'), 'utf8')).toContain('a-part')
})

test('a save is shown, and never replaces the file of another open library', async () => {
  const { shell, store, documentId, document, window, entry, set, command, write, at, told, changed } =
    await startScripting()
  // The second library gets a window of its own, which is what makes its file off limits below.
  shell.windows.openPath(write('other.bib', '@misc{other}'))
  set(entry(1), 'title', 'New')
  const refused = { error: '“other.bib” is already open; choose a different file.' }
  expect(command('save', document, { in: at('other.bib') })).toEqual(refused)
  expect(command('export', document, { to: at('other.bib') })).toEqual(refused)
  expect(readFileSync(at('other.bib'), 'utf8')).toBe('@misc{other}')

  // Without an object the command goes to the library that was opened first, `refs.bib`.
  expect(command('save')).toBeNull()
  // The two reports are for the title and the save; the refused commands made none.
  expect([store.isDirty(documentId), changed.length]).toEqual([false, 2])
  expect(command('save', document, { in: at('copy.bib') })).toBeNull()
  expect([window.title, told('documentOpened')]).toEqual(['copy.bib — Quireworks', 2])

  // The library now lives in `copy.bib`, so a plain save goes there and must notice that the file
  // is no longer what it wrote.
  writeFileSync(at('copy.bib'), 'changed meanwhile')
  expect(command('save')).toMatchObject({ error: expect.stringContaining('changed on disk') })
})

test('drafts without a window are no documents', async () => {
  const { shell, store, documentId, ask, command, elements } = await startScripting()
  // Opens a document in the store alone, without a window.
  const drafts = store.openText('@misc{draft}', '').documentId
  const ref = { kind: 'publication', documentId: drafts, itemId: store.itemsOf(drafts)[0]!.id }
  expect(elements({ kind: 'application' }, 'documents')).toHaveLength(1)
  expect(command('delete', ref)).toEqual({ error: 'No such publication' })
  // Counting the entries of a draft gives 0, where changing one is refused.
  expect(ask({ op: 'count', ref: { kind: 'document', documentId: drafts }, element: 'publications' })).toBe(0)
  // With the only window gone, the draft is the one document left, and `make` must not fall back
  // to it.
  shell.windows.closeDocument({ documentId })
  expect(command('make', undefined, {})).toEqual({ error: 'No open document' })
  expect(store.itemsOf(drafts)).toHaveLength(1)
})

test('what cannot be answered is refused in words', async () => {
  const { documentId, document, entry, ask, get, set, elements, command } = await startScripting()
  const part = entry(1)
  // `a-part` has no editors, so even index 0 leads nowhere.
  const person = { ...part, kind: 'author', field: 'Editor', index: 0 }
  const gone = { ...part, itemId: 'gone' }
  expect(
    [
      ask({ op: 'get' }),
      elements(document, 'Windows'),
      get(document, 'Size'),
      get(document, 'constructor'),
      get(part, 'Size'),
      get(person, 'name'),
      get(gone, 'title'),
      get({ kind: 'group', documentId, groupId: 'g#9#9' }, 'name'),
      get({ kind: 'document', documentId: 'doc-0' }, 'name'),
      set(part, 'URL', 'x'),
      set(document, 'name', 'x'),
      set({ ...part, kind: 'field', name: 'Title' }, 'name', 'Booktitle'),
      command('Print'),
      command('delete', document),
      command('duplicate'),
      command('generate cite key', document),
    ].map(reply => (reply as { error: string }).error),
  ).toEqual([
    'Unknown op',
    'document has no Windows',
    "Can't get Size of document",
    "Can't get constructor of document",
    "Can't get size of publication",
    'No such editor',
    'No such publication',
    'No such group',
    'Unknown documentId: doc-0',
    "Can't set URL of publication",
    "Can't set name of document",
    "Can't set name of field",
    'Unknown command "Print"',
    'Can only delete a publication',
    'Can only duplicate a publication',
    'generate cite key needs a publication',
  ])
  // Text that can't be parsed gives an error reply too, not an exception.
  expect(ask('{')).toHaveProperty('error')
  expect(get(part, 'title')).toBe('Part')
})

test('the add-on of macOS is handed the service, and the windows hear of changes after the reply', async () => {
  const { shell, desktop, documentId, entry, window, write, told } = await startScripting()
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Only the platform is replaced, so this runs on other systems as well.
  const mac = { ...shell, desktop: { ...desktop, platform: 'darwin' as const } }
  initScripting(mac)
  expect(log).toHaveBeenLastCalledWith('[scripting] native addon not built; AppleScript disabled')
  // The file now exists but is no native module, so loading it throws and `initScripting` warns
  // instead of failing.
  const addon = write('quirewright_scripting.node', 'not for this machine')
  initScripting(mac)
  expect(warn).toHaveBeenCalledWith('[scripting] AppleScript bridge unavailable:', expect.any(String))

  let dispatch = (_request: string) => ''
  // Node shares this table among all `require` functions, so a handler set here also serves the
  // one that `initScripting` creates.
  const load = createRequire(import.meta.url).extensions
  const original = load['.node']
  load['.node'] = module => void (module.exports = { setDispatch: (given: typeof dispatch) => (dispatch = given) })
  initScripting(mac)
  load['.node'] = original
  expect(log).toHaveBeenLastCalledWith(`[scripting] AppleScript bridge ready (${addon})`)

  const request = { op: 'setProperty', ref: entry(0), name: 'title', value: 'New' }
  // The array is evaluated from left to right: the reply is there first, and at that moment the
  // window has heard nothing yet.
  expect([dispatch(JSON.stringify(request)), told('documentChanged')]).toEqual(['{"ok":true,"value":null}', 0])
  // Immediates run in the order they were queued, so the notice goes out before this one resolves.
  await setImmediate()
  expect(window.notices.at(-1)).toEqual({ name: 'documentChanged', payload: { documentId } })
  desktop.choose('Edit', 'Undo Set Field')
  vi.restoreAllMocks()
})
