/*
 * Starts the program on a scripted desktop, with real files in a temporary folder, and checks what
 * its windows, questions, menu and disk show afterwards. A test queues the user's answers in
 * `desktop.answers` and `desktop.picks` before the step that asks for them, then acts through page
 * requests, menu choices or desktop events. The helpers read the shared `folder` and `desktop`, so
 * a start has to come before a helper that needs a window. Where a step gives no promise to wait
 * for, the test polls with `vi.waitFor` or lets one turn of the event loop pass. Both queues must
 * be empty in the end, so a question that was expected but not asked fails the test.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import timers, { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { EditOutcome, NoticeName, OpenedDocument, OperationName } from '#core/shared/contract.ts'
import type { Settings } from '#core/shared/settings.ts'
import { scriptedDesktop, type ScriptedDesktop, type ScriptedWindow } from '../desktop/testDesktop.ts'
import { startForTest } from './automation/fixture/startedLibrary.ts'
import { notOpened } from './start.ts'

let folder: string
/**
 * Each start puts a new desktop here. After a second start within one test, the windows, boxes and
 * recent files read from it are those of the second program.
 */
let desktop: ScriptedDesktop

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'shell-'))
})
afterEach(() => {
  // An answer or pick left over means that the program asked fewer questions than the test
  // prepared for. That fails here, even if the test's own expectations held.
  expect([...desktop.answers, ...desktop.picks]).toEqual([])
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const at = (name: string) => join(folder, name)
const read = (name: string, encoding: BufferEncoding = 'utf8') => readFileSync(at(name), encoding)
/**
 * Written as Latin-1, so "\xe9" becomes the single byte E9. A lone E9 before "}" is not valid
 * UTF-8, which is why such a library opens as windows1252; the default text is plain ASCII and
 * reads the same in either.
 */
const library = (name: string, text = '@misc{a, title = {Old}}') => {
  writeFileSync(at(name), text, 'latin1')
  return at(name)
}

/** Starts the program and lets its first page load. */
async function run(...args: string[]) {
  // The profile has a folder of its own, so settings.json and the unsaved copies don't mix with
  // the libraries that lie directly in `folder`.
  desktop = scriptedDesktop({
    args,
    paths: { userData: at('profile'), temp: folder, app: folder, resources: folder },
  })
  const shell = await startForTest(desktop)
  await setImmediate()
  return { window: desktop.windows()[0]!, store: shell.store }
}

/** Opens a further library in a window of its own. */
async function open(name: string) {
  desktop.fire('openFile', library(name))
  await setImmediate()
  // The last window is the new one only if the others already show a library: an empty start
  // window would take the file itself, and no window would be added.
  return desktop.windows().at(-1)!
}

const noticesOf = (window: ScriptedWindow, name: NoticeName) =>
  window.notices.filter(notice => notice.name === name).map(({ payload }) => payload)
/**
 * The latest notice counts, because reading a file anew can give the document another id. Before a
 * library has been opened this is undefined, whatever the cast says.
 */
const shownBy = (window: ScriptedWindow) => noticesOf(window, 'documentOpened').at(-1) as OpenedDocument
const ask = <T = unknown>(window: ScriptedWindow, operation: OperationName, request?: object) =>
  window.request(operation, request) as Promise<T>

/** Gives the first entry another title. */
function retitle(window: ScriptedWindow, documentId: string, itemId: string, value: string) {
  const command = { kind: 'setField', itemId, field: 'Title', value }
  return ask<EditOutcome>(window, 'applyEdit', { documentId, command })
}

/** The program with one library, its first entry, and an unsaved new title. */
async function runEdited(text?: string, title = 'New') {
  const { window, store } = await run(library('refs.bib', text))
  const { documentId } = shownBy(window)
  const itemId = store.itemsOf(documentId)[0]!.id
  // The library's own page asks for this change, and the page that asks gets no `documentChanged`.
  // Tests that count these notices therefore start from none.
  await retitle(window, documentId, itemId, title)
  return { window, store, documentId, itemId }
}

/** As another program would change the file. */
function touch(name: string) {
  // utimesSync takes seconds, hence the division. Ten seconds ahead is sure to differ from the
  // time at which the program last read or wrote the file; the content stays as it is.
  const later = Date.now() / 1000 + 10
  utimesSync(at(name), later, later)
}

/**
 * Labels of the items that can be chosen now; disabled ones and those without a click drop out.
 * Undo is thus at index 0 only while there is something to undo, and Redo follows at index 1 once
 * something was undone.
 */
const editMenu = () => {
  const menu = desktop.menu.find(item => 'label' in item && item.label === 'Edit')
  return menu && 'items' in menu
    ? menu.items.flatMap(item => ('click' in item && item.enabled ? [item.label] : []))
    : []
}

// ---- Start

test('the library named by the environment is opened, else the first argument that is one', async () => {
  vi.stubEnv('TOMAREL_OPEN', at('missing.bib'))
  // The environment names a missing file, so the arguments are tried in turn: the switch and
  // gone.bib are passed over, and refs.BIB is taken because the case of the extension doesn't
  // matter.
  const { window } = await run('--verbose', at('gone.bib'), library('refs.BIB'))
  expect(window.title).toBe('refs.BIB — Quireworks')
  expect(noticesOf(window, 'documentOpened')).toHaveLength(1)
  expect(desktop.recent).toEqual([at('refs.BIB')])

  // Now both name an existing library, and the one from the environment wins over the argument.
  vi.stubEnv('TOMAREL_OPEN', library('other.bib'))
  expect((await run(at('refs.BIB'))).window.title).toBe('other.bib — Quireworks')
})

test('the terminal is told why an argument is not opened', () => {
  writeFileSync(at('notes.txt'), '')
  const [notes, first, second] = [at('notes.txt'), library('a.bib'), library('b.bib')]
  // The answers keep the order of the arguments. The switch gets no line, nor does a.bib, which is
  // the one library that this start opens.
  expect(notOpened(['--verbose', at('gone.bib'), notes, first, second])).toEqual([
    `${at('gone.bib')} was not opened: there is no such file.`,
    `${notes} was not opened: only .bib files are.`,
    `${second} was not opened: a start opens one library.`,
  ])
})

test('a library that cannot be read leaves an empty window and says why', async () => {
  const report = vi.spyOn(console, 'error').mockImplementation(() => {})
  // A folder with the name of a library exists and has the right extension, so it gets past those
  // checks and fails only when it is read.
  mkdirSync(at('folder.bib'))
  desktop = scriptedDesktop({ args: [at('folder.bib')], paths: { userData: folder, temp: '', app: '', resources: '' } })
  desktop.answers.push('OK')
  await startForTest(desktop)
  report.mockRestore()
  expect(desktop.boxes).toMatchObject([{ kind: 'error', message: `Could not open ${at('folder.bib')}` }])
  expect(desktop.windows()).toHaveLength(1)
})

test('a second start names its library from its own folder; one that is shown already is not read again', async () => {
  const { window } = await run()
  mkdirSync(at('thesis'))
  library('thesis/refs.bib')
  desktop.fire('secondInstance', { args: ['refs.bib'], cwd: at('thesis') })
  // The window was still empty, so it takes the library instead of a second one being opened. The
  // relative name is resolved against the `cwd` of the other start.
  expect(window.file).toBe(at('thesis/refs.bib'))

  const other = await open('other.bib')
  expect(desktop.focused()).toBe(other)
  // The link has another path but leads to the same file. The library must be recognized behind
  // it: its window comes to the front, no third one opens, and no second `documentOpened` is sent.
  symlinkSync(at('thesis/refs.bib'), at('link.bib'))
  desktop.fire('secondInstance', { args: ['link.bib'], cwd: folder })
  expect(desktop.focused()).toBe(window)
  expect(desktop.windows()).toHaveLength(2)
  expect(noticesOf(window, 'documentOpened')).toHaveLength(1)
})

test('what another start names while this one is still loading is opened beside its own library', async () => {
  desktop = scriptedDesktop({
    args: [library('refs.bib')],
    paths: { userData: at('profile'), temp: folder, app: folder, resources: folder },
  })
  library('other.bib')
  // Fired before the start has run, so the name has to wait. The order of the windows shows that
  // the program's own library still comes first.
  desktop.fire('secondInstance', { args: ['other.bib'], cwd: folder })
  await startForTest(desktop)
  expect(desktop.windows().map(window => window.file)).toEqual([at('refs.bib'), at('other.bib')])
})

test('a file that was opened once opens again from the recent ones, whatever its name', async () => {
  const { window } = await run()
  // A file handed over by the desktop is not held to the .bib rule that arguments are, so refs.txt
  // opens as a library.
  desktop.fire('openFile', library('refs.txt'))
  expect(window.title).toBe('refs.txt — Quireworks')
})

test('a library that was left unsaved opens as it was, also when it is the one asked for', async () => {
  await runEdited('@misc{a, title = {\xe9}}', '中')
  await open('other.bib')
  // This event makes the program write its unsaved libraries to the profile. other.bib has no
  // changes, so the next start must not bring it back.
  desktop.fire('endangered', undefined)
  // Half a JSON object beside the good copy: it has to be set aside under another name and
  // reported, without keeping the other copy from opening.
  writeFileSync(at('profile/unsaved/damaged.json'), '{')

  // `desktop.paths` is read before the assignment, so the second program gets the profile of the
  // first and finds the unsaved copies there.
  desktop = scriptedDesktop({ args: [at('refs.bib')], paths: desktop.paths })
  desktop.answers.push('OK')
  const { store } = await startForTest(desktop)
  const [window, ...rest] = desktop.windows()
  // refs.bib is both left unsaved and asked for as an argument, yet it gets one window, and that
  // window shows the unsaved state rather than the file.
  expect(rest).toEqual([])
  expect(desktop.boxes).toMatchObject([{ message: `Could not open ${at('profile/unsaved/damaged.json.damaged')}` }])
  const { documentId, ...shown } = shownBy(window!)
  expect(shown).toMatchObject({ path: at('refs.bib'), dirty: true, encoding: 'windows1252' })
  // The character doesn't exist in windows1252, which is still the document's encoding. The
  // unsaved copy must therefore keep text that the library file itself could not hold.
  expect(store.itemsOf(documentId)[0]!.stringValueOfField('title')).toBe('中')
})

test('a library that closes soon after a change is let go', async () => {
  const later = Promise.withResolvers<void>()
  // The delay is held by a promise of the test's own, so that the work planned after the change
  // wakes up only once the document is closed.
  vi.spyOn(timers, 'setTimeout').mockReturnValue(later.promise)
  // Named imports from a built-in module don't see a change to its default export until they are
  // synchronized. The same call is needed after restoring, or later tests would keep the stopped
  // timer.
  syncBuiltinESMExports()
  onTestFinished(() => {
    vi.restoreAllMocks()
    syncBuiltinESMExports()
  })
  const report = vi.spyOn(console, 'error')
  const { window, documentId } = await runEdited()
  await ask(window, 'closeDocument', { documentId })
  later.resolve()
  await setImmediate()
  expect(report).not.toHaveBeenCalled()
})

// ---- Saving

test('a file that another program changed is replaced only when the user says so', async () => {
  const { window, documentId } = await runEdited()
  const before = read('refs.bib')
  touch('refs.bib')

  desktop.answers.push('Cancel')
  const cancelled = { documentId, path: at('refs.bib'), cancelled: true }
  expect(await ask(window, 'saveDocument', { documentId })).toEqual(cancelled)
  // Default and cancel both point at index 2, "Cancel", so neither Enter nor Escape can replace
  // the other program's version.
  expect(desktop.boxes).toMatchObject([
    { kind: 'warning', buttons: ['Overwrite', 'Reload from Disk', 'Cancel'], default: 2, cancel: 2 },
  ])
  expect(read('refs.bib')).toBe(before)

  desktop.answers.push('Overwrite')
  expect(await ask(window, 'saveDocument', { documentId })).toEqual({ documentId, path: at('refs.bib') })
  expect(read('refs.bib')).toContain('New')

  // The overwrite has taken over the file's new state, so it must be touched again for the
  // question to come back.
  touch('refs.bib')
  desktop.answers.push('Reload from Disk')
  // A reload counts as a save that did not happen: the answer has `cancelled`, but carries the id
  // of the newly read document, since the old id is no longer the one shown.
  const reloaded = await ask<OpenedDocument>(window, 'saveDocument', { documentId })
  expect(reloaded).toEqual({ ...cancelled, documentId: shownBy(window).documentId })
  expect(reloaded.documentId).not.toBe(documentId)
})

test('a file that changes while the question about its encoding stands is not replaced', async () => {
  const { window, documentId } = await runEdited('@misc{a, title = {\xe9}}', '中')
  // Stands in for the user's answer and changes the file just before giving it, as the index of
  // the button. A check of the disk made only before this question would miss the change and
  // overwrite the file.
  vi.spyOn(desktop, 'message').mockImplementationOnce(async ({ buttons }) => {
    touch('refs.bib')
    return buttons.indexOf('Save Anyway')
  })
  await expect(ask(window, 'saveDocument', { documentId })).rejects.toThrow('changed on disk')
  expect(read('refs.bib', 'latin1')).toContain('\xe9')
})

test('no file of an open library is written to by New or Save As', async () => {
  const { window } = await runEdited()
  const other = await open('other.bib')
  const texts = [read('refs.bib'), read('other.bib')]

  // Both picks name refs.bib, which is open in the first window, while the commands come from the
  // second. The two "OK" answers dismiss the error boxes.
  desktop.picks.push([at('refs.bib')], [at('refs.bib')])
  desktop.answers.push('OK', 'OK')
  await ask(other, 'newDocument')
  desktop.choose('File', 'Save As…')
  await vi.waitFor(() => expect(desktop.boxes).toHaveLength(2))
  expect(desktop.boxes.map(({ message }) => message)).toEqual([
    'Could not create the bibliography',
    'Could not save the document',
  ])
  expect([read('refs.bib'), read('other.bib')]).toEqual(texts)
  expect([window.title, other.title]).toEqual(['refs.bib — Quireworks', 'other.bib — Quireworks'])
})

test('Save As gives the document its new file', async () => {
  const { window, documentId } = await runEdited()
  desktop.picks.push([at('copy.bib')])
  desktop.choose('File', 'Save As…')
  await vi.waitFor(() => expect(window.title).toBe('copy.bib — Quireworks'))
  // The document keeps its id and just moves to the new path, now without unsaved changes.
  // refs.bib is left with the old title.
  expect(shownBy(window)).toMatchObject({ documentId, path: at('copy.bib'), dirty: false })
  expect(read('copy.bib')).toContain('New')
  expect(read('refs.bib')).toContain('Old')
  expect(desktop.recent[0]).toBe(at('copy.bib'))
})

test("the menu's Save first collects what is being typed in all windows of the document", async () => {
  const { window, documentId, itemId } = await runEdited()
  await ask(window, 'openEditor', { documentId, itemId })
  const editor = desktop.focused()!
  const other = await open('other.bib')
  window.focus()
  editor.focus()
  // The commit takes a further turn of the event loop, and "save" must not have been sent by then:
  // a page told too early would save without the text still being typed.
  editor.onCommit = async () => {
    await setImmediate()
    expect(noticesOf(window, 'menuCommand')).toEqual([])
  }
  desktop.choose('File', 'Save')
  await vi.waitFor(() => expect(noticesOf(window, 'menuCommand')).toEqual(['save']))
  // The library window and its entry's editor were each asked once to commit; the window of the
  // other library was left alone.
  expect([window, editor, other].map(({ commits }) => commits)).toEqual([1, 1, 0])
})

// ---- Closing

test('what is still being typed in an editor window is saved by a quit', async () => {
  const { window, store } = await run(library('refs.bib'))
  const { documentId } = shownBy(window)
  const itemId = store.itemsOf(documentId)[0]!.id
  await ask(window, 'openEditor', { documentId, itemId })
  const editor = desktop.focused()!
  // The library has no changes when the quit begins; this commit makes the first one. The question
  // answered with "Save" comes up only if the commit is collected before the program looks for
  // unsaved changes.
  editor.onCommit = async () => {
    await retitle(editor, documentId, itemId, 'Typed')
  }

  desktop.answers.push('Save')
  desktop.quit()
  await vi.waitFor(() => expect(desktop.quitted).toBe(true))
  expect(read('refs.bib')).toContain('Typed')
})

test.each([
  ['Cancel', ['Cancel'], false, 'Old'],
  ["Don't Save", ['Don’t Save'], true, 'Old'],
  ['Save, then Cancel for the changed file', ['Save', 'Cancel'], false, 'Old'],
  ['Save and Overwrite', ['Save', 'Overwrite'], true, 'New'],
])('closing a changed library: %s', async (_what, answers, closes, title) => {
  const { window } = await runEdited()
  // A second answer is for the question about a changed file, so only those rows touch it. With
  // "Save", "Cancel" the save is given up at that question, the window stays and the file still
  // says "Old".
  if (answers.length > 1) touch('refs.bib')
  desktop.answers.push(...answers)
  expect(await window.tryClose()).toBe(closes)
  expect(read('refs.bib')).toContain(title)
  // The library's window is the only one, so closing it also ends the program; when it stays open,
  // so does the program.
  await vi.waitFor(() => expect(desktop.quitted).toBe(closes))
})

test('closing asks about characters that the encoding lacks, and Cancel abandons the quit', async () => {
  const { window } = await runEdited('@misc{a, title = {\xe9}}', '中')
  desktop.answers.push('Save', 'Cancel')
  desktop.quit()
  await vi.waitFor(() => expect(desktop.boxes).toHaveLength(2))
  // One more turn gives a quit that was wrongly carried on the chance to show itself before the
  // check that nothing closed.
  await setImmediate()
  expect(desktop.boxes[1]).toMatchObject({ default: 0, cancel: 2, detail: expect.stringContaining('中') })
  expect([window.destroyed, desktop.quitted]).toEqual([false, false])

  desktop.answers.push('Save', 'Convert to UTF-8')
  expect(await window.tryClose()).toBe(true)
  expect(read('refs.bib')).toContain('中')
})

test('windows of single entries go when their document is read anew', async () => {
  const { window, documentId, itemId } = await runEdited('@misc{a, title = {\xe9}}')
  await ask(window, 'openEditor', { documentId, itemId })
  await ask(window, 'openAnnotation', { documentId, itemId })
  desktop.answers.push('Revert')
  desktop.choose('File', 'Revert to Saved')
  await vi.waitFor(() => expect(desktop.windows()).toEqual([window]))

  const { documentId: next } = shownBy(window)
  await ask(window, 'openEditor', { documentId: next, itemId })
  // No answer is queued: after the revert the document has no changes to lose, so reading it in
  // another encoding asks nothing.
  desktop.choose('File', 'Text Encoding', 'Cyrillic (Windows)')
  await vi.waitFor(() => expect(desktop.windows()).toEqual([window]))
})

test('an entry’s window stays once when its last edit fails, and so does its library', async () => {
  const { window, documentId, itemId } = await runEdited()
  await ask(window, 'openEditor', { documentId, itemId })
  const editor = desktop.focused()!
  const type = (field: string) =>
    ask(editor, 'applyEdit', { documentId, command: { kind: 'setField', itemId, field, value: 'x' } })
  const failing = () => expect(type('')).rejects.toThrow()
  await failing()
  // The failed edit holds the library back before anything is asked about its unsaved title, and
  // brings the entry's window to the front. This uses up the one refusal.
  expect(await window.tryClose()).toBe(false)
  expect(desktop.focused()).toBe(editor)
  // An edit that succeeds arms the refusal again, so the failure after it holds the editor once
  // more.
  await type('Note')
  await failing()
  expect(await editor.tryClose()).toBe(false)
  // This failure follows the refusal with no successful edit between them, so the next attempt to
  // close goes through.
  await failing()
  expect(await editor.tryClose()).toBe(true)
})

test('a window asks only once at a time whether it may close', async () => {
  const { window } = await runEdited()
  desktop.answers.push('Don’t Save')
  // The second attempt is made while the first one's question stands. It is turned down with false
  // at once instead of asking too, which is why one answer is enough.
  expect(await Promise.all([window.tryClose(), window.tryClose()])).toEqual([true, false])
  expect(desktop.boxes).toHaveLength(1)
})

// ---- What windows are told

test('a change reaches the other windows and the menu before it is answered; a failed one does not', async () => {
  const { window, documentId, itemId } = await runEdited()
  await ask(window, 'openAnnotation', { documentId, itemId })
  const notes = desktop.focused()!
  await expect(retitle(notes, documentId, 'nothing', 'x')).rejects.toThrow('Unknown itemId')
  expect(noticesOf(window, 'documentChanged')).toEqual([])

  await retitle(notes, documentId, itemId, 'Newer')
  // Checked without polling: once the edit is answered, the notice has been sent and the menu
  // built. The window that made the change is not told of it.
  expect(noticesOf(window, 'documentChanged')).toEqual([{ documentId }])
  expect(noticesOf(notes, 'documentChanged')).toEqual([])
  expect(editMenu()[0]).toMatch(/^Undo ./)
})

test('undo takes what is being typed as the last change, and tells every window', async () => {
  const { window, store, documentId, itemId } = await runEdited()
  await ask(window, 'openEditor', { documentId, itemId })
  const editor = desktop.focused()!
  // The typed title becomes a change of its own before the undo runs, so the undo takes back
  // "Typed" and leaves "New", not "Old".
  editor.onCommit = async () => {
    await retitle(editor, documentId, itemId, 'Typed')
  }
  desktop.choose('Edit', editMenu()[0]!)
  await vi.waitFor(() => expect(noticesOf(editor, 'documentChanged')).toMatchObject([{ documentId }]))
  expect(store.fieldValue(documentId, itemId, 'Title')).toBe('New')
  // The library window is told twice, of the editor's commit and of the undo. The editor is told
  // of the undo alone, as the commit was its own.
  expect(noticesOf(window, 'documentChanged')).toHaveLength(2)
  expect(editMenu()[1]).toMatch(/^Redo ./)
})

test('a page that is loaded anew gets its library again', async () => {
  const { window } = await run(library('refs.bib'))
  const shown = shownBy(window)
  window.load()
  // The same notice is sent again with the same document id, so unsaved changes and undo steps
  // aren't lost by reading the file anew.
  expect(noticesOf(window, 'documentOpened')).toEqual([shown, shown])
})

test('the menu follows the library window that has the focus', async () => {
  const { window } = await runEdited()
  const other = await open('other.bib')
  expect(editMenu()[0]).not.toMatch(/^Undo/)
  window.focus()
  expect(editMenu()[0]).toMatch(/^Undo/)
  desktop.choose('Window', 'other.bib')
  expect(desktop.focused()).toBe(other)
  desktop.choose('View', 'Columns', 'Month')
  await vi.waitFor(() => expect(noticesOf(other, 'menuToggleColumn')).toEqual(['Month']))
  expect(noticesOf(window, 'menuToggleColumn')).toEqual([])
})

test('a command given in the window of an entry is for that entry, or for its library', async () => {
  const { window, documentId, itemId } = await runEdited()
  const other = await open('other.bib')
  await ask(window, 'openEditor', { documentId, itemId })
  const editor = desktop.focused()!
  // Gives the command from the editor and returns what each window was newly told. The focus is
  // set each time because the command before may have brought the library forward. Windows are
  // matched by position, so the command must not open or close one.
  const choose = async (menu: string, item: string) => {
    editor.focus()
    const before = desktop.windows().map(({ notices }) => notices.length)
    desktop.choose(menu, item)
    const told = () => desktop.windows().map(({ notices }, index) => notices.slice(before[index]))
    await vi.waitFor(() => expect(told().flat()).not.toEqual([]))
    const [atLibrary, atOther, atEditor] = told()
    expect(atOther).toEqual([])
    return { atLibrary, atEditor, front: desktop.focused() }
  }

  expect(await choose('Publication', 'Delete Publication')).toEqual({
    atLibrary: [],
    atEditor: [{ name: 'menuCommand', payload: 'delete' }],
    front: editor,
  })
  // The library carries this out, so it comes to the front and the payload names the entry; its
  // own selection may be a different one. "Find…" goes there too, but without an entry.
  expect(await choose('Publication', 'Duplicate')).toEqual({
    atLibrary: [{ name: 'menuCommand', payload: { command: 'duplicate', itemId } }],
    atEditor: [],
    front: window,
  })
  expect(await choose('Edit', 'Find…')).toEqual({
    atLibrary: [{ name: 'menuCommand', payload: 'find' }],
    atEditor: [],
    front: window,
  })
  editor.focus()
  expect(editMenu()[0]).toMatch(/^Undo/)

  desktop.answers.push('Don’t Save')
  await window.tryClose()
  editor.focus()
  expect(() => desktop.choose('Publication', 'Delete Publication')).toThrow("can't be chosen")
  expect(other.destroyed).toBe(false)
})

test('a command for an entry whose window closes meanwhile is for no other', async () => {
  const { window, documentId, itemId } = await runEdited()
  await ask(window, 'openEditor', { documentId, itemId })
  const editor = desktop.focused()!
  // The editor closes while it is asked to commit, so "delete" has lost its window. Passed on to
  // the library instead, it would act on whatever is selected there.
  editor.onCommit = () => void editor.tryClose()
  desktop.choose('Publication', 'Delete Publication')
  await vi.waitFor(() => expect(editor.destroyed).toBe(true))
  await setImmediate()
  expect(noticesOf(window, 'menuCommand')).toEqual([])
})

// ---- Encodings

test('a file is read again in another encoding after a question, and converted without one', async () => {
  const { window, documentId } = await runEdited('@misc{a, title = {\xe9}}')
  desktop.answers.push('Cancel')
  desktop.choose('File', 'Text Encoding', 'Cyrillic (Windows)')
  await setImmediate()
  expect(desktop.boxes).toMatchObject([{ buttons: ['Re-read', 'Cancel'], default: 1, cancel: 1 }])
  expect(shownBy(window).encoding).toBe('windows1252')

  desktop.answers.push('Re-read')
  desktop.choose('File', 'Text Encoding', 'Cyrillic (Windows)')
  // Read as windows1251, the byte E9 is "й" instead of "é". The document keeps its id, and the
  // unsaved title is gone.
  await vi.waitFor(() => expect(shownBy(window)).toMatchObject({ documentId, encoding: 'windows1251', dirty: false }))
  desktop.choose('File', 'Text Encoding', 'Convert to UTF-8')
  // Converting loses nothing, so it asks nothing and is done at once. The file changes only with
  // the save after it, which leaves the document dirty until then.
  expect(shownBy(window)).toMatchObject({ encoding: 'utf8', dirty: true })
  await ask(window, 'saveDocument', { documentId })
  expect(read('refs.bib')).toContain('й')
})

// ---- Requests

test.each([
  ['url', 'ftp://x', undefined],
  ['url', 'file:///etc/passwd', undefined],
  ['url', ' 10.1000/1\\_82;2-# ', 'https://doi.org/10.1000/1_82;2-%23'],
  ['url', 'MAILTO:a@b.org', 'MAILTO:a@b.org'],
  ['file', '/x/50% off.pdf', '/x/50% off.pdf'],
  ['file', 'file://localhost/x/50%25%20off.pdf', '/x/50% off.pdf'],
  ['file', 'papers/a.pdf', 'papers/a.pdf'],
])('opening the %s “%s”', async (kind, target, opened) => {
  const { window } = await run(library('refs.bib'))
  const answer = await ask(window, 'openExternal', { kind, target })
  expect(answer).toEqual(opened ? { ok: true } : { ok: false, error: 'Unsupported URL scheme' })
  // A relative path counts from the library's folder. A plain path is taken literally, so "50%
  // off" stays as it is, while a file URL is decoded: "50%25%20off" becomes "50% off". A refused
  // target opens nothing.
  expect(desktop.opened).toEqual(opened ? [opened.startsWith('papers') ? at(opened) : opened] : [])
})

test('an attached program starts after a question only', async () => {
  const { window } = await run(library('refs.bib'))
  desktop.answers.push('Cancel', 'Start')
  // The last extension decides, in any case of letters, so "paper.pdf.Desktop" counts as a
  // program. Declining the question is still answered with ok, as it is no error.
  for (const target of ['paper.pdf.Desktop', 'file:///x/paper.jar'])
    expect(await ask(window, 'openExternal', { kind: 'file', target })).toEqual({ ok: true })
  expect(desktop.boxes[0]).toMatchObject({ message: 'Start “paper.pdf.Desktop”?', default: 1 })
  expect(desktop.opened).toEqual(['/x/paper.jar'])
})

test('changed settings are answered whole and act at once', async () => {
  const { window } = await run()
  const update = (patch: Partial<Settings>) => ask<Settings>(window, 'updateSettings', { patch })
  await update({ activeBottomFork: 'Mine', columns: ['title', 'Volume'] })
  // Setting a member to undefined removes it from the record, not just its value: `toHaveProperty`
  // would still find a member that holds undefined.
  expect(await update({ activeBottomFork: undefined })).not.toHaveProperty('activeBottomFork')
  expect(JSON.parse(read('profile/settings.json'))).not.toHaveProperty('activeBottomFork')
  expect(JSON.stringify(desktop.menu)).toContain('"Volume"')
})

test('filing tells which files could not be moved', async () => {
  const { window, documentId, itemId } = await runEdited()
  await ask(window, 'updateSettings', { patch: { rezazuFolder: at('files') } })
  await ask(window, 'addAttachment', { documentId, itemId, paths: [library('x.pdf')] })
  // The entry keeps its link while the file is gone, so the move fails for this one attachment.
  rmSync(at('x.pdf'))
  desktop.answers.push('Consolidate', 'OK')
  await ask(window, 'consolidateLinkedFiles', { documentId })
  // The first box was the question, this one is the report. It names the entry by its cite key
  // "a", and the rest of the text may hold no opening brace.
  expect(desktop.boxes[1]).toMatchObject({ kind: 'warning', detail: expect.stringMatching(/^1 problem:\na: [^{]+$/) })
})
