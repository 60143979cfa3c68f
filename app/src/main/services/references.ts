// Lists of references, made in a thread of their own: a long one takes minutes.

import { styleText, type CslItem } from '../render/csl.ts'
import type { ReferencesTask } from './referencesThread.ts'
import { WorkerThread } from './worker.ts'

/** The entries as a list of references in their own order. */
export async function formatReferences(
  items: CslItem[],
  styleId: string,
  onProgress: (done: number) => void = () => {},
): Promise<string[]> {
  if (!items.length) return []
  const references: string[] = []
  const thread = new WorkerThread<ReferencesTask, void, string[]>(new URL('referencesThread.ts', import.meta.url))
  try {
    await thread.ask(
      { items, styleId, style: styleText(styleId) },
      {
        onProgress: some => {
          references.push(...some)
          onProgress(references.length)
        },
      },
    )
    return references
  } finally {
    await thread.end()
  }
}
