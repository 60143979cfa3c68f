// Fields that hold several values in one text. After a backslash a separator is a blank in TeX, as in `20 $\,^{\circ}$C`.

import { collapseWhitespace } from '../tex/whitespace.ts'

/** Between the values by which entries are grouped. Keywords may hold a colon. */
export const GROUP_SEPARATOR = /(?<!\\)[,;:]/
const KEYWORD_SEPARATOR = /(?<!\\)[,;]/

/** The keywords in the text, or the pieces between other separators, each in one line however the file wraps it. */
export function splitList(text: string, separator = KEYWORD_SEPARATOR): string[] {
  return text.split(separator).map(collapseWhitespace).filter(Boolean)
}
