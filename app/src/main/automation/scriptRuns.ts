// Runs of scripts, each one undo step, and the change hooks that they leave behind: functions that are called after every
// later change of their document. While a script works on a document, what users change there waits.

import type { ScriptRunReply } from '#core/shared/contract.ts'
import { afterChange } from '../changes.ts'
import type { Handlers } from '../handlers.ts'
import { ask, legible, report, type Shell } from '../shell.ts'
import type { UndoGroup } from '../store/undo.ts'
import { t } from '../texts.ts'
import { MOST_SHOWN, Sandbox } from './sandbox.ts'
import { scriptCalls } from './scriptCalls.ts'
import type { ScriptEnd } from './scriptObjects.ts'
import { requestForScript, type FetchOptions, type ScriptFetchReply } from './webRequest.ts'

const RUN_LIMIT_MS = 10_000
const HOOK_LIMIT_MS = 2000
const FETCH_LIMIT_MS = 8000
/** A hook that adds hooks would double the time of each change. */
const MOST_HOOKS = 100

export interface ScriptRunResult {
  /** A line for each call of a `console` method, also when the run failed. */
  output: string[]
  /** What the script returned, as data. */
  result?: unknown
  error?: { message: string; line?: number }
  /** Whether the document's text is another than before. */
  mutated: boolean
}

interface OpenGroup extends UndoGroup {
  documentId: string
}

/** One run and, as long as it has hooks, what they share with it: its objects and the answer about the network. */
export class ScriptRun {
  readonly documentId: string
  readonly output: string[] = []
  /** The documents that the script has changed. */
  readonly changed = new Set<string>()
  readonly defaultCiteStyle: string
  readonly sandbox: Sandbox
  /** The numbers of its change hooks. A new list for each change: the hooks that run may add and remove some. */
  hooks: readonly number[] = []
  #lastHook = 0
  readonly #shell: Shell
  /** The undo groups that are open, innermost last. */
  #groups: OpenGroup[] = []
  /** What it has done so far is to be taken back. */
  #brokenOff = false
  #mayFetch: boolean | undefined
  #printed = 0

