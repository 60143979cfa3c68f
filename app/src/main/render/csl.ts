// Formats records of entries in a citation style. The processor has one engine for each style, which is slow to begin with
// and is kept.

import { withoutResolver } from '#core/model/doi.ts'
import { rewriteAroundMaths } from '#core/tex/maths.ts'
import { addressOf } from '#core/tex/syntax.ts'
import { OTHERS_PRINTED, processor, styleText, type Engine } from './cslProcessor.ts'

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
  'collection-title'?: string
  'collection-number'?: string
  edition?: string
  version?: string
  genre?: string
  volume?: string
  issue?: string
  number?: string
  page?: string
  publisher?: string
  'publisher-place'?: string
  DOI?: string
  URL?: string
  /** A code of two letters. */
  language?: string
  abstract?: string
  author?: CslName[]
  editor?: CslName[]
  translator?: CslName[]
  issued?: CslDate | undefined
  /** When a work first appeared that was printed again. */
  'original-date'?: CslDate | undefined
  /** When somebody read it at its address. */
  accessed?: CslDate | undefined
}

type CslDate = { 'date-parts': number[][] } | { literal: string }

/** Stands last in a list of names for further people: styles print "et al.", or what they have for it. */
export const OTHERS: CslName = Object.freeze({ literal: 'others' })

export const isOthers = ({ literal }: CslName): boolean => literal === OTHERS.literal

/** What libraries hold as TeX's plain characters. Of straight quotes the processor makes those that the style has. */
const TYPOGRAPHY: Record<string, string> = {
  '---': '—',
  '--': '–',
  '``': '"',
  "''": '"',
  '`': '‘',
  "'n'": '’n’', // Rock 'n' Roll
  '“': '"',
  '”': '"',
}

