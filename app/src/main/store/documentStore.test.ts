/*
 * Runs libraries held as BibTeX text through the store and checks what callers see after edits,
 * undo, searches, indexing and closing. Some tests go through `DocumentStore` by document id;
 * others work on a `DocumentState` directly, or take the store's own one with `requireDoc`, so
 * that an edit made on the state shows in the store's next answer. Undo needs a `snapshot` taken
 * before the change. The type manager is one object for all these tests, so a test that alters it
 * has to put it back.
 */
import { expect, test } from 'vitest'
import { sharedTypeManager } from '#core/model/types.ts'
import { DocumentStore } from './documentStore.ts'
import { groupEdit } from './groups.ts'
import { addItems, createState, type DocumentState, fileTier, perEntry, removeItems } from './state.ts'
import { parse } from '#core/bibtex/read.ts'
import { snapshot, undo } from './undo.ts'
import { type BibItem, createBibItem } from '#core/model/item.ts'

test('opens, looks up and closes documents', () => {
  const store = new DocumentStore()
  const { documentId, ...opened } = store.openText(
    '@misc{Dup, title = {1}} @misc{dup, title = {2}, crossref = {p}} @misc{P, year = 1999}',
    '/x/a.bib',
  )
  expect(opened).toMatchObject({ path: '/x/a.bib', displayName: 'a.bib', itemCount: 3, warnings: [], encoding: 'utf8' })
  const [first, second] = store.itemsOf(documentId)
  // The key is trimmed and compared without regard to case, so both `Dup` and `dup` match; the
  // first in library order wins.
  expect(store.itemIdForCiteKey(documentId, ' DUP ')).toBe(first!.id)
  // The second entry has no year of its own: 1999 comes from `P`, which its `crossref` names in
  // another case.
  expect(store.fieldValue(documentId, second!.id, 'YEAR')).toBe('1999')

  const other = store.openText('', '').documentId
  expect(other).not.toBe(documentId)
  expect(store.openDocumentIds()).toEqual([documentId, other])
  expect(store.closeDocument({ documentId })).toEqual({ documentId })
  expect(() => store.closeDocument({ documentId })).toThrow(`Unknown documentId: ${documentId}`)
  // Unlike `closeDocument`, which throws for an unknown id, these lookups answer with an empty
  // value, so a late caller needs no check of its own.
  expect([store.itemsOf(documentId), store.documentPath(documentId), store.undo(documentId)]).toEqual([[], '', false])
  // Parsing throws before the document is registered, so a failed opening leaves no entry in the
  // list of open ids.
  expect(() => store.openText('@string{a = b} @string{b = a}', '')).toThrow('cycle')
  expect(store.openDocumentIds()).toEqual([other])
})

test.for<[change: string, (state: DocumentState, item: BibItem) => unknown]>([
  ['a field', (_, item) => item.setField('Title', 'B')],
  ['a field that goes', (_, item) => item.removeField('Title')],
  ['a cite key', (_, item) => item.setCiteKey('b')],
  ['a type', (_, item) => item.setType('book')],
  ['a new entry', state => addItems(state, [createBibItem({ citeKey: 'b' }, sharedTypeManager)])],
  ['an entry that goes', (state, item) => removeItems(state, [item])],
  ['a macro', state => fileTier(state).define('acm', 'Association')],
  ['a macro that goes', state => fileTier(state).undefine('acm')],
  ['a group', state => groupEdit(state, { kind: 'createStatic', name: 'Trees' })],
  ['a folder', state => groupEdit(state, { kind: 'createFolder', name: 'Wood' })],
])('is unsaved after a change, and after its undo: %s', ([, change]) => {
  const state = createState(parse('@string{acm = "ACM"} @misc{a, title = {A}}'), 'doc-0')
  const [item] = state.library.items as [BibItem]
  snapshot(state)
  // Setting a field to the value it already has is no change and must leave the document saved.
  item.setField('Title', 'A')
  expect(state.dirty).toBe(false)
  change(state, item)
  expect(state.dirty).toBe(true)
  // Stands in for a save. Without it the flag would still be set from the change, and the test
  // could not tell whether undo sets it too.
  state.dirty = false
  expect([undo(state), state.dirty]).toEqual([true, true])
})

