// The desktop over an installed browser: joins windows, menu, boxes and the system's own services.
import { spawn } from 'node:child_process'
import { accessSync, constants, mkdirSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { findBrowser, NO_BROWSER, snapFolder } from './browser.ts'
import type { Desktop, DesktopWindow, MenuItem } from './desktop.ts'
import type { DialogTexts, Drawn } from './drawing.ts'
import { folderAnswers, isThere } from './folders.ts'
import { takeLock } from './instance.ts'
import { drawnMenu, type MenuActions } from './menu.ts'
import { pageServer } from './pages.ts'
import { recentFiles } from './recent.ts'
import { pageScripts } from './scripts.ts'
import { appSignals } from './signal.ts'
import { Stage } from './stage.ts'
import * as system from './system.ts'
import { settingsFolder } from './userFolders.ts'

export interface DesktopOptions {
  name: string
  version: string
  /** The program's folder, and the one with its data. */
  app: string
  resources: string
  /** The built pages: `index.html` is what every window of the program shows. */
  pages: string
  /** The content-security policy that the pages are sent with. */
  rules: string
  /** The stylesheet of menus, boxes and the file dialog. */
  styles: string
  /** The SVG file that the system shows for the windows. */
  icon: string
  /** Those texts of the file dialog that the program has in the user's language, as it is by then. */
  texts?: () => Promise<Partial<DialogTexts>>
}

const platform = process.platform as Desktop['platform']
const headless = platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY

/** Signals so close together are one: npm passes on the Ctrl+C that the terminal has sent to us as well. */
const SAME_MOMENT_MS = 500

/** Ends the process. By itself that waits for all file calls and threads, and a disk may never answer one. */
function exit(): never {
  if (process.getActiveResourcesInfo().some(kind => /^(FSReq|MessagePort)/.test(kind))) {
    // It ends by the error as soon as there is no such process.
    const watch = `
      setInterval(() => process.kill(${process.pid}, 0), 100)
      setTimeout(() => process.kill(${process.pid}, 'SIGKILL') && process.exit(), 5000)`
    spawn(process.execPath, ['-e', watch], { detached: true, stdio: 'ignore', windowsHide: true })
  }
  process.exit()
}

/** The desktop of this process. Nothing shows before `ready`. */
export function createDesktop(options: DesktopOptions): Desktop {
  // A file call to a server that doesn't answer keeps its thread. The first call of all makes them: by itself, four.
  process.env.UV_THREADPOOL_SIZE ??= '32'
  const browser = findBrowser() ?? fail(NO_BROWSER)
  // npm starts programs in the folder of their package; a path is meant from where the command was typed.
  if (process.env.INIT_CWD) process.chdir(process.env.INIT_CWD)
  const userData = resolve(process.env.QUIREWORKS_PROFILE || join(settingsFolder(), options.name))
  try {
    mkdirSync(userData, { recursive: true, mode: 0o700 })
    accessSync(userData, constants.W_OK)
  } catch {
    fail(`${options.name} keeps its settings in the folder ${userData}, which can't be written.`)
  }
  const snap = snapFolder(browser)
  if (snap) {
    mkdirSync(snap, { recursive: true, mode: 0o700 })
    process.env.TMPDIR = snap // pages to show and large answers go to the browser as files
  }

  const args = process.argv.slice(2)
  const locale = Intl.DateTimeFormat().resolvedOptions().locale
  const events = appSignals()
  const recent = recentFiles(userData)
  const operations = new Map<string, (request: unknown, from: DesktopWindow) => unknown>()
  let quitting: Promise<void> | undefined
  let items: MenuItem[] = []
  let menu: ReturnType<typeof drawnMenu> = { bar: [], choose() {} }
  const questions: Record<string, (request: never) => unknown> = {
    ...folderAnswers(recent.list),
    async menu({ id }: { id: number }) {
      try {
        await menu.choose(id)
      } catch (error) {
        console.error(error)
        inform('error', error instanceof Error ? error.message : String(error))
      }
    },
  }

  const inform = (kind: 'info' | 'error', message: string, detail?: string) =>
    void desktop.message({ kind, message, detail, buttons: ['OK'], default: 0, cancel: 0 })

  const stage = new Stage({
    name: options.name,
    browser,
    profile: join(snap ?? '', userData, 'browser'),
    headless,
    locale,
    serve: pageServer(options.pages, options.rules),
    surroundings: {
      scripts: pageScripts({ platform, styles: options.styles, icon: readFileSync(options.icon, 'utf8') }),
      headless,
      menu: () => menu.bar,
      operation(name, request, from) {
        const answer = operations.get(name)
        if (!answer) throw new Error(`There is no operation “${name}”.`)
        return answer(request, from)
      },
      question: (name, request) => questions[name]!(request as never),
      front: () => stage.byFocus[0],
      focused: window => stage.focused(window),
      openUrl: url => void system.openUrl(url).catch(error => console.error(error.message)),
    },
    emptied() {
      if (!quitting) events.allClosed.fire()
    },
    lost(why) {
      events.endangered.fire()
      fail(why)
    },
  })

  const menuActions: MenuActions = {
    focused: () => stage.byFocus[0],
    windows: () => stage.windows,
    about: () => inform('info', options.name, options.version),
    quit: () => desktop.quit(),
    recentFiles: recent.list,
    async openRecent(path) {
      if (!(await isThere(path))) {
        recent.remove(path)
        desktop.setMenu(items)
      }
      events.openFile.fire(path) // which tells why one that is gone can't be opened
    },
    clearRecent() {
      recent.clear()
      desktop.setMenu(items)
    },
  }

  /** Asks in the given window, else in the one used last, else in one made for the question. */
  async function ask<K extends 'message' | 'openDialog' | 'saveDialog'>(
    kind: K,
    { parent, ...wish }: Parameters<Drawn[K]>[0] & { parent?: DesktopWindow },
  ) {
    const known = stage.windows.find(window => window === parent) ?? stage.byFocus[0]
    if (known && known !== stage.byFocus[0]) known.bringForward()
    const height = kind === 'message' ? 260 : 560
    const window = known ?? stage.open({ width: 560, height, title: options.name, page: 'empty' })
    const texts = kind === 'message' ? undefined : await options.texts?.()
    const answer = await window.ask(kind, { ...wish, texts } as Parameters<Drawn[K]>[0])
    if (!known) await window.tryClose()
    return answer
  }

  async function closeAll() {
    events.beforeQuit.fire()
    // An edit still being typed in one window may belong to the library of another.
    await Promise.all(stage.windows.map(window => window.commitEdits()))
    if (signalled !== undefined) events.endangered.fire() // now with what was being typed
    for (const window of stage.windows) if (!(await window.tryClose())) return
    await end()
  }

  async function end() {
    events.willQuit.fire()
    await stage.close()
    exit()
  }

  let signalled: number | undefined
  function onSignal() {
    const first = signalled === undefined
    if (!first && performance.now() - signalled! < SAME_MOMENT_MS) return
    events.endangered.fire()
    signalled = performance.now()
    // Whoever closes the terminal can still answer questions; the second time, or unseen, nobody does.
    if (first && !headless) desktop.quit()
    else void end()
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, onSignal)
  // A closed terminal takes no more output: that is no reason to end.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

  const desktop: Desktop = {
    name: options.name,
    version: options.version,
    platform,
    args,
    paths: { userData, temp: tmpdir(), app: options.app, resources: options.resources },
    locale: () => locale,
    lock: () => takeLock(userData, { args, cwd: process.cwd() }, start => events.secondInstance.fire(start)),
    async ready() {
      if (headless) console.log('There is no display: the windows are drawn unseen.')
      await stage.start()
    },
    registerScheme: scheme => system.registerScheme(scheme, options.icon),
    addRecent(path) {
      recent.add(path)
      desktop.setMenu(items)
    },
    quit() {
      quitting ??= closeAll().finally(() => (quitting = undefined))
    },
    on: (event, listener) => events[event].add(listener),

    openWindow(settings) {
      const window = stage.open(settings)
      window.bringForward()
      return window
    },
    windows: () => [...stage.windows],
    focused: () => stage.byFocus[0],
    handle: (operation, answer) => void operations.set(operation, answer),

    message: async box => (await ask('message', box)) ?? box.cancel,
    openDialog: async wish => (await ask('openDialog', wish)) ?? [],
    saveDialog: async wish => (await ask('saveDialog', wish)) ?? undefined,
    setMenu(bar) {
      items = bar
      menu = drawnMenu(bar, menuActions)
      for (const window of stage.windows) window.showMenu()
    },

    async copy(content) {
      if (await system.copyRichText(content)) return
      const window = stage.byFocus.find(each => each.hasPort)
      if (!window) throw new Error('There is no window to copy from.')
      await window.copy(content.text, content.html)
    },
    openUrl: system.openUrl,
    openPath: system.openPath,
    reveal: system.reveal,
    secrets: system.secrets,
  }
  return desktop
}

/** Says why the program cannot go on, and ends it. */
function fail(message: string): never {
  console.error(message)
  process.exit(1)
}
