/*
 * Runs edit commands on small documents parsed from BibTeX text and checks the entries, the undo
 * steps and the text that would be saved. Commands go through the local helper for one entry at a
 * position, or straight to the functions for single, batch and assistant edits; keys and field
 * values are then read back in library order. The state is changed in place, so the steps within a
 * test build on one another. Some tests undo their steps and compare the serialized text with what
 * it was before.
 */
import { expect, test } from 'vitest'
import { encodeTmrlFile } from '#core/bibtex/attachment.ts'
import { parse } from '#core/bibtex/read.ts'
import type { BatchOp, EditCommand } from '#core/shared/contract.ts'
import { DEFAULT_SETTINGS, type Settings } from '#core/shared/settings.ts'
import {
  agentBatchSetField,
  agentRegenerateCiteKeys,
  applyEdit,
  batchEdit,
  fieldSuggestions,
  listMacros,
  renameAuthor,
  setItemColor,
} from './edits.ts'
import { toCslItem } from './cslItem.ts'
import { itemFiles } from './entryFiles.ts'
import { shownText } from './fields.ts'
import { encodeCompressed, readAbstract, readAnnotation } from './noteFields.ts'
import { serializeDocument } from './saving.ts'
import { createState, fileTier, type DocumentState } from './state.ts'
import { undo, undoState } from './undo.ts'

/**
 * The path places the document in /lib, which is why an attached x.pdf is expected as /lib/x.pdf.
 */
const open = (text: string) => createState(parse(text), 'doc-0', '/lib/a.bib')
/**
 * The given settings replace single defaults, so a test names only those that it depends on.
 */
const context = (changes: Partial<Settings> = {}) => ({
  docs: new Map<string, DocumentState>(),
  settings: { ...DEFAULT_SETTINGS, ...changes },
})

const idsOf = (state: DocumentState) => state.library.items.map(item => item.id)
const keysOf = (state: DocumentState) => state.library.items.map(item => item.citeKey)
/**
 * An entry without the field gives an empty string, so each entry keeps its place in the answer.
 */
const textsOf = (state: DocumentState, field: string) => state.library.items.map(item => item.stringValueOfField(field))

/** A command on the entry at a position. */
type OnItem = Extract<EditCommand, { itemId: string }>
/**
 * The conditional type goes through the union one command at a time, so each keeps its own
 * properties. A plain Omit on the union would keep only those that all of them share.
 */
type WithoutId<Command> = Command extends OnItem ? Omit<Command, 'itemId'> : never
/**
 * The id is looked up at the time of the call. Once an entry has moved or been added, the same
 * position can mean another one.
 */
const edit = (state: DocumentState, position: number, command: WithoutId<OnItem>, settings?: Partial<Settings>) =>
  applyEdit(state, context(settings), { ...command, itemId: idsOf(state)[position]! } as EditCommand)

test('a command is one undo step under its name and answers the entry as it is now', () => {
  const state = open('@misc{a, title = {A}}')
  const [id] = idsOf(state)
  // The field is found whatever the case of its name; a second field beside the old title would
  // show in fieldNames() below.
  const outcome = edit(state, 0, { kind: 'setField', field: 'TITLE', value: 'B' })
  expect(outcome).toMatchObject({ dirty: true, affectedItemId: id, detail: { id, citeKey: 'a' } })
  expect(state.library.items[0]!.fieldNames()).toEqual(['Title'])
  expect(undoState(state)).toMatchObject({ undoLabel: 'Set Field' })
  // An empty value takes the field away, so the entry is left with no field names at all.
  edit(state, 0, { kind: 'setField', field: 'title', value: '' })
  expect(state.library.items[0]!.fieldNames()).toEqual([])
  undo(state)
  undo(state)
  expect(textsOf(state, 'title')).toEqual(['A'])
  expect(edit(state, 0, { kind: 'deleteEntry' })).toEqual({ dirty: true })
  expect(idsOf(state)).toEqual([])
})

