// Gives scanned PDFs a layer of text, so that it can be searched and copied. The originals are kept in a folder of their
// own.

import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { OcrEntryResult, OcrProgress } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { getSettings } from '../../settings.ts'
import type { Shell } from '../../shell.ts'
import { WorkerThread } from '../worker.ts'
import type { RecognitionProgress, RecognitionTask } from './recognitionThread.ts'

/** A page takes seconds; one that takes longer than this never ends. */
const LIMIT_MS = 5 * 60_000

/**
 * What became of all the PDFs of one entry together; `replaced` and `failed` can both be true.
 */
interface Outcome {
  replaced: boolean
  failed: boolean
  pages: number
}

/**
 * The order of the checks matters: an entry with one PDF done and one failed counts as `ocred`,
 * and its message tells of the failure. If neither flag is set, the thread found nothing to add.
 */
const resultOf = ({ replaced, failed, pages }: Outcome): Pick<OcrEntryResult, 'status' | 'message' | 'pages'> => {
  if (replaced)
    return {
      status: 'ocred',
      message: failed
        ? 'Added a searchable text layer to some PDFs (originals backed up); one or more others could not be processed and were left unchanged.'
        : `Added a searchable text layer (${pages} pages). The original was backed up to the OCR Backups folder.`,
      pages,
    }
  if (failed) return { status: 'error', message: 'OCR failed for this entry.' }
  return { status: 'skipped', message: 'PDF already has a text layer.' }
}

/** One result for each entry that is still there. */
export async function ocrScannedPdfs(
  { store, desktop, indexing }: Shell,
  { documentId, itemIds, lang: wanted }: { documentId: string; itemIds: string[]; lang?: string },
  onProgress: (progress: OcrProgress) => void,
): Promise<{ results: OcrEntryResult[] }> {
  // An empty string means English too, hence `||`.
  const lang = wanted || 'eng'
  const results: OcrEntryResult[] = []
  const thread = new WorkerThread<RecognitionTask, boolean, RecognitionProgress>(
    new URL('recognitionThread.ts', import.meta.url),
  )
  let quitting = false
  // Ending the thread stops the page in work, and the flag makes the loop pass over the entries
  // that remain.
  const off = desktop.on('willQuit', () => {
    quitting = true
    void thread.end()
  })
  try {
    try {
      // A task without a PDF only starts the engine with its language. If that fails, the user
      // gets one message instead of the same one for each entry.
      await thread.ask({ lang }, { limitMs: LIMIT_MS })
    } catch (failure) {
      const message = `OCR engine could not start: ${messageOf(failure)}`
      return { results: itemIds.slice(0, 1).map(itemId => ({ itemId, citeKey: '', status: 'error', message })) }
    }
    const backups = join(desktop.paths.userData, 'OCR Backups')
    for (const [done, itemId] of itemIds.entries()) {
      // Looked up only when its turn comes, since the user may delete entries during a long run.
      // Such an entry gets no result.
      const item = store.itemById(documentId, itemId)
      if (!item || quitting) continue
      const { citeKey } = item
      const told = { documentId, total: itemIds.length, citeKey }
      // Attachments whose file is gone are left out; an entry with no others is reported as having
      // no PDF.
      const paths = store.itemPdfPaths(documentId, itemId).filter(path => existsSync(path))
      const outcome: Outcome = { replaced: false, failed: false, pages: 0 }
      for (const path of paths) {
        const onPage = (progress: RecognitionProgress) => {
          outcome.pages = progress.pages
          onProgress({ ...told, done, ...progress })
        }
        // Each PDF fails for itself: the reason goes to the console, and the next one is still
        // tried.
        try {
          mkdirSync(backups, { recursive: true })
          const pdf = { path, backup: join(backups, backupName(path)) }
          if (await thread.ask({ lang, pdf }, { limitMs: LIMIT_MS, onProgress: onPage })) outcome.replaced = true
        } catch (failure) {
          console.error(`[ocr] ${path}: ${messageOf(failure)}`)
          outcome.failed = true
        }
      }
      const result = paths.length ? resultOf(outcome) : ({ status: 'skipped', message: 'No PDF attachment.' } as const)
      results.push({ itemId, citeKey, ...result })
      // `done` was the number of entries finished before this one; now this one counts too.
      onProgress({ ...told, done: done + 1 })
    }
  } finally {
    // Runs after the early return as well, so neither the listener nor the thread outlives the
    // call.
    off()
    await thread.end()
  }
  // The index has to learn the new words; if no file got any, it is left as it is.
  if (getSettings().fullTextSearch && results.some(({ status }) => status === 'ocred'))
    await indexing.indexDocument(documentId, true)
  return { results }
}

/** `scan.pdf` → `scan (before OCR 2025-01-31T12-34-56-789Z 0f1e2d).pdf` */
function backupName(path: string): string {
  // Windows allows no colons in file names. The random digits keep apart files of the same name
  // from different folders, as all backups share one folder.
  const time = new Date().toISOString().replace(/[:.]/g, '-')
  return `${basename(path).replace(/\.pdf$/i, '')} (before OCR ${time} ${randomBytes(3).toString('hex')}).pdf`
}
