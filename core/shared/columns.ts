// The columns of the publications table that are there from the start, once: their names, and what they sort by. The
// table draws them in `library/columns.tsx`. Any other key in the settings names a field.

import type { PublicationRow } from './contract.ts'
import type { TextKey } from './i18n.ts'

interface BuiltinColumn {
  label: TextKey
  /** What the cells read, where they hold text: the table sorts and finds rows by it. */
  text?: (row: PublicationRow) => string
  /** What it sorts by where its cells hold none. */
  rank?: (row: PublicationRow) => number
  /** Other names that callers sort by, in small letters. */
  aliases?: string[]
}

const define = <Key extends string>(columns: Record<Key, BuiltinColumn>): Readonly<Record<Key, BuiltinColumn>> =>
  columns

export const COLUMNS = define({
  citeKey: { label: 'column.citeKey', text: row => row.citeKey, aliases: ['cite key'] },
  type: { label: 'column.type', text: row => row.type, aliases: ['bibtex type'] },
  authors: { label: 'column.authors', text: row => row.authorsDisplay, aliases: ['author', 'authorsdisplay'] },
  title: { label: 'column.title', text: row => row.title },
  year: { label: 'column.year', text: row => row.year },
  keywords: { label: 'column.keywords', rank: row => Number(row.hasKeywords) },
  attachments: { label: 'column.attachments', rank: row => row.attachmentCount, aliases: ['files'] },
  annotation: { label: 'column.annotation', rank: row => Number(row.hasAnnotation) },
  read: { label: 'column.read', rank: row => row.read + 1 },
  rating: { label: 'column.rating', rank: row => row.rating },
})

export type ColumnKey = keyof typeof COLUMNS

export const isBuiltinColumn = (key: string): key is ColumnKey => Object.hasOwn(COLUMNS, key)

/** Fields that the Columns menu offers beside the built-in columns, with their names there. */
export const FIELD_COLUMNS: Readonly<Record<string, string>> = {
  Journal: 'Journal',
  Booktitle: 'Booktitle',
  Publisher: 'Publisher',
  Doi: 'DOI',
  Url: 'URL',
  Month: 'Month',
}
