// Reads of a document: its entries as sorted rows, full-text search, and a few look-ups.

import { textInEither } from '#core/model/biblatex.ts'
import { comparableDoi } from '#core/model/doi.ts'
import type { BibItem } from '#core/model/item.ts'
import { sharedTypeManager } from '#core/model/types.ts'
import { COLUMNS } from '#core/shared/columns.ts'
import {
  DEFAULT_SORT,
  type FtsSearchResult,
  type PublicationList,
  type PublicationQuery,
  type PublicationRow,
  type SortSpec,
} from '#core/shared/contract.ts'
import { shownText } from './fields.ts'
import { fieldIndex } from './fieldIndex.ts'
import { categoriesOf, groupMembers } from './groupMembers.ts'
import { libraryGroupId, resolveParsedGroup } from './groups.ts'
import { pdfPathsOf } from './pdfIndexing.ts'
import type { DocumentState, StoreContext } from './state.ts'
import { publicationRow } from './views.ts'

/** The entries in scope, in library order: all of them without a group, none for a group that is not there. */
export function membersOf(state: DocumentState, groupId?: string): readonly BibItem[] {
  const { items } = state.library
  if (!groupId || groupId === libraryGroupId(state)) return items
  const ids = categoriesOf(state).members.get(groupId)
  if (ids) return items.filter(item => ids.has(item.id))
  const group = resolveParsedGroup(state, groupId)
  return group ? groupMembers(state, group) : []
}

// ---- Sorting

const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** By the alphabet of the user's language. Ignores case and accents; runs of digits compare by their value. */
const compareStrings = collator.compare

type Row = PublicationRow

const BY_NAME = new Map(
  Object.entries(COLUMNS).flatMap(([key, column]) =>
    [key.toLowerCase(), ...(column.aliases ?? [])].map(name => [name, column] as const),
  ),
)

/** What the row sorts by in a column, built-in or named after a field. */
function rowSortValue(row: Row, key: string): string {
  const column = BY_NAME.get(key.toLowerCase())
  if (!column) return row.extra?.[key] ?? row.citeKey
  return column.text?.(row) ?? String(column.rank!(row))
}

/**
 * Numbers that compare as the texts do. Comparing texts by the rules of a language is slow and happens once for each new
 * text; a text that comes later gets a number between its neighbours'.
 */
class Ranks {
  readonly #ranks = new Map<string, number>()
  #sorted: string[] = []

  add(texts: Iterable<string>): void {
    const fresh = new Set<string>()
    for (const text of texts) if (!this.#ranks.has(text)) fresh.add(text)
    if (fresh.size > 50) this.#renumber([...this.#sorted, ...fresh])
    else for (const text of fresh) this.#insert(text)
  }

  get size(): number {
    return this.#sorted.length
  }

  of(text: string): number {
    return this.#ranks.get(text)!
  }

  #renumber(texts: string[]): void {
    this.#sorted = texts.sort(compareStrings)
    let rank = 0
    this.#sorted.forEach((text, index) => {
      if (index && compareStrings(this.#sorted[index - 1]!, text)) rank++
      this.#ranks.set(text, rank)
    })
  }

  #insert(text: string): void {
    let low = 0
    let high = this.#sorted.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (compareStrings(this.#sorted[middle]!, text) < 0) low = middle + 1
      else high = middle
    }
    const next = this.#sorted[low]
    const before = low ? this.of(this.#sorted[low - 1]!) : -1
    const equal = next !== undefined && compareStrings(next, text) === 0
    const after = next === undefined ? before + 2 : this.of(next)
    const rank = equal ? after : (before + after) / 2
    this.#sorted.splice(low, 0, text)
    if (!equal && (rank === before || rank === after)) return this.#renumber(this.#sorted)
    this.#ranks.set(text, rank)
  }
}

/** By document and sort key. Texts that no entry has any more are forgotten when there are many of them. */
const kept = new WeakMap<DocumentState, Map<string, Ranks>>()

function ranksOf(state: DocumentState, key: string, texts: string[]): Ranks {
  let byKey = kept.get(state)
  if (!byKey) kept.set(state, (byKey = new Map()))
  let ranks = byKey.get(key)
  if (!ranks || ranks.size > 2 * state.library.items.length + 1000) byKey.set(key, (ranks = new Ranks()))
  ranks.add(texts)
  return ranks
}

