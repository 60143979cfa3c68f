/*
 * Tries the drawn menus, boxes and file dialog in a real browser, with real keys and clicks. The
 * source of drawDesktop is put into a blank page before it loads, and the page's `ask` is answered
 * here: menu choices are collected in `chosen`, folder questions are answered from a temporary
 * folder on disk. Tests open a box or dialog through `call`, work it as a user does and only then
 * await its answer. Page, folder and `chosen` are new for each test; the browser is shared.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { findBrowser } from './browser.ts'
import type { DrawnMenu } from './drawing.ts'
import { folderAnswers } from './folders.ts'
import { sourceOf } from './scripts.ts'

const here = import.meta.dirname
const styles = ['base', 'controls', 'dialogs']
  .map(name => readFileSync(join(here, `../renderer/styles/${name}.css`), 'utf8'))
  .join('\n')
/**
 * Text, not a function: it is pasted into the init script below and called there with the page's
 * own `ask`.
 */
const drawDesktop = sourceOf('page/drawn.ts', 'drawDesktop')

/**
 * The ids are what `chosen` collects, so the expected lists below are read against this table.
 * They don't follow the order of the items.
 */
const bar: DrawnMenu[] = [
  {
    label: 'File',
    items: [
      { id: 1, label: 'Save', shortcut: 'Mod+S' },
      { id: 2, label: 'Print…', shortcut: 'Mod+P', enabled: false },
      { separator: true },
      { label: 'Export', items: [{ id: 3, label: 'BibTeX…' }] },
      { id: 9, label: 'Save As…', shortcut: 'Mod+Shift+S', leads: 'fileDialog' },
    ],
  },
  {
    label: 'Edit',
    items: [
      { id: 4, label: 'Undo', shortcut: 'Mod+Z' },
      { id: 7, label: 'Find', shortcut: 'Mod+F' },
      { id: 5, label: 'Paste', shortcut: 'Mod+V', text: true },
      { id: 6, label: 'Toggle Theme', shortcut: 'Mod+Alt+K', mark: 'check', on: true },
    ],
  },
  { label: 'Help', items: [{ id: 8, label: 'Manual', shortcut: 'F1' }] },
]

let browser: Browser
let page: Page
let folder: string
let chosen: number[]

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findBrowser()!, args: ['--no-sandbox'] })
})
afterAll(() => browser.close())

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'drawn-'))
  chosen = []
  // Dialogs start in the folder of this recent file, which leads them to the temporary folder. The
  // file itself needn't exist.
  const answers = folderAnswers(() => [join(folder, 'old.bib')])
  page = await browser.newPage({ viewport: { width: 900, height: 600 } })
  // Stands in for the main process. A menu choice is only noted down, so nothing is saved, pasted
  // or undone by it.
  await page.exposeFunction('ask', (name: string, question: never) =>
    name === 'menu'
      ? void chosen.push((question as { id: number }).id)
      : answers[name as keyof typeof answers](question),
  )
  // An init script runs before the page's own content, so the menu is set by the time a test
  // touches the page.
  await page.addInitScript(`{
    globalThis.drawn = ${drawDesktop}(ask, ${JSON.stringify({ platform: 'linux', styles })})
    drawn.setMenu(${JSON.stringify(bar)})
  }`)
  // Each request is answered here, so the address below needs no server. The page has one of each
  // kind of place for the keyboard: a text field, a button and an editable paragraph.
  await page.route('**/*', route =>
    route.fulfill({
      contentType: 'text/html',
      body: `<!doctype html><style>${styles}</style><input id="field"><button id="other">x</button><p id="editor" contenteditable>y`,
    }),
  )
  await page.goto('https://page.invalid/')
  // Vitest runs a function returned from beforeEach as the clean-up after the test. Closing the
  // page rejects the calls of dialogs that are still open.
  return async () => {
    await page.close()
    rmSync(folder, { recursive: true })
  }
})

