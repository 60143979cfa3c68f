/*
 * Runs a real DocumentStore against a temporary folder and checks what imports leave in a library:
 * the order and keys of its entries, their fields, attached files, warnings and undo steps. Most
 * tests open a library from text, import something into it and read the result back through the
 * small helpers below. Pasted BibTeX comes first, as it has to fit in with keys, crossrefs and
 * macros that are already there. After it come records, files, staged drafts and the keys cited in
 * an .aux file.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { encodeTmrlFile } from '#core/bibtex/attachment.ts'
import { DocumentStore } from './documentStore.ts'
import { parseAuxCiteKeys } from './imports.ts'

let folder: string
let store: DocumentStore
// A new store and folder for every test keep keys, undo steps and files of one test out of the
// next.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'imports-'))
  store = new DocumentStore()
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * The path needn't exist, as the text is handed over directly, but its folder is what relative
 * attachments are resolved against. An empty path stands for a library that was never saved.
 */
const open = (text = '', path = join(folder, 'lib.bib')) => store.openText(text, path).documentId
const keysOf = (documentId: string) => store.itemsOf(documentId).map(item => item.citeKey)
const textsOf = (documentId: string, field: string) =>
  store.itemsOf(documentId).map(item => item.stringValueOfField(field))

/**
 * Makes the folders in between too, so a name such as other/b.BIB works, and returns the full
 * path.
 */
function file(name: string, content: string): string {
  const path = join(folder, name)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, content)
  return path
}

test('pasted entries get cite keys that nobody has', () => {
  const id = open('@misc{Alpha, title = {A}}')
  const { addedIds, warnings } = store.importBibtexText(
    id,
    '@misc{alpha,} @misc{beta, title = {B}} @misc{ALPHA,} @misc{, author = {Ann Alder}, year = 1999}',
  )
  // Keys are compared without regard to case but keep their own spelling: alpha meets Alpha and
  // becomes alpha-1, ALPHA then becomes ALPHA-2. The entry without a key gets one made from author
  // and year.
  expect(keysOf(id)).toEqual(['Alpha', 'alpha-1', 'beta', 'ALPHA-2', 'Alder:1999'])
  expect([addedIds, warnings]).toEqual([
    store
      .itemsOf(id)
      .slice(1)
      .map(item => item.id),
    [],
  ])
  // One undo takes back the whole paste, not just its last entry.
  store.undo(id)
  expect(keysOf(id)).toEqual(['Alpha'])
})

test('what pasted entries name is what came with them, else what is there', () => {
  const id = open('@misc{first} @book{Book, title = {Mine}} @book{other}')
  store.importBibtexText(
    id,
    `@inbook{chapter, crossref = {BOOK}, annote = {See [[book]] and [[other]].}} @inbook{late, crossref = {other}}
    @book{book, title = {Theirs}} @inbook{behind, crossref = {book}}`,
  )
  // The pasted book is renamed to book-1, and the crossrefs to it follow, even the one spelled
  // BOOK. The entry late goes right before other, which was already there, because BibTeX wants a
  // crossref's target behind the entries that name it.
  expect(keysOf(id)).toEqual(['first', 'Book', 'late', 'other', 'chapter', 'behind', 'book-1'])
  const [chapter] = store.itemsOf(id).slice(4)
  // The chapter has no title of its own, so this one is inherited and shows which of the two books
  // it points to.
  expect(chapter!.stringValueOfField('Title', true)).toBe('Theirs')
  expect(chapter!.stringValueOfField('Annote')).toBe('See [[book-1]] and [[other]].')
  store.undo(id)
  expect(keysOf(id)).toEqual(['first', 'Book', 'other'])
})

test('an entry with more fields than BibTeX reads is left out', () => {
  const id = open()
  const fields = Array.from({ length: 98 }, (_, i) => `f${i} = 1`)
  const { addedIds, warnings } = store.importBibtexText(id, `@misc{big, ${fields.join()}} @misc{small}`)
  // The entry that is too large is named in a warning, while its neighbour is still added.
  expect([keysOf(id), addedIds.length, warnings]).toEqual([['small'], 1, [expect.stringContaining('"big"')]])
})

