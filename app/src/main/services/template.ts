// Export templates, filled in by a thread: with lists inside lists one takes for ever, and no window would answer.

import { messageOf } from '#core/shared/messageOf.ts'
import type { TemplateContext } from '../store/exports.ts'
import type { TemplateTask } from './templateThread.ts'
import { WorkerThread } from './worker.ts'

const thread = new WorkerThread<TemplateTask, string>(new URL('templateThread.ts', import.meta.url))

export const fillTemplate = (body: string, context: TemplateContext, limitMs: number): Promise<string> =>
  thread.ask({ body, context }, { limitMs }).catch((failure: unknown) => {
    throw new Error(`Template error: ${messageOf(failure)}`, { cause: failure })
  })
