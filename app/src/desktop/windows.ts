// One window: its page, what the layer draws in it, its way to close.
import { setTimeout as sleep } from 'node:timers/promises'
import type { Browser, Session } from './browser.ts'
import { Channel, PageGone, SEND, type Context } from './channel.ts'
import type { DesktopWindow, Size, WindowOptions } from './desktop.ts'
import type { Drawn, DrawnMenu, KeyPress, Questions } from './drawing.ts'
import { addressesOf, isSamePage, ORIGIN, type Asker } from './pages.ts'
import { Signal } from './signal.ts'

/** The world of its own, beside the page's scripts, in which menus, boxes and the file dialog run. */
const DRAWN_WORLD = 'desktop'

/** What a window needs of the layer around it. */
export interface Surroundings {
  readonly scripts: { page: string; drawn: string }
  menu(): DrawnMenu[]
  readonly headless: boolean
  operation(name: string, request: unknown, from: LayerWindow): unknown
  question(name: string, request: unknown): unknown
  /** The window used last. */
  front(): LayerWindow | undefined
  focused(window: LayerWindow): void
  openUrl(url: string): void
}

/** A page of the browser. */
export interface Target {
  browser: Browser
  session: Session
  sessionId: string
  id: string
}

export type WindowSettings = Omit<WindowOptions, 'page'> & { page: WindowOptions['page'] | 'empty' }

/** The events of a page that its window acts on, with the members it reads. */
interface PageEvents {
  'Runtime.executionContextCreated': {
    context: Context & { origin: string; name: string; auxData: { isDefault: boolean; frameId: string } }
  }
  'Runtime.executionContextsCleared': void
  'Runtime.bindingCalled': { payload: string; executionContextId: number }
  'Page.loadEventFired': void
  'Page.windowOpen': { url: string }
  'Page.frameRequestedNavigation': { frameId: string; url: string; disposition: string }
  'Page.frameClearedScheduledNavigation': { frameId: string }
  'Page.javascriptDialogOpening': { type: string }
  'Inspector.targetCrashed': void
  'Target.attachedToTarget': { sessionId: string }
}

/** The events of a frame from another site: the browser treats it as a page of its own. */
interface FrameEvents {
  'Page.windowOpen': { url: string; userGesture: boolean }
  'Target.attachedToTarget': { sessionId: string }
}

export class LayerWindow implements DesktopWindow, Asker {
  static #last = 0
  readonly id = ++LayerWindow.#last
  readonly address: string
  /** The address at which another window opens this one. */
  readonly opening: string
  readonly size: Size
  readonly #least: Size
  title: string
  destroyed = false
  /** Set once the layer itself closes the window: one that goes without was lost with its browser. */
  closing = false
  target?: Target
  /** The addresses for which the page asked new windows that have not come yet. */
  readonly asked: string[] = []
  /** The sessions of frames from other sites. */
  readonly #frames = new Set<string>()

  readonly #layer: Surroundings
  readonly #page: Channel
  readonly #drawn: Channel
  readonly #loaded = new Signal()
  readonly #focused = new Signal()
  readonly #closed = new Signal()
  readonly #questions = new Set<() => Promise<boolean>>()
  #attached = Promise.withResolvers<void>()
  readonly #gone = Promise.withResolvers<void>()
  #leaving?: Promise<boolean>
  #earlier = new Set<Promise<void>>() // calls made before the page began to unload
  #mayLeave = false
  #link = '' // where the page wants to go
  #inspector?: string // the page with the developer tools
  #pretends = false // its page believes that it has the focus

