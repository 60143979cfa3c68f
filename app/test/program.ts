// Starts the program as its users do, unseen and with a profile of its own, and looks at its windows from outside.
import { spawn, type ChildProcess } from 'node:child_process'
import { lstat, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { chromium, type Browser, type Page } from 'playwright-core'

const MAIN = fileURLToPath(new URL('../src/main/main.ts', import.meta.url))

export interface Start {
  args?: string[]
  env?: Record<string, string>
  cwd?: string
  /** Settings and other files of an earlier run; the caller's to remove. */
  profile?: string
  main?: string
}

export interface Program {
  browser: Browser
  /** The first window. */
  page: Page
  pages(): Page[]
  process: ChildProcess
  profile: string
  /** All that the program has written to its console. */
  output(): string
  /** What it gave to the system to open: links and files, in order. */
  opened(): Promise<string[]>
  /** Does something that opens a window, and answers the window. */
  nextPage(open: () => unknown): Promise<Page>
  /** Looks in again after the program's browser was started anew. */
  reconnect(): Promise<void>
  /** Ends the program as Ctrl+C does. */
  stop(): Promise<void>
}

// A test that failed may not have stopped what it started.
const started = new Set<ChildProcess>()
process.on('exit', () => started.forEach(child => child.kill()))

/** A process of the program, without anyone looking in. */
export function launchProgram({ args = [], env = {}, cwd, profile, main = MAIN }: Start) {
  const { DISPLAY: _, WAYLAND_DISPLAY: __, INIT_CWD: ___, ...inherited } = process.env
  const child = spawn(process.execPath, [main, ...args], {
    env: { ...inherited, QUIREWORKS_TEST: '1', ...(profile && { QUIREWORKS_PROFILE: profile }), ...env },
    cwd,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let said = ''
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', text => (said += text))
  const ended = new Promise<number | null>(resolve => child.on('close', resolve))
  started.add(child)
  return { child, ended, output: () => said }
}

/** Attaches to the browser of a profile, as soon as it runs. */
async function lookInto(profile: string, runs = () => true): Promise<Browser> {
  for (let tries = 0; tries < 1500 && runs(); tries++) {
    // The file of a browser that has ended stays until the next writes its own.
    const [port, path] = (await readFile(portFile(profile), 'utf8').catch(() => '')).split('\n')
    const browser = path
      ? await chromium.connectOverCDP(`ws://127.0.0.1:${port}${path}`).catch(() => undefined)
      : undefined
    if (browser && pagesOf(browser).some(isShown)) return browser
    await browser?.close()
    await sleep(20)
  }
  throw new Error('The program showed no window.')
}

const portFile = (profile: string) => join(profile, 'browser/DevToolsActivePort')
const pagesOf = (browser: Browser) => browser.contexts().flatMap(context => context.pages())
const isShown = (page: Page) => /^(https:\/\/app\.|file:)/.test(page.url())

/** The browser may outlast the program a little, and writes to the last. One that crashed leaves its lock. */
export async function removeProfile(profile: string) {
  const isLocked = () => lstat(join(profile, 'browser/SingletonLock')).then(Boolean, () => false)
  for (let tries = 0; tries < 150 && (await isLocked()); tries++) await sleep(20)
  await rm(profile, { recursive: true, force: true, maxRetries: 5 })
}

export async function startProgram(start: Start = {}): Promise<Program> {
  const profile = start.profile ?? (await mkdtemp(join(tmpdir(), 'quireworks-')))
  await rm(portFile(profile), { force: true })
  const tools = join(profile, 'tools')
  await mkdir(tools, { recursive: true })
  await writeFile(join(tools, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${tools}/opened'\n`, { mode: 0o755 })
  // What the program and its browser leave in the temporary folder goes with the profile.
  const temporary = join(profile, 'tmp')
  await mkdir(temporary, { recursive: true })
  // Tests look for English buttons.
  const language = { LANG: 'en_US.UTF-8', LC_ALL: 'C.UTF-8' }
  const env = { ...language, PATH: `${tools}:${process.env.PATH}`, TMPDIR: temporary, ...start.env }
  const { child, ended, output } = launchProgram({ ...start, env, profile })
  let running = true
  void ended.then(() => (running = false))
  let browser: Browser

  // Playwright would agree to every question of the browser whether to leave a page.
  const leaveAlone = (page: Page) => void page.on('dialog', () => {})
  const pages = () => pagesOf(browser)

  async function reconnect() {
    browser = await lookInto(profile, () => running)
    browser.contexts()[0]!.on('page', leaveAlone)
    pages().forEach(leaveAlone)
    program.browser = browser
    program.page = pages().find(isShown)!
    await program.page.waitForLoadState()
  }

  const program = {
    pages,
    process: child,
    profile,
    output,
    reconnect,
    async opened() {
      const lines = await readFile(join(tools, 'opened'), 'utf8').catch(() => '')
      return lines.split('\n').slice(0, -1)
    },
    async nextPage(open: () => unknown) {
      const [page] = await Promise.all([browser.contexts()[0]!.waitForEvent('page'), open()])
      await page.waitForLoadState()
      return page
    },
    async stop() {
      child.kill('SIGINT')
      await ended
      await browser.close()
      if (!start.profile) await removeProfile(profile)
    },
  } as Program
  await reconnect().catch(async error => {
    child.kill()
    await ended
    throw new Error(`${error.message} It said:\n${output()}`)
  })
  return program
}

/** Does something that closes a window, which may be gone before Playwright has finished doing it. */
export const closes = (window: Page, act: Promise<void>) =>
  Promise.all([window.waitForEvent('close'), act.catch(() => {})])
