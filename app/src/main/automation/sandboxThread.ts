// The thread's side of a sandbox. The script has a context of its own, into which only texts cross, and which is entered
// only while the main process waits. In between the thread stands still and never comes back to its event loop, so
// nothing that a script left behind can run.

import vm from 'node:vm'
import { workerData } from 'node:worker_threads'
import { scriptObjects } from './scriptObjects.ts'
import { SharedText } from './sharedText.ts'

export type Question = { code: string; filename: string } | { hook: number; documentId: string }

const line = new SharedText(workerData as SharedArrayBuffer, 2)
const context = vm.createContext(vm.constants.DONT_CONTEXTIFY, {
  name: 'quireworks-script',
  microtaskMode: 'afterEvaluate',
})
const makeObjects = vm.runInContext(`'use strict'; (${scriptObjects.toString()})`, context) as typeof scriptObjects
const { run, callHook } = makeObjects(call => {
  line.send(`?${call}`)
  return line.receive()!
})

function answer(question: Question): string {
  let body: () => string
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
    return end
  } catch {
    return '{"error":"The script failed."}'
  }
}

for (;;) {
  const end = answer(JSON.parse(line.receive()!) as Question)
  try {
    line.send(`!${end}`)
  } catch {
    line.send('!{"error":"The result is too long."}')
  }
}
