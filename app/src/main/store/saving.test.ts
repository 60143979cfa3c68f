/*
 * Runs a document store against real files and checks what a save leaves on disk: the text, the
 * backup, the encoding, the links and the leftovers. `open` writes a file and opens it; a test
 * then changes entries or has another program interfere, saves, and reads the folder back. Listing
 * the whole folder is how stray temporary files are noticed. Refused saves matter as much as
 * successful ones: after them the file and the unsaved state of the document have to be as before.
 * The last two tests use a killed process and the turns of the event loop to interrupt a write in
 * the middle.
 */
import { spawn } from 'node:child_process'
import fs, {
  chmodSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import iconv from 'iconv-lite'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { replaceFile } from '../disk/replaceFile.ts'
import { sameFile } from '../disk/sameFile.ts'
import { DocumentStore } from './documentStore.ts'
import { setAttachment } from './entryFiles.ts'
import { snapshot } from './undo.ts'

let folder: string
let store: DocumentStore
// The random ending that `mkdtempSync` adds keeps test processes that run side by side out of each
// other's files.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'saving-'))
  store = new DocumentStore()
})
// Without `force` this throws when the folder is gone, so a test must not remove it itself.
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * A string is written as UTF-8, so content in another encoding has to come as a Buffer. `item` is
 * the first entry; in a library without entries it would be undefined in spite of its type.
 */
function open(name: string, content: string | Buffer) {
  writeFileSync(join(folder, name), content)
  const { documentId } = store.openFile(join(folder, name))
  return { documentId, item: store.itemsOf(documentId)[0]!, path: join(folder, name) }
}

// The same characters are treated by field: `&` and `%` get a backslash in the title, while the
// address keeps its `_` as it is.
test('writes the library, keeps the old file as the backup and leaves nothing else', () => {
  const old = '@article{k1, title={R&D 50%}, url={http://x/a_b}}'
  const { documentId, item, path } = open('a.bib', old)
  item.setField('Year', '2001')
  expect(store.saveDocument(documentId)).toEqual({ documentId, path })
  // The first two lines are the header, of which only the beginning is compared; everything after
  // them has to match to the letter.
  const [first, second, ...rest] = readFileSync(path, 'utf8').split('\n')
  expect([first, second].every(line => line!.startsWith('%%'))).toBe(true)
  expect(rest.join('\n')).toBe(
    '\n\n@article{k1,\n\ttitle = {R\\&D 50\\%},\n\turl = {http://x/a_b},\n\tyear = {2001}}\n',
  )
  expect(readFileSync(`${path}.bak`, 'utf8')).toBe(old)
  expect(readdirSync(folder).sort()).toEqual(['a.bib', 'a.bib.bak'])
  expect(store.isDirty(documentId)).toBe(false)
  // A save takes the new time and size of the file as its stamp. Otherwise the store would take
  // its own save for a change by another program and refuse the next one.
  expect(store.diskChangedSinceLoad(documentId)).toBe(false)
})

// The text is put in a fixed form, but its meaning stays: `aj` remains an abbreviation without
// braces, `groups` keeps its bare `&`, and remarks such as "Stars" stay before their entry. Only
// the year has another value.
test('a library kept by hand changes in one field only', () => {
  const old = `% Reading list of the group
% Contact: me@home (work)

@string{aj = "Astronomical Journal"}

% ---- Stars ----
@article{huang, author = {Huang, Yé}, journal = aj, adsurl = {http://x/2004A&A_1}, groups = {R&D; a_b}, year = 2004}

@comment{other-meta: groups: 0 All;}
% ---- Unsorted ----
@book(lee, title = "The $100 laptop & 5%", note = {old})
% End of the list
`
  const { documentId, item, path } = open('a.bib', old)
  item.setField('Year', '2005')
  store.saveDocument(documentId)
  const text = readFileSync(path, 'utf8')
  expect(text.split('\n').slice(2).join('\n')).toBe(`% Reading list of the group
% Contact: me@home (work)
@comment{other-meta: groups: 0 All;}


@string{aj = {Astronomical Journal}}


% ---- Stars ----
@article{huang,
	adsurl = {http://x/2004A&A_1},
	author = {Huang, Y{\\'e}},
	groups = {R&D; a_b},
	journal = aj,
	year = {2005}}

% ---- Unsorted ----
@book{lee,
	note = {old},
	title = {The \\$100 laptop \\& 5\\%}}

% End of the list
`)
  // The form is stable: reading the saved file and saving it again gives the same text, here with
  // the header included.
  store.saveDocument(store.openFile(path).documentId)
  expect(readFileSync(path, 'utf8')).toBe(text)
})

