// Citations: one entry as a reference, the cite commands that people write in notes, and the reference list of a note.
// What comes from a user or a library is escaped here, for the HTML goes into panels as it is.

import { decodeHTML } from 'entities'
import { find } from 'linkifyjs'
import { toDisplay } from '#core/tex/display.ts'
import { escapeHtml } from './html.ts'
import { parseCite, type CiteCommand } from './notes.ts'
import { bibliography, citable, citation, isOthers, type CslItem, type CslName, type Format } from './csl.ts'

export type CslResolver = (citeKey: string) => CslItem | undefined

/** One entry as a reference of the style. */
export function formatCitation(item: CslItem, styleId: string, autolink = false): string {
  const html = bibliography([item], styleId, 'html')
  return autolink ? autolinkCitationHtml(html) : html
}

/** The text of a reference, in one line. */
export const htmlToPlain = (html: string): string =>
  decodeHTML(html.replace(/<\/div>/gi, ' ').replace(/<[^>]*>/g, ''))
    .replace(/\s+/g, ' ')
    .trim()

export const cslBibliography = (items: CslItem[], styleId: string, format: Format = 'text'): string =>
  bibliography(items, styleId, format)

const nameInText = ({ family, literal, given, 'non-dropping-particle': particle }: CslName): string =>
  family ? `${particle ? `${particle} ` : ''}${family}` : literal || given || ''

/** "First", "First and Second", "First et al."; with `all`, everybody. */
export function authorNames({ author, editor }: CslItem, all: boolean): string {
  const people = author?.length ? author : (editor ?? [])
  const named = people.filter(person => !isOthers(person))
  const names = named.map(nameInText).filter(Boolean)
  const hasOthers = named.length < people.length
  if (!all && (names.length > 2 || hasOthers)) return `${names[0]} et al.`
  if (hasOthers) return `${names.join(', ')} et al.`
  if (names.length < 3) return names.join(' and ')
  return `${names.slice(0, -1).join(', ')}, and ${names.at(-1)}`
}

const withNotes = (text: string, prenote: string, postnote: string): string =>
  `${prenote && `${prenote} `}${text}${postnote && `, ${postnote}`}`

/** Begins and ends with a pair of brackets: not "[1], [2]". */
const ENCLOSED = /^(?:\((?:[^()]|\([^()]*\))*\)|\[(?:[^[\]]|\[[^[\]]*\])*\])$/

/** "(Smith, 2020)" with notes: "(see Smith, 2020, p. 4)". Styles that raise a number have no brackets: "see 1, p. 4". */
const withParenNotes = (paren: string, prenote: string, postnote: string): string =>
  ENCLOSED.test(paren)
    ? paren[0] + withNotes(paren.slice(1, -1), prenote, postnote) + paren.at(-1)
    : withNotes(paren, prenote, postnote)

const yearsOf = (date: CslItem['issued']): string[] =>
  !date ? [] : 'literal' in date ? [date.literal] : date['date-parts'].map(([year]) => String(Math.abs(year!)))

/**
 * What stands for the date of a work: its year, the word for none, or what its entry has instead, as "in press". The year
 * in which it first appeared may stand before: "1919/1996", "[1919] 1996".
 */
function datesOf(works: readonly CslItem[], more: number): string {
  const own = works
    .flatMap(work => [...yearsOf(work.issued), ...yearsOf(work['original-date'])])
    .map(year => RegExp.escape(year))
  const year = `(?:${['\\d{4}', 'n\\.d\\.', 'no date', ...own].join('|')})(?: (?:AD|BC|C\\.E\\.|B\\.C\\.E\\.))?`
  const date = `(?:${year}/|\\[${year}\\] |\\(${year}\\) )?${year}(?:–${year})?(?:[- ]?[a-z])?`
  return `${date}(?:,\\s*${date}){0,${more}}`
}

