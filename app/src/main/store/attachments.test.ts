import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { DEFAULT_SETTINGS, type Settings } from '#core/shared/settings.ts'
import { isFiledAt } from './attachments.ts'
import { DocumentStore } from './documentStore.ts'

let folder: string
let store: DocumentStore
let settings: Settings
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'attachments-'))
  settings = { ...DEFAULT_SETTINGS, rezazuFolder: join(folder, 'filed') }
  store = new DocumentStore(() => settings)
})
afterEach(() => rmSync(folder, { recursive: true }))

/** Makes a file that contains its own name, unless told otherwise. */
function file(name: string, content = name): string {
  const path = join(folder, name)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, content)
  return path
}

function open(text: string, path = join(folder, 'a.bib')) {
  const { documentId } = store.openText(text, path)
  return { documentId, ids: store.itemsOf(documentId).map(item => item.id) as [string, ...string[]] }
}

const pathsOf = (documentId: string, itemId: string) =>
  store.getItemDetail({ documentId, itemId }).files.map(({ url }) => url)

test('a file that two entries share is moved once, and both follow it', () => {
  const { documentId, ids } = open('@misc{a, author = {Ann Alder}, title = {Trees}}')
  store.addAttachments(documentId, ids[0], [file('x.pdf')])
  const copy = store.applyEdit({ documentId, command: { kind: 'duplicateEntry', itemId: ids[0] } }).affectedItemId!
  store.applyEdit({ documentId, command: { kind: 'setField', itemId: copy, field: 'Title', value: 'Roots' } })

  const filed = join(folder, 'filed/Alder/Trees.pdf')
  expect(store.autoFile(documentId, ids[0])).toMatchObject({ moved: 1, errors: [], dirty: true })
  expect([pathsOf(documentId, ids[0]), pathsOf(documentId, copy)]).toEqual([[filed], [filed]])
  expect(store.autoFile(documentId, copy)).toMatchObject({ moved: 0, errors: [] })

  store.saveDocument(documentId)
  const reopened = store.openFile(join(folder, 'a.bib')).documentId
  expect(store.itemsOf(reopened).map(item => pathsOf(reopened, item.id))).toEqual([[filed], [filed]])
  expect(readFileSync(filed, 'utf8')).toBe('x.pdf')
})

test('filing a library leaves what is missing or filed already, and never replaces a file', () => {
  const { documentId, ids } = open('@misc{a, author = {Ann Alder}, title = {Trees}} @misc{b, title = {None}}')
  const taken = file('filed/Alder/Trees.pdf')
  store.addAttachments(documentId, ids[0], [file('x.pdf'), join(folder, 'gone.pdf'), file('y.PDF'), file('z.pdf')])

  const errors = ['a: gone.pdf: file not found']
  const result = store.consolidateLinkedFiles(documentId)
  expect(result).toEqual({ scanned: 2, itemsAffected: 1, moved: 3, dirty: true, errors })
  expect(readdirSync(join(folder, 'filed/Alder')).sort()).toEqual([
    'Trees-1.pdf',
    'Trees-2.pdf',
    'Trees.PDF',
    'Trees.pdf',
  ])
  expect(readFileSync(taken, 'utf8')).toBe('filed/Alder/Trees.pdf')
  const paths = pathsOf(documentId, ids[0])
  expect(paths.map(path => existsSync(path) && readFileSync(path, 'utf8'))).toEqual(['x.pdf', false, 'y.PDF', 'z.pdf'])

  expect(store.consolidateLinkedFiles(documentId, [ids[0], 'unknown'])).toMatchObject({ scanned: 1, moved: 0, errors })
  // The same folder, reached by a link.
  symlinkSync(folder, join(folder, 'link'))
  settings.rezazuFolder = join(folder, 'link/filed')
  expect(store.autoFile(documentId, ids[0]).moved).toBe(0)
  expect(pathsOf(documentId, ids[0])).toEqual(paths)
})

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
  let { documentId, ids } = open('@misc{a, author = {Ann Alder}, title = {Trees}}')
  const old = file('old.pdf')
  store.addAttachments(documentId, ids[0], [old])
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
      rmSync(old)
      file('old.pdf', 'with notes')
    },
    crash: () => {
      store = new DocumentStore(() => settings)
      documentId = store.openFile(join(folder, 'a.bib')).documentId
    },
  }
  settings.autoFileFormat = 'new'
  for (const step of ['file', ...steps.split(', ')]) acts[step]!()
  const files = [...readdirSync(folder), ...readdirSync(join(folder, 'filed'))].filter(name => name.endsWith('.pdf'))
  expect(files.join(' ')).toBe(places.replace(/\w+/g, '$&.pdf'))
})

