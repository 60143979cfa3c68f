// The words of all PDFs that open libraries have linked, in one database that outlasts the program: `pdf-index.db`. It
// holds which file has which words, not the text itself. Everything here may read whole files: the program writes in a
// thread (indexThread.ts), and only searches elsewhere.

import { createHash } from 'node:crypto'
import { closeSync, existsSync, openSync, readFileSync, readSync, renameSync, statSync, type Stats } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite'
import { messageOf } from '#core/shared/messageOf.ts'
import { charactersApart, toMatchQuery } from '#core/shared/searchQuery.ts'

/** A database of another version is emptied; its PDFs are read again. */
const SCHEMA_VERSION = 1

/** Without them the first letters typed take half a second. Databases of the same version may lack them. */
const PREFIXES = "prefix='1 2'"

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS files(
    path TEXT PRIMARY KEY, mtime_ms REAL NOT NULL, size INTEGER NOT NULL,
    pages INTEGER NOT NULL, md5 TEXT NOT NULL, fts_rowid INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS files_by_rowid ON files(fts_rowid);
  CREATE VIRTUAL TABLE IF NOT EXISTS pdf_fts USING fts5(
    body, content='', contentless_delete=1, tokenize='porter unicode61', ${PREFIXES}
  );`

/**
 * Databases that lack this view of their words may hold whole Chinese sentences as one word. These PDFs are outdated, as
 * if their text were taken at another page limit. Until they are read again, their other words are still found.
 */
const WORDS = `
  BEGIN;
  CREATE VIRTUAL TABLE pdf_words USING fts5vocab(pdf_fts, instance);
  UPDATE files SET pages = -1
    WHERE fts_rowid IN (SELECT doc FROM pdf_words WHERE term >= '\u0e00' AND length(term) > 1);
  COMMIT`

export interface PdfIndexCheck {
  /** Whether the file's text has to be taken, for the first time or anew. */
  extract: boolean
  reason: 'missing' | 'new' | 'page-limit' | 'unchanged' | 'unknown-hash' | 'restamped' | 'changed'
}

interface FileRow {
  mtime_ms: number
  size: number
  pages: number
  md5: string
  fts_rowid: number
}

interface LegacyRecord {
  text?: unknown
  mtimeMs?: unknown
  size?: unknown
  pages?: unknown
}

export class PdfTextIndex {
  #database: DatabaseSync | undefined
  readonly #statements = new Map<string, StatementSync>()
  /** Without it everything answers as for an index without files. */
  readonly available: boolean
  /** Why it is not available. */
  readonly failure: string | undefined

  constructor(path: string) {
    try {
      const database = (this.#database = new DatabaseSync(path, { timeout: 5000 }))
      database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL')
      const { user_version } = database.prepare('PRAGMA user_version').get() as { user_version: number }
      const schemaOf = database.prepare('SELECT sql FROM sqlite_schema WHERE name = ?')
      const table = schemaOf.get('pdf_fts')
      const isOld = table !== undefined && !String(table.sql).includes(PREFIXES)
      if (user_version !== SCHEMA_VERSION || isOld)
        database.exec(
          `DROP TABLE IF EXISTS pdf_fts; DROP TABLE IF EXISTS files; PRAGMA user_version = ${SCHEMA_VERSION}`,
        )
      database.exec(SCHEMA)
      if (!schemaOf.get('pdf_words')) database.exec(WORDS)
    } catch (failure) {
      this.failure = messageOf(failure)
      this.close()
    }
    this.available = this.#database !== undefined
  }

  #statement(sql: string): StatementSync {
    let statement = this.#statements.get(sql)
    if (!statement) {
      statement = this.#database!.prepare(sql)
      // A change of the text table may report numbers too large for others.
      if (!sql.startsWith('SELECT')) statement.setReadBigInts(true)
      this.#statements.set(sql, statement)
    }
    return statement
  }

  #run(sql: string, ...values: SQLInputValue[]): number {
    return Number(this.#statement(sql).run(...values).lastInsertRowid)
  }

  #together<T>(changes: () => T): T {
    this.#database!.exec('BEGIN IMMEDIATE')
    try {
      const result = changes()
      this.#database!.exec('COMMIT')
      return result
    } catch (failure) {
      this.#database!.exec('ROLLBACK')
      throw failure
    }
  }

  #rowOf(path: string): FileRow | undefined {
    return this.#statement('SELECT * FROM files WHERE path = ?').get(path) as FileRow | undefined
  }

  /** Reads the file only when its time or size is another than that of the stored text. */
  check(path: string, pages: number): PdfIndexCheck {
    const file = this.#database && statusOf(path)
    if (!file) return { extract: false, reason: 'missing' }
    const row = this.#rowOf(path)
    if (!row) return { extract: true, reason: 'new' }
    if (row.pages !== pages) return { extract: true, reason: 'page-limit' }
    if (row.mtime_ms === file.mtimeMs && row.size === file.size) return { extract: false, reason: 'unchanged' }
    if (!row.md5) return { extract: true, reason: 'unknown-hash' }
    if (md5File(path) !== row.md5) return { extract: true, reason: 'changed' }
    this.#run('UPDATE files SET mtime_ms = ?, size = ? WHERE path = ?', file.mtimeMs, file.size, path)
    return { extract: false, reason: 'restamped' }
  }

  /** Stores the text of a file in place of what was stored for it. */
  put(path: string, text: string, pages: number): void {
    const file = this.#database && statusOf(path)
    if (!file) return
    const md5 = md5File(path)
    this.#together(() => {
      const old = this.#rowOf(path)
      if (old) this.#run('DELETE FROM pdf_fts WHERE rowid = ?', old.fts_rowid)
      this.#insert('REPLACE', path, text, [file.mtimeMs, file.size, pages, md5])
    })
  }

  #insert(how: 'REPLACE' | 'INSERT', path: string, text: string, stamp: SQLInputValue[]): void {
    const row = this.#run('INSERT INTO pdf_fts(body) VALUES (?)', charactersApart(text))
    this.#run(`${how} INTO files VALUES (?, ?, ?, ?, ?, ?)`, path, ...stamp, row)
  }

  /** Paths of the files with the words that the user typed, best match first. */
  search(query: string): string[] {
    const match = toMatchQuery(query)
    if (!this.#database || !match) return []
    try {
      const found = this.#statement(
        'SELECT path FROM pdf_fts JOIN files ON fts_rowid = pdf_fts.rowid WHERE pdf_fts MATCH ? ORDER BY bm25(pdf_fts)',
      ).all(match) as { path: string }[]
      return found.map(({ path }) => path)
    } catch {
      return []
    }
  }

  has(path: string): boolean {
    return this.#database !== undefined && this.#rowOf(path) !== undefined
  }

  count(): number {
    if (!this.#database) return 0
    return (this.#statement('SELECT count(*) AS count FROM files').get() as { count: number }).count
  }

  /** Drops files that are gone from their folder; answers how many. Those of a drive that isn't there now are kept. */
  evictMissing(): number {
    if (!this.#database) return 0
    const files = this.#statement('SELECT path, fts_rowid FROM files').all() as { path: string; fts_rowid: number }[]
    const gone = files.filter(({ path }) => !existsSync(path) && existsSync(dirname(path)))
    if (gone.length)
      this.#together(() => {
        for (const { path, fts_rowid } of gone) {
          this.#run('DELETE FROM pdf_fts WHERE rowid = ?', fts_rowid)
          this.#run('DELETE FROM files WHERE path = ?', path)
        }
      })
    return gone.length
  }

  /** Takes over text that lies in a JSON file, and gives that another name. */
  importLegacyJson(file: string): { imported: number; skipped: number } {
    const counts = { imported: 0, skipped: 0 }
    if (!this.#database || !existsSync(file)) return counts
    let entries: Record<string, LegacyRecord | null>
    try {
      entries = (JSON.parse(readFileSync(file, 'utf8')) as { entries?: typeof entries }).entries ?? {}
    } catch {
      return counts
    }
    this.#together(() => {
      for (const [path, record] of Object.entries(entries)) {
        const { text, mtimeMs, size, pages = 40 } = record ?? {}
        const whole = typeof text === 'string' && [mtimeMs, size, pages].every(value => typeof value === 'number')
        if (!whole || !existsSync(path)) {
          counts.skipped++
          continue
        }
        // Without a digest, which would have us read every PDF now.
        if (!this.has(path))
          this.#insert('INSERT', path, text, [mtimeMs as number, size as number, pages as number, ''])
        counts.imported++
      }
    })
    try {
      renameSync(file, `${file}.bak`)
    } catch {
      // It is read again at the next start, and changes nothing then.
    }
    return counts
  }

  close(): void {
    try {
      this.#database?.close()
    } catch {
      // It is as good as closed.
    }
    this.#statements.clear()
    this.#database = undefined
  }
}

/** Nothing for what is no file: a device may have no end. */
function statusOf(path: string): Stats | undefined {
  try {
    const status = statSync(path)
    return status.isFile() ? status : undefined
  } catch {
    return undefined
  }
}

/** Empty for a file that can't be read. */
function md5File(path: string): string {
  const hash = createHash('md5')
  const chunk = Buffer.allocUnsafe(2 ** 20)
  let file: number | undefined
  try {
    file = openSync(path, 'r')
    for (let read; (read = readSync(file, chunk)) > 0;) hash.update(chunk.subarray(0, read))
    return hash.digest('hex')
  } catch {
    return ''
  } finally {
    if (file !== undefined) closeSync(file)
  }
}