test('an empty field keeps the parent’s out until somebody clears it, through undo, copies and the file', () => {
  // The empty booktitle of c hides the one it would take from p. The empty year of d hides nothing
  // yet, because d has no parent.
  const state = open(`@incollection{c, booktitle = {}, title = {C}, crossref = {p}} @misc{d, year = {}}
    @book{p, title = {P}, booktitle = {P}, year = 1999}`)
  const shown = () => state.library.items.map(item => `${item.citeKey}: ${shownText(item, 'Booktitle')}`)
  const written = serializeDocument(state)
  expect(written).toContain('@incollection{c,\n\tbooktitle = {},\n')
  edit(state, 0, { kind: 'setField', field: 'Title', value: 'New' })
  undo(state)
  expect(serializeDocument(state)).toBe(written)
  // The copy takes the empty booktitle along, so it shows no title of p either, and it is placed
  // before p, its parent too.
  edit(state, 0, { kind: 'duplicateEntry' })
  expect(shown()).toEqual(['c: ', 'd: ', 'c-copy: ', 'p: P'])
  expect(toCslItem(state.library.items[0]!)).not.toHaveProperty('container-title')
  // Taking the empty field away is what lets the parent's value through: c shows P afterwards,
  // while the copy, which still has its own, stays empty.
  edit(state, 0, { kind: 'removeField', field: 'Booktitle' })
  // Where there was no parent to keep out, the new one is welcome.
  edit(state, 1, { kind: 'setField', field: 'Crossref', value: 'p' })
  expect(shown()).toEqual(['c: P', 'd: P', 'c-copy: ', 'p: P'])
  expect(shownText(state.library.items[1]!, 'Year')).toBe('1999')
})

test('a new field needs a name that BibTeX reads and room; those that are there can be changed', () => {
  // Together with the two oddly named fields these make 97, a number at which the entry takes no
  // further field.
  const fields = Array.from({ length: 95 }, (_, i) => `f${i} = 1`)
  const state = open(`@misc{a, Access Date = {x}, 2nd = {y}, ${fields.join()}} @misc{b}`)
  // The first entry has both fields already, so they can be changed. For the second they would be
  // new, and the message has to quote the name.
  for (const field of ['Access Date', '2nd']) {
    edit(state, 0, { kind: 'setField', field, value: 'z' })
    expect(() => edit(state, 1, { kind: 'setField', field, value: 'z' })).toThrow(`“${field}”`)
  }
  const before = serializeDocument(state)
  expect(() => edit(state, 0, { kind: 'setField', field: 'Note', value: 'z' })).toThrow('Too many fields')
  const batch = { kind: 'setField', field: 'Note', value: 'z' } as const
  // Reversed, so that b, which has room, comes first. All entries are checked before the first is
  // written; otherwise b would have its Note by the time a is refused.
  expect(() => batchEdit(state, context(), idsOf(state).reverse(), batch)).toThrow('Too many fields')
  edit(state, 1, { kind: 'setField', field: 'Note', value: 'z' })
  const [primaryId, other] = idsOf(state) as [string, string]
  // b now has a Note that a lacks, so merging it into the full entry would need one field too
  // many.
  const merge: EditCommand = { kind: 'mergeEntries', primaryId, otherIds: [other] }
  expect(() => applyEdit(state, context(), merge)).toThrow('Too many fields')
  // The refused merge leaves no undo step of its own, so a single undo takes back the Note of b.
  undo(state)
  expect(serializeDocument(state)).toBe(before)
})

test('names that the file cannot hold are refused before anything changes', () => {
  const state = open('@misc{a, title = {A}}')
  const before = serializeDocument(state)
  const [id] = idsOf(state) as [string]
  const commands: EditCommand[] = [
    { kind: 'setField', itemId: id, field: '100%', value: 'x' },
    { kind: 'setCiteKey', itemId: id, citeKey: 'a}b' },
    { kind: 'setType', itemId: id, entryType: 'string' },
    { kind: 'addEntry', entryType: 'comment' },
    { kind: 'setMacro', name: '', value: 'x' },
  ]
  // The expected text is the part that the messages of checkName share; the kind only labels a
  // failure.
  for (const command of commands) expect(() => applyEdit(state, context(), command), command.kind).toThrow("can't be")
  expect(() => batchEdit(state, context(), [id], { kind: 'setField', field: 'a=b', value: 'x' })).toThrow('“a=b”')
  expect(() => agentBatchSetField(state, context(), 'a,b', 'x')).toThrow('“a,b”')
  expect(serializeDocument(state)).toBe(before)
  // The snapshot is taken before a name is checked, and still a refused command must not mark the
  // document as changed.
  expect(state.dirty).toBe(false)
})

