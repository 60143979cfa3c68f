// A small program over the layer (fixture/), met from outside: in its windows and by its processes.
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { closes, launchProgram, startProgram, type Program } from '../../test/program.ts'
import type { Port } from './port.ts'

/**
 * Type only, with no value in the test process: `desktop` is a global of the page, so it can be
 * used just in functions that `evaluate` carries there.
 */
declare const desktop: Port
const main = fileURLToPath(new URL('fixture/program.ts', import.meta.url))

/**
 * Shared by the tests of the first block, which run in order on one program. Tests that start
 * their own program hand `own.page` to `call` instead, and leave these two alone.
 */
let program: Program
let page: Page

/**
 * The default for `from` is read at each call, so calls follow `page` when it is set anew after a
 * browser restart. Operation and request travel as one tuple, because `evaluate` takes a single
 * argument.
 */
const call = (operation: string, request?: unknown, from = page) =>
  from.evaluate(([operation, request]) => desktop.call(operation, request), [operation, request] as const)
/** For calls that wait for an answer in the window. */
const send = (operation: string, request?: unknown) =>
  page.evaluate(
    ([operation, request]) => {
      // The promise is dropped on purpose: `evaluate` comes back while the box is still open, and
      // the test can then press the key that answers it. Returning the promise would leave both
      // waiting for each other. The answer shows up later in the window's title, as JSON.
      void desktop.call(operation, request).then(answer => (document.title = JSON.stringify(answer)))
    },
    [operation, request] as const,
  )
const answered = (answer: unknown) => expect.poll(() => page.title()).toBe(JSON.stringify(answer))
/**
 * Adds up what several polls bring, which relies on `record` giving an entry only once. The sum
 * must equal `entries` in content and order, so a stray entry that comes before the last expected
 * one makes it fail.
 */
async function recorded(...entries: unknown[]) {
  const found: unknown[] = []
  const more = async () => {
    found.push(...((await call('record')) as unknown[]))
    return found
  }
  await expect.poll(more).toEqual(entries)
}
/**
 * Looser than `recorded`: each poll is looked at by itself and other entries are passed over. They
 * are used up by that, so a later `recorded` in the same test can't count on them.
 */
