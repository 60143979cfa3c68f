// Typed text as TeX for the `.bib` file, and what writing and reading TeX both have to know: where text ends and maths,
// an address or a key begins. They run over every field of a library, so text without any TeX comes back at once.

import { TEX_OF_CHARACTER } from './characters.ts'

const TO_TEXIFY = /[&%#_$^\u0080-\uffff]/
/** What else needs it, in the few texts that have a backslash or a tilde. */
const ALSO_TO_TEXIFY = /~\d|\\(?:\s*$|[`'"]\\i\})/
const TYPED = /\\[\0-\x7f]?|[$&%#_^~\u0080-\uffff]/g

/**
 * Writes characters as TeX and escapes `&`, `%`, `#`, `_` and `^`, which stay as typed in maths and addresses.
 * A `$` begins or ends maths; that of a price, as in "The $100 laptop", is text and escaped too.
 */
export function texify(text: string): string {
  const isTex = () => text.includes('\\') || text.includes('~')
  if (!TO_TEXIFY.test(text) && !(isTex() && ALSO_TO_TEXIFY.test(text))) return text
  const source = text.normalize('NFC')
  const endOfMaths = mathsIn(source)
  const last = source.trimEnd().length - 1
  return rewrite(source, TYPED, (token, start) => {
    if (token >= '\x80') return TEX_OF_CHARACTER.get(token)
    if (token === '~') return meansAbout(source, start) ? '{\\textasciitilde}' : undefined
    if (token === '^') return isInArgument(source, start) ? undefined : '{\\textasciicircum}'
    // Biber doesn't know the letter of `{\'\i}`, and would take its people for others than those of `{\'i}`.
    if (source.startsWith('\\i}', start + 2) && /^\\[`'^"]$/.test(token)) return { text: `${token}i`, end: start + 4 }
    // It begins no command, and would take the brace behind it.
    if (token === '\\' || (token[0] === '\\' && start === last)) return BACKSLASH + token.slice(1)
    const end = endOfMaths(start)
    if (end) return { text: texifyMaths(source.slice(start, end)), end }
    if (token[0] !== '\\') return `\\${token}`
    const literal = literalArgument(source, start)
    return literal && { text: source.slice(start, literal.to), end: literal.to }
  })
}

/** Whether the "~" there is no tie, as in `Fig.~3`, but says how exact a number is: "about ~10%", "(~3 km)". */
export const meansAbout = (text: string, position: number): boolean =>
  /^\d/.test(text.charAt(position + 1)) && /^[\s(]?$/.test(text.charAt(position - 1))

/** A backslash that stands for itself. */
export const BACKSLASH = '{\\textbackslash}'

/** Commands may have a use of their own for signs: `\ce{^{14}C}`. */
function isInArgument(source: string, position: number): boolean {
  let depth = 0
  for (let i = position - 1; i >= Math.max(0, position - LONGEST_ARGUMENT); i--) {
    if (source[i] === '}') depth++
    else if (source[i] === '{' && depth) depth--
    else if (source[i] === '{' && (source[i - 1] === '}' || followsCommand(source, i))) return true
  }
  return false
}
const LONGEST_ARGUMENT = 300

const TEX_OF_SIGN: Record<string, string> = {
  '\\': '\\textbackslash{}',
  '^': '\\textasciicircum{}',
  '~': '\\textasciitilde{}',
  '{': '\\{',
  '}': '\\}',
  $: '\\$',
}

/** A text in which nothing is TeX, such as a finished reference, as TeX that prints it. */
export const plainAsTex = (text: string): string => texify(text.replace(/[\\^~{}$]/g, sign => TEX_OF_SIGN[sign]!))

/** Signs need no `$` of their own there, but a blank before a letter. */
const texifyMaths = (maths: string): string =>
  maths.replace(/(?<!\\)[\u0080-\uffff](?=([A-Za-z]?))/g, (character, letter: string) => {
    const tex = TEX_OF_CHARACTER.get(character) ?? character
    return tex.startsWith('$') ? tex.slice(1, -1) + (letter && ' ') : tex
  })

/** What stands for a token, or for all from there to `end`. */
export type Replacement = string | { text: string; end: number } | undefined

/** Replaces what a global pattern finds, from left to right; tokens for which there is nothing stay. */
export function rewrite(
  source: string,
  tokens: RegExp,
  replacementOf: (token: string, start: number) => Replacement,
): string {
  let result = ''
  let copied = 0
  let position = 0
  for (;;) {
    tokens.lastIndex = position
    const match = tokens.exec(source)
    if (!match) return copied ? result + source.slice(copied) : source
    const [token] = match
    position = match.index + token.length
    const replacement = replacementOf(token, match.index)
    if (replacement === undefined) continue
    const isToken = typeof replacement === 'string'
    result += source.slice(copied, match.index) + (isToken ? replacement : replacement.text)
    copied = position = isToken ? position : replacement.end
  }
}

/** How maths that begins with the key ends. */
const END_OF_MATHS = new Map([
  ['$', '$'],
  ['$$', '$$'],
  ['\\(', '\\)'],
  ['\\[', '\\]'],
])

/**
 * What stands between two prices, or between a price and a formula, up to the sign after its end: `$5 to $1`, `$5–$1`,
 * `$5 a day for $n`, `$5 or US$1`. A formula may well end with a blank, as in `TGF-$\beta $1`, but begins otherwise.
 */
const AFTER_A_PRICE =
  /^\$(?:(?!\s*\\).*\s\$\d|\d[\d.,]*(?:[-–—]+\$\d|\)?\s+(?:a\s|[a-z]{2}).*(?:\s\$\S|(?:\(|\b(?:us|a|c|hk|nz))\$\d)))/is

/** Tells where maths ends that begins at a position; nothing where none begins, or where it has no end. */
export function mathsIn(source: string): (start: number) => number | undefined {
  // An end that is missing is sought once, or thousands of beginnings would each be read to the end of the text.
  const missing = new Set<string>()
  return start => {
    const isDollar = source[start] === '$' && source[start + 1] !== '$'
    const opening = isDollar ? '$' : source.slice(start, start + 2)
    const closing = END_OF_MATHS.get(opening)
    if (!closing || missing.has(closing)) return undefined
    let end = source.indexOf(closing, start + opening.length)
    while (end > 0 && isEscaped(source, end)) end = source.indexOf(closing, end + 1)
    if (end > 0) return isDollar && AFTER_A_PRICE.test(source.slice(start, end + 2)) ? undefined : end + closing.length
    missing.add(closing)
    return undefined
  }
}

/**
 * Replaces what a global pattern finds in the text around formulas. These stay, or become what `ofFormula` answers; the
 * pattern has to find where they begin.
 */
export function rewriteAroundMaths(
  source: string,
  tokens: RegExp,
  replacementOf: (token: string) => string | undefined,
  ofFormula: (formula: string) => string = formula => formula,
): string {
  const endOfMaths = mathsIn(source)
  return rewrite(source, tokens, (token, start) => {
    const end = endOfMaths(start)
    return end ? { text: ofFormula(source.slice(start, end)), end } : replacementOf(token)
  })
}

export const rewriteFormulas = (source: string, ofFormula: (formula: string) => string): string =>
  rewriteAroundMaths(source, /\\[^]?|\$/g, () => undefined, ofFormula)

/** Escapes each `$` that belongs to no formula, for readers that would take any two for one. */
export const escapePrices = (text: string): string =>
  text.includes('$') ? rewriteAroundMaths(text, /\\[^]?|\$/g, token => (token === '$' ? '\\$' : undefined)) : text

/** Whether a backslash that is not escaped itself stands just before. */
export function isEscaped(source: string, position: number): boolean {
  let first = position
  while (source[first - 1] === '\\') first--
  return (position - first) % 2 === 1
}

/**
 * Commands whose first argument is an address, a key or maths: it works only as typed. Notes before a key are short, or
 * thousands of unclosed ones would each be read to the end of the text.
 */
const LITERAL_COMMAND =
  /\\(ensuremath|url|path|nolinkurl|href|foreignlanguage|textcolor|[a-zA-Z]{0,20}?cite[a-z]*\*?(?:\[[^\]]{0,500}\]){0,2})\s*\{/y

/** The argument of the command here that works only as typed. It ends before its brace, or with the text. */
export function literalArgument(
  source: string,
  start: number,
): { command: string; from: number; to: number } | undefined {
  LITERAL_COMMAND.lastIndex = start
  const command = LITERAL_COMMAND.exec(source)?.[1]
  if (!command) return undefined
  const from = LITERAL_COMMAND.lastIndex
  let depth = 1
  for (let to = from; to < source.length; to++) {
    const code = source.charCodeAt(to)
    if (code === 0x7b /* { */) depth++
    else if (code === 0x7d /* } */ && --depth === 0) return { command, from, to }
  }
  return { command, from, to: source.length }
}

/** Whether a command ends just before: what follows is its own, as the braces of `\emph{\'e}`. */
export function followsCommand(source: string, position: number): boolean {
  let before = position - 1
  while (isLetter(source.charCodeAt(before))) before--
  return source[before] === '\\'
}

const isLetter = (code: number): boolean => (code >= 0x61 && code <= 0x7a) || (code >= 0x41 && code <= 0x5a)

export function unescapeTexReserved(text: string): string {
  return text.includes('\\') ? text.replace(/\\([&%#_$])/g, '$1') : text
}

/** An address as it works, however TeX has it: `http://x/a\_b` or `\url{http://x/a_b}`. */
export const addressOf = (text: string): string =>
  unescapeTexReserved(text.replace(/^\s*\\(?:url|path|nolinkurl)\s*\{([^]*)\}\s*$/, '$1'))

/**
 * Writes braces that have no partner as commands, so that the text can stand in a braced field. BibTeX counts all braces,
 * and TeX only those without a backslash: for both, each kind has its own partners.
 */
export function balanceBraces(text: string, forTex = false): string {
  if (bracesPairUp(text) && !(forTex && (text.includes('\\{') || text.includes('\\}')))) return text
  const source = rewriteFormulas(text, nameLoneBraces)
  const open: [bare: number[], escaped: number[]] = [[], []]
  const stray: number[] = []
  for (let i = 0; i < source.length; i++) {
    const code = source.charCodeAt(i)
    if (code !== 0x7b && code !== 0x7d) continue
    const waiting = open[forTex && isEscaped(source, i) ? 1 : 0]
    if (code === 0x7b) waiting.push(i)
    else if (waiting.pop() === undefined) stray.push(i)
  }
  let result = ''
  let copied = 0
  for (const i of [...stray, ...open.flat()].sort((a, b) => a - b)) {
    result += source.slice(copied, isEscaped(source, i) ? i - 1 : i)
    result += source[i] === '{' ? '{\\textbraceleft}' : '{\\textbraceright}'
    copied = i + 1
  }
  return result + source.slice(copied)
}

const BRACE_IN_MATHS: Record<string, string> = { '\\{': '\\lbrace ', '\\}': '\\rbrace ' }

/** `\left\{ x \right.` → `\left\lbrace  x \right.`: BibTeX counts escaped braces too. */
const nameLoneBraces = (formula: string): string =>
  bracesPairUp(formula) ? formula : formula.replace(/\\[^]/g, sign => BRACE_IN_MATHS[sign] ?? sign)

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
