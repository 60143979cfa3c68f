// The process's side of a sandbox. The script has a context of its own, into which only texts cross, and which is entered
// only for a question of the program. In between the process stands still and never comes back to its event loop, so
// nothing that a script left behind can run.

import { existsSync, readFileSync, readSync, writeFileSync, writeSync } from 'node:fs'
import { flushCompileCache } from 'node:module'
import vm from 'node:vm'
import { Worker } from 'node:worker_threads'
import { messageOf } from '#core/shared/messageOf.ts'
import { scriptObjects } from './scriptObjects.ts'

export type Question = { code: string; filename: string } | { hook: number; documentId: string }

flushCompileCache() // A process that is killed writes none at its end.
new Worker(new URL('sandboxGuard.ts', import.meta.url))
process.permission.drop('worker') // in a thread of its own a script would outlast its time
// Signals need no permission. They could end the program, or open it to any debugger.
Object.assign(process, { kill: undefined, _kill: undefined, _debugProcess: undefined })
process.on('SIGINT', () => {}) // A terminal sends Ctrl+C to all processes: the program decides what follows.

// ---- The line to the program

const LINE = 3
/** In characters: the program has to hold what a script says. */
const MOST_SAID = 2 ** 27
const NEW_LINE = 10
const room = Buffer.alloc(2 ** 16)

function say(text: string): void {
  if (text.length > MOST_SAID) throw new Error('This is too long.')
  const bytes = Buffer.from(`${text}\n`)
  for (let at = 0; at < bytes.length;) at += writeSync(LINE, bytes, at)
}

/** Waits for what the program says next. */
function hear(): string {
  const parts: Buffer[] = []
  for (;;) {
    const size = readSync(LINE, room)
    if (!size) process.exit() // The program has ended.
    parts.push(Buffer.from(room.subarray(0, size)))
    if (room[size - 1] === NEW_LINE) return Buffer.concat(parts).toString()
  }
}

// ---- What scripts may do here, where a file that never ends harms nobody else

const FILE_CALLS = {
  readText: (path: string) => readFileSync(path, 'utf8'),
  writeText: (path: string, text: string) => writeFileSync(path, text),
  exists: (path: string) => existsSync(path),
}

export type FileCalls = typeof FILE_CALLS

function answerCall(call: string): string {
  const [name, ...args] = JSON.parse(call) as [string, ...unknown[]]
  if (!Object.hasOwn(FILE_CALLS, name)) {
    say(`?${call}`)
    return hear()
  }
  try {
    return JSON.stringify({ value: (FILE_CALLS as Record<string, (...args: unknown[]) => unknown>)[name]!(...args) })
  } catch (failure) {
    return JSON.stringify({ error: messageOf(failure) })
  }
}

// ---- The script

const context = vm.createContext(vm.constants.DONT_CONTEXTIFY, {
  name: 'quireworks-script',
  microtaskMode: 'afterEvaluate',
})
const makeObjects = vm.runInContext(`'use strict'; (${scriptObjects.toString()})`, context) as typeof scriptObjects
const { run, callHook } = makeObjects(answerCall)

function answer(question: Question): string {
  let body: () => () => string
  if ('code' in question) {
    const { code, filename } = question
    try {
      const script = vm.compileFunction(`'use strict';\n${code}`, [], {
        parsingContext: context,
        filename,
        lineOffset: -1,
      }) as () => unknown
      body = () => run(script)
    } catch (failure) {
      const { message, stack } = failure as Error // nothing of the script's has run that could have touched it
      return JSON.stringify({ error: message, stack })
    }
  } else {
    body = () => callHook(question.hook, question.documentId)
  }
  try {
    const end = body()
    vm.runInContext('0', context) // runs what waits for a promise
    return end()
  } catch {
    return '{"error":"The script failed."}'
  }
}

for (;;) {
  const end = answer(JSON.parse(hear()) as Question)
  try {
    say(`!${end}`)
  } catch {
    say('!{"error":"The result is too long."}')
  }
}
