// A thread for slow work that needs no document. The main thread asks it one question at a time; whatever goes wrong
// there, a crash included, fails that question only: the next one gets a new thread.

import { parentPort, Worker, type Transferable } from 'node:worker_threads'

interface Ask<Progress> {
  /** How long the answer may take. A thread that is late is ended, wherever it is. */
  limitMs?: number
  onProgress?: (progress: Progress) => void
  /** Buffers that move to the thread instead of being copied. */
  transfer?: Transferable[]
}

type Message<Answer, Progress> =
  | { kind: 'progress'; progress: Progress }
  | { kind: 'answer'; answer: Answer }
  | { kind: 'failure'; message: string }

interface Asked<Answer, Progress> extends Pick<Ask<Progress>, 'onProgress'> {
  resolve: (answer: Answer) => void
  reject: (failure: Error) => void
}

export class WorkerThread<Question, Answer, Progress = never> {
  readonly #file: URL
  #worker: Worker | undefined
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
    await this.#worker?.terminate()
  }

  async #ask(question: Question, { limitMs, onProgress, transfer }: Ask<Progress>): Promise<Answer> {
    if (this.#ended) throw new Error('The thread has ended.')
    const worker = (this.#worker ??= this.#start())
    worker.ref()
    let timer: NodeJS.Timeout | undefined
    try {
      return await new Promise<Answer>((resolve, reject) => {
        this.#asked = { resolve, reject, ...(onProgress && { onProgress }) }
        if (limitMs) timer = setTimeout(() => this.#lose(worker, `No answer after ${limitMs / 1000} s.`), limitMs)
        worker.postMessage(question, transfer)
      })
    } finally {
      clearTimeout(timer)
      this.#asked = undefined
      worker.unref() // An idle thread keeps no program from ending.
    }
  }

  #start(): Worker {
    const worker = new Worker(this.#file)
    worker.on('message', (message: Message<Answer, Progress>) => {
      if (message.kind === 'progress') this.#asked?.onProgress?.(message.progress)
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
    void worker.terminate()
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
