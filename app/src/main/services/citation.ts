// Citations and references, made in threads: the first of a style takes a second, and a long list takes minutes, in which
// nothing else would be answered.

import { renderUncited } from '../render/citations.ts'
import type { CslItem } from '../render/csl.ts'
import { addedStyle } from '../render/cslProcessor.ts'
import { findMissing, missingCommands } from '../store/noteCitations.ts'
import type { CitationTask, ScriptedTask, StyledTask } from './citationThread.ts'
import { WorkerThread } from './worker.ts'

const newThread = () => new WorkerThread<StyledTask, string[], string[]>(new URL('citationThread.ts', import.meta.url))

const styled = (styleId: string, task: CitationTask): StyledTask => ({ ...task, styleId, style: addedStyle(styleId) })

/** It stays, for the next citation takes milliseconds. */
const thread = newThread()

/** Another entry's citation waits for as long as one keeps the processor busy. */
const LIMIT_MS = 20_000

const ask = (styleId: string, task: CitationTask): Promise<string[]> =>
  thread.ask(styled(styleId, task), { limitMs: LIMIT_MS })

/** Apart from what windows show: a script may ask for a list that takes as long as it may run. */
const threadForScripts = newThread()

/** The references of the works, or one citation of them all. */
export async function citeForScript(styleId: string, task: ScriptedTask, limitMs: number): Promise<string> {
  const [text = ''] = await threadForScripts.ask(styled(styleId, task), { limitMs })
  return text
}

/** One entry as a reference. */
export async function citeEntry(item: CslItem, styleId: string, autolink: boolean): Promise<string> {
  const [html = ''] = await ask(styleId, { kind: 'entry', item, autolink })
  return html
}

/** Gets the style ready ahead of the first entry. */
export function prepareCitations(styleId: string): void {
  ask(styleId, { kind: 'prepare' }).catch(() => {})
}

/** What `show` answers once the notes in it have their citations. It is called again after each wait for some. */
export async function withCitations<T>(show: () => T): Promise<T> {
  for (;;) {
    const { shown, missing } = findMissing(show)
    if (!missing.length) return shown
    await Promise.all(
      missing.map(async citations => {
        const { cited, html } = citations
        const commands = missingCommands(citations)
        // Those that can't be made stay cite keys.
        const made = await ask(cited.styleId, { kind: 'notes', commands, cited }).catch(() =>
          commands.map(renderUncited),
        )
        commands.forEach((command, place) => html.set(command, made[place]))
      }),
    )
  }
}

/** Fails when no references can be made with the text of a style. Macros that name others twice may take it years. */
export const tryStyle = (style: string): Promise<unknown> =>
  inOwnThread({ kind: 'try', styleId: 'tried', style }, { limitMs: LIMIT_MS })

async function inOwnThread(task: StyledTask, how: Parameters<typeof thread.ask>[1]): Promise<void> {
  const ownThread = newThread()
  try {
    await ownThread.ask(task, how)
  } finally {
    await ownThread.end()
  }
}

/** The entries as a list of references in their own order; for paper with pictures of their formulas. */
export async function formatReferences(
  items: CslItem[],
  styleId: string,
  { forPaper = false, onProgress }: { forPaper?: boolean; onProgress?: (done: number) => void } = {},
): Promise<string[]> {
  if (!items.length) return []
  const references: string[] = []
  await inOwnThread(styled(styleId, { kind: 'list', items, forPaper }), {
    onProgress: some => {
      references.push(...some)
      onProgress?.(references.length)
    },
  })
  return references
}
