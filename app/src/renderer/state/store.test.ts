/*
 * Checks the store's actions against a simulated bridge: what they ask the main process, and what
 * they leave in the state. Before each test a fresh store opens a document of five entries over
 * that bridge. Every call lands in `asked` and `answers` decides its reply, so a test overrides an
 * answer, runs an action and then looks at the state or the requests. Answers may be replaced in
 * the middle of a test, as they are made anew for the next one. The calls from opening the
 * document stay in `asked`, and counts have to allow for them.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import type { ItemDetail, OnlineResult, PublicationRow } from '#core/shared/contract.ts'
import { DEFAULT_SETTINGS, mergeSettings, type Settings } from '#core/shared/settings.ts'
import type { Tomarel } from '../../bridge/bridge.ts'
import { autosave } from './autosave.ts'
import { createStore, type Store } from './store.ts'

const row = (id: string): PublicationRow => ({
  id,
  citeKey: `key-${id}`,
  type: 'misc',
  authorsDisplay: '',
  title: `Title ${id}`,
  year: '',
  hasKeywords: false,
  hasAnnotation: false,
  attachmentCount: 0,
  read: 0,
  rating: 0,
})
/**
 * Holds only the members given here; the double cast hides from the compiler that the rest of an
 * ItemDetail is absent.
 */
const detail = (id: string) => ({ id, citeKey: `key-${id}`, fields: [], files: [] }) as unknown as ItemDetail
const IDS = ['1', '2', '3', '4', '5']

let store: Store
let asked: [string, unknown][]
/**
 * The parameter is `never` so that handlers with requests of different types all fit into one
 * record.
 */
let answers: Record<string, (request: never) => unknown>
const requests = (name: string) => asked.filter(([operation]) => operation === name).map(([, request]) => request)
const state = () => store.getState()

// The globals are stubbed again before each test, so it is enough to take them away once at the
// end.
afterAll(() => void vi.unstubAllGlobals())
beforeEach(async () => {
  // The dataset is a new plain object for each test: a mark that one test leaves on the page
  // cannot reach the next.
  vi.stubGlobal('document', { documentElement: { dataset: {} } })
  vi.stubGlobal('matchMedia', () => ({ matches: false }))
  asked = []
  answers = {
    listGroups: () => ({ groups: [{ id: 'lib', kind: 'library', name: 'Library', count: 5 }] }),
    listPublications: () => ({ rows: IDS.map(row), total: 5 }),
    listMacros: () => ({ macros: [] }),
    getItemDetail: ({ itemId }: { itemId: string }) => detail(itemId),
    getSettings: () => DEFAULT_SETTINGS,
    // Merges into the defaults each time and so forgets earlier patches. A test of changes that
    // build on each other needs a handler with a memory.
    updateSettings: ({ patch }: { patch: object }) => mergeSettings(DEFAULT_SETTINGS, patch),
    saveDocument: () => ({ documentId: 'd', path: '/a.bib' }),
  }
  const bridge = new Proxy({} as Tomarel, {
    get: (_, name: string) => (request: never) => {
      // Recorded before any answer is made, in the order of the calls. Tests can therefore check a
      // request without waiting for its reply.
      asked.push([name, request])
      if (name.startsWith('on')) return () => {}
      // The handler is looked up and run a microtask after the call. One that throws thus becomes
      // a rejected promise, as a failing main process would give, and an operation without a
      // handler answers an empty object.
      return Promise.resolve().then(() => answers[name]?.(request) ?? {})
    },
  })
  store = createStore(bridge)
  await state().onDocumentOpened({
    documentId: 'd',
    path: '/a.bib',
    displayName: 'a.bib',
    itemCount: 5,
    warnings: [],
    encoding: 'utf8',
  })
})

test('a library shows its first rows before the others are made and its groups are counted', () => {
  // Looks at the calls made while the document was opened. A request for groups or macros among
  // the first two would fail the test.
  const loads = asked.filter(([operation]) => operation.startsWith('list'))
  expect(loads.slice(0, 2)).toMatchObject([
    ['listPublications', { limit: 100 }],
    ['listPublications', { limit: -1 }],
  ])
})

