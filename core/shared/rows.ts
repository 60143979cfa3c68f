// Rows of the publications table on their way to a page. A library has many and an edit changes one, so a page is sent
// each row once and afterwards only where it stands. Rows never change: an edited entry has a new one.

import type { PublicationList, PublicationRow, RowDelivery } from './contract.ts'

const MEMBERS: Record<keyof PublicationRow, true> = {
  id: true,
  citeKey: true,
  type: true,
  authorsDisplay: true,
  title: true,
  year: true,
  hasKeywords: true,
  hasAnnotation: true,
  attachmentCount: true,
  read: true,
  rating: true,
  color: true,
  extra: true,
}
const COLUMNS = Object.keys(MEMBERS) as (keyof PublicationRow)[]

/** What the main process remembers for one page. */
export class SentRows {
  #numbers = new Map<PublicationRow, number>()
  /** Rows of the longest list since the last reset: a small group between two looks at the library forgets nothing. */
  #most = 0

  /** `known` is how many rows the page has: fewer than were sent after it was loaded again. */
  pack({ rows, total }: PublicationList, known: number): RowDelivery {
    // Rows that are gone are forgotten when they are the most.
    this.#most = Math.max(this.#most, rows.length)
    const reset = known !== this.#numbers.size || known > 2 * this.#most + 1000
    if (reset) {
      this.#numbers = new Map()
      this.#most = rows.length
    }
    const order = new Uint32Array(rows.length)
    const fresh: PublicationRow[] = []
    rows.forEach((row, index) => {
      let number = this.#numbers.get(row)
      if (number === undefined) {
        number = this.#numbers.size
        this.#numbers.set(row, number)
        fresh.push(row)
      }
      order[index] = number
    })
    const columns = COLUMNS.map(name => fresh.map(row => row[name] ?? null))
    return {
      total,
      order: new Uint8Array(order.buffer),
      reset,
      fresh: new TextEncoder().encode(JSON.stringify(columns)),
    }
  }
}

/** What the page remembers. Deliveries must be unpacked in the order in which they were asked for. */
export class KnownRows {
  #rows: PublicationRow[] = []

  get count(): number {
    return this.#rows.length
  }

  unpack({ total, order, reset, fresh }: RowDelivery): PublicationList {
    if (reset) this.#rows = []
    const columns = JSON.parse(new TextDecoder().decode(fresh)) as unknown[][]
    for (let index = 0; index < columns[0]!.length; index++) {
      const row: Record<string, unknown> = {}
      COLUMNS.forEach((name, column) => {
        const value = columns[column]![index]
        if (value !== null) row[name] = value
      })
      this.#rows.push(row as unknown as PublicationRow)
    }
    const numbers = new Uint32Array(order.buffer, order.byteOffset, order.byteLength / 4)
    return { total, rows: Array.from(numbers, number => this.#rows[number]!) }
  }
}
