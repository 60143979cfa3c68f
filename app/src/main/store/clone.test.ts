/*
 * Clones libraries kept in the fixture's folder and checks the result, the new library and the
 * original. Each test builds its files with the fixture's helpers, opens them through the shared
 * store and calls cloneDocument. Where the written library matters, the test opens the clone as a
 * document of its own and reads its links or text. The cases cover copied and missing files, file
 * names, refused targets and encodings.
 */
import { linkSync, readFileSync, readdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { file, folder, settings, store, useFolder } from './attachedFiles.fixture.ts'

useFolder()

const linksOf = (documentId: string) =>
  store.itemsOf(documentId).map(({ id: itemId }) => store.getItemDetail({ documentId, itemId }).files.map(f => f.url))

test('a clone has unsaved changes and its own copy of each file; the original stays as it is', () => {
  const filed = file('files/Alder/Trees.pdf')
  file('My Paper.pdf')
  const path = file(
    'lib.bib',
    `@misc{a, author = {Ann Alder}, title = {Trees}}
     @misc{b, title = {B}, local-url = {file://localhost${folder}/My%20Paper.pdf}, url = {http://x/y.pdf}}
     @misc{c, title = {C}, file = {My Paper.pdf}, local-url = {gone.pdf}}`,
  )
  const { documentId } = store.openFile(path)
  // The entry must come from the open document, since addAttachments takes its internal id and not
  // the cite key.
  const [a] = store.itemsOf(documentId)
  const gone = join(folder, 'lost.pdf')
  // One file exists and the other doesn't, so the same entry yields a copy and a failure. These
  // links are only in memory, which makes the document dirty while the file on disk keeps its old
  // text.
  store.addAttachments(documentId, a!.id, [filed, gone])
  const before = [store.serializeDocument(documentId), readFileSync(path, 'utf8')]

  const target = join(folder, 'new/clone.bib')
  const result = store.cloneDocument(documentId, target, join(folder, 'files'))
  const errors = ['a: lost.pdf: file not found', 'c: gone.pdf: file not found']
  // My Paper.pdf is linked from b and c and is copied for each, which with Trees.pdf makes 3. The
  // web address in b counts neither as copied nor as a failure.
  expect(result).toEqual({ path: target, entries: 3, copied: 3, notCopied: 2, errors })
  expect([store.serializeDocument(documentId), readFileSync(path, 'utf8')]).toEqual(before)
  expect(store.isDirty(documentId)).toBe(true)
  expect(readdirSync(join(folder, 'new'))).toEqual(['clone.bib'])

  const clone = store.openFile(target).documentId
  const [ofA, ofB, ofC] = linksOf(clone)
  // Filing would name the copy Alder/Trees.pdf, but the source already has that place, so the copy
  // gets the next free name. The missing file keeps its old path.
  expect(ofA).toEqual([join(folder, 'files/Alder/Trees-1.pdf'), gone])
  expect(readFileSync(ofA![0]!, 'utf8')).toBe('files/Alder/Trees.pdf')
  expect(ofB).toEqual([expect.stringMatching(/^file:\/\/localhost\/.*\/files\/.*B\.pdf$/), 'http://x/y.pdf'])
  expect(ofC).toEqual([expect.stringMatching(/\/files\/.*C\.pdf$/), 'gone.pdf'])
  expect(store.findBrokenLinks(clone).map(link => link.displayName)).toEqual(['lost.pdf', 'gone.pdf'])
})

test('copies are named by the default format when the user has none', () => {
  settings.autoFileFormat = ''
  const { documentId } = store.openText(
    '@misc{a, author = {Ann Alder}, title = {Trees}, file = {x.pdf}}',
    file('a.bib'),
  )
  file('x.pdf')
  store.cloneDocument(documentId, join(folder, 'b.bib'), join(folder, 'files'))
  expect(readdirSync(join(folder, 'files/Alder'))).toEqual(['Trees.pdf'])
})

test('no open library is overwritten, whatever name leads to it', () => {
  const path = file('lib.bib', '@misc{a, title = {A}}')
  const other = file('other.bib', '@misc{b, title = {B}}')
  const { documentId } = store.openFile(path)
  store.openFile(other)
  // On a disk that ignores letter case, LIB.bib is the same file in the way that a hard link is.
  linkSync(path, join(folder, 'LIB.bib'))
  symlinkSync(other, join(folder, 'link.bib'))
  const clone = (name: string, filesTo = folder) => store.cloneDocument(documentId, join(folder, name), filesTo)
  for (const name of ['lib.bib', 'LIB.bib']) expect(() => clone(name)).toThrow('a different file from the original')
  // The link leads to other.bib, which is open as a second document, so the refusal comes from the
  // check over all open documents and names the link.
  expect(() => clone('link.bib')).toThrow('“link.bib” is already open; choose a different file for the clone.')
  expect(() => clone('new.bib', '')).toThrow('No folder was given')
  expect(readFileSync(path, 'utf8') + readFileSync(other, 'utf8')).toBe('@misc{a, title = {A}}@misc{b, title = {B}}')
})

test('characters that the encoding lacks are reported', () => {
  const { documentId } = store.openText('@misc{a, title = {A}, url = {Ж}}', '')
  store.setDocumentEncoding(documentId, 'latin1', true)
  const { errors } = store.cloneDocument(documentId, join(folder, 'a.bib'), folder)
  expect(errors).toEqual([
    "Some characters cannot be written in this bibliography's latin1 encoding and were replaced.",
  ])
})

test('a clone is read in the encoding of the original', () => {
  const { documentId } = store.openText('@misc{a, title = {A}, url = {Čech}}', '')
  store.setDocumentEncoding(documentId, 'latin2', true)
  store.cloneDocument(documentId, join(folder, 'a.bib'), folder)
  const clone = store.openFile(join(folder, 'a.bib'))
  // Nothing tells openFile the encoding. In latin1 the byte for Č would read as È, so the text
  // shows that latin2 was used for both writing and reading.
  expect([clone.encoding, store.itemsOf(clone.documentId)[0]!.stringValueOfField('url')]).toEqual(['latin2', 'Čech'])
})
