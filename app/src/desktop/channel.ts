// The main process's end of a page's port: answers the page's calls and sends it notices.
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Session } from './browser.ts'
import { pack, unpack, type Delivery } from './port.ts'

/** Names in the page: what its port sends through, and what the main process reaches it by. */
export const SEND = '__send'
export const REACH = '__reach'

// From here on a file is faster than a message.
const LARGE = 200_000

interface Evaluated<T> {
  result: { value: T; objectId?: string }
  exceptionDetails?: { text: string; exception?: { description?: string } }
}

/** The page left before it answered. */
export class PageGone extends Error {}

export interface Context {
  id: number
  uniqueId: string
}

export class Channel {
  readonly #answer: (operation: string, request: unknown) => unknown
  #page?: { session: Session; context: Context }
  #open = Promise.withResolvers<void>()
  /** The calls not yet answered. */
  readonly calls = new Set<Promise<void>>()

  constructor(answer: (operation: string, request: unknown) => unknown) {
    this.#answer = answer
  }

  get isOpen(): boolean {
    return this.#page !== undefined
  }

  /** Settles while a page is there to hear. */
  get opened(): Promise<void> {
    return this.#open.promise
  }

  open(session: Session, context: Context) {
    this.#page = { session, context }
    this.#open.resolve()
  }

  /** The page has gone; notices wait for the next. */
  shut() {
    if (this.#page) this.#open = Promise.withResolvers()
    this.#page = undefined
  }

  /** A message of the port. Others may know the name it is sent through, so it counts only from the port's context. */
  receive(message: string, from: number) {
    if (from !== this.#page?.context.id) return
    const { promise, resolve } = Promise.withResolvers<void>()
    this.calls.add(promise) // before it is dealt with: it may look at the calls itself
    void this.#take(message).then(() => {
      this.calls.delete(promise)
      resolve()
    })
  }

  notify(name: string, payload: unknown) {
    if (this.#page) this.#deliver(name, payload).catch(() => {}) // left meanwhile: the next page asks anew
    else void this.opened.then(() => this.notify(name, payload))
  }

  /** Runs in the page with the rights of a user's click; a promise is awaited. */
  async evaluate<T>(expression: string): Promise<T> {
    return (await this.#evaluate<T>(expression, { returnByValue: true, userGesture: true })).value
  }

  async #evaluate<T>(expression: string, options: { returnByValue?: boolean; userGesture?: boolean } = {}) {
    if (!this.#page) throw new PageGone('The window shows no page.')
    const { session, context } = this.#page
    const { result, exceptionDetails } = await session
      .send<Evaluated<T>>('Runtime.evaluate', {
        expression,
        uniqueContextId: context.uniqueId,
        awaitPromise: true,
        ...options,
      })
      .catch(error => {
        throw new PageGone(error.message)
      })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result
  }

  async #take(message: string) {
    const [id, operation, text, bytes] = JSON.parse(message) as [number, string | null, string, string[]]
    try {
      const answer =
        operation === null
          ? await this.#pathOfFile(id)
          : await this.#answer(operation, unpack({ text, bytes: bytes.map(each => Uint8Array.fromBase64(each)) }))
      await this.#deliver(id, answer)
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error)
      await this.#send([id, message, '', []]).catch(() => {}) // the page that asked has gone
    }
  }

  async #pathOfFile(call: number) {
    const { objectId } = await this.#evaluate(`${REACH}.file(${call})`)
    const { path } = await this.#page!.session.send<{ path: string }>('DOM.getFileInfo', { objectId })
    return path
  }

  #send(delivery: Delivery) {
    return this.#evaluate(`${REACH}.deliver(${JSON.stringify(delivery)})`)
  }

  async #deliver(key: number | string, value: unknown) {
    const { text, bytes } = pack(value)
    if (bytes.reduce((size, each) => size + each.length, text.length) < LARGE)
      return this.#send([key, null, text, bytes.map(each => each.toBase64())])

    const folder = await mkdtemp(join(tmpdir(), 'tomarel-answer-'))
    try {
      const files = [text, ...bytes].map((_, index) => join(folder, String(index)))
      await Promise.all([text, ...bytes].map((part, index) => writeFile(files[index]!, part)))
      const { objectId } = await this.#evaluate(`${REACH}.input()`)
      const { session } = this.#page!
      await session.send('DOM.setFileInputFiles', { files, objectId })
      await session.send('Runtime.callFunctionOn', {
        objectId,
        functionDeclaration: `function (key) { return ${REACH}.deliverFiles(key, this.files) }`,
        arguments: [{ value: key }],
        awaitPromise: true,
      })
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }
}
