// Which entries of the list are selected, by clicks, keys and cite keys. The primary one is the one whose detail is shown.

import { rangeBetween, visibleRows } from './listing.ts'
import type { ActionTools } from './store.ts'

export interface SelectionActions {
  selectItem: (itemId: string) => Promise<void>
  /** Selects an entry that the table may not show: leaves the group or the search that hides it. */
  revealItem: (itemId: string) => Promise<void>
  toggleSelect: (itemId: string) => void
  rangeSelectTo: (itemId: string, orderedIds: string[]) => void
  extendSelectionTo: (itemId: string, orderedIds: string[]) => void
  selectAll: (orderedIds: string[]) => void
  selectByCiteKey: (citeKey: string) => Promise<void>
  selectByCiteKeys: (citeKeys: string[]) => Promise<void>
  selectFromAux: () => Promise<void>
  selectIncomplete: () => Promise<void>
}

/** The state in which an entry alone is selected; its detail is still to be loaded. */
export const selectedAlone = (itemId: string) => ({
  selectedItemId: itemId,
  selectedIds: [itemId],
  selectionAnchor: itemId,
})

export function selectionActions({ bridge, get, set, attempt }: ActionTools): SelectionActions {
  const libraryGroupId = () => get().groups.find(group => group.kind === 'library')?.id

  /** The ids that `find` sees in the rows; when some are missing, it looks again in the whole library. */
  async function findInLibrary(wanted: number, find: () => string[]): Promise<string[]> {
    const here = find()
    if (here.length === wanted) return here
    set({ selectedGroupId: libraryGroupId() })
    await get().loadPublications()
    return find()
  }

  async function selectAnswered(ids: string[]): Promise<void> {
    const [first] = ids
    if (first === undefined) return
    const library = libraryGroupId()
    if (library && get().selectedGroupId !== library) {
      set({ selectedGroupId: library })
      await get().loadPublications()
    }
    set({ selectedIds: [...ids], selectedItemId: first })
    await get().loadDetail(first)
  }

  function selectRange(itemId: string, orderedIds: string[], from: string | undefined): void {
    const range = rangeBetween(orderedIds, from, itemId)
    if (!range) return void get().selectItem(itemId)
    set({ selectedIds: range })
    void get().loadDetail(itemId)
  }

  return {
    selectItem(itemId) {
      set({ selectedIds: [itemId], selectionAnchor: itemId })
      return get().loadDetail(itemId)
    },

    async revealItem(itemId) {
      const shown = () => get().rows.some(row => row.id === itemId)
      const found = await findInLibrary(1, () => (shown() ? [itemId] : []))
      if (!found.length) return
      const { rows, query, ftsIds } = get()
      if (!visibleRows(rows, query, ftsIds).some(row => row.id === itemId)) await get().setQuery('')
      await get().selectItem(itemId)
    },

    toggleSelect(itemId) {
      const { selectedIds } = get()
      const removed = selectedIds.includes(itemId)
      const ids = removed ? selectedIds.filter(id => id !== itemId) : [...selectedIds, itemId]
      set({ selectedIds: ids })
      const primary = removed ? ids.at(-1) : itemId
      if (primary === undefined) set({ selectedItemId: undefined, detail: undefined })
      else void get().loadDetail(primary)
    },

    rangeSelectTo(itemId, orderedIds) {
      selectRange(itemId, orderedIds, get().selectedItemId ?? get().selectedIds[0])
    },

    extendSelectionTo(itemId, orderedIds) {
      selectRange(itemId, orderedIds, get().selectionAnchor ?? get().selectedItemId)
    },

    selectAll(orderedIds) {
      const { selectedItemId } = get()
      const primary = selectedItemId && orderedIds.includes(selectedItemId) ? selectedItemId : orderedIds[0]
      if (primary === undefined) return
      set({ selectedIds: [...orderedIds], selectionAnchor: primary })
      if (primary !== selectedItemId) void get().loadDetail(primary)
    },

    async selectByCiteKey(citeKey) {
      const key = citeKey.toLowerCase()
      const [id] = await findInLibrary(1, () =>
        get()
          .rows.filter(row => row.citeKey.toLowerCase() === key)
          .slice(0, 1)
          .map(row => row.id),
      )
      if (id !== undefined) await get().selectItem(id)
    },

    async selectByCiteKeys(citeKeys) {
      const keys = citeKeys.map(key => key.trim().toLowerCase()).filter(Boolean)
      if (keys.length < 2) return keys[0] === undefined ? undefined : get().selectByCiteKey(keys[0])
      const ids = await findInLibrary(keys.length, () => {
        const byKey = new Map(get().rows.map(row => [row.citeKey.toLowerCase(), row.id]))
        return keys.flatMap(key => byKey.get(key) ?? [])
      })
      const [first] = ids
      if (first === undefined) return
      set({ selectedIds: ids, selectionAnchor: first })
      await get().loadDetail(first)
    },

    selectFromAux: () =>
      attempt(async () => {
        const { documentId } = get()
        if (!documentId) return
        const { canceled, matchedIds } = await bridge.selectFromAux({ documentId })
        if (!canceled) await selectAnswered(matchedIds)
      }, undefined),

    selectIncomplete: () =>
      attempt(async () => {
        const { documentId } = get()
        if (documentId) await selectAnswered((await bridge.selectIncomplete({ documentId })).itemIds)
      }, undefined),
  }
}
