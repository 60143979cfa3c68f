// A desktop for tests, without a browser: it answers boxes and dialogs from what the test laid out, and keeps what
// the program did. A box or dialog that no answer was laid out for fails the call.
import type { AppEvents, Desktop, DesktopWindow, MenuItem, MessageBox, RichText, WindowOptions } from './desktop.ts'
import { appSignals, Signal } from './signal.ts'

export interface ScriptedWindow extends DesktopWindow {
  readonly options: WindowOptions
  readonly title: string
  readonly file: string | undefined
  readonly notices: { name: string; payload?: unknown }[]
  /** How often the program asked for the edit being typed. */
  readonly commits: number
  /** What a page would do when it is asked to; the answer is awaited. */
  onCommit: () => Promise<void> | void
  /** Loads the page again, as View > Reload does. */
  load(): void
  focus(): void
  /** Closes as the user does: false when the program kept the window. */
  tryClose(): Promise<boolean>
  /** Asks as this window's page does. */
  request(operation: string, request?: unknown): Promise<unknown>
}

export interface ScriptedDesktop extends Desktop {
  /** The next answers to message boxes: the button's label. */
  readonly answers: string[]
  /** The next answers to file dialogs; an empty list cancels. */
  readonly picks: string[][]
  readonly boxes: MessageBox[]
  readonly dialogs: { title: string; defaultPath?: string }[]
  /** Web links, opened files and revealed files, in order. */
  readonly opened: string[]
  readonly recent: string[]
  readonly menu: MenuItem[]
  clipboard: RichText | undefined
  quitted: boolean
  windows(): ScriptedWindow[]
  focused(): ScriptedWindow | undefined
  fire<K extends keyof AppEvents>(event: K, value: AppEvents[K]): void
  /** Clicks the menu item with these labels, from the bar inwards. */
  choose(...labels: string[]): void
}

export function scriptedDesktop(given: Partial<Pick<Desktop, 'args' | 'paths' | 'platform'>> = {}): ScriptedDesktop {
  const events = appSignals()
  const operations = new Map<string, (request: unknown, from: DesktopWindow) => unknown>()
  const windows: ScriptedWindow[] = []
  const byFocus: ScriptedWindow[] = []
  const secrets = new Map<string, string>()
  let last = 0

  function answer(box: MessageBox) {
    desktop.boxes.push(box)
    const label = desktop.answers.shift()
    const index = box.buttons.indexOf(label ?? '')
    if (index < 0) throw new Error(`The box “${box.message}” (${box.buttons.join(', ')}) got the answer “${label}”.`)
    return index
  }

  function pick({ title, defaultPath }: { title: string; defaultPath?: string }) {
    desktop.dialogs.push({ title, defaultPath })
    const paths = desktop.picks.shift()
    if (!paths) throw new Error(`The dialog “${title}” got no answer.`)
    return paths
  }

  function openWindow(options: WindowOptions): ScriptedWindow {
    const loaded = new Signal()
    const focused = new Signal()
    const closed = new Signal()
    const closing = new Set<() => Promise<boolean>>()
    const state = { title: options.title, file: undefined as string | undefined, destroyed: false, commits: 0 }
    const forget = (list: ScriptedWindow[]) => list.includes(window) && list.splice(list.indexOf(window), 1)

    const window: ScriptedWindow = {
      id: ++last,
      options,
      isPlain: 'file' in options.page,
      notices: [],
      get title() {
        return state.title
      },
      get file() {
        return state.file
      },
      get destroyed() {
        return state.destroyed
      },
      get commits() {
        return state.commits
      },
      onCommit() {},
      bringForward: () => window.focus(),
      setTitle: text => void (state.title = text),
      setFile: path => void (state.file = path),
      notify: (name, payload) => void window.notices.push({ name, payload: structuredClone(payload) }),
      async commitEdits() {
        state.commits++
        await window.onCommit()
      },
      print: async () => ({ ok: true }),
      close: () => void window.tryClose(),
      onLoad: f => loaded.add(f),
      onFocus: f => focused.add(f),
      onClosed: f => closed.add(f),
      onClosing(f) {
        closing.add(f)
        return () => void closing.delete(f)
      },
      load: () => loaded.fire(),
      focus() {
        forget(byFocus)
        byFocus.unshift(window)
        focused.fire()
      },
      async tryClose() {
        if (state.destroyed) return true
        for (const agrees of closing) if (!(await agrees())) return false
        state.destroyed = true
        forget(windows)
        forget(byFocus)
        closed.fire()
        if (!windows.length) events.allClosed.fire()
        return true
      },
      async request(operation, request) {
        const answerTo = operations.get(operation)
        if (!answerTo) throw new Error(`There is no operation “${operation}”.`)
        return structuredClone(await answerTo(structuredClone(request), window))
      },
    }
    windows.push(window)
    byFocus.unshift(window)
    // A page loads after the program has set up its window.
    setImmediate(() => state.destroyed || loaded.fire())
    return window
  }

  const desktop: ScriptedDesktop = {
    answers: [],
    picks: [],
    boxes: [],
    dialogs: [],
    opened: [],
    recent: [],
    menu: [],
    clipboard: undefined,
    quitted: false,

    name: 'Quireworks',
    version: '0.0.0',
    platform: 'linux',
    args: [],
    paths: { userData: '/nowhere', temp: '/nowhere', app: '/nowhere', resources: '/nowhere' },
    ...given,
    locale: () => 'en-US',
    lock: async () => true,
    ready: async () => {},
    registerScheme() {},
    addRecent: path => void desktop.recent.unshift(path),
    quit() {
      void (async () => {
        events.beforeQuit.fire()
        for (const window of desktop.windows()) if (!(await window.tryClose())) return
        events.willQuit.fire()
        desktop.quitted = true
      })()
    },
    on: (event, listener) => events[event].add(listener),
    fire: (event, value) => events[event].fire(value),

    openWindow,
    windows: () => [...windows],
    focused: () => byFocus[0],
    handle: (operation, answerTo) => void operations.set(operation, answerTo),

    message: async box => answer(box),
    openDialog: async wish => pick(wish),
    saveDialog: async wish => pick(wish)[0],
    setMenu: bar => void desktop.menu.splice(0, Infinity, ...bar),
    choose(...labels) {
      let items = desktop.menu
      for (const label of labels) {
        const item = items.find(each => 'label' in each && each.label === label)
        if (!item || ('enabled' in item && item.enabled === false)) throw new Error(`“${label}” can't be chosen.`)
        if ('items' in item) items = item.items
        else if ('click' in item) item.click()
      }
    },

    copy: async content => void (desktop.clipboard = content),
    openUrl: async url => void desktop.opened.push(url),
    async openPath(path) {
      desktop.opened.push(path)
      return ''
    },
    reveal: path => void desktop.opened.push(path),
    secrets: {
      available: async () => true,
      async encrypt(text) {
        const token = crypto.randomUUID()
        secrets.set(token, text)
        return new TextEncoder().encode(token)
      },
      async decrypt(bytes) {
        const text = secrets.get(new TextDecoder().decode(bytes))
        if (text === undefined) throw new Error('This secret was not made here.')
        return text
      },
    },
  }
  return desktop
}
