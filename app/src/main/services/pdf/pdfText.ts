// The text of PDFs, read in a few threads.

import { availableParallelism } from 'node:os'
import { WorkerPool } from '../worker.ts'
import type { TextTask } from './textThread.ts'

/** One processor is left to the windows. */
const THREADS = Math.max(1, Math.min(4, availableParallelism() - 1))
const LIMIT_MS = 5 * 60_000

export class PdfPool {
  readonly #threads = new WorkerPool<TextTask, string[]>(new URL('textThread.ts', import.meta.url), THREADS)

  /** The text of each page, up to `maxPages` (0: all). Of what can't be read as a PDF there are none. */
  async pages(path: string, maxPages: number): Promise<string[]> {
    if (!/\.pdf$/i.test(path)) return []
    return this.#threads.ask({ path, maxPages }, { limitMs: LIMIT_MS }).catch(() => [])
  }

  /** Each page ends with a line feed. */
  async extract(path: string, maxPages = 40): Promise<string> {
    return (await this.pages(path, maxPages)).map(text => `${text}\n`).join('')
  }

  destroy(): Promise<void> {
    return this.#threads.end()
  }
}
