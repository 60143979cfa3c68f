// The format language: short texts such as `%p[/][/etal1]2:%Y%u0` that make a cite key or a file's name from an entry.
//
// "%" and a letter stand for something of the entry. What follows the letter directly says more about it: texts in
// brackets, a field's name in braces, a number. What can't be read yields nothing; no format fails.

import { textInEither } from '../model/biblatex.ts'
import type { BibItem } from '../model/item.ts'
import { GROUP_SEPARATOR } from '../model/lists.ts'
import { MONTH_KEYS } from '../model/values.ts'
import type { PersonName } from '../names/person.ts'
import { detexify } from '../tex/display.ts'
import { collapseWhitespace } from '../tex/whitespace.ts'
import { CITE_KEY_FIELD, textUse, LOCAL_FILE_FIELD, sanitize, strictlySanitize } from './sanitize.ts'
import { applyUniquifier } from './suffix.ts'
import type { UniqueParams } from './suffix.ts'

export interface FormatOptions {
  /** Whether no other entry has the cite key; without it every key is free. */
  citeKeyAvailable?: (citeKey: string) => boolean
  /** How far the endings of cite keys are known to be taken: spares the search for a free one its way up to there. */
  endingsReached?: () => Map<string, number>
  /** From 0 up to 1, for the specifiers that leave something to chance. */
  random?: () => number
}

/** What the format makes of the entry, fit for the field: the cite key, unless another one is named. */
export function parseFormat(
  format: string,
  item: BibItem,
  fieldName = CITE_KEY_FIELD,
  { citeKeyAvailable = () => true, endingsReached, random = Math.random }: FormatOptions = {},
): string {
  const use = textUse(fieldName, item.typeManager)
  const state: FormatState = {
    item,
    fieldName,
    isCiteKey: use === 'citeKey',
    isLocalFile: use === 'localFile',
    random,
  }
  const scanner = new Scanner(format)
  let unique: Omit<UniqueParams, 'endParsed'> | undefined
  let result = ''
  while (!scanner.isAtEnd) {
    const [, literal = '', letter = ''] = scanner.scan(/([^%]*)(?:%([^])?)?/y) ?? []
    result += literal
    if (letter !== 'u' && letter !== 'U' && letter !== 'n') {
      result += LITERALS.includes(letter) ? letter : (SPECIFIERS[letter]?.(state, scanner) ?? '')
    } else if (!unique) {
      const [uniquePrefix, uniqueSuffix] = scanner.scanTexts(2)
      const uniqueNumber = Math.min(scanner.scanNumber() ?? 1, MOST_UNIQUE)
      const isUniversal = uniqueNumber === 2 && format.startsWith('%a1:%Y%u[')
      unique = { uniqueSpecifier: letter, uniqueNumber, uniquePrefix, uniqueSuffix, isUniversal, baseParsed: result }
      result = ''
    }
  }
  if (!unique) {
    if (result) return result
    unique = { uniqueSpecifier: 'n', uniqueNumber: 0, isUniversal: false, baseParsed: '' }
  }
  const isFree = (name: string) => name.trim() !== '' && (!state.isCiteKey || citeKeyAvailable(name))
  const currentName = state.isCiteKey ? item.citeKey : ''
  return applyUniquifier(item, { ...unique, endParsed: result }, isFree, currentName, endingsReached)
}

/**
 * Where a file of the entry belongs in the folder for such files: a path without extension, relative to that folder and
 * never outside of it, whatever the entry holds.
 */
export function filingPath(format: string, item: BibItem): string {
  const parts = parseFormat(format, item, LOCAL_FILE_FIELD)
    .split('/')
    // Long titles go over several lines, and a colon between blanks leaves two of them.
    .map(collapseWhitespace)
    .map(part => (/^\.\.?$/.test(part) ? part.replaceAll('.', '_') : part))
  const name = parts.pop()
  return [...parts.filter(Boolean), name || 'untitled'].join('/')
}

/** Longer endings and more random letters than these serve nobody. */
const MOST_UNIQUE = 32
const MOST_RANDOM = 100

interface FormatState {
  item: BibItem
  /** The field that the result is meant for. */
  fieldName: string
  isCiteKey: boolean
  isLocalFile: boolean
  random: () => number
}

/** Characters that stand for themselves after a "%". */
const LITERALS = '0123456789%[]-'

