// What TeX source is made of, for whoever reads or writes it: signs with a backslash, commands, and arguments that work
// only as typed.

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

/** Whether a backslash that is not escaped itself stands just before. */
export function isEscaped(source: string, position: number): boolean {
  let first = position
  while (source[first - 1] === '\\') first--
  return (position - first) % 2 === 1
}

/** Whether the "~" there is no tie, as in `Fig.~3`, but says how exact a number is: "about ~10%", "(~3 km)". */
export const meansAbout = (text: string, position: number): boolean =>
  /^\d/.test(text.charAt(position + 1)) && /^[\s(]?$/.test(text.charAt(position - 1))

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