test('notes and abstracts are stored as the settings say, in one form only', () => {
  const state = open(`@misc{a, annote = {old}, tmrl-annotation = {${encodeCompressed('newer')}}}`)
  const [item] = state.library.items
  // The entry starts with a note in both forms. Writing the readable one has to remove the
  // compressed one, and the percent sign and the unmatched brace have to come back unharmed.
  edit(state, 0, { kind: 'setField', field: 'annote', value: '50% {x' }, { annotationStorage: 'readable' })
  edit(state, 0, { kind: 'setField', field: 'ABSTRACT', value: 'About' }, { abstractStorage: 'compressed' })
  expect(readAnnotation(item!)).toBe('50% {x')
  expect(readAbstract(item!)).toBe('About')
  expect(item!.fieldNames()).toEqual(['Annote', 'Tmrl-Abstract'])
  // The abstract is stored as Tmrl-Abstract at this point, so removing `abstract` must take out
  // the other form as well.
  edit(state, 0, { kind: 'removeField', field: 'abstract' })
  // This way of setting a field heeds the storage setting, which by default gives the compressed
  // form.
  agentBatchSetField(state, context(), 'annote', 'All')
  expect(item!.fieldNames()).toEqual(['Tmrl-Annotation'])
  // A batch command doesn't consult the storage settings: it writes plain Annote, and the
  // compressed form must go.
  batchEdit(state, context(), idsOf(state), { kind: 'setField', field: 'Annote', value: 'Some' })
  expect([readAnnotation(item!), item!.fieldNames()]).toEqual(['Some', ['Annote']])
})

test('the field of an attached file and the file that is listed are the same', () => {
  const blob = (relativePath: string) => encodeTmrlFile({ relativePath })
  const state = open(`@misc{a, tmrl-file-1 = {${blob('x.pdf')}}}`)
  const urls = () => itemFiles(state.library.items[0]!, state.library, state.path).map(file => file.url)
  // The files of an entry are listed from records beside its fields, so writing the field has to
  // renew the record too.
  edit(state, 0, { kind: 'setField', field: 'Tmrl-File-1', value: blob('y.pdf') })
  expect(urls()).toEqual(['/lib/y.pdf'])
  expect(serializeDocument(state)).toContain(blob('y.pdf'))
  // Text that isn't an encoded file must reach the saved document as typed, not be replaced by
  // what the field held before.
  edit(state, 0, { kind: 'setField', field: 'Tmrl-File-1', value: 'text' })
  expect(serializeDocument(state)).toContain('tmrl-file-1 = {text}')
})

test('Crossrefs follow the entry that they lead to, in one pass', () => {
  const text = `@misc{child, crossref = {DUP}} @misc{orphan} @book{dup} @book{dup} @book{}`
  const state = open(text)
  // Of two entries with the same key, a Crossref leads to the first. Renaming the second therefore
  // leaves DUP alone, and renaming the first takes it along.
  edit(state, 3, { kind: 'setCiteKey', citeKey: 'second' })
  expect(textsOf(state, 'crossref')).toEqual(['DUP', '', '', '', ''])
  edit(state, 2, { kind: 'setCiteKey', citeKey: 'first' })
  // The last entry had an empty key. The entries without a Crossref must not be taken for ones
  // that name it.
  edit(state, 4, { kind: 'generateCiteKey' }, { citeKeyFormat: 'made' })
  expect(textsOf(state, 'crossref')).toEqual(['first', '', '', '', ''])
  expect(keysOf(state)).toEqual(['child', 'orphan', 'first', 'second', 'made'])

  // The new keys of the first two are the old ones of those after them.
  const chain = open(`@misc{x, crossref = {a}} @misc{y, crossref = {b}} @book{b, title = {c}} @book{a, title = {b}}`)
  // Here b becomes c and a becomes b. Done one after the other, x could go from a to b and on to
  // c; it has to stop at b. The keys asked for are trimmed and compared without case, and `none`
  // is passed over.
  const { changes, crossrefUpdated } = agentRegenerateCiteKeys(chain, context({ citeKeyFormat: '%f{Title}0' }), [
    ' B ',
    'a',
    'none',
  ])
  expect(changes).toEqual([
    { from: 'b', to: 'c' },
    { from: 'a', to: 'b' },
  ])
  expect(crossrefUpdated).toBe(2)
  expect(textsOf(chain, 'crossref').slice(0, 2)).toEqual(['b', 'c'])
})