/** The places of the entries in the order of the sort keys. */
function sortedOrder(
  state: DocumentState,
  items: readonly BibItem[],
  specs: SortSpec[],
  rowOf: (item: BibItem) => Row,
): Uint32Array {
  const columns = specs.map(({ key, direction }) => {
    // A window opens sorted by cite key, and shows its first rows before the others are made.
    const texts = items.map(item => (key === 'citeKey' ? item.citeKey : rowSortValue(rowOf(item), key)))
    const column = ranksOf(state, key.toLowerCase(), texts)
    const sign = direction === 'desc' ? -1 : 1
    return Float64Array.from(texts, text => sign * column.of(text))
  })
  const order = Uint32Array.from(items, (_, index) => index)
  return order.sort((a, b) => {
    for (const column of columns) {
      const difference = column[a]! - column[b]!
      if (difference) return difference
    }
    return a - b
  })
}

/** The sorted rows of a group, cut to the window that was asked for. */
export function listPublications(state: DocumentState, query: PublicationQuery): PublicationList {
  const { groupId, extraFields, sort, limit } = query
  const items = membersOf(state, groupId)
  const rowOf = (item: BibItem) => publicationRow(state, item, extraFields)
  const order = sortedOrder(state, items, sort?.length ? sort : DEFAULT_SORT, rowOf)
  const start = Math.max(0, query.offset)
  const wanted = order.subarray(start, limit < 0 ? undefined : start + limit)
  return { rows: Array.from(wanted, index => rowOf(items[index]!)), total: items.length }
}

/** Makes what the first list and the sidebar need, a few entries with each step. */
export function* listAhead(state: DocumentState): Generator<void> {
  const { items } = state.library
  for (const [index, item] of items.entries()) {
    publicationRow(state, item)
    if (index % 200 === 199) yield
  }
  listPublications(state, { documentId: state.documentId, offset: 0, limit: 0 })
  yield
  categoriesOf(state)
}

// ---- Search

/** Best match first; after the entries found by their fields come those found only through their PDFs. */
export function ftsSearch(
  state: DocumentState,
  { pdfIndex }: StoreContext,
  query: string,
  includePdf = false,
): FtsSearchResult {
  const index = fieldIndex(state)
  const ids = new Set(index.search(query))
  if (includePdf && pdfIndex?.available)
    for (const path of pdfIndex.search(query)) for (const id of pdfPathsOf(state).get(path) ?? []) ids.add(id)
  return { available: index.available, ids: [...ids] }
}

// ---- Look-ups

const blank = (item: BibItem, field: string) => !textInEither(item, field, true).trim()

/** The entries that lack a required field of their type. */
export const incompleteItemIds = ({ library }: DocumentState): string[] =>
  library.items
    .filter(item => sharedTypeManager.requiredFieldsForType(item.type).some(field => blank(item, field)))
    .map(item => item.id)

export interface JournalRef {
  journal: string
  issn: string
}

/** Where an entry appeared, as people read it; the journal is empty when nothing says it. */
export const journalOf = (item: BibItem): JournalRef => ({
  journal: shownText(item, 'Journal') || shownText(item, 'Booktitle'),
  issn: item.stringValueOfField('Issn', true).trim(),
})

/** Each journal once, in the spelling it is first met in. */
export function distinctJournals({ library }: DocumentState): JournalRef[] {
  const journals = new Map<string, JournalRef>()
  for (const { journal, issn } of library.items.map(journalOf)) {
    const known = journals.get(journal.toLowerCase())
    if (known) known.issn ||= issn
    else if (journal) journals.set(journal.toLowerCase(), { journal, issn })
  }
  return [...journals.values()]
}

const plainArxivId = (text = ''): string =>
  text
    .trim()
    .toLowerCase()
    .replace(/^arxiv:\s*/, '')
    .replace(/v\d+$/, '')

/** The first entry with the DOI or the arXiv identifier. */
export function findItemByIdentifier(
  { library }: DocumentState,
  query: { doi?: string; arxivId?: string },
): string | undefined {
  const doi = comparableDoi(query.doi ?? '')
  const arxivId = plainArxivId(query.arxivId)
  return library.items.find(
    item =>
      (doi && comparableDoi(item.stringValueOfField('Doi', true)) === doi) ||
      (arxivId && plainArxivId(item.stringValueOfField('Eprint', true)) === arxivId),
  )?.id
}
