// Keeps the PDFs of open libraries searchable by their text, while full-text search is on.

import { join } from 'node:path'
import { messageOf } from '#core/shared/messageOf.ts'
import { getSettings, onSettings } from '../../settings.ts'
import type { Shell } from '../../shell.ts'
import type { PdfIndex } from '../../store/state.ts'
import { WorkerThread } from '../worker.ts'
import type { IndexTask } from './indexThread.ts'
import { PdfPool } from './pdfText.ts'
import { PdfTextIndex } from './textIndex.ts'

/** A library is shown, and a change is done, before its PDFs are looked at. */
const DELAY_MS = 2000

export class PdfIndexing {
  readonly pool = new PdfPool()
  readonly #shell: Shell
  readonly #soon = new Set<string>()
  readonly #thread = new WorkerThread<IndexTask, string[]>(new URL('indexThread.ts', import.meta.url))
  #opening: Promise<void> | undefined
  #index: PdfTextIndex | undefined
  /** At which the open libraries were read. */
  #pageLimit = getSettings().ftsPageLimit

  constructor(shell: Shell) {
    this.#shell = shell
    onSettings(['ftsPageLimit', 'fullTextSearch'], ({ ftsPageLimit, fullTextSearch }) => {
      if (!fullTextSearch) return
      const force = ftsPageLimit !== this.#pageLimit
      this.#pageLimit = ftsPageLimit
      for (const id of shell.windows.documents()) void this.indexDocument(id, force)
    })
  }

  /** To be called when a library was opened or changed: PDFs that are new in it are read a little later. */
  follow(documentId: string): void {
    if (!getSettings().fullTextSearch || this.#soon.has(documentId)) return
    this.#soon.add(documentId)
    const look = () => {
      this.#soon.delete(documentId)
      void this.indexDocument(documentId)
    }
    setTimeout(look, DELAY_MS).unref()
  }

  /** Reads the PDFs of the library that are new or have changed; `force` looks again at those that were seen to. */
  async indexDocument(documentId: string, force = false): Promise<void> {
    const { store, windows } = this.#shell
    const pageLimit = this.#pageLimit
    const extract = (path: string) => this.pool.extract(path, pageLimit)
    const tell = (done: number, total: number, error?: string) =>
      windows.notify(windows.windowForDoc(documentId), 'indexProgress', {
        documentId,
        done,
        total,
        ...(error && { error }),
      })
    try {
      await (this.#opening ??= this.#open())
      await store[force ? 'reindexAttachments' : 'indexAttachments'](documentId, extract, tell, pageLimit)
    } catch (failure) {
      const error = messageOf(failure)
      console.error('[index]', error) // everything else is still found
      tell(0, 0, error)
    }
  }

  async #open(): Promise<void> {
    const { store, desktop } = this.#shell
    const inProfile = (name: string) => join(desktop.paths.userData, name)
    const database = inProfile('pdf-index.db')
    await this.#thread
      .ask({ kind: 'tidy', database, legacy: inProfile('pdf-text-cache.json') })
      .catch((failure: unknown) => console.error('[index]', messageOf(failure)))
    const index = (this.#index = new PdfTextIndex(database))
    store.setPdfIndex({
      available: index.available,
      outdated: (paths, pageLimit) => this.#thread.ask({ kind: 'outdated', database, paths, pageLimit }),
      put: async (path, text, pageLimit) => {
        await this.#thread.ask({ kind: 'put', database, path, text, pageLimit })
      },
      search: query => index.search(query),
    } satisfies PdfIndex)
    if (index.failure) throw new Error(index.failure)
  }

  /** For good: the program ends. */
  end(): void {
    void this.pool.destroy()
    void this.#thread.end()
    this.#index?.close()
  }
}