test('entries with a new cite key, or merged into another, stay in their static groups', () => {
  const groups = `@comment{Tomarel Static Groups{<plist><array><dict><key>group name</key><string>G</string>
    <key>keys</key><string>A,b, c,gone</string></dict></array></plist>}}`
  const state = open(
    `@misc{a, title = {b}} @misc{b, title = {x}} @misc{c} @misc{c} @misc{child, crossref = {C}} ${groups}`,
  )
  const members = () => (state.library.groups[0]!.data as { keys: string }[])[0]!.keys
  // The key list is matched without regard to case or spaces: A becomes b, and the old b becomes
  // x. Although b is both an old and a new key, neither name is moved twice. `gone` belongs to no
  // entry and stays.
  agentRegenerateCiteKeys(state, context({ citeKeyFormat: '%f{Title}0' }), ['b', 'a'])
  expect(members()).toBe('b,x,c,gone')
  // Two entries have the key c and the group's c covers both, so d is added while c stays for the
  // other one.
  edit(state, 2, { kind: 'setCiteKey', citeKey: 'd' })
  expect(members()).toBe('b,x,c,d,gone')
  // The gap in the pattern skips the second entry; the third and fourth, now d and c, are merged
  // into the first.
  const [primaryId, , ...otherIds] = idsOf(state).slice(0, 4) as [string, ...string[]]
  applyEdit(state, context(), { kind: 'mergeEntries', primaryId, otherIds })
  // Both merged keys turn into b, which the group has already, so it is listed once.
  expect(members()).toBe('b,x,gone')
  // The child now names b, the entry that took in its parent, and therefore stands first, before
  // it.
  expect(textsOf(state, 'crossref')).toEqual(['b', '', ''])
  // The loop ends when undo has no step left to take back.
  while (undo(state));
  expect(members()).toBe('A,b, c,gone')
})

test('what names an entry stays with it while another one has the same cite key', () => {
  const group = (name: string, keys: string) =>
    `<dict><key>group name</key><string>${name}</string><key>keys</key><string>${keys}</string></dict>`
  const text = `@inbook{x, crossref = {a}, annote = {[[a]]}} @inbook{y, crossref = {b}, annote = {[[b]]}} @book{a} @book{b}
    @comment{Tomarel Static Groups{<plist><array>${group('A', 'a')}${group('B', 'b')}</array></plist>}}`
  /** What names the first book, and what names the second: Crossref, note and group. */
  const names = (state: DocumentState) => {
    const groups = state.library.groups[0]!.data as { keys: string }[]
    return [0, 1].map(i => {
      const item = state.library.items[i]!
      return [item.stringValueOfField('crossref'), readAnnotation(item).slice(2, -2), groups[i]!.keys].join(' ')
    })
  }
  // Answers a step rather than carrying it out, so that a case can list its steps and run them on
  // a document of its own.
  const rename = (position: number, citeKey: string) => (state: DocumentState) =>
    edit(state, position, { kind: 'setCiteKey', citeKey })
  // Positions 2 and 3 are the books a and b. Once both are called b, the text no longer tells
  // which one a name means, so that has to be remembered: after b and then c for the first book,
  // its three names say c and those of the second still say b. When the second book is deleted,
  // its names are left at b.
  const cases: [string, ((state: DocumentState) => unknown)[], string[]][] = [
    ['for a moment', [rename(2, 'b')], ['a a a', 'b b b']],
    ['corrected', [rename(2, 'b'), rename(2, 'c')], ['c c c', 'b b b']],
    ['corrected after an undo', [rename(2, 'b'), rename(2, 'c'), undo, rename(2, 'd')], ['d d d', 'b b b']],
    ['the other one corrected', [rename(2, 'b'), rename(3, 'c')], ['b b b', 'c c c']],
    ['exchanged', [rename(2, 'b'), rename(3, 'a')], ['b b b', 'a a a']],
    ['emptied', [rename(2, ''), rename(2, 'c')], ['c c c', 'b b b']],
    ['the other one deleted', [rename(2, 'b'), state => edit(state, 3, { kind: 'deleteEntry' })], ['b b b', 'b b b']],
    [
      'by a format without an ending',
      [state => agentRegenerateCiteKeys(state, context({ citeKeyFormat: 'same' }), ['a', 'b']), rename(2, 'c')],
      ['c c c', 'same same same'],
    ],
  ]
  for (const [what, steps, expected] of cases) {
    const state = open(text)
    for (const step of steps) step(state)
    expect(names(state), what).toEqual(expected)
  }
})

