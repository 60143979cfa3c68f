// Field text as people read it: TeX converted, and the braces gone that only protect letters from BibTeX.

import { detexifyTypography, END_OF_MATHS, literalArgument, texify } from './tex.ts'

/** Commands that only set their text in another face: `\emph{Homo sapiens}`, `{\em Homo sapiens}`. */
const FACE =
  /\\(?:(?:emph|mbox|text(?:bf|it|md|normal|rm|sc|sf|sl|tt|up))\s*(?=\{)|(?:bf|em|it|rm|sc|sf|sl|tt)(?![a-zA-Z])\s*)/y

/** Commands that print the address that they take. */
const ADDRESS = /^\\(?:url|path|nolinkurl)\b/

/** Braces in maths stay, since they group there: `{T}he $x_{12}$` → `The $x_{12}$`. */
export function toDisplay(text: string): string {
  return stripDisplayBraces(detexifyTypography(text))
}

/** The same once the text was saved: `’` and `ﬁ` come back from the file as `'` and `fi`. */
export function asReopened(text: string): string {
  return toDisplay(texify(text))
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
      if (text.startsWith(endOfMaths, i)) {
        i += endOfMaths.length - 1
        endOfMaths = ''
      } else if (code === 0x5c) i++ // an escaped `$` ends no maths
    } else if (code === 0x7b || code === 0x7d) {
      skip(i, i + 1)
    } else if (code === 0x24 /* $ */ || code === 0x5c /* \ */) {
      const opening = code === 0x24 && text[i + 1] !== '$' ? '$' : text.slice(i, i + 2)
      endOfMaths = END_OF_MATHS.get(opening) ?? ''
      FACE.lastIndex = i
      const literal = endOfMaths ? undefined : literalArgument(text, i)
      if (literal) {
        const [from, to] = literal
        if (ADDRESS.test(text.slice(i, from))) {
          skip(i, from)
          skip(to, to + 1)
        } else if (text.startsWith('\\href', i)) skip(i, to + 1)
        i = to
      } else if (endOfMaths) {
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
