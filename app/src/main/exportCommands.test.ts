/*
 * Runs the export, print and clone commands from menus and requests, and checks the files, dialogs
 * and message boxes that come of them. Each test calls `run`, which writes a library, starts the
 * program on it and returns a `request` bound to that document. What the user would choose is
 * queued beforehand in `picks` and `answers` of the scripted desktop, which records what was shown
 * in `dialogs` and `boxes`. All files lie in a folder made anew for each test.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OpenedDocument, OperationName } from '#core/shared/contract.ts'
import { scriptedDesktop, type ScriptedDesktop, type ScriptedWindow } from '../desktop/testDesktop.ts'
import { startForTest } from './automation/fixture/startedLibrary.ts'

let folder: string
let desktop: ScriptedDesktop

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'exports-'))
})
afterEach(() => {
  // Something left in a queue means that an expected dialog or box never came.
  expect([...desktop.answers, ...desktop.picks]).toEqual([])
  rmSync(folder, { recursive: true })
})

const at = (name: string) => join(folder, name)
const read = (name: string) => readFileSync(at(name), 'utf8')

/**
 * The file has the order b, a, c and the list shows a, b, c, so a test can tell which of the two
 * an export follows.
 */
const WORKS = `@book{b, author = {M{\\"u}ller, H.}, year = 2019, title = {Book title}, volume = 2}
@misc{a, author = {Smith, J.}, year = 2020, title = {On things}}
@misc{c, author = {Doe, A.}, year = 2018, title = {Last}}`

/** The program with a library, the ids of its entries in their order there. */
async function run(text = WORKS) {
  // The capital extension also checks that `.bib` is cut from offered names whatever its case.
  writeFileSync(at('Thesis.BIB'), text)
  const paths = { userData: at('profile'), temp: at('temp'), app: folder, resources: folder }
  // Printing writes into this folder without creating it.
  mkdirSync(paths.temp)
  desktop = scriptedDesktop({ args: [at('Thesis.BIB')], paths })
  const { store } = await startForTest(desktop)
  // Gives what the start left queued a turn before the window's notices are read.
  await setImmediate()
  const window = desktop.windows()[0]!
  const { documentId } = window.notices.find(({ name }) => name === 'documentOpened')!.payload as OpenedDocument
  const request = (operation: OperationName, more: object = {}) => window.request(operation, { documentId, ...more })
  return { window, documentId, request, itemIds: store.itemsOf(documentId).map(({ id }) => id) }
}

test('the library as rich text, in the order of its list, with the progress in the title', async () => {
  const { window } = await run()
  const titles = vi.spyOn(window, 'setTitle')
  desktop.picks.push([at('refs.rtf')])
  desktop.choose('File', 'Export', 'RTF (formatted bibliography)…')
  // A menu command hands back no promise, so the file is waited for. It is written in one
  // synchronous call and is whole once it can be seen.
  await vi.waitFor(() => expect(existsSync(at('refs.rtf'))).toBe(true), 20_000)
  expect(desktop.dialogs).toEqual([{ title: 'Export', defaultPath: 'Thesis.rtf' }])
  // The first and last line belong to the wrapping of the document, not to a reference.
  expect(read('refs.rtf').split('\n').slice(1, -1)).toEqual([
    'Smith, J. (2020). \\i On things\\i0 .\\par\\par',
    'M\\u252?ller, H. (2019). \\i Book title\\i0  (Vol. 2).\\par\\par',
    'Doe, A. (2018). \\i Last\\i0 .\\par',
  ])
  // One of three references done is 33.3 percent, rounded down.
  expect(titles.mock.calls.flat()).toContain('Thesis.BIB (33%) — Quireworks')
  // The title is put back before the file is written, so there is nothing more to wait for.
  expect(window.title).toBe('Thesis.BIB — Quireworks')
})

test('no export replaces the file of an open library', async () => {
  const { request, itemIds } = await run()
  const message = '“Thesis.BIB” is already open; choose a different file.'
  // One pick for each of the three commands, since the refusal comes only after a file was chosen.
  desktop.picks.push([at('Thesis.BIB')], [at('Thesis.BIB')], [at('Thesis.BIB')])
  // Two answers suffice: the menu commands show a box, while the selection's failure goes back in
  // its result.
  desktop.answers.push('OK', 'OK')
  desktop.choose('File', 'Export', 'BibTeX…')
  expect(await request('exportSelection', { itemIds })).toEqual({ ok: false, error: message })
  desktop.choose('File', 'Clone Bibliography…')
  await vi.waitFor(() => expect(desktop.boxes).toHaveLength(2))
  expect(desktop.boxes[0]).toMatchObject({ message: 'Could not export the document', detail: message })
  expect(desktop.boxes[1]!.message).toBe('Could not clone the bibliography')
  expect(desktop.dialogs[0]!.defaultPath).toBe('Thesis-export.bib')
  expect(read('Thesis.BIB')).toBe(WORKS)
})

