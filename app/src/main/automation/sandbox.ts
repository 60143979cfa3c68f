// A process in which the code of one script runs, apart from the program. It asks the program about its libraries and
// waits for each answer, while all windows can be used. Whatever the script does there, the process can be ended.

import { spawn, type ChildProcess } from 'node:child_process'
import { getCompileCacheDir } from 'node:module'
import type { Socket } from 'node:net'
import { fileURLToPath } from 'node:url'
import { messageOf } from '#core/shared/messageOf.ts'
import type { Question } from './sandboxProcess.ts'
import type { ScriptEnd } from './scriptObjects.ts'

/** How much the program may grow while a script runs: what scripts put into libraries is in its memory. */
const MOST_GROWTH = 2 ** 30
const LOOK_EVERY_MS = 50

/** How many characters a script may print, and how many it may return: a window has to show them. */
export const MOST_SHOWN = 2 ** 25

const PROCESS = fileURLToPath(new URL('sandboxProcess.ts', import.meta.url))
/**
 * A script that finds a way out of its context, as through an error that the process itself throws near the end of the
 * stack, may still do no more than scripts may: read and write files. The worker is the guard.
 */
const PERMISSIONS = ['--permission', '--allow-fs-read=*', '--allow-fs-write=*', '--allow-worker']
const TOO_MUCH = 'The script was stopped: it took too much memory.'

export class Sandbox {
  readonly #calls: object
  readonly #process: ChildProcess
  readonly #line: Socket
  #heard: string[] = []
  #deadline = 0
  /** Why it has ended. */
  #endedFor: string | undefined
  #answer: ((end: ScriptEnd) => void) | undefined

  /** `calls` are the functions that the script may call, by name; they take and answer plain data, perhaps later. */
  constructor(calls: object) {
    this.#calls = calls
    const cache = getCompileCacheDir() // halves the time of its start
    this.#process = spawn(process.execPath, [...PERMISSIONS, PROCESS], {
      env: cache ? { NODE_COMPILE_CACHE: cache } : {},
      stdio: ['pipe', 'ignore', 'ignore', 'pipe'],
    })
    this.#process.on('error', error => this.end(messageOf(error)))
    this.#process.on('exit', () => this.end(TOO_MUCH)) // else it ends only here
    this.#line = this.#process.stdio[3] as Socket
    this.#line.setEncoding('utf8').on('data', (text: string) => this.#hear(text))
    const alive = this.#process.stdin as Socket // closes with the program
    for (const line of [this.#line, alive]) line.on('error', () => {}).unref()
    this.#process.unref()
  }

  /** Runs the code, once. After that, functions that it left behind can be called. */
  run(code: string, filename: string, limitMs: number): Promise<ScriptEnd> {
    return this.#ask({ code, filename }, limitMs)
  }

  callHook(hook: number, documentId: string, limitMs: number): Promise<ScriptEnd> {
    return this.#ask({ hook, documentId }, limitMs)
  }

  /** A script that had to be stopped has ended, with all that it left behind. */
  get ended(): boolean {
    return this.#endedFor !== undefined
  }

  /** How many milliseconds the code that is running still has. */
  get left(): number {
    return this.#deadline - performance.now()
  }

  /** Does something whose time doesn't count as the script's. */
  async untimed<T>(body: () => Promise<T>): Promise<T> {
    const { left } = this
    this.#deadline = Infinity
    try {
      return await body()
    } finally {
      this.#deadline = performance.now() + left
    }
  }

  /** Ends the process at once. What is running there ends with the error. */
  end(error = 'The script was stopped.'): void {
    if (this.ended) return
    this.#endedFor = error
    this.#process.kill('SIGKILL')
    this.#line.destroy()
    this.#answer?.({ error })
  }

  async #ask(question: Question, limitMs: number): Promise<ScriptEnd> {
    if (this.#endedFor !== undefined) return { error: this.#endedFor } // the system may end it at any time
    const { promise, resolve } = Promise.withResolvers<ScriptEnd>()
    this.#answer = resolve
    const most = process.memoryUsage.rss() + MOST_GROWTH
    this.#deadline = performance.now() + limitMs
    const watch = setInterval(() => {
      if (this.left <= 0) this.end(`The script was stopped after ${limitMs / 1000} s.`)
      else if (process.memoryUsage.rss() > most) this.end(TOO_MUCH)
    }, LOOK_EVERY_MS)
    this.#say(JSON.stringify(question))
    try {
      return await promise
    } finally {
      clearInterval(watch)
    }
  }

  /** The two sides speak in turns, a line of JSON each time. */
  #say(message: string): void {
    this.#line.write(`${message}\n`)
  }

  #hear(text: string): void {
    if (this.ended) return
    this.#heard.push(text)
    if (!text.endsWith('\n')) return
    const said = this.#heard.join('')
    this.#heard = []
    if (said.startsWith('!')) this.#answer?.(endOf(said.slice(1)))
    else void this.#serve(said.slice(1))
  }

  async #serve(call: string): Promise<void> {
    let answer: string
    try {
      const [name, ...args] = JSON.parse(call) as [string, ...unknown[]]
      if (!Object.hasOwn(this.#calls, name)) throw new Error(`Scripts can't ask for “${name}”.`)
      const value = await (this.#calls as Record<string, (...args: unknown[]) => unknown>)[name]!(...args)
      answer = JSON.stringify({ value })
    } catch (failure) {
      answer = JSON.stringify({ error: messageOf(failure) })
    }
    if (this.left > 0) this.#say(answer) // else it is about to be stopped
  }
}

/** A script can change how its context writes JSON. */
function endOf(text: string): ScriptEnd {
  if (text.length > MOST_SHOWN) return { error: 'The result is too long.' }
  try {
    const { result, error, stack } = JSON.parse(text) as ScriptEnd
    return { result, ...(error !== undefined && { error: String(error), stack: String(stack) }) }
  } catch {
    return { error: 'The script failed.' }
  }
}