test('names that no disk takes are cut between characters', () => {
  const { documentId, ids } = open(`@misc{a, author = {${'Ä'.repeat(300)}}, title = {x${'木'.repeat(100)}}}`)
  store.addAttachments(documentId, ids[0], [file('x.pdf'), file('y.pdf')])
  expect(store.autoFile(documentId, ids[0])).toMatchObject({ moved: 2, errors: [] })
  const name = `${'Ä'.repeat(120)}/x${'木'.repeat(78)}`
  expect(pathsOf(documentId, ids[0])).toEqual(['.pdf', '-1.pdf'].map(end => join(folder, 'filed', name + end)))
})

test('new attachments are filed at once if the settings say so; without a folder none are', () => {
  const { documentId, ids } = open('@misc{a, author = {Ann Alder}, title = {Trees}}', '')
  settings.autoFileOnAdd = true
  store.addAttachments(documentId, ids[0], [file('x.pdf')])
  expect(pathsOf(documentId, ids[0])).toEqual([join(folder, 'filed/Alder/Trees.pdf')])

  settings.rezazuFolder = ''
  const path = file('y.pdf')
  store.addAttachments(documentId, ids[0], [path])
  expect(pathsOf(documentId, ids[0])[1]).toBe(path)
  expect(() => store.autoFile(documentId, ids[0])).toThrow('No Rezazu folder is configured')
})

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

test('links are found in whatever form they are written; only those of the entry may be read', () => {
  const spaced = file('My 50% Paper.pdf')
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
  expect(store.attachmentPath(documentId, ids[0], spaced)).toBeUndefined()
  expect(store.itemAttachmentNames(documentId, ids[0])).toEqual(['my 50% paper.pdf'])
  expect(store.findBrokenLinks(documentId)).toEqual([
    { itemId: ids[3], citeKey: 'k3', displayName: 'a b.pdf', path: '/gone/a b.pdf' },
  ])
})

test('files that other programs linked are found, and saving and cloning keep the form of the links', () => {
  const paper = file('x;1.pdf')
  const value = String.raw`Full Text:x\;1.pdf:application/pdf;Snapshot:gone.html:text/html`
  const { documentId, ids } = open(`@misc{a, title = {A}, file = {${value}}}`)
  const [id] = ids
  const textOf = (of = documentId) => store.itemsOf(of)[0]!.stringValueOfField('File')

  expect(pathsOf(documentId, id)).toEqual(['x;1.pdf', 'gone.html'])
  expect(store.attachmentPath(documentId, id, 'x;1.pdf')).toBe(paper)
  expect(store.findBrokenLinks(documentId).map(({ path }) => path)).toEqual(['gone.html'])

  store.applyEdit({ documentId, command: { kind: 'setField', itemId: id, field: 'Title', value: 'B' } })
  expect(() => store.saveDocument(documentId, join(paper, 'b.bib'))).toThrow('could not be saved')
  expect(textOf()).toBe(value)
  mkdirSync(join(folder, 'sub'))
  store.saveDocument(documentId, join(folder, 'sub/b.bib'))
  const moved = value.replace(':x', ':../x')
  expect(readFileSync(join(folder, 'sub/b.bib'), 'utf8')).toContain(`{${moved}}`)
  store.undo(documentId)
  expect(textOf()).toBe(moved)

  store.cloneDocument(documentId, join(folder, 'c.bib'), join(folder, 'files'))
  const clone = store.openFile(join(folder, 'c.bib')).documentId
  expect(textOf(clone)).toMatch(/^Full Text:\/.*\/files\/.*A\.pdf:application\/pdf;Snapshot:gone.html:text\/html$/)
})

test('a broken attachment is found, pointed to another file or removed; the others keep their numbers', () => {
  const { documentId, ids } = open('@misc{a, title = {A}}')
  const [id] = ids
  const paths = ['x.pdf', 'gone.pdf', 'z.pdf'].map(name => join(folder, name))
  file('x.pdf')
  file('z.pdf')
  store.addAttachments(documentId, id, paths)
  const [broken, ...more] = store.findBrokenLinks(documentId)
  expect([broken, more]).toMatchObject([{ path: paths[1], field: 'Tmrl-File-2' }, []])

  expect(() => store.relocateAttachment(documentId, id, 'Title', paths[0]!)).toThrow('Not a managed attachment: Title')
  const found = file('sub/found.pdf')
  store.relocateAttachment(documentId, id, broken!.field!, found)
  expect(pathsOf(documentId, id)).toEqual([paths[0], found, paths[2]])
  const { detail } = store.removeAttachment(documentId, id, 'tmrl-file-1')
  expect(detail!.files.map(({ field }) => field)).toEqual(['Tmrl-File-2', 'Tmrl-File-3'])
  expect(existsSync(paths[0]!)).toBe(true)
  store.undo(documentId)
  expect(pathsOf(documentId, id)).toEqual([paths[0], found, paths[2]])
})
