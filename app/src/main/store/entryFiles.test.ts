/*
 * Checks how an entry's attachments and link fields become a list of files, and how paths are
 * read, shown and stored. Entries are parsed from BibTeX text, and the document path passed along
 * decides where relative attachment paths start. No file has to exist on disk for these cases.
 */
import { expect, test } from 'vitest'
import { encodeTmrlFile } from '#core/bibtex/attachment.ts'
import { parse } from '#core/bibtex/read.ts'
import {
  displayNameForUrl,
  itemFiles,
  itemPdfPaths,
  localPath,
  nextTmrlFileIndex,
  removeAttachmentField,
  setAttachment,
  storedPath,
} from './entryFiles.ts'

const attached = (relativePath: string) => encodeTmrlFile({ relativePath })

test('lists managed attachments, then link fields, each file once', () => {
  const library = parse(`@misc{a,
    url = {http://x/a_b}, doi = {10.1/abc}, local-url = { /lib/papers/x.pdf }, file = {file:///lib/My%20Paper.PDF},
    tmrl-file-1 = {${attached('papers/x.pdf')}}, tmrl-file-2 = {not a record}}`)
  const item = library.items[0]!
  // The local-url, once trimmed, equals the resolved path of the first attachment, so it adds
  // nothing. The second attachment has no readable record and is skipped.
  expect(itemFiles(item, library, '/lib/a.bib')).toEqual([
    { kind: 'file', displayName: 'x.pdf', url: '/lib/papers/x.pdf', field: 'Tmrl-File-1' },
    { kind: 'url', displayName: 'http://x/a_b', url: 'http://x/a_b' },
    { kind: 'url', displayName: '10.1/abc', url: '10.1/abc' },
    { kind: 'file', displayName: 'My Paper.PDF', url: 'file:///lib/My%20Paper.PDF' },
  ])
  expect(itemPdfPaths(item, library, '/lib/a.bib')).toEqual(['/lib/papers/x.pdf', '/lib/My Paper.PDF'])
  // Without a document path there is no folder to resolve from, so the stored path comes back
  // unchanged.
  expect(itemFiles(item, library, '')[0]!.url).toBe('papers/x.pdf')
})

test('a crossref child does not list its parent’s links', () => {
  const library = parse('@book{p, url = {http://p}} @misc{c, crossref = {p}}')
  const [parent, child] = library.items
  // The store puts the parent within the child's reach; otherwise the empty list would prove
  // nothing.
  child!.setStore({ itemForCiteKey: () => parent })
  expect(itemFiles(child!, library, '')).toEqual([])
})

// Percent signs are decoded only after a file scheme, and a malformed escape such as "100%" leaves
// the path undecoded.
test.each([
  ['/a/b%20c', '/a/b%20c'],
  ['file:///a/b%20c', '/a/b c'],
  ['FILE://localhost/a', '/a'],
  ['file:///a/100%', '/a/100%'],
  ['file:///C:/a', 'C:/a'],
])('%s names the path %s', (url, path) => {
  expect(localPath(url)).toBe(path)
})

test('display names, stored paths and numbers', () => {
  expect(displayNameForUrl('url', 'http://x/a\\_b?x=1&y=2')).toBe('http://x/a_b?x=1&y=2')
  expect(displayNameForUrl('file', '//')).toBe('//')
  expect(storedPath('/lib/a', '/lib/b/x.pdf')).toBe('../b/x.pdf')
  expect(storedPath(undefined, '/b/x.pdf')).toBe('/b/x.pdf')

  const library = parse('@misc{a}')
  const item = library.items[0]!
  for (const number of [1, 2, 3]) setAttachment(library, item, `Tmrl-File-${number}`, { relativePath: 'x' })
  // The lower-case name must reach the field and the record set as Tmrl-File-1. Numbers 2 and 3
  // remain, so the next is 4: gaps are not refilled.
  removeAttachmentField(library, item, 'tmrl-file-1')
  expect(nextTmrlFileIndex(item)).toBe(4)
  removeAttachmentField(library, item, 'tmrl-file-3')
  expect(nextTmrlFileIndex(item)).toBe(3)
  expect(library.tmrlFiles.size).toBe(1)
})