/** Calls the drawn parts as the layer does; the answer comes when the user has chosen. */
const call = (code: string) => page.evaluate(`drawn.${code}`)

test('menu items are chosen by mouse, by keyboard and by shortcut, and give the focus back', async () => {
  await page.setViewportSize({ width: 900, height: 80 }) // less than the menu needs
  // Waits for a frame, so that the page has taken in its new height before the menu opens.
  await page.evaluate('new Promise(requestAnimationFrame)')
  await page.locator('#field').focus()
  await page.getByRole('menuitem', { name: 'File' }).click()
  await page.getByRole('menuitem', { name: 'Export' }).hover()
  await page.getByRole('menuitem', { name: 'BibTeX…' }).click()
  await page.keyboard.press('Alt')
  // Alt leads to the menu bar at File, the right arrow to Edit, and four steps down to its fourth
  // item, Toggle Theme, with id 6.
  for (const key of ['ArrowRight', ...Array(4).fill('ArrowDown'), 'Enter']) await page.keyboard.press(key)
  await page.keyboard.press('Control+s')
  await page.keyboard.press('Control+p')
  // Export's BibTeX… gives 3, the keyboard 6, Control+S 1. Print… is off, yet its shortcut still
  // sends its id, 2.
  await expect.poll(() => chosen).toEqual([3, 6, 1, 2])
  expect(await page.evaluate('document.activeElement.id')).toBe('field')
})

test('a text field keeps its own undo, an editor its search; elsewhere the keys are the menu’s', async () => {
  await page.locator('#field').pressSequentially('abc')
  await page.keyboard.press('Control+z')
  // The browser's own undo has emptied the field, and no 4 for Undo turns up in `chosen` below.
  expect(await page.locator('#field').inputValue()).toBe('')
  await page.locator('#editor').press('Control+f')
  for (const place of ['#field', '#other']) await page.locator(place).press('Control+f')
  await page.locator('#other').press('Control+z')
  // Find comes twice, from the field and the button but not from the editor. Undo comes once, from
  // the button.
  await expect.poll(() => chosen).toEqual([7, 7, 4])
})

test('the key of an item that is off is not the page’s, and keys wait for what the page is doing', async () => {
  // Listens in the capture phase, so it hears a key before the page's elements do. The `busy` mark
  // on the root element is what makes keys wait.
  await page.evaluate(`{
    globalThis.heard = []
    addEventListener('keydown', event => heard.push(event.key), true)
    document.documentElement.dataset.busy = ''
  }`)
  await page.locator('#other').focus()
  for (const key of ['Control+p', 'a', 'Control+s', 'b']) await page.keyboard.press(key)
  // Just the two presses of Control itself have reached the page. The letters wait, and the
  // shortcuts are the menu's.
  expect(await page.evaluate('heard')).toEqual(['Control', 'Control'])
  // `field` is the input: browsers offer elements with an id as globals. It gets the focus before
  // the mark goes, so the waiting letters land there and not on the button where they were typed.
  await page.evaluate(`{
    field.focus()
    delete document.documentElement.dataset.busy
  }`)
  await expect.poll(() => page.locator('#field').inputValue()).toBe('ab')
  expect(chosen).toEqual([2, 1])
  // The waiting letters are now heard as ordinary keys, but p and s never are, though Print… is
  // off.
  expect(await page.evaluate('heard')).toEqual(['Control', 'Control', 'a', 'b'])
})

