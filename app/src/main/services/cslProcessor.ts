// Formats records of entries in a citation style. The processor is large and slow to begin with, so it is loaded on first
// use and keeps one engine for each style.

import { createRequire } from 'node:module'
import type { CslItem } from '../store/views.ts'

export type Format = 'text' | 'html'

interface Engine {
  updateItems(ids: string[], unsorted: boolean): void
  makeBibliography(page?: {
    page_start: true | string
    page_length: number
  }): [{ done?: boolean; entry_ids: string[][] }, string[]]
  previewCitationCluster(
    citation: { citationItems: { id: string }[]; properties: { noteIndex: number } },
    before: [],
    after: [],
    format: Format,
  ): string
}

interface Processor {
  engine(items: CslItem[], styleId: string, locale: string, format: Format): Engine
  styles: Map<string, string>
}

let loaded: Processor | undefined

function processor(): Processor {
  if (loaded) return loaded
  const require = createRequire(import.meta.url)
  require('@citation-js/plugin-csl')
  const { plugins } = require('@citation-js/core') as { plugins: { config: { get(name: '@csl'): Processor } } }
  return (loaded = plugins.config.get('@csl'))
}

const knownStyle = (styleId: string): string => (processor().styles.has(styleId) ? styleId : 'apa')

/** The ids that the processor works with reach its HTML unescaped, so they are numbers and not cite keys. */
function engineFor(items: CslItem[], styleId: string, format: Format): { engine: Engine; ids: string[] } {
  const numbered = items.map((item, index) => ({ ...item, id: String(index) }))
  const engine = processor().engine(numbered, knownStyle(styleId), 'en-US', format)
  return { engine, ids: numbered.map(({ id }) => id) }
}

/** The reference list of the items, in the order that the style gives them. */
export function bibliography(items: CslItem[], styleId: string, format: Format): string {
  if (!items.length) return ''
  const { engine, ids } = engineFor(items, styleId, format)
  engine.updateItems(ids, false)
  return engine.makeBibliography()[1].join('')
}

/** One citation of all the items. */
export function citation(items: CslItem[], styleId: string, format: Format): string {
  const { engine, ids } = engineFor(items, styleId, format)
  engine.updateItems(ids, true)
  const citationItems = ids.map(id => ({ id }))
  return engine.previewCitationCluster({ citationItems, properties: { noteIndex: 0 } }, [], [], format)
}

/** Whether references are cited by their number in the list. */
export const isNumeric = (styleId: string): boolean =>
  /citation-format="numeric"/.test(processor().styles.get(knownStyle(styleId)) ?? '')

const PAGE = 20

/** The items as numbered references in their own order, a few with each step. */
export function* numberedReferences(items: CslItem[], styleId: string): Generator<string[]> {
  if (!items.length) return
  const { engine, ids } = engineFor(items, styleId, 'html')
  engine.updateItems(ids, true)
  let from: true | string = true
  for (let done = false; !done;) {
    const [page, references] = engine.makeBibliography({ page_start: from, page_length: PAGE })
    from = page.entry_ids.at(-1)?.[0] ?? true
    done = page.done || !references.length
    yield references
  }
}
