// The people in an Author or Editor field, written in BibTeX's name syntax: names separated by "and", each as
// `First von Last`, `von Last, First` or `von Last, Jr, First`; braces protect what must not be split.

import { detexify, toDisplay } from '../tex/display.ts'
import { followsCommand } from '../tex/syntax.ts'
import { collapseWhitespace } from '../tex/whitespace.ts'

/** One person, and the forms of the name that lists, cite keys and comparisons need. Immutable, so that it is shared. */
export class PersonName {
  /** The text that was read, as it stood. */
  readonly originalName: string
  readonly first: string
  readonly von: string
  readonly last: string
  readonly jr: string
  #displayName: string | undefined
  #firstNames: readonly string[] | undefined
  #fuzzyName: string | undefined

  constructor(originalName: string) {
    const { first, von, last, jr } = parseName(originalName)
    this.originalName = originalName
    this.first = first
    this.von = von
    this.last = last
    this.jr = jr
  }

  /** `van der Berg, Jr.` */
  get fullLastName(): string {
    return join(join(this.von, ' ', this.last), ', ', this.jr)
  }

  /** `Jan-Willem van der Berg, Jr.` */
  get name(): string {
    return join(this.first, ' ', this.fullLastName)
  }

  /** `van der Berg, Jr., Jan-Willem`: the same for every order in which the name is written. */
  get normalizedName(): string {
    return join(this.fullLastName, ', ', this.first)
  }

  /** `name` as people read it, without TeX. */
  get displayName(): string {
    return (this.#displayName ??= toDisplay(this.name).trim())
  }

  /** As one types the name: as it is shown, or `García Márquez, Gabriel` and `{Bosch GmbH}` where that reads otherwise. */
  get typedName(): string {
    const { first, last } = parseName(this.displayName)
    const readsTheSame = first === toDisplay(this.first) && last === toDisplay(this.last)
    return readsTheSame ? this.displayName : detexify(this.normalizedName)
  }

  /** `berg jan-willem` */
  get sortableName(): string {
    return toDisplay(join(this.last, ' ', this.first)).toLowerCase()
  }

  /** `J.-W. van der Berg, Jr.` */
  get abbreviatedName(): string {
    return join(longInitials(this.firstNames), ' ', this.fullLastName)
  }

  /** `van der Berg, Jr., J.-W.` */
  get abbreviatedNormalizedName(): string {
    return join(this.fullLastName, ', ', longInitials(this.firstNames))
  }

  /** `van der Berg JW Jr.` */
  get unpunctuatedAbbreviatedNormalizedName(): string {
    const initials = longInitials(this.firstNames).replace(/\P{L}/gu, '')
    return [this.von, this.last, initials, this.jr].filter(Boolean).join(' ')
  }

  /** The first part word by word, without TeX. */
  get firstNames(): readonly string[] {
    return (this.#firstNames ??= Object.freeze(
      toDisplay(this.first)
        .split(/[\s.]+/)
        .filter(Boolean),
    ))
  }

  /** `vanderberg`: von and last part by their letters and digits, by which people are compared. */
  get fuzzyName(): string {
    return (this.#fuzzyName ??= toDisplay(this.von + this.last)
      .replace(/[^\p{L}\p{N}]+/gu, '')
      .toLowerCase())
  }
}

export interface ParsedAuthorField {
  readonly authors: readonly PersonName[]
  /** The list names "others", unnamed people. */
  readonly hasOthers: boolean
}

export interface NameParts {
  first: string
  von: string
  last: string
  jr: string
}

/** Stands in a list of names for further people. */
export const OTHERS = 'others'

/** Commas separate the parts of a name; later ones count as spaces. */
const MAX_COMMAS = 2

export function parseAuthorField(text: string): ParsedAuthorField {
  const names = splitNameList(text)
  const named = names.filter(name => name !== OTHERS)
  return { authors: named.map(makeAuthor), hasOthers: named.length < names.length }
}

/** The names of a person field as written, and `OTHERS` where it says so. Unbalanced braces make it one name. */
export function splitNameList(text: string): string[] {
  const collapsed = collapseWhitespace(text)
  if (!collapsed) return []
  const names: string[] = []
  for (const piece of splitTopLevelDelimited(collapsed, 'and') ?? [collapsed]) {
    const name = piece.trim()
    if (name) names.push(name.toLowerCase() === OTHERS ? OTHERS : name)
  }
  return names
}

