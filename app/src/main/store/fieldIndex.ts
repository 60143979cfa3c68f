/**
 * The search index over a document's entries, brought up to date when it is asked for: an operation that changes a
 * thousand entries leaves a thousand ids behind and costs no search text.
 */
import { FtsIndex, itemSearchText } from './search.ts'
import type { DocumentState } from './state.ts'

export function fieldIndex(state: DocumentState): FtsIndex {
  const { searchStale } = state.upkeep
  const { items } = state.library
  state.fts ??= new FtsIndex()
  if (searchStale.size > items.length / 2) {
    state.fts.rebuild(items.map(item => ({ id: item.id, text: itemSearchText(item) })))
    searchStale.clear()
  } else {
    while (indexAhead(state));
  }
  return state.fts
}

/** Brings some entries up to date in the index. Answers whether there are more. */
export function indexAhead(state: DocumentState): boolean {
  const { searchStale } = state.upkeep
  const index = (state.fts ??= new FtsIndex())
  const ids = [...searchStale.values().take(50)]
  index.together(() => {
    for (const id of ids) {
      const item = state.itemsById.get(id)
      if (item) index.upsert(id, itemSearchText(item))
      else index.remove(id)
    }
  })
  for (const id of ids) searchStale.delete(id)
  return searchStale.size > 0
}