const heardOf = (entry: string) => expect.poll(() => call('record')).toContain(entry)
const lives = (pid: number) => {
  try {
    // Signal 0 is not delivered; it only checks that the process can be signalled. For a pid that
    // is gone, `kill` throws, which becomes false below.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
/**
 * Asks the browser itself for its process id, so this has to be called while the browser still
 * runs. The list holds its helper processes too, and only the entry of type `browser` is the main
 * one.
 */
async function browserProcess({ browser }: Program) {
  const session = await browser.newBrowserCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  return processInfo.find(each => each.type === 'browser')!.id
}

describe('one program', () => {
  beforeAll(async () => {
    program = await startProgram({ main })
    page = program.page
  })
  // The last test of the block stops the program as well, so `stop` has to bear being called a
  // second time.
  afterAll(() => program.stop())
  // Empties the record, so that entries left by one test don't count in the next.
  beforeEach(() => call('record'))

  it('carries byte arrays, undefined members and large answers', async () => {
    const seen = await page.evaluate(async () => {
      // Plain JSON would lose all three: it drops `kept`, turns the undefined in the list into
      // null, and makes an object with number keys of the byte array. 0 and 255 are the ends of a
      // byte's range.
      const sent = { kept: undefined, list: [undefined, { bytes: new Uint8Array([0, 255]) }] }
      const small = (await desktop.call('echo', sent)) as typeof sent
      const large = (await desktop.call('big', 3e6)) as { text: string; bytes: Uint8Array }
      return [Object.keys(small), small.list[0], [...small.list[1]!.bytes], large.text.length, large.bytes[2_999_999]]
    })
    expect(seen).toEqual([['kept', 'list'], undefined, [0, 255], 3e6, 7])
  })

  it('answers failures with their message, and only what is registered', async () => {
    const failure = (operation: string) =>
      page.evaluate(
        operation => desktop.call(operation).catch((error: Error) => [error.name, error.message]),
        operation,
      )
    expect(await failure('fail')).toEqual(['Error', 'It cannot be done.'])
    // Plain objects inherit a member `constructor`, so a bare lookup by name would find a function
    // here although nobody registered one.
    expect(await failure('constructor')).toEqual(['Error', 'There is no operation “constructor”.'])
  })

  it('hears only the page itself', async () => {
    await page.evaluate(() => document.body.append(document.createElement('iframe')))
    const frame = page.frames()[1]!
    // The names are read inside the frame, and `getOwnPropertyNames` also lists those that are not
    // enumerable. A helper of the port that leaked into the frame would show by its prefix.
    expect(
      await frame.evaluate(() => Object.getOwnPropertyNames(globalThis).filter(name => /^__|^desktop/.test(name))),
    ).toEqual([])
    // A later test looks for `iframe` and needs to find just its own.
    await page.evaluate(() => document.querySelector('iframe')!.remove())
  })

  it('keeps its page when a link is clicked', async () => {
    const address = page.url()
    for (const link of ['#web', '#mail', '#outside', '#blank']) await page.click(link)
    await expect
      .poll(() => program.opened())
      .toEqual(['https://example.org/', 'mailto:a@example.org', 'https://example.org/outside'])
    // Still one window, at the address it had before the clicks.
    expect(program.pages().map(each => each.url())).toEqual([address])
  })

  it('opens outside what the user presses in a frame, and nothing else', async () => {
    // The list keeps the addresses of earlier tests, so the new one is compared as an addition to
    // it.
    const opened = await program.opened()
    const link = '<a target=_blank href="https://example.org/pressed">x</a>'
    // The frame has two ways to open a window: a link that waits for a press, and a script that
    // calls `open` while loading, with no press at all. The second address must not turn up.
    const body = `${link}<script>open('https://example.org/unasked')</script>`
    await page.context().route('https://frame.test/', route => route.fulfill({ contentType: 'text/html', body }))
    await page.evaluate(() => {
      const frame = Object.assign(document.createElement('iframe'), { src: 'https://frame.test/' })
      // Scripts may run, but `allow-popups` is not granted, so the browser by itself would open no
      // window even for the pressed link.
      frame.setAttribute('sandbox', 'allow-scripts')
      document.body.append(frame)
    })
    await page.frameLocator('iframe').getByRole('link').click()
    await expect.poll(() => program.opened()).toEqual([...opened, 'https://example.org/pressed'])
    await page.evaluate(() => document.querySelector('iframe')!.remove())
  })

  it('runs a menu item by mouse and by its shortcut', async () => {
    await page.getByRole('menuitem', { name: 'File' }).click()
    await page.getByRole('menuitem', { name: /^Greet/ }).click()
    await recorded('greet')
    // The first `recorded` has used up the entry of the mouse click, so the next `greet` can only
    // come from the shortcut.
    await page.keyboard.press('Control+g')
    await recorded('greet')
  })

  it('forgets a recent file when it was chosen in vain', async () => {
    // The first path is expected to lead nowhere, while `main` is a file that exists. The one used
    // last stands first in the menu, so `/gone.bib` is the last of the two.
    for (const path of ['/gone.bib', main]) await call('used', path)
    const files = page.getByRole('menuitem', { name: /^\/.*(gone.bib|program.ts)$/ })
    const open = async () => {
      await page.getByRole('menuitem', { name: 'File' }).click()
      await page.getByRole('menuitem', { name: 'Open Recent' }).hover()
    }
    await open()
    await expect.poll(() => files.count()).toBe(2)
    await files.last().click()
    await recorded('/gone.bib')
    await open()
    // Choosing `/gone.bib` still reported its path, but took it off the menu; `main` is what
    // remains.
    await expect.poll(() => files.count()).toBe(1)
    await files.click()
    await recorded(main)
  })

  it.each([
    ['Enter', 0],
    ['Escape', 2],
  ])('answers a box by %s', async (key, button) => {
    await send('ask', { kind: 'warning', message: 'Save?', buttons: ['Save', 'Drop', 'Cancel'], default: 0, cancel: 2 })
    // `send` doesn't wait for the box, so a key pressed before it is there would go to the page.
    await page.getByRole('alertdialog').waitFor()
    await page.keyboard.press(key)
    await answered(button)
  })

  it('takes a new file name, blanks and umlauts included', async () => {
    const path = join(program.profile, 'Meine Bücher.bib')
    await send('save', { title: 'Save', defaultPath: path, filters: [{ name: 'BibTeX', extensions: ['bib'] }] })
    // The field shows the bare name, yet the answer below is the whole path: the folder comes from
    // `defaultPath` and must not get lost.
    await expect.poll(() => page.getByLabel('File name').inputValue()).toBe('Meine Bücher.bib')
    await page.keyboard.press('Enter')
    await answered(path)
  })

  it('tells the path of a dropped file', async () => {
    const path = join(program.profile, 'Ä b.pdf')
    await writeFile(path, '')
    const session = await page.context().newCDPSession(page)
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await session.send('Input.dispatchDragEvent', {
        type,
        x: 200,
        y: 200,
        data: { items: [], files: [path], dragOperationsMask: 1 },
      })
    await expect.poll(() => page.title()).toBe(path)
  })

  it('sends what is being typed before it goes on', async () => {
    await page.fill('#text', 'half a word')
    expect(await call('commit')).toEqual(['half a word'])
  })

  it('copies a text for word processors and for plain fields', async () => {
    await call('copy', { text: 'In vivo', html: '<i>In</i> vivo', rtf: '{\\rtf1 {\\i In} vivo}' })
    const copied = await page.evaluate(async () => {
      const [item] = await navigator.clipboard.read()
      return Promise.all(['text/plain', 'text/html'].map(async kind => (await item!.getType(kind)).text()))
    })
    // The browser may add attributes or wrap the HTML that it puts on the clipboard, so only the
    // marked-up words are matched, while the plain text must be exact.
    expect(copied).toEqual(['In vivo', expect.stringMatching(/<i\b.*>In<\/i> vivo/)])
  })

  it('opens and closes the developer tools on one key', async () => {
    const session = await program.browser.newBrowserCDPSession()
    const tools = async () => {
      const { targetInfos } = await session.send('Target.getTargets')
      return targetInfos.filter(({ url }) => url.startsWith('devtools:')).length
    }
    // Two rounds, so that a key that works only once, or a state that is wrong after closing,
    // would show.
    for (const open of [1, 0, 1, 0]) {
      await page.keyboard.press('F12')
      await expect.poll(tools).toBe(open)
    }
  })

  it('answers a question as cancelled when its window closes', async () => {
    const window = await program.nextPage(() => call('open', 'Asking'))
    await send('ask', { kind: 'question', message: 'Really?', buttons: ['Yes', 'No'], default: 0, cancel: 1 })
    await window.getByRole('alertdialog').waitFor()
    await closes(window, window.close({ runBeforeUnload: true }))
    // Closing the window gives the index of `cancel`, here 1. The answer arrives in `page`, which
    // asked, although the box stood in the other window.
    await answered(1)
  })

  it('gives a window that has become too small its least size', async () => {
    const session = await page.context().newCDPSession(page)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    const size = async () => {
      const { bounds } = await session.send('Browser.getWindowForTarget')
      return [bounds.width, bounds.height]
    }
    await session.send('Browser.setWindowBounds', { windowId, bounds: { width: 300, height: 500 } })
    // Each side counts by itself: the width of 300 is raised to 450, and the height of 500 is
    // large enough and stays.
    await expect.poll(size).toEqual([450, 500])
  })

  it('opens further windows; each keeps its port when it is loaded anew', async () => {
    const second = await program.nextPage(() => call('open', 'Second'))
    const third = await program.nextPage(() => call('open', 'Third'))
    expect(await second.title()).toBe('Second')
    expect(await third.getAttribute('body', 'data-greeting')).toBe('Hello Third')
    await call('keep', true)
    await third.fill('#text', 'half a word')
    // The wait for `load` starts before the key is pressed; the other way round, a quick reload
    // could be missed.
    await Promise.all([third.waitForEvent('load'), third.keyboard.press('Control+r')])
    expect(await call('echo', 'again', third)).toBe('again')
    await recorded('half a word') // no question was asked

    // The window's close button, and the answer Stay.
    await third.close({ runBeforeUnload: true })
    await third.getByRole('button', { name: 'Stay' }).click()
    expect(await call('echo', 'stays', third)).toBe('stays')
    await third.keyboard.press('Control+w')
    await closes(third, third.getByRole('button', { name: 'Leave' }).click())
    // One `closing` for each attempt: the close button, answered by Stay, and Control+w, answered
    // by Leave. Only the second goes on to `last words` and `closed`.
    await recorded('closing', 'closing', 'last words', 'closed')
    await call('keep', false)
    await closes(second, second.keyboard.press('Control+w'))
    await heardOf('closed')
  })

  it('gives the window that a command brings forward what is typed at once', async () => {
    const second = await program.nextPage(() => call('open', 'Second'))
    for (const window of [page, second]) await window.fill('#text', '')
    // Before anything is done: unseen windows keep the keyboard.
    program.process.kill('SIGSTOP')
    // The keys go to `second` while the program is stopped, so it can't have brought `page`
    // forward yet. Once it runs again, they must take effect there in their order: a, b, Backspace
    // and c leave `ac`, and `second` stays empty.
    for (const key of ['Control+f', 'a', 'b', 'Backspace', 'c']) await second.keyboard.press(key)
    program.process.kill('SIGCONT')
    await expect.poll(() => page.inputValue('#text')).toBe('ac')
    expect(await second.inputValue('#text')).toBe('')
    await second.close({ runBeforeUnload: true })
    await heardOf('closed')
  })

  it('closes the window in front, also after another has used the clipboard', async () => {
    const second = await program.nextPage(() => call('open', 'Second'))
    // So the browser tells a page that is to believe it has the focus.
    await page.evaluate(() => desktop.withFocus(async () => void dispatchEvent(new Event('focus'))))
    await closes(second, second.keyboard.press('Control+w'))
    await heardOf('closed')
  })

  it('has its menu before the page has loaded', async () => {
    const window = await program.nextPage(() => call('open', 'Early'))
    // An init script runs at the next load, before the page's own scripts, hence the reload below.
    // The key thus comes at the earliest moment a page can send one.
    await window.addInitScript(() => dispatchEvent(new KeyboardEvent('keydown', { key: 'g', ctrlKey: true })))
    await Promise.all([window.waitForEvent('load'), window.keyboard.press('Control+r')])
    await heardOf('greet')
    await closes(window, window.keyboard.press('Control+w'))
    await heardOf('closed')
  })

  it('keeps the keys of the browser from it', async () => {
    for (const key of ['Control+n', 'Control+t', 'Control+Shift+n']) await page.keyboard.press(key)
    // A round trip to the program before the windows are counted.
    await call('echo')
    expect(program.pages()).toHaveLength(1)
  })

  it('hands a second start to the first', async () => {
    await call('record')
    const { ended } = launchProgram({ main, args: ['a b.bib'], cwd: '/usr', profile: program.profile })
    expect(await ended).toBe(0)
    // The folder is handed over with the arguments, since `b.bib` alone means nothing without the
    // folder of the second start.
    await recorded({ args: ['a b.bib'], cwd: '/usr' })
  })

  it('hears of a second start once, however busy it was', async () => {
    program.process.kill('SIGSTOP')
    const { ended } = launchProgram({ main, args: ['b.bib'], cwd: '/usr', profile: program.profile })
    // Longer than a short time limit would last, but far below `PATIENCE_MS`. The second start can
    // connect and write while the first is stopped; if it gave up and tried again, the first would
    // find the message twice.
    await sleep(5000)
    program.process.kill('SIGCONT')
    expect(await ended).toBe(0)
    await recorded({ args: ['b.bib'], cwd: '/usr' })
  })

  it('brings the windows back when the browser is killed', async () => {
    await program.nextPage(() => call('open', 'Second'))
    process.kill(await browserProcess(program), 'SIGKILL')
    await program.reconnect()
    // The old page belonged to the killed browser. `call` uses the new one from here on.
    page = program.page
    await expect.poll(() => program.pages().length).toBe(2)
    expect(await call('echo', 'back')).toBe('back')
    // Null as long as the process has not exited: the program outlived its browser and was not
    // started anew.
    expect(program.process.exitCode).toBe(null)
  })

  it('ends its browser when it ends', async () => {
    const pid = await browserProcess(program)
    await program.stop()
    // Checked without polling: the browser must be gone by the time `stop` comes back. This test
    // stands last because it ends the program that the block shares.
    expect(lives(pid)).toBe(false)
  })
})

it('leaves no browser when it is killed, and starts again at once', async () => {
  const killed = await startProgram({ main })
  const pid = await browserProcess(killed)
  // SIGKILL can't be caught, so the program has no chance to end its browser or remove its socket
  // file. `takeLock` copes with such a file: listening fails, connecting is refused, it deletes
  // the file and tries again.
  killed.process.kill('SIGKILL')
  const next = await startProgram({ main, profile: killed.profile })
  expect(await next.page.title()).toBe('First')
  await next.stop()
  await killed.stop()
  await expect.poll(() => lives(pid), { timeout: 5000 }).toBe(false) // the system clears up after the dead
})

it('waits some seconds at most for a window that doesn’t come, with its keys and with other windows', async () => {
  const own = await startProgram({ main })
  const session = await own.page.context().newCDPSession(own.page)
  const drawn = Promise.withResolvers<string>()
  // Has to be in place before `Runtime.enable`, which reports the contexts that already exist. The
  // layer's code runs in a context named `desktop`, with globals apart from the page's, so `open`
  // must be replaced there.
  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name === 'desktop') drawn.resolve(context.uniqueId)
  })
  await session.send('Runtime.enable')
  const expression = 'globalThis.kept = open; open = () => (open = kept)' // the next one only
  await session.send('Runtime.evaluate', { expression, uniqueContextId: await drawn.promise })
  await call('open', 'Never', own.page)
  await own.page.locator('#text').press('a')
  await own.nextPage(() => call('open', 'Later', own.page))
  // The letter pressed during the wait was held back, not lost: it ends up in the old window, in
  // front of the `words` that the field held.
  expect(await own.page.inputValue('#text')).toBe('awords')
  await own.stop()
})

