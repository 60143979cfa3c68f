// What the user types into the search box: words, and "phrases" in double quotes.

/** Chinese, Japanese and Thai have no blanks between words: each of their characters is indexed and sought as one. */
export const charactersApart = (text: string): string =>
  text.replace(/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]/gu, ' $& ')

export interface SearchToken {
  /** Lower-cased, at least one. They belong together: asterisks and parentheses count as blanks, as in `s0140(97)11`. */
  words: string[]
  /** They stood in quotes: the last one is whole. */
  phrase: boolean
}

/** Reads a query; an unclosed quote runs to its end. Never fails. */
export function parseSearchQuery(input: string): SearchToken[] {
  const tokens: SearchToken[] = []
  for (const [run, quoted] of input.toLowerCase().matchAll(/"([^"]*)"?|[^\s"]+/g)) {
    const words = (quoted ?? run).split(/[\s*()]+/).filter(Boolean)
    if (words.length) tokens.push({ words, phrase: quoted !== undefined })
  }
  return tokens
}

/**
 * The query for SQLite's full-text search: every word as the beginning of one, every phrase as it stands, all of them
 * required. Empty when there is nothing to search for.
 */
export const toMatchQuery = (input: string): string =>
  parseSearchQuery(input)
    .map(({ words, phrase }) => `"${charactersApart(words.join(' '))}"${phrase ? '' : '*'}`)
    .join(' ')
