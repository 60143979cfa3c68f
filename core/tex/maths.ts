// Where formulas stand in a text, and where a `$` is only that of a price.

import { isEscaped, rewrite } from './syntax.ts'

/** How maths that begins with the key ends. */
const END_OF_MATHS = new Map([
  ['$', '$'],
  ['$$', '$$'],
  ['\\(', '\\)'],
  ['\\[', '\\]'],
])

/**
 * What stands between two prices, or between a price and a formula, up to the sign after its end: `$5 to $1`, `$5 ($1`,
 * `$5–$1`, `$5/day for $n`, `$5 or US$1`. A formula may well end with a blank, as in `TGF-$\beta $1`, but begins otherwise,
 * and in references it may stand in a tag.
 */
const AFTER_A_PRICE =
  /^\$(?:(?!\s*\\).*(?:[\s(]|\b(?:us|hk|nz))\$\d|\d[\d.,]*(?:\/[a-z]+)?(?:[-–—]+\$\d|\)?\s+(?:a\s|[a-z]{2}).*(?:[\s>]\$\S|\b[ac]\$\d)))/is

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
