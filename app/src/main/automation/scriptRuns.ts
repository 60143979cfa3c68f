// Runs of scripts, each one undo step, and the change hooks that they leave behind: functions that are called after every
// later change of their document.

import type { ScriptRunReply } from '#core/shared/contract.ts'
import { afterChange } from '../changes.ts'
import type { Handlers } from '../handlers.ts'
import type { Shell } from '../shell.ts'
import { t } from '../texts.ts'
import { MOST_SHOWN, Sandbox } from './sandbox.ts'
import { scriptCalls } from './scriptCalls.ts'
import type { ScriptEnd } from './scriptObjects.ts'
import { syncFetch, type FetchOptions, type ScriptFetchReply } from './syncFetch.ts'

const RUN_LIMIT_MS = 10_000
const HOOK_LIMIT_MS = 2000
const FETCH_LIMIT_MS = 8000

export interface ScriptRunResult {
  /** A line for each call of a `console` method, also when the run failed. */
  output: string[]
  /** What the script returned, as data. */
  result?: unknown
  error?: { message: string; line?: number }
  /** Whether the document's text is another than before. */
  mutated: boolean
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
  /** The documents of the undo groups that the script has open, innermost last. */
  readonly #groups: string[] = []
  #mayFetch: boolean | undefined
  #printed = 0

  constructor(shell: Shell, documentId: string) {
    this.#shell = shell
    this.documentId = documentId
    this.defaultCiteStyle = shell.store.settings.defaultCiteStyle
    this.sandbox = new Sandbox(scriptCalls(shell, this))
  }

  /** Runs the script's code as one undo step. The windows of other documents are told what it changed there. */
  step(label: string, body: () => ScriptEnd): ScriptEnd {
    const { store } = this.#shell
    this.changed.clear()
    this.#printed = 0
    const end = store.runInUndoGroup(this.documentId, label, () => {
      try {
        return body()
      } finally {
        while (this.#groups.length) this.endGroup() // the script was stopped in the middle of them
      }
    })
    for (const documentId of this.changed) if (documentId !== this.documentId) afterChange(this.#shell, documentId)
    return end
  }

  beginGroup(documentId: string, label: string): void {
    this.#shell.store.beginUndoGroup(documentId, label)
    this.#groups.push(documentId)
  }

  endGroup(): void {
    const documentId = this.#groups.pop()
    if (documentId !== undefined) this.#shell.store.endUndoGroup(documentId)
  }

  print(line: string): void {
    this.#printed += line.length + 1
    if (this.#printed > MOST_SHOWN) throw new Error('The script has printed too much.')
    this.output.push(line)
  }

  addHook(): number {
    this.hooks = [...this.hooks, ++this.#lastHook]
    return this.#lastHook
  }

  removeHook(hook: number): void {
    this.hooks = this.hooks.filter(each => each !== hook)
  }

  /** The user is asked before the first request. */
  fetch(url: string, options: FetchOptions): ScriptFetchReply {
    this.#mayFetch ??= this.sandbox.untimed(() => this.#askForNetwork(url))
    if (!this.#mayFetch) throw new Error('Network access was denied.')
    return syncFetch(url, options, Math.min(FETCH_LIMIT_MS, this.sandbox.left))
  }

  #askForNetwork(url: string): boolean {
    const { desktop, store } = this.#shell
    const answer = desktop.messageSync({
      kind: 'warning',
      message: t('script.networkTitle'),
      // The box stands in a window of its own, beside those of all libraries.
      detail: `${t('script.networkDetail', { url })}\n\n${store.documentPath(this.documentId)}`,
      buttons: [t('script.allow'), t('common.cancel')],
      default: 0,
      cancel: 1,
    })
    return answer === 0
  }
}

/** By document: the last run on it, if that has left hooks. */
const hooked = new Map<string, ScriptRun>()

/** Runs a script on a document. Whoever calls it tells the document's windows. */
export function runScript(shell: Shell, documentId: string, code: string, filename = 'script.js'): ScriptRunResult {
  clearDocumentHooks(documentId)
  const isChanged = shell.store.watchText(documentId)
  const run = new ScriptRun(shell, documentId)
  const { result, error, stack } = run.step('Run Script', () => run.sandbox.run(code, filename, RUN_LIMIT_MS))
  if (run.hooks.length && !run.sandbox.ended) hooked.set(documentId, run)
  else run.sandbox.end()
  const line = stack && errorLine(stack, filename)
  return {
    output: run.output.splice(0),
    ...(result !== undefined && { result }),
    ...(error !== undefined && { error: { message: error, ...(line && { line }) } }),
    mutated: isChanged(),
  }
}

/** The line of the script's own text in which the error arose, or from which it called what failed. */
function errorLine(stack: string, filename: string): number | undefined {
  const [, line] = new RegExp(`${RegExp.escape(filename)}:(\\d+)`).exec(stack) ?? []
  return line === undefined ? undefined : Number(line)
}

/** Calls the document's change hooks, each as one undo step. Answers whether they have changed the document. */
export function fireDocumentChange({ store }: Shell, documentId: string): boolean {
  const run = hooked.get(documentId)
  if (!run) return false
  let changed = false
  for (const hook of run.hooks) {
    const { error } = run.step('Script hook', () => run.sandbox.callHook(hook, documentId, HOOK_LIMIT_MS))
    run.output.length = 0
    changed ||= run.changed.has(documentId)
    if (!run.sandbox.ended) continue
    console.error(`[scripts] “${store.documentPath(documentId)}” has lost its change hooks. ${error}`)
    break
  }
  if (run.sandbox.ended || !run.hooks.length) clearDocumentHooks(documentId)
  return changed
}

export function clearDocumentHooks(documentId: string): void {
  hooked.get(documentId)?.sandbox.end()
  hooked.delete(documentId)
}

export function scriptRequests(shell: Shell) {
  return {
    runScript({ documentId, code }): ScriptRunReply {
      const { output, result, error, mutated } = runScript(shell, documentId, code)
      const text = typeof result === 'string' ? result : JSON.stringify(result, null, 2)
      return {
        output,
        ...(text !== undefined && { result: text }),
        mutated,
        dirty: shell.store.isDirty(documentId),
        ...(error && { error: error.message, ...(error.line && { errorLine: error.line }) }),
      }
    },
  } satisfies Partial<Handlers>
}
