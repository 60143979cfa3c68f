// The store's actions on the open library itself: loading what the window shows of it, editing and saving it.

import { isBuiltinColumn } from '#core/shared/columns.ts'
import {
  DEFAULT_SORT,
  type BatchOp,
  type EditCommand,
  type ItemDetail,
  type OpenedDocument,
} from '#core/shared/contract.ts'
import { FAILURES } from '#core/shared/failures.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { changing } from './changing.ts'
import { findDefaultGroupId, nextSort, shownIds } from './listing.ts'
import type { ActionTools, OpenDialog } from './store.ts'

const FIRST_ROWS = 100

export interface LibraryActions {
  onDocumentOpened: (document: OpenedDocument) => Promise<void>
  initEditor: (documentId: string, itemId: string) => Promise<void>
  showDialog: (dialog: OpenDialog) => void
  closeDialog: () => void
  showCoverScan: (coverScan: boolean) => void
  /** `dirty` is what the notice says of the document; a notice that says nothing means unsaved changes. */
  reloadAfterExternalChange: (dirty?: boolean) => Promise<void>
  /**
   * After any change of the document: takes over what the answer tells, then loads everything that the window shows of
   * it. An entry that the answer describes isn't asked for again.
   */
  refresh: (answer?: { dirty?: boolean; detail?: ItemDetail }) => Promise<void>
  /** All rows, or as many as the limit says. */
  loadPublications: (limit?: number) => Promise<void>
  /** Loads the detail of the primary entry, when there is one. */
  loadDetail: () => Promise<void>
  loadMacros: () => Promise<void>
  loadMultiPanel: () => Promise<void>
  /**
   * Tells why something failed. An entry that an undo or another window has just deleted leaves the selection without a
   * word; the window that edits it says so.
   */
  tellFailure: (failure: unknown) => Promise<void>
  setSort: (key: string, additive?: boolean) => Promise<void>
  setQuery: (query: string) => Promise<void>
  setFullTextSearch: (on: boolean) => Promise<void>
  edit: (command: EditCommand) => Promise<void>
  batchEdit: (op: BatchOp) => Promise<void>
  deleteSelection: () => Promise<void>
  setColor: (colorIndex: number | null) => Promise<void>
  save: () => Promise<void>
  loadEntryTypes: () => Promise<void>
  openEditor: (itemId: string) => void
  openAnnotation: (itemId: string) => void
  fieldSuggestions: (field: string) => Promise<string[]>
}

/** Whether an answer failed because the document has no such entry. */
export const isGone = (error = ''): boolean => error.startsWith(FAILURES.noEntry)

