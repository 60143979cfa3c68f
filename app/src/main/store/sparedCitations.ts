/**
 * Which changes of a text leave the citations in it whole. Each is judged by the citation that it touches, and not by the
 * whole text: a long note may have hundreds of both.
 */
import { UNREADABLE_IN_CITE_KEY } from '#core/formats/sanitize.ts'
import { citationsIn } from './keysInFields.ts'
import type { Citation } from './keysInFields.ts'
import type { Change } from './replaceShown.ts'

interface Place {
  from: number
  to: number
}

const keysIn = (field: string, text: string): string[] => keysOf(citationsIn(field, text))

export const keysOf = (citations: Citation[]): string[] => citations.flatMap(({ keys }) => keys.map(({ key }) => key))

/** Whether all the keys are among the others, in their order. */
export const holdsAll = (others: string[], keys: string[]): boolean =>
  others.reduce((found, key) => found + Number(key === keys[found]), 0) === keys.length

/**
 * Answers whether a change is harmless, for one after the other in their order. With `isSought` it was made by somebody
 * who looks for citations: these may become others that lead somewhere, and have another command.
 */
export function sparingCitations(
  field: string,
  text: string,
  citations: Citation[],
  leads: (key: string) => boolean,
  isSought: boolean,
): (change: Change) => boolean {
  const citationsAt = findingTouched(citations)
  const keysAt = findingTouched(citations.flatMap(({ keys }) => keys))
  return change => {
    const touched = citationsAt(change)
    const keys = keysAt(change)
    if (!touched.length) return true
    const changed = ({ from, to }: Place) => text.slice(from, change.from) + change.text + text.slice(change.to, to)

    // Keys that lead nowhere can be corrected, but a word that is sought may also be a part of one by chance.
    if (isWithin(change, spanOf(touched[0]!.keys))) {
      if (!keys.length || keys.some(({ key }) => leads(key))) return false
      const after = keysIn(field, `\\cite{${changed(spanOf(keys))}}`)
      return (
        after.length > 0 && (after.every(leads) || (isOfWholeWords(text, change) && stayKeys(keysOf(touched), after)))
      )
    }

    const now = citationsIn(field, changed(spanOf(touched)))
    const before = keysOf(touched)
    const after = keysOf(now)
    if (isSought && isWithin(spanOf(touched), change))
      return !before.some(leads) || after.every(key => leads(key) || before.includes(key))
    const commandOf = ({ command }: Citation) => (isSought ? '' : command)
    return (
      holdsAll(now.map(commandOf), touched.map(commandOf)) &&
      holdsAll(after, before.filter(leads)) &&
      stayKeys(before, after)
    )
  }
}

/** Whether what can be a key still can. Some commands hold a text: `\APACcitebtitle{Life in the middle}`. */
const stayKeys = (before: string[], after: string[]): boolean => !before.every(isKey) || after.every(isKey)

const isKey = (text: string): boolean => !UNREADABLE_IN_CITE_KEY.test(text)

const spanOf = (places: Place[]): Place => ({ from: places[0]!.from, to: places.at(-1)!.to })

const isWithin = (inner: Place, outer: Place): boolean => inner.from >= outer.from && inner.to <= outer.to

/** Whether no word or number goes on beyond the place. `KnuthArt1968` has two words. */
const isOfWholeWords = (text: string, { from, to }: Place): boolean =>
  [from, to].every(edge => !/^(?:(?!\p{Ll}\p{Lu})\p{L}\p{L}|\d\d)$/u.test(text.slice(edge - 1, edge + 1)))

/** Finds which places a change touches. Both come in their order. */
function findingTouched<T extends Place>(places: T[]): (change: Place) => T[] {
  let next = 0
  return ({ from, to }) => {
    while (next < places.length && places[next]!.to <= from) next++
    let end = next
    while (end < places.length && places[end]!.from < to) end++
    return places.slice(next, end)
  }
}
