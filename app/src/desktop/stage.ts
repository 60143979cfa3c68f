// Keeps the browser running, and every window of the program in it: a browser that ends without being asked is
// started again, and its windows come back.
import { setTimeout as sleep } from 'node:timers/promises'
import { Browser, firstPage, OLDEST_BROWSER } from './browser.ts'
import { PageGone } from './channel.ts'
import { ORIGIN, type PausedRequest, type pageServer } from './pages.ts'
import { LayerWindow, type Surroundings, type Target, type WindowSettings } from './windows.ts'

export interface StageOptions {
  name: string
  browser: string
  /** The browser's own folder. */
  profile: string
  headless: boolean
  locale: string
  serve: ReturnType<typeof pageServer>
  surroundings: Surroundings
  /** The last window has closed. */
  emptied(): void
  /** No browser draws the windows any more. It ends the program. */
  lost(why: string): never
}

/** How long others wait for a window that doesn't open. */
const OPENING_MS = 5000

interface BrowserEvents {
  'Fetch.requestPaused': PausedRequest
  'Target.attachedToTarget': { sessionId: string; targetInfo: { targetId: string; url: string; openerId?: string } }
  'Target.detachedFromTarget': { sessionId: string }
}

export class Stage {
  /** In the order of opening. */
  windows: LayerWindow[] = []
  /** The window used last comes first. */
  byFocus: LayerWindow[] = []

  readonly #options: StageOptions
  #browser?: Browser
  /** The browser's first window, until one of the program's takes it over. */
  #spare?: Target
  #starts: number[] = []
  #closed: Promise<void> = Promise.resolve()
  /** Windows are placed one after the other; settles when all have been. */
  #placed: Promise<unknown> = Promise.resolve()

  constructor(options: StageOptions) {
    this.#options = options
  }

  /** Starts the browser ahead of the first window. */
  start(): Promise<unknown> {
    this.#placed = this.#placed.then(() => (this.#browser ? undefined : this.#start()))
    return this.#placed
  }

  open(settings: WindowSettings): LayerWindow {
    const window = new LayerWindow(this.#options.surroundings, settings)
    this.windows.push(window)
    this.#place(window)
    return window
  }

  focused(window: LayerWindow) {
    if (this.windows.includes(window)) this.byFocus = [window, ...this.byFocus.filter(each => each !== window)]
  }

  /** Ends the browser with all its windows, without a question. */
  close(): Promise<void> {
    const running = this.#browser
    this.#browser = this.#spare = undefined
    if (running) this.#closed = running.close()
    return this.#closed
  }

  #place(window: LayerWindow) {
    this.#placed = this.#placed
      .then(() => this.#show(window))
      .catch(error => {
        console.error(`The window “${window.title}” could not be opened: ${error.message}`)
        return this.#release(window)
      })
  }

  async #show(window: LayerWindow) {
    while (!window.target && this.windows.includes(window)) {
      // The one in which the user was last answers; another may hang.
      const opener = [...this.byFocus, ...this.windows].find(each => each.target && !each.closing)
      if (!this.#spare && !opener) {
        await this.close()
        await this.#start()
      }
      const target = this.#spare
      this.#spare = undefined
      // When the browser or the opener goes meanwhile, the next takes over.
      const opening = (target ? window.moveInto(target) : opener!.openAnother(window)).catch(error => {
        if (this.#browser && !(error instanceof PageGone)) throw error
      })
      if (!target && (await Promise.race([opening, sleep(OPENING_MS, true, { ref: false })]))) {
        const again = () => this.#place(window) // unless it has come after all
        return void opening.then(again, again)
      }
      await opening
    }
  }

  async #start() {
    const { name, browser, profile, headless, locale } = this.#options
    this.#starts = [...this.#starts.filter(time => time > Date.now() - 30_000), Date.now()]
    if (this.#starts.length > 5) this.#options.lost('The browser that draws the windows ends again and again.')
    const args = [
      '--remote-debugging-pipe',
      `--user-data-dir=${profile}`,
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--hide-crash-restore-bubble',
      '--disable-features=Translate', // Chrome offers it where the system's language is not the page's
      '--password-store=basic', // it keeps no passwords, so it need not ask for the key ring
      `--lang=${locale}`,
      `--accept-lang=${locale}`, // what pages are told; some systems' own start script leaves it at English
      `--class=${name}`,
      `--app=${firstPage(name)}`,
      ...(headless ? ['--headless=new'] : []),
      // Started from a console, a Wayland session doesn't say what it is, and the browser would look for X.
      ...(process.env.WAYLAND_DISPLAY && !process.env.DISPLAY ? ['--ozone-platform=wayland'] : []),
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      ...(process.env.QUIREWORKS_TEST ? ['--remote-debugging-port=0'] : []), // tests look in from outside
    ]
    // While an earlier browser is still ending it holds the profile, and the new one leaves at once.
    for (let attempt = 1; ; attempt++) {
      const first = Promise.withResolvers<Target>()
      const started: Browser = new Browser(browser, args, {
        event: (method, parameters, session) => this.#receive(started, first.resolve, method, parameters, session),
        ended: () => void this.#ended(started),
      })
      const ready = Promise.all([
        first.promise,
        started.send<{ product: string }>('Browser.getVersion'),
        started.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
        started.send('Target.setAutoAttach', {
          autoAttach: true,
          waitForDebuggerOnStart: true,
          flatten: true,
          filter: [{ type: 'page' }],
        }),
        started.send('Browser.setDownloadBehavior', { behavior: 'deny' }), // the program saves its files itself
        started.send('Browser.grantPermissions', {
          origin: ORIGIN,
          permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
        }),
      ])
      try {
        const [target, { product }] = await ready
        const version = Number(/\d+/.exec(product)?.[0])
        if (version < OLDEST_BROWSER)
          this.#options.lost(
            `The browser ${browser} has version ${version}; the windows need ${OLDEST_BROWSER} or later.`,
          )
        this.#spare = target
        this.#browser = started
        return
      } catch {
        const said = await started.ended
        if (attempt === 10) this.#options.lost(`The browser ${browser} could not be started. ${said}`)
        await sleep(200)
      }
    }
  }

