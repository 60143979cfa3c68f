// The page's view of the open library: one state record and the actions that ask the main process and fold its answers
// in. It holds no library model: rows, groups and details are records that the main process made.
//
// What callers may rely on: no action fails (a failure's message goes into `error`); every change ends with `refresh`; a
// late answer to an older question is dropped. Whether there are unsaved changes is only ever told by the main process.

import { createContext, useContext, useMemo } from 'react'
import { useStore as useZustand } from 'zustand'
import { createStore as createZustand, type StoreApi } from 'zustand/vanilla'
import { isBuiltinColumn } from '#core/shared/columns.ts'
import {
  CITATION_STYLES,
  DEFAULT_SORT,
  type BatchOp,
  type Bytes,
  type CslStyleDescriptor,
  type EditCommand,
  type EntryTypeInfo,
  type GroupNode,
  type ImportSummary,
  type ItemDetail,
  type MacroRow,
  type OaEntryResult,
  type OcrEntryResult,
  type OpenedDocument,
  type PublicationRow,
  type SmartGroupDefinition,
  type SortSpec,
} from '#core/shared/contract.ts'
import type { Translate } from '#core/shared/i18n.ts'
import type { DialogCommand } from '#core/shared/commands.ts'
import { DEFAULT_SETTINGS, mergeSettings, type LayoutSettings, type Settings } from '#core/shared/settings.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { storeT } from './translate.ts'
import type { Tomarel } from '../../bridge/bridge.ts'
import { changing } from './changing.ts'
import { nextSort, rangeBetween, sameGroup, successor, visibleRows } from './listing.ts'
import type { RunState } from './runs.ts'
import { serviceActions, type ServiceActions } from './storeServices.ts'

export type OaLookupState = RunState<OaEntryResult>
export interface OcrState extends RunState<OcrEntryResult> {
  current: { citeKey: string; page: number; pages: number } | null
}
export interface PdfReviewState {
  stagingDocId: string
  items: { itemId: string; pdf: string; name: string }[]
  accepted: string[]
}
export interface TexPreviewState {
  loading: boolean
  kind?: 'svg' | 'pdf'
  svgs?: string[]
  pdfBytes?: Bytes
  error?: string
}

/** The dialogs of the library window; those that a command opens have its name. */
export type DialogName = DialogCommand | 'preferences' | 'smartGroup' | 'pdfReview' | 'oaReview'

export interface OpenDialog {
  name: DialogName
  /** The group that it is about; without one it makes a new one. */
  groupId?: string
  /** The possible match that it shows. */
  found?: OaEntryResult
}

export interface StoreState {
  documentId: string | undefined
  displayName: string | undefined
  itemCount: number
  warnings: number
  rows: PublicationRow[]
  total: number
  groups: GroupNode[]
  sort: SortSpec[]
  /** What stands in the search box. */
  query: string
  /** The query that the rows on show answer: they stay until those of the next one are found. */
  searched: string
  /** The hits of `searched`, best first; null when the window filters the rows itself. */
  ftsIds: string[] | null
  settings: Settings
  entryTypes: EntryTypeInfo[]
  citationStyles: CslStyleDescriptor[]
  macros: MacroRow[]
  selectedIds: string[]
  /** The primary entry: the one whose detail is shown. */
  selectedItemId: string | undefined
  /** The end that stays when the keyboard extends the selection. */
  selectionAnchor: string | undefined
  selectedGroupId: string | undefined
  selectedFolderId: string | undefined
  detail: ItemDetail | undefined
  multiPanel: { count: number; detailsHtml?: string; bottomHtml?: string } | undefined
  loading: boolean
  detailLoading: boolean
  dirty: boolean
  /** Grows with every answer that says whether the library has unsaved changes. */
  changes: number
  saving: boolean
  importing: boolean
  importSummary: ImportSummary | null
  error: string | undefined
  dialog: OpenDialog | undefined
  /** Whether the search for journal covers is open. It leaves the window in use, so it is no dialog like the others. */
  coverScan: boolean
  oaLookup: OaLookupState | null
  ocr: OcrState | null
  indexing: { done: number; total: number } | null
  indexDismissed: string | null
  pdfReview: PdfReviewState | null
  /** The store serves one entry of an editor or annotation window, or a staged draft. */
  editorMode: boolean
  texPreviewState: TexPreviewState
}

