// Reads the text of PDFs.

import { readWholeFile } from '../../disk/readWholeFile.ts'
import { answerQuestions } from '../worker.ts'
import { stringsOf, withPdf } from './pages.ts'

export interface TextTask {
  path: string
  /** Pages from the first; 0 for all. */
  maxPages: number
}

/** The text of each page. */
answerQuestions<TextTask, string[]>(async ({ path, maxPages }) =>
  withPdf(new Uint8Array(await readWholeFile(path)), async pdf => {
    const texts: string[] = []
    const count = maxPages > 0 ? Math.min(maxPages, pdf.numPages) : pdf.numPages
    for (let number = 1; number <= count; number++) {
      const page = await pdf.getPage(number)
      texts.push((await stringsOf(page)).join(' '))
      page.cleanup()
    }
    return texts
  }),
)