  #receive(from: Browser, first: (target: Target) => void, method: string, parameters: unknown, session?: string) {
    if (session) return this.windows.find(window => window.hears(session))?.event(method, parameters, session)
    const act: { [K in keyof BrowserEvents]: (event: BrowserEvents[K]) => void } = {
      'Fetch.requestPaused': request => {
        const asker = this.windows.find(window => window.target?.id === request.frameId)
        void this.#options.serve(from, request, asker)
      },
      'Target.attachedToTarget': ({ sessionId, targetInfo }) => {
        const target = { browser: from, session: from.session(sessionId), sessionId, id: targetInfo.targetId }
        if (targetInfo.url.startsWith('data:')) return first(target)
        const opener = this.windows.find(window => window.target?.id === targetInfo.openerId)
        const url = opener?.asked.shift() ?? ''
        const window = this.windows.find(each => each.opening === url)
        if (window) return void window.attach(target).catch(() => {})
        // A link, a script or the browser itself wanted a window: none opens here.
        from.send('Target.closeTarget', { targetId: target.id }).catch(() => {})
        opener?.followLink(url)
      },
      'Target.detachedFromTarget': ({ sessionId }) => {
        const window = this.#ofSession(sessionId)
        if (window) void this.#left(from, window)
      },
    }
    ;(act as Record<string, ((event: unknown) => void) | undefined>)[method]?.(parameters)
  }

  #ofSession(id: string) {
    return this.windows.find(window => window.target?.sessionId === id)
  }

  async #left(from: Browser, window: LayerWindow) {
    // It can open no other window any more.
    this.byFocus = [...this.byFocus.filter(each => each !== window), window]
    // A browser that ends closes its windows first: those are lost, not closed. Otherwise no page of ours goes unasked.
    const patience = window.hasPort ? 10_000 : 1000
    const ends = async () =>
      this.#browser !== from || (await Promise.race([from.ended, sleep(patience, false)])) !== false
    if (!window.closing && (await ends())) return
    await this.#release(window)
  }

  async #ended(which: Browser) {
    if (this.#browser !== which) return
    this.#browser = this.#spare = undefined
    for (const window of this.windows) {
      if (window.closing) void this.#release(window)
      else {
        window.lost()
        this.#place(window)
      }
    }
  }

  async #release(window: LayerWindow) {
    if (!this.windows.includes(window)) return
    this.windows = this.windows.filter(each => each !== window)
    this.byFocus = this.byFocus.filter(each => each !== window)
    await window.release()
    if (this.windows.length) return
    await this.close() // without a display it would stay
    if (!this.windows.length) this.#options.emptied()
  }
}
