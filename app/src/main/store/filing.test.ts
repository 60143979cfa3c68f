/*
 * Drives filing through the store and checks both sides of each move: the paths that the entries
 * record and the bytes that stand on disk. A file written by `file` holds its own name unless told
 * otherwise, so its contents still tell which file it is after it got another name. Most cases
 * open a library, attach files, set the folder or the name format in the shared `settings`, and
 * then file, save, undo or close. Because a move is only settled by a later save or close, the
 * order of these calls is what many cases vary.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { initBookmarks } from '../disk/bookmarks.ts'
import { file, folder, open, pathsOf, restart, settings, store, useFolder } from './attachedFiles.fixture.ts'
import { isFiledAt } from './filing.ts'

useFolder()

test('a file that two entries share is moved once, and both follow it', () => {
  const { documentId, ids } = open('@misc{a, author = {Ann Alder}, title = {Trees}}')
  store.addAttachments(documentId, ids[0], [file('x.pdf')])
  const copy = store.applyEdit({ documentId, command: { kind: 'duplicateEntry', itemId: ids[0] } }).affectedItemId!
  // With this title the copy's own place would be filed/Alder/Roots.pdf. Filing the copy later
  // still moves nothing, because a shared file stays where it is filed for one of its entries.
  store.applyEdit({ documentId, command: { kind: 'setField', itemId: copy, field: 'Title', value: 'Roots' } })

  const filed = join(folder, 'filed/Alder/Trees.pdf')
  expect(store.autoFile(documentId, ids[0])).toMatchObject({ moved: 1, errors: [], dirty: true })
  expect([pathsOf(documentId, ids[0]), pathsOf(documentId, copy)]).toEqual([[filed], [filed]])
  expect(store.autoFile(documentId, copy)).toMatchObject({ moved: 0, errors: [] })

  // Reading the saved library again shows that the links were written for both entries, and not
  // just changed in memory.
  store.saveDocument(documentId)
  const reopened = store.openFile(join(folder, 'a.bib')).documentId
  expect(store.itemsOf(reopened).map(item => pathsOf(reopened, item.id))).toEqual([[filed], [filed]])
  expect(readFileSync(filed, 'utf8')).toBe('x.pdf')
})

test('filing a library leaves what is missing or filed already, and never replaces a file', () => {
  const { documentId, ids } = open('@misc{a, author = {Ann Alder}, title = {Trees}} @misc{b, title = {None}}')
  // Takes the plain name beforehand. So x.pdf becomes Trees-1.pdf and z.pdf, which starts from the
  // number last given, Trees-2.pdf. The place of y.PDF is Trees.PDF, another name with a count of
  // its own, so it needs no number.
  const taken = file('filed/Alder/Trees.pdf')
  store.addAttachments(documentId, ids[0], [file('x.pdf'), join(folder, 'gone.pdf'), file('y.PDF'), file('z.pdf')])

  const errors = ['a: gone.pdf: file not found']
  const result = store.consolidateLinkedFiles(documentId)
  // Entry b has no files but counts as scanned. Only entries with a moved or refreshed file count
  // as affected, and a `refreshed` of zero is left out of the result.
  expect(result).toEqual({ scanned: 2, itemsAffected: 1, moved: 3, dirty: true, errors })
  expect(readdirSync(join(folder, 'filed/Alder')).sort()).toEqual([
    'Trees-1.pdf',
    'Trees-2.pdf',
    'Trees.PDF',
    'Trees.pdf',
  ])
  expect(readFileSync(taken, 'utf8')).toBe('filed/Alder/Trees.pdf')
  const paths = pathsOf(documentId, ids[0])
  // The `false` in second place shows that the link to the missing file is kept, in its old
  // position.
  expect(paths.map(path => existsSync(path) && readFileSync(path, 'utf8'))).toEqual(['x.pdf', false, 'y.PDF', 'z.pdf'])

  // An unknown id is dropped before counting. Nothing moves, since Trees-1.pdf and Trees-2.pdf
  // count as filed under their numbers; otherwise each run would number them anew.
  expect(store.consolidateLinkedFiles(documentId, [ids[0], 'unknown'])).toMatchObject({ scanned: 1, moved: 0, errors })
  // The same folder, reached by a link.
  symlinkSync(folder, join(folder, 'link'))
  settings.rezazuFolder = join(folder, 'link/filed')
  expect(store.autoFile(documentId, ids[0]).moved).toBe(0)
  expect(pathsOf(documentId, ids[0])).toEqual(paths)
})

// The left column lists what follows the first filing, the right one the PDF files that remain:
// `old` in the library's folder, `new` in the folder for filing. After a move both places may hold
// the file until a save or close settles which one is given up. The old place stays if something
// still looks for it or if other contents were written there.
test.each([
  ['close', 'old'],
  ['read again', 'old'],
  ['save', 'new'],
  ['save as', 'old new'],
  ['undo, save', 'old'],
  ['save, undo', 'old new'],
  ['save, undo, close', 'new'],
  ['link old, save', 'old new'],
  ['write to old, save', 'old new'],
  ['crash, file, save', 'new'],
])('a filed file stands where a library looks for it: %s', (steps, places) => {
  // Not constant, because the crash step opens the library again and the later steps must use the
  // new id.
  let { documentId, ids } = open('@misc{a, author = {Ann Alder}, title = {Trees}}')
  const old = file('old.pdf')
  store.addAttachments(documentId, ids[0], [old])
  // The library on disk now names old.pdf, so closing without another save has to leave the file
  // there.
  store.saveDocument(documentId)
  const acts: Record<string, () => unknown> = {
    file: () => store.consolidateLinkedFiles(documentId),
    save: () => store.saveDocument(documentId),
    'save as': () => store.saveDocument(documentId, join(folder, 'b.bib')),
    undo: () => store.undo(documentId),
    close: () => store.closeDocument({ documentId }),
    'read again': () => store.setDocumentEncoding(documentId, 'latin1'),
    'link old': () => store.importBibtexText(documentId, '@misc{b, file = {old.pdf}}'),
    // As PDF programs do.
    'write to old': () => {
      // Removing it first makes a new file under the old name. Writing in place could change the
      // filed file too, if both names are links to one file.
      rmSync(old)
      file('old.pdf', 'with notes')
    },
    // Filing again after this must end with new.pdf and not new-1.pdf: a taken place is accepted
    // when it is a link to the very file being moved.
    crash: () => {
      restart()
      documentId = store.openFile(join(folder, 'a.bib')).documentId
    },
  }
  settings.autoFileFormat = 'new'
  for (const step of ['file', ...steps.split(', ')]) acts[step]!()
  // The library's folder is read first, so `old` comes before `new` in the expected text.
  const files = [...readdirSync(folder), ...readdirSync(join(folder, 'filed'))].filter(name => name.endsWith('.pdf'))
  expect(files.join(' ')).toBe(places.replace(/\w+/g, '$&.pdf'))
})

const papersOf = (documentId: string, itemId: string) =>
  pathsOf(documentId, itemId).map(url => readFileSync(store.attachmentPath(documentId, itemId, url)!, 'utf8'))

// The second column is what appears at the old place after the save, the third where the entry's
// own file is expected after undoing. If another file took the name, the own file stays at
// filed/new.pdf. The last name is spelled with a combining accent, so it differs from é.pdf and
// does not block the way back.
test.each([
  ['nothing', undefined, 'é.pdf'],
  ['another file', 'é.pdf', 'filed/new.pdf'],
  ['a file whose name looks the same', 'e\u0301.pdf', 'é.pdf'],
])('undo finds an entry’s own file when %s stands where it was', (_, download, place) => {
  const { documentId, ids } = open('@misc{a, title = {A}} @misc{b, file = {é.pdf}}')
  const [a, b] = ids as [string, string]
  settings.autoFileFormat = 'new'
  store.addAttachments(documentId, a, [file('é.pdf', 'own')])
  const relink = (value: string) =>
    store.applyEdit({ documentId, command: { kind: 'setField', itemId: b, field: 'File', value } })
  store.autoFile(documentId, a)
  // Filing changes only the managed attachment fields, so the plain File field of b is pointed to
  // the new place by hand. After that neither entry names the old place when the library is saved.
  relink('filed/new.pdf')
  store.saveDocument(documentId)
  if (download) store.addAttachments(documentId, b, [file(download, 'downloaded')])
  expect(papersOf(documentId, b)).toEqual(download ? ['downloaded', 'own'] : ['own'])

  // Filing and relinking are one step each, and adding the download is a third. Saving is none.
  for (let steps = download ? 3 : 2; steps; steps--) store.undo(documentId)
  expect([papersOf(documentId, a), papersOf(documentId, b)]).toEqual([['own'], ['own']])
  // The paths of a are absolute, while b shows its field as written. With a download in the way, b
  // has to name filed/new.pdf, although the text before the relinking was é.pdf: the restored link
  // follows the file.
  expect([pathsOf(documentId, a), pathsOf(documentId, b)]).toEqual([[join(folder, place)], [place]])
  for (let steps = download ? 3 : 2; steps; steps--) store.redo(documentId)
  expect(papersOf(documentId, b)).toEqual(download ? ['downloaded', 'own'] : ['own'])
})

// Both libraries were saved with x.pdf. In the first two cases b.bib still names x.pdf, so saving
// a must leave it. In the last one b.bib names filed/new.pdf, so closing a unsaved must not take
// that away.
test.each([
  'file a, file b, save a, close b',
  'file a, file b, close b, save a',
  'file a, relink b, save b, close b, close a',
])('a file stays where another library had it when that was saved: %s', steps => {
  const paper = file('x.pdf')
  const openLibrary = (name: string) => {
    const { documentId, ids } = open(`@misc{${name}, title = {A}}`, join(folder, `${name}.bib`))
    store.addAttachments(documentId, ids[0], [paper])
    store.saveDocument(documentId)
    return { documentId, itemId: ids[0] }
  }
  const libraries = { a: openLibrary('a'), b: openLibrary('b') }
  const acts: Record<string, (library: typeof libraries.a) => unknown> = {
    file: ({ documentId, itemId }) => store.autoFile(documentId, itemId),
    relink: ({ documentId, itemId }) =>
      store.relocateAttachment(documentId, itemId, 'Tmrl-File-1', join(folder, 'filed/new.pdf')),
    save: ({ documentId }) => store.saveDocument(documentId),
    close: library => store.closeDocument(library),
  }
  settings.autoFileFormat = 'new'
  for (const step of steps.split(', ')) {
    const [act, name] = step.split(' ') as [string, 'a' | 'b']
    acts[act]!(libraries[name])
  }
  // From here on only the libraries on disk count, not what was open.
  restart()
  for (const name of ['a.bib', 'b.bib']) {
    expect(store.findBrokenLinks(store.openFile(join(folder, name)).documentId)).toEqual([])
  }
})

test('a file stays where another open library looks for it', () => {
  const paper = file('x.pdf')
  const { documentId, ids } = open('@misc{a, title = {A}}')
  store.addAttachments(documentId, ids[0], [paper])
  // This library names the paper in a plain File field and is never filed, so its link cannot
  // follow the move.
  const other = open('@misc{b, file = {x.pdf}}', join(folder, 'b.bib'))
  store.autoFile(documentId, ids[0])
  store.saveDocument(documentId)
  expect(store.findBrokenLinks(other.documentId)).toEqual([])

  // What one library looks for in the other's new place stays when that gives it up.
  settings.autoFileFormat = 'new'
  store.autoFile(documentId, ids[0])
  store.addAttachments(other.documentId, other.ids[0], pathsOf(documentId, ids[0]))
  store.closeDocument({ documentId })
  expect(store.findBrokenLinks(other.documentId)).toEqual([])
})

test('names that no disk takes are cut between characters', () => {
  const { documentId, ids } = open(`@misc{a, author = {${'Ä'.repeat(300)}}, title = {x${'木'.repeat(100)}}}`)
  store.addAttachments(documentId, ids[0], [file('x.pdf'), file('y.pdf')])
  expect(store.autoFile(documentId, ids[0])).toMatchObject({ moved: 2, errors: [] })
  // Each part may take 240 bytes. `Ä` takes two, which gives 120 of them. The file name loses four
  // to `.pdf`, and of the other 236 the `x` takes one and 78 signs of three bytes take 234; one
  // more would not fit. The number comes on top: the second name has 241 bytes, still below the
  // 255 that disks take.
  const name = `${'Ä'.repeat(120)}/x${'木'.repeat(78)}`
  expect(pathsOf(documentId, ids[0])).toEqual(['.pdf', '-1.pdf'].map(end => join(folder, 'filed', name + end)))
})

test('new attachments are filed at once if the settings say so; without a folder none are', () => {
  const { documentId, ids } = open('@misc{a, author = {Ann Alder}, title = {Trees}}', '')
  settings.autoFileOnAdd = true
  store.addAttachments(documentId, ids[0], [file('x.pdf')])
  expect(pathsOf(documentId, ids[0])).toEqual([join(folder, 'filed/Alder/Trees.pdf')])

  // Without a folder, adding leaves the file where it is and does not fail, whereas filing on
  // request throws.
  settings.rezazuFolder = ''
  const path = file('y.pdf')
  store.addAttachments(documentId, ids[0], [path])
  expect(pathsOf(documentId, ids[0])[1]).toBe(path)
  expect(() => store.autoFile(documentId, ids[0])).toThrow('No Rezazu folder is configured')
})

// The part after `A-` must be digits only. The case of the extension does not matter, that of the
// name does, and `..` is resolved before the folders are compared.
test.each([
  ['/f/A.pdf', true],
  ['/f/sub/../A.pdf', true],
  ['/f/A-12.pdf', true],
  ['/f/A-12.PDF', true],
  ['/f/a-1.pdf', false],
  ['/f/A-b.pdf', false],
  ['/f/A-1.txt', false],
  ['/g/A.pdf', false],
])('%s is filed at /f/A.pdf: %s', (source, filed) => {
  expect(isFiledAt(source, '/f/A.pdf')).toBe(filed)
})

test('with the add-on of macOS, attached files have bookmarks, and copies are its own', () => {
  const addon = file('native/bookmark/build/Release/quirewright_bookmark.node', 'stands in for native code')
  // Node keeps one table of loaders for all `require` functions, so a loader put in here also
  // serves the code under test. It has to be put back afterwards.
  const load = createRequire(import.meta.url).extensions
  const original = load['.node']
  load['.node'] = (module, path) =>
    void (module.exports = {
      create: (marked: string) => (path === addon && existsSync(marked) ? Buffer.from(`mark of ${marked}`) : null),
      // A returned text is the reason for a failure, and nothing means success. The copy holds the
      // path of its source, which later proves that the add-on made it.
      copyFile: (from: string, to: string) =>
        from.endsWith('old-1.pdf') ? 'no room' : void file(to.slice(folder.length), from),
    })
  const { documentId, ids } = open('@misc{a, title = {A}}')
  const [id] = ids
  store.addAttachments(documentId, id, [file('old.pdf')])
  const bookmarks = () =>
    [...store.requireDoc(documentId).library.tmrlFiles.values()].map(each => each.bookmark?.toString())
  expect(bookmarks()).toEqual([undefined])

  initBookmarks('darwin', { app: folder, resources: folder })
  load['.node'] = original
  try {
    const fresh = file('new.pdf')
    store.addAttachments(documentId, id, [fresh])
    expect(bookmarks()).toEqual([undefined, `mark of ${fresh}`])
    settings.rezazuFolder = folder
    settings.autoFileFormat = 'old'
    // With this folder and format old.pdf already lies where it belongs and only gets its
    // bookmark, while new.pdf moves to old-1.pdf and gets a mark for that place.
    expect(store.consolidateLinkedFiles(documentId)).toMatchObject({ itemsAffected: 1, moved: 1, refreshed: 1 })
    const marks = ['old.pdf', 'old-1.pdf'].map(name => `mark of ${join(folder, name)}`)
    expect(bookmarks()).toEqual(marks)
    expect(store.consolidateLinkedFiles(documentId)).toMatchObject({ itemsAffected: 0, moved: 0 })
    store.saveDocument(documentId)
    const clone = store.cloneDocument(documentId, join(folder, 'c.bib'), join(folder, 'files'))
    const errors = [`a: old-1.pdf: no room (copying ${join(folder, 'old-1.pdf')})`]
    expect(clone).toMatchObject({ copied: 1, errors })
    expect(readFileSync(join(folder, 'files/old.pdf'), 'utf8')).toBe(join(folder, 'old.pdf'))
  } finally {
    initBookmarks('linux', { app: folder, resources: folder })
  }
})

test.each(['saveDocument', 'closeDocument'] as const)(
  'an end amid %s leaves no copy of unsaved work that links cleared places',
  leave => {
    const { documentId, ids } = open('@misc{a, author = {Ann Alder}, title = {Trees}}')
    store.addAttachments(documentId, ids[0], [file('x.pdf')])
    store.autoFile(documentId, ids[0])
    const kept = join(folder, 'kept')
    mkdirSync(kept)
    store.keepUnsaved(documentId, kept)
    // Before any place is cleared, the other libraries are looked through.
    vi.spyOn(store.docs, 'values').mockImplementation(() => {
      throw new Error('ended')
    })
    expect(() =>
      leave === 'saveDocument' ? store.saveDocument(documentId) : store.closeDocument({ documentId }),
    ).toThrow('ended')
    // The error ends the call before a place is cleared, so an empty folder proves that the kept
    // copy is removed earlier. In the other order, an end in between would leave a copy whose
    // links lead nowhere.
    expect(readdirSync(kept)).toEqual([])
  },
)