// Each row has a field, its text and the text after a_1 has become b. Keys are compared whole, so
// a_12 stays, and the separators are kept as written. In a note only the keys of a citation
// command follow, also when written a\_1; the bare a_1 and the one in \emph remain.
test.each([
  ['xref', 'a_1', 'b'],
  ['related', 'x, A_1,a_12', 'x, b,a_12'],
  ['entryset', 'a_1,x', 'b,x'],
  ['xdata', 'a_1', 'b'],
  ['cites', 'a_1; a_12', 'b; a_12'],
  ['cited-by', 'x,a_1', 'x,b'],
  [
    'note',
    String.raw`a_1, \textcite[see][p.~1]{x,a\_1} \emph{a_1}`,
    String.raw`a_1, \textcite[see][p.~1]{x,b} \emph{a_1}`,
  ],
])('the %s %s follows the entry that it names', (field, text, expected) => {
  const state = open(`@misc{a_1} @misc{other, ${field} = {${text}}}`)
  edit(state, 0, { kind: 'setCiteKey', citeKey: 'b' })
  expect(state.library.items[1]!.stringValueOfField(field)).toBe(expected)
})

test('an entry that gets a Crossref moves before its parent; all others keep their places', () => {
  const state =
    open(`@book{p} @inbook{behind, crossref = {p}} @misc{x} @misc{c, crossref = {x}} @misc{a, crossref = {p}}
    @misc{b}`)
  const before = serializeDocument(state)
  const id = (citeKey: string) => state.library.items.find(item => item.citeKey === citeKey)!.id
  // All ids are looked up while the table is built, before any key changes. In the first row b
  // names a, whatever the case, and moves right before it. `behind` follows its parent from the
  // start and isn't moved. `none` and `new` lead nowhere, so the order holds until x is renamed to
  // new; then a moves before it and takes its child b along.
  const steps: [command: EditCommand, keys: string][] = [
    [{ kind: 'setField', itemId: id('b'), field: 'crossref', value: 'A' }, 'p behind x c b a'],
    [{ kind: 'setCiteKey', itemId: id('p'), citeKey: 'q' }, 'q behind x c b a'],
    [{ kind: 'addEntry', crossref: 'q' }, 'untitled q behind x c b a'],
    [{ kind: 'duplicateEntry', itemId: id('a') }, 'untitled a-copy q behind x c b a'],
    // Its own child comes along.
    [{ kind: 'setField', itemId: id('x'), field: 'crossref', value: 'q' }, 'untitled a-copy c x q behind b a'],
    [{ kind: 'setField', itemId: id('x'), field: 'crossref', value: 'none' }, 'untitled a-copy c x q behind b a'],
    [{ kind: 'setField', itemId: id('a'), field: 'crossref', value: 'new' }, 'untitled a-copy c x q behind b a'],
    [{ kind: 'setCiteKey', itemId: id('x'), citeKey: 'new' }, 'untitled a-copy c b a new q behind'],
  ]
  for (const [command, keys] of steps) {
    applyEdit(state, context(), command)
    expect(keysOf(state).join(' ')).toBe(keys)
  }
  while (undo(state));
  expect(serializeDocument(state)).toBe(before)

  // Each is the other's parent.
  edit(state, 0, { kind: 'setField', field: 'crossref', value: 'behind' })
  // Every entry now names b, b itself included. Finding the places has to come to an end all the
  // same, with b after its children.
  batchEdit(state, context(), idsOf(state), { kind: 'setField', field: 'crossref', value: 'b' })
  expect(keysOf(state).at(-1)).toBe('b')
})