test('clicks on headers, with and without Shift', async () => {
  const sort = () => state().sort.map(({ key, direction }) => `${key} ${direction}`)
  await state().setSort('citeKey')
  expect(sort()).toEqual(['citeKey desc'])
  // With Shift the column joins the sort behind the present one. Further presses take it from
  // ascending to descending and then out again, while `citeKey desc` stays untouched.
  await state().setSort('year', true)
  expect(sort()).toEqual(['citeKey desc', 'year asc'])
  await state().setSort('year', true)
  expect(sort()).toEqual(['citeKey desc', 'year desc'])
  await state().setSort('year', true)
  expect(sort()).toEqual(['citeKey desc'])
})

test('the main process alone says whether there are unsaved changes, and every change loads the groups anew', async () => {
  state().selectAll()
  // The batch runs over all five entries but changes none. The action must take `dirty` from this
  // answer and not conclude it from having edited.
  answers.batchEdit = () => ({ dirty: false, count: 0 }) // they all had the keyword
  await state().batchEdit({ kind: 'addKeyword', keyword: 'k' })
  expect(state().dirty).toBe(false)
  answers.setColor = () => ({ dirty: true, count: 5 })
  // Groups were already asked for earlier in this test's life, so only the difference counts: one
  // change, one more request.
  const before = requests('listGroups').length
  await state().setColor(3)
  expect(state().dirty).toBe(true)
  expect(requests('listGroups')).toHaveLength(before + 1)
})

test('the keyboard extends a selection from its anchor', async () => {
  await state().selectItem('2')
  // Adding 5 by toggling leaves the anchor at 2. Extending to 4 then gives 2 to 4 and drops 5;
  // with the anchor at 5 it would have given 4 and 5.
  state().toggleSelect('5')
  state().extendSelectionTo('4')
  expect(state().selectedIds).toEqual(['2', '3', '4'])
  expect(state().selectedItemId).toBe('4')
})

test('after an import from an online source the keyboard goes on from the new entry', async () => {
  await state().selectItem('1')
  answers.importOnline = () => ({ dirty: true, affectedItemId: '4' })
  await state().importOnline({} as OnlineResult)
  // The import has moved the anchor from 1 to 4, so the range is 3 and 4. From the old anchor it
  // would have been 1 to 3.
  state().extendSelectionTo('3')
  expect(state().selectedIds).toEqual(['3', '4'])
})

test('late answers to older questions are dropped', async () => {
  const waiting: ((ids: string[]) => void)[] = []
  // Each search hangs until the test calls its entry in `waiting`, which lets the answers come in
  // any order.
  answers.ftsSearch = () => new Promise(resolve => waiting.push(ids => resolve({ available: true, ids })))
  const first = state().setQuery('a')
  const second = state().setQuery('ab')
  await vi.waitFor(() => expect(waiting).toHaveLength(2))
  // The newer search is answered first. The answer for `a` comes when `ab` has already set its
  // hits, and must not replace them.
  waiting[1]!(['2'])
  waiting[0]!(['1'])
  await Promise.all([first, second])
  expect(state().ftsIds).toEqual(['2'])
})

test('the rows stay until those of the next search are found', async () => {
  answers.ftsSearch = () => ({ available: true, ids: ['2'] })
  const search = state().setQuery('b')
  // Looked at before the search is awaited: the box already has the new text, while `searched`
  // still names the query of the rows on show.
  expect([state().query, state().searched]).toEqual(['b', ''])
  await search
  expect([state().searched, state().ftsIds]).toEqual(['b', ['2']])
})

test('after a deletion nothing is selected, and hidden entries are not deleted', async () => {
  const nothing = { selectedIds: [], selectedItemId: undefined, detail: undefined }
  await state().selectItem('3')
  // The second call comes while the first is under way and must not delete again. The simulated
  // list goes on containing entry 3, so the selection is emptied by the action and not by a
  // missing row.
  await Promise.all([state().deleteSelection(), state().deleteSelection()])
  expect(state()).toMatchObject(nothing)
  state().select(['4', '5'])
  await state().deleteSelection()
  expect(state()).toMatchObject(nothing)
  expect(requests('batchEdit')).toMatchObject([{ itemIds: ['4', '5'] }])
  state().select(['1', '2'])
  // The search shows only 1 of the selected 1 and 2, so 2 is hidden when the deletion starts.
  answers.ftsSearch = () => ({ available: true, ids: ['1'] })
  await state().setQuery('x')
  await state().deleteSelection()
  const commands = requests('applyEdit').map(request => (request as { command: object }).command)
  // Entry 3 appears once in spite of two calls, and the hidden 2 not at all. Entries 4 and 5 went
  // together through `batchEdit` and are no single commands.
  expect(commands).toEqual(['3', '1'].map(itemId => ({ kind: 'deleteEntry', itemId })))
})

