// Which entries of the list are selected, by clicks, keys and cite keys. The primary one is the one whose detail is shown.
// `select` alone writes the selection. Whoever changes it calls that, or one of the actions here that do.

import { findDefaultGroupId, rangeBetween, shownIds } from './listing.ts'
import type { ActionTools } from './store.ts'

export interface SelectionActions {
  /**
   * Selects these entries and no others. `primary` is one of them, and the keyboard extends the selection from `anchor`.
   * The primary one's detail is still to be loaded.
   */
  select: (itemIds: readonly string[], primary?: string, anchor?: string) => void
  /** Takes these entries out of the selection. */
  leaveSelection: (gone: readonly string[]) => void
  selectItem: (itemId: string) => Promise<void>
  /** Selects an entry that the table may not show: leaves the group or the search that hides it. */
  revealItem: (itemId: string) => Promise<void>
  toggleSelect: (itemId: string) => void
  /** Selects the rows between the primary entry and this one. */
  rangeSelectTo: (itemId: string) => void
  /** Selects the rows between the anchor and this one. */
  extendSelectionTo: (itemId: string) => void
  /** Selects all rows on show. */
  selectAll: () => void
  selectByCiteKey: (citeKey: string) => Promise<void>
  selectByCiteKeys: (citeKeys: string[]) => Promise<void>
  selectFromAux: () => Promise<void>
  selectIncomplete: () => Promise<void>
}

export function selectionActions({ bridge, get, set, attempt }: ActionTools): SelectionActions {
  /** The ids that `find` sees in the rows; when some are missing, it looks again in the whole library. */
  async function findInLibrary(wanted: number, find: () => string[]): Promise<string[]> {
    const here = find()
    if (here.length === wanted) return here
    set({ selectedGroupId: findDefaultGroupId(get().groups) })
    await get().loadPublications()
    return find()
  }

  /** Selects entries of the group on show, and ends a search that hides any of them. */
  async function reveal(ids: string[]): Promise<void> {
    if (!ids.length) return
    const shown = new Set(shownIds(get()))
    if (!ids.every(id => shown.has(id))) await get().setQuery('')
    get().select(ids)
    await get().loadDetail()
  }

  async function selectAnswered(ids: string[]): Promise<void> {
    if (!ids.length) return
    const library = findDefaultGroupId(get().groups)
    if (library && get().selectedGroupId !== library) {
      set({ selectedGroupId: library })
      await get().loadPublications()
    }
    await reveal(ids)
  }

  function selectRange(from: string | undefined, itemId: string): void {
    const range = rangeBetween(shownIds(get()), from, itemId)
    if (!range) return void get().selectItem(itemId)
    get().select(range, itemId, get().selectionAnchor)
    void get().loadDetail()
  }

  return {
    select(itemIds, primary = itemIds[0], anchor = primary) {
      set({
        selectedIds: [...itemIds],
        selectedItemId: primary,
        selectionAnchor: anchor,
        ...(primary === undefined && { detail: undefined }),
      })
    },

    leaveSelection(gone) {
      const { selectedIds, selectedItemId, select } = get()
      const leaving = new Set(gone)
      const rest = selectedIds.filter(id => !leaving.has(id))
      select(rest, rest.find(id => id === selectedItemId) ?? rest.at(-1))
    },

    selectItem(itemId) {
      get().select([itemId])
      return get().loadDetail()
    },

    async revealItem(itemId) {
      const shown = () => get().rows.some(row => row.id === itemId)
      await reveal(await findInLibrary(1, () => (shown() ? [itemId] : [])))
    },

    toggleSelect(itemId) {
      const { selectedIds, selectionAnchor, select } = get()
      const rest = selectedIds.filter(id => id !== itemId)
      const ids = rest.length < selectedIds.length ? rest : [...rest, itemId]
      select(ids, ids.at(-1), selectionAnchor)
      void get().loadDetail()
    },

    rangeSelectTo: itemId => selectRange(get().selectedItemId, itemId),

    extendSelectionTo: itemId => selectRange(get().selectionAnchor, itemId),

    selectAll() {
      const { selectedItemId, select, loadDetail } = get()
      const ids = shownIds(get())
      if (!ids.length) return
      select(
        ids,
        ids.find(id => id === selectedItemId),
      )
      if (get().selectedItemId !== selectedItemId) void loadDetail()
    },

    async selectByCiteKey(citeKey) {
      const key = citeKey.toLowerCase()
      const ids = await findInLibrary(1, () =>
        get()
          .rows.filter(row => row.citeKey.toLowerCase() === key)
          .slice(0, 1)
          .map(row => row.id),
      )
      await reveal(ids)
    },

    async selectByCiteKeys(citeKeys) {
      const keys = citeKeys.map(key => key.trim().toLowerCase()).filter(Boolean)
      if (keys.length < 2) return keys[0] === undefined ? undefined : get().selectByCiteKey(keys[0])
      const ids = await findInLibrary(keys.length, () => {
        const byKey = new Map(get().rows.map(row => [row.citeKey.toLowerCase(), row.id]))
        return keys.flatMap(key => byKey.get(key) ?? [])
      })
      await reveal(ids)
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
