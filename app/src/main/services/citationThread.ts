import { formatCitation } from '../render/citations.ts'
import { addStyle, prepareStyle, type CslItem } from '../render/csl.ts'
import { answerQuestions } from './worker.ts'

export interface CitationTask {
  /** Without one the style is got ready. */
  item?: CslItem
  styleId: string
  /** The text of a user's style: those are registered in the main thread only. */
  style: string | undefined
  autolink: boolean
}

answerQuestions<CitationTask, string>(({ item, styleId, style, autolink }) => {
  if (style !== undefined) addStyle(styleId, style)
  if (item) return formatCitation(item, styleId, autolink)
  prepareStyle(styleId)
  return ''
})