test('a new entry ends a search that doesn’t find it, an import doesn’t', async () => {
  // The query `new` finds the added entry 5 and `old` does not. Neither finds the imported 4, yet
  // the import leaves both queries alone; only adding 5 under `old` empties the box.
  answers.ftsSearch = ({ query }: { query: string }) => ({ available: true, ids: query === 'new' ? ['5'] : ['1'] })
  answers.applyEdit = () => ({ dirty: true, affectedItemId: '5' })
  const queries = []
  for (const query of ['new', 'old']) {
    await state().setQuery(query)
    await state().afterImport({ dirty: true, addedIds: ['4'], warnings: [] })
    queries.push(state().query)
    await state().edit({ kind: 'addEntry', entryType: 'misc' })
    queries.push(state().query)
  }
  expect(queries).toEqual(['new', 'new', 'old', ''])
})

test('what follows a paste or an undo means what it leaves selected', async () => {
  const pasting = state().afterImport({ dirty: true, addedIds: ['4'], warnings: [] })
  // Checked before the import is awaited: a key pressed right after the paste must already mean
  // the pasted entry.
  expect(state().selectedIds).toEqual(['4'])
  await pasting

  answers.listPublications = () => ({ rows: ['1', '5'].map(row), total: 2 })
  answers.getItemDetail = ({ itemId }: { itemId: string }) => {
    if (itemId === '4') throw new Error('Unknown itemId: 4')
    return detail(itemId)
  }
  const keysWait: boolean[] = []
  // Listeners run synchronously with each change of the state. This notes for every step of the
  // reload whether the page was marked busy; a single step without the mark would let a key act on
  // a half updated selection.
  const end = store.subscribe(() => keysWait.push('busy' in document.documentElement.dataset))
  await state().reloadAfterExternalChange()
  end()
  expect(state().selectedIds).toEqual([])
  expect(keysWait).not.toContain(false)
})

test('a group stays selected when its place or its name changes; one that is gone gives way to the library', async () => {
  const list = (...names: string[]) => {
    // Ids follow the position in the list, so the same id can mean another group after a reload.
    // The store has to compare names as well.
    const authors = names.map((name, i) => ({ id: `g${i}`, kind: 'static', name, count: 1 }))
    answers.listGroups = () => ({ groups: [{ id: 'lib', kind: 'library', name: 'Library', count: 5 }, ...authors] })
    return state().refresh()
  }
  await list('A', 'B')
  await state().selectGroup('g0')
  await list('C', 'A', 'B')
  // A has moved from g0 to g1, and the selection follows its name.
  expect(state().selectedGroupId).toBe('g1')
  await list('C', 'New', 'B')
  // No group is called A any more, but g1 still exists under the name New. That counts as a
  // renaming, and the id is kept.
  expect(state().selectedGroupId).toBe('g1')
  await list('C')
  expect(state().selectedGroupId).toBe('lib')
  // The rows must be asked for again with the library, or those of the vanished group would stay
  // on show.
  expect(requests('listPublications').at(-1)).toMatchObject({ groupId: 'lib' })
})

test('an edit asks at once, so that a page which unloads still sends it', () => {
  void state().edit({ kind: 'setField', itemId: '1', field: 'Title', value: 'x' })
  // There is no await before this line, so the request must leave in the same synchronous run as
  // the call. One that waited for a microtask first would not be counted yet.
  expect(requests('applyEdit')).toHaveLength(1)
})

