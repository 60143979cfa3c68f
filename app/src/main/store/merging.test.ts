/*
 * Merges entries of small libraries parsed from text and checks the files, fields, crossref and
 * note that the first one ends up with. The tests take the entry ids before merging, since merging
 * removes the other entries. Results are read from the merged entry, or from the serialized
 * document where the raw form of a value counts.
 */
import { expect, test } from 'vitest'
import { encodeTmrlFile } from '#core/bibtex/attachment.ts'
import { parse } from '#core/bibtex/read.ts'
import { itemFiles } from './entryFiles.ts'
import { doMerge } from './merging.ts'
import { encodeCompressed, readAnnotation } from './noteFields.ts'
import { serializeDocument } from './saving.ts'
import { createState } from './state.ts'

const open = (text: string) => createState(parse(text), 'doc-0', '/lib/a.bib')

test('a merged entry has the files of all, however they were linked', () => {
  const state = open(`@misc{a, file = {a.pdf}} @misc{b, file = {:b.pdf:PDF;:a.pdf:PDF}, local-url = {c.pdf}}
    @misc{c, file = {https://example.org/d.pdf}, local-url = {/lib/b.pdf}}`)
  const [a, ...others] = state.library.items.map(({ id }) => id)
  const merged = doMerge(state, a!, others)
  const files = itemFiles(merged, state.library, state.path).map(({ url }) => url)
  // The second entry's local-url comes over as a field and its b.pdf as an attachment. The third's
  // /lib/b.pdf is that same file, so it is not added again, and its web link is dropped because
  // `file` is already filled.
  expect(files).toEqual(['/lib/b.pdf', 'a.pdf', 'c.pdf'])
})

test('a merged entry keeps what it has and takes what it lacks', () => {
  const file = (path: string) => encodeTmrlFile({ relativePath: path })
  const state = open(`@inproceedings{a, keywords = {x, y}, year = 2001, tmrl-file-2 = {${file('a.pdf')}}}
    @inproceedings{b, title = {T}, booktitle = {Book}, year = 1999, keywords = {y; z; X},
      tmrl-file-1 = {${file('b.pdf')}}}
    @misc{c, title = {Other}, crossref = {b}} @misc{d}`)
  const [a, b, c] = state.library.items.map(item => item.id) as [string, string, string]
  // Unknown ids, the primary itself and repeated ids are dropped, so this merges b and then c.
  const merged = doMerge(state, a, [b, 'gone', a, c, b])
  expect(state.library.items.map(item => item.citeKey)).toEqual(['a', 'd'])
  const texts = ['title', 'booktitle', 'year', 'keywords', 'crossref'].map(name => merged.stringValueOfField(name))
  // Keywords are compared with their letter case: the second y is a duplicate, while X stays
  // beside x.
  expect(texts).toEqual(['T', 'Book', '2001', 'x, y, z, X', ''])
  expect(itemFiles(merged, state.library, state.path).map(({ url, field }) => [url, field])).toEqual([
    ['/lib/a.pdf', 'Tmrl-File-2'],
    ['/lib/b.pdf', 'Tmrl-File-3'],
  ])
  expect(() => doMerge(state, 'gone', [a])).toThrow('Unknown itemId: gone')
})

test('a Crossref comes along and keeps the title of its book, but never leads to the entry itself', () => {
  const state = open(`@string{m = {x; y}} @book{p, keywords = m} @inbook{c, crossref = {P}, pages = 1}
    @inproceedings{a} @inproceedings{b, title = {T}, crossref = {p}}`)
  const [p, c, a, b] = state.library.items.map(item => item.id) as [string, string, string, string]
  // P is p in another letter case, so this crossref would make the book its own parent.
  doMerge(state, p, [c])
  doMerge(state, a, [b])
  const text = serializeDocument(state)
  expect(text).toContain('@book{p,\n\tkeywords = m,\n\tpages = {1}}')
  expect(text).toContain('@inproceedings{a,\n\tcrossref = {p},\n\ttitle = {T}}')
})

test.each([
  ['annote = {mine}', 'mine'],
  ['year = 1', 'theirs'],
])('of two notes in different forms one stays: %s', (fields, note) => {
  const state = open(`@misc{a, ${fields}} @misc{b, tmrl-annotation = {${encodeCompressed('theirs')}}}
    @misc{c, annote = {third}}`)
  const [a, b, c] = state.library.items.map(item => item.id) as [string, string, string]
  const merged = doMerge(state, a, [b, c])
  expect(readAnnotation(merged)).toBe(note)
  // The count matters in the second case: a compressed note is read first, so an annote taken as
  // well would pass the check above.
  expect(merged.fieldNames()).toHaveLength(note === 'mine' ? 1 : 2)
})
