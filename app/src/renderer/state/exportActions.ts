// The store's actions that bring entries to paper and into files of other kinds.

import { shownIds } from './listing.ts'
import type { ActionTools } from './store.ts'

export interface ExportActions {
  print: () => Promise<void>
  exportSelection: () => Promise<void>
  exportTemplate: (templateName: string, scope: 'library' | 'shown' | 'selected') => Promise<void>
  exportFolderTree: (folderId: string) => Promise<void>
}

export function exportActions({ bridge, get, set, attempt, onDocument }: ActionTools): ExportActions {
  return {
    print: () =>
      onDocument(async documentId => {
        const { selectedIds, displayName, groups, selectedGroupId, settings } = get()
        // One selected entry is merely the one being looked at, so it prints the whole list on
        // show; from two on, the selection is printed.
        const itemIds = selectedIds.length > 1 ? selectedIds : shownIds(get())
        if (!itemIds.length) return
        const group = groups.find(({ id }) => id === selectedGroupId)
        // With 'refs.bib' open and a group 'Physics' selected, the title becomes 'refs — Physics';
        // for the library group, or with no group found, it is 'refs'.
        const name = (displayName ?? 'Bibliography').replace(/\.bib$/i, '')
        const title = group && group.kind !== 'library' ? `${name} — ${group.name}` : name
        const { ok, error } = await bridge.print({ documentId, itemIds, styleId: settings.defaultCiteStyle, title })
        // An answer that is not ok but carries no error passes without a message.
        if (!ok && error) set({ error })
      }, undefined),

    exportSelection: () =>
      onDocument(async documentId => {
        const { selectedIds: itemIds } = get()
        if (!itemIds.length) return set({ error: 'Select one or more entries to export.' })
        const { ok, error } = await bridge.exportSelection({ documentId, itemIds })
        if (!ok && error) set({ error })
      }, undefined),

    exportTemplate: (templateName, scope) =>
      onDocument(async documentId => {
        const selected = new Set(get().selectedIds)
        const shown = shownIds(get())
        // Filtering the shown ids, not the selected ones, keeps the order of the list and drops
        // selected entries that are out of sight.
        const itemIds = scope === 'selected' ? shown.filter(id => selected.has(id)) : shown
        // The scope 'library' skips this check and sends no itemIds, so it goes ahead even when
        // the list on show is empty.
        if (scope !== 'library' && !itemIds.length)
          return set({
            error: scope === 'selected' ? 'Select one or more entries to export.' : 'No entries to export.',
          })
        const { error } = await bridge.exportTemplate({
          documentId,
          templateName,
          ...(scope !== 'library' && { itemIds }),
        })
        if (error) set({ error })
      }, undefined),

    exportFolderTree: folderId =>
      attempt(async () => {
        const { documentId } = get()
        if (documentId) await bridge.exportFolderTree({ documentId, folderId })
      }, undefined),
  }
}
