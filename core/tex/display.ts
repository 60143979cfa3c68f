// Field text as people read it: TeX converted, and the braces gone that only protect letters from BibTeX.

import { detexify, END_OF_MATHS } from './tex.ts'

/** Commands that only set their text in another face: `\emph{Homo sapiens}`, `{\em Homo sapiens}`. */
const FACE =
  /\\(?:(?:emph|mbox|text(?:bf|it|md|normal|rm|sc|sf|sl|tt|up))\s*(?=\{)|(?:bf|em|it|rm|sc|sf|sl|tt)(?![a-zA-Z])\s*)/y

/** Braces in maths stay, since they group there: `{T}he $x_{12}$` → `The $x_{12}$`. */
export function toDisplay(text: string): string {
  return stripDisplayBraces(detexify(text))
}

export function stripDisplayBraces(text: string): string {
  if (!text.includes('{') && !text.includes('}')) return text
  let result = ''
  let copied = 0
  let endOfMaths = ''
  const skip = (from: number, to: number) => {
    result += text.slice(copied, from)
    copied = to
  }
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i)
    if (endOfMaths) {
      if (!text.startsWith(endOfMaths, i)) continue
      i += endOfMaths.length - 1
      endOfMaths = ''
    } else if (code === 0x7b || code === 0x7d) {
      skip(i, i + 1)
    } else if (code === 0x24 /* $ */ || code === 0x5c /* \ */) {
      const opening = code === 0x24 && text[i + 1] !== '$' ? '$' : text.slice(i, i + 2)
      endOfMaths = END_OF_MATHS.get(opening) ?? ''
      FACE.lastIndex = i
      if (endOfMaths) {
        i += opening.length - 1
      } else if (opening === '\\{' || opening === '\\}') {
        skip(i, i + 1)
        i++ // the brace itself is text
      } else if (FACE.test(text)) {
        skip(i, FACE.lastIndex)
        i = copied - 1
      }
    }
  }
  return result + text.slice(copied)
}
