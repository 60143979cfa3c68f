/*
 * Drives undo and redo through small libraries parsed from text and compares what is then written,
 * shown or listed. A snapshot only begins a step. The step enters the undo list once a later
 * snapshot, undo, redo or undoState finds that the text differs, so even asking for undoState
 * settles what is pending. A restored entry keeps its id but may be another object, so the tests
 * look entries up again in the state after an undo.
 */
import { expect, test } from 'vitest'
import { encodeTmrlFile, relativePathOf, tmrlFileKey } from '#core/bibtex/attachment.ts'
import { type BibItem, createBibItem } from '#core/model/item.ts'
import { sharedTypeManager } from '#core/model/types.ts'
import { parse } from '#core/bibtex/read.ts'
import { itemFiles, setAttachment } from './entryFiles.ts'
import { removeEntries } from './citeKeys.ts'
import { doMerge } from './merging.ts'
import { serializeDocument } from './saving.ts'
import { addItems, createState, fileTier, removeItems } from './state.ts'
import type { DocumentState } from './state.ts'
import { redo, snapshot, takeBack, undo, UNDO_LIMIT, undoState, withinUndoGroup } from './undo.ts'

/**
 * The path matters only for attached files: with the default, the relative path x.pdf is found as
 * /lib/x.pdf.
 */
const open = (text: string, path = '/lib/a.bib') => createState(parse(text), 'doc-0', path)

/**
 * The snapshot has to come before the change, since it keeps the text as it is at that moment. The
 * entry is looked up by position on each call, because an undo may have put another object there.
 */
function setField(state: DocumentState, position: number, field: string, value: string, label = 'Set Field') {
  snapshot(state, label)
  state.library.items[position]!.setField(field, value)
}

const titles = (state: DocumentState) => state.library.items.map(item => item.stringValueOfField('title'))

test('undo and redo give back entries, ids, macros and attached files', () => {
  const state = open(`@string{acm = "ACM"} @misc{a, title = {A}, publisher = acm} @misc{b, title = {B},
    tmrl-file-1 = {${encodeTmrlFile({ relativePath: 'x.pdf' })}}} @misc{c, title = {C}}`)
  const ids = state.library.items.map(item => item.id)
  const [a, b] = ids as [string, string]
  const before = serializeDocument(state)

  setField(state, 0, 'title', 'A2')
  snapshot(state, 'Delete Entry')
  removeItems(state, [state.itemsById.get(b)!])
  snapshot(state, 'Macro')
  fileTier(state).define('acm', 'Association')
  const after = serializeDocument(state)

  // Asking for the state settles the pending Macro step: the new definition alters the text around
  // the entries, though no entry was edited.
  expect(undoState(state)).toEqual({ canUndo: true, canRedo: false, undoLabel: 'Macro' })
  // undo answers false once no step is left, so the loop takes back all three steps.
  while (undo(state));
  expect(serializeDocument(state)).toBe(before)
  expect(state.library.items.map(item => item.id)).toEqual(ids)
  expect(state.itemsById.get(a)!.stringValueOfField('publisher')).toBe('ACM')
  expect(itemFiles(state.itemsById.get(b)!, state.library, state.path)[0]!.url).toBe('/lib/x.pdf')
  // Undone steps are pushed in the order Macro, Delete Entry, Set Field. Redo takes the last one,
  // so the oldest change comes back first.
  expect(undoState(state)).toEqual({ canUndo: false, canRedo: true, redoLabel: 'Set Field' })

  while (redo(state));
  expect(serializeDocument(state)).toBe(after)
  expect(state.library.items.map(item => item.id)).toEqual([a, ids[2]])
  expect(state.itemsById.get(a)!.stringValueOfField('publisher')).toBe('Association')
  expect(state.dirty).toBe(true)
})