/** Splits at a word, given in lower case, where it stands alone outside braces; nothing when braces don't balance. */
function splitTopLevelDelimited(text: string, word: string): string[] | undefined {
  const pieces: string[] = []
  let depth = 0
  let start = 0
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i)
    if (code === 0x7b /* { */) depth++
    else if (code === 0x7d /* } */) depth--
    else if (
      depth === 0 &&
      isBlank(text.charCodeAt(i - 1)) &&
      isBlank(text.charCodeAt(i + word.length)) &&
      text.slice(i, i + word.length).toLowerCase() === word
    ) {
      pieces.push(text.slice(start, i - 1))
      start = i + word.length + 1
      i = start - 1
    }
  }
  if (depth !== 0) return undefined
  pieces.push(text.slice(start))
  return pieces
}

/** Space, tab, line feed, form feed or carriage return. */
function isBlank(code: number): boolean {
  return code === 0x20 || code === 0x09 || code === 0x0a || code === 0x0c || code === 0x0d
}

/** The words of a name, and for each comma that separates parts the index of the word before it. */
function tokenizeName(name: string): { tokens: string[]; commaTokens: number[] } {
  const tokens: string[] = []
  const commaTokens: number[] = []
  let depth = 0
  let start = 0
  for (let i = 0; i <= name.length; i++) {
    const code = name.charCodeAt(i)
    if (code === 0x7b /* { */) depth++
    else if (code === 0x7d /* } */) depth--
    const comma = code === 0x2c && depth === 0
    if (comma || (depth === 0 && partsWords(name, i)) || i === name.length) {
      if (i > start) tokens.push(name.slice(start, i))
      start = i + 1
      if (comma && commaTokens.length < MAX_COMMAS) commaTokens.push(tokens.length - 1)
    }
  }
  return { tokens, commaTokens: commaTokens.filter(before => before < tokens.length - 1) }
}

/** Blanks and `~` do, but not the blank that ends a command, as in `\O rsted`, and not the accent `\~`. */
function partsWords(name: string, position: number): boolean {
  const code = name.charCodeAt(position)
  const isEscaped = name[position - 1] === '\\'
  return code === 0x7e /* ~ */ ? !isEscaped : isBlank(code) && (isEscaped || !followsCommand(name, position))
}

export function parseName(name: string): NameParts {
  const { tokens, commaTokens } = tokenizeName(name)
  const part = (from: number, to: number) => tokens.slice(from, to).join(' ')
  const [beforeFirstComma, beforeSecondComma] = commaTokens
  if (beforeFirstComma === undefined) {
    const { start, end } = vonWords(tokens)
    return { first: part(0, start), von: part(start, end), last: part(end, tokens.length), jr: '' }
  }
  const lastEnd = beforeFirstComma + 1
  const jrEnd = beforeSecondComma === undefined ? lastEnd : beforeSecondComma + 1
  const { start, end } = vonWords(tokens.slice(0, lastEnd))
  const vonEnd = start === 0 ? end : 0
  return {
    first: part(jrEnd, tokens.length),
    von: part(0, vonEnd),
    last: part(vonEnd, lastEnd),
    jr: part(lastEnd, jrEnd),
  }
}

/** The first run of words in lower case. The final word is never in it: everyone has a last name. */
function vonWords(tokens: string[]): { start: number; end: number } {
  const final = Math.max(tokens.length - 1, 0)
  const found = tokens.findIndex(isLowerCase)
  const start = found < 0 ? final : found
  let end = start
  while (end < final && isLowerCase(tokens[end])) end++
  return { start, end }
}

function isLowerCase(token = ''): boolean {
  const code = token.charCodeAt(0)
  return code >= 0x61 && code <= 0x7a
}

/** People made so far by their text: a library names the same ones over and over. */
const made = new Map<string, PersonName>()
const MOST_KEPT = 50_000

export function makeAuthor(originalName: string): PersonName {
  let person = made.get(originalName)
  if (!person) {
    person = new PersonName(originalName)
    if (made.size >= MOST_KEPT) made.clear()
    made.set(originalName, person)
  }
  return person
}

function join(before: string, separator: string, after: string): string {
  return before && after ? before + separator + after : before || after
}

/** `Jan-Willem`, `Piet` → `J.-W. P.` */
function longInitials(firstNames: readonly string[]): string {
  let initials = ''
  for (const firstName of firstNames) {
    for (const [index, piece] of firstName.split('-').entries()) {
      const letter = /\p{L}/u.exec(piece)?.[0]
      if (letter) initials += `${index > 0 ? '-' : initials ? ' ' : ''}${letter}.`
    }
  }
  return initials
}

/** The same last name, and first names that agree as far as both go. An initial is not the name it stands for. */
export function authorsEquivalent(a: PersonName, b: PersonName): boolean {
  if (a.fuzzyName !== b.fuzzyName || !a.first !== !b.first) return false
  const shared = Math.min(a.firstNames.length, b.firstNames.length)
  for (let i = 0; i < shared; i++) {
    if (a.firstNames[i]?.toLowerCase() !== b.firstNames[i]?.toLowerCase()) return false
  }
  return true
}
