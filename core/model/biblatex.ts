// What BibLaTeX writes under another name than BibTeX does: `date` for the year, `journaltitle` for the journal. Whoever
// shows, compares or prints one of these asks here and need not know which of the two an entry was written for.

import type { BibItem } from './item.ts'
import { fieldKey } from './types.ts'

const NAMES_THERE = new Map([
  ['year', 'date'],
  ['journal', 'journaltitle'],
  ['address', 'location'],
])

/** The lower-cased name that the field has in BibLaTeX, where that is another. */
export const nameInBiblatex = (field: string): string | undefined => NAMES_THERE.get(fieldKey(field))

/** The text of the field, or of the one that BibLaTeX has in its place where there is none. */
export function textInEither(item: BibItem, field: string, inherit = false): string {
  const text = item.stringValueOfField(field, inherit)
  const there = text.trim() ? undefined : nameInBiblatex(field)
  if (!there) return text
  const other = item.stringValueOfField(there, inherit)
  return there === 'date' ? yearOfDate(other) : other
}

/** `2019-05-12`, `2019/2021` and `May 2019` are all of 2019. */
export const yearOfDate = (date: string): string => /^-\d{4}|\d{4}/.exec(date)?.[0] ?? ''
