import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { WorkerThread } from './worker.ts'

test('a question that fails, crashes the thread or takes too long costs only itself', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'worker-'))
  const file = join(folder, 'thread.mjs')
  writeFileSync(
    file,
    `import { answerQuestions } from ${JSON.stringify(pathToFileURL(join(import.meta.dirname, 'worker.ts')).href)}
    answerQuestions((question, tell) => {
      tell('on ' + question)
      if (question === 'fail') throw new Error('No.')
      if (question === 'crash') setImmediate(() => { throw new Error('Gone.') })
      if (question === 'exit') process.exit()
      for (;question === 'loop';);
      return question === 'crash' ? new Promise(() => {}) : question + '!'
    })`,
  )
  const thread = new WorkerThread<string, string, string>(pathToFileURL(file))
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
  rmSync(folder, { recursive: true })
})