// The error has to name the file, and the failed attempt must not leave a document behind in the
// store.
test('another text file is not opened as an empty library', () => {
  expect(() => open('notes.txt', 'Groceries\n')).toThrow('“notes.txt”')
  expect(store.openDocumentIds()).toEqual([])
})

// `/dev/zero` delivers bytes for as long as one reads, so it has to be refused before its content
// is read.
test.runIf(process.platform !== 'win32')('a device, which has no end, is not opened', () => {
  symlinkSync('/dev/zero', join(folder, 'a.bib'))
  expect(() => store.openFile(join(folder, 'a.bib'))).toThrow('no file')
})

test('a link stays a link, and the file behind it keeps its mode', () => {
  mkdirSync(join(folder, 'real'))
  const real = join(folder, 'real', 'r.bib')
  writeFileSync(real, '@misc{a}')
  chmodSync(real, 0o640)
  const link = join(folder, 'a.bib')
  symlinkSync('real/r.bib', link)
  const { documentId } = store.openFile(link)
  store.saveDocument(documentId)
  expect(lstatSync(link).isSymbolicLink()).toBe(true)
  expect(readFileSync(real, 'utf8')).toContain('%%')
  // The mask leaves the permission bits and drops those that tell the kind of file.
  expect(statSync(real).mode & 0o777).toBe(0o640)
  expect(store.documentPath(documentId)).toBe(link)
  // The backup lies beside the link, under the link's name; the folder of the real file gets
  // nothing new.
  expect(readdirSync(folder).sort()).toEqual(['a.bib', 'a.bib.bak', 'real'])
  expect(readdirSync(join(folder, 'real'))).toEqual(['r.bib'])
})

test('attached files are found from another folder, before and after undo and reopening', () => {
  const { documentId, item } = open('a.bib', '@misc{a}')
  const state = store.requireDoc(documentId)
  setAttachment(state.library, item, 'Tmrl-File-1', { relativePath: 'papers/x.pdf' })
  // This undo step is taken while the library still lies in the upper folder, so its record says
  // `papers/x.pdf`.
  snapshot(state)
  item.setField('title', 'T')
  mkdirSync(join(folder, 'sub'))
  const target = join(folder, 'sub', 'b.bib')
  const attached = (id: string) => store.requireDoc(id).library.tmrlFiles.values().next().value

  store.saveDocument(documentId, target)
  expect(attached(store.openFile(target).documentId)).toEqual({ relativePath: '../papers/x.pdf' })
  expect(attached(documentId)).toEqual({ relativePath: '../papers/x.pdf' })
  // The step comes from before the move. Taken over unchanged, its path would now mean
  // `sub/papers/x.pdf`; it has to lead to the same PDF as before.
  store.undo(documentId)
  store.saveDocument(documentId)
  expect(attached(store.openFile(target).documentId)).toEqual({ relativePath: '../papers/x.pdf' })
})

test('does not overwrite what another program wrote, unless told to', () => {
  const { documentId, path } = open('a.bib', '@misc{a}')
  // The text grows from 8 to 12 bytes, so the change shows in the size even if both writes get the
  // same time.
  writeFileSync(path, '@misc{other}')
  expect(() => store.saveDocument(documentId)).toThrow(
    `"${path}" has changed on disk since it was opened; the save was not forced.`,
  )
  expect(readFileSync(path, 'utf8')).toBe('@misc{other}')
  // Forcing skips the comparison, but what the other program wrote isn't lost: it becomes the
  // backup.
  store.saveDocument(documentId, path, { force: true })
  expect(readFileSync(`${path}.bak`, 'utf8')).toBe('@misc{other}')
  const fromText = store.openText('@misc{b}', path)
  writeFileSync(path, '@misc{newer}')
  expect(() => store.saveDocument(fromText.documentId)).toThrow('has changed on disk')
  // A missing file has no stamp, which doesn't count as a change: the save simply creates it
  // again.
  rmSync(path)
  store.saveDocument(documentId)
  expect(existsSync(path)).toBe(true)
})