test('undo reads the changed entry again and leaves the others as they are', () => {
  const state = open('@misc{a, title = {A}} @inproceedings{b, title = {B}}')
  const [a, b] = state.library.items
  setField(state, 0, 'title', 'A2')
  undo(state)
  expect(titles(state)).toEqual(['A', 'B'])
  // Only the first entry's text differs from the step's, so it alone is parsed anew. The second
  // still has the very same text object and stays the same item.
  expect(state.library.items[0]).not.toBe(a)
  expect(state.library.items[1]).toBe(b)
  snapshot(state)
  b!.removeField('booktitle')
  undo(state)
  // The step's text has a booktitle line, so restoring keeps the field that was removed after the
  // snapshot.
  expect(serializeDocument(state)).toContain('booktitle = {B}')
})

// Parsing gives an inproceedings entry a booktitle, while setType here adds none. Restoring
// therefore has to remove the field wherever the step's text has no such line.
test('undo gives an entry that became a paper no booktitle', () => {
  const state = open('@misc{a, title = {A}}')
  state.library.items[0]!.setType('inproceedings')
  const before = serializeDocument(state)
  setField(state, 0, 'note', 'N')
  undo(state)
  expect(serializeDocument(state)).toBe(before)
})

test('keeps 100 steps, which share the texts of what did not change', () => {
  const state = open('@misc{a, title = {0}} @misc{b, title = {B}}')
  // The loop makes 101 changes, but the last is still pending, so the list holds exactly 100
  // steps, from title 0 to title 99.
  for (let i = 1; i <= UNDO_LIMIT + 1; i++) setField(state, 0, 'title', String(i))
  const steps = state.history.undo
  expect(steps.length).toBe(UNDO_LIMIT)
  expect(steps[0]!.text.pages[0]![1]).toBe(steps[99]!.text.pages[0]![1])
  // The second entry's text is shared with the following step, so only the first entry's text
  // counts as unshared.
  expect(steps[0]!.unshared).toBe(steps[0]!.text.pages[0]![0]!.text.length)
  let count = 0
  while (undo(state)) count++
  expect(count).toBe(UNDO_LIMIT)
  // The first undo settles the 101st step, which pushes out the oldest, with title 0. The 100
  // steps left lead back to title 1.
  expect(titles(state)).toEqual(['1', 'B'])
})

test('steps that share too little are dropped, the oldest first', () => {
  const state = open('@misc{a}')
  // A step's unshared length is known only when the next one is settled. The undo below settles
  // the fourth step, and the third then counts over 300 million characters. Steps go from the
  // oldest on until that one is gone too, which leaves only the step with two x.
  for (const length of [1, 3e8, 2, 3]) {
    snapshot(state)
    state.library.preambles = [`@comment{${'x'.repeat(length)}}`]
  }
  undo(state)
  expect(undoState(state).canUndo).toBe(false)
  expect(state.library.preambles).toEqual(['@comment{xx}'])
})

test('an entry that is too large for BibTeX can be edited, deleted and brought back, but not saved', () => {
  const state = open('@misc{big, title = {T}}')
  const big = state.library.items[0]!
  for (let i = 0; i < 100; i++) big.setField(`Field-${i}`, 'x')
  // Saving refuses the entry and names its cite key, whereas the text for undo is written with no
  // limit on size.
  expect(() => serializeDocument(state)).toThrow('"big"')
  snapshot(state, 'Delete Entry')
  removeItems(state, [big])
  expect(serializeDocument(state)).toBe('')
  undo(state)
  expect(state.library.items[0]!.fieldNames().length).toBe(101)
})

test('an operation that fails or changes nothing leaves no step and keeps Redo; another clears it', () => {
  const state = open('@misc{a, title = {A}} @misc{b}')
  const before = serializeDocument(state)
  snapshot(state, 'Delete Entry')
  removeItems(state, [state.library.items[1]!])
  setField(state, 0, 'title', 'B')
  undo(state)
  const history = { canUndo: true, canRedo: true, undoLabel: 'Delete Entry', redoLabel: 'Set Field' }
  // The second entry is gone, so this throws after its snapshot was taken. The step begun there is
  // forgotten later, because the text is still the same.
  expect(() => setField(state, 1, 'title', 'typed into the deleted entry')).toThrow()
  setField(state, 0, 'title', 'A', 'Replace All')
  expect(undoState(state)).toEqual(history)
  snapshot(state, 'Failed')
  // The step begun as Failed has no change and is dropped, so this undo takes back Delete Entry.
  undo(state)
  expect(serializeDocument(state)).toBe(before)
  setField(state, 0, 'title', 'C')
  expect(undoState(state)).toEqual({ canUndo: true, canRedo: false, undoLabel: 'Set Field' })
})

