// TeX as people read it. `toDisplay` gives what TeX prints: it is what is shown, sorted and compared. `detexify` reads only
// letters and signs, for text that stays TeX. Maths is typeset later: both leave it as it is.

import { CHANGE_OF_ARGUMENT, CHARACTER_OF_COMMAND, CHARACTER_OF_TEX } from './characters.ts'
import { mathsIn } from './maths.ts'
import { followsCommand, literalArgument, meansAbout, rewrite, unescapeTexReserved } from './syntax.ts'
import type { Replacement } from './syntax.ts'
import { texify } from './texify.ts'

/** `{T}he {\em B}--{\"O} of $x_{12}$` → `The B–Ö of $x_{12}$` */
export const toDisplay = (text: string): string => (/[\\{}~`]|--|''/.test(text) ? read(text, PRINTED) : text)

/** The same once the text was saved: `’` and `ﬁ` come back from the file as `'` and `fi`. */
export const asReopened = (text: string): string => toDisplay(texify(text))

/** `{T}he {\em B}--{\"O} \& $x_{12}$` → `{T}he {\em B}--Ö & $x_{12}$` */
export const detexify = (text: string): string => (/\\|\{!'\}/.test(text) ? read(text, LETTERS) : text)

/** Markdown has its own use for escaped signs. */
export const detexifyMarkdown = (text: string): string =>
  /\\|\{!'\}/.test(text) ? read(text, LETTERS_IN_MARKDOWN) : text

/** What TeX prints of an abstract, whose Markdown is read afterwards. */
export const toDisplayMarkdown = (text: string): string =>
  /[\\{}]/.test(text) ? read(text, PRINTED_IN_MARKDOWN) : text

interface Reading {
  /** Where something may have to be replaced. Most of what there is are characters as `texify` writes them. */
  tokens: RegExp
  /** What becomes of a brace before a command. */
  brace: '{' | ''
  /** What stands for a token that is no letter, no sign and no maths. */
  otherwise: (source: string, start: number, token: string) => Replacement
}

const LETTERS: Reading = {
  tokens: /\{!'\}|\{\\(?:[^{}]{1,15}\})?|\\(?:[a-zA-Z]+|[^])?|\$\$?/g,
  brace: '{',
  otherwise: literalWithSigns,
}

/** Signs that Markdown escapes too are accents before a brace or a letter that often has them, but not around code. */
const ACCENTS_IN_MARKDOWN = [
  String.raw`["'^](?=\S| \{)|[\x60~=.](?= ?\{|\\[ij]\b)|[~=](?=[aeinouAEINOU])|\.(?=[zZ])`,
  String.raw`\x60(?=[aeiouAEIOU](?![^\x60\n]{0,99}\\\x60[^\w{]))`,
].join('|')

const LETTERS_IN_MARKDOWN: Reading = {
  ...LETTERS,
  tokens: new RegExp(String.raw`\{!'\}|\{\\(?:[a-zA-Z]+|["'\x60^~=.])|\\(?:[a-zA-Z]+|${ACCENTS_IN_MARKDOWN})`, 'g'),
}

const LETTER = String.raw`[\w\xc0-\u024f]|\{?\\["'^\x60~=.]`
/** Opens with a "`" that is no accent, and ends with the first "'" after it that stands in no word, as apostrophes do. */
const IN_QUOTES = String.raw`[^\s\x60'](?:[^\x60'\\]|\\[^]|'(?=${LETTER})){0,300}`
const END_OF_QUOTES = `'(?!'|${LETTER})`
const QUOTES = String.raw`(?<![\w\\-])\x60(?=${IN_QUOTES}${END_OF_QUOTES})|(?<=(?<![\w\\-])\x60${IN_QUOTES})${END_OF_QUOTES}`

const PRINTED: Reading = {
  tokens: new RegExp(
    [
      String.raw`\{!'\}|\{\\[^{}]{1,15}\}|[{}]|\\(?:[a-zA-Z]+|[^])?|\$\$?`,
      String.raw`(?:~|---?)(?<!https?:\/\/[^\s{}]{0,200})`, // An address that stands in the text keeps them.
      String.raw`\x60\x60|''|[!?]\x60`,
      QUOTES,
    ].join('|'),
    'g',
  ),
  brace: '',
  otherwise: (source, start, token) =>
    token === '~' && meansAbout(source, start)
      ? undefined
      : (PRINTED_FOR_SIGNS.get(token) ?? printedCommand(source, start)),
}

const PRINTED_IN_MARKDOWN: Reading = {
  tokens: new RegExp(`${LETTERS_IN_MARKDOWN.tokens.source}|(?<!\\\\)[{}]`, 'g'),
  brace: '',
  otherwise: (source, start, token) => (/[{}]/.test(token) ? '' : printedCommand(source, start)),
}

function read(source: string, reading: Reading): string {
  return rewrite(source, reading.tokens, readerOf(source, reading))
}

/** Answers what is read for a token that begins at a position. */
function readerOf(source: string, { brace, otherwise }: Reading): (token: string, start: number) => Replacement {
  const endOfMaths = mathsIn(source)
  return (token, start) => {
    if (token[0] === '{' && token.length > 1)
      return bracedCharacter(source, start, token) ?? { text: brace, end: start + 1 }
    const end = endOfMaths(start)
    if (end) return { text: charactersInMaths(source.slice(start, end)), end }
    return readCommand(source, start) ?? otherwise(source, start, token)
  }
}

/** What is read in the place of a part of the source. */
export interface ReadPart {
  from: number
  to: number
  text: string
}

/** What `toDisplay` reads otherwise than it is written, in its order. */
export const partsToDisplay = (source: string): ReadPart[] => partsRead(source, PRINTED)

/** The same of `detexify`. */
export const partsToDetexify = (source: string): ReadPart[] => partsRead(source, LETTERS)

function partsRead(source: string, reading: Reading): ReadPart[] {
  const parts: ReadPart[] = []
  const replacementOf = readerOf(source, reading)
  rewrite(source, reading.tokens, (token, start) => {
    const replacement = replacementOf(token, start)
    if (typeof replacement === 'string') parts.push({ from: start, to: start + token.length, text: replacement })
    else if (replacement) parts.push({ from: start, to: replacement.end, text: replacement.text })
    return replacement
  })
  return parts
}

/** `{\"o}` or `{\"{o}}`, without its braces unless they hold the argument of a command. */
function bracedCharacter(source: string, start: number, token: string): Replacement {
  if (followsCommand(source, start)) return undefined
  const printed = CHARACTER_OF_TEX.get(token) ?? readCommand(source, start + 1)
  if (typeof printed !== 'object') return printed
  return source[printed.end] === '}' ? { text: printed.text, end: printed.end + 1 } : undefined
}

/** Only those that `texify` writes there: other commands may mean something else in maths. */
const charactersInMaths = (maths: string): string =>
  maths.replace(/(?<!\\[a-zA-Z]*)\{\\[^{}]+\}/g, tex => CHARACTER_OF_TEX.get(tex) ?? tex)

// ---- Commands

/** What a command prints, and where it ends with all that belongs to it. */
interface Printed {
  text: string
  end: number
}

/** Blanks after a command made of letters, or after an accent, belong to it. */
const COMMAND = /\\(?:([a-zA-Z]+|["'`^~=.])[ \t]*|([^]))/y
const MOST_ACCENTS = 3
const LONGEST_ARGUMENT = 40

/** Reads letters and signs in every spelling: `\"o`, `\"{o}`, `\o{}`, `\'{\i}`. Nothing for other commands. */
function readCommand(source: string, start: number, accents = 0): Printed | undefined {
  COMMAND.lastIndex = start
  const [whole = '', word, sign = ''] = COMMAND.exec(source) ?? []
  const name = word ?? sign
  const end = start + whole.length
  const character = CHARACTER_OF_COMMAND.get(name)
  if (character !== undefined) return { text: character, end: word && source.startsWith('{}', end) ? end + 2 : end }
  const change = CHANGE_OF_ARGUMENT.get(name)
  const argument = change && accents < MOST_ACCENTS ? readArgument(source, end, accents) : undefined
  const text = argument && change!(argument.text)
  return text === undefined ? undefined : { text, end: argument!.end }
}

/** A letter, a command or what stands in braces. */
function readArgument(source: string, start: number, accents: number): Printed | undefined {
  if (source[start] === '\\') return readCommand(source, start, accents + 1)
  if (source[start] !== '{') return { text: source.slice(start, start + 1), end: start + 1 }
  let text = ''
  let depth = 1
  for (let i = start + 1; i < start + LONGEST_ARGUMENT;) {
    const character = source.charAt(i)
    if (character === '\\') {
      const printed = readCommand(source, i, accents + 1)
      if (!printed) return undefined
      text += printed.text
      i = printed.end
      continue
    }
    i++
    if (character === '{') depth++
    else if (character !== '}') text += character
    else if (--depth === 0) return { text: text.trim(), end: i }
  }
  return undefined
}

/** An address or a key as typed, but for the backslashes that TeX wants before signs. */
function literalWithSigns(source: string, start: number): Replacement {
  const literal = literalArgument(source, start)
  if (!literal) return undefined
  const { from, to } = literal
  return { text: source.slice(start, from) + unescapeTexReserved(source.slice(from, to)), end: to }
}

/** What is printed for signs that TeX has its own use for. */
const PRINTED_FOR_SIGNS = new Map([
  ['{', ''],
  ['}', ''],
  ['\\{', '{'],
  ['\\}', '}'],
  ['\\\\', ' '],
  ['~', ' '],
  ['--', '–'],
  ['---', '—'],
  ['``', '“'],
  ["''", '”'],
  ['`', '‘'],
  ["'", '’'],
  ['!`', '¡'],
  ['?`', '¿'],
])

/** What is printed for arguments that work only as typed. Keys stay with their commands. */
const PRINTED_FOR_LITERAL = new Map<string, (argument: string) => string>([
  ['url', address => address],
  ['path', address => address],
  ['nolinkurl', address => address],
  ['href', () => ''],
  ['foreignlanguage', () => ''],
  ['textcolor', () => ''],
  ['ensuremath', maths => `$${maths}$`],
])

/** Commands that only change how text looks. Those that are not known and take an argument most often do the same. */
const LOOKS =
  /\\(?:(?:emph|mbox|text(?:bf|it|md|normal|rm|sc|sf|sl|tt|up)|bf|em|it|rm|sc|sf|sl|tt)(?![a-zA-Z])\s*|[a-zA-Z]+\*?(?=\{[^}]))/y

function printedCommand(source: string, start: number): Replacement {
  const literal = literalArgument(source, start)
  if (literal) {
    const { command, from, to } = literal
    const printed = PRINTED_FOR_LITERAL.get(command)
    const argument = unescapeTexReserved(source.slice(from, to))
    return { text: printed ? printed(argument) : source.slice(start, from) + argument + '}', end: to + 1 }
  }
  LOOKS.lastIndex = start
  return LOOKS.test(source) ? { text: '', end: LOOKS.lastIndex } : undefined
}
