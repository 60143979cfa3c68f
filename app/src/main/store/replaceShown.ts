/**
 * Changes a field where people read it. The file holds TeX, broken into lines: only what belongs to the characters that
 * change is replaced there.
 */
import { fieldKey } from '#core/model/types.ts'
import { detexify, partsToDetexify, partsToDisplay, toDisplay } from '#core/tex/display.ts'
import type { ReadPart } from '#core/tex/display.ts'
import { followsCommand, literalArgument, unescapeTexReserved } from '#core/tex/syntax.ts'
import { URL_FIELDS_LOCAL, URL_FIELDS_REMOTE } from './entryFiles.ts'
import { ABSTRACT_FIELD, ANNOTATION_FIELD } from './noteFields.ts'

/** What comes in the place of a part of a text. */
export interface Change {
  from: number
  to: number
  text: string
}

/** Makes of a text another that is easier to read, and tells which parts it changes. */
interface Reading {
  read: (text: string) => string
  parts: (text: string) => ReadPart[]
}

const BREAKS = /[^\S ]\s*| \s+/g
const IN_ONE_LINE: Reading = {
  read: text => text.replace(BREAKS, ' '),
  parts: text => Array.from(text.matchAll(BREAKS), ({ 0: { length }, index }) => blankFor(index, length)),
}
const blankFor = (from: number, length: number): ReadPart => ({ from, to: from + length, text: ' ' })

const PRINTED: Reading = { read: toDisplay, parts: partsToDisplay }
const LETTERS: Reading = { read: detexify, parts: partsToDetexify }

/** Markdown and addresses have their own use for what TeX prints otherwise, and notes keep their lines. */
const READINGS = new Map<string, Reading[]>([
  [fieldKey(ANNOTATION_FIELD), [LETTERS]],
  [fieldKey(ABSTRACT_FIELD), [PRINTED]],
  ...Array.from(URL_FIELDS_REMOTE, (key): [string, Reading[]] => [key, [LETTERS]]),
  ...Array.from(URL_FIELDS_LOCAL, (key): [string, Reading[]] => [key, []]),
])
const readingsOf = (field: string): Reading[] => READINGS.get(fieldKey(field)) ?? [IN_ONE_LINE, PRINTED]

export const readShown = (field: string, text: string): string =>
  readingsOf(field).reduce((source, { read }) => read(source), text)

/** Makes changes, given in their order for what `readShown` answers, in the text that it was made from. */
export const replaceShown = (field: string, text: string, changes: readonly Change[]): string =>
  replaceAt(text, tracedBack(field, text, changes, changesBefore))

/** Where in the text each of such changes belongs. */
export const placesOfShown = (field: string, text: string, changes: readonly Change[]): readonly Change[] =>
  tracedBack(field, text, changes, placesBefore)

/** Goes back through what was read from the text, from one reading to the one before. */
function tracedBack(
  field: string,
  text: string,
  changes: readonly Change[],
  stepBack: typeof changesBefore,
): readonly Change[] {
  const readings = readingsOf(field)
  const texts = [text]
  for (const { read } of readings) texts.push(read(texts.at(-1)!))
  let earlier = changes
  for (const [i, { parts }] of [...readings.entries()].reverse())
    earlier = stepBack(texts[i]!, parts(texts[i]!), texts[i + 1]!, earlier)
  return earlier
}

export function replaceAt(text: string, changes: readonly Change[]): string {
  let result = ''
  let copied = 0
  for (const change of changes) {
    result += text.slice(copied, change.from) + change.text
    copied = change.to
  }
  return result + text.slice(copied)
}

/** The changes of the source that give those of what was read from it. */
function changesBefore(source: string, parts: ReadPart[], shown: string, changes: readonly Change[]): Change[] {
  const { startOf, endOf, silent } = placesIn(source, parts)
  let passed = 0
  return ofWholeCommands(shown, startOf, changes).map(({ from, to, text }) => {
    if (from === to) {
      const place = to === shown.length ? source.length : to && endOf(to - 1)
      return { from: place, to: place, text }
    }
    const start = startOf(from)
    let end = endOf(to - 1)
    let between = ''
    for (; passed < silent.length && silent[passed]!.to <= end; passed++) {
      const part = silent[passed]!
      if (part.from >= start) between += source.slice(part.from, part.to)
    }
    let stray = withoutGroups(between)
    for (; stray.endsWith('{') && source[end] === '}'; end++) stray = stray.replace(LAST_GROUP, '')
    // The letters of a command that isn't shown would go on, and a blank would be its own.
    const glued =
      !(from > 0 && startOf(from - 1) === start - 1) &&
      followsCommand(source, start) &&
      /^[a-zA-Z\s]/.test(text + stray || source.slice(end))
    return { from: start, to: end, text: (glued ? '{}' : '') + text + stray }
  })
}