it('opens a window at once after one that was closed while it loaded', async () => {
  const own = await startProgram({ main })
  await (await own.nextPage(() => call('open', 'Gone', own.page))).close()
  const next = own.nextPage(() => call('open', 'Next', own.page))
  // The loser of the race is a text, so a window that doesn't come fails by a readable comparison
  // and not by the test's own time limit.
  expect(await Promise.race([next.then(page => page.title()), sleep(4000, 'none for 4 s')])).toBe('Next')
  await own.stop()
})

it('names a profile folder that cannot be written', async () => {
  // A folder below a file can't be made, whatever rights the user has, so this fails for an
  // administrator too.
  const profile = join(main, 'profile')
  const { ended, output } = launchProgram({ main, profile })
  expect(await ended).toBe(1)
  expect(output()).toBe(`Fixture keeps its settings in the folder ${profile}, which can't be written.\n`)
})

it('says what to install when there is no browser', async () => {
  const { ended, output } = launchProgram({ main, env: { QUIREWORKS_BROWSER: '/missing' } })
  expect(await ended).toBe(1)
  // The dot doesn't match a line break, so the reason, the advice and the name of the variable
  // must stand together in the first line.
  expect(output()).toMatch(/^No browser found .* install Chromium.* QUIREWORKS_BROWSER/)
})
