/*
 * Compiles the template anew for each question and answers with the text it gives for the context.
 */
import { compileTemplate } from '../render/panels.ts'
import type { TemplateContext } from '../store/exports.ts'
import { answerQuestions } from './worker.ts'

export interface TemplateTask {
  body: string
  context: TemplateContext
}

answerQuestions<TemplateTask, string>(({ body, context }) => compileTemplate(body)(context))