test('keys that had to wait come one at a time, and what the browser would do on them is done', async () => {
  // Each letter is noted with the value of a counter that a microtask raises afterwards. Keys
  // pressed in one go from a script would share a number; rising numbers show that the page got a
  // turn in between.
  await page.evaluate(`{
    globalThis.heard = []
    globalThis.drawnAnew = 0
    addEventListener('keydown', ({ key }) => {
      if (key.length > 1) return
      heard.push(key + drawnAnew)
      queueMicrotask(() => drawnAnew++)
    })
    document.documentElement.dataset.busy = ''
  }`)
  await page.locator('#other').focus()
  for (const key of ['a', 'b', 'Control+v']) await page.keyboard.press(key)
  // As the menu's Zoom In does, whatever the page is doing.
  const session = await page.context().newCDPSession(page)
  // Modifier 2 is Control. This key is heard at once, with counter 0, although the page is busy,
  // so the first waiting key gets 1.
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: '+', modifiers: 2 })
  expect(await page.evaluate('heard')).toEqual(['+0'])
  await page.evaluate('delete document.documentElement.dataset.busy')
  await expect.poll(() => page.evaluate('heard')).toEqual(['+0', 'a1', 'b2', 'v3'])
  // A key pressed by script makes the browser paste nothing, so Paste is sent to the main process,
  // although its item is marked as one that the browser does by itself.
  await expect.poll(() => chosen).toEqual([5])

  await page.evaluate("document.documentElement.dataset.busy = ''")
  await page.locator('#other').press('d')
  for (const key of ['x', 'Backspace', 'e']) await page.locator('#field').press(key)
  await page.evaluate('delete document.documentElement.dataset.busy')
  // The keys are replayed in the order typed, into what has the focus at the end: d, dx, d again
  // after Backspace, then de. So d gets here too, though it was typed on the button.
  await expect.poll(() => page.locator('#field').inputValue()).toBe('de')
})

test('a held key waits once, and only commands wait for a window that the user has left', async () => {
  const { keyboard } = page
  await page.evaluate("document.documentElement.dataset.busy = ''")
  await page.locator('#other').focus()
  // Repeated downs without an up are what a held key sends. The four repeats are dropped while the
  // page is busy, so one a arrives, not five.
  for (let times = 0; times < 5; times++) await keyboard.down('a')
  await keyboard.up('a')
  await page.evaluate('{ delete document.documentElement.dataset.busy; field.focus() }')
  await expect.poll(() => page.locator('#field').inputValue()).toBe('a')

  await page.evaluate("document.documentElement.dataset.busy = ''")
  await page.locator('#other').focus()
  for (const key of ['b', 'Delete', 'Control+s']) await keyboard.press(key)
  // The blur event stands for the user going to another window. The b and the Delete that were
  // waiting are dropped with it, while Control+S still sends 1.
  await page.evaluate("{ dispatchEvent(new Event('blur')); field.focus() }")
  await page.evaluate('delete document.documentElement.dataset.busy')
  await expect.poll(() => chosen).toEqual([1])
  expect(await page.locator('#field').inputValue()).toBe('a')
})

test('what is typed for a window that the system refuses the keyboard stays where one types', async () => {
  // From here keys are held back, as if another window were about to get the keyboard.
  await call('awaitKeys()')
  await page.locator('#field').focus()
  for (const key of ['a', 'b', 'Backspace', 'c']) await page.keyboard.press(key)
  expect(await page.locator('#field').inputValue()).toBe('')
  // The page still has the keyboard, so there is nothing to hand over. The call also ends the
  // waiting, and the held keys go to the field: a, ab, a, ac.
  expect(await call('keysLeft(false)')).toEqual([])
  await expect.poll(() => page.locator('#field').inputValue()).toBe('ac')
})

test('what is typed while a file dialog is on its way gets there in its order', async () => {
  await page.locator('#field').focus()
  // Save As… leads to a file dialog, so a and b are held from the shortcut on, before anything has
  // asked for the dialog.
  for (const key of ['Control+Shift+S', 'a', 'b']) await page.keyboard.press(key)
  // Not awaited: the call settles when the dialog closes, and the next keys must be typed while it
  // is still on its way.
  const answer = call('saveDialog({ filters: [] })')
  for (const key of 'cdef') await page.keyboard.press(key)
  await expect.poll(() => page.getByLabel('File name').inputValue()).toBe('abcdef')
  expect(await page.locator('#field').inputValue()).toBe('')
  await page.keyboard.press('Escape')
  expect(await answer).toBe(null)
})

