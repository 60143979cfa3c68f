// What the user types into the search box: words, and "phrases" in double quotes.

export interface SearchToken {
  /** Lower-cased, at least one; without quotes, asterisks and parentheses. */
  words: string[]
  /** The words stood in quotes and belong together. */
  phrase: boolean
}

/** Reads a query; an unclosed quote runs to its end. Never fails. */
export function parseSearchQuery(input: string): SearchToken[] {
  const tokens: SearchToken[] = []
  for (const [run, quoted] of input.toLowerCase().matchAll(/"([^"]*)"?|[^\s"]+/g)) {
    const words = (quoted ?? run)
      .split(/\s+/)
      .map(word => word.replace(/[*()]/g, ''))
      .filter(Boolean)
    if (words.length) tokens.push({ words, phrase: quoted !== undefined })
  }
  return tokens
}

/**
 * The query for SQLite's full-text search: every word as the beginning of one, every phrase as it stands, all of them
 * required. Empty when there is nothing to search for.
 */
export function toMatchQuery(input: string): string {
  return parseSearchQuery(input)
    .map(({ words, phrase }) => (phrase ? `"${words.join(' ')}"` : `"${words[0]}"*`))
    .join(' ')
}