  constructor(shell: Shell, documentId: string) {
    this.#shell = shell
    this.documentId = documentId
    this.defaultCiteStyle = shell.store.settings.defaultCiteStyle
    const calls = Object.entries(scriptCalls(shell, this)) as [string, (...args: unknown[]) => unknown][]
    this.sandbox = new Sandbox(
      Object.fromEntries(
        calls.map(([name, call]) => [name, (...args: unknown[]) => this.#within(() => call(...args))]),
      ),
    )
  }

  /** Runs the script's code as one undo step. The windows of other documents are told what it changed there. */
  async step(label: string, body: () => Promise<ScriptEnd>): Promise<ScriptEnd> {
    this.changed.clear()
    this.#printed = 0
    const group: OpenGroup = { documentId: this.documentId, label }
    this.#groups = [group] // the last one may have been stopped in the middle of some
    const end = await body()
    if (this.#brokenOff) this.#shell.store.takeBack(this.documentId, group)
    for (const documentId of this.changed) if (documentId !== this.documentId) afterChange(this.#shell, documentId)
    return end
  }

  /** Answers a call in the open groups. They rest until the next one: users and other scripts may change things too. */
  #within(call: () => unknown): unknown {
    const { store } = this.#shell
    return this.#groups.reduceRight(
      (inner, group) => () => store.withinUndoGroup(group.documentId, group, inner),
      call,
    )()
  }

  beginGroup(documentId: string, label: string): void {
    this.#groups.push({ documentId, label })
  }

  endGroup(): void {
    this.#groups.pop()
  }

  /** Stops what is running, and takes back what it did. */
  breakOff(): void {
    this.#brokenOff = true
    this.sandbox.end('The script was stopped: its library was to be closed.')
  }

  print(line: string): void {
    this.#printed += line.length + 1
    if (this.#printed > MOST_SHOWN) throw new Error('The script has printed too much.')
    this.output.push(line)
  }

  addHook(): number {
    if (this.hooks.length === MOST_HOOKS) throw new Error('There are too many change hooks.')
    this.hooks = [...this.hooks, ++this.#lastHook]
    return this.#lastHook
  }

  removeHook(hook: number): void {
    this.hooks = this.hooks.filter(each => each !== hook)
  }

  /** The user is asked before the first request. */
  async fetch(url: string, options: FetchOptions): Promise<ScriptFetchReply> {
    this.#mayFetch ??= await this.sandbox.untimed(() => this.#askForNetwork(url))
    if (!this.#mayFetch) throw new Error('Network access was denied.')
    return requestForScript(url, options, Math.min(FETCH_LIMIT_MS, this.sandbox.left))
  }

  async #askForNetwork(url: string): Promise<boolean> {
    const answer = await ask(this.#shell, {
      parent: this.#shell.windows.windowForDoc(this.documentId),
      message: t('script.networkTitle'),
      detail: t('script.networkDetail', { url: legible(url) }),
      buttons: [t('script.allow'), t('common.cancel')],
      default: 0,
      cancel: 1,
      unasked: true,
    })
    return answer === 0
  }
}

/** While one lasts, no other script works on the document, and changes of its windows wait. */
interface Turn {
  readonly over: Promise<void>
  end(): void
  /** The script that is being run. There is none while change hooks are called. */
  run?: ScriptRun
}

export class ScriptRuns {
  readonly #shell: Shell
  /** By document. */
  readonly #turns = new Map<string, Turn>()
  /** By document: the last run on it, if that has left hooks. */
  readonly #hooked = new Map<string, ScriptRun>()

  constructor(shell: Shell) {
    this.#shell = shell
    shell.desktop.on('beforeQuit', () => {
      for (const documentId of this.#turns.keys()) void this.breakOff(documentId)
    })
  }

  /** Waits until no script works on the document. */
  async idle(documentId: string): Promise<void> {
    for (let turn; (turn = this.#turns.get(documentId));) await turn.over
  }

  async #takeTurn(documentId: string): Promise<Turn> {
    // After the last wait nothing may come between.
    for (let turn; (turn = this.#turns.get(documentId));) await turn.over
    const { promise: over, resolve } = Promise.withResolvers<void>()
    const turn: Turn = {
      over,
      end: () => {
        this.#turns.delete(documentId)
        resolve()
      },
    }
    this.#turns.set(documentId, turn)
    return turn
  }

  /** Runs a script on a document. Whoever calls it tells the document's windows. */
  async run(documentId: string, code: string, filename = 'script.js'): Promise<ScriptRunResult> {
    const { store } = this.#shell
    const turn = await this.#takeTurn(documentId)
    try {
      this.#dropHooks(documentId)
      const isChanged = store.watchText(documentId)
      const run = (turn.run = new ScriptRun(this.#shell, documentId))
      const { result, error, stack } = await run.step('Run Script', () => run.sandbox.run(code, filename, RUN_LIMIT_MS))
      if (run.hooks.length && !run.sandbox.ended) this.#hooked.set(documentId, run)
      else run.sandbox.end()
      const line = stack && errorLine(stack, filename)
      return {
        output: run.output.splice(0),
        ...(result !== undefined && { result }),
        ...(error !== undefined && { error: { message: error, ...(line && { line }) } }),
        mutated: isChanged(),
      }
    } finally {
      turn.end()
    }
  }

  /** Calls the document's change hooks, each as one undo step. Answers whether the document is another afterwards. */
  async callHooks(documentId: string): Promise<boolean> {
    if (!this.#hooked.has(documentId)) return false
    // Hooks that it has to wait for may have seen to this change too.
    const isChanged = this.#shell.store.watchText(documentId)
    const turn = await this.#takeTurn(documentId)
    try {
      const run = this.#hooked.get(documentId)
      if (run) await this.#callHooksOf(run)
      return isChanged()
    } finally {
      turn.end()
    }
  }

  async #callHooksOf(run: ScriptRun): Promise<void> {
    const { documentId, sandbox } = run
    for (const hook of run.hooks) {
      const { error = '' } = await run.step('Script hook', () => sandbox.callHook(hook, documentId, HOOK_LIMIT_MS))
      run.output.length = 0
      if (!sandbox.ended) continue
      if (this.#hooked.has(documentId)) this.#tellOfLostHooks(documentId, error) // else the library was closed
      break
    }
    if (sandbox.ended || !run.hooks.length) this.#dropHooks(documentId)
  }

  #tellOfLostHooks(documentId: string, why: string): void {
    const { store, windows } = this.#shell
    report(this.#shell, 'warning', {
      parent: windows.windowForDoc(documentId),
      message: t('script.hooksLost', { name: store.summarize(documentId).displayName }),
      detail: why,
      unasked: true,
    })
  }

  #dropHooks(documentId: string): void {
    this.#hooked.get(documentId)?.sandbox.end()
    this.#hooked.delete(documentId)
  }

  /** Stops a script that is being run on the document and takes back what it did, for the library is about to close. */
  async breakOff(documentId: string): Promise<void> {
    const turn = this.#turns.get(documentId)
    if (!turn?.run) return
    turn.run.breakOff()
    await turn.over
  }

  /** Ends all scripts of a document that is being closed. */
  end(documentId: string): void {
    this.#turns.get(documentId)?.run?.sandbox.end()
    this.#dropHooks(documentId)
  }
}

/** The line of the script's own text in which the error arose, or from which it called what failed. */
function errorLine(stack: string, filename: string): number | undefined {
  const [, line] = new RegExp(`${RegExp.escape(filename)}:(\\d+)`).exec(stack) ?? []
  return line === undefined ? undefined : Number(line)
}

export function scriptRequests({ scripts, store }: Shell) {
  return {
    async runScript({ documentId, code }): Promise<ScriptRunReply> {
      const { output, result, error, mutated } = await scripts.run(documentId, code)
      const text = typeof result === 'string' ? result : JSON.stringify(result, null, 2)
      return {
        output,
        ...(text !== undefined && { result: text }),
        mutated,
        dirty: store.isDirty(documentId),
        ...(error && { error: error.message, ...(error.line && { errorLine: error.line }) }),
      }
    },
  } satisfies Partial<Handlers>
}