/**
 * Members to set. What depends on their present values is a function of the settings with all changes that are on their
 * way: of two quick changes of one list both last. Without an answer it changes nothing.
 */
export type SettingsChange = Partial<Settings> | ((settings: Settings) => Partial<Settings> | undefined)

export interface CoreActions {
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
  loadGroups: () => Promise<void>
  /** All rows, or as many as the limit says. */
  loadPublications: (limit?: number) => Promise<void>
  loadDetail: (itemId: string) => Promise<void>
  loadMacros: () => Promise<void>
  loadMultiPanel: () => Promise<void>
  selectGroup: (groupId: string) => Promise<void>
  selectFolder: (folderId: string) => Promise<void>
  exportFolderTree: (folderId: string) => Promise<void>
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
  setSort: (key: string, additive?: boolean) => Promise<void>
  setQuery: (query: string) => Promise<void>
  setFullTextSearch: (on: boolean) => Promise<void>
  edit: (command: EditCommand) => Promise<void>
  batchEdit: (op: BatchOp) => Promise<void>
  deleteSelection: () => Promise<void>
  setColor: (colorIndex: number | null) => Promise<void>
  save: () => Promise<void>
  loadSettings: () => Promise<void>
  saveSettings: (change: SettingsChange) => Promise<void>
  setLayout: (patch: Partial<LayoutSettings>, persist?: boolean) => void
  toggleColumn: (key: string) => Promise<void>
  loadEntryTypes: () => Promise<void>
  loadCitationStyles: () => Promise<void>
  openEditor: (itemId: string) => void
  openAnnotation: (itemId: string) => void
  fieldSuggestions: (field: string) => Promise<string[]>
  groupConditions: (groupId: string) => Promise<SmartGroupDefinition | undefined>
}

export type StoreRecord = StoreState & CoreActions & ServiceActions
export type Store = StoreApi<StoreRecord>

/** What the actions of this file and of `storeServices` work with. */
export interface ActionTools {
  bridge: Tomarel
  get: () => StoreRecord
  set: (patch: Partial<StoreState>) => void
  /** Runs the body; its failure's message goes into `error` and the answer is `otherwise`. */
  attempt: <T>(body: () => Promise<T>, otherwise: T) => Promise<T>
  /** Loads the primary entry's detail again, when there is one. */
  reloadDetail: () => Promise<void>
}

export const findDefaultGroupId = (groups: GroupNode[]): string | undefined =>
  (groups.find(group => group.kind === 'library') ?? groups[0])?.id

export const citeStyleLabel = (styles: CslStyleDescriptor[], styleId: string): string =>
  styles.find(style => style.id === styleId)?.label ?? styleId

export const shownThemeIsDark = (theme: string): boolean =>
  theme === 'dark' || (theme === 'system' && matchMedia('(prefers-color-scheme: dark)').matches)

function applyTheme(theme: string): void {
  document.documentElement.dataset.theme = shownThemeIsDark(theme) ? 'dark' : 'light'
}

const FIRST_ROWS = 100

const initialState = (): StoreState => ({
  documentId: undefined,
  displayName: undefined,
  itemCount: 0,
  warnings: 0,
  rows: [],
  total: 0,
  groups: [],
  sort: DEFAULT_SORT,
  query: '',
  searched: '',
  ftsIds: null,
  settings: DEFAULT_SETTINGS,
  entryTypes: [],
  citationStyles: [...CITATION_STYLES],
  macros: [],
  selectedIds: [],
  selectedItemId: undefined,
  selectionAnchor: undefined,
  selectedGroupId: undefined,
  selectedFolderId: undefined,
  detail: undefined,
  multiPanel: undefined,
  loading: false,
  detailLoading: false,
  dirty: false,
  changes: 0,
  saving: false,
  importing: false,
  importSummary: null,
  error: undefined,
  dialog: undefined,
  coverScan: false,
  oaLookup: null,
  ocr: null,
  indexing: null,
  indexDismissed: null,
  pdfReview: null,
  editorMode: false,
  texPreviewState: { loading: false },
})