test('pasted text keeps its meaning without its macros', () => {
  const id = open('@string{ieee = "IEEE"} @string{acm = "A Company"}')
  // Both sides define acm, with different texts, while ieee means the same in both. So acm has to
  // be written out as {ACM}, or the entry would read "A Company" here, and ieee can stay a macro.
  const pasted = `@string{acm = "ACM"} @string{ieee = "IEEE"}
    @misc{a, journal = acm, publisher = ieee # { } # acm, month = jan, note = unknown}`
  store.importBibtexText(id, pasted)
  const texts = () => ['Journal', 'Publisher', 'Month', 'Note'].flatMap(field => textsOf(id, field))
  expect(texts()).toEqual(['ACM', 'IEEE ACM', 'January', 'unknown'])
  expect(store.serializeDocument(id)).toMatch(/journal = \{ACM\},\s+month = jan,[^]*publisher = ieee # /)
  store.undo(id)
  store.redo(id)
  expect(texts()).toEqual(['ACM', 'IEEE ACM', 'January', 'unknown'])

  // Macros that define each other have no text, so the paste is given up as a whole: even b, which
  // uses neither, isn't added.
  const cycle = store.importBibtexText(id, '@string{x = y} @string{y = x} @misc{b, title = {B}}')
  expect(cycle).toEqual({ dirty: true, addedIds: [], warnings: [expect.stringContaining('cycle')] })
})

test('the macros that pasted text uses without defining them are those of the library', () => {
  const id = open('@string{jgr = "J. Geophys."} @string{mine = "Mine"}')
  store.importBibtexText(
    id,
    '@string{letters = jgr # " Lett."} @misc{a, journal = jgr, series = letters, note = mine # 1}',
  )
  // The library lacks letters, so that value is written out, with the library's jgr resolved
  // inside it. Values built from the library's own macros stay as they were pasted.
  expect(store.serializeDocument(id)).toContain('journal = jgr,\n\tnote = mine # 1,\n\tseries = {J. Geophys. Lett.}}')
})

const attached = (relativePath: string) => `tmrl-file-1 = {${encodeTmrlFile({ relativePath })}}`
// The last column lists the keys after the second paste. A pasted book is taken for the one
// already there only if a pasted entry refers to it and it says nothing new: fewer fields, another
// case of the key or extra braces don't matter.
test.each([
  ['comes once with its chapters', '@inbook{c2, crossref = {B}} @book{B, title = {{T}}}', 'c1 c2 b'],
  ['is added when it is pasted by itself', '@book{b, title = {T}}', 'c1 b b-1'],
  ['is added when it is another', '@inbook{c2, crossref = {b}} @book{b, title = {U}}', 'c1 b c2 b-1'],
  ['is added when it says more', '@inbook{c2, crossref = {b}} @book{b, title = {T}, note = {N}}', 'c1 b c2 b-1'],
  ['comes once with its notes', '@inbook{c2, crossref = {b}} @book{b, title = {T}, annote = {N}}', 'c1 c2 b'],
  ['is added with other notes', '@inbook{c2, crossref = {b}} @book{b, title = {T}, annote = {M}}', 'c1 b c2 b-1'],
  [
    'is added with an attachment that is none',
    '@inbook{c2, crossref = {b}} @book{b, title = {T}, tmrl-file-2 = {N}}',
    'c1 b c2 b-1',
  ],
  ['comes once with its file', `@inbook{c2, crossref = {b}} @book{b, title = {T}, ${attached('x')}}`, 'c1 c2 b'],
  ['is added with another file', `@inbook{c2, crossref = {b}} @book{b, title = {T}, ${attached('y')}}`, 'c1 b c2 b-1'],
])('a book %s', (_, pasted, keys) => {
  const id = open()
  // The first paste sets up what the rows are compared with: a chapter c1 and a book b that has a
  // title, a note and the file x.
  store.importBibtexText(id, `@inbook{c1, crossref = {b}} @book{b, title = {T}, annote = {N}, ${attached('x')}}`)
  const { addedIds } = store.importBibtexText(id, pasted)
  expect(keysOf(id).join(' ')).toBe(keys)
  // The first paste left two entries, so whatever goes beyond them must have been reported as
  // added.
  expect(addedIds).toHaveLength(keysOf(id).length - 2)
  const parents = store.itemsOf(id).flatMap(item => item.crossrefParent()?.citeKey ?? [])
  // c1 must stay with b throughout, while c2 follows the book it came with: b-1 if that was added,
  // else b.
  expect(parents).toEqual(keys.includes('c2') ? ['b', keys.includes('b-1') ? 'b-1' : 'b'] : ['b'])
})

test('a book that is pasted beside itself stays one, though its file has a whole path then', () => {
  file('x.pdf', '')
  const id = open('@inbook{c, crossref = {b}} @book{b, title = {T}, file = {x.pdf}}')
  const [chapter] = store.itemsOf(id)
  store.importBibtexText(id, store.exportText(id, 'bibtex', [chapter!.id]))
  // Only the chapter is doubled. It stands before b, which now serves both, and there is no b-1.
  expect(keysOf(id)).toEqual(['c', 'c-1', 'b'])
})

test('records become entries with those fields that have a text', () => {
  const id = open('@misc{Alder:1999, title = {A}, date-added = {2001-01-01}}')
  const fields = {
    Author: 'Alder, Ann',
    Year: '1999',
    Title: '',
    'Tmrl-File-1': encodeTmrlFile({ relativePath: 'x.pdf' }),
  }
  const { affectedItemId, detail } = store.importEntry(id, '', fields)
  // An empty type becomes misc. The made key is taken, so it gets a letter, Alder:1999a, not the
  // number that a pasted key would get.
  expect(detail).toMatchObject({ id: affectedItemId, type: 'misc', citeKey: 'Alder:1999a' })
  expect(detail!.fields.map(({ name }) => name)).toEqual(['Author', 'Year'])
  // The attachment is listed among the files instead of the fields, with its path resolved against
  // the library's folder.
  expect(detail!.files).toMatchObject([{ url: join(folder, 'x.pdf'), field: 'Tmrl-File-1' }])

  const ris = 'TY  - JOUR\nAU  - Alder, Ann\nPY  - 1999\nER  -\nTY  - BOOK\nAU  - Alder, Ann\nPY  - 1999\nER  -\n'
  expect(store.importRisText(id, ris).addedIds).toHaveLength(2)
  store.importEndnoteText(id, '%0 Book\n%A Birch, Bo\n%D 2001\n')
  expect(keysOf(id).slice(2)).toEqual(['Alder:1999b', 'Alder:1999c', 'Birch:2001'])
  // Only the entry that the library was opened with has this date; the imported ones are given
  // none.
  expect(textsOf(id, 'Date-Added').slice(1).join('')).toBe('')
})

test('what a file cannot hold, or holds nothing, changes nothing', () => {
  const id = open()
  expect(() => store.importEntry(id, 'misc', { '100%': 'x' })).toThrow("“100%” can't be the name of a field.")
  expect(() => store.importEntry(id, 'string', { Title: 'x' })).toThrow("“string” can't be the type of an entry.")
  const results = [store.importBibtexText(id, 'x'), store.importRisText(id, 'x'), store.importEndnoteText(id, 'x')]
  // Text without records is no error: it gives a warning and leaves the library unchanged, whereas
  // the names above are refused by throwing.
  expect(results.map(({ dirty, warnings }) => [dirty, ...warnings])).toEqual([
    [false, 'No BibTeX entries found in the pasted text.'],
    [false, 'No RIS records found in the text.'],
    [false, 'No EndNote records found in the text.'],
  ])
  expect(keysOf(id)).toEqual([])
})

test('imported libraries keep their attached files, also from another folder', () => {
  const record = encodeTmrlFile({ relativePath: 'papers/x.pdf', bookmark: Buffer.from('B') })
  const text = `@misc{a, title = {A}, tmrl-file-1 = {${record}}}`
  const id = open()
  store.importFiles(id, [file('other/b.BIB', text)])
  store.importBibtexText(id, text)
  const unsaved = open('', '')
  store.importFiles(unsaved, [join(folder, 'other/b.BIB')])

  const pathsOf = (documentId: string) =>
    store.itemsOf(documentId).flatMap(item => {
      return store.getItemDetail({ documentId, itemId: item.id }).files.map(({ url }) => url)
    })
  // The same relative path leads to two places: from an imported file it counts from that file's
  // folder, in pasted text from the library's.
  const [there, here] = ['other/papers/x.pdf', 'papers/x.pdf'].map(path => join(folder, path))
  expect([pathsOf(id), pathsOf(unsaved)]).toEqual([[there, here], [there]])
  store.saveDocument(id)
  expect(pathsOf(store.openFile(join(folder, 'lib.bib')).documentId)).toEqual([there, here])
})

test('each of several files is read by its ending or attached; one that fails does not stop the others', () => {
  const id = open('@misc{a, title = {A}}')
  const result = store.importFiles(id, [
    file('b.bib', '@misc{b, title = {B}}'),
    join(folder, 'gone.ris'),
    file('broken.xml', '<?xml version="1.0"?><xml><records>'),
    file('empty.ris', ''),
    file('report.final.txt', ''),
    file('.hidden', ''),
  ])
  expect(result.addedIds).toHaveLength(3)
  expect(result.warnings).toEqual([
    expect.stringMatching(/^gone\.ris: ENOENT/),
    expect.stringMatching(/^broken\.xml: ./),
    'empty.ris: No RIS records found in the text.',
  ])
  // A file of another kind gets an entry titled with its name up to the last dot, so
  // report.final.txt gives "report.final" and .hidden gives an empty title.
  expect(textsOf(id, 'Title')).toEqual(['A', 'B', 'report.final', ''])
  const attached = store.itemsOf(id).slice(2)
  const names = attached.flatMap(item => store.filesOf(id, item.id).map(({ displayName }) => displayName))
  expect(names).toEqual(['report.final.txt', '.hidden'])

  // The attaching of a file is a step of its own, and so is each file that was read.
  const counts: number[] = []
  // Counted after each undo: the first leaves all four entries, and the next three take away one
  // each, down to the entry that the library was opened with.
  while (store.undo(id)) counts.push(store.itemsOf(id).length)
  expect(counts).toEqual([4, 3, 2, 1])
})

// A draft keeps its key, numbered if Taken already has it in another case. Imported-3 is replaced
// by a key made from author and year.
test.each([
  ['alpha2020', 'alpha2020'],
  ['taken', 'taken-1'],
  ['Alder:1999', 'Alder:1999'],
  ['ALDER:1999', 'ALDER:1999'],
  ['Imported-3', 'Alder:1999'],
])('a draft with the key %s becomes %s', (draftKey, citeKey) => {
  const staging = open(`@book{${draftKey}, author = {Ann Alder}, year = 1999}`, '')
  const [draft] = store.itemsOf(staging)
  const id = open('@misc{Taken, title = {T}}')
  const pdf = file('x.pdf', '')
  // The cast is needed because the result may be an error instead, as the unknown id below shows.
  const committed = store.commitStagedEntry(staging, draft!.id, id, pdf) as { itemId: string }
  const detail = store.getItemDetail({ documentId: id, itemId: committed.itemId })
  expect(detail).toMatchObject({ type: 'book', citeKey, files: [{ url: pdf }] })
  expect(store.commitStagedEntry(staging, 'unknown', id, pdf)).toEqual({ error: 'Staged entry not found.' })
})

test('an .aux file selects what it cites', () => {
  const id = open('@misc{a, title = {A}} @misc{B, title = {B}} @misc{c, title = {C}}')
  const aux = '\\citation{b, a}\\citation{*}\\bibcite{c}{1}\\abx@aux@cite{0}{d}'
  const [a, , c] = store.itemsOf(id)
  // Cited keys must match in case, so b doesn't find B and is missing. The * counts neither as
  // found nor as missing.
  expect(store.selectFromAux(id, aux)).toEqual({
    matchedIds: [a!.id, c!.id],
    matchedKeys: ['a', 'c'],
    missingKeys: ['b', 'd'],
  })
  const keys = parseAuxCiteKeys(
    '\\abx@aux@cite{x}\n\\abx@aux@cite{1} {y}\\bibcite{z}{{1}{2}}\\citation {w,,y}\\relax{v}',
  )
  // The order goes by command, first \citation, then \bibcite, then \abx@aux@cite, not by place in
  // the text. The second y and the empty name between the commas drop out, and a number in front,
  // as in {1} {y}, isn't taken for a key.
  expect(keys).toEqual(['w', 'y', 'z', 'x'])
})
