// Cite keys made from the user's format, each one different from the other keys of its library.

import type { BibItem } from '../model/item.ts'
import { parseFormat } from './format.ts'
import { UNREADABLE_IN_CITE_KEY } from './sanitize.ts'

/**
 * The cite keys of a library, letter case aside. They remember how far the endings of a key are taken: thousands of
 * entries without author and year would else each try the keys of all those before it.
 */
export class TakenKeys {
  readonly #isTaken: (lowerCaseKey: string) => boolean
  /** For each kind of key, the number up to which all are taken. */
  readonly #reached = new Map<string, number>()
  /** The taken keys that `#reached` builds on, and maybe others. */
  readonly #met = new Set<string>()

  constructor(isTaken: (lowerCaseKey: string) => boolean) {
    this.#isTaken = isTaken
  }

  has(citeKey: string): boolean {
    const key = citeKey.toLowerCase()
    const taken = this.#isTaken(key)
    if (taken) this.#met.add(key)
    return taken
  }

  /** To be called for each key that an entry gives up. Another may still have it. */
  release(citeKey: string): void {
    if (!this.#isTaken(citeKey.toLowerCase())) this.#forget(citeKey)
  }

  #forget(citeKey: string): void {
    if (!this.#met.has(citeKey.toLowerCase())) return
    this.#met.clear()
    this.#reached.clear()
  }

  /** For a search to which the entry's own key counts as free. */
  reachedFor(ownKey: string): Map<string, number> {
    this.#forget(ownKey)
    return this.#reached
  }

  /** The key itself, or the first of `key-1`, `key-2`, … that is free. */
  numbered(citeKey: string): string {
    const nameOf = (number: number) => (number ? `${citeKey}-${number}` : citeKey)
    let number = this.#reached.get(citeKey) ?? 0
    while (this.has(nameOf(number))) number++
    this.#reached.set(citeKey, number)
    return nameOf(number)
  }
}

/**
 * The cite key that the format gives for the entry, never empty. The entry's own key counts as free, unless it is said to
 * be another's. Without a unique specifier in the format, or when all its endings are taken, another entry may have the
 * same key.
 */
export function generateCiteKey(
  format: string,
  item: BibItem,
  existingKeys: Iterable<string> | TakenKeys,
  ownsKey = true,
): string {
  const taken = existingKeys instanceof TakenKeys ? existingKeys : takenKeys(existingKeys)
  const ownKey = ownsKey ? item.citeKey.toLowerCase() : ''
  const citeKeyAvailable = (candidate: string) => {
    const key = readableKey(candidate).toLowerCase()
    return key !== '' && (key === ownKey || !taken.has(key))
  }
  const endingsReached = () => taken.reachedFor(ownKey)
  const generate = (from: string) =>
    readableKey(parseFormat(from, item, undefined, { citeKeyAvailable, endingsReached }))
  return generate(format) || generate('')
}

function takenKeys(keys: Iterable<string>): TakenKeys {
  const taken = new Set(Array.from(keys, key => key.toLowerCase()))
  return new TakenKeys(key => taken.has(key))
}

/** Text of a format, unlike that of an entry, reaches the key as it stands, and may hold what no key can. */
function readableKey(key: string): string {
  if (!UNREADABLE_IN_CITE_KEY.test(key)) return key
  const words = key.split(/\s+/).map(word => word.replace(new RegExp(UNREADABLE_IN_CITE_KEY, 'g'), ''))
  return words.filter(Boolean).join('-')
}