test('what is kept for an entry follows everything it was made from', () => {
  const made: string[] = []
  const row = perEntry(item => {
    made.push(item.citeKey)
    return ['title', 'year', 'publisher'].map(field => item.stringValueOfField(field, true)).join()
  })
  const state = createState(
    parse('@string{acm = "ACM"} @misc{c, crossref = {P}} @misc{p, year = 1999, publisher = acm} @misc{x, title = {X}}'),
    'doc-0',
  )
  const [child, parent, other] = state.library.items as [BibItem, BibItem, BibItem]
  const rows = () => {
    // Emptied before each pass, so `made` names just the entries whose row had to be made anew in
    // the latest one.
    made.length = 0
    return state.library.items.map(item => row(state, item))
  }
  // The child has neither year nor publisher: both come from `p`, and `acm` is expanded to ACM on
  // the way.
  expect(rows()).toEqual([',1999,ACM', ',1999,ACM', 'X,,'])
  rows()
  expect(made).toEqual([])

  parent.setField('Year', '2000')
  expect(rows()[0]).toBe(',2000,ACM')
  // A change to the parent also remakes the child that inherits from it, while `x`, which depends
  // on neither, keeps its row.
  expect(made).toEqual(['c', 'p'])

  fileTier(state).define('acm', 'Association')
  expect(rows()[0]).toBe(',2000,Association')
  expect(made).toEqual(['c', 'p'])

  // The child's `crossref` still says `P`, which now names no entry, so all that it inherited is
  // gone.
  parent.setCiteKey('q')
  expect(rows()[0]).toBe(',,')
  child.setField('crossref', 'x')
  expect(rows()[0]).toBe('X,,')
  // The child itself is untouched here; its row must follow the coming and going of the entry that
  // it points to.
  removeItems(state, [other])
  expect(rows()[0]).toBe(',,')
  addItems(state, [other])
  expect(rows()[0]).toBe('X,,')
})

test('field types chosen in the settings decide how the next save writes a field', () => {
  const store = new DocumentStore()
  const { documentId } = store.openText('@misc{a, link = {a_b}}', '')
  expect(store.serializeDocument(documentId)).toContain('{a\\_b}')
  // No entry is edited between the two saves. As a URL field, `link` is written as it stands,
  // without the backslash before the underscore.
  sharedTypeManager.setFieldTypeOverrides({ 'Remote URL Fields': ['Link'] })
  expect(store.serializeDocument(documentId)).toContain('{a_b}')
  // Left in place, the override would reach the tests that follow.
  sharedTypeManager.resetFieldTypeOverrides()
})

test('a search finds entries by what they say now, however they came to say it', () => {
  const store = new DocumentStore()
  const entries = Array.from({ length: 20 }, (_, i) => `@misc{k${i}, title = {word${i}}, publisher = acm}`)
  const { documentId } = store.openText(`@string{acm = "Alpha"}${entries.join('')}`, '')
  const state = store.requireDoc(documentId)
  const found = (query: string) => store.ftsSearch(documentId, query).ids.length
  const [first, second] = state.library.items
  // This first search comes before any edit, so the later ones must notice what has changed since.
  // `alpha` is found through the macro's expansion, as the entries themselves say only `acm`.
  expect([found('word'), found('alpha'), found('"word7"')]).toEqual([20, 20, 1])

  snapshot(state)
  first!.setField('title', 'other')
  removeItems(state, [second!])
  // Of 20 entries one was retitled and one removed, which leaves 18.
  expect([found('word'), found('other')]).toEqual([18, 1])
  store.undo(documentId)
  // Both changes followed one snapshot, so a single undo takes them back together.
  expect([found('word'), found('other')]).toEqual([20, 0])
  snapshot(state)
  fileTier(state).define('acm', 'Beta')
  // No entry's own text changed, yet all 20 must be found by the macro's new value and none by the
  // old.
  expect([found('alpha'), found('beta')]).toEqual([0, 20])
  store.undo(documentId)
  expect([found('alpha'), found('beta')]).toEqual([20, 0])
})

test('a forced indexing run of the attached PDFs replaces the one that is going', async () => {
  const store = new DocumentStore()
  const { documentId } = store.openText('@misc{a, file = {/x/1.pdf}} @misc{b, file = {/x/2.pdf}}', '')
  const put: string[] = []
  store.setPdfIndex({
    available: true,
    // Reports each path as outdated, so that the index itself gives no reason to skip a file.
    outdated: async paths => paths,
    put: async (path, text) => void put.push(text + path),
    search: () => [],
  })
  const extract = (text: string) => async () => text
  // The three calls start without waiting for one another, so the forced one arrives while the
  // first is still going. The text put for each path tells which run it came from: neither earlier
  // run may add anything, and each PDF is put once.
  await Promise.all([
    store.indexAttachments(documentId, extract('first ')),
    store.indexAttachments(documentId, extract('second ')),
    store.reindexAttachments(documentId, extract('forced ')),
  ])
  expect(put).toEqual(['forced /x/1.pdf', 'forced /x/2.pdf'])
})

test('drafts are no library, and close with the one that they are for', () => {
  const store = new DocumentStore()
  const { documentId } = store.openText('', '')
  const drafts = store.openDrafts(documentId)
  store.importEntry(drafts, 'misc', { Title: 'T' })
  // The draft document is open under an id of its own, but is counted for its library instead of
  // being listed beside it.
  expect([store.openDocumentIds(), store.draftCount(documentId)]).toEqual([[documentId], 1])
  store.closeDocument({ documentId })
  expect(store.has(drafts)).toBe(false)
})