test('a deleted entry leaves the screen, but not that of the window that edits it', async () => {
  await state().selectItem('2')
  answers.getItemDetail = () => {
    throw new Error('Unknown itemId: 2')
  }
  answers.listPublications = () => ({ rows: [], total: 0 })
  // The row is gone and its detail fails. In the library window this means a deletion and is no
  // error.
  await state().reloadAfterExternalChange()
  expect(state()).toMatchObject({ selectedIds: [], selectedItemId: undefined, detail: undefined })
  expect(state().error).toBeUndefined()
  state().select(['2'])
  // The same failure in editor mode keeps the detail and tells the message, since the window may
  // hold text that was typed into this entry.
  store.setState({ editorMode: true, detail: detail('2') })
  await state().reloadAfterExternalChange()
  expect(state().detail?.id).toBe('2')
  expect(state().error).toBe('Unknown itemId: 2')
})

test('a click for an entry that an undo has just taken away drops it without a word', async () => {
  await state().selectItem('2')
  // Both the edit and the detail fail for the missing entry. As the new list lacks it too, the
  // selection is dropped and no error shown.
  answers.applyEdit = answers.getItemDetail = () => {
    throw new Error('Unknown itemId: 2')
  }
  answers.listPublications = () => ({ rows: ['1', '3'].map(row), total: 2 })
  await state().edit({ kind: 'duplicateEntry', itemId: '2' })
  expect(state()).toMatchObject({ selectedIds: [], error: undefined })
})

test('of several selected entries, those that an undo takes away are selected no more', async () => {
  state().selectAll()
  answers.listPublications = () => ({ rows: ['1', '3'].map(row), total: 2 })
  answers.renderMultiPanel = () => {
    throw new Error('Unknown itemId: 2')
  }
  await state().reloadAfterExternalChange()
  // Waits for the selection by itself, so the test does not demand that it is put right by the
  // time the reload is done.
  await vi.waitFor(() => expect(state().selectedIds).toEqual(['1', '3']))
  expect(state().error).toBeUndefined()
})

test('a search that failed is no empty answer', async () => {
  const fail = () => {
    throw new Error('The disk is gone')
  }
  Object.assign(answers, { findDuplicates: fail, findBrokenLinks: fail, findReplace: fail })
  // `undefined` keeps a failure apart from an empty result, which would read as a library without
  // duplicates or broken links.
  expect(await state().findDuplicates()).toBeUndefined()
  expect(await state().findBrokenLinks()).toBeUndefined()
  const search = { find: 'a', replace: '', regex: false, caseSensitive: false, apply: true }
  expect(await state().findReplace(search)).toMatchObject({ applied: false, error: 'The disk is gone' })
  expect(state().error).toBe('The disk is gone')
})

test('an entry that a group or a search hides is revealed', async () => {
  answers.listPublications = ({ groupId }: { groupId: string }) => ({
    rows: (groupId === 'lib' ? IDS : ['1']).map(row),
  })
  // Each round first hides the entry behind both a group and a search, so every way to reveal it
  // has to undo both. `Key-4` also shows that the case of a cite key does not matter.
  for (const [reveal, selectedIds] of [
    [() => state().revealItem('4'), ['4']],
    [() => state().selectByCiteKey('Key-4'), ['4']],
    [() => state().selectByCiteKeys(['key-1', 'key-4']), ['1', '4']],
  ] as const) {
    await state().selectGroup('other')
    await state().setQuery('title 1')
    await reveal()
    expect(state()).toMatchObject({ selectedGroupId: 'lib', query: '', selectedIds })
  }
})

test('a second press of Accept while the first is under way makes no second entry', async () => {
  const items = ['x', 'y'].map(itemId => ({ itemId, pdf: `/${itemId}.pdf`, name: itemId }))
  store.setState({ pdfReview: { stagingDocId: 's', items, accepted: [] } })
  answers.commitStagedEntry = () => ({ itemId: '1', dirty: true })
  // Three presses overlap, and only the first is sent; the one for `y` is ignored too and leaves
  // it in the list. `accepted` gets 1, the id in the library, and not the staged id `x`.
  await Promise.all([state().acceptStagedPdf('x'), state().acceptStagedPdf('x'), state().acceptStagedPdf('y')])
  expect(requests('commitStagedEntry')).toHaveLength(1)
  expect(state().pdfReview).toMatchObject({ items: [{ itemId: 'y' }], accepted: ['1'] })
  expect(state().dirty).toBe(true)
})