test('of two programs that save at the same time, the later one is refused', () => {
  const { documentId, path } = open('a.bib', '@misc{a}')
  // Set by hand, so that the end of the test can tell whether the refused save left the mark in
  // place.
  store.requireDoc(documentId).dirty = true
  // The disk takes its time: the other program is done meanwhile.
  const sync = vi.spyOn(fs, 'fsyncSync').mockImplementation(() => writeFileSync(path, '@misc{other}'))
  // Named imports from `node:fs` don't follow a change of the module object by themselves; this
  // call carries the mock over to them. The second call, after the restore, is needed for the same
  // reason, or later tests would go on with the mock.
  syncBuiltinESMExports()
  try {
    // The first look at the file finds nothing, as the other program writes only during
    // `fsyncSync`. The look just before the replacement notices it, and `saveDocument` throws that
    // error itself, not one wrapped around it.
    expect(() => store.saveDocument(documentId)).toThrow(expect.objectContaining({ name: 'ExternalChangeError', path }))
  } finally {
    sync.mockRestore()
    syncBuiltinESMExports()
  }
  expect([readFileSync(path, 'utf8'), store.isDirty(documentId)]).toEqual(['@misc{other}', true])
  // The backup was already made when the save was refused, but the temporary file is gone.
  expect(readdirSync(folder).sort()).toEqual(['a.bib', 'a.bib.bak'])
})

test('characters that the encoding lacks are lost only with consent', () => {
  const { documentId, item, path } = open('a.bib', Buffer.from('@misc{a, url = {é}}', 'latin1'))
  item.setField('Url', 'é日')
  expect(store.saveEncodingPreview(documentId)).toEqual({ encoding: 'windows1252', lossy: true, lostChars: ['日'] })
  expect(() => store.saveDocument(documentId)).toThrow('日')
  // The loss is found before anything is written, so there isn't even a backup.
  expect(readdirSync(folder)).toEqual(['a.bib'])
  store.saveDocument(documentId, undefined, { allowLossy: true })
  expect(readFileSync(path, 'latin1')).toContain('{é?}')
  expect(() => store.saveDocument(documentId, undefined, { encoding: 'none' })).toThrow('none')
  // Only the file got the `?`. The document still holds the character, and an encoding that has it
  // brings it back.
  store.saveDocument(documentId, undefined, { encoding: 'utf8' })
  expect(readFileSync(path, 'utf8')).toContain('{é日}')
  expect(store.documentEncoding(documentId)).toBe('utf8')
})

test('a library in Windows Cyrillic keeps its titles when it is edited and saved', () => {
  const titles = ['Война и мир', 'Теория вероятностей', 'Капитал']
  const entries = titles.map((title, i) => `@book{b${i}, title = {${title}}, publisher = {Penguin Books}}`)
  const { documentId, item, path } = open('a.bib', iconv.encode(entries.join('\n'), 'windows1251'))
  store.edit(documentId, { kind: 'setField', itemId: item.id, field: 'Note', value: 'Read' })
  // This would throw if the encoding that was recognized were still in doubt.
  store.saveDocument(documentId)
  const written = iconv.decode(readFileSync(path), 'windows1251')
  for (const title of titles) expect(written).toContain(`title = {${title}}`)
  const reopened = store.itemsOf(store.openFile(path).documentId)
  expect(reopened.map(each => each.stringValueOfField('title'))).toEqual(titles)
})

