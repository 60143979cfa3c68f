// Braces in pairs, without which BibTeX would take the end of a field for that of another.

import { rewriteFormulas } from './maths.ts'
import { isEscaped } from './syntax.ts'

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
