// Notes and abstracts stand in the file as they were written, with three exceptions: LaTeX takes what follows a bare `%`
// for a comment, a bare `#` for an argument and a last `\` for the escape of the brace behind it, and so loses the brace that
// ends the field. There they are `{\%}`, `{\#}` and `{\textbackslash}`.

import { isEscaped } from './syntax.ts'
import { BACKSLASH } from './texify.ts'

/** A sign with the backslashes before it, and the braces around them. Within a long row of these no other begins. */
const SIGN = /(?<!\{|\\(?!\{))(\{*)(\\*)([%#])(\}*)/g

const LAST_BACKSLASH = /\\(?=\s*$)/
const ITS_COMMAND = /\{\\textbackslash\}(?=\s*$)/

/**
 * `5% {\%}` → `5{\%} {{\%}}`. An odd number of braces around an escaped sign says that it was bare, an even one that it was
 * not: so whatever was written comes back.
 */
export function escapeNote(note: string): string {
  if (!/[%#\\]/.test(note)) return note
  const closed = note.replace(LAST_BACKSLASH, (sign, place) => (isEscaped(note, place) ? sign : BACKSLASH))
  return closed.replace(SIGN, (found, open: string, slashes: string, sign: string, close: string) => {
    const isSafe = slashes.length % 2 === 1
    const pairs = slashes.length > 1 ? 0 : Math.min(open.length, close.length)
    if (isSafe && !pairs) return found
    const [before, after] = [open.slice(pairs) + slashes.slice(isSafe ? 1 : 0), close.slice(pairs)]
    const braces = 2 * pairs + (isSafe ? 0 : 1)
    return `${before}${'{'.repeat(braces)}\\${sign}${'}'.repeat(braces)}${after}`
  })
}

export function unescapeNote(tex: string): string {
  if (!/\{\\(?:[%#]|textbackslash)\}/.test(tex)) return tex
  const note = tex.replace(ITS_COMMAND, '\\')
  return note.replace(SIGN, (found, open: string, slashes: string, sign: string, close: string) => {
    const braces = slashes.length === 1 ? Math.min(open.length, close.length) : 0
    if (!braces) return found
    const pairs = Math.floor(braces / 2)
    const written = '{'.repeat(pairs) + (braces % 2 ? '' : '\\') + sign + '}'.repeat(pairs)
    return open.slice(braces) + written + close.slice(braces)
  })
}