test('of the keys with Control the browser keeps those that edit or select text', async () => {
  // Listens in the bubble phase, after the drawn parts have had the key, and notes those whose
  // default action they left to the browser.
  await page.evaluate(`{
    globalThis.kept = []
    addEventListener('keydown', event => event.defaultPrevented || kept.push(event.key))
  }`)
  await page.locator('#field').focus()
  for (const key of ['c', 'Shift+C', 'Shift+Z', 'Shift+ArrowLeft', 'u']) await page.keyboard.press(`Control+${key}`)
  // Copy, redo and selecting by word stay. Control+Shift+C and Control+U are taken from the
  // browser. The filter leaves out the presses of the modifiers themselves.
  expect(await page.evaluate('kept.filter(key => !/Control|Shift/.test(key))')).toEqual(['c', 'Z', 'ArrowLeft'])
})

test('a box answers Enter with its default button and Escape with its cancel button, and holds the keyboard', async () => {
  await page.locator('#field').focus()
  const box = {
    kind: 'warning',
    message: 'Save changes?',
    buttons: ['Save', 'Don’t Save', 'Cancel'],
    default: 0,
    cancel: 2,
  }
  for (const [key, index] of [
    ['Enter', 0],
    ['Escape', 2],
  ] as const) {
    const answer = call(`message(${JSON.stringify(box)})`)
    await page.getByRole('alertdialog').waitFor()
    // The ids at the end show that F1 gets through in each round and Control+S in neither.
    for (const shortcut of ['Control+s', 'F1']) await page.keyboard.press(shortcut)
    // As many steps as there are buttons, to see that Tab doesn't lead out of the box.
    for (let i = 0; i < 3; i++) await page.keyboard.press('Tab')
    // With the focus on Save, Escape must still give 2. The click on plain text would normally
    // take the focus off the button, and the key has to work even so.
    await page.getByRole('button', { name: 'Save', exact: true }).focus()
    await page.getByText('Save changes?').click()
    await page.keyboard.press(key)
    expect(await answer).toBe(index)
  }
  expect(chosen).toEqual([8, 8])
  expect(await page.evaluate('document.activeElement.id')).toBe('field')
})

test('who listens hears what a box warns of, and why a folder can’t be made', async () => {
  const session = await page.context().newCDPSession(page)
  // Reads the accessibility tree, which is what a screen reader gets, and gives the descriptions
  // of the nodes with this role.
  const described = async (role: string) => {
    const { nodes } = await session.send('Accessibility.getFullAXTree')
    return nodes
      .filter(each => each.role?.value === role && each.description?.value)
      .map(each => each.description!.value)
  }
  const box = { kind: 'warning', message: 'Revert?', buttons: ['Revert'], default: 0, cancel: 0 }
  const answer = call(`message(${JSON.stringify({ ...box, detail: 'All changes are lost.' })})`)
  // A second box over the first, which is still unanswered. Only the upper one is in the tree, and
  // Enter answers that one; then the lower one is back.
  const above = call(`message(${JSON.stringify({ ...box, detail: 'It can’t be undone.' })})`)
  await expect.poll(() => described('alertdialog')).toEqual(['It can’t be undone.'])
  await page.keyboard.press('Enter')
  expect(await above).toBe(0)
  expect(await described('alertdialog')).toEqual(['All changes are lost.'])
  await page.keyboard.press('Enter')
  expect(await answer).toBe(0)

  mkdirSync(join(folder, 'taken'))
  // Nobody answers this dialog. Closing the page at the end rejects the call, and the empty catch
  // keeps that from failing the run.
  void call(`openDialog({ title: 'Choose', folder: true })`).catch(() => {})
  await page.getByRole('option', { name: 'taken' }).waitFor()
  await page.getByRole('button', { name: 'New Folder' }).click()
  // The first name exists already, the second has a separator in it. Filtering the alert by name
  // waits for this round's message and not the one before.
  for (const name of ['taken', 'not/there']) {
    await page.getByRole('textbox', { name: 'New Folder' }).fill(name)
    await page.keyboard.press('Enter')
    const reason = page.getByRole('alert').filter({ hasText: name })
    await reason.waitFor()
    expect(await described('textbox')).toEqual([await reason.textContent()])
  }
})

