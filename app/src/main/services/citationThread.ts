import { formatCitation, renderCites, type Cited } from '../render/citations.ts'
import { addStyle, prepareStyle, references, type CslItem } from '../render/csl.ts'
import { answerQuestions } from './worker.ts'

export type CitationTask =
  | { kind: 'prepare' }
  | { kind: 'entry'; item: CslItem; autolink: boolean }
  | { kind: 'notes'; commands: string[]; cited: Cited }
  | { kind: 'list'; items: CslItem[] }

/** With the text of a user's style: those are registered in the main thread only. */
export type StyledTask = CitationTask & { styleId: string; style: string | undefined }

answerQuestions<StyledTask, string[], string[]>((task, tell) => {
  const { styleId, style } = task
  if (style !== undefined) addStyle(styleId, style)
  if (task.kind === 'entry') return [formatCitation(task.item, styleId, task.autolink)]
  if (task.kind === 'notes') return renderCites(task.commands, task.cited)
  if (task.kind === 'list') for (const some of references(task.items, styleId)) tell(some)
  else prepareStyle(styleId)
  return []
})
