// Finds the ending that makes a name its own: the `a` of `Alder:1998a`. A format says where it goes and how it looks.

import type { BibItem } from '../model/item.ts'
import { collapseWhitespace } from '../tex/whitespace.ts'
import { crc32, replaceComposedCharacters } from './sanitize.ts'

export type UniqueSpecifier = 'u' | 'U' | 'n'

const RANGES: Record<UniqueSpecifier, string> = {
  u: 'abcdefghijklmnopqrstuvwxyz',
  U: 'ABCDEFGHIJKLMNOPQRSTUVWXYZ',
  n: '0123456789',
}

export interface UniqueParams {
  uniqueSpecifier: UniqueSpecifier
  /** How many letters or digits; with 0 as many as it takes, and none when the name is free without. */
  uniqueNumber: number
  /** Texts around the ending when its length is 0; else names of fields, whose text then chooses the letters. */
  uniquePrefix?: string | undefined
  uniqueSuffix?: string | undefined
  /** Letters for a title and for a DOI then begin differently, as other programs make them. */
  isUniversal: boolean
  /** What stands before and after the ending. */
  baseParsed: string
  endParsed: string
}

/**
 * The first free name. A `currentName` that fits is kept. When all endings of the given length are taken, the answer is a
 * taken name. `reachedSoFar` answers what earlier searches left behind, see `firstFree`; only a search asks for it.
 */
export function applyUniquifier(
  item: BibItem,
  params: UniqueParams,
  isFree: (name: string) => boolean,
  currentName = '',
  reachedSoFar = () => new Map<string, number>(),
): string {
  const { uniqueNumber: length, uniquePrefix = '', uniqueSuffix = '', baseParsed: base, endParsed: end } = params
  const range = RANGES[params.uniqueSpecifier]
  if (isFree(currentName) && currentStringMatches(currentName, params)) return currentName

  const reached = reachedSoFar()
  if (length === 0) {
    if (isFree(base + end)) return base + end
    for (let letters = 1; ; letters++) {
      // Numbers have no leading zero.
      const first = params.uniqueSpecifier === 'n' ? 10 ** (letters - 1) : 0
      const name = firstFree(base + uniquePrefix, uniqueSuffix + end, letters, range, first, isFree, reached)
      if (name !== undefined) return name
    }
  }

  const hash =
    hashedField(item, uniquePrefix, params.isUniversal) ?? hashedField(item, uniqueSuffix, params.isUniversal)
  const letters = hash === undefined ? range.slice(-1).repeat(length) : ending(hash, length, range)
  const preferred = base + letters + end
  if (hash !== undefined && isFree(preferred)) return preferred
  return firstFree(base, end, length, range, 0, isFree, reached) ?? preferred
}

/** `reached` holds, for each kind of name, the number up to which all endings are taken. */
function firstFree(
  base: string,
  end: string,
  length: number,
  range: string,
  first: number,
  isFree: (name: string) => boolean,
  reached: Map<string, number>,
): string | undefined {
  const kind = [base, end, length, range].join('\n')
  const nameOf = (number: number) => base + ending(number, length, range) + end
  const count = range.length ** length
  let number = reached.get(kind) ?? first
  while (number < count && !isFree(nameOf(number))) number++
  reached.set(kind, number)
  return number < count ? nameOf(number) : undefined
}

/** The last `length` digits of a number, written with the characters of the range: 27 → `bb`. */
function ending(number: number, length: number, range: string): string {
  let text = ''
  for (let rest = number; text.length < length; rest = Math.floor(rest / range.length)) {
    text = range.charAt(rest % range.length) + text
  }
  return text
}

/** Whether a name is made of the same parts, with any ending. */
function currentStringMatches(current: string, params: UniqueParams): boolean {
  const { uniqueSpecifier, uniqueNumber, uniquePrefix = '', uniqueSuffix = '', baseParsed, endParsed } = params
  const middle = between(current, baseParsed, endParsed)
  if (!middle) return middle === '' && uniqueNumber === 0
  const letters = uniqueNumber === 0 ? between(middle, uniquePrefix, uniqueSuffix) : middle
  if (letters === undefined || (uniqueNumber > 0 && letters.length !== uniqueNumber)) return false
  return Array.from(letters).every(letter => RANGES[uniqueSpecifier].includes(letter))
}

function between(text: string, start: string, end: string): string | undefined {
  const fits = text.length >= start.length + end.length && text.startsWith(start) && text.endsWith(end)
  return fits ? text.slice(start.length, text.length - end.length) : undefined
}

/** A number that depends on nothing but the field's words; none without any. */
function hashedField(item: BibItem, field: string, isUniversal: boolean): number | undefined {
  const name = field.toLowerCase()
  const text = name === 'doi' ? bareDoi(item.stringValueOfField(field)) : plainWords(item.stringValueOfField(field))
  if (!text) return undefined
  const hash = crc32(text)
  if (!isUniversal || (name !== 'title' && name !== 'doi')) return hash
  const rest = Math.floor(hash / 26)
  return (hash % 26) + 26 * (name === 'doi' ? 1 + (rest % 10) : 19 + (rest % 4))
}

function plainWords(text: string): string {
  const plain = replaceComposedCharacters(text.toLowerCase()).replace(/[_\-=/|.{}]/g, ' ')
  return collapseWhitespace(plain.replace(/[^A-Za-z0-9 ]/g, ''))
}

/** `https://doi.org/10.1000%2Fx` → `10.1000/x` */
function bareDoi(text: string): string {
  const start = text.indexOf('10.')
  if (start < 0) return ''
  const doi = text.slice(start)
  if (!text.includes('://')) return doi
  try {
    return decodeURIComponent(doi)
  } catch {
    return doi
  }
}