test('with forced colours the chosen file stands out, also when something else has the keyboard', async () => {
  writeFileSync(join(folder, 'a.bib'), '')
  writeFileSync(join(folder, 'b.bib'), '')
  await page.emulateMedia({ forcedColors: 'active' })
  void call(`openDialog({ title: 'Open' })`).catch(() => {})
  const look = (name: string) =>
    page.getByRole('option', { name }).evaluate(row => {
      const { backgroundColor, outline } = getComputedStyle(row)
      return [backgroundColor, outline]
    })
  await page.getByRole('option', { name: 'a.bib' }).click()
  // Moves the pointer away, so that a hover style can't be what sets the row apart.
  await page.mouse.move(0, 0)
  const [filled, edged] = await look('a.bib')
  const [plain, bare] = await look('b.bib')
  expect(filled).not.toBe(plain)
  // With the keyboard in the text box the outline must stay as it was, and still differ from that
  // of a row not chosen.
  await page.getByRole('textbox', { name: 'Folder' }).focus()
  expect((await look('a.bib'))[1]).toBe(edged)
  expect(edged).not.toBe(bare)
})

test('a box that comes by itself takes nothing that was meant for something else', async () => {
  const box = { kind: 'question', message: 'Change it?', buttons: ['Yes', 'No'], default: 0, cancel: 1, unasked: true }
  // Box and keys go in one script, so the keys surely come within the first half second.
  // dispatchEvent gives false when a key was stopped: none of the two passes through, and the box
  // is still there. The last expression is what evaluate returns.
  const left = await page.evaluate(`
    globalThis.answer = drawn.message(${JSON.stringify(box)})
    const { shadowRoot } = [...document.documentElement.children].find(each => each.shadowRoot)
    const press = key => new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
    const passed = ['Enter', 'Escape'].filter(key => shadowRoot.activeElement.dispatchEvent(press(key)))
    ;[passed.length, shadowRoot.querySelectorAll('[role=alertdialog]').length]`)
  expect(left).toEqual([0, 1])
  const yes = page.getByRole('button', { name: 'Yes' })

  // The end of a word that is being typed, a key held down, and the second click on a box before this one.
  await page.waitForTimeout(550)
  // The first half second is over, but Enter directly after other typing must not answer either.
  await page.keyboard.type('word')
  await page.keyboard.press('Enter')
  await page.waitForTimeout(550)
  const session = await page.context().newCDPSession(page)
  const enter = { key: 'Enter', code: 'Enter', text: '\r', windowsVirtualKeyCode: 13 }
  // A down with autoRepeat set is what a held key sends; by itself it must not press the button.
  await session.send('Input.dispatchKeyEvent', { type: 'keyDown', autoRepeat: true, ...enter })
  await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...enter })
  const { x, y } = (await yes.boundingBox())!
  await page.mouse.move(x + 5, y + 5)
  // A click count of 2 makes this the second half of a double click, whose first half went
  // elsewhere.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  expect(await yes.count()).toBe(1)

  // After a pause with no typing, a fresh Enter counts and gives the default button, 0.
  await page.waitForTimeout(550)
  await page.keyboard.press('Enter')
  expect(await page.evaluate('answer')).toBe(0)
})