function coreActions(tools: ActionTools, endRuns: () => void): CoreActions {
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

  /** Selects an entry whose detail is about to be loaded. */
  function select(itemId: string): void {
    set({ selectedItemId: itemId, selectedIds: [itemId], selectionAnchor: itemId })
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
    const listed = get().selectedGroupId ?? libraryGroupId()
    // The rows first, since the user looks at them; the groups of a large library take longer.
    await get().loadPublications()
    await get().loadGroups()
    const { selectedGroupId } = get()
    if (selectedGroupId !== (listed ?? libraryGroupId())) await get().loadPublications()
  }

  function selectRange(itemId: string, orderedIds: string[], from: string | undefined): void {
    const range = rangeBetween(orderedIds, from, itemId)
    if (!range) return void get().selectItem(itemId)
    set({ selectedIds: range })
    void get().loadDetail(itemId)
  }

  return {
    async onDocumentOpened(document) {
      if (document.documentId !== get().documentId) endRuns()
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

    async reloadAfterExternalChange(dirty = true) {
      const { selectedItemId: primary } = get()
      const next = primary === undefined ? undefined : successor(shownRows(), [primary])
      await get().refresh({ dirty })
      // Undone or deleted elsewhere, the primary entry leaves its place to the next row.
      const isLost = primary !== undefined && get().selectedItemId === undefined
      if (isLost && shownRows().some(({ id }) => id === next)) await get().selectItem(next!)
    },

    async refresh({ dirty, detail } = {}) {
      const { documentId, editorMode } = get()
      if (!documentId) return
      const shown = detail !== undefined && detail.id === get().selectedItemId
      set({ ...(dirty !== undefined && { dirty }), ...(shown && { detail }) })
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
        const next = command.kind === 'deleteEntry' ? successor(shownRows(), [command.itemId]) : undefined
        const { dirty, affectedItemId, detail } = await answer
        set({ error: undefined })
        if (['addEntry', 'duplicateEntry', 'mergeEntries'].includes(command.kind) && !editorMode)
          set({ selectedGroupId: undefined })
        // Whoever selected another entry meanwhile keeps it.
        if (get().selectedItemId === primary || (command.kind === 'addEntry' && !editorMode)) {
          if (command.kind === 'deleteEntry') leaveSelection([command.itemId], next)
          else if (affectedItemId && affectedItemId !== primary) select(affectedItemId)
        }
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

export function createStore(bridge: Tomarel): Store {
  return createZustand<StoreRecord>()((set, get) => {
    const tools: ActionTools = {
      bridge,
      get,
      set: patch => set('dirty' in patch && !('saving' in patch) ? { ...patch, changes: get().changes + 1 } : patch),
      attempt: async (body, otherwise) => {
        try {
          return await body()
        } catch (failure) {
          set({ error: messageOf(failure) })
          return otherwise
        }
      },
      reloadDetail: async () => {
        const { selectedItemId } = get()
        if (selectedItemId) await get().loadDetail(selectedItemId)
      },
    }
    const { endRuns, ...services } = serviceActions(tools)
    return { ...initialState(), ...coreActions(tools, endRuns), ...services }
  })
}

let pageStore: Store | undefined

/** The page's own store, made on first use over the bridge that the page received. */
export function getStore(): Store {
  if (pageStore) return pageStore
  if (!globalThis.tomarel) throw new Error('window.tomarel bridge is not available')
  return (pageStore = createStore(globalThis.tomarel))
}

/** Gives one part of the component tree another store. */
export const StoreContext = createContext<Store | undefined>(undefined)

export const useStoreApi = (): Store => useContext(StoreContext) ?? getStore()

/** Select one field or one action at a time: a selector that builds a new object renders for ever. */
export const useStore = <T>(selector: (state: StoreRecord) => T): T => useZustand(useStoreApi(), selector)

export function useT(): Translate {
  const locale = useStore(state => state.settings.locale)
  return useMemo(() => storeT(locale), [locale])
}

let now: { locale: string; t: Translate } | undefined

/** Translates one text outside components, in the language of the page's own store. */
export const tNow: Translate = (key, params) => {
  const { locale } = getStore().getState().settings
  if (now?.locale !== locale) now = { locale, t: storeT(locale) }
  return now.t(key, params)
}

export { visibleRows }
