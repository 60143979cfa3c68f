// Typed text as TeX for the `.bib` file. It runs over every field of a library, so text that needs none comes back at once.

import { TEX_OF_CHARACTER, TEX_OF_DOTLESS } from './characters.ts'
import { mathsIn } from './maths.ts'
import { followsCommand, literalArgument, meansAbout, rewrite } from './syntax.ts'

const TO_TEXIFY = /[&%#_$^\u0080-\uffff]/
/** What else needs it, in the few texts that have a backslash or a tilde. */
const ALSO_TO_TEXIFY = /~\d|\\(?:\s*$|[`'"]\\i\})/

const needsTex = (text: string): boolean =>
  TO_TEXIFY.test(text) || ((text.includes('\\') || text.includes('~')) && ALSO_TO_TEXIFY.test(text))

const TYPED = /\\[\0-\x7f]?|[$&%#_^~\u0080-\uffff]/g

/**
 * Writes characters as TeX and escapes `&`, `%`, `#`, `_` and `^`, which stay as typed in maths and addresses.
 * A `$` begins or ends maths; that of a price, as in "The $100 laptop", is text and escaped too.
 */
export function texify(text: string): string {
  if (!needsTex(text)) return text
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

const DOTLESS = new RegExp(String.raw`\\[^]?|[${[...TEX_OF_DOTLESS.keys()].join('')}]`, 'g')

/** What `texify` leaves as typed, for files whose encoding lacks it. */
export const texifyDotless = (tex: string): string =>
  rewrite(tex, DOTLESS, (token, start) => {
    const literal = literalArgument(tex, start)
    return literal ? { text: tex.slice(start, literal.to), end: literal.to } : TEX_OF_DOTLESS.get(token)
  })

/** A backslash that stands for itself. */
export const BACKSLASH = '{\\textbackslash}'

/** Signs need no `$` of their own there, but a blank before a letter. */
const texifyMaths = (maths: string): string =>
  maths.replace(/(?<!\\)[\u0080-\uffff](?=([A-Za-z]?))/g, (character, letter: string) => {
    const tex = TEX_OF_CHARACTER.get(character) ?? character
    return tex.startsWith('$') ? tex.slice(1, -1) + (letter && ' ') : tex
  })

const LONGEST_ARGUMENT = 300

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
