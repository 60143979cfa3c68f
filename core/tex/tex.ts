// TeX and Unicode: `texify` writes text as TeX for the `.bib` file, `detexify` reads it for people.
// `texify` has one spelling for a character, `{\"o}` or `{\ss}`; `detexify` reads all. What they don't know stays as it is.
// They run over every field of a library, so text in which there is nothing to convert comes back at once.

import { ACCENTS_BELOW, MARK_OF_ACCENT, readCommand, SPECIAL_CHARACTERS } from './commands.ts'

/** Typography that TeX writes in plain characters. */
const TYPOGRAPHY = {
  '\u00a0': ' ',
  '\u00ad': '-',
  '°': '$\\,^{\\circ}$',
  '±': '$\\pm$',
  '–': '--',
  '—': '---',
  '‘': '`',
  '’': "'",
  '‛': '`',
  '“': '``',
  '”': "''",
  '‟': '``',
  '•': '*',
  '\ufb00': 'ff',
  '\ufb01': 'fi',
  '\ufb02': 'fl',
  '\ufb03': 'ffi',
  '\ufb04': 'ffl',
}

const ACCENT_OF_MARK = new Map([...MARK_OF_ACCENT].map(([accent, mark]) => [mark, accent]))

const LETTER = /^[A-Za-z]$/

/** `é` → `{\'e}`; nothing for a character that is not one letter with one of the known accents. */
function texifyChar(character: string): string | undefined {
  const [letter = '', mark = '', ...more] = character.normalize('NFD')
  const accent = ACCENT_OF_MARK.get(mark)
  if (!accent || !LETTER.test(letter) || more.length) return undefined
  const dotless = (letter === 'i' || letter === 'j') && !ACCENTS_BELOW.includes(accent)
  return `{\\${accent}${LETTER.test(accent) ? ' ' : ''}${dotless ? '\\' : ''}${letter}}`
}

/** Latin letters with an accent, each with its TeX. */
function accentedLetters(): [string, string][] {
  const letters: [string, string][] = []
  for (const [first, last] of [
    [0x80, 0x24f],
    [0x1e00, 0x1eff],
  ] as const) {
    for (let code = first; code <= last; code++) {
      const character = String.fromCharCode(code)
      const tex = texifyChar(character)
      if (tex) letters.push([character, tex])
    }
  }
  return letters
}

const READ_BOTH_WAYS = [...accentedLetters(), ...Object.entries(SPECIAL_CHARACTERS)]

const TEX_OF_CHARACTER = new Map([...READ_BOTH_WAYS, ...Object.entries(TYPOGRAPHY)])

const CHARACTER_OF_TEX = new Map(READ_BOTH_WAYS.map(([character, tex]) => [tex, character]))
const LONGEST_SPAN = Math.max(...[...CHARACTER_OF_TEX.keys()].map(tex => tex.length))

/** How maths that begins with the key ends. */
export const END_OF_MATHS = new Map([
  ['$', '$'],
  ['$$', '$$'],
  ['\\(', '\\)'],
  ['\\[', '\\]'],
])

/**
 * Commands whose first argument is an address, a key or maths: it works only as typed. Notes before a key are short, or
 * thousands of unclosed ones would each be read to the end of the text.
 */
