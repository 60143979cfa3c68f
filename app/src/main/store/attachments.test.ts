/*
 * Tries the store on real files in a temporary folder: attaching, filing, pasting, replacing,
 * finding broken links, saving elsewhere and cloning. Each test opens BibTeX text as a library, at
 * a.bib in that folder unless it gives another path, so relative links start from there. The
 * imported folder, store and settings are live bindings that are set anew before each test, so
 * they have to be read inside the tests.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { file, folder, open, pathsOf, settings, store, useFolder } from './attachedFiles.fixture.ts'

useFolder()

test('a file that the entry has already is not attached again, wherever filing put it', () => {
  const { documentId, ids } = open('@misc{a, title = {A}}')
  // The store asks for the settings through a function that returns this object, so a change to it
  // counts from the next call on. The object is a copy for each test, and the defaults stay as
  // they are.
  settings.autoFileOnAdd = true
  const paper = file('x.pdf')
  // The first call names the file twice, and the second names it again once filing has had its
  // turn. So both ways to recognize it are needed: equal paths in one call, and the place where a
  // filed file was before.
  for (const paths of [[paper, paper], [paper]]) store.addAttachments(documentId, ids[0], paths)
  expect(pathsOf(documentId, ids[0])).toHaveLength(1)
})

test('another file is attached, though one that the entry has stood at its place before', () => {
  const { documentId, ids } = open('@misc{a, title = {A}}')
  const other = open('@misc{b, title = {B}}', join(folder, 'b.bib'))
  for (const each of [{ documentId, ids }, other]) {
    store.addAttachments(each.documentId, each.ids[0], [file('x.pdf')])
    store.autoFile(each.documentId, each.ids[0])
  }
  store.saveDocument(documentId)
  // The path is the one from which this entry's first file was filed, but the content is new. The
  // earlier move must not make it pass for the same file, hence two attachments.
  store.addAttachments(other.documentId, other.ids[0], [file('x.pdf', 'another')])
  expect(pathsOf(other.documentId, other.ids[0])).toHaveLength(2)
})

test('entries that are pasted into the library of another folder open their own files', () => {
  mkdirSync(join(folder, 'sub'))
  const target = open('', join(folder, 'sub/b.bib')).documentId
  const [x, y] = [file('x.pdf'), file('y.pdf')]
  // Files of the same names lie beside the target library. A relative link that was pasted
  // unchanged would open these instead, without any error.
  for (const name of ['sub/x.pdf', 'sub/y.pdf']) file(name)
  const { documentId, ids } = open('@misc{a, file = {Text:y.pdf:PDF}}')
  store.addAttachments(documentId, ids[0], [x])
  const { addedIds } = store.importBibtexText(target, store.exportText(documentId, 'bibtex', ids))
  expect(store.itemPdfPaths(target, addedIds[0]!)).toEqual([x, y])
  // Attachments are found in their new place when the folder is moved.
  const records = [...store.requireDoc(target).library.tmrlFiles.values()]
  // Seen from sub/, x.pdf lies one folder up. The link to y.pdf came in the File field, so it has
  // no record here.
  expect(records).toEqual([{ relativePath: '../x.pdf' }])
})

test('a replacement in all fields breaks no link to a file; one in the field itself does what it says', () => {
  const paper = file('Mueller.pdf')
  const { documentId, ids } = open(
    '@misc{a, author = {Mueller}, file = {:Mueller.pdf:PDF}, local-url = {Mueller/gone.pdf}}',
  )
  const request = { documentId, find: 'Mueller', replace: 'Müller', regex: false, caseSensitive: false }
  // Three fields contain “Mueller”. File leads to a file that exists and is left out; Author and
  // Local-Url, whose path leads nowhere, make the 2.
  expect(store.findReplace({ ...request, apply: false }).total).toBe(2)
  expect(store.findReplace({ ...request, apply: true }).matches.map(({ field }) => field)).toEqual([
    'Author',
    'Local-Url',
  ])
  expect(store.itemPdfPaths(documentId, ids[0])[0]).toBe(paper)
  // With the field named, the link is rewritten as well, although the file on disk keeps its name.
  expect(store.findReplace({ ...request, field: 'File', apply: true }).total).toBe(1)
})

test('a folder is no file: it is neither attached nor imported nor filed', () => {
  const { documentId, ids } = open('@misc{a, title = {A}}')
  const papers = join(folder, 'Papers.pdf')
  // Nothing exists at this path yet, so attaching accepts it. Only then does a folder take its
  // place, which is how filing comes to meet a folder behind an attachment.
  store.addAttachments(documentId, ids[0], [papers])
  mkdirSync(papers)
  const problem = 'Papers.pdf: this is a folder, and only files can be attached'
  expect(store.autoFile(documentId, ids[0])).toMatchObject({ moved: 0, errors: [problem] })
  expect(store.importFiles(documentId, [papers])).toMatchObject({ addedIds: [], warnings: [problem] })
  expect(() => store.addAttachments(documentId, ids[0], [papers])).toThrow('“Papers.pdf” is a folder')
  expect(existsSync(settings.rezazuFolder)).toBe(false)
})

test('links are found in whatever form they are written; only those of the entry may be read', () => {
  const spaced = file('My 50% Paper.pdf')
  // Three links to one file: a URL with escapes, an absolute path and a relative one. In the last
  // two the percent sign is part of the name and must stay as it is.
  const urls = [`file://${folder}/My%2050%25%20Paper.pdf`, spaced, 'My 50% Paper.pdf']
  const other = file('other.pdf')
  const text = urls.map((url, i) => `@misc{k${i}, local-url = {${url}}}`).join('\n')
  const { documentId, ids } = open(`${text} @misc{k3, file = {file:///gone/a%20b.pdf}}`)

  expect(ids.slice(0, 3).map((id, i) => store.attachmentPath(documentId, id, urls[i]!))).toEqual([
    spaced,
    spaced,
    spaced,
  ])
  expect(store.attachmentPath(documentId, ids[0], other)).toBeUndefined()
  // The entry does link this file, but as a URL. What counts is the text of the link, not the path
  // that it leads to.
  expect(store.attachmentPath(documentId, ids[0], spaced)).toBeUndefined()
  expect(store.filesOf(documentId, ids[0]).map(({ displayName }) => displayName)).toEqual(['My 50% Paper.pdf'])
  expect(store.findBrokenLinks(documentId)).toEqual([
    { itemId: ids[3], citeKey: 'k3', displayName: 'a b.pdf', path: '/gone/a b.pdf' },
  ])
})

test('files that other programs linked are found, and saving and cloning keep the form of the links', () => {
  const paper = file('x;1.pdf')
  // The escaped semicolon belongs to the name x;1.pdf, while the bare one separates two files,
  // each written as description, path and type.
  const value = String.raw`Full Text:x\;1.pdf:application/pdf;Snapshot:gone.html:text/html`
  const { documentId, ids } = open(`@misc{a, title = {A}, file = {${value}}}`)
  const [id] = ids
  const textOf = (of = documentId) => store.itemsOf(of)[0]!.stringValueOfField('File')

  expect(pathsOf(documentId, id)).toEqual(['x;1.pdf', 'gone.html'])
  expect(store.attachmentPath(documentId, id, 'x;1.pdf')).toBe(paper)
  expect(store.findBrokenLinks(documentId).map(({ path }) => path)).toEqual(['gone.html'])

  store.applyEdit({ documentId, command: { kind: 'setField', itemId: id, field: 'Title', value: 'B' } })
  // x;1.pdf is a file, so nothing can be saved below it. The links are fitted to the new folder
  // when saving, and a failed save must leave them as they were.
  expect(() => store.saveDocument(documentId, join(paper, 'b.bib'))).toThrow('could not be saved')
  expect(textOf()).toBe(value)
  mkdirSync(join(folder, 'sub'))
  store.saveDocument(documentId, join(folder, 'sub/b.bib'))
  // From sub/ the existing file is one folder up. The link to gone.html, which exists nowhere,
  // keeps its text.
  const moved = value.replace(':x', ':../x')
  expect(readFileSync(join(folder, 'sub/b.bib'), 'utf8')).toContain(`{${moved}}`)
  // Undo goes back to before the save, yet the links must still fit the folder where the library
  // lies now.
  store.undo(documentId)
  expect(textOf()).toBe(moved)

  store.cloneDocument(documentId, join(folder, 'c.bib'), join(folder, 'files'))
  const clone = store.openFile(join(folder, 'c.bib')).documentId
  expect(textOf(clone)).toMatch(/^Full Text:\/.*\/files\/.*A\.pdf:application\/pdf;Snapshot:gone.html:text\/html$/)
})

test.each([
  ['several paths', '{a.pdf};{b.pdf}', ['a.pdf', 'b.pdf']],
  ['a path without its first slash', ':{-a.pdf}:pdf', ['a.pdf']],
  ['TeX in a path', String.raw`{my{\_}paper.pdf}`, ['my_paper.pdf']],
  ['TeX in a list', String.raw`Full text:Schr{\"{o}}dinger.pdf:PDF`, ['Schrödinger.pdf']],
  ['TeX in a path without its first slash', String.raw`:{-a\_b.pdf}:`, ['a_b.pdf']],
  ['a drive', String.raw`:C$\backslash$:/Users/a.pdf:pdf`, ['C:/Users/a.pdf']],
])('files that other managers linked are found, indexed and cloned: %s', (_, written, names) => {
  // The files get their plain names, so a link finds its file only if the TeX in it is read:
  // `Schr{\"{o}}dinger.pdf` has to lead to Schrödinger.pdf.
  const paths = names.map(name => file(name))
  // `{name}` stands for an absolute path, `{-name}` for one without its first slash.
  const value = written.replace(/\{(-?)((?:[^{}]|\{.*?\})*\.pdf)\}/g, (_all, slashless: string, name: string) =>
    join(folder, name).slice(slashless ? 1 : 0),
  )
  const { documentId, ids } = open(`@misc{a, title = {A}, file = {${value}}}`)
  const [id] = ids
  expect(store.findBrokenLinks(documentId)).toEqual([])
  expect(pathsOf(documentId, id).map(url => store.attachmentPath(documentId, id, url))).toEqual(paths)
  expect(store.itemPdfPaths(documentId, id)).toEqual(paths)
  expect(store.filesOf(documentId, id).map(({ displayName }) => displayName)).toEqual(names.map(name => basename(name)))

  mkdirSync(join(folder, 'sub'))
  store.saveDocument(documentId, join(folder, 'sub/a.bib'))
  expect(store.itemPdfPaths(documentId, id)).toEqual(paths)
  // The folder without its first slash occurs in both absolute forms. Those links must survive the
  // save into sub/ unchanged, and only relative ones are rewritten.
  const isRelative = !value.includes(folder.slice(1))
  expect(store.itemById(documentId, id)!.stringValueOfField('File') !== value).toBe(isRelative)
  const clone = store.cloneDocument(documentId, join(folder, 'c.bib'), join(folder, 'files'))
  expect(clone).toMatchObject({ copied: paths.length, errors: [] })
  const cloned = store.openFile(clone.path).documentId
  const copies = store.itemPdfPaths(cloned, store.itemsOf(cloned)[0]!.id)
  // Each file contains its own name, so the contents show which original a copy comes from, and
  // that the order is kept.
  expect(copies.map(path => readFileSync(path, 'utf8'))).toEqual(names)
})

test('a file whose name a Mac has spelled with accents of their own is found', () => {
  // On disk the accented letter is an e followed by a combining accent, while the link writes it
  // in TeX. Both spellings have to count as one name.
  const path = file('Cafe\u0301.pdf')
  const { documentId, ids } = open(String.raw`@misc{a, file = {Caf{\'{e}}.pdf}}`)
  expect(store.itemPdfPaths(documentId, ids[0])).toEqual([path])
})

test('a broken attachment is found, pointed to another file or removed; the others keep their numbers', () => {
  const { documentId, ids } = open('@misc{a, title = {A}}')
  const [id] = ids
  const paths = ['x.pdf', 'gone.pdf', 'z.pdf'].map(name => join(folder, name))
  file('x.pdf')
  file('z.pdf')
  // A path without a file may be attached, so gone.pdf becomes the second of three and is broken
  // from the start.
  store.addAttachments(documentId, id, paths)
  const [broken, ...more] = store.findBrokenLinks(documentId)
  expect([broken, more]).toMatchObject([{ path: paths[1], field: 'Tmrl-File-2' }, []])

  expect(() => store.relocateAttachment(documentId, id, 'Title', paths[0]!)).toThrow('Not a managed attachment: Title')
  const found = file('sub/found.pdf')
  store.relocateAttachment(documentId, id, broken!.field!, found)
  expect(pathsOf(documentId, id)).toEqual([paths[0], found, paths[2]])
  // The field is found in lower case too. Its number stays vacant afterwards: 2 and 3 don't move
  // up.
  const { detail } = store.removeAttachment(documentId, id, 'tmrl-file-1')
  expect(detail!.files.map(({ field }) => field)).toEqual(['Tmrl-File-2', 'Tmrl-File-3'])
  expect(existsSync(paths[0]!)).toBe(true)
  store.undo(documentId)
  expect(pathsOf(documentId, id)).toEqual([paths[0], found, paths[2]])
})