/** "(Smith, 2020; Doe, n.d.)" as it stands in a sentence: "Smith (2020); Doe (n.d.)". */
function toTextual(paren: string, prenote: string, postnote: string, cited: readonly CslItem[]): string {
  const inner = ENCLOSED.test(paren) ? paren.slice(1, -1) : paren
  // In HTML a ";" also ends an escaped character.
  const works = inner.split(/(?<!&#\d+);/).map(work => work.trim())
  // Works of one author stand together. A title may end with a year of its own: "Data Protection Act 2018, 2018".
  const dates = datesOf(cited, Math.max(0, cited.length - works.length))
  const nameAndDates = new RegExp(`^(\\P{L}*\\p{L}.*?),?(’?”?)\\s*(${dates})$`, 'u')
  if (!works.some(work => nameAndDates.test(work))) return withParenNotes(paren, prenote, postnote)
  const texts = works.map((work, place) => {
    const note = place === works.length - 1 ? postnote : ''
    const [, name, quote, dates] = nameAndDates.exec(work) ?? []
    return dates ? `${name}${quote} (${withNotes(dates, '', note)})` : withNotes(work, '', note)
  })
  return withNotes(texts.join('; '), prenote, '')
}

export interface CitationOptions {
  mode?: string
  textual?: boolean
  allAuthors?: boolean
  prenote?: string
  postnote?: string
  format?: Format
}

/** One citation of the items in running text that cites them `among` others. */
export function cslCitation(
  items: CslItem[],
  styleId: string,
  options: CitationOptions = {},
  among: CslItem[] = items,
): string {
  const { allAuthors = false, prenote = '', postnote = '', format = 'text' } = options
  const mode = options.mode ?? (options.textual ? 'textual' : 'parenthetical')
  const cited = citable(items)
  if (!cited.length) return ''
  if (mode === 'author') {
    const text = withNotes(namesOf(cited, allAuthors), prenote, postnote)
    return format === 'html' ? escapeHtml(text) : text
  }
  const { text, fullStop } = citation(cited, styleId, format, among)
  // What ends with a full stop is a footnote, which already reads as a sentence does.
  const noted = mode === 'textual' && !fullStop ? toTextual : withParenNotes
  return noted(text, prenote, postnote, cited) + fullStop
}

const namesOf = (items: CslItem[], all: boolean): string =>
  items
    .map(item => authorNames(item, all))
    .filter(Boolean)
    .join('; ')

// ---- In notes

const missingMarker = (key: string): string =>
  `<span class="tq-icite tq-icite--missing" title="No entry for this cite key">?${escapeHtml(key)}</span>`

const citeLink = (keys: string[], html: string): string =>
  `<span class="tq-icite" data-cite="${escapeHtml(keys.join(','))}">${html}</span>`

/** The references of a bibliography without the blocks around and inside them. */
function inlineReferences(html: string): string {
  const references = html.split(/<div class="csl-entry"[^>]*>/).slice(1)
  return (references.length ? references : [html]).map(text => text.replace(/<\/?div[^>]*>/g, '').trim()).join('; ')
}

/** The works that the keys name, each once, by their keys in small letters. */
function worksOf(keys: readonly string[], resolve: CslResolver): Map<string, CslItem> {
  const once = new Map(keys.map(key => [key.toLowerCase(), key]))
  return new Map(
    [...once].flatMap(([small, key]) => {
      const item = resolve(key)
      return item ? [[small, item] as const] : []
    }),
  )
}

/** `cited` are the keys of all works that the same text cites, in their order: they tell "2020a" from "2020b". */
function formatInlineCitation(
  command: CiteCommand,
  resolve: CslResolver,
  styleId: string,
  cited: readonly string[] = command.keys,
): string {
  const { kind, keys, keyString, allAuthors } = command
  if (kind === 'nocite') return ''
  const works = worksOf(cited, resolve)
  const found = keys.filter(key => works.has(key.toLowerCase()))
  const missing = keys.filter(key => !works.has(key.toLowerCase())).map(missingMarker)
  if (!found.length) return missing.join(' ') || missingMarker(keyString)
  const items = found.map(key => works.get(key.toLowerCase())!)
  const among = [...works.values()]
  const [prenote, postnote] = [toDisplay(command.prenote), toDisplay(command.postnote)]
  const html =
    kind === 'full'
      ? inlineReferences(bibliography(items, styleId, 'html', among))
      : escapeHtml(cslCitation(items, styleId, { mode: kind, allAuthors, prenote, postnote }, among))
  // An entry that says nothing yet is called by its key.
  const shown = html || escapeHtml(found.join(', '))
  return [citeLink(found, shown), ...missing].join(' ')
}

/** A cite command of a note as HTML. */
export function renderCite(
  raw: string,
  resolve: CslResolver,
  styleId: string,
  autolink = false,
  cited?: readonly string[],
): string {
  const command = parseCite(raw)
  const html = command ? formatInlineCitation(command, resolve, styleId, cited) : escapeHtml(raw)
  return autolink ? autolinkCitationHtml(html) : html
}

/** The list of the works that a note cites, each once. */
export function renderBibliography(
  keys: readonly string[],
  resolve: CslResolver,
  styleId: string,
  autolink = false,
): string {
  const html = bibliography([...worksOf(keys, resolve).values()], styleId, 'html')
  return html && `<div class="tq-references">${autolink ? autolinkCitationHtml(html) : html}</div>`
}

/** What one text cites, and how that is to be shown. */
export interface Cited {
  /** Of all its cite commands, in their order. */
  keys: readonly string[]
  /** By the keys; one is missing for a key that no entry has. */
  works: ReadonlyMap<string, CslItem>
  styleId: string
  /** The text of a user's style. */
  style: string | undefined
  autolink: boolean
}

/** Stands among the cite commands of a text for the list of all works that it cites. */
export const REFERENCES = '@references'

/** The cite commands of a text as HTML, in their order. */
export function renderCites(commands: readonly string[], { keys, works, styleId, autolink }: Cited): string[] {
  const resolve: CslResolver = key => works.get(key)
  return commands.map(command =>
    command === REFERENCES
      ? renderBibliography(keys, resolve, styleId, autolink)
      : renderCite(command, resolve, styleId, autolink, keys),
  )
}

/** What stands for a cite command whose citation is not made: its cite keys. */
export function renderUncited(raw: string): string {
  const command = parseCite(raw)
  if (!command || command.kind === 'nocite') return ''
  return citeLink(command.keys, escapeHtml(command.keys.join(', ')))
}

/** Makes the addresses in the text of the HTML clickable, those that are written with a scheme. */
function autolinkCitationHtml(html: string): string {
  return html.replace(/<[^>]*>|[^<]+/g, part => {
    if (part[0] === '<' || !part.includes('://')) return part
    const text = decodeHTML(part)
    let linked = ''
    let end = 0
    for (const { value, href, start, end: after } of find(text, 'url')) {
      if (!/^https?:\/\//i.test(value)) continue
      const target = escapeHtml(href)
      linked += escapeHtml(text.slice(end, start))
      linked += `<a class="tq-mdlink" data-open-url="${target}" title="${target}">${escapeHtml(value)}</a>`
      end = after
    }
    return linked + escapeHtml(text.slice(end))
  })
}