const LITERAL_COMMAND = /\\(?:ensuremath|url|href|nolinkurl|path|cite[a-z]*\*?(?:\[[^\]]{0,500}\]){0,2})\s*\{/y

const TO_TEXIFY = /[&%#_$\u0080-\uffff]/

/**
 * Writes characters as TeX and escapes `&`, `%`, `#` and `_`, which stay as typed in maths and addresses.
 * A `$` begins or ends maths; one without a partner, as in "The $100 laptop", is text and escaped too.
 */
export function texify(text: string): string {
  if (!TO_TEXIFY.test(text)) return text
  const source = text.normalize('NFC')
  let tex = ''
  let copied = 0
  let endOfMaths = ''
  /** Ends of maths that no longer come. */
  const missing = new Set<string>()
  for (let i = 0; i < source.length; i++) {
    const code = source.charCodeAt(i)
    if (code === 0x5c /* \ */ || code === 0x24 /* $ */) {
      if (endOfMaths) {
        if (source.startsWith(endOfMaths, i)) {
          i += endOfMaths.length - 1
          endOfMaths = ''
          continue
        }
      } else {
        const opening = code === 0x24 && source[i + 1] !== '$' ? '$' : source.slice(i, i + 2)
        const end = END_OF_MATHS.get(opening)
        if (end && !missing.has(end)) {
          if (hasEndOfMaths(source, i + opening.length, end)) {
            endOfMaths = end
            i += opening.length - 1
            continue
          }
          missing.add(end)
        }
        if (code === 0x24) {
          tex += source.slice(copied, i) + '\\'
          copied = i
        } else {
          const literal = literalArgument(source, i)
          if (literal) {
            i = literal[1]
            continue
          }
        }
      }
      // The character after a backslash belongs to it.
      if (code === 0x5c && source.charCodeAt(i + 1) < 0x80) i++
    } else if (code === 0x26 /* & */ || code === 0x25 /* % */ || code === 0x23 /* # */ || code === 0x5f /* _ */) {
      if (endOfMaths) continue
      tex += source.slice(copied, i) + '\\'
      copied = i
    } else if (code >= 0x80) {
      let replacement = TEX_OF_CHARACTER.get(source.charAt(i))
      if (replacement === undefined) continue
      if (endOfMaths && replacement.startsWith('$')) {
        replacement = replacement.slice(1, -1) + (LETTER.test(source.charAt(i + 1)) ? ' ' : '')
      }
      tex += source.slice(copied, i) + replacement
      copied = i + 1
    }
  }
  return tex + source.slice(copied)
}

function hasEndOfMaths(text: string, start: number, end: string): boolean {
  for (let i = start; i < text.length; i++) {
    if (text.startsWith(end, i)) return true
    if (text.charCodeAt(i) === 0x5c) i++
  }
  return false
}

/** Where the braces that opened just before `start` close; the end of the text when they don't. */
function endOfArgument(text: string, start: number): number {
  let depth = 1
  for (let i = start; i < text.length; i++) {
    const code = text.charCodeAt(i)
    if (code === 0x7b) depth++
    else if (code === 0x7d && --depth === 0) return i
  }
  return text.length
}

/** Reads TeX's letters and signs as characters, and `\&`, `\%`, `\#`, `\_` and `\$` without their backslash. */
export function detexify(text: string): string {
  const source = readWritten(text)
  return source.includes('\\') ? readCommands(source, COMMANDS) : source
}

/** The same, with the dashes, quotation marks and blanks that TeX prints for `--`, ``` `` ```, `''` and `~`. */
export function detexifyTypography(text: string): string {
  const source = readWritten(text)
  return /[\\~]|--|``|''/.test(source) ? readCommands(source, COMMANDS_AND_TYPOGRAPHY) : source
}

/** Letters and words alone: Markdown has its own use for escaped signs, for `--` and for ``` `` ```. */
export function detexifyMarkdown(text: string): string {
  const source = readWritten(text)
  return source.includes('\\') ? readCommands(source, COMMANDS_IN_MARKDOWN) : source
}

/** Reads what `texify` writes. That is most of what there is, and it is the same everywhere, in maths too. */
function readWritten(text: string): string {
  const source = text.includes("{!'}") ? text.replaceAll("{!'}", '¡') : text
  let result = ''
  let copied = 0
  let close = 0
  for (let open = source.indexOf('{\\'); open >= 0; open = source.indexOf('{\\', open + 1)) {
    if (close < open + 2) close = source.indexOf('}', open + 2)
    if (close < 0) break
    if (close - open >= LONGEST_SPAN) continue
    const character = CHARACTER_OF_TEX.get(source.slice(open, close + 1))
    if (character === undefined || followsCommand(source, open)) continue
    result += source.slice(copied, open) + character
    copied = close + 1
    open = close
  }
  return copied ? result + source.slice(copied) : source
}

/** Whether a command ends just before: what follows is its own, as the braces of `\emph{\'e}`. */
export function followsCommand(source: string, position: number): boolean {
  let before = position - 1
  while (isLetter(source.charCodeAt(before))) before--
  return source[before] === '\\'
}

const isLetter = (code: number): boolean => (code >= 0x61 && code <= 0x7a) || (code >= 0x41 && code <= 0x5a)

const COMMANDS = /\$\$?|\\(?:[a-zA-Z]+|[^])?/g
const COMMANDS_IN_MARKDOWN = /\\(?:[a-zA-Z]+|["'^](?=\S)|[`~=.](?=\{))/g
const COMMANDS_AND_TYPOGRAPHY = /\$\$?|\\(?:[a-zA-Z]+|[^])?|---?|``|''|~/g
const CHARACTER_OF_TYPOGRAPHY = new Map([
  ['--', '–'],
  ['---', '—'],
  ['``', '“'],
  ["''", '”'],
  ['~', ' '],
])

/** Leaves maths, addresses and keys as they are. */
function readCommands(source: string, pattern: RegExp): string {
  const unclosed = new Set<string>()
  let result = ''
  let copied = 0
  let position = 0
  const replace = (from: number, to: number, replacement: string) => {
    result += source.slice(copied, from) + replacement
    copied = position = to
  }
  for (;;) {
    pattern.lastIndex = position
    const match = pattern.exec(source)
    if (!match) return copied ? result + source.slice(copied) : source
    const [token] = match
    const start = match.index
    position = start + token.length
    const endOfMaths = END_OF_MATHS.get(token)
    const typography = CHARACTER_OF_TYPOGRAPHY.get(token)
    if (endOfMaths) {
      // A sign without a partner is no maths.
      const end = unclosed.has(token) ? -1 : findEnd(source, position, endOfMaths)
      if (end < 0) unclosed.add(token)
      else position = end
    } else if (typography) {
      replace(start, position, typography)
    } else {
      const printed = readCommand(source, start)
      const literal = printed ? undefined : literalArgument(source, start)
      if (literal) {
        const [from, to] = literal
        replace(from, to, unescapeTexReserved(source.slice(from, to)))
      } else if (printed) {
        const { text, end } = printed
        const isBraced = source[start - 1] === '{' && source[end] === '}' && !followsCommand(source, start - 1)
        replace(isBraced ? start - 1 : start, isBraced ? end + 1 : end, text)
      }
    }
  }
}

function findEnd(source: string, from: number, endOfMaths: string): number {
  let end = source.indexOf(endOfMaths, from)
  while (end > 0 && endOfMaths === '$' && source[end - 1] === '\\') end = source.indexOf(endOfMaths, end + 1)
  return end < 0 ? end : end + endOfMaths.length
}

/** Where the address, key or maths begins and ends that the command here takes. */
export function literalArgument(source: string, start: number): [from: number, to: number] | undefined {
  LITERAL_COMMAND.lastIndex = start
  if (!LITERAL_COMMAND.test(source)) return undefined
  const from = LITERAL_COMMAND.lastIndex
  return [from, endOfArgument(source, from)]
}

export function unescapeTexReserved(text: string): string {
  return text.includes('\\') ? text.replace(/\\([&%#_$])/g, '$1') : text
}

/** Writes braces that have no partner as commands, so that the text can stand in a braced field. */
export function balanceBraces(text: string): string {
  if (bracesPairUp(text)) return text
  const open: number[] = []
  const stray: number[] = []
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i)
    if (code === 0x7b) open.push(i)
    else if (code === 0x7d && open.pop() === undefined) stray.push(i)
  }
  let result = ''
  let copied = 0
  // Every unmatched closing brace stands before every unmatched opening one.
  for (const i of [...stray, ...open]) {
    result += text.slice(copied, i) + (text[i] === '{' ? '{\\textbraceleft}' : '{\\textbraceright}')
    copied = i + 1
  }
  return result + text.slice(copied)
}

/** Whether each "}" comes after the "{" of the same number. Every value that is written passes here. */
function bracesPairUp(text: string): boolean {
  let open = -1
  let close = -1
  do {
    open = text.indexOf('{', open + 1)
    close = text.indexOf('}', close + 1)
  } while (open !== -1 && open < close)
  return open === -1 && close === -1
}
