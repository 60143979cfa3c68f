// The full-text index over a document's entries, in memory: one text for each entry, found by the beginnings of its words.

import { DatabaseSync, type StatementSync } from 'node:sqlite'
import { TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import type { BibItem } from '#core/model/item.ts'
import { charactersApart, toMatchQuery } from '#core/shared/searchQuery.ts'
import { toDisplay } from '#core/tex/display.ts'
import { fieldDisplayValue, otherForm } from './fields.ts'
import { readAbstract, readAnnotation } from './noteFields.ts'

export interface FtsRecord {
  id: string
  text: string
}

/**
 * All that an entry can be found by: its own fields, without those that it inherits. Notes and abstracts are searched as
 * they read, whatever form they are stored in.
 */
export function itemSearchText(item: BibItem): string {
  const pieces = [item.citeKey, item.type]
  for (const name of item.fieldNames())
    if (!otherForm(name) && !TMRL_FILE_RE.test(name))
      pieces.push(fieldDisplayValue(name, item.stringValueOfField(name)))
  for (const text of [readAnnotation(item), readAbstract(item, false)]) if (text) pieces.push(toDisplay(text))
  return pieces.join(' \n ')
}

/**
 * Accents, the vowel signs of Hebrew and Arabic, the dot of फ़, what chooses a form of the character before it, and signs
 * such as those of Qurʾān and Hawaiʻi.
 */
const LEFT_OUT =
  /(?=\p{M})[\u0300-\u036F\u0483-\u0487\u0591-\u05C7\u064B-\u0652\u0670\u093C\uFE00-\uFE0F\u{E0100}-\u{E01EF}]|[ʹ-ʿ]/gu
/** Letters that are no others with an accent. */
const PLAIN_LETTERS = new Map(
  Object.entries({ ø: 'o', ł: 'l', đ: 'd', ð: 'd', þ: 'th', ß: 'ss', æ: 'ae', œ: 'oe', ı: 'i', ħ: 'h' }),
)

/**
 * Letters as people type them who search: `Nguyễn` as `nguyen`, `ещё` as `еще`. What other scripts add to a letter, as
 * Japanese and Hindi do, makes it another one and stays.
 */
const inPlainLetters = (text: string): string =>
  text.replace(/[^\0-\x7F]+/g, letters =>
    letters
      .toLowerCase()
      .normalize('NFD')
      .replace(LEFT_OUT, '')
      .replace(/[øłđðþßæœıħ]/g, letter => PLAIN_LETTERS.get(letter)!)
      .normalize('NFC'),
  )

/** The marks that are left belong to their words, which would end before them otherwise. */
const WORDS = "unicode61 categories 'L* M* N* Co'"

/**
 * The words are kept twice: as written, in the order of the hits, and without their endings, so that `graphs` finds a graph
 * too. Endings alone would not do: `optimization` is kept as `optim`, which doesn't begin with a typed `optimiz`.
 */
const TABLES = [
  { table: 'words', tokenizer: WORDS, order: 'ORDER BY rank' },
  { table: 'stems', tokenizer: `porter ${WORDS}`, order: '' },
]

type Statements = Record<'insert' | 'remove' | 'search', StatementSync>

export class FtsIndex {
  #database: DatabaseSync | undefined
  readonly available: boolean
  /** Rows are found by their number, which is a hundred times as fast as by the id that they hold. */
  readonly #rows = new Map<string, number>()
  readonly #ids = new Map<number, string>()
  #last = 0
  /** For each of the tables. */
  #statements: Statements[] = []

  constructor() {
    try {
      const database = (this.#database = new DatabaseSync(':memory:'))
      this.#statements = TABLES.map(({ table, tokenizer, order }) => {
        database.exec(
          `CREATE VIRTUAL TABLE ${table} USING fts5(body, content='', contentless_delete=1, tokenize="${tokenizer}")`,
        )
        const insert = database.prepare(`INSERT INTO ${table}(rowid, body) VALUES (?, ?)`)
        const remove = database.prepare(`DELETE FROM ${table} WHERE rowid = ?`)
        const search = database.prepare(`SELECT rowid FROM ${table} WHERE ${table} MATCH ? ${order}`)
        // A deletion reports numbers too large for others.
        remove.setReadBigInts(true)
        search.setReturnArrays(true)
        return { insert, remove, search }
      })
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
    if (!this.#database) return
    const row = ++this.#last
    const body = charactersApart(inPlainLetters(text))
    for (const { insert } of this.#statements) insert.run(row, body)
    this.#rows.set(id, row)
    this.#ids.set(row, id)
  }

  remove(id: string): void {
    const row = this.#rows.get(id)
    if (row === undefined) return
    for (const { remove } of this.#statements) remove.run(row)
    this.#rows.delete(id)
    this.#ids.delete(row)
  }

  /** Ids of the entries that match what the user typed, best match first; those with other forms of the words are last. */
  search(query: string): string[] {
    const match = toMatchQuery(inPlainLetters(query))
    if (!match) return []
    try {
      const found = this.#statements.flatMap(({ search }) => search.all(match) as unknown as [number][])
      return Array.from(new Set(found.map(([row]) => row)), row => this.#ids.get(row)!)
    } catch {
      return []
    }
  }

  close(): void {
    this.#database?.close()
    this.#database = undefined
    this.#statements = []
  }
}
