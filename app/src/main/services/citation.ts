// One entry as a reference, made in a thread that stays: the first one of a style takes a second, in which nothing else
// would be answered.

import { addedStyle, type CslItem } from '../render/csl.ts'
import type { CitationTask } from './citationThread.ts'
import { WorkerThread } from './worker.ts'

const thread = new WorkerThread<CitationTask, string>(new URL('citationThread.ts', import.meta.url))

export const citeEntry = (item: CslItem, styleId: string, autolink: boolean): Promise<string> =>
  thread.ask({ item, styleId, style: addedStyle(styleId), autolink })

/** Gets the style ready ahead of the first entry. */
export function prepareCitations(styleId: string): void {
  thread.ask({ styleId, style: addedStyle(styleId), autolink: false }).catch(() => {})
}
