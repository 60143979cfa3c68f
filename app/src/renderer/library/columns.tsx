// The columns of the publications table: what each shows, how wide it is, and how their order changes.

import type { CSSProperties, ReactNode } from 'react'
import { COLUMNS, isBuiltinColumn, type ColumnKey } from '#core/shared/columns.ts'
import type { PublicationRow } from '#core/shared/contract.ts'
import type { Translate } from '#core/shared/i18n.ts'
import { Icon, type IconName } from '../parts/icons.tsx'
import { MathText } from '../parts/math.tsx'

export interface Column {
  key: string
  header: ReactNode
  width: number
  /** Where the columns don't fit, it gives width up, down to this. */
  shrinksTo?: number
  /** Takes spare width. */
  grows?: true
  className?: string
  cell: (row: PublicationRow) => ReactNode
}

const HeaderIcon = ({ name, title }: { name: IconName; title: string }) => (
  <Icon name={name} aria-label={title}>
    <title>{title}</title>
  </Icon>
)

const glyph = (name: IconName, title: string, faint = false) => (
  <span title={title}>
    <Icon name={name} aria-label={title} className={faint ? 'tq-fa tq-fa--faint' : 'tq-fa'} />
  </span>
)

/** What a cell draws of a text, more than fits into the widest window: an entry may hold a whole book in its title. */
const beginning = (text: string) => text.slice(0, 1000)

function builtinDefs(t: Translate): Record<ColumnKey, Omit<Column, 'key'>> {
  const icon = (name: IconName, label: string, width: number, cell: Column['cell']) => ({
    header: <HeaderIcon name={name} title={label} />,
    width,
    className: 'tq-td--icon',
    cell,
  })
  return {
    citeKey: {
      header: t('column.citeKey'),
      width: 160,
      shrinksTo: 104,
      className: 'tq-td--mono',
      cell: row => row.citeKey,
    },
    type: { header: t('column.type'), width: 96, shrinksTo: 64, className: 'tq-td--type', cell: row => row.type },
    authors: {
      header: t('column.authors'),
      width: 240,
      shrinksTo: 96,
      grows: true,
      cell: row => beginning(row.authorsDisplay),
    },
    title: {
      header: t('column.title'),
      width: 360,
      shrinksTo: 164,
      grows: true,
      cell: row => <MathText text={beginning(row.title)} />,
    },
    year: { header: t('column.year'), width: 72, shrinksTo: 48, className: 'tq-td--year', cell: row => row.year },
    keywords: icon(
      'keywords',
      t('column.keywords'),
      28,
      row => row.hasKeywords && glyph('keywords', t('table.hasKeywords')),
    ),
    attachments: icon('attachment', t('column.attachments'), 32, ({ attachmentCount: count }) => {
      if (!count) return null
      const title = t(count === 1 ? 'table.attachmentTooltip' : 'table.attachmentTooltipPlural', { count })
      return (
        <>
          {glyph('attachment', title)}
          {count > 1 && ` ${count}`}
        </>
      )
    }),
    annotation: icon(
      'annotation',
      t('column.annotation'),
      28,
      row => row.hasAnnotation && glyph('annotation', t('table.hasAnnotation')),
    ),
    read: icon('read', t('column.read'), 28, ({ read }) =>
      read === 1 ? glyph('read', t('column.read')) : read === -1 ? glyph('unread', t('table.unread'), true) : null,
    ),
    rating: {
      header: t('column.rating'),
      width: 92,
      className: 'tq-td--rating',
      cell: ({ rating }) =>
        rating > 0 && (
          <span title={`${rating}/5`} role="img" aria-label={`${rating}/5`}>
            {Array.from({ length: rating }, (_, i) => (
              <Icon key={i} name="starOn" />
            ))}
          </span>
        ),
    },
  }
}

/** The record's own member: a field may be called like something that every object has. */
const own = <Value,>(record: Record<string, Value> | undefined, key: string): Value | undefined =>
  record && Object.hasOwn(record, key) ? record[key] : undefined

/** A key that is not a built-in column names a field, shown as text. */
export function buildColumns(keys: string[], t: Translate): Column[] {
  const builtin = builtinDefs(t)
  return keys.map(key => ({
    key,
    ...(isBuiltinColumn(key)
      ? builtin[key]
      : {
          header: key,
          width: 160,
          shrinksTo: 120,
          grows: true,
          cell: (row: PublicationRow) => beginning(own(row.extra, key) ?? ''),
        }),
  }))
}

/** The width in which all columns fit. */
export const leastWidth = (columns: Column[], stored: Record<string, number>): number =>
  columns.reduce((sum, { key, width, shrinksTo = width }) => sum + (own(stored, key) ?? shrinksTo), 0)

/** The width of each column: spare room goes to the growing ones; where room lacks, they and others give up theirs. */
export function columnWidths(
  columns: Column[],
  stored: Record<string, number>,
  viewport: number,
  resizing?: { key: string; width: number },
): number[] {
  const base = columns.map(({ key, width }) => (resizing?.key === key ? resizing.width : (own(stored, key) ?? width)))
  const flexible = columns.map(({ key }) => own(stored, key) === undefined && resizing?.key !== key)
  const spare = viewport - base.reduce((sum, width) => sum + width, 0)
  if (!viewport || !spare) return base
  if (spare > 0) {
    const grows = columns.map((column, i) => column.grows && flexible[i])
    const count = grows.filter(Boolean).length
    return base.map((width, i) => (grows[i] ? width + spare / count : width))
  }
  const slack = columns.map(({ width, shrinksTo = width }, i) => (flexible[i] ? width - shrinksTo : 0))
  const total = slack.reduce((sum, width) => sum + width, 0)
  const share = total ? Math.min(1, -spare / total) : 0
  return base.map((width, i) => width - slack[i]! * share)
}

/** Puts the dragged column before the target; an unknown key changes nothing. */
export function reorderColumns(keys: string[], dragged: string, target: string): string[] {
  if (dragged === target || !keys.includes(dragged) || !keys.includes(target)) return keys
  const rest = keys.filter(key => key !== dragged)
  return rest.toSpliced(rest.indexOf(target), 0, dragged)
}

/** What type-ahead compares; where a column holds no text, that is the title. */
const rowSortText = (row: PublicationRow, key = ''): string =>
  (isBuiltinColumn(key) ? COLUMNS[key].text?.(row) : own(row.extra, key)) ?? row.title

/** The first row from `start` on, around the end, whose sorted text begins with the lower-case needle; -1 if none. */
export function nextTypeMatch(rows: PublicationRow[], start: number, needle: string, key?: string): number {
  if (!needle) return -1
  const count = rows.length
  for (let i = 0; i < count; i++) {
    const index = (((start + i) % count) + count) % count
    if (rowSortText(rows[index]!, key).toLowerCase().startsWith(needle)) return index
  }
  return -1
}

/** A stripe at the row's edge, and a tint where no selection colour lies. */
export const rowColorStyle = (color: string | undefined, selected: boolean): CSSProperties =>
  color ? { boxShadow: `inset 3px 0 ${color}`, ...(!selected && { backgroundColor: `${color}2e` }) } : {}

/** Only a row that is wholly out of view: under a double-click the list must not move. */
export const rowNeedsScroll = (index: number, offset: number, viewport: number, rowHeight: number): boolean =>
  index >= 0 && ((index + 1) * rowHeight <= offset || index * rowHeight >= offset + viewport)
