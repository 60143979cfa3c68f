// Notes and abstracts stand in the file as they were written, with two exceptions: LaTeX takes what follows a bare `%` for
// a comment and a bare `#` for an argument, and so loses the brace that ends the field. There both are `{\%}` and `{\#}`.

/** A sign with the backslashes before it, and the braces around them. */
const SIGN = /(\{*)(\\*)([%#])(\}*)/g

/**
 * `5% {\%}` → `5{\%} {{\%}}`. An odd number of braces around an escaped sign says that it was bare, an even one that it was
 * not: so whatever was written comes back.
 */
export function escapeNote(note: string): string {
  return note.replace(SIGN, (found, open: string, slashes: string, sign: string, close: string) => {
    const isEscaped = slashes.length % 2 === 1
    const pairs = slashes.length > 1 ? 0 : Math.min(open.length, close.length)
    if (isEscaped && !pairs) return found
    const [before, after] = [open.slice(pairs) + slashes.slice(isEscaped ? 1 : 0), close.slice(pairs)]
    const braces = 2 * pairs + (isEscaped ? 0 : 1)
    return `${before}${'{'.repeat(braces)}\\${sign}${'}'.repeat(braces)}${after}`
  })
}

export function unescapeNote(tex: string): string {
  if (!/\{\\[%#]\}/.test(tex)) return tex
  return tex.replace(SIGN, (found, open: string, slashes: string, sign: string, close: string) => {
    const braces = slashes.length === 1 ? Math.min(open.length, close.length) : 0
    if (!braces) return found
    const pairs = Math.floor(braces / 2)
    const written = '{'.repeat(pairs) + (braces % 2 ? '' : '\\') + sign + '}'.repeat(pairs)
    return open.slice(braces) + written + close.slice(braces)
  })
}
