// Cite keys made from the user's format, each one different from the other keys of its library.

import { readsBack } from '../bibtex/names.ts'
import type { BibItem } from '../model/item.ts'
import { parseFormat } from './format.ts'

/**
 * The cite key that the format gives for the entry, never empty. The entry's own key counts as free. Without a unique
 * specifier in the format, or when all its endings are taken, another entry may have the same key.
 *
 * `existingKeys` are those of the library in any case, or a test of whether one is taken: for many entries in a row, a
 * set that the caller keeps saves making one for each.
 */
export function generateCiteKey(
  format: string,
  item: BibItem,
  existingKeys: Iterable<string> | ((lowerCaseKey: string) => boolean),
): string {
  const isTaken = typeof existingKeys === 'function' ? existingKeys : testOf(existingKeys)
  const ownKey = item.citeKey.toLowerCase()
  const citeKeyAvailable = (candidate: string) => {
    const key = readableKey(candidate).toLowerCase()
    return key !== '' && (key === ownKey || !isTaken(key))
  }
  const generate = (from: string) => readableKey(parseFormat(from, item, undefined, { citeKeyAvailable }))
  return generate(format) || generate('')
}

function testOf(keys: Iterable<string>): (lowerCaseKey: string) => boolean {
  let taken: Set<string> | undefined
  return key => (taken ??= new Set(Array.from(keys, existing => existing.toLowerCase()))).has(key)
}

/** Text of a format, unlike that of an entry, reaches the key as it stands, and may hold what would end the key. */
function readableKey(key: string): string {
  if (readsBack('citeKey', key)) return key
  return Array.from(key)
    .filter(character => readsBack('citeKey', `x${character}x`))
    .join('')
    .trim()
}
