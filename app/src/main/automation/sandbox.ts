// A thread in which the code of one script runs, apart from the program. Meanwhile the main process stands still and
// answers the script's calls, so a script that has to be stopped never stops the program's own code half-way.

import { Worker } from 'node:worker_threads'
import { messageOf } from '#core/shared/messageOf.ts'
import type { Question } from './sandboxThread.ts'
import type { ScriptEnd } from './scriptObjects.ts'
import { sharedMemory, SharedText } from './sharedText.ts'

/** How much the program may grow while a script runs, for the libraries in it must outlive the script. */
const MOST_MEMORY = 2 ** 30
const LOOK_EVERY_MS = 50

/** How many characters a script may print, and how many it may return: a window has to show them. */
export const MOST_SHOWN = 2 ** 25

export class Sandbox {
  readonly #calls: object
  readonly #worker: Worker
  readonly #line: SharedText
  #deadline = 0
  #ended = false

  /** `calls` are the functions that the script may call, by name; they take and answer plain data. */
  constructor(calls: object) {
    const memory = sharedMemory()
    this.#calls = calls
    this.#line = new SharedText(memory, 1)
    this.#worker = new Worker(new URL('sandboxThread.ts', import.meta.url), {
      workerData: memory,
      env: {},
    })
    this.#worker.on('error', () => {}) // it was out of memory; whoever waited for it has been told
    this.#worker.unref()
  }

  /** Runs the code, once. After that, functions that it left behind can be called. */
  run(code: string, filename: string, limitMs: number): ScriptEnd {
    return this.#ask({ code, filename }, limitMs)
  }

  callHook(hook: number, documentId: string, limitMs: number): ScriptEnd {
    return this.#ask({ hook, documentId }, limitMs)
  }

  /** A script that had to be stopped has ended, with all that it left behind. */
  get ended(): boolean {
    return this.#ended
  }

  /** How many milliseconds the code that is running still has. */
  get left(): number {
    return this.#deadline - performance.now()
  }

  /** Does something whose time doesn't count as the script's. */
  untimed<T>(body: () => T): T {
    const start = performance.now()
    try {
      return body()
    } finally {
      this.#deadline += performance.now() - start
    }
  }

  end(): void {
    this.#ended = true
    void this.#worker.terminate()
  }

  #ask(question: Question, limitMs: number): ScriptEnd {
    const memory = process.memoryUsage.rss() + MOST_MEMORY
    this.#deadline = performance.now() + limitMs
    let look = 0
    this.#line.send(JSON.stringify(question))
    for (;;) {
      const said = this.#line.receive(Math.min(this.left, LOOK_EVERY_MS))
      if (said?.startsWith('!')) return endOf(said.slice(1))
      if (this.left <= 0) return this.#stop(`The script was stopped after ${limitMs / 1000} s.`)
      if (performance.now() > look) {
        if (process.memoryUsage.rss() > memory) return this.#stop('The script was stopped: it took too much memory.')
        look = performance.now() + LOOK_EVERY_MS
      }
      if (said !== undefined) this.#serve(said.slice(1))
    }
  }

  #serve(call: string): void {
    try {
      const [name, ...args] = JSON.parse(call) as [string, ...unknown[]]
      if (!Object.hasOwn(this.#calls, name)) throw new Error(`Scripts can't ask for “${name}”.`)
      const value = (this.#calls as Record<string, (...args: unknown[]) => unknown>)[name]!(...args)
      this.#line.send(JSON.stringify({ value }))
    } catch (failure) {
      this.#line.send(JSON.stringify({ error: messageOf(failure) }))
    }
  }

  #stop(error: string): ScriptEnd {
    this.end()
    return { error }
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
