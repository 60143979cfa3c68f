/** The text in one line, however its file wraps it: line breaks count as blanks, and several blanks as one. */
export function collapseWhitespace(text: string): string {
  // Single blanks, which is nearly all of them, stay untouched: every row of a list passes here.
  return text.replace(/ \s+|[^\S ]\s*/g, ' ').trim()
}
