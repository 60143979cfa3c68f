// Which rows a window shows and which of them a click or a key selects. Pure: the store keeps the state.

import { DEFAULT_SORT, type GroupNode, type PublicationRow, type SortSpec } from '#core/shared/contract.ts'
import { parseSearchQuery, type SearchToken } from '#core/shared/searchQuery.ts'
import type { StoreState } from './store.ts'

/** True when every token's words stand in the text, side by side. What parts them in a query does so in the text. */
function searchTokensMatch(text: string, tokens: SearchToken[]): boolean {
  const plain = text.toLowerCase().replace(/[\s*()]+/g, ' ')
  return tokens.every(token => plain.includes(token.words.join(' ')))
}

function filterRows(rows: PublicationRow[], query: string): PublicationRow[] {
  const tokens = parseSearchQuery(query)
  if (!tokens.length) return rows
  return rows.filter(row =>
    searchTokensMatch(`${row.citeKey} ${row.type} ${row.authorsDisplay} ${row.title} ${row.year}`, tokens),
  )
}

type Listed = Pick<StoreState, 'rows' | 'searched' | 'ftsIds'>

let last: (Listed & { shown: PublicationRow[] }) | undefined

/**
 * The rows that every view of the list shows and every command means: the hits of the search index in their order, else
 * the rows that match. The same state gives the same array, so components may select it.
 */
export function visibleRows({ rows, searched, ftsIds }: Listed): PublicationRow[] {
  if (!searched.trim()) return rows
  if (last?.rows !== rows || last.searched !== searched || last.ftsIds !== ftsIds)
    last = { rows, searched, ftsIds, shown: ftsIds ? hits(rows, ftsIds) : filterRows(rows, searched) }
  return last.shown
}

/** The ids of these rows; in the window of an entry, which has no list, that entry's. */
export const shownIds = (state: Listed & Pick<StoreState, 'editorMode' | 'selectedIds'>): string[] =>
  state.editorMode ? state.selectedIds : visibleRows(state).map(row => row.id)

function hits(rows: PublicationRow[], ftsIds: string[]): PublicationRow[] {
  const byId = new Map(rows.map(row => [row.id, row]))
  return ftsIds.flatMap(id => byId.get(id) ?? [])
}

/** The run of `ordered` between two of its ids, both included; nothing when one of them is not shown. */
export function rangeBetween(ordered: string[], from: string | undefined, to: string): string[] | undefined {
  const a = from === undefined ? -1 : ordered.indexOf(from)
  const b = ordered.indexOf(to)
  if (a < 0 || b < 0) return undefined
  return ordered.slice(Math.min(a, b), Math.max(a, b) + 1)
}

/** The index of the row that moved up to where another one stood; nothing while that one is still there. */
export function placeLeft(before: PublicationRow[], index: number, now: PublicationRow[]): number | undefined {
  const there = new Set(now.map(({ id }) => id))
  if (there.has(before[index]!.id)) return undefined
  return before.slice(0, index).filter(({ id }) => there.has(id)).length
}

/**
 * The selected group in a new list; nothing when it is gone. Stored groups are known by their place, so after an undo one
 * may have the id of another.
 */
export function sameGroup(before: GroupNode[], now: GroupNode[], groupId: string | undefined): string | undefined {
  const was = before.find(({ id }) => id === groupId)
  const is = now.find(({ id }) => id === groupId)
  const moved = was && is?.name !== was.name && now.find(({ kind, name }) => kind === was.kind && name === was.name)
  return (moved || is)?.id
}

/** The sort keys after a click on a column's header; `additive` is a Shift-click. */
export function nextSort(sort: SortSpec[], key: string, additive: boolean): SortSpec[] {
  const current = sort.find(spec => spec.key === key)
  if (!additive) {
    const turn = sort.length === 1 && current?.direction === 'asc'
    return [{ key, direction: turn ? 'desc' : 'asc' }]
  }
  if (!current) return [...sort, { key, direction: 'asc' }]
  if (current.direction === 'asc') return sort.map(spec => (spec === current ? { key, direction: 'desc' } : spec))
  const rest = sort.filter(spec => spec !== current)
  return rest.length ? rest : DEFAULT_SORT
}

/** The library itself, which is what a window shows first. */
export const findDefaultGroupId = (groups: GroupNode[]): string | undefined =>
  (groups.find(group => group.kind === 'library') ?? groups[0])?.id
