// Keeps the index of PDF texts: hashes files and stores their words.

import { messageOf } from '#core/shared/messageOf.ts'
import { answerQuestions } from '../worker.ts'
import { PdfTextIndex } from './textIndex.ts'

export type IndexTask = { database: string } & (
  | { kind: 'tidy'; legacy: string }
  | { kind: 'outdated'; paths: string[]; pageLimit: number }
  | { kind: 'put'; path: string; text: string; pageLimit: number }
)

let index: PdfTextIndex | undefined

/** Answers the paths of PDFs whose text must be taken. */
answerQuestions<IndexTask, string[]>(task => {
  index ??= new PdfTextIndex(task.database)
  if (task.kind === 'outdated') return task.paths.filter(path => index!.check(path, task.pageLimit).extract)
  if (task.kind === 'put') index.put(task.path, task.text, task.pageLimit)
  else tidy(index, task.legacy)
  return []
})

/** Takes over text that still lies in a JSON file, and drops PDFs that are gone. */
function tidy(index: PdfTextIndex, legacy: string): void {
  try {
    const { imported, skipped } = index.importLegacyJson(legacy)
    if (imported) console.log(`[index] migrated ${imported} cached PDFs (${skipped} stale)`)
    const gone = index.evictMissing()
    if (gone) console.log(`[index] evicted ${gone} rows for files no longer on disk`)
  } catch (failure) {
    console.error('[index] legacy migration failed:', messageOf(failure))
  }
}