// The byte 0xC8 is `Č` in windows1250 but `È` in windows1252, which is how the file is read at
// first. The doubt blocks saving and cloning, and it goes along into the unsaved copy; an import
// only warns of it.
test('while the encoding is a guess, nothing is saved before the user has seen its words', () => {
  const old = iconv.encode('@misc{a, title = {Čech}, url = {Čech}}', 'windows1250')
  const { documentId, item, path } = open('a.bib', old)
  store.edit(documentId, { kind: 'setField', itemId: item.id, field: 'Note', value: 'n' })
  expect(() => store.saveDocument(documentId)).toThrow('Èech')
  expect(() => store.cloneDocument(documentId, join(folder, 'b.bib'), folder)).toThrow('Èech')
  store.keepUnsaved(documentId, folder)
  const kept = store.openUnsaved(join(folder, 'a.bib.json')).documentId
  expect(() => store.saveDocument(kept, join(folder, 'b.bib'))).toThrow('Èech')
  expect(readFileSync(path)).toEqual(old)
  expect(store.importFiles(kept, [path]).warnings).toEqual([expect.stringContaining('Èech')])

  // Undo brings back what was misread, and the doubt with it.
  store.setDocumentEncoding(documentId, 'windows1250')
  expect(store.openDoubt(documentId)).toBeUndefined()
  store.undo(documentId)
  expect(store.openDoubt(documentId)).toEqual({ encoding: 'windows1252', words: ['Èech'] })
  // Redo returns to the text that was read in the chosen encoding, where no doubt is left, so the
  // save goes through.
  store.redo(documentId)
  store.saveDocument(documentId)
  expect(iconv.decode(readFileSync(path), 'windows1250')).toContain('url = {Čech}')

  // What was chosen or confirmed stands in the file.
  const again = store.openFile(path).documentId
  expect(store.documentEncoding(again)).toBe('windows1250')
  expect(store.openDoubt(again)).toBeUndefined()
})

test('a library that opens from its unsaved copy needs no disk, also when its path is compared', () => {
  const { documentId, item, path } = open('a.bib', '@misc{a}')
  const twin = join(folder, 'twin.bib')
  linkSync(path, twin) // only the disk knows that it is the same
  expect(sameFile(path, twin)).toBe(true)
  store.edit(documentId, { kind: 'setField', itemId: item.id, field: 'Note', value: 'n' })
  store.keepUnsaved(documentId, folder)
  store.openUnsaved(join(folder, 'a.bib.json'))
  // The hard link is still there, but after opening the unsaved copy the paths are compared
  // without asking the disk, and by name alone they differ.
  expect(sameFile(path, twin)).toBe(false)
})

test('confirmed words are not asked about again, also after undo', () => {
  const { documentId, item } = open('a.bib', Buffer.from('@misc{a, url = {più}}', 'latin1'))
  store.edit(documentId, { kind: 'setField', itemId: item.id, field: 'Note', value: 'n' })
  store.settleDoubt(documentId)
  store.saveDocument(documentId)
  // The step was taken before the words were confirmed. If undo brought the question back, the
  // next save would throw.
  store.undo(documentId)
  store.saveDocument(documentId)
  expect(store.openDoubt(store.openFile(store.documentPath(documentId)).documentId)).toBeUndefined()
})

test('an encoding is read again or converted to', () => {
  const { documentId, item, path } = open('a.bib', Buffer.from('\uFEFF@misc{a, url = {é}}'))
  const other = store.setDocumentEncoding(documentId, 'latin1')
  expect(other).toMatchObject({ encoding: 'latin1', dirty: false })
  const [reread] = store.itemsOf(documentId)
  // The two UTF-8 bytes of `é`, C3 and A9, are each read as a letter of their own.
  expect(reread!.stringValueOfField('url')).toBe('Ã©')
  // Reading again makes new entries, so an `item` held from before no longer belongs to the
  // document.
  expect(reread!.id).not.toBe(item.id)

  store.setDocumentEncoding(documentId, 'utf8')
  store.saveDocument(documentId)
  expect(readFileSync(path, 'utf8').startsWith('\uFEFF')).toBe(true)
  // With `true` the entries are converted instead of read again. That drops the byte order mark
  // even though the encoding has the same name, and so the document needs saving.
  expect(store.setDocumentEncoding(documentId, 'utf8', true).dirty).toBe(true)
  store.saveDocument(documentId)
  expect(readFileSync(path, 'utf8').startsWith('%%')).toBe(true)
})