test('selected entries, as BibTeX and through a template', async () => {
  const { request, itemIds } = await run()
  expect(await request('exportSelection', { itemIds: [] })).toEqual({ ok: false, error: 'No entries are selected.' })
  // The empty pick is a cancelled dialog, met by the template export further down.
  desktop.picks.push([at('some.bib')], [])
  // Ids follow the file's order, so the third one is entry c.
  expect(await request('exportSelection', { itemIds: [itemIds[2]] })).toEqual({ ok: true })
  expect(read('some.bib').match(/@\w+\{\w+/g)).toEqual(['@misc{c'])

  const exportTemplates = [{ name: 'Report', extension: '.md', body: '{{#each items}}{{citeKey}} {{/each}}' }]
  await request('updateSettings', { patch: { exportTemplates } })
  expect(await request('exportTemplate', { templateName: 'Report' })).toEqual({ canceled: true })
  expect(desktop.dialogs.at(-1)).toEqual({ title: 'Export — Report', defaultPath: 'Thesis.md' })
  // An unknown name is refused before a dialog opens, so no pick is queued for it.
  expect(await request('exportTemplate', { templateName: 'Letter' })).toEqual({
    error: 'No export template named “Letter”.',
  })
})

test('groups whose names become one folder keep all their files, each once', async () => {
  // The three names are equal but for letter case. The first letter of each path serves as its
  // folder and as the entry's key.
  const files = { 'x/paper.pdf': 'one', 'y/Paper.pdf': 'two', 'z/paper.pdf': 'three' }
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(at(name[0]!))
    writeFileSync(at(name), text)
  }
  const { request } = await run(
    Object.keys(files)
      .map(name => `@misc{${name[0]}, local-url = {${at(name)}}}`)
      .join('\n'),
  )
  const edit = async (command: object) => ((await request('groupEdit', { command })) as { groupId: string }).groupId
  const folderId = await edit({ kind: 'createFolder', name: 'Topics' })
  // `a/b` and `a:b` both become the folder `a_b`, and entry x is in both groups, so its file must
  // arrive there once.
  const groups = { 'a/b': ['x', 'y'], 'a:b': ['z', 'x'], A_B: ['x'] }
  for (const [name, citeKeys] of Object.entries(groups)) {
    const groupId = await edit({ kind: 'createStatic', name, citeKeys })
    await edit({ kind: 'setGroupFolder', groupId, folderId })
  }
  mkdirSync(at('out'))
  desktop.picks.push([at('out')])
  desktop.answers.push('OK')
  // Three files go to `a_b` and one more to `A_B`. On a disk that ignores case that last one is
  // there already and isn't counted again.
  const copied = existsSync(at('OUT')) ? 3 : 4 // where letter case does not count, A_B is the same folder
  expect(await request('exportFolderTree', { folderId })).toEqual({ canceled: false, copied, errors: [] })
  const texts = readdirSync(at('out/Topics/a_b')).map(name => [name, read(`out/Topics/a_b/${name}`)])
  // `Paper.pdf` keeps its own spelling but must take number 2, and the third file finds 2 taken as
  // well.
  expect(Object.fromEntries(texts)).toEqual({ 'paper.pdf': 'one', 'Paper-2.pdf': 'two', 'paper-3.pdf': 'three' })
  expect(read('out/Topics/A_B/paper.pdf')).toBe('one')
  expect(desktop.boxes).toMatchObject([{ kind: 'info', message: `Exported ${copied} files to out.` }])
})

test('printing numbers the references of a numeric style and leaves no file behind', async () => {
  const { request, itemIds } = await run()
  const openWindow = desktop.openWindow.bind(desktop)
  let page = ''
  // The page exists only while it is printed, so it has to be read from within `print`.
  desktop.openWindow = options => {
    const window = openWindow(options) as ScriptedWindow
    window.print = async () => {
      page = readFileSync((options.page as { file: string }).file, 'utf8')
      // The user's cancelling counts as success, as the expected answer shows.
      return { ok: false, reason: 'cancelled' }
    }
    return window
  }
  // Reversed, the order is c, a, b. The numbers must follow the order of the request, not that of
  // the list.
  const print = { itemIds: itemIds.toReversed(), styleId: 'vancouver', title: 'A < B' }
  expect(await request('print', print)).toEqual({ ok: true })
  expect(page.match(/\d+\. (Doe|Smith|Müller)/g)).toEqual(['1. Doe', '2. Smith', '3. Müller'])
  expect(page).toContain('<h1>A &lt; B</h1>')
  expect(readdirSync(at('temp'))).toEqual([])
  // The window for printing is closed again and only the library's is left.
  expect(desktop.windows()).toHaveLength(1)
})

test('a clone is opened, and its summary names what could not be copied', async () => {
  writeFileSync(at('a.pdf'), '')
  const { window } = await run(`@misc{a, local-url = {${at('a.pdf')}}}`)
  desktop.picks.push([at('Copy.bib')])
  desktop.answers.push('OK')
  desktop.choose('File', 'Clone Bibliography…')
  await vi.waitFor(() => expect(desktop.boxes).toHaveLength(1))
  expect(desktop.dialogs[0]!.defaultPath).toBe(at('Thesis copy.bib'))
  expect(desktop.windows().map(({ title }) => title)).toEqual([window.title, 'Copy.bib — Quireworks'])
  expect(desktop.boxes[0]).toMatchObject({ kind: 'info', message: 'Cloned 1 entry to “Copy.bib”' })
  // The parts of the summary are separated by empty lines. With no folder set, the files go to one
  // named after the clone.
  expect(desktop.boxes[0]!.detail!.split('\n\n')).toEqual([
    `Copied 1 attachment file to ${at('Copy Rezazu')}`,
    expect.stringMatching(/^No AutoFile folder is set/),
  ])
})
