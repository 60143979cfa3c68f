/*
 * Runs real threads to check that questions are answered in turn, that a lost thread takes only
 * its own question with it, and that ending one waits for work marked as unbroken. `threadFile`
 * writes a small module around the code of an answer, and `WorkerThread` or `WorkerPool` starts it
 * with the first question.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { WorkerPool, WorkerThread } from './worker.ts'

let folder: string
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'worker-'))))
afterEach(() => rmSync(folder, { recursive: true }))

/** A thread whose answer to `question`, which may `tell` something, is this code. */
function threadFile(answer: string): URL {
  const file = join(folder, 'thread.mjs')
  // The module lies in the temporary folder, from where a relative import wouldn't reach
  // `worker.ts`, so it gets the whole URL as a quoted string.
  const module = JSON.stringify(pathToFileURL(join(import.meta.dirname, 'worker.ts')).href)
  writeFileSync(
    file,
    `import { answerQuestions, unbroken } from ${module}
    import { writeFileSync } from 'node:fs'
    const pause = ms => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
    answerQuestions(async (question, tell) => { ${answer} })`,
  )
  return pathToFileURL(file)
}

test('a question that fails, crashes the thread or takes too long costs only itself', async () => {
  // The crash is thrown outside the promise, where `answerQuestions` can't catch it, and the
  // promise that never settles keeps an answer from coming first. The loop blocks its thread, so
  // only ending it from outside helps.
  const file = threadFile(`
    tell('on ' + question)
    if (question === 'fail') throw new Error('No.')
    if (question === 'crash') setImmediate(() => { throw new Error('Gone.') })
    if (question === 'exit') process.exit()
    for (;question === 'loop';);
    return question === 'crash' ? new Promise(() => {}) : question + '!'`)
  const thread = new WorkerThread<string, string, string>(file)
  const told: string[] = []
  const ask = (question: string, limitMs?: number) =>
    thread
      .ask(question, { ...(limitMs && { limitMs }), onProgress: text => told.push(text) })
      .catch((failure: Error) => failure.message)
  const questions = ['a', 'fail', 'b', 'crash', 'c', 'exit', 'd'].map(question => ask(question))
  const late = ask('loop', 500)
  expect(await Promise.all([...questions, late, ask('e')])).toEqual([
    'a!',
    'No.',
    'b!',
    'Gone.',
    'c!',
    'The thread ended before it answered.',
    'd!',
    'No answer after 0.5 s.',
    'e!',
  ])
  expect(told.join()).toBe('on a,on fail,on b,on crash,on c,on exit,on d,on loop,on e')
  await thread.end()
  expect(await ask('f')).toBe('The thread has ended.')
})

test('a thread that tells of its progress is not late', async () => {
  const file = threadFile('for (let i = 0; i < question; i++) { pause(250); tell(i) }')
  const thread = new WorkerThread<number, void, number>(file)
  await thread.ask(0)
  // Six pauses of 250 ms make 1500 ms, more than the limit, but each `tell` starts the 1200 ms
  // again. The question before this one has already started the thread, so loading isn't counted.
  await thread.ask(6, { limitMs: 1200 })
  await thread.end()
})

test('a thread is ended before or after what must not be broken off', async () => {
  const file = join(folder, 'written')
  const thread = new WorkerThread<string, void, string>(
    threadFile(`
      unbroken(() => { tell('begun'); pause(300); writeFileSync(question, 'whole') })
      for (;;) unbroken(() => {})`),
  )
  // Waits until the thread is inside `unbroken`. `end` then has to stand still until the file is
  // written; the next `unbroken` throws, which ends the loop.
  await new Promise<string>(resolve => {
    thread.ask(file, { onProgress: resolve }).catch(() => {})
  })
  await thread.end()
  expect(readFileSync(file, 'utf8')).toBe('whole')
})

test('a pool gives each question its own answer, and a lost thread is replaced', async () => {
  // Later questions pause for less, 80 ms for 1 and none for 9, so answers overtake each other.
  // Questions 4 and 8 end their threads.
  const file = threadFile(`if (question % 4 === 0) process.exit(); pause(10 * (9 - question)); return question`)
  const pool = new WorkerPool<number, number>(file, 3)
  const answers = [1, 2, 3, 4, 5, 6, 7, 8, 9].map(question => pool.ask(question).catch(() => 'lost'))
  expect(await Promise.all(answers)).toEqual([1, 2, 3, 'lost', 5, 6, 7, 'lost', 9])
  await pool.end()
  await expect(pool.ask(1)).rejects.toThrow('ended')
})