/** `leaveDocument` is called when another document takes the window. */
export function libraryActions({ bridge, get, set, attempt }: ActionTools, leaveDocument: () => void): LibraryActions {
  let multiSeq = 0

  /** What was typed in an editor window while its entry was gone, by what it changes. */
  const unsent = new Map<string, EditCommand>()

  /** Entries that an undo or another window has deleted leave the selection. */
  const leaveDeleted = () =>
    attempt(async () => {
      const { documentId, selectedIds } = get()
      if (!documentId || !selectedIds.length) return
      const { rows } = await bridge.listPublications({ documentId, offset: 0, limit: -1, sort: DEFAULT_SORT })
      const there = new Set(rows.map(row => row.id))
      get().leaveSelection(selectedIds.filter(id => !there.has(id)))
      await get().loadDetail()
    }, undefined)

  /** Searches again, for the hits know nothing of a new entry, and ends a search that doesn't find it. */
  async function searchWith(itemId: string): Promise<void> {
    const { query, setQuery } = get()
    if (!query.trim()) return
    await setQuery(query)
    if (!get().ftsIds?.includes(itemId)) await setQuery('')
  }

  /** Loads groups and rows; when the selected group is gone, those of the library. */
  async function loadLists(): Promise<void> {
    const listed = get().selectedGroupId ?? findDefaultGroupId(get().groups)
    // The rows first, since the user looks at them; the groups of a large library take longer.
    await get().loadPublications()
    await get().loadGroups()
    const { selectedGroupId } = get()
    if (selectedGroupId !== (listed ?? findDefaultGroupId(get().groups))) await get().loadPublications()
  }

  return {
    async onDocumentOpened(document) {
      if (document.documentId !== get().documentId) leaveDocument()
      get().select([])
      set({
        documentId: document.documentId,
        displayName: document.displayName,
        itemCount: document.itemCount,
        warnings: document.warnings.length,
        dirty: document.dirty ?? false,
        selectedGroupId: undefined,
        selectedFolderId: undefined,
        error: undefined,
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
      await get().selectItem(itemId)
    },

    showDialog: dialog => set({ dialog, error: undefined }),
    // PDFs that were dropped before it opened still wait for their review.
    closeDialog: () => set({ dialog: get().pdfReview ? { name: 'pdfReview' } : undefined }),

    showCoverScan: coverScan => set({ coverScan }),

    // Keys wait until the selection is settled too: an arrow key goes on from it.
    reloadAfterExternalChange: (dirty = true) => changing(() => get().refresh({ dirty })),

    async refresh({ dirty, detail } = {}) {
      const { documentId, editorMode } = get()
      if (!documentId) return
      const shown = detail !== undefined && detail.id === get().selectedItemId
      set({ ...(dirty !== undefined && { dirty }), ...(shown && { detail }) })
      if (shown && detail.lacksCitations) void get().loadDetail()
      if (!editorMode) await loadLists()
      if (!shown) await get().loadDetail()
      if (editorMode) return
      if (get().selectedIds.length > 1) void get().loadMultiPanel()
      await get().loadMacros()
    },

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

    async loadDetail() {
      const { documentId, selectedItemId: itemId } = get()
      if (!documentId || itemId === undefined) return
      set({ detailLoading: true })
      try {
        const detail = await bridge.getItemDetail({ documentId, itemId })
        if (get().selectedItemId !== itemId) return
        set({ detail, detailLoading: false })
        if (!get().editorMode || !isGone(get().error)) return
        // An undo has brought the entry back.
        set({ error: undefined })
        const commands = [...unsent.values()]
        unsent.clear()
        for (const command of commands) await get().edit(command)
      } catch (failure) {
        const error = messageOf(failure)
        // An undo or another window deleted the entry. An editor window says so, and keeps on screen what was typed.
        const gone = !get().editorMode && isGone(error)
        if (!gone) set({ error })
        if (get().selectedItemId !== itemId) return
        set({ detailLoading: false })
        if (!gone) return
        get().leaveSelection([itemId])
        await leaveDeleted()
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
        if (seq === multiSeq) await get().tellFailure(failure)
      }
    },

    async tellFailure(failure) {
      const error = messageOf(failure)
      if (isGone(error) && !get().editorMode) await leaveDeleted()
      else set({ error })
    },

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
        answer.catch((failure: unknown) => {
          if (editorMode && command.kind !== 'deleteEntry' && isGone(messageOf(failure)))
            unsent.set('field' in command ? `${command.kind} ${command.field}` : command.kind, command)
        })
        // At once, or a second click on Delete would mean the same entry.
        if (command.kind === 'deleteEntry' && !editorMode) get().select([])
        const { dirty, affectedItemId, detail } = await answer
        set({ error: undefined })
        if (['addEntry', 'duplicateEntry', 'mergeEntries'].includes(command.kind) && !editorMode)
          set({ selectedGroupId: undefined })
        // Whoever selected another entry meanwhile keeps it.
        const follows = get().selectedItemId === primary || (command.kind === 'addEntry' && !editorMode)
        const made = follows && affectedItemId !== primary ? affectedItemId : undefined
        if (made) get().select([made])
        // Before the rest: what is typed now is meant for the new entry.
        if (command.kind === 'addEntry' && affectedItemId && !editorMode) get().openEditor(affectedItemId)
        if (made) await searchWith(made)
        await get().refresh({ dirty, ...(detail && { detail }) })
      }, undefined),

    batchEdit: op =>
      attempt(async () => {
        const { documentId, selectedIds } = get()
        if (!documentId || !selectedIds.length) return
        const { dirty } = await changing(() => bridge.batchEdit({ documentId, itemIds: selectedIds, op }))
        if (op.kind === 'delete') get().leaveSelection(selectedIds)
        await get().refresh({ dirty })
      }, undefined),

    async deleteSelection() {
      // What a search or another group keeps out of sight is never deleted with the rest.
      const { selectedIds, leaveSelection } = get()
      const shown = new Set(shownIds(get()))
      const [itemId, ...others] = selectedIds.filter(id => shown.has(id))
      if (itemId === undefined) return
      if (!others.length) return get().edit({ kind: 'deleteEntry', itemId })
      leaveSelection(selectedIds.filter(id => !shown.has(id)))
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

    loadEntryTypes: () => attempt(async () => set({ entryTypes: (await bridge.listEntryTypes()).types }), undefined),

    openEditor(itemId) {
      const { documentId } = get()
      if (documentId && itemId) changing(() => bridge.openEditor({ documentId, itemId })).catch(() => {})
    },

    openAnnotation(itemId) {
      const { documentId } = get()
      if (documentId && itemId) changing(() => bridge.openAnnotation({ documentId, itemId })).catch(() => {})
    },

    async fieldSuggestions(field) {
      const { documentId } = get()
      if (!documentId || !field) return []
      return bridge.fieldSuggestions({ documentId, field }).then(
        answer => answer.values,
        () => [],
      )
    },
  }
}