test('a group is one step, also around groups; without a change it is none', () => {
  const state = open('@misc{a, title = {A}}')
  setField(state, 0, 'title', 'B')
  undo(state)

  withinUndoGroup(state, { label: 'Nothing' }, () => snapshot(state))
  expect(undoState(state)).toEqual({ canUndo: false, canRedo: true, redoLabel: 'Set Field' })

  const group = { label: 'Run Script' }
  // The inner group finds one already running and just runs its body, so its label Script never
  // shows.
  withinUndoGroup(state, group, () =>
    withinUndoGroup(state, { label: 'Script' }, () => setField(state, 0, 'title', 'C')),
  )
  expect(undoState(state).undoLabel).toBe('Run Script')
  // The group's step is still the last one and there is nothing to redo, so the year joins it and
  // a single undo takes back both changes.
  withinUndoGroup(state, group, () => setField(state, 0, 'year', '2001'))
  undo(state)
  expect(titles(state)).toEqual(['A'])
  expect(undoState(state).canUndo).toBe(false)
})

test('what is done between the parts of a group is a step of its own', () => {
  const state = open('@misc{a, title = {A}}')
  const group = { label: 'Run Script' }
  const change = (title: string) => withinUndoGroup(state, group, () => setField(state, 0, 'title', title))
  change('B')
  setField(state, 0, 'year', '2001')
  // The year was set after the group's step, so that step is no longer the last and nothing is
  // taken back.
  takeBack(state, group)
  expect(undoState(state).undoLabel).toBe('Set Field')
  change('C')
  // The step begun for C is still pending, so D joins it and takeBack removes both at once.
  change('D')
  takeBack(state, group)
  expect([titles(state), undoState(state).undoLabel]).toEqual([['B'], 'Set Field'])

  change('E')
  expect(undoState(state)).toEqual({ canUndo: true, canRedo: false, undoLabel: 'Run Script' })
  // The steps go back from E to B, then remove the year, which leaves the title at B, then go from
  // B to A.
  for (const title of ['B', 'B', 'A']) {
    undo(state)
    expect(titles(state)).toEqual([title])
  }
})

test('steps taken before the library moved to another folder still name the same attached files', () => {
  const state = open('@misc{a}')
  const item = state.library.items[0]!
  setAttachment(state.library, item, 'Tmrl-File-1', { relativePath: 'papers/x.pdf' })
  setField(state, 0, 'title', 'A')
  // The step remembers /lib as its folder. Undo rewrites the relative path to start from /other,
  // so it still leads to the same file.
  state.path = '/other/a.bib'
  undo(state)
  const record = state.library.tmrlFiles.get(tmrlFileKey(item.id, 'Tmrl-File-1'))!
  expect(relativePathOf(record)).toBe('../lib/papers/x.pdf')
  expect(itemFiles(state.library.items[0]!, state.library, state.path)[0]!.url).toBe('/lib/papers/x.pdf')
})