  constructor(layer: Surroundings, options: WindowSettings) {
    this.#layer = layer
    const { address, opening } = addressesOf(options.page, this.id)
    this.address = address
    this.opening = opening
    this.size = { width: options.width, height: options.height }
    this.#least = options.least ?? { width: 0, height: 0 }
    this.title = options.title
    this.#page = new Channel((operation, request) =>
      operation === 'focus' ? this.#pretendFocus(request as boolean) : layer.operation(operation, request, this),
    )
    this.#drawn = new Channel((question, request) => {
      if (question === 'focus') return this.#pretends || this.gotFocus()
      if (question === 'resize') return this.#keepLeastSize()
      if (question === 'link') return this.followLink(request as string)
      if (question === 'tab') {
        const { shiftKey } = request as Questions['tab'][0]
        return this.press({ key: 'Tab', windowsVirtualKeyCode: 9, modifiers: shiftKey ? 8 : 0 })
      }
      // Whoever gives a command looks at this window, even if the browser hasn't said so.
      if (question === 'menu' && layer.front() !== this) this.gotFocus()
      return layer.question(question, request)
    })
  }

  onLoad = (f: () => void) => this.#loaded.add(f)
  onFocus = (f: () => void) => this.#focused.add(f)
  onClosed = (f: () => void) => this.#closed.add(f)
  onClosing = (f: () => Promise<boolean>) => {
    this.#questions.add(f)
    return () => void this.#questions.delete(f)
  }

  get isPlain(): boolean {
    return this.address.startsWith('file:')
  }

  /** Whether it shows a page of the program. */
  get hasPort(): boolean {
    return this.#page.isOpen
  }

  // ---- life

  /** Takes over a page of the browser that has just been made. */
  async attach(target: Target) {
    this.target = target
    const { send } = target.session
    // With its menu, so that the user's first key finds it: a notice may come after the page has loaded.
    const drawn = `${this.#layer.scripts.drawn}\nglobalThis.drawn?.setMenu(${JSON.stringify(this.#layer.menu())})`
    await Promise.all([
      send('Page.enable'),
      send('Inspector.enable'),
      send('Runtime.enable'), // without it the bindings are missing in new documents
      send('Runtime.addBinding', { name: SEND }),
      send('Page.addScriptToEvaluateOnNewDocument', { source: this.#layer.scripts.page }),
      send('Page.addScriptToEvaluateOnNewDocument', { source: drawn, worldName: DRAWN_WORLD }),
      this.#watchFrames(target.session),
      send('Runtime.runIfWaitingForDebugger'),
    ])
    this.#attached.resolve()
  }

  #watchFrames({ send }: Session) {
    const filter = [{ type: 'iframe' }]
    return send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter })
  }

  /** Makes the browser's first window this one. */
  async moveInto(target: Target) {
    await this.attach(target)
    await this.#go()
    // On Wayland a window that is still being made forgets the size that it gets.
    await Promise.race([this.#drawn.opened, this.#gone.promise])
    await this.setBounds(this.size)
  }

  /** Leads the page to where the window belongs. */
  async #go() {
    this.#mayLeave = true
    await this.target?.session.send('Page.navigate', { url: this.address })
  }

  /** A page may open windows without an address bar; the browser by itself may not. */
  async openAnother(window: LayerWindow) {
    const { width, height } = window.size
    await Promise.race([this.#drawn.opened, this.#gone.promise])
    const features = `popup,noopener,width=${width},height=${height}`
    await this.#drawn.evaluate(`void open(${JSON.stringify(window.opening)}, '_blank', '${features}')`)
    await Promise.race([window.#attached.promise, this.target?.browser.ended])
    if (window.opening !== window.address) await window.#go()
    window.gotFocus() // a page that has it from the start isn't told
  }

  /** The browser has gone; the window waits for the next. */
  lost() {
    this.target = undefined
    this.#attached = Promise.withResolvers()
    this.#frames.clear()
    this.#page.shut()
    this.#drawn.shut()
  }

  /** The window has closed for good. */
  async release() {
    // What the page sent as it closed (a last edit) is dealt with before anyone lets go of its document.
    const late = [...this.#page.calls].filter(call => !this.#earlier.has(call))
    await Promise.race([Promise.all(late), sleep(2000, undefined, { ref: false })])
    this.destroyed = true
    this.lost()
    this.#gone.resolve()
    this.#closed.fire()
  }

  close() {
    void this.tryClose()
  }

  /** Asks those who may keep the window, then closes it; false when it stays. */
  tryClose(): Promise<boolean> {
    this.#leaving ??= this.#leave().finally(() => (this.#leaving = undefined))
    return this.#leaving
  }

  async #leave() {
    await this.commitEdits()
    for (const mayClose of this.#questions) if (!(await mayClose())) return false
    this.closing = true
    this.#earlier = new Set(this.#page.calls)
    await Promise.race([this.#drawn.opened, this.#gone.promise])
    await this.target?.browser.send('Target.closeTarget', { targetId: this.target.id }).catch(() => {})
    await this.#gone.promise
    return true
  }

  // ---- what the page reports

  /** Whether the session is that of this page, or of a frame in it. */
  hears(session: string): boolean {
    return this.target?.sessionId === session || this.#frames.has(session)
  }

  event(method: string, parameters: unknown, session: string) {
    const events = this.#frames.has(session) ? this.#frameEvents : this.#events
    const act = events as Record<string, ((parameters: unknown) => void) | undefined>
    act[method]?.(parameters)
  }

  readonly #frameEvents: { [K in keyof FrameEvents]: (event: FrameEvents[K]) => void } = {
    // Nothing opens here. What the user has clicked opens outside, and what a script wants does not.
    'Page.windowOpen': ({ url, userGesture }) => {
      if (userGesture) this.followLink(url)
    },
    'Target.attachedToTarget': ({ sessionId }) => this.#frameCame(sessionId),
  }

  #frameCame(sessionId: string) {
    this.#frames.add(sessionId)
    const session = this.target!.browser.session(sessionId)
    Promise.all([session.send('Page.enable'), this.#watchFrames(session)]).catch(() => {}) // it has gone already
  }

  readonly #events: { [K in keyof PageEvents]: (event: PageEvents[K]) => void } = {
    'Runtime.executionContextCreated': ({ context }) => {
      const { isDefault, frameId } = context.auxData
      // Frames within the page have no say, nor has what was there before the page.
      const home = this.isPlain ? 'file://' : ORIGIN
      if (!this.target || frameId !== this.target.id || context.origin !== home) return
      if (context.name === DRAWN_WORLD) {
        this.#drawn.open(this.target.session, context)
        this.showMenu()
      } else if (isDefault && home === ORIGIN) this.#page.open(this.target.session, context)
    },
    'Runtime.executionContextsCleared': () => {
      this.#page.shut()
      this.#drawn.shut()
    },
    'Runtime.bindingCalled': ({ payload, executionContextId }) => {
      this.#page.receive(payload, executionContextId)
      this.#drawn.receive(payload, executionContextId)
    },
    'Page.loadEventFired': () => {
      if (!this.#drawn.isOpen) return
      this.#mayLeave = false
      // The browser lets a page object to its closing only after the user has acted in it.
      this.#drawn.evaluate('0').catch(() => {})
      this.#loaded.fire()
    },
    'Page.windowOpen': ({ url }) => void this.asked.push(url),
    'Page.frameRequestedNavigation': ({ frameId, url, disposition }) => {
      if (disposition !== 'currentTab') this.asked.push(url)
      else if (frameId === this.target?.id) this.#link = url
    },
    'Page.frameClearedScheduledNavigation': ({ frameId }) => {
      if (frameId === this.target?.id) this.#link = ''
    },
    // Every page objects to being left. So a click on the window's close button comes here, and so does a link.
    'Page.javascriptDialogOpening': ({ type }) => {
      if (type !== 'beforeunload') return
      const link = this.#link
      const accept = this.#mayLeave || (link !== '' && isSamePage(link, this.address))
      this.target?.session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {})
      if (accept) return
      if (link) this.followLink(link)
      else this.close()
    },
    'Target.attachedToTarget': ({ sessionId }) => this.#frameCame(sessionId),
    'Inspector.targetCrashed': () => {
      this.#page.shut()
      this.#drawn.shut()
      void this.reload()
    },
  }

  /** A web or mail address opens outside; any other does nothing. */
  followLink(url: string) {
    if (/^(https?|mailto):/i.test(url) && !url.startsWith(ORIGIN)) this.#layer.openUrl(url)
  }

  gotFocus() {
    this.#layer.focused(this)
    this.#focused.fire()
  }

  // ---- what the main process asks

  notify(name: string, payload?: unknown) {
    if (!this.destroyed) this.#page.notify(name, payload)
  }

  /** Asks the user in this window, again when its page is loaded anew meanwhile; undefined when the window has gone. */
  async ask<K extends 'message' | 'openDialog' | 'saveDialog'>(kind: K, wish: Parameters<Drawn[K]>[0]) {
    while (!this.destroyed) {
      await Promise.race([this.#drawn.opened, this.#gone.promise])
      try {
        return await this.#drawn.evaluate<Awaited<ReturnType<Drawn[K]>>>(`drawn.${kind}(${JSON.stringify(wish)})`)
      } catch (error) {
        if (!(error instanceof PageGone)) throw error
        await sleep(20)
      }
    }
    return undefined
  }

  showMenu() {
    if (this.#drawn.isOpen) this.#drawn.notify('menu', this.#layer.menu())
  }

  setTitle(text: string) {
    this.title = text
    // The page may be on its way with the title from before.
    const set = `void (document.title = ${JSON.stringify(text)})`
    const show = `document.head ? ${set} : addEventListener('DOMContentLoaded', () => ${set})`
    this.#drawn.opened.then(() => this.#drawn.evaluate(show)).catch(() => {})
  }

  /** Only macOS shows a window's file, and only for its own windows. */
  setFile() {}

  bringForward() {
    const before = this.#layer.front()
    this.gotFocus()
    this.#takeKeyboard(before === this ? undefined : before).catch(() => {}) // it has closed meanwhile
  }

  /** What was typed last in the other window is meant for this one: until this has the keyboard, keys wait in both. */
  async #takeKeyboard(from: LayerWindow | undefined) {
    const isNew = !this.target
    if (from) await from.#keys('awaitKeys()', 500)
    await Promise.race([this.#drawn.opened, this.#gone.promise, sleep(3000, undefined, { ref: false })])
    if (!this.#drawn.isOpen) return from && from.#keys('press([])', 500)
    if (!isNew) await this.#keys('awaitKeys()', 500)
    // A new one too: some systems leave it behind the window that was brought forward last.
    if (this.#layer.front() === this) await this.#show().catch(() => {})
    const typed = from && (await from.#keys<KeyPress[]>(`keysLeft(${this.#layer.headless})`, 2500))
    // A window hears nothing while it opens: a word would lose its middle there.
    if (!isNew) await this.#drawn.evaluate(`drawn.press(${JSON.stringify(typed ?? [])})`)
  }

  /** Asks for what the window does with keys, but not for long: a page may hang, and others don't wait for it. */
  #keys<T>(question: string, patience: number): Promise<T | undefined> {
    const answer = this.#drawn.evaluate<T>(`drawn.${question}`).catch(() => undefined)
    return Promise.race([answer, sleep(patience, undefined, { ref: false })])
  }

  async #show() {
    if ((await this.#bounds()).windowState === 'minimized') await this.setState('normal')
    await this.target?.session.send('Page.bringToFront')
  }

  async commitEdits() {
    await Promise.race([this.#commit(), sleep(5000, undefined, { ref: false })]) // a page may hang
  }

  async #commit() {
    if (!this.#page.isOpen) return
    const before = new Set(this.#page.calls)
    try {
      const edits = await this.#page.evaluate<boolean>(`(() => {
        let at = document.activeElement
        while (at?.shadowRoot?.activeElement) at = at.shadowRoot.activeElement
        if (!at?.matches('input, textarea, select, [contenteditable]')) return false
        const { dataset } = document.documentElement
        dataset.asked = '' // a box sends its text, but isn't left
        at.blur()
        at.focus()
        delete dataset.asked
        return true
      })()`)
      if (!edits) return
      await this.#page.evaluate('0') // by now the page has sent what the blur made it send
    } catch (error) {
      if (!(error instanceof PageGone)) throw error
    }
    await Promise.all([...this.#page.calls].filter(call => !before.has(call)))
  }

  async print() {
    await Promise.race([this.#drawn.opened, this.#gone.promise])
    if (this.#layer.headless) return { ok: false, reason: 'Printing needs a display.' }
    try {
      await this.#drawn.evaluate(`new Promise(done => {
        addEventListener('afterprint', () => done())
        if (document.readyState === 'complete') print()
        else addEventListener('load', () => print())
      })`)
      return { ok: true }
    } catch (error) {
      if (error instanceof PageGone) return { ok: false, reason: 'cancelled' }
      throw error
    }
  }

  /** Puts a text on the clipboard, as HTML and plain, whichever program has the focus. */
  copy(text: string, html: string) {
    // Word processors would guess the encoding.
    const kinds = { 'text/plain': text, 'text/html': `<meta charset="utf-8">${html}` }
    const blobs = Object.entries(kinds).map(
      ([type, content]) => `'${type}': new Blob([${JSON.stringify(content)}], { type: '${type}' })`,
    )
    return this.#page.evaluate(
      `desktop.withFocus(() => navigator.clipboard.write([new ClipboardItem({ ${blobs.join()} })]))`,
    )
  }

  async #pretendFocus(enabled: boolean) {
    this.#pretends = true
    await this.target?.session.send('Emulation.setFocusEmulationEnabled', { enabled })
    this.#pretends = enabled
  }

  async reload() {
    await this.commitEdits() // what a page sends as it is loaded anew is lost
    this.#mayLeave = true
    await this.target?.session.send('Page.reload').catch(() => {})
  }

  /** Opens the developer tools for the page, or closes them. */
  async toggleInspector() {
    const { browser, id } = this.target!
    const open = this.#inspector
    this.#inspector = undefined
    try {
      if (open) {
        await browser.send('Target.closeTarget', { targetId: open })
        return
      }
    } catch {
      // The user has closed them.
    }
    this.#inspector = (await browser.send<{ targetId: string }>('Target.openDevTools', { targetId: id })).targetId
  }

  /** Presses keys in the page as the user would; `commands` edit the focused text. */
  async press(key: object) {
    await this.target?.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key }).catch(() => {})
  }

  async #bounds() {
    const { browser, id } = this.target!
    type Bounds = Size & { windowState: string }
    return (await browser.send<{ bounds: Bounds }>('Browser.getWindowForTarget', { targetId: id })).bounds
  }

  /** The browser knows no least size, so a window that has become too small grows again. */
  async #keepLeastSize() {
    const { width, height, windowState } = await this.#bounds()
    const least = { width: Math.max(width, this.#least.width), height: Math.max(height, this.#least.height) }
    if (windowState === 'normal' && (least.width > width || least.height > height)) await this.setBounds(least)
  }

  /** Sets the state, or leaves it when the window is in it already. */
  async toggleState(state: 'fullscreen' | 'maximized') {
    await this.setState((await this.#bounds()).windowState === state ? 'normal' : state)
  }

  async setState(windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen') {
    await this.setBounds({ windowState })
  }

  async setBounds(bounds: object) {
    const { browser, id } = this.target!
    const { windowId } = await browser.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId: id })
    await browser.send('Browser.setWindowBounds', { windowId, bounds })
  }
}