test('files are opened by filter, by typed path and several at once', async () => {
  for (const name of ['a.bib', 'Übung zwei.bib', 'note.txt', '.hidden.bib']) writeFileSync(join(folder, name), '')
  const filters = [
    { name: 'BibTeX', extensions: ['bib'] },
    { name: 'All Files', extensions: ['*'] },
  ]
  const open = (more = {}) => call(`openDialog(${JSON.stringify({ title: 'Open', filters, ...more })})`)

  const first = open()
  await page.getByRole('option', { name: 'a.bib' }).waitFor()
  // note.txt is left out by the BibTeX filter and .hidden.bib because it is hidden. Übung zwei.bib
  // is the last row, which End then reaches.
  expect(await page.getByRole('option').locator('.tq-chooser__name').allTextContents()).toEqual([
    'a.bib',
    'Übung zwei.bib',
  ])
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  expect(await first).toEqual([join(folder, 'Übung zwei.bib')])

  const second = open({ multiple: true })
  await page.getByRole('combobox').selectOption('All Files')
  await page.getByRole('option', { name: 'a.bib' }).click()
  // Control adds to the choice instead of replacing it.
  await page.getByRole('option', { name: 'note.txt' }).click({ modifiers: ['Control'] })
  await page.getByRole('button', { name: 'Open' }).click()
  expect(await second).toEqual([join(folder, 'a.bib'), join(folder, 'note.txt')])

  const third = open()
  await page.getByRole('option', { name: 'a.bib' }).waitFor()
  // A bare name is looked up in the folder shown. A typed file is opened although the filter in
  // force doesn't list it.
  await page.getByRole('textbox', { name: 'Folder' }).fill('note.txt')
  await page.keyboard.press('Enter')
  expect(await third).toEqual([join(folder, 'note.txt')])
})

test('a new name gets its extension, and a file is replaced only when the user agrees', async () => {
  mkdirSync(join(folder, 'sub'))
  writeFileSync(join(folder, 'sub', 'other.bib'), '')
  writeFileSync(join(folder, 'old.bib'), '')
  const save = () =>
    call(
      `saveDialog(${JSON.stringify({ title: 'Save As', defaultPath: join(folder, 'old.bib'), filters: [{ name: 'BibTeX', extensions: ['bib'] }] })})`,
    )

  const replaced = save()
  await page.getByRole('option', { name: 'old.bib' }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('alertdialog').waitFor()
  // Escape closes just the question about replacing. The dialog under it stays open, so Save can
  // ask again.
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Replace' }).click()
  expect(await replaced).toBe(join(folder, 'old.bib'))

  const fresh = save()
  await page.getByRole('option', { name: 'old.bib' }).waitFor()
  const name = page.getByRole('textbox', { name: 'File name' })
  await name.fill('neue Liste')
  await page.getByRole('option', { name: 'sub' }).dblclick()
  // other.bib is there for this: once it shows, the list has moved to `sub`, and the new folder
  // will be made in there.
  await page.getByRole('option', { name: 'other.bib' }).waitFor()
  await page.getByRole('button', { name: 'New Folder' }).click()
  // Typed without choosing a field first, so the box for the name must have taken the focus by
  // itself.
  await page.keyboard.type('Größe 2')
  await page.keyboard.press('Enter')
  await expect
    .poll(() => page.getByRole('textbox', { name: 'Folder' }).inputValue())
    .toBe(join(folder, 'sub', 'Größe 2'))
  // The typed name outlasts both changes of folder.
  expect(await name.inputValue()).toBe('neue Liste')
  // The folder in this path doesn't exist. That gives an alert and leaves the dialog open for
  // another name.
  await name.fill('missing/neue Liste')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').waitFor()
  await name.fill('Liste')
  await page.keyboard.press('Enter')
  // Liste has no extension and gets the filter's, bib.
  expect(await fresh).toBe(join(folder, 'sub', 'Größe 2', 'Liste.bib'))

  const picked = call(`openDialog({ title: 'Choose', folder: true })`)
  // Leads the list to the test's folder, wherever it has opened.
  await page.getByRole('textbox', { name: 'Folder' }).fill(folder)
  await page.keyboard.press('Enter')
  await page.getByRole('option', { name: 'sub' }).click()
  await page.getByRole('button', { name: 'Choose' }).click()
  expect(await picked).toEqual([join(folder, 'sub')])
})
