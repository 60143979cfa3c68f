// The full-text index over a document's entries, in memory: one text for each entry, found by the beginnings of its words.

import { DatabaseSync, type StatementSync } from 'node:sqlite'
import { TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import type { BibItem } from '#core/model/item.ts'
import { toMatchQuery } from '#core/shared/searchQuery.ts'
import { toDisplay } from '#core/tex/display.ts'
import { fieldDisplayValue } from './fields.ts'
import {
  ABSTRACT_COMPRESSED_FIELD,
  ABSTRACT_FIELD,
  ANNOTATION_FIELD,
  COMPRESSED_FIELD,
  readAbstract,
  readAnnotation,
} from './noteFields.ts'

export interface FtsRecord {
  id: string
  text: string
}

/** Notes and abstracts are searched as they read, whatever form they are stored in. */
const DECODED = new Set(
  [ANNOTATION_FIELD, COMPRESSED_FIELD, ABSTRACT_FIELD, ABSTRACT_COMPRESSED_FIELD].map(name => name.toLowerCase()),
)

/** All that an entry can be found by: its own fields, without those that it inherits. */
export function itemSearchText(item: BibItem): string {
  const pieces = [item.citeKey, item.type]
  for (const name of item.fieldNames())
    if (!DECODED.has(name.toLowerCase()) && !TMRL_FILE_RE.test(name))
      pieces.push(fieldDisplayValue(name, item.stringValueOfField(name)))
  for (const text of [readAnnotation(item), readAbstract(item, false)]) if (text) pieces.push(toDisplay(text))
  return pieces.join(' \n ')
}

export class FtsIndex {
  #database: DatabaseSync | undefined
  readonly available: boolean
  /** Rows are found by their number, which is a hundred times as fast as by the id that they hold. */
  readonly #rows = new Map<string, number>()
  readonly #ids = new Map<number, string>()
  #last = 0
  #statements: Record<'insert' | 'remove' | 'search', StatementSync> | undefined

  constructor() {
    try {
      this.#database = new DatabaseSync(':memory:')
      this.#database.exec(
        "CREATE VIRTUAL TABLE docs USING fts5(body, content='', contentless_delete=1, tokenize='porter unicode61')",
      )
      this.#statements = {
        insert: this.#database.prepare('INSERT INTO docs(rowid, body) VALUES (?, ?)'),
        remove: this.#database.prepare('DELETE FROM docs WHERE rowid = ?'),
        search: this.#database.prepare('SELECT rowid FROM docs WHERE docs MATCH ? ORDER BY rank'),
      }
      // A deletion reports numbers too large for others.
      this.#statements.remove.setReadBigInts(true)
      this.#statements.search.setReturnArrays(true)
    } catch {
      this.close()
    }
    this.available = this.#database !== undefined
  }

  /** Replaces all that the index holds. */
  rebuild(records: Iterable<FtsRecord>): void {
    this.together(() => {
      for (const id of this.#rows.keys()) this.remove(id)
      for (const { id, text } of records) this.upsert(id, text)
    })
  }

  /** Many changes in one go take a third of the time. */
  together(changes: () => void): void {
    if (!this.#database) return
    this.#database.exec('BEGIN')
    try {
      changes()
    } finally {
      this.#database.exec('COMMIT')
    }
  }

  upsert(id: string, text: string): void {
    this.remove(id)
    if (!this.#statements) return
    const row = ++this.#last
    this.#statements.insert.run(row, text)
    this.#rows.set(id, row)
    this.#ids.set(row, id)
  }

  remove(id: string): void {
    const row = this.#rows.get(id)
    if (row === undefined) return
    this.#statements?.remove.run(row)
    this.#rows.delete(id)
    this.#ids.delete(row)
  }

  /** Ids of the entries that match what the user typed, best match first. */
  search(query: string): string[] {
    const match = toMatchQuery(query)
    if (!match || !this.#statements) return []
    try {
      const found = this.#statements.search.all(match) as unknown as [number][]
      return found.map(([row]) => this.#ids.get(row)!)
    } catch {
      return []
    }
  }

  close(): void {
    this.#database?.close()
    this.#database = undefined
    this.#statements = undefined
  }
}
