// A thread for slow work that needs no document. The main thread asks it one question at a time; whatever goes wrong
// there, a crash included, fails that question only: the next one gets a new thread.

import { parentPort, Worker, workerData, type Transferable } from 'node:worker_threads'

interface Ask<Progress> {
  /** How long the answer, or the next progress, may take. A thread that is late is ended, wherever it is. */
  limitMs?: number
  onProgress?: (progress: Progress) => void
  /** Buffers that move to the thread instead of being copied. */
  transfer?: Transferable[]
}

type Message<Answer, Progress> =
  | { kind: 'progress'; progress: Progress }
  | { kind: 'answer'; answer: Answer }
  | { kind: 'failure'; message: string }

interface Asked<Answer, Progress> {
  onProgress: (progress: Progress) => void
  resolve: (answer: Answer) => void
  reject: (failure: Error) => void
}

export class WorkerThread<Question, Answer, Progress = never> {
  readonly #file: URL
  #worker: Worker | undefined
  #hold = newHold()
  /** The question under way. */
  #asked: Asked<Answer, Progress> | undefined
  #last: Promise<unknown> = Promise.resolve()
  #ended = false

  /** `file` is a module that calls `answerQuestions`. It is started by the first question. */
  constructor(file: URL) {
    this.#file = file
  }

  /** Questions that come while one is being answered wait for their turn. */
  ask(question: Question, how: Ask<Progress> = {}): Promise<Answer> {
    const answer = this.#last.then(() => this.#ask(question, how))
    this.#last = answer.catch(() => {})
    return answer
  }

  /** Ends the thread at once; what it was asked fails. */
  async end(): Promise<void> {
    this.#ended = true
    if (this.#worker) await terminate(this.#worker, this.#hold)
  }

  async #ask(question: Question, { limitMs, onProgress, transfer }: Ask<Progress>): Promise<Answer> {
    if (this.#ended) throw new Error('The thread has ended.')
    const worker = (this.#worker ??= this.#start())
    worker.ref()
    const late = () => this.#lose(worker, `No answer after ${limitMs! / 1000} s.`)
    const timer = limitMs ? setTimeout(late, limitMs) : undefined
    try {
      return await new Promise<Answer>((resolve, reject) => {
        this.#asked = {
          resolve,
          reject,
          onProgress(progress) {
            timer?.refresh()
            onProgress?.(progress)
          },
        }
        worker.postMessage(question, transfer)
      })
    } finally {
      clearTimeout(timer)
      this.#asked = undefined
      worker.unref() // An idle thread keeps no program from ending.
    }
  }

  #start(): Worker {
    this.#hold = newHold()
    const worker = new Worker(this.#file, { workerData: this.#hold })
    worker.on('message', (message: Message<Answer, Progress>) => {
      if (message.kind === 'progress') this.#asked?.onProgress(message.progress)
      else if (message.kind === 'answer') this.#asked?.resolve(message.answer)
      else this.#asked?.reject(new Error(message.message))
    })
    worker.on('error', (error: Error) => this.#lose(worker, error.message))
    worker.on('exit', () => this.#lose(worker, 'The thread ended before it answered.'))
    return worker
  }

  /** A lost thread is told of more than once; only the first time counts, for by now another may be at work. */
  #lose(worker: Worker, message: string): void {
    if (this.#worker !== worker) return
    this.#worker = undefined
    this.#asked?.reject(new Error(message))
    void terminate(worker, this.#hold)
  }
}

type Thread<Question, Answer> = WorkerThread<Question, Answer>

/** Several threads of one kind: a question goes to one that is free, or waits for the first that will be. */
export class WorkerPool<Question, Answer> {
  readonly #threads: Thread<Question, Answer>[]
  readonly #free: Thread<Question, Answer>[]
  readonly #waiting: ((thread: Thread<Question, Answer>) => void)[] = []

  constructor(file: URL, size: number) {
    this.#threads = Array.from({ length: size }, () => new WorkerThread(file))
    this.#free = [...this.#threads]
  }

  async ask(question: Question, how?: Ask<never>): Promise<Answer> {
    const thread = this.#free.pop() ?? (await new Promise<Thread<Question, Answer>>(free => this.#waiting.push(free)))
    try {
      return await thread.ask(question, how)
    } finally {
      const next = this.#waiting.shift()
      if (next) next(thread)
      else this.#free.push(thread)
    }
  }

  async end(): Promise<void> {
    await Promise.all(this.#threads.map(thread => thread.end()))
  }
}

// ---- What must not be broken off

/** Shared with the thread: whether it is in the middle of something, and whether it is about to be ended. */
const newHold = () => new Int32Array(new SharedArrayBuffer(4))
const BUSY = 1
const ENDING = 2
const LONGEST_HOLD_MS = 10_000

function terminate(worker: Worker, hold: Int32Array): Promise<number> {
  if (Atomics.or(hold, 0, ENDING) & BUSY) Atomics.wait(hold, 0, BUSY | ENDING, LONGEST_HOLD_MS)
  return worker.terminate()
}

/**
 * For the thread: does something that must not stop half-way, such as putting a new file in the place of another. Whoever
 * ends the thread stands still meanwhile, so keep it short.
 */
export function unbroken<T>(body: () => T): T {
  const hold = workerData as Int32Array
  if (Atomics.compareExchange(hold, 0, 0, BUSY)) throw new Error('The thread is being ended.')
  try {
    return body()
  } finally {
    Atomics.and(hold, 0, ENDING)
    Atomics.notify(hold, 0)
  }
}

/** The thread's side: `answer` is called with each question, and may tell how far it is. */
export function answerQuestions<Question, Answer, Progress = never>(
  answer: (question: Question, tell: (progress: Progress) => void) => Answer | Promise<Answer>,
): void {
  const port = parentPort!
  const send = (message: Message<Answer, Progress>) => port.postMessage(message)
  port.on('message', async (question: Question) => {
    try {
      send({ kind: 'answer', answer: await answer(question, progress => send({ kind: 'progress', progress })) })
    } catch (failure) {
      send({ kind: 'failure', message: failure instanceof Error ? failure.message : String(failure) })
    }
  })
}
