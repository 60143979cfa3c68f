import { addStyle, references, type CslItem } from '../render/csl.ts'
import { answerQuestions } from './worker.ts'

/** The style comes with its text, for users' styles are registered in the main thread only. */
export interface ReferencesTask {
  items: CslItem[]
  styleId: string
  style: string
}

answerQuestions<ReferencesTask, void, string[]>(({ items, styleId, style }, tell) => {
  addStyle(styleId, style)
  for (const some of references(items, styleId)) tell(some)
})
