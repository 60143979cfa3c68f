// The store's actions on the open library itself: loading what the window shows of it, editing and saving it, and the
// settings that govern how it looks.

import { isBuiltinColumn } from '#core/shared/columns.ts'
import { DEFAULT_SORT, type GroupNode } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { mergeSettings, type Settings } from '#core/shared/settings.ts'
import { changing } from './changing.ts'
import { findDefaultGroupId, nextSort, sameGroup, successor, visibleRows } from './listing.ts'
import { selectedAlone } from './selection.ts'
import type { ActionTools, LibraryActions } from './store.ts'
import { applyTheme } from './theme.ts'

const FIRST_ROWS = 100

const libraryGroupId = (groups: GroupNode[]): string | undefined => groups.find(({ kind }) => kind === 'library')?.id

/** `leaveDocument` is called when another document takes the window. */
export function libraryActions(tools: ActionTools, leaveDocument: () => void): LibraryActions {
  const { bridge, get, set, attempt, reloadDetail } = tools
  let multiSeq = 0
  /** Changes of the settings that are not answered yet, oldest first. */
  const settingsSent = new Set<Partial<Settings>>()
  let settingsLoading: Promise<Settings> | undefined
  /** What the main process told last. All that it has made for this page follows them. */
  let settingsTold: Settings | undefined

  /** Takes over the settings, and loads what they show differently. */
  async function followSettings(settings: Settings): Promise<void> {
    const { columns } = get().settings
    const before = settingsTold ?? settings
    settingsTold = settings
    set({ settings })
    applyTheme(settings.theme)
    if (!get().editorMode && String(settings.columns) !== String(columns)) await get().loadPublications()
    if (JSON.stringify(settings.customTypes) !== JSON.stringify(before.customTypes)) await get().loadEntryTypes()
    if (JSON.stringify(settings) === JSON.stringify(before)) return
    if (get().selectedIds.length > 1) await get().loadMultiPanel()
    else await reloadDetail()
  }

  const shownRows = () => visibleRows(get().rows, get().searched, get().ftsIds)

  /** Takes deleted entries out of the selection. Where none is left, `next` takes their place. */
  function leaveSelection(gone: readonly string[], next: string | undefined): void {
    const { selectedIds, selectedItemId } = get()
    const leaving = new Set(gone)
    const rest = selectedIds.filter(id => !leaving.has(id))
    const primary = selectedItemId && !leaving.has(selectedItemId) ? selectedItemId : (rest.at(-1) ?? next)
    if (primary === undefined) return set({ selectedItemId: undefined, detail: undefined, selectedIds: [] })
    set({ selectedItemId: primary, selectedIds: rest.length ? rest : [primary], selectionAnchor: primary })
  }

  /** Loads groups and rows; when the selected group is gone, those of the library. */
  async function loadLists(): Promise<void> {
    const listed = get().selectedGroupId ?? libraryGroupId(get().groups)
    // The rows first, since the user looks at them; the groups of a large library take longer.
    await get().loadPublications()
    await get().loadGroups()
    const { selectedGroupId } = get()
    if (selectedGroupId !== (listed ?? libraryGroupId(get().groups))) await get().loadPublications()
  }

  return {
    async onDocumentOpened(document) {
      if (document.documentId !== get().documentId) leaveDocument()
      set({
        documentId: document.documentId,
        displayName: document.displayName,
        itemCount: document.itemCount,
        warnings: document.warnings.length,
        dirty: document.dirty ?? false,
        selectedGroupId: undefined,
        selectedFolderId: undefined,
        selectedItemId: undefined,
        detail: undefined,
        error: undefined,
        selectedIds: [],
        rows: [],
        loading: true,
        groups: [],
        macros: [],
        total: 0,
        sort: DEFAULT_SORT,
        query: '',
        searched: '',
        ftsIds: null,
      })
      // A large library shows what fits into the window while the rest is on its way.
      await get().loadPublications(FIRST_ROWS)
      await get().refresh()
    },

    async initEditor(documentId, itemId) {
      set({ editorMode: true, documentId, error: undefined })
      await get().loadSettings()
      set({ selectedItemId: itemId, selectedIds: [itemId] })
      await get().loadDetail(itemId)
    },

    showDialog: dialog => set({ dialog, error: undefined }),
    // PDFs that were dropped before it opened still wait for their review.
    closeDialog: () => set({ dialog: get().pdfReview ? { name: 'pdfReview' } : undefined }),

    showCoverScan: coverScan => set({ coverScan }),

    // Keys wait until the selection is settled too: an arrow key goes on from it.
    reloadAfterExternalChange: (dirty = true) =>
      changing(async () => {
        const { selectedItemId: primary } = get()
        const next = primary === undefined ? undefined : successor(shownRows(), [primary])
        await get().refresh({ dirty })
        // Undone or deleted elsewhere, the primary entry leaves its place to the next row.
        const isLost = primary !== undefined && get().selectedItemId === undefined
        if (isLost && shownRows().some(({ id }) => id === next)) await get().selectItem(next!)
      }),

    async refresh({ dirty, detail } = {}) {
      const { documentId, editorMode } = get()
      if (!documentId) return
      const shown = detail !== undefined && detail.id === get().selectedItemId
      set({ ...(dirty !== undefined && { dirty }), ...(shown && { detail }) })
      if (shown && detail.lacksCitations) void reloadDetail()
      if (!editorMode) await loadLists()
      if (!shown) await reloadDetail()
      if (editorMode) return
      if (get().selectedIds.length > 1) void get().loadMultiPanel()
      await get().loadMacros()
    },

    loadGroups: () =>
      attempt(async () => {
        const { documentId } = get()
        if (!documentId) return
        const { groups } = await bridge.listGroups({ documentId })
        const itemCount = groups.find(group => group.kind === 'library')?.count ?? get().itemCount
        const { groups: before, selectedGroupId, selectedFolderId } = get()
        set({
          groups,
          itemCount,
          selectedGroupId: sameGroup(before, groups, selectedGroupId) ?? findDefaultGroupId(groups),
          selectedFolderId: sameGroup(before, groups, selectedFolderId),
        })
      }, undefined),

    async loadPublications(limit = -1) {
      const { documentId, sort, selectedGroupId, settings } = get()
      if (!documentId) return
      const extraFields = settings.columns.filter(key => !isBuiltinColumn(key))
      set({ loading: true, error: undefined })
      await attempt(async () => {
        const query = {
          documentId,
          offset: 0,
          limit,
          sort,
          ...(selectedGroupId === undefined ? {} : { groupId: selectedGroupId }),
          ...(extraFields.length ? { extraFields } : {}),
        }
        const { rows, total } = await changing(() => bridge.listPublications(query))
        set({ rows, total })
      }, undefined)
      set({ loading: false })
    },

    async loadDetail(itemId) {
      const { documentId } = get()
      if (!documentId) return
      set({ selectedItemId: itemId, detailLoading: true })
      try {
        const detail = await bridge.getItemDetail({ documentId, itemId })
        if (get().selectedItemId === itemId) set({ detail, detailLoading: false })
      } catch (failure) {
        const error = messageOf(failure)
        // An undo or another window deleted the entry. An editor window says so, and keeps on screen what was typed.
        const gone = !get().editorMode && error.startsWith('Unknown itemId')
        if (!gone) set({ error })
        if (get().selectedItemId !== itemId) return
        set({ detailLoading: false })
        if (gone) leaveSelection([itemId], undefined)
      }
    },

    loadMacros: () =>
      attempt(async () => {
        const { documentId } = get()
        if (documentId) set({ macros: (await bridge.listMacros({ documentId })).macros })
      }, undefined),

    async loadMultiPanel() {
      const { documentId, selectedIds } = get()
      if (!documentId || selectedIds.length < 2) return
      const seq = ++multiSeq
      try {
        const multiPanel = await bridge.renderMultiPanel({ documentId, itemIds: selectedIds })
        if (seq === multiSeq && get().selectedIds.length > 1) set({ multiPanel })
      } catch (failure) {
        if (seq === multiSeq) set({ error: messageOf(failure) })
      }
    },

    selectGroup(groupId) {
      set({ selectedGroupId: groupId, selectedFolderId: undefined })
      return get().loadPublications()
    },

    selectFolder(folderId) {
      set({ selectedFolderId: folderId, selectedGroupId: undefined })
      return get().loadPublications()
    },

    exportFolderTree: folderId =>
      attempt(async () => {
        const { documentId } = get()
        if (documentId) await bridge.exportFolderTree({ documentId, folderId })
      }, undefined),

    setSort(key, additive = false) {
      set({ sort: nextSort(get().sort, key, additive) })
      return get().loadPublications()
    },

    async setQuery(query) {
      set({ query })
      const show = (ftsIds: string[] | null) => {
        if (get().query === query) set({ searched: query, ftsIds })
      }
      const { documentId, settings } = get()
      if (!documentId || !query.trim()) return show(null)
      try {
        const request = { documentId, query, includePdf: settings.fullTextSearch }
        const { available, ids } = await changing(() => bridge.ftsSearch(request))
        show(available ? ids : null)
      } catch {
        show(null)
      }
    },

    async setFullTextSearch(on) {
      await get().saveSettings({ fullTextSearch: on })
      if (get().query.trim()) await get().setQuery(get().query)
    },

    edit: command =>
      attempt(async () => {
        const { documentId, selectedItemId: primary, editorMode } = get()
        if (!documentId) return
        // The request leaves in the same tick as the blur that caused it: a page that is unloading sends no later one.
        const answer = changing(() => bridge.applyEdit({ documentId, command }))
        // At once, or a second click on Delete would mean the same entry.
        if (command.kind === 'deleteEntry') leaveSelection([command.itemId], successor(shownRows(), [command.itemId]))
        const { dirty, affectedItemId, detail } = await answer
        set({ error: undefined })
        if (['addEntry', 'duplicateEntry', 'mergeEntries'].includes(command.kind) && !editorMode)
          set({ selectedGroupId: undefined })
        // Whoever selected another entry meanwhile keeps it.
        const follows = get().selectedItemId === primary || (command.kind === 'addEntry' && !editorMode)
        if (follows && affectedItemId && affectedItemId !== primary) set(selectedAlone(affectedItemId))
        await get().refresh({ dirty, ...(detail && { detail }) })
        if (command.kind === 'addEntry' && affectedItemId && !editorMode) get().openEditor(affectedItemId)
      }, undefined),

    batchEdit: op =>
      attempt(async () => {
        const { documentId, selectedIds } = get()
        if (!documentId || !selectedIds.length) return
        const answer = changing(() => bridge.batchEdit({ documentId, itemIds: selectedIds, op }))
        const next = successor(shownRows(), selectedIds)
        const { dirty } = await answer
        if (op.kind === 'delete') leaveSelection(selectedIds, next)
        await get().refresh({ dirty })
      }, undefined),

    async deleteSelection() {
      // What a search or another group keeps out of sight is never deleted with the rest.
      const selected = new Set([...get().selectedIds, get().selectedItemId])
      const ids = shownRows().flatMap(({ id }) => (selected.has(id) ? [id] : []))
      const [itemId] = ids
      if (itemId === undefined) return
      if (ids.length === 1) return get().edit({ kind: 'deleteEntry', itemId })
      set({ selectedIds: ids })
      await get().batchEdit({ kind: 'delete' })
    },

    setColor: colorIndex =>
      attempt(async () => {
        const { documentId, selectedIds } = get()
        if (!documentId || !selectedIds.length) return
        await get().refresh(await changing(() => bridge.setColor({ documentId, itemIds: selectedIds, colorIndex })))
      }, undefined),

    async save() {
      const { documentId, dirty } = get()
      if (!documentId || !dirty) return
      set({ saving: true, dirty: false, error: undefined })
      try {
        const answer = await bridge.saveDocument({ documentId })
        // Another id means that the file was read again from disk; its own notice has told whether it is dirty.
        const kept = answer.cancelled && answer.documentId === documentId
        set({ saving: false, ...(kept && { dirty: true }) })
      } catch (failure) {
        set({ saving: false, dirty: true, error: messageOf(failure) })
      }
    },

    loadSettings: () =>
      attempt(async () => {
        settingsLoading = bridge.getSettings({}).finally(() => (settingsLoading = undefined))
        await followSettings(await settingsLoading)
      }, undefined),

    saveSettings: change =>
      attempt(async () => {
        // A press on a button of a window also gives it the focus: what other windows have changed is just arriving.
        if (typeof change === 'function' && settingsLoading) await settingsLoading.catch(() => {})
        const patch =
          typeof change === 'function' ? change([...settingsSent].reduce(mergeSettings, get().settings)) : change
        if (!patch) return
        settingsSent.add(patch)
        const settings = await bridge.updateSettings({ patch }).finally(() => settingsSent.delete(patch))
        set({ error: undefined })
        await followSettings(settings)
      }, undefined),

    setLayout(patch, persist = true) {
      const { settings } = get()
      const layout = { ...settings.layout, ...patch }
      set({ settings: { ...settings, layout } })
      if (persist) bridge.updateSettings({ patch: { layout } }).catch(() => {})
    },

    toggleColumn: key =>
      get().saveSettings(({ columns }) => ({
        columns: columns.includes(key) ? columns.filter(column => column !== key) : [...columns, key],
      })),

    loadEntryTypes: () => attempt(async () => set({ entryTypes: (await bridge.listEntryTypes()).types }), undefined),

    loadCitationStyles: () =>
      attempt(async () => set({ citationStyles: (await bridge.listCitationStyles({})).styles }), undefined),

    openEditor(itemId) {
      const { documentId } = get()
      if (documentId && itemId) bridge.openEditor({ documentId, itemId }).catch(() => {})
    },

    openAnnotation(itemId) {
      const { documentId } = get()
      if (documentId && itemId) bridge.openAnnotation({ documentId, itemId }).catch(() => {})
    },

    async fieldSuggestions(field) {
      const { documentId } = get()
      if (!documentId || !field) return []
      return bridge.fieldSuggestions({ documentId, field }).then(
        answer => answer.values,
        () => [],
      )
    },

    groupConditions: groupId =>
      attempt(async () => {
        const { documentId } = get()
        return documentId ? await bridge.groupConditions({ documentId, groupId }) : undefined
      }, undefined),
  }
}