test('a save that fails names the file and leaves it and the document as they were', () => {
  const { documentId, path } = open('a.bib', '@misc{a}')
  store.requireDoc(documentId).dirty = true
  // A folder in the place of the backup makes the save fail on the way.
  mkdirSync(join(folder, 'a.bib.bak'))
  expect(() => store.saveDocument(documentId)).toThrow(path)
  expect(() => store.saveDocument(documentId, join(folder, 'none', 'b.bib'))).toThrow(join(folder, 'none', 'b.bib'))
  expect(readFileSync(path, 'utf8')).toBe('@misc{a}')
  expect(store.summarize(documentId)).toMatchObject({ dirty: true, path })
})

test('a write-protected file is not replaced', () => {
  const { documentId, path } = open('a.bib', '@misc{a}')
  chmodSync(path, 0o444)
  expect(() => store.saveDocument(documentId)).toThrow(`"${path}" is write-protected. Save As`)
  expect(readFileSync(path, 'utf8')).toBe('@misc{a}')
  // The protection concerns the one file: under another name the document can be saved.
  store.saveDocument(documentId, join(folder, 'b.bib'))
})

test('a process that is killed while it saves leaves a whole file, and the next save clears up after it', async () => {
  const path = join(folder, 'a.bib')
  // The size makes each write long enough for the kill to have a chance of falling into the middle
  // of one.
  writeFileSync(path, 'a'.repeat(3_000_000))
  const program = `
    import { replaceFile } from ${JSON.stringify(join(import.meta.dirname, '../disk/replaceFile.ts'))}
    console.log('ready')
    for (;;) for (const letter of 'ab') replaceFile(${JSON.stringify(path)}, Buffer.alloc(3_000_000, letter), { backup: true })`
  const child = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // The first output tells that the child has loaded its module and is about to begin.
  await new Promise(resolve => child.stdout.once('data', resolve))
  await vi.waitFor(() => statSync(`${path}.bak`), 20_000) // it saves for good
  // SIGKILL can't be caught, so the child has no chance to tidy up or finish.
  child.kill('SIGKILL')
  await new Promise(resolve => child.once('exit', resolve))
  // One letter throughout and the full length: a file cut short or mixed from two saves would not
  // match.
  for (const file of [path, `${path}.bak`]) expect(readFileSync(file, 'latin1')).toMatch(/^(a{3000000}|b{3000000})$/)

  // These have to survive: the first carries the number of a process that still runs, the second
  // has no counter after its number, and the third belongs to another library.
  const others = [`a.bib.tmp.${process.ppid}.1`, 'a.bib.tmp.2020', 'b.bib.tmp.1.1']
  for (const name of [...others, `a.bib.tmp.${child.pid}.0`, `a.bib.bak.tmp.${child.pid}.1`])
    writeFileSync(join(folder, name), '')
  replaceFile(path, Buffer.from('c'), { backup: true })
  expect(readdirSync(folder).sort()).toEqual(['a.bib', 'a.bib.bak', ...others].sort())
})

test('the copy of unsaved work is whole, whatever happens while it is written', async () => {
  const entries = Array.from({ length: 600 }, (_, i) => `@misc{k${i}, title = {“${i}” é}}`)
  const { documentId, item } = open('a.bib', entries.join('\n'))
  const kept = join(folder, 'kept')
  mkdirSync(kept)
  for (const each of store.itemsOf(documentId))
    store.edit(documentId, { kind: 'setField', itemId: each.id, field: 'Note', value: 'n' })
  // Taken before the copying starts, as this is the state that the copy has to hold.
  const text = store.serializeDocument(documentId)

  const copying = store.keepUnsavedAhead(documentId, kept)
  const part = join(kept, `${documentId}.part`)
  // Waits until the first bytes are written, so that the next change falls into the middle of the
  // copying.
  while (!existsSync(part) || !statSync(part).size) await setImmediate()
  item.setField('Title', 'Later')
  await copying
  expect(readdirSync(kept)).toEqual(['a.bib.json'])
  const opened = store.openUnsaved(join(kept, 'a.bib.json')).documentId
  expect(store.serializeDocument(opened)).toBe(text)

  // The save makes the copy needless while it is still being written. It must not turn up
  // afterwards, or saved work would be offered as unsaved.
  const late = store.keepUnsavedAhead(documentId, kept)
  store.saveDocument(documentId)
  await late
  expect(readdirSync(kept)).toEqual([])
})