test('notes follow the entries that they name, in whatever form they are stored', () => {
  // Keys in double brackets and in citation commands are names; the bare a_1 near the end and the
  // longer a_12 are not, and have to survive the change.
  const packed = encodeCompressed('[[ A_1 ]], \\citet[see][p. 4]{x, a_1} and \\fullcite{b}; a_1, [[a_12]]')
  const state = open(String.raw`@misc{a_1, title = {b}} @misc{b, title = {c}} @misc{open, annote = {[[a\_1]] 5\%, {A}}}
    @misc{packed, tmrl-annotation = {${packed}}} @misc{readable, annote = {\cite%7Ba_1,b%7D}}`)
  const notes = () => state.library.items.slice(2).map(readAnnotation)
  const before = notes()
  // a_1 becomes b while b becomes c, so a note that cites both must end with b,c and not with c
  // twice.
  agentRegenerateCiteKeys(state, context({ citeKeyFormat: '%f{Title}0' }), ['b', 'a_1'])
  expect(notes()).toEqual([
    '[[b]] 5\\%, {A}',
    '[[ b ]], \\citet[see][p. 4]{x, b} and \\fullcite{c}; a_1, [[a_12]]',
    '\\cite{b,c}',
  ])
  undo(state)
  expect(notes()).toEqual(before)
  // A note written after opening is followed as well: [[B]] names b without regard to case, and
  // turns into [[d]].
  edit(state, 2, { kind: 'setField', field: 'annote', value: '[[B]]' })
  edit(state, 1, { kind: 'setCiteKey', citeKey: 'd' })
  expect(notes()[0]).toBe('[[d]]')
})

test('generated keys differ from those of all entries, made before or after', () => {
  const entry = (key: string) => `@misc{${key}, author = {Alder, M.}, year = 1998}`
  const state = open(`${entry('x')} ${entry('y')} ${entry('ALDER:1998')} ${entry('Alder:1998b')}`)
  const ids = idsOf(state).slice(0, 2)
  expect(batchEdit(state, context(), ids, { kind: 'generateCiteKey' })).toEqual({ dirty: true, count: 2 })
  // Case is ignored, so ALDER:1998 takes the plain key from both. The first entry gets the ending
  // a; for the second, b is in use further down, and it goes on to c.
  expect(keysOf(state)).toEqual(['Alder:1998a', 'Alder:1998c', 'ALDER:1998', 'Alder:1998b'])
  expect(undoState(state).undoLabel).toBe('Generate Cite Key')
  state.dirty = false
  // A second run arrives at the same keys. Entries that keep theirs aren't counted, and the
  // document stays unchanged.
  expect(batchEdit(state, context(), ids, { kind: 'generateCiteKey' })).toEqual({ dirty: false, count: 0 })
})

// In the second row x has the first turn and gets the ending a, then the second entry gets b. The
// first entry keeps the plain key although its turn comes last.
test.each([
  // The keys in the file, whose entries get new ones, and the keys then.
  ['Alder:1998 alder:1998 Alder:1998', [0, 1, 2], 'Alder:1998 Alder:1998a Alder:1998b'],
  ['Alder:1998 Alder:1998 x', [2, 1, 0], 'Alder:1998 Alder:1998b Alder:1998a'],
  ['Alder:1998 Alder:1998', [0], 'Alder:1998 Alder:1998'],
  ['Alder:1998 Alder:1998', [1], 'Alder:1998 Alder:1998a'],
  ['x x', [0, 1], 'Alder:1998 Alder:1998a'],
  ['alder:1998 alder:1998', [0, 1], 'Alder:1998 Alder:1998a'],
])('of entries that share a key the first keeps it: %s, %j', (keys, chosen, expected) => {
  const entries = keys.split(' ').map(key => `@misc{${key}, author = {Alder, M.}, year = 1998}`)
  // Each row runs twice, with all chosen entries in one command and with one command for each.
  // Both ways must lead to the same keys.
  for (const steps of [[chosen], chosen.map(place => [place])]) {
    const state = open(entries.join(' '))
    const ids = idsOf(state)
    for (const places of steps) {
      const itemIds = places.map(place => ids[place]!)
      batchEdit(state, context(), itemIds, { kind: 'generateCiteKey' })
    }
    expect(keysOf(state).join(' ')).toBe(expected)
  }
})

test('the next entry keeps a shared key that the first one gives up', () => {
  const entry = (author: string) => `@misc{Alder:1998, author = {${author}}, year = 1998}`
  // The first entry turns into Birch:1998 and gives up the shared key. The second is then its only
  // holder and needs no ending.
  const state = open(entry('Birch, B.') + entry('Alder, M.'))
  agentRegenerateCiteKeys(state, context())
  expect(keysOf(state)).toEqual(['Birch:1998', 'Alder:1998'])
})