test('changes of one list build on each other, on what other windows did, and not on what failed', async () => {
  let settings = DEFAULT_SETTINGS
  answers.getSettings = () => settings
  // Keeps what it has merged, like a main process shared by several windows.
  answers.updateSettings = ({ patch }: { patch: Partial<Settings> }) => (settings = mergeSettings(settings, patch))
  const add = (name: string) => state().saveSettings(({ columns }) => ({ columns: [...columns, name] }))
  await state().saveSettings({ columns: [] })
  // B is worked out before A is answered. It lasts only if it is built on the patch for A that is
  // still on its way.
  await Promise.all([add('A'), add('B')])
  expect(settings.columns).toEqual(['A', 'B'])

  settings = { ...settings, columns: ['A', 'B', 'theirs'] }
  // The loading is started first, so the change waits for it and sees `theirs`. Built on the old
  // state, its list would have erased the other window's column.
  await Promise.all([state().loadSettings(), add('C')])
  expect(settings.columns).toEqual(['A', 'B', 'theirs', 'C'])

  const update = answers.updateSettings
  answers.updateSettings = () => {
    throw new Error('No room')
  }
  // A failed patch must leave the pending ones, or `lost` would come back with the next change.
  // The success of D also clears the message.
  await add('lost')
  expect(state().error).toBe('No room')
  answers.updateSettings = update
  await add('D')
  expect(settings.columns).toEqual(['A', 'B', 'theirs', 'C', 'D'])
  expect(state().error).toBeUndefined()
})

test('dropped PDFs wait for the dialog that is open, and for the review of earlier ones', async () => {
  answers.discardStagingDoc = () => ({ ok: true })
  const imported = (stagingDocId: string) => {
    const items = [{ itemId: 'x', pdf: '/x.pdf', name: 'x.pdf' }]
    return state().afterImport({ dirty: false, addedIds: [], warnings: [], review: { stagingDocId, items } })
  }
  state().showDialog({ name: 'smartGroup' })
  // Both reviews arrive while another dialog is open and may not push it aside.
  await imported('first')
  await imported('second')
  expect(state().dialog?.name).toBe('smartGroup')
  state().closeDialog()
  expect([state().dialog?.name, state().pdfReview?.stagingDocId]).toEqual(['pdfReview', 'first'])
  // The first review had a single item. Discarding it ends that review, and the second takes its
  // place without a further call.
  state().discardStagedPdf('x')
  expect([state().dialog?.name, state().pdfReview?.stagingDocId]).toEqual(['pdfReview', 'second'])
  await state().finishPdfReview()
  expect([state().dialog, state().pdfReview]).toEqual([undefined, null])
  expect(requests('discardStagingDoc')).toEqual([{ stagingDocId: 'first' }, { stagingDocId: 'second' }])
})

test('saves by itself 1.5 s after the first change, and asks no second time after a refusal', async () => {
  vi.useFakeTimers()
  const end = autosave(store)
  answers.applyEdit = () => ({ dirty: true })
  answers.saveDocument = () => ({ documentId: 'd', path: '/a.bib', cancelled: true })
  const edit = () => state().edit({ kind: 'setField', itemId: '1', field: 'Title', value: 'x' })
  await state().saveSettings({ autosave: true })
  // The edits fall at 0, 500 and 1000 ms. The save is due at 1500 ms, counted from the first:
  // nothing after another 499 ms, one request a millisecond later. A timer restarted by each edit
  // would fire only at 2500 ms.
  for (const pause of [0, 500, 500]) {
    await vi.advanceTimersByTimeAsync(pause)
    await edit()
  }
  await vi.advanceTimersByTimeAsync(499)
  expect(requests('saveDocument')).toHaveLength(0)
  await vi.advanceTimersByTimeAsync(1)
  expect(requests('saveDocument')).toHaveLength(1)
  // The refused save is not repeated by a change of the selection nor by ten seconds of waiting.
  // Only a new edit starts another 1.5 s.
  await state().selectItem('2')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(requests('saveDocument')).toHaveLength(1)
  await edit()
  await vi.advanceTimersByTimeAsync(1500)
  expect(requests('saveDocument')).toHaveLength(2)
  end()
  vi.useRealTimers()
})