/** The second mark of „German quotes“ is the first of others: they stay as they are. */
const MARKS = /\$|---?|„[^„“”]*[“”]|``|''|[`“”]|(?<!\w)'n'(?!\w)/g

const typeset = (text: string): string => rewriteAroundMaths(text, MARKS, mark => TYPOGRAPHY[mark])

function typesetName(name: CslName): CslName {
  if (isOthers(name)) return OTHERS_PRINTED
  const parts = Object.entries(name).map(([part, text]: [string, string]) => [part, typeset(text)])
  const { given = '', ...others }: CslName = Object.fromEntries(parts)
  // The processor would never end telling apart two works by a given name like ".".
  const sound = given.replace(/^[\s.,!]+/, '')
  return sound ? { ...others, given: sound } : others
}

/** An apostrophe would become a curly one, which leads elsewhere. */
const address = (text: string): string => addressOf(text).replaceAll("'", '%27')

/**
 * A number such as 2019-07 or hep-th/9401001, which the processor would take for several. Only issues and volumes are
 * numbered from one to another.
 */
function oneNumber(text: string, field: string): string {
  const [, first, last] = /^(\d+)-(\d+)$/.exec(text) ?? []
  if ((field === 'issue' || field === 'volume') && Number(first) < Number(last)) return text
  const escaped = text.replaceAll('-', '\\-')
  return field === 'number' && /^\p{Ll}[^\s&,;–]*$/u.test(text) ? `<span class="nocase">${escaped}</span>` : escaped
}

const NUMBERS = ['volume', 'issue', 'number', 'collection-number'] as const

const TEXTS = [
  'title',
  'container-title',
  'collection-title',
  'collection-number',
  'edition',
  'version',
  'genre',
  'volume',
  'issue',
  'number',
  'publisher',
  'publisher-place',
] as const

/** A part that names no whole: styles would write "In" before nothing. */
const STANDING_ALONE: Record<string, string> = { chapter: 'book', 'paper-conference': 'document' }

/** An article that has a number instead of pages. */
const isNumbered = ({ number, page }: CslItem): boolean => page !== undefined && page === number

/** The item as it is to be printed. */
function printed(item: CslItem, id: string, pageIsEnough = false): CslItem {
  const record = { ...item, id }
  if (pageIsEnough && isNumbered(item)) delete record.number
  if (!record['container-title']) record.type = STANDING_ALONE[record.type] ?? record.type
  for (const field of TEXTS) if (record[field]) record[field] = typeset(record[field])
  for (const field of NUMBERS) if (record[field]) record[field] = oneNumber(record[field], field)
  // In B12-1–B12-9 and in the number of an article, hyphens lead to no other page.
  if (record.page?.includes('–') || isNumbered(item)) record.page = record.page?.replaceAll('-', '\\-')
  // It only has to know whose titles get capitals. Of a Hungarian or Chinese work it would turn the names round.
  if (record.language) record.language = record.language === 'en' ? 'en' : 'und'
  for (const field of ['author', 'editor', 'translator'] as const)
    if (record[field]) record[field] = record[field].map(typesetName)
  if (record.URL) record.URL = address(record.URL)
  // Styles put the resolver in front.
  if (record.DOI) record.DOI = withoutResolver(address(record.DOI))
  return record
}

/** The items without those that say nothing yet: a new entry's reference would be "(N.d.)." */
export const citable = (items: readonly CslItem[]): CslItem[] =>
  items.filter(({ author, editor, title, issued }) => author ?? editor ?? title ?? issued)

const LOCALE = 'en-US'

/** Some styles print the number of an article, and then its pages, which are that number again. */
function printsNumberTwice(engine: Engine): boolean {
  const work = { type: 'article-journal', title: 'x', 'container-title': 'x', volume: '1', number: 'e77', page: 'e77' }
  engine.sys.retrieveItem = id => printed({ ...work, id, author: [{ family: 'x', given: 'x' }] }, id)
  engine.updateItems(['0'])
  const [, references = []] = engine.makeBibliography() || []
  engine.updateItems([])
  return references.join().split(work.number).length > 2
}

interface Held {
  engine: Engine
  works?: readonly CslItem[] | undefined
  printsNumberTwice?: boolean
}

/** By the text of the style: one that is registered anew gets a new engine. */
const engines = new Map<string, Held>()

/**
 * The style's engine with the works, which it knows by their places in the list: ids reach its HTML unescaped. The
 * citations of a note come one by one from the same works, so these stay in it until others are asked for.
 */
function engineWith(works: readonly CslItem[], style: string, format: Format, inGivenOrder = false): Engine {
  const { Engine, locales } = processor()
  let held = engines.get(style)
  if (!held) {
    const retrieveLocale = (name: string) => locales.get(locales.has(name) ? name : LOCALE)
    held = { engine: new Engine({ retrieveItem: () => undefined, retrieveLocale }, style, LOCALE, true) }
    engines.set(style, held)
  }
  const { engine, works: there } = held
  const isReady = !inGivenOrder && works.length === there?.length && works.every((work, place) => work === there[place])
  if (!isReady) {
    held.works = undefined
    engine.updateItems([])
    const pageIsEnough = works.some(isNumbered) && (held.printsNumberTwice ??= printsNumberTwice(engine))
    engine.sys.retrieveItem = id => works[Number(id)] && printed(works[Number(id)]!, id, pageIsEnough)
    engine.updateItems(Array.from(works.keys(), String), inGivenOrder)
    if (!inGivenOrder) held.works = works
  }
  engine.setOutputFormat(format)
  return engine
}

/** Builds the style's engine ahead of the first citation: that takes up to a second. */
export const prepareStyle = (styleId: string): void => void engineWith([], styleText(styleId), 'html')

/** Some styles set a reference's number and its text as two blocks side by side. They make one line here. */
const inOneLine = (reference: string): string =>
  reference.replace(
    /<div class="csl-left-margin">(.*?)<\/div>\s*<div class="csl-right-inline">(.*?)<\/div>/gs,
    (_, number: string, text: string) => `${number.trim()} ${text.trim()}`,
  )

/**
 * The reference list of the items, in the order that the style gives them. Numbers, and the letters that tell apart works
 * of one year, are those that they have `among` all works of the same text.
 */
export function bibliography(
  items: readonly CslItem[],
  styleId: string,
  format: Format,
  among: readonly CslItem[] = items,
): string {
  const works = citable(among)
  const include = citable(items).map(item => ({ field: 'id' as const, value: String(works.indexOf(item)) }))
  if (!include.length) return ''
  const engine = engineWith(works, styleText(styleId), format)
  const [, some = []] = engine.makeBibliography(include.length < works.length ? { include } : undefined) || []
  return some.map(inOneLine).join('')
}

/**
 * One citation of all the items, which are `citable`, told apart `among` all works of the same text. The full stop that
 * styles for footnotes put at its end comes by itself.
 */
export function citation(
  items: readonly CslItem[],
  styleId: string,
  format: Format,
  among: readonly CslItem[],
): { text: string; fullStop: '' | '.' } {
  const works = citable(among)
  const engine = engineWith(works, styleText(styleId), format)
  const text = engine.makeCitationCluster(items.map(item => ({ id: String(works.indexOf(item)), position: 0 })))
  return engine.citation.opt.layout_suffix === '.' && text.endsWith('.')
    ? { text: text.slice(0, -1), fullStop: '.' }
    : { text, fullStop: '' }
}

/** Fails when no references can be made with the style. Some can't print a work that nobody wrote. */
export function tryStyle(styleId: string): void {
  const work: CslItem = { id: 'x', type: 'article-journal', title: 'x', author: [{ family: 'x', given: 'x' }] }
  const made = engineWith([work], styleText(styleId), 'text').makeBibliography()
  if (!made || !made[1].length) throw new Error('it makes no bibliography.')
}

/**
 * Every item as a reference, in HTML and in the given order, some with each step. No other call may come between the
 * steps: they would share the engine.
 */
export function* references(items: CslItem[], styleId: string): Generator<string[]> {
  const works = citable(items)
  // All together: alone, each would be number 1, and no letters would tell apart an author's works of one year.
  const engine = engineWith(works, styleText(styleId), 'html', true)
  const page = Math.ceil(works.length / 100) // a step for each percent
  let last: true | string = true
  for (let left = works.length; left > 0; left -= page) {
    const made = engine.makeBibliography({ page_start: last, page_length: page })
    if (!made) return
    last = made[0].entry_ids.at(-1)![0]!
    yield made[1].map(inOneLine)
  }
}
