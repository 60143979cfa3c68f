// Formats a list of references in a thread of its own: a long one takes minutes.

import { parentPort, workerData } from 'node:worker_threads'
import type { CslItem } from '../store/views.ts'
import { cslStyles, references } from '../render/csl.ts'

/** The style comes with its text, for users' styles are registered in the main thread only. */
export interface ReferencesTask {
  items: CslItem[]
  styleId: string
  style: string
}

const { items, styleId, style } = workerData as ReferencesTask
cslStyles().add(styleId, style)
for (const some of references(items, styleId)) parentPort!.postMessage(some)