test('who types a key that another entry has gets a new one, wherever the two stand', () => {
  const state = open('@misc{x, author = {Alder, M.}, year = 1998} @misc{Alder:1998, author = {Alder, M.}, year = 1998}')
  // Here the later claim loses, not the later place: the entry that had the key first keeps it
  // although it stands second.
  edit(state, 0, { kind: 'setCiteKey', citeKey: 'Alder:1998' })
  agentRegenerateCiteKeys(state, context())
  expect(keysOf(state)).toEqual(['Alder:1998a', 'Alder:1998'])
})

test('new entries and copies get keys of their own; a copy keeps macros and attached files', () => {
  const blob = encodeTmrlFile({ relativePath: 'x.pdf' })
  const state = open(`@string{acm = "ACM"} @misc{Untitled, publisher = acm, tmrl-file-1 = {${blob}}}`)
  applyEdit(state, context(), { kind: 'addEntry' })
  applyEdit(state, context(), { kind: 'addEntry', entryType: 'book' })
  edit(state, 0, { kind: 'duplicateEntry' })
  const { affectedItemId } = edit(state, 0, { kind: 'duplicateEntry' })
  // Untitled blocks `untitled` despite its capital, so new entries begin at -1. The second copy
  // likewise finds Untitled-copy in use.
  expect(keysOf(state)).toEqual(['Untitled', 'untitled-1', 'untitled-2', 'Untitled-copy', 'Untitled-copy-1'])
  expect(state.library.items.map(item => item.type)).toEqual(['misc', 'article', 'book', 'misc', 'misc'])
  const copy = state.itemsById.get(affectedItemId!)!
  expect(itemFiles(copy, state.library, state.path).map(file => file.url)).toEqual(['/lib/x.pdf'])
  // Source and two copies make three. The name of the macro is written each time, not the ACM that
  // it stands for.
  expect(serializeDocument(state).match(/publisher = acm/g)).toHaveLength(3)
})

test('macros are listed after those they use, and reach the entries at once', () => {
  const state = open('@string{b = {y\n  y}} @string{a = b # { x}} @misc{k, note = a}')
  expect(listMacros(state).macros).toEqual([
    { name: 'b', value: 'y y' },
    { name: 'a', value: 'b # { x}' },
  ])
  // B replaces b, as macro names are compared without case. The note reaches it through a, and so
  // changes from `y y x` to `z x`.
  expect(applyEdit(state, context(), { kind: 'setMacro', name: 'B', value: 'z' })).toEqual({ dirty: true })
  expect(textsOf(state, 'note')).toEqual(['z x'])
  applyEdit(state, context(), { kind: 'removeMacro', name: 'a' })
  expect(listMacros(state).macros).toEqual([{ name: 'B', value: 'z' }])
})

// The columns are what is typed, how the macro is listed and what the entry shows. The old value
// was composed, so the new one is read as composed where possible. A lone word counts as a macro
// only if one is defined: pub is, Nature isn't. A missing # or brace leaves the input as text.
test.each([
  ['{J.  } # pub', '{J.  } # pub', 'J.  Press'],
  ['"J. "#pub # 12', '{J. } # pub # 12', 'J. Press12'],
  ['{New}', 'New', 'New'],
  ['pub', 'pub', 'Press'],
  ['Nature', 'Nature', 'Nature'],
  ['{J. } pub', '{J. } pub', '{J. } pub'],
  ['{J. # pub', '{J. # pub', '{J. # pub'],
])('a composed macro that becomes %s is %s', (value, listed, text) => {
  const state = open('@string{pub = {Press}} @string{m = {J } # pub} @misc{a, journal = m}')
  applyEdit(state, context(), { kind: 'setMacro', name: 'M', value })
  expect(listMacros(state).macros.find(({ name }) => name === 'M')!.value).toBe(listed)
  expect(state.library.items[0]!.stringValueOfField('journal')).toBe(text)
})

// `feb` is no macro of this document, yet it resolves and so is written bare. Nature resolves to
// nothing and is put in braces as text.
test.each([
  ['acm # { (Paris)}', 'acm # { (Paris)}', 'ACM (Paris)'],
  ['feb', 'feb', 'February'],
  ['Nature', '{Nature}', 'Nature'],
  ['Journal of {X}', '{Journal of {X}}', 'Journal of {X}'],
])('a field made of macros that becomes %s is written as %s', (value, written, text) => {
  const state = open('@string{acm = {ACM}} @misc{a, journal = acm # { (London)}}')
  edit(state, 0, { kind: 'setField', field: 'Journal', value })
  expect(serializeDocument(state)).toContain(`journal = ${written}`)
  expect(textsOf(state, 'journal')).toEqual([text])
})

