// The processor of citation styles, with what it has to be taught, and the styles that it works with.

import { createRequire } from 'node:module'
import type { CslItem, CslName, Format } from './csl.ts'

export interface Engine {
  sys: { retrieveItem: (id: string) => CslItem | undefined }
  setOutputFormat(format: Format): void
  updateItems(ids: string[], unsorted?: boolean): void
  makeBibliography(
    part?: { page_start: true | string; page_length: number } | { include: { field: 'id'; value: string }[] },
  ): [{ done?: boolean; entry_ids: string[][] }, string[]] | false // by a style that has none
  citation: { opt: { layout_suffix: string } }
  /** At position 0 stands what was not cited before. */
  makeCitationCluster(works: { id: string; position: 0 }[]): string
}

/** The names of one list on their way into a reference. */
interface NameOutput {
  etal_use_last: boolean
  _truncateNameList: (this: NameOutput, ...list: unknown[]) => CslName[]
}

/** Numbers of the work at hand, by their fields. The sign behind each joins it to the next. */
type ReadNumbers = Record<string, { plural?: number; numeric?: boolean; values: { joiningSuffix: string }[] }>

interface NumberReader {
  tmp: { shadow_numbers: ReadNumbers }
  processNumber: (this: NumberReader, node: unknown, item: CslItem, field: string, type: string) => void
}

interface Register {
  has(name: string): boolean
  get(name: string): string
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

export function processor(): Processor {
  if (loaded) return loaded
  // The engine is a package of the plugin that brings the styles.
  const require = createRequire(createRequire(import.meta.url).resolve('@citation-js/plugin-csl'))
  require('@citation-js/plugin-csl')
  const { plugins } = require('@citation-js/core') as { plugins: { config: { get(name: '@csl'): Processor } } }
  const { styles, locales } = plugins.config.get('@csl')
  const citeproc = require('citeproc') as Pick<Processor, 'Engine'> & {
    Engine: { prototype: NumberReader }
    NameOutput: { prototype: NameOutput }
    SUPERSCRIPTS_REGEXP: RegExp
  } & Record<(typeof NAME_PATTERNS)[number], RegExp>
  leaveOutOthers(citeproc.NameOutput.prototype)
  joinAllPages(citeproc.Engine.prototype)
  // It makes tags of characters such as "⁵", and a text that loses its tags would say "105".
  citeproc.SUPERSCRIPTS_REGEXP = /(?!)/g
  for (const name of NAME_PATTERNS) citeproc[name] = withMoreLetters(citeproc[name])
  citeproc.ROMANESQUE_REGEXP = new RegExp(citeproc.ROMANESQUE_REGEXP.source.replace(/]$/, `${MORE_SCRIPTS}]`))
  return (loaded = { Engine: citeproc.Engine, styles, locales })
}

/** The processor's patterns for names with blanks and initials. All others it prints as those of China. */
const NAME_PATTERNS = ['NAME_INITIAL_REGEXP', 'ROMANESQUE_REGEXP', 'STARTSWITH_ROMANESQUE_REGEXP'] as const

/** Latin letters of all languages, also behind signs: Ștefan, Ḥasan, ʿAlī. */
const withMoreLetters = ({ source }: RegExp): RegExp =>
  new RegExp(
    source.replaceAll(String.raw`\u00c0-\u017f`, String.raw`\u00c0-\u024f\u1e00-\u1eff`).replace(/^\^\(?/, '$&[ʹ-ʿ]?'),
  )

/** Armenian, those of India, Georgian and Ethiopic: their names have blanks, but get no initials. */
const MORE_SCRIPTS = String.raw`\u0530-\u058f\u0900-\u0dff\u10a0-\u10ff\u1200-\u137f`

/** Lists of people are shortened apart from those of institutions, and literal names are taken for the latter. */
export const OTHERS_PRINTED: CslName = { family: 'others' }

/**
 * The processor writes "et al." only where it shortens a list itself. Its count of the names is taken already when it
 * comes here, so a list without its last one counts as shortened.
 */
function leaveOutOthers(output: NameOutput): void {
  const truncate = output._truncateNameList
  output._truncateNameList = function (...list) {
    const names = truncate.apply(this, list)
    const last = names.at(-1)
    if (!last || last.given || last.family !== OTHERS_PRINTED.family) return names
    this.etal_use_last = false
    return names.slice(0, -1)
  }
}

/** The processor knows ranges of plain numbers only, and would write "p. 12:1-12:15". */
function joinAllPages(reader: NumberReader): void {
  const process = reader.processNumber
  reader.processNumber = function (node, item, field, type) {
    if (field === 'page' && !this.tmp.shadow_numbers[field]?.values.length) {
      process.call(this, false, item, field, type)
      const pages = this.tmp.shadow_numbers[field]
      if (pages && !pages.numeric && pages.values.length > 1) {
        pages.plural = 1
        for (const page of pages.values) if (page.joiningSuffix === '-') page.joiningSuffix = '–'
      }
    }
    process.call(this, node, item, field, type)
  }
}

/** Users' styles by their ids, each as the text of its CSL file. They are kept here, for the processor loads slowly. */
const addedStyles = new Map<string, string>()

/** Adds a style, or puts it in the place of the one that has the id. */
export const addStyle = (styleId: string, style: string): void => void addedStyles.set(styleId, style)

/** The text of a user's style. */
export const addedStyle = (styleId: string): string | undefined => addedStyles.get(styleId)

/** The text of the style; that of "apa" when there is no such style. */
export function styleText(styleId: string): string {
  const { styles } = processor()
  const known = addedStyles.has(styleId) || styles.has(styleId) ? styleId : 'apa'
  return addedStyles.get(known) ?? styles.get(known)
}
