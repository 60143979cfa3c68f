// The installed browser that draws the windows: where it is, how it starts, and the pipe over which it is driven.
import { spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, delimiter, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'

const SNAP = '/snap/bin/chromium'

/** Where a browser may be, the best first. */
function usualPlaces(): string[] {
  const within = (folders: (string | undefined)[], names: string[]) =>
    names.flatMap(name => folders.filter(folder => folder).map(folder => join(folder!, name)))
  if (process.platform === 'darwin')
    return ['Chromium', 'Google Chrome', 'Microsoft Edge'].map(
      name => `/Applications/${name}.app/Contents/MacOS/${name}`,
    )
  if (process.platform === 'win32') {
    const { ProgramFiles, 'ProgramFiles(x86)': older, LOCALAPPDATA } = process.env
    const programs = ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe']
    return within([ProgramFiles, older, LOCALAPPDATA], programs)
  }
  const names = ['chromium', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable', 'chromium-browser']
  const folders = (process.env.PATH ?? '').split(delimiter).filter(folder => folder !== '/snap/bin')
  // A snap is kept from the profile folder, so any other browser is better.
  return [...within([...folders, '/usr/bin', '/usr/local/bin'], names), SNAP]
}

/** The first Chromium that knows all that the pages use. */
export const OLDEST_BROWSER = 140

export const NO_BROWSER =
  'No browser found to draw the windows: install Chromium, Chrome or Edge, or set QUIREWORKS_BROWSER to the path of one.'

/** The browser named by QUIREWORKS_BROWSER, else the first that is installed. */
export function findBrowser(): string | undefined {
  const named = process.env.QUIREWORKS_BROWSER
  return (named ? [named] : usualPlaces()).find(path => existsSync(path))
}

/**
 * Where a browser that is a snap may read and write: it is kept out of hidden folders, and its temporary folder is its
 * own. Undefined for any other.
 */
export function snapFolder(browser: string): string | undefined {
  // Where Chromium is a snap, this command of a usual package only starts it.
  const starter = basename(browser) === 'chromium-browser' && existsSync(SNAP)
  return browser.startsWith('/snap/') || starter ? join(homedir(), 'snap/chromium/common/quireworks') : undefined
}

/** Where the system's locale is none with UTF-8, as in most containers, the browser misreads the names of files. */
function environment(): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return process.env
  const { stdout } = spawnSync('locale', ['charmap'], { encoding: 'utf8' })
  return stdout?.startsWith('UTF-8') ? process.env : { ...process.env, LC_ALL: 'C.UTF-8' }
}

/** The page that the browser starts with. */
export const firstPage = (name: string): string => `data:text/html,<title>${name}</title>`

/** By what a Wayland desktop knows all windows. The browser makes it of its first page's address, whatever it is told. */
export const windowsId = (name: string): string =>
  `chrome-${firstPage(name).replace('data:', '_').replace(/[/<>]/g, '_')}-Default`

/** One page's share of the pipe. */
export interface Session {
  send: <T = unknown>(method: string, params?: object) => Promise<T>
}

interface Listener {
  event(method: string, params: unknown, session?: string): void
  ended(): void
}

interface Message {
  id?: number
  method: string
  params: unknown
  sessionId?: string
  result?: unknown
  error?: { message: string }
}

/** A running browser. Messages are JSON ended by a zero byte, on the file descriptors 3 and 4. */
export class Browser implements Session {
  readonly #process: ChildProcess
  readonly #out: Writable
  readonly #listener: Listener
  readonly #waiting = new Map<
    number,
    { method: string; session?: string; resolve: (result: unknown) => void; reject: (error: Error) => void }
  >()
  #parts: Buffer[] = []
  #last = 0
  /** Settles when the pipe has closed, with what the browser last complained of. */
  readonly ended: Promise<string>

  constructor(path: string, args: string[], listener: Listener) {
    this.#listener = listener
    // In a process group of its own: Ctrl+C in the terminal reaches the main process, which ends both.
    this.#process = spawn(path, args, {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      detached: true,
      env: environment(),
    })
    const [, , complaints, out, incoming] = this.#process.stdio as [null, null, Readable, Writable, Readable]
    let said = ''
    complaints.on('data', data => (said = (said + data).slice(-1000)))
    this.#out = out.on('error', () => {}) // the reading end tells that the browser is gone
    const { promise, resolve } = Promise.withResolvers<string>()
    this.ended = promise
    this.#process.on('error', error => {
      said = error.message
      resolve(said)
    })
    incoming.on('data', data => this.#read(data)).on('error', () => {})
    incoming.on('close', () => {
      for (const { reject } of this.#waiting.values()) reject(new Error('The browser has ended.'))
      this.#waiting.clear()
      resolve(said.trim())
      listener.ended()
    })
  }

  send<T = unknown>(method: string, params: object = {}, sessionId?: string): Promise<T> {
    const message = JSON.stringify({ id: ++this.#last, method, params, sessionId })
    // A longer message would end the browser.
    if (message.length > 100e6) return Promise.reject(new Error('The message is too long for the browser.'))
    const { promise, resolve, reject } = Promise.withResolvers<T>()
    this.#waiting.set(this.#last, { method, session: sessionId, resolve: resolve as (result: unknown) => void, reject })
    this.#out.write(`${message}\0`)
    return promise
  }

  session(id: string): Session {
    return { send: (method, params) => this.send(method, params, id) }
  }

  async close(): Promise<void> {
    if (this.#process.exitCode !== null || this.#process.signalCode !== null) return
    const late = setTimeout(() => this.#process.kill('SIGKILL'), 3000)
    this.send('Browser.close').catch(() => {})
    await once(this.#process, 'exit')
    clearTimeout(late)
  }

  /** The browser leaves unanswered what a page was asked that has gone. */
  #drop(session: string) {
    for (const [id, call] of this.#waiting) {
      if (call.session !== session) continue
      this.#waiting.delete(id)
      call.reject(new Error(`${call.method}: the page has gone.`))
    }
  }

  #read(data: Buffer) {
    let start = 0
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      const text = Buffer.concat([...this.#parts, data.subarray(start, end)]).toString()
      this.#parts = []
      start = end + 1
      this.#receive(JSON.parse(text) as Message)
    }
    if (start < data.length) this.#parts.push(data.subarray(start))
  }

  #receive({ id, method, params, sessionId, result, error }: Message) {
    if (id === undefined) {
      if (method === 'Target.detachedFromTarget') this.#drop((params as { sessionId: string }).sessionId)
      return this.#listener.event(method, params, sessionId)
    }
    const call = this.#waiting.get(id)
    this.#waiting.delete(id)
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`))
    else call?.resolve(result)
  }
}