test('entries added in the middle and moved about are written in their order', () => {
  const state = open('@misc{a} @misc{b} @misc{c}')
  // Writing once first means that the later call starts from pages already made and has to notice
  // the new order.
  serializeDocument(state)
  addItems(state, [createBibItem({ citeKey: 'new' }, sharedTypeManager)], 1)
  // Position 2 is counted after the insertion: the order is a, new, b, c, so b goes.
  removeItems(state, [state.library.items[2]!])
  expect(serializeDocument(state).match(/(?<=\{)\w+/g)).toEqual(['a', 'new', 'c'])
})

test('comments and code in an abstract survive undo and redo', () => {
  // The value looks like the end of a field and the start of another entry. Read as code, it would
  // give more entries than were written, and restoring relies on that count to hand out the ids.
  const abstract = 'x, y = "z"\n@misc{d, e = {f}}'
  const state = open('% Mine\n@misc{a}\n% == B ==\n@misc{b, title = {B}}\n@misc{c}\n% End')
  state.library.items[1]!.setField('abstract', abstract)
  const before = serializeDocument(state)
  setField(state, 1, 'title', 'B2')
  const after = serializeDocument(state)
  undo(state)
  expect(serializeDocument(state)).toBe(before)
  expect(state.library.items[1]!.stringValueOfField('abstract')).toBe(abstract)
  snapshot(state, 'Delete Entry')
  removeItems(state, state.library.items)
  undo(state)
  expect(serializeDocument(state)).toBe(before)
  setField(state, 1, 'title', 'B2')
  undo(state)
  redo(state)
  expect(serializeDocument(state)).toBe(after)
})

test('thousands of entries go quickly, and their headings stay', { timeout: 5000 }, () => {
  const headings = Array.from({ length: 20_000 }, (_, i) => `% ${'='.repeat(200)} ${i}`)
  const state = open(`@misc{first}\n\n${headings.map(heading => `${heading}\n\n@misc{k}`).join('\n\n')}`)
  removeItems(state, state.library.items)
  // Comparing to a boolean keeps a failure from printing two texts of some four million
  // characters.
  expect(state.library.ending === headings.join('\n\n')).toBe(true)
})

// In the expected outlines a bar stands for a line break and two bars for a blank line after a
// heading. A comment directly above an entry, such as % of b, goes or moves with it, while a
// heading set off by a blank line stays.
test.each<[what: string, change: (state: DocumentState, items: BibItem[]) => unknown, after: string]>([
  ['goes', (state, [, b]) => removeEntries(state, [b!]), 'a|% B||% of c|c|% D||d|% End'],
  ['goes with its neighbours', (state, [, b, c]) => removeEntries(state, [b!, c!]), 'a|% B||% D||d|% End'],
  ['is the last one', (state, [, , , d]) => removeEntries(state, [d!]), 'a|% B||% of b|b|% of c|c|% D||% End'],
  ['is merged', (state, [a, b]) => doMerge(state, a!.id, [b!.id]), 'a|% B||% of c|c|% D||d|% End'],
  [
    'moves before its parent',
    (_, [, b, , d]) => d!.setField('Crossref', b!.citeKey),
    'a|% B||d|% of b|b|% of c|c|% D||% End',
  ],
  ['moves to the top', (_, [a, b]) => b!.setField('Crossref', a!.citeKey), '% of b|b|a|% B||% of c|c|% D||d|% End'],
])('a heading stays in its place when the entry below it %s', (_, change, after) => {
  const text = '@string{m = 1}@misc{a}\n\n% B\n\n% of b\n@misc{b}\n% of c\n@misc{c}\n\n% D\n\n@misc{d}\n% End'
  const state = open(text.replaceAll('\n', '\r\n'))
  const outline = () => {
    // Cuts off the macro definition, which is written with braces around its value, so that the
    // outline begins at the first entry.
    const [, entries] = serializeDocument(state).split('@string{m = {1}}\n\n\n')
    return entries!
      .replace(/@misc\{(\w)[^]*?\}+\n\n?/g, '$1\n')
      .trim()
      .replaceAll('\n', '|')
  }
  const before = serializeDocument(state)
  // The rows that set Crossref change the item directly, so this snapshot makes their step. Where
  // a change takes one of its own, this one is still without effect and is dropped, so one undo is
  // enough either way.
  snapshot(state)
  change(state, state.library.items)
  const changed = serializeDocument(state)
  expect(outline()).toBe(after)
  // Reading the result and writing it again must alter nothing, or headings would drift with each
  // save.
  expect(serializeDocument(open(changed))).toBe(changed)
  undo(state)
  expect(serializeDocument(state)).toBe(before)
  redo(state)
  expect(serializeDocument(state)).toBe(changed)
})