test('what is typed for a plain macro stays text', () => {
  const state = open('@string{pub = {Press}} @string{m = {J}}')
  // The old value is plain text, so even input that could be read as composed is kept character by
  // character.
  applyEdit(state, context(), { kind: 'setMacro', name: 'm', value: '{J } # pub' })
  expect(fileTier(state).resolve('m')).toBe('{J } # pub')
})

// The number counts the entries that an operation applies to. Adding ML passes over the entry with
// ml, whose semicolon survives, while a changed list is joined with commas. Removing r&d finds
// R\&D, since keywords are compared as they are displayed.
test.each<[BatchOp, string[], number]>([
  [{ kind: 'addKeyword', keyword: 'ML' }, ['ml; vision', 'a, b, ML', 'ML', 'R\\&D, ML'], 3],
  [{ kind: 'removeKeyword', keyword: 'B' }, ['ml; vision', 'a', '', 'R\\&D'], 1],
  [{ kind: 'removeKeyword', keyword: 'r&d' }, ['ml; vision', 'a; b', '', ''], 1],
  [{ kind: 'setField', field: 'keywords', value: 'x' }, ['x', 'x', 'x', 'x'], 4],
  [{ kind: 'delete' }, [], 4],
])('%o over a selection', (op, keywords, count) => {
  const state = open(`@misc{a, keywords = {ml; vision}} @misc{b, keywords = {a; b}} @misc{c}
    @misc{d, keywords = {R\\&D}}`)
  // An id that no entry has is ignored and isn't counted.
  expect(batchEdit(state, context(), [...idsOf(state), 'gone'], op)).toEqual({ dirty: true, count })
  expect(textsOf(state, 'keywords')).toEqual(keywords)
  undo(state)
  expect(textsOf(state, 'keywords')).toEqual(['ml; vision', 'a; b', '', 'R\\&D'])
})

test('colour labels are set and cleared', () => {
  const state = open('@misc{a} @misc{b}')
  expect(setItemColor(state, [...idsOf(state), 'gone'], 3)).toEqual({ dirty: true, count: 2 })
  expect(setItemColor(state, idsOf(state).slice(1), null)).toEqual({ dirty: true, count: 1 })
  expect(textsOf(state, 'Tmrl-Color')).toEqual(['3', ''])
})

test('an author is renamed however the name is written, and nobody else', () => {
  const state = open(String.raw`@string{m = {M{\"u}ller, Jos{\'e}}}
    @misc{a, author = m # { and B. Beta and others}, editor = {José Müller}}
    @misc{b, author = {Müller, J.}, editor = {García Márquez, Gabriel}}`)
  // He is both author and editor of the first entry, which counts once. `Müller, J.` is left
  // alone, as an initial isn't taken for the same name.
  expect(renameAuthor(state, 'José Müller', ' Ann Alpha ')).toEqual({ changed: 1, dirty: true })
  expect(textsOf(state, 'author')).toEqual(['Ann Alpha and B. Beta and others', 'Müller, J.'])
  expect(renameAuthor(state, 'Gabriel García Márquez', 'Gabo')).toEqual({ changed: 1, dirty: true })
  expect(textsOf(state, 'editor')).toEqual(['Ann Alpha', 'Gabo'])
  // A blank new name changes nothing; dirty is still true from the renames before.
  expect(renameAuthor(state, 'Ann Alpha', ' ')).toEqual({ changed: 0, dirty: true })
})

test('a field is completed with what the library has in it', () => {
  // Keywords are split at either separator, and Foo and foo become one suggestion in the spelling
  // met first. A journal is no list, so its comma stays and the line break turns into a space.
  const state = open('@misc{a, keywords = {Foo; bar}, journal = {A,\n B}} @misc{b, keywords = {foo, Baz}}')
  expect(fieldSuggestions(state, 'Keywords').values).toEqual(['bar', 'Baz', 'Foo'])
  expect(fieldSuggestions(state, 'journal').values).toEqual(['A, B'])
})
