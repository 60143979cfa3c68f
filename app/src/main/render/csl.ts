// Formats records of entries in a citation style. The processor is large and slow to begin with, so it is loaded on first
// use and keeps one engine for each style.

import { createRequire } from 'node:module'
import { withoutResolver } from '#core/model/doi.ts'
import { unescapeTexReserved } from '#core/tex/tex.ts'

export type Format = 'text' | 'html'

export interface CslName {
  family?: string
  given?: string
  'non-dropping-particle'?: string
  suffix?: string
  literal?: string
}

export interface CslItem {
  id: string
  type: string
  title?: string
  'container-title'?: string
  volume?: string
  issue?: string
  page?: string
  publisher?: string
  'publisher-place'?: string
  DOI?: string
  URL?: string
  abstract?: string
  author?: CslName[]
  editor?: CslName[]
  issued?: { 'date-parts': number[][] }
}

interface Engine {
  sys: { retrieveItem: (id: string) => CslItem | undefined }
  setOutputFormat(format: Format): void
  updateItems(ids: string[], unsorted?: boolean): void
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

interface Register {
  has(name: string): boolean
  get(name: string): string
  add(name: string, xml: string): void
}

interface Processor {
  Engine: new (
    sys: Engine['sys'] & { retrieveLocale: (name: string) => string },
    style: string,
    locale: string,
    alwaysThisLocale: boolean,
  ) => Engine
  styles: Register
  locales: Register
}

let loaded: Processor | undefined

function processor(): Processor {
  if (loaded) return loaded
  // The engine is a package of the plugin that brings the styles.
  const require = createRequire(createRequire(import.meta.url).resolve('@citation-js/plugin-csl'))
  require('@citation-js/plugin-csl')
  const { plugins } = require('@citation-js/core') as { plugins: { config: { get(name: '@csl'): Processor } } }
  const { styles, locales } = plugins.config.get('@csl')
  const { Engine } = require('citeproc') as Processor
  return (loaded = { Engine, styles, locales })
}

/** The styles by their ids, each as the text of its CSL file. */
export const cslStyles = (): Register => processor().styles

/** The text of the style; that of "apa" when there is no such style. */
export function styleText(styleId: string): string {
  const styles = cslStyles()
  return styles.get(styles.has(styleId) ? styleId : 'apa')
}

const LOCALE = 'en-US'

/** What libraries hold as TeX's plain characters. Of straight quotes the processor makes those that the style has. */
const TYPOGRAPHY: Record<string, string> = {
  '---': '—',
  '--': '–',
  '``': '"',
  "''": '"',
  '`': "'",
  '~': ' ',
  '“': '"',
  '”': '"',
}

export const typeset = (text: string): string =>
  text.replace(/\$[^$]+\$|---?|``|''|[`~“”]/g, mark => TYPOGRAPHY[mark] ?? mark)

function typesetName(name: CslName): CslName {
  const parts = Object.entries(name).map(([part, text]: [string, string]) => [part, typeset(text)])
  const { given = '', ...others }: CslName = Object.fromEntries(parts)
  // The processor would never end telling apart two works by a given name like ".".
  const sound = given.replace(/^[\s.,!]+/, '')
  return sound ? { ...others, given: sound } : others
}

/** An apostrophe would become a curly one, which leads elsewhere. */
const address = (text: string): string => unescapeTexReserved(text).replaceAll("'", '%27')

/** The item as it is to be printed. */
function printed(item: CslItem, id: string): CslItem {
  const record = { ...item, id }
  for (const field of ['title', 'container-title', 'volume', 'issue', 'publisher', 'publisher-place'] as const)
    if (record[field]) record[field] = typeset(record[field])
  for (const field of ['author', 'editor'] as const) if (record[field]) record[field] = record[field].map(typesetName)
  if (record.URL) record.URL = address(record.URL)
  // Styles put the resolver in front.
  if (record.DOI) record.DOI = withoutResolver(address(record.DOI))
  return record
}

/** By the text of the style: one that is registered anew gets a new engine. */
const engines = new Map<string, Engine>()

/** The ids that the engine works with reach its HTML unescaped, so they are numbers and not cite keys. */
function engineFor(items: CslItem[], styleId: string, format: Format): { engine: Engine; ids: string[] } {
  const { Engine, locales } = processor()
  const style = styleText(styleId)
  const retrieveItem = (id: string) => {
    const item = items[Number(id)]
    return item && printed(item, id)
  }
  let engine = engines.get(style)
  if (!engine) {
    const retrieveLocale = (name: string) => locales.get(locales.has(name) ? name : LOCALE)
    engine = new Engine({ retrieveItem, retrieveLocale }, style, LOCALE, true)
    engines.set(style, engine)
  }
  engine.sys.retrieveItem = retrieveItem
  engine.updateItems([])
  engine.setOutputFormat(format)
  return { engine, ids: items.map((_, index) => String(index)) }
}

/** Builds the style's engine ahead of the first citation: that takes up to a second. */
export const prepareStyle = (styleId: string): void => void engineFor([], styleId, 'html')

/** Some styles set a reference's number and its text as two blocks side by side. They make one line here. */
const inOneLine = (reference: string): string =>
  reference.replace(
    /<div class="csl-left-margin">(.*?)<\/div>\s*<div class="csl-right-inline">(.*?)<\/div>/gs,
    (_, number: string, text: string) => `${number.trim()} ${text.trim()}`,
  )

/** The reference list of the items, in the order that the style gives them. */
export function bibliography(items: CslItem[], styleId: string, format: Format): string {
  if (!items.length) return ''
  const { engine, ids } = engineFor(items, styleId, format)
  engine.updateItems(ids)
  return engine.makeBibliography()[1].map(inOneLine).join('')
}

/** One citation of all the items. */
export function citation(items: CslItem[], styleId: string, format: Format): string {
  const { engine, ids } = engineFor(items, styleId, format)
  engine.updateItems(ids, true)
  const citationItems = ids.map(id => ({ id }))
  return engine.previewCitationCluster({ citationItems, properties: { noteIndex: 0 } }, [], [], format)
}

const PAGE = 50

/**
 * Every item as a reference, in HTML and in the given order, some with each step. No other call may come between the
 * steps: they would share the engine.
 */
export function* references(items: CslItem[], styleId: string): Generator<string[]> {
  if (!/variable="citation-number"/.test(styleText(styleId))) {
    for (const item of items) yield [bibliography([item], styleId, 'html')]
    return
  }
  // Alone, every reference would be number 1.
  const { engine, ids } = engineFor(items, styleId, 'html')
  engine.updateItems(ids, true)
  let last: true | string = true
  for (let left = items.length; left > 0; left -= PAGE) {
    const [page, some] = engine.makeBibliography({ page_start: last, page_length: PAGE })
    last = page.entry_ids.at(-1)![0]!
    yield some.map(inOneLine)
  }
}