const SPECIFIERS: Record<string, (state: FormatState, scanner: Scanner) => string> = {
  a: (state, scanner) => evalAuthors(state, scanner, ['Author']),
  p: (state, scanner) => evalAuthors(state, scanner, ['Author', 'Editor']),
  A: (state, scanner) => evalAuthorsWithInitials(state, scanner, ['Author']),
  P: (state, scanner) => evalAuthorsWithInitials(state, scanner, ['Author', 'Editor']),
  t: (state, scanner) => truncate(clean(state, read(state, 'Title')), scanner.scanNumber()),
  T: evalTitleWords,
  y: state => evalYear(state, year => pad2(((year % 100) + 100) % 100)),
  Y: state => evalYear(state, String),
  m: evalMonth,
  k: evalKeywords,
  l: state => normal(state, localFile(state).stem),
  L: state => normal(state, localFile(state).name),
  e: state => normal(state, localFile(state).extension),
  E: (state, scanner) => {
    const [otherwise = ''] = scanner.scanTexts(1)
    return normal(state, localFile(state).extension.slice(1) || otherwise)
  },
  f: evalField,
  w: evalWords,
  c: evalAcronym,
  s: evalBoolean,
  // What a document says about itself. Formats made elsewhere may ask for it; here documents say nothing.
  i: (_, scanner) => {
    if (scanner.scanBracedKey() !== undefined) scanner.scanNumber()
    return ''
  },
  r: (state, scanner) => evalRandom(state, scanner, 'abcdefghijklmnopqrstuvwxyz'),
  R: (state, scanner) => evalRandom(state, scanner, 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'),
  d: (state, scanner) => evalRandom(state, scanner, '0123456789'),
}

/** `%a[separator][et al.]DN`: D people, from the end with "-" before it, by the first N letters of their last names. */
function evalAuthors(state: FormatState, scanner: Scanner, fields: string[]): string {
  const [separator, etAl] = scanner.scanArguments(2)
  const count = scanner.scanSignedDigit()
  const length = count && scanner.scanNumber()
  return listPeople(state, fields, count, separator?.text ?? '', etAl, person =>
    truncate(clean(state, person.last), length),
  )
}

/** `%A[separator][before the initial][et al.]D` */
function evalAuthorsWithInitials(state: FormatState, scanner: Scanner, fields: string[]): string {
  const [separator, beforeInitial, etAl] = scanner.scanArguments(3)
  const count = scanner.scanSignedDigit()
  return listPeople(state, fields, count, separator?.text ?? ';', etAl, person => {
    const initial = firstCharacter(strict(state, person.first))
    const name = strict(state, person.last) + (initial && (beforeInitial?.text ?? '.') + initial)
    return replaceSolidus(state, name)
  })
}

/**
 * The people of the first field that has any. A digit that ends the "et al." text is no part of it: it says how many are
 * named when there are more than `count`, so `[/etal1]2` names two people, or one of three.
 */
function listPeople(
  { item }: FormatState,
  fields: string[],
  count: SignedDigit | undefined,
  separator: string,
  etAl: Argument | undefined,
  nameOf: (person: PersonName) => string,
): string {
  const people = fields.map(field => item.peopleForField(field)).find(found => found.length) ?? []
  let named = count?.digit || people.length
  if (named >= people.length) return people.map(nameOf).join(separator)
  let others = etAl?.text ?? ''
  if (/\d$/.test(others) && !etAl?.lastCharEscaped) {
    const digit = Number(others.slice(-1))
    if (digit > 0 && digit < named) named = digit
    others = others.slice(0, -1)
  }
  return (count?.negative ? people.slice(-named) : people.slice(0, named)).map(nameOf).join(separator) + others
}

/** `%T[n]N`: N words of more than n letters. Without [n], shorter words between them come along. */
function evalTitleWords(state: FormatState, scanner: Scanner): string {
  const [smallWord] = scanner.scanTexts(1)
  const small = smallWord === undefined ? 3 : Number.parseInt(smallWord, 10) || 0
  let wanted = scanner.scanNumber() || Infinity
  const words: string[] = []
  for (const titleWord of readForWords(state, 'Title').split(/\s+/).filter(Boolean)) {
    if (wanted === 0) break
    const word = clean(state, titleWord)
    if (word.length > small) wanted--
    else if (smallWord !== undefined) continue
    words.push(word)
  }
  return words.join(strict(state, ' '))
}

function evalYear(state: FormatState, write: (year: number) => string): string {
  const text = read(state, 'Year')
  return text && write(yearFromString(text))
}

/** `07` is 2007 and `98` is 1998; 0 for a text without digits. */
function yearFromString(text: string): number {
  const [match = '0', digits = '0'] = /-?(\d+)/.exec(text) ?? []
  const year = Number(match)
  if (digits.length !== 2) return year
  return year + (year < 50 ? 2000 : 1900)
}

function evalMonth(state: FormatState): string {
  const text = read(state, 'Month')
  return text && pad2(monthFromString(text) || 1)
}

/** 1 to 12, or 0. */
function monthFromString(text: string): number {
  const name = /[A-Za-z]+/.exec(text)?.[0]
  if (name) return MONTH_KEYS.indexOf(name.slice(0, 3).toLowerCase()) + 1
  const number = Number(/\d+/.exec(text)?.[0] ?? 0)
  return number <= 12 ? number : 0
}

/** `%k[for a solidus][separator]N` */
function evalKeywords(state: FormatState, scanner: Scanner): string {
  const [solidus, separator] = scanner.scanTexts(2)
  const most = scanner.scanNumber()
  const text = read(state, 'Keywords')
  const keywords = text.split(GROUP_SEPARATOR).filter(keyword => keyword.trim())
  return joinWords(state, keywords, most, separator, solidus)
}

/** `%f{Field}[for a solidus]N` */
function evalField(state: FormatState, scanner: Scanner): string {
  const field = scanner.scanBracedKey()
  if (field === undefined) return ''
  const [solidus] = scanner.scanTexts(1)
  const value = field === CITE_KEY_FIELD && !state.isCiteKey ? state.item.citeKey : read(state, field)
  return truncate(clean(state, value, solidus), scanner.scanNumber())
}

/** `%w{Field}[characters between words][for a solidus][separator]N` */
function evalWords(state: FormatState, scanner: Scanner): string {
  const field = scanner.scanBracedKey()
  if (field === undefined) return ''
  const [between, solidus, separator] = scanner.scanTexts(3)
  const most = scanner.scanNumber()
  let words = [readForWords(state, field)]
  for (const character of between || ' ') words = words.flatMap(word => word.split(character))
  return joinWords(state, words.filter(Boolean), most, separator, solidus)
}

function joinWords(
  state: FormatState,
  words: string[],
  most: number | undefined,
  separator = '',
  solidus?: string,
): string {
  return words
    .slice(0, most || undefined)
    .map(word => clean(state, word.trim(), solidus))
    .map((word, index) => (index && word ? separator + word : word))
    .join('')
}

/** `%c{Field}N`: the first letters of the words that are longer than N. */
function evalAcronym(state: FormatState, scanner: Scanner): string {
  const field = scanner.scanBracedKey()
  if (field === undefined) return ''
  const ignoreLength = scanner.scanNumber() ?? 3
  return strict(state, acronymValue(readForWords(state, field), ignoreLength))
}

/** Abbreviations count however short they are: `Proc. of the ACM` → `P`. */
function acronymValue(text: string, ignoreLength: number): string {
  let acronym = ''
  for (const piece of text.split(' ')) {
    const word = piece.trim()
    const [letters = ''] = /[\p{L}\p{N}](?:.*[\p{L}\p{N}])?/su.exec(word) ?? []
    const abbreviated = word.length > 1 && word.endsWith('.')
    if (letters.length > (abbreviated ? 0 : ignoreLength)) acronym += firstCharacter(letters).toUpperCase()
  }
  return acronym
}

/** `%s{Field}[yes][no][mixed]N` */
function evalBoolean(state: FormatState, scanner: Scanner): string {
  const field = scanner.scanBracedKey()
  if (field === undefined) return ''
  const [yes = '', no = '', mixed = ''] = scanner.scanTexts(3)
  const value = integerValueOfField(state.item, field)
  return truncate(value === 0 ? no : value === 1 ? yes : mixed, scanner.scanNumber())
}

/** 0 is no, 1 yes; more is neither. */
function integerValueOfField(item: BibItem, field: string): number {
  if (item.typeManager.isRatingField(field)) return item.ratingValueOfField(field)
  if (item.typeManager.isBooleanField(field)) return item.boolValueOfField(field) ? 1 : 0
  if (item.typeManager.isTriStateField(field)) return { '-1': 0, '0': 2, '1': 1 }[item.triStateValueOfField(field)]
  return item.stringValueOfField(field).trim() ? 1 : 0
}

function evalRandom(state: FormatState, scanner: Scanner, characters: string): string {
  const length = Math.min(scanner.scanNumber() ?? 1, MOST_RANDOM)
  return Array.from({ length }, () => characters[Math.floor(state.random() * characters.length)]).join('')
}

/** The entry's own text; empty when there is nothing but blanks. */
function read({ item }: FormatState, field: string): string {
  const text = textInEither(item, field)
  return text.trim() ? text : ''
}

/** The same without TeX: the blank in `D{\v e}jiny` parts no words. */
function readForWords(state: FormatState, field: string): string {
  return detexify(read(state, field))
}

function strict({ item, fieldName }: FormatState, text: string): string {
  return strictlySanitize(text, fieldName, item.typeManager)
}

function normal({ item, fieldName }: FormatState, text: string): string {
  return sanitize(text, fieldName, item.typeManager)
}

function clean(state: FormatState, text: string, solidus?: string): string {
  return replaceSolidus(state, strict(state, text), solidus)
}

/** In the name of a file no value may add a folder: a solidus becomes "-", or what the format asks for. */
function replaceSolidus(state: FormatState, text: string, solidus = state.isLocalFile ? '-' : '/'): string {
  return text.replaceAll('/', () => solidus)
}

function truncate(text: string, length: number | undefined): string {
  // Half a surrogate pair is no character.
  return length ? text.slice(0, length).replace(/[\ud800-\udbff]$/, '') : text
}

function firstCharacter(text: string): string {
  const [first = ''] = text
  return first
}

function pad2(number: number): string {
  return String(number).padStart(2, '0')
}

/** The parts of the name of the file that the entry links: `x.pdf`, `x` and `.pdf`. */
function localFile(state: FormatState): { name: string; stem: string; extension: string } {
  const name = read(state, LOCAL_FILE_FIELD).split('/').findLast(Boolean) ?? ''
  const dot = name.lastIndexOf('.')
  const stem = dot > 0 ? name.slice(0, dot) : name
  return { name, stem, extension: name.slice(stem.length) }
}

interface Argument {
  text: string
  /** The last character stood after a "%". */
  lastCharEscaped: boolean
}

interface SignedDigit {
  digit: number
  negative: boolean
}

/** Reads a format from left to right. */
class Scanner {
  readonly #format: string
  #location = 0

  constructor(format: string) {
    this.#format = format
  }

  get isAtEnd(): boolean {
    return this.#location >= this.#format.length
  }

  /** Takes what the pattern, a sticky one, finds right here. */
  scan(pattern: RegExp): RegExpExecArray | undefined {
    pattern.lastIndex = this.#location
    const match = pattern.exec(this.#format) ?? undefined
    this.#location += match?.[0].length ?? 0
    return match
  }

  /** Up to `most` texts in brackets, one after the other. One without an end runs to the end of the format. */
  scanArguments(most: number): Argument[] {
    const found: Argument[] = []
    while (found.length < most) {
      const argument = this.scan(/\[((?:%[^]|[^\]%])*)(?:\]|%?$)/y)
      if (!argument) break
      const characters = argument[1]?.match(/%?[^]/g) ?? []
      found.push({
        text: characters.map(character => character.slice(-1)).join(''),
        lastCharEscaped: characters.at(-1)?.length === 2,
      })
    }
    return found
  }

  scanTexts(most: number): string[] {
    return this.scanArguments(most).map(argument => argument.text)
  }

  scanSignedDigit(): SignedDigit | undefined {
    const match = this.scan(/(-?)(\d)/y)
    return match && { digit: Number(match[2]), negative: match[1] === '-' }
  }

  scanNumber(): number | undefined {
    const match = this.scan(/\d+/y)
    return match && Number(match[0])
  }

  /** The name in braces. Without its end, the rest of the format is lost. */
  scanBracedKey(): string | undefined {
    const match = this.scan(/\{([^}]*)(\}?)/y)
    return match?.[2] ? match[1] : undefined
  }
}
