// Fields that hold several values in one text. After a backslash a separator is a blank in TeX, as in `20 $\,^{\circ}$C`.

/** Between the values by which entries are grouped. Keywords may hold a colon. */
export const GROUP_SEPARATOR = /(?<!\\)[,;:]/
const KEYWORD_SEPARATOR = /(?<!\\)[,;]/

/** The keywords in the text, or the pieces between other separators. */
export function splitList(text: string, separator = KEYWORD_SEPARATOR): string[] {
  return text
    .split(separator)
    .map(piece => piece.trim())
    .filter(Boolean)
}