function placesBefore(source: string, parts: ReadPart[], _shown: string, changes: readonly Change[]): Change[] {
  const { startOf, endOf } = placesIn(source, parts)
  return changes.map(({ from, to, text }) => {
    const start = startOf(from)
    return { from: start, to: from === to ? start : endOf(to - 1), text }
  })
}

/** Where only some of the characters change that are read from one command, as from `\LaTeX`, the others are written out. */
function ofWholeCommands(shown: string, startOf: (place: number) => number, changes: readonly Change[]): Change[] {
  const isWithin = (place: number) => place > 0 && place < shown.length && startOf(place) === startOf(place - 1)
  const result: Change[] = []
  for (const { from, to, text } of changes) {
    let [start, end] = [from, to]
    while (isWithin(end)) end++
    const last = result.at(-1)
    if (last && last.to > from) {
      last.text = last.text.slice(0, from - last.to) + text + shown.slice(to, end)
      last.to = end
    } else {
      while (isWithin(start)) start--
      result.push({ from: start, to: end, text: shown.slice(start, from) + text + shown.slice(to, end) })
    }
  }
  return result
}

const GROUP = /(?:\\[a-zA-Z]+\*?\s*)?\{[^{}]*\}/g
const LAST_GROUP = /(?:\\[a-zA-Z]+\*?\s*)?\{$/

/** Braces without their partners, and the commands that they belong to: the rest of the text needs them. */
function withoutGroups(tex: string): string {
  let stray = tex
  for (let before = ''; before !== stray;) {
    before = stray
    stray = stray.replace(GROUP, '')
  }
  return /[{}]/.test(stray) ? stray : ''
}

/** What is read from a stretch of the source: all of it from each character, or each character from its own. */
interface Stretch extends ReadPart {
  /** Where it begins in what is read. */
  at: number
  isCopied: boolean
}

/** Where that begins and ends which a character is read from, and what nothing is read from. */
function placesIn(source: string, parts: readonly ReadPart[]) {
  const stretches: Stretch[] = []
  const silent: ReadPart[] = []
  let [position, at] = [0, 0]
  const add = (part: ReadPart, isCopied: boolean) => {
    if (part.text) stretches.push({ ...part, at, isCopied })
    at += part.text.length
    position = part.to
  }
  const copyTo = (to: number) => add({ from: position, to, text: source.slice(position, to) }, true)
  for (const part of parts.flatMap(whole => smallerParts(source, whole))) {
    copyTo(part.from)
    if (!part.text) silent.push(part)
    add(part, false)
  }
  copyTo(source.length)

  /** Changes come in their order: the stretch is the last one or one of the next, or just before. */
  let last = 0
  const stretchAt = (place: number): Stretch => {
    while (last > 0 && stretches[last]!.at > place) last--
    while (last + 1 < stretches.length && stretches[last + 1]!.at <= place) last++
    return stretches[last]!
  }
  const startOf = (place: number): number => {
    const { from, at, isCopied } = stretchAt(place)
    return isCopied ? from + place - at : from
  }
  const endOf = (place: number): number => {
    const { from, to, at, isCopied } = stretchAt(place)
    return isCopied ? from + place - at + 1 : to
  }
  return { startOf, endOf, silent }
}

/** Maths stays as it is, and of `\url{a\_b}` the address stands in it but for its escapes. */
function smallerParts(source: string, part: ReadPart): ReadPart[] {
  const { from, to, text } = part
  if (text === source.slice(from, to)) return []
  const literal = text && literalArgument(source, from)
  if (!literal) return [part]
  const argument = source.slice(literal.from, literal.to)
  const escapes = Array.from(argument.matchAll(/\\([&%#_$])/g), ({ 1: sign, index }) => {
    return { from: literal.from + index, to: literal.from + index + 2, text: sign! }
  })
  const shown = unescapeTexReserved(argument)
  if (text === source.slice(from, literal.from) + shown + source.slice(literal.to, to)) return escapes
  if (text !== shown) return [part]
  return [{ from, to: literal.from, text: '' }, ...escapes, { from: literal.to, to, text: '' }]
}
