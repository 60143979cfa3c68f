/*
 * Answers citation tasks inside a worker thread, one kind of task per branch. Short results come
 * back as the returned array, while a list of references leaves in portions through tell and ends
 * with an empty array. The caller therefore has to gather the portions itself.
 */
import {
  cslBibliography,
  cslCitation,
  formatCitation,
  renderCites,
  type CitationOptions,
  type Cited,
} from '../render/citations.ts'
import { prepareStyle, references, tryStyle, type CslItem } from '../render/csl.ts'
import { addStyle } from '../render/cslProcessor.ts'
import { withFormulasSet } from '../render/formulas.ts'
import { answerQuestions } from './worker.ts'

export interface ScriptedTask {
  kind: 'references' | 'citation'
  items: CslItem[]
  options: CitationOptions
}

export type CitationTask =
  | ScriptedTask
  | { kind: 'prepare' }
  | { kind: 'try' }
  | { kind: 'entry'; item: CslItem; autolink: boolean }
  | { kind: 'notes'; commands: string[]; cited: Cited }
  | { kind: 'list'; items: CslItem[]; forPaper: boolean }

/** With the text of a user's style: those are registered in the main thread only. */
export type StyledTask = CitationTask & { styleId: string; style: string | undefined }

answerQuestions<StyledTask, string[], string[]>(async (task, tell) => {
  const { styleId, style } = task
  // A style added in the main thread is unknown here, so its text comes with the task and is
  // registered before any branch uses the id.
  if (style !== undefined) addStyle(styleId, style)
  if (task.kind === 'entry') return [formatCitation(task.item, styleId, task.autolink)]
  if (task.kind === 'notes') return renderCites(task.commands, task.cited)
  if (task.kind === 'references') return [cslBibliography(task.items, styleId, task.options.format)]
  if (task.kind === 'citation') return [cslCitation(task.items, styleId, task.options)]
  if (task.kind === 'list')
    for (const some of references(task.items, styleId))
      tell(task.forPaper ? await Promise.all(some.map(withFormulasSet)) : some)
  else if (task.kind === 'try') tryStyle(styleId)
  else prepareStyle(styleId)
  // Reached by list, try and prepare: the caller learns only that the work ended without failing.
  return []
})
