// The page's view of the open library: one state record and the actions that ask the main process and fold its answers
// in. It holds no library model: rows, groups and details are records that the main process made.
//
// What callers may rely on: no action fails (a failure's message goes into `error`); every change ends with `refresh`; a
// late answer to an older question is dropped. Whether there are unsaved changes is only ever told by the main process.

import { createContext, useContext, useMemo } from 'react'
import { useStore as useZustand } from 'zustand'
import { createStore as createZustand, type StoreApi } from 'zustand/vanilla'
import {
  CITATION_STYLES,
  DEFAULT_SORT,
  type Bytes,
  type CslStyleDescriptor,
  type EntryTypeInfo,
  type GroupNode,
  type ImportSummary,
  type ItemDetail,
  type MacroRow,
  type OaEntryResult,
  type OcrEntryResult,
  type PublicationRow,
  type SortSpec,
} from '#core/shared/contract.ts'
import type { Translate } from '#core/shared/i18n.ts'
import type { DialogCommand } from '#core/shared/commands.ts'
import { DEFAULT_SETTINGS, type Settings } from '#core/shared/settings.ts'
import { storeT } from './translate.ts'
import type { Tomarel } from '../../bridge/bridge.ts'
import { assistantActions, type AssistantActions } from './assistantActions.ts'
import { attachmentActions, type AttachmentActions } from './attachmentActions.ts'
import { citationStyleActions, type CitationStyleActions } from './citationStyleActions.ts'
import { exportActions, type ExportActions } from './exportActions.ts'
import { findActions, type FindActions } from './findActions.ts'
import { groupActions, type GroupActions } from './groupActions.ts'
import { importActions, type ImportActions } from './importActions.ts'
import { libraryActions, type LibraryActions } from './libraryActions.ts'
import { runActions, type RunActions } from './runActions.ts'
import type { RunState } from './runs.ts'
import { scriptActions, type ScriptActions } from './scriptActions.ts'
import { selectionActions, type SelectionActions } from './selection.ts'
import { settingsActions, type SettingsActions } from './settingsActions.ts'
import { texPreviewActions, type TexPreviewActions } from './texPreviewActions.ts'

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
  indexing: { done: number; total: number; error?: string } | null
  indexDismissed: string | null
  pdfReview: PdfReviewState | null
  /** The store serves one entry of an editor or annotation window, or a staged draft. */
  editorMode: boolean
  texPreviewState: TexPreviewState
}

export type StoreRecord = StoreState &
  LibraryActions &
  SelectionActions &
  GroupActions &
  SettingsActions &
  ImportActions &
  ExportActions &
  AttachmentActions &
  FindActions &
  CitationStyleActions &
  TexPreviewActions &
  RunActions &
  ScriptActions &
  AssistantActions
export type Store = StoreApi<StoreRecord>

/** What all actions work with. */
export interface ActionTools {
  bridge: Tomarel
  get: () => StoreRecord
  set: (patch: Partial<StoreState>) => void
  /** Runs the body; its failure is told by `tellFailure`, and the answer is `otherwise`. */
  attempt: <T>(body: () => Promise<T>, otherwise: T) => Promise<T>
  /** The same for the open document; without one the answer is `otherwise`. */
  onDocument: <T>(body: (documentId: string) => Promise<T>, otherwise: T) => Promise<T>
}

export const citeStyleLabel = (styles: CslStyleDescriptor[], styleId: string): string =>
  styles.find(style => style.id === styleId)?.label ?? styleId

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
          await get().tellFailure(failure)
          return otherwise
        }
      },
      onDocument: (body, otherwise) =>
        tools.attempt(async () => {
          const { documentId } = get()
          return documentId ? await body(documentId) : otherwise
        }, otherwise),
    }
    const { endRuns, ...runs } = runActions(tools)
    const { endReviews, ...imports } = importActions(tools)
    const leaveDocument = () => {
      endRuns()
      endReviews()
    }
    return {
      ...initialState(),
      ...libraryActions(tools, leaveDocument),
      ...selectionActions(tools),
      ...groupActions(tools),
      ...settingsActions(tools),
      ...imports,
      ...exportActions(tools),
      ...attachmentActions(tools),
      ...findActions(tools),
      ...citationStyleActions(tools),
      ...texPreviewActions(tools),
      ...runs,
      ...scriptActions(tools),
      ...assistantActions(tools),
    }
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
