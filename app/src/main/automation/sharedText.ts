// Texts that go back and forth between two threads through memory that both see. Unlike with messages, either side can
// stand still until the other has answered, and an answer takes microseconds.

/** Room for one text; it grows with the longest. */
const ROOM = { first: 2 ** 16, most: 2 ** 29 }
/** The number of the side that spoke last, and the length of its text. */
const HEAD = 16

export const sharedMemory = (): SharedArrayBuffer => new SharedArrayBuffer(ROOM.first, { maxByteLength: ROOM.most })

/** One end of the memory. The two sides speak in turns, side 1 first. */
export class SharedText {
  readonly #memory: SharedArrayBuffer
  readonly #words: Int32Array
  readonly #side: 1 | 2

  constructor(memory: SharedArrayBuffer, side: 1 | 2) {
    this.#memory = memory
    this.#words = new Int32Array(memory, 0, 2)
    this.#side = side
  }

  /** Throws for a text that is longer than the memory can become. */
  send(text: string): void {
    const size = Buffer.byteLength(text) + HEAD
    if (size > this.#memory.byteLength) this.#memory.grow(size)
    this.#words[1] = Buffer.from(this.#memory, HEAD).write(text)
    Atomics.store(this.#words, 0, this.#side)
    Atomics.notify(this.#words, 0)
  }

  /** What the other side says next; nothing when it says nothing for that long. */
  receive(ms = Infinity): string | undefined {
    const other = 3 - this.#side
    // Most answers come before a thread could fall asleep and wake up again.
    for (let tries = 0; tries < 20_000; tries++) if (Atomics.load(this.#words, 0) === other) return this.#read()
    const end = performance.now() + ms
    for (;;) {
      const last = Atomics.load(this.#words, 0)
      if (last === other) return this.#read()
      const left = end - performance.now()
      if (left <= 0) return undefined
      Atomics.wait(this.#words, 0, last, left)
    }
  }

  #read(): string {
    return Buffer.from(this.#memory, HEAD, this.#words[1]).toString()
  }
}
