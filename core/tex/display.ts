// Field text as people read it: TeX converted, and the braces gone that only protect letters from BibTeX.

import { detexify } from './tex.ts'

/** Braces in maths stay, since they group there: `{T}he $x_{12}$` → `The $x_{12}$`. */
export function toDisplay(text: string): string {
  return stripDisplayBraces(detexify(text))
}

export function stripDisplayBraces(text: string): string {
  if (!text.includes('{') && !text.includes('}')) return text
  let result = ''
  let copied = 0
  let endOfMaths = ''
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i)
    if (code === 0x24 /* $ */) {
      const dollars = endOfMaths || (text[i + 1] === '$' ? '$$' : '$')
      if (!text.startsWith(dollars, i)) continue
      endOfMaths = endOfMaths ? '' : dollars
      i += dollars.length - 1
    } else if (endOfMaths) {
      continue
    } else if (code === 0x7b || code === 0x7d) {
      result += text.slice(copied, i)
      copied = i + 1
    } else if (code === 0x5c && (text[i + 1] === '{' || text[i + 1] === '}')) {
      result += text.slice(copied, i)
      copied = ++i
    }
  }
  return result + text.slice(copied)
}
