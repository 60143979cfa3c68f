// Everything that crosses between the main process and a page: the records, the operations a page can ask for, the
// notices it can receive. Handlers, bridge and pages are all checked against the two tables at the end.
//
// All of it is plain data: texts, numbers, booleans, null, lists, records and byte arrays. An optional member is left
// out when there is nothing to say; null stands only where a type says so.

import type { MenuCommand } from './commands.ts'
import type { Settings } from './settings.ts'

/** File contents: a PDF, an image. */
export type Bytes = Uint8Array<ArrayBuffer>

// ---- Documents

export interface OpenedDocument {
  documentId: string
  /** Absolute; empty for a document without a file. */
  path: string
  /** The file's name with its extension. */
  displayName: string
  itemCount: number
  warnings: string[]
  /** Id of the text encoding in which the document is saved. */
  encoding: string
  /** Absent means clean. */
  dirty?: boolean
}

export interface SaveResult {
  documentId: string
  path: string
  /** The user cancelled a question, or chose to reload: then `documentId` names the reloaded document. */
  cancelled?: boolean
}

export interface EncodingOption {
  id: string
  label: string
}

/** What saving in an encoding would lose. */
export interface EncodingPreview {
  encoding: string
  lossy: boolean
  lostChars: string[]
}

export interface UndoState {
  canUndo: boolean
  canRedo: boolean
  undoLabel?: string
  redoLabel?: string
}

// ---- The table of publications

export interface SortSpec {
  /** A column key or a field name. */
  key: string
  direction: 'asc' | 'desc'
}

export const DEFAULT_SORT: SortSpec[] = [{ key: 'citeKey', direction: 'asc' }]

export interface PublicationQuery {
  documentId: string
  /** Absent, empty or the library group: all entries. */
  groupId?: string
  /** Fields whose display texts each row carries in `extra`. */
  extraFields?: string[]
  /** Most significant key first; absent or empty means by cite key. */
  sort?: SortSpec[]
  offset: number
  /** -1 means all rows from the offset on. */
  limit: number
}

export interface PublicationRow {
  id: string
  citeKey: string
  type: string
  authorsDisplay: string
  title: string
  year: string
  hasKeywords: boolean
  hasAnnotation: boolean
  attachmentCount: number
  /** 1 read, -1 unread, 0 not said. */
  read: number
  /** 0 to 5. */
  rating: number
  /** "#rrggbb" */
  color?: string
  extra?: Record<string, string>
}

export interface PublicationList {
  rows: PublicationRow[]
  /** Rows before the window of offset and limit. */
  total: number
}

/** A list of rows as it crosses: each row once, then only its number (rows.ts). */
export interface RowDelivery {
  total: number
  /** The numbers of the rows, in order. */
  order: Bytes
  /** The page forgets the rows that it knows; `fresh` begins with number 0 again. */
  reset: boolean
  /** The rows that the page doesn't know: JSON, a list for each member, whose names would be half of the text. */
  fresh: Bytes
}

export interface FtsSearchResult {
  /** Whether the document has a usable search index. */
  available: boolean
  /** Best match first. */
  ids: string[]
}

// ---- One entry

export type FieldKind = 'keywords' | 'rating' | 'boolean' | 'triState' | 'citation' | 'person' | 'url' | 'plain'

export interface FieldView {
  name: string
  /** Display text. */
  value: string
  /** Stored text, as an editor shows and compares it. */
  rawValue: string
  /** The value is that of the crossref parent. */
  isInherited: boolean
  kind: FieldKind
  required: boolean
  /** The entry's own value has macros or several parts, as `nat # { (London)}`. */
  isComposed?: true
}

export interface FileRef {
  kind: 'file' | 'url'
  displayName: string
  /** Absolute path of a managed attachment; otherwise the path or address that the entry has. */
  url: string
  /** The field that holds a managed attachment. */
  field?: string
}

export interface ItemDetail {
  id: string
  citeKey: string
  /** Another entry has the same. */
  citeKeyTaken?: true
  type: string
  fields: FieldView[]
  files: FileRef[]
  /** Absent when title, authors, journal and year are all empty. */
  previewHtml?: string
  /** Markdown. */
  notesRaw: string
  notesHtml: string
  /** The notes have cite keys where citations belong, as they may after a change: `getItemDetail` waits for those. */
  lacksCitations?: true
  abstractRaw: string
  abstractHtml: string
  /** The rendered panels; one is absent when its template fails. */
  detailsPanelHtml?: string
  bottomPanelHtml?: string
  bottomPanelTabbedHtml?: string
}

export interface MultiPanelReply {
  count: number
  detailsHtml?: string
  bottomHtml?: string
}

export interface MacroRow {
  name: string
  /** As BibTeX text. */
  value: string
}

export interface EntryTypeInfo {
  name: string
  standard: boolean
  required: string[]
  optional: string[]
}

// ---- Edits

export type EditCommand =
  | { kind: 'setField'; itemId: string; field: string; value: string }
  | { kind: 'removeField'; itemId: string; field: string }
  | { kind: 'setCiteKey'; itemId: string; citeKey: string }
  | { kind: 'setType'; itemId: string; entryType: string }
  | { kind: 'generateCiteKey'; itemId: string }
  | { kind: 'addEntry'; entryType?: string; crossref?: string }
  | { kind: 'duplicateEntry'; itemId: string }
  | { kind: 'deleteEntry'; itemId: string }
  | { kind: 'mergeEntries'; primaryId: string; otherIds: string[] }
  | { kind: 'setMacro'; name: string; value: string }
  | { kind: 'removeMacro'; name: string }

export interface EditOutcome {
  dirty: boolean
  /** The entry that was changed or created, with its new detail. */
  affectedItemId?: string
  detail?: ItemDetail
}

export type BatchOp =
  | { kind: 'setField'; field: string; value: string }
  | { kind: 'addKeyword'; keyword: string }
  | { kind: 'removeKeyword'; keyword: string }
  | { kind: 'generateCiteKey' }
  | { kind: 'delete' }

export interface BatchOutcome {
  dirty: boolean
  count: number
}

export interface FindReplaceRequest {
  documentId: string
  find: string
  replace: string
  regex: boolean
  caseSensitive: boolean
  /** Absent: every field. */
  field?: string
  groupId?: string
  itemIds?: string[]
  /** False only reports the matches. */
  apply: boolean
}

export interface FindReplaceMatch {
  itemId: string
  citeKey: string
  field: string
  before: string
  after: string
  count: number
}

export interface FindReplaceResult {
  /** The first of them. */
  matches: FindReplaceMatch[]
  /** How many fields match. */
  fields: number
  /** How often the text occurs in them. */
  total: number
  applied: boolean
  dirty: boolean
  /** Why nothing was looked for, as with an invalid pattern. */
  error?: string
}

export interface DuplicateGroup {
  kind: 'citeKey' | 'content'
  entries: { id: string; citeKey: string; title: string }[]
}

// ---- Groups

export type GroupKind = 'library' | 'folder' | 'static' | 'smart' | 'url' | 'script' | 'category' | 'author'

export interface GroupNode {
  id: string
  kind: GroupKind
  name: string
  /** An author's name as it has to be typed, where that differs, `{Bosch GmbH}`: renaming starts from it. */
  storedName?: string
  count: number
  parentId?: string
}

/** One folder of the groups sidebar, as the library stores it. */
export interface FolderRecord {
  id: string
  name: string
  /** Null at the top level. */
  parentId: string | null
  /** Names of the groups placed in the folder, compared ignoring case. */
  groups: string[]
}

export interface ConditionSpec {
  key: string
  /** The comparison's stored number. */
  comparison: number
  value: string
}

/** 0: all conditions must hold; 1: one of them. */
export type Conjunction = 0 | 1

export interface SmartGroupDefinition {
  name: string
  conjunction: Conjunction
  conditions: ConditionSpec[]
}

export type GroupCommand =
  | { kind: 'createStatic'; name: string; citeKeys?: string[] }
  | ({ kind: 'createSmart' } & SmartGroupDefinition)
  | ({ kind: 'editSmart'; groupId: string } & SmartGroupDefinition)
  | { kind: 'rename'; groupId: string; name: string }
  | { kind: 'delete'; groupId: string }
  | { kind: 'setMembers'; groupId: string; citeKeys: string[]; add: boolean }
  | { kind: 'createFolder'; name: string; parentId?: string }
  | { kind: 'renameFolder'; folderId: string; name: string }
  | { kind: 'moveFolder'; folderId: string; parentId?: string }
  | { kind: 'deleteFolder'; folderId: string }
  | { kind: 'setGroupFolder'; groupId: string; folderId?: string }

export interface GroupEditOutcome {
  dirty: boolean
  /** The group or folder that was created or changed. */
  groupId?: string
}

// ---- Attached files

export interface BrokenLink {
  itemId: string
  citeKey: string
  displayName: string
  path: string
  field?: string
}

export interface AutoFileResult {
  moved: number
  errors: string[]
  dirty: boolean
  /** Only when a single entry was filed. */
  detail?: ItemDetail
}

export interface ConsolidateResult {
  scanned: number
  itemsAffected: number
  moved: number
  /** Stored paths rewritten without a move. */
  refreshed?: number
  dirty: boolean
  errors: string[]
}

// ---- Imports

/** What became of dropped PDFs. */
export interface ImportSummary {
  created: number
  linked: number
  review: number
}

/** Dropped PDFs that wait for review, each with a draft entry in a document that no window shows. */
export interface StagedReview {
  stagingDocId: string
  items: { itemId: string; pdf: string; name: string }[]
}

export interface ImportResult {
  dirty: boolean
  addedIds: string[]
  warnings: string[]
  summary?: ImportSummary
  review?: StagedReview
}

export interface AuxSelection {
  canceled: boolean
  matchedIds: string[]
  matchedKeys: string[]
  missingKeys: string[]
}

/** What publications are searched in online; the labels are names. */
export const ONLINE_SOURCES = [
  { id: 'crossref', label: 'CrossRef' },
  { id: 'openalex', label: 'OpenAlex' },
  { id: 'pubmed', label: 'PubMed' },
  { id: 'arxiv', label: 'arXiv' },
  { id: 'doi', label: 'DOI lookup' },
  { id: 'isbn', label: 'ISBN (book)' },
] as const
export type OnlineSource = (typeof ONLINE_SOURCES)[number]['id']

export interface OnlineResult {
  source: 'crossref' | 'arxiv' | 'openalex' | 'isbn' | 'pubmed'
  entryType: string
  title: string
  authorsDisplay: string
  year: string
  venue?: string
  doi?: string
  url?: string
  fields: Record<string, string>
}

// ---- Citations, exports and previews

export type ExportFormat = 'bibtex' | 'bibtex-minimal' | 'ris' | 'csv' | 'html'

export interface CslStyleDescriptor {
  id: string
  label: string
  /** True for a style that the user installed. */
  custom?: boolean
}

export const CITATION_STYLES: readonly CslStyleDescriptor[] = [
  { id: 'apa', label: 'APA' },
  { id: 'vancouver', label: 'Vancouver' },
  { id: 'harvard1', label: 'Harvard' },
]

export type TexPreviewReply =
  | { ok: true; kind: 'svg'; svgs: string[] }
  | { ok: true; kind: 'pdf'; pdfBytes: Bytes }
  | { ok: false; error: string }

export interface CoverProposal {
  journal: string
  issn?: string
  data: Bytes
  ext: string
  sourceUrl: string
  wikiTitle: string
}

// ---- Long runs and their progress

export interface OaEntryResult {
  itemId: string
  citeKey: string
  status: 'skipped' | 'none' | 'candidate' | 'attached' | 'error'
  message: string
  /** How the work was found; with "attached" and "candidate". */
  via?: 'doi' | 'fuzzy'
  matchedTitle?: string
  url?: string
  fileName?: string
}

export interface OaProgress {
  documentId: string
  done: number
  total: number
  /** The entry that was just finished. */
  result: OaEntryResult
}

export interface OcrEntryResult {
  itemId: string
  citeKey: string
  status: 'ocred' | 'skipped' | 'error'
  message: string
  pages?: number
}

export interface OcrProgress {
  documentId: string
  done: number
  total: number
  citeKey: string
  /** Present while an entry's pages are being read, absent when the entry is finished. */
  page?: number
  pages?: number
}

export interface IndexProgress {
  documentId: string
  done: number
  total: number
  /** Why the run ended early. */
  error?: string
}

// ---- Scripts and the assistant

export interface ScriptRunReply {
  output: string[]
  result?: string
  mutated: boolean
  /** A script can save the library, too. */
  dirty: boolean
  error?: string
  errorLine?: number
}

export interface AgentTurnResult {
  reply: string
  toolLog: string[]
  mutated: boolean
  error?: string
}

export interface AgentKeyStatus {
  hasKey: boolean
  encryptionAvailable: boolean
}

// ---- Menu

export interface MenuExportTemplate {
  templateName: string
  scope: 'library' | 'shown' | 'selected'
}

// ---- Operations

type Empty = Record<never, never>
interface InDocument {
  documentId: string
}
interface OnItem extends InDocument {
  itemId: string
}
interface OnItems extends InDocument {
  itemIds: string[]
}
interface Done {
  ok: boolean
  error?: string
}

interface Operation<Request, Answer> {
  /** After it the document's change hooks run, its other windows are told and the menu is built again. */
  changes: (request: Request) => boolean
  /** Never set: it carries the types. */
  types?: { request: Request; answer: Answer }
}
const asks = <Request, Answer>(): Operation<Request, Answer> => ({ changes: () => false })
const changes = <Request, Answer>(): Operation<Request, Answer> => ({ changes: () => true })

/** Every operation that a page can ask for, once. A refused request fails with the message of the handler's error. */
export const OPERATIONS = {
  // documents and windows
  openDocument: asks<{ path: string }, OpenedDocument>(),
  closeDocument: asks<InDocument, InDocument>(),
  openDialog: asks<Empty, Done>(),
  newDocument: asks<Empty, Done>(),
  openEditor: asks<OnItem, Done>(),
  openAnnotation: asks<OnItem, Done>(),
  saveDocument: asks<InDocument & { targetPath?: string }, SaveResult>(),

  // listing and details
  /** `known` is how many rows the page has; the bridge adds it, and makes the list of the answer. */
  listPublications: asks<PublicationQuery & { known: number }, RowDelivery>(),
  listGroups: asks<InDocument, { groups: GroupNode[] }>(),
  getItemDetail: asks<OnItem, ItemDetail>(),
  renderMultiPanel: asks<OnItems, MultiPanelReply>(),
  listMacros: asks<InDocument, { macros: MacroRow[] }>(),
  listEntryTypes: asks<Empty, { types: EntryTypeInfo[] }>(),
  fieldSuggestions: asks<InDocument & { field: string }, { values: string[] }>(),
  groupConditions: asks<InDocument & { groupId: string }, SmartGroupDefinition>(),
  selectIncomplete: asks<InDocument, { itemIds: string[] }>(),
  selectFromAux: asks<InDocument, AuxSelection>(),
  ftsSearch: asks<InDocument & { query: string; includePdf: boolean }, FtsSearchResult>(),

  // edits
  applyEdit: changes<InDocument & { command: EditCommand }, EditOutcome>(),
  batchEdit: changes<OnItems & { op: BatchOp }, BatchOutcome>(),
  setColor: changes<OnItems & { colorIndex: number | null }, BatchOutcome>(),
  groupEdit: changes<InDocument & { command: GroupCommand }, GroupEditOutcome>(),
  /** `groupId` is that of the new name among the authors. */
  renameAuthor: changes<
    InDocument & { oldName: string; newName: string },
    { changed: number; dirty: boolean; groupId: string }
  >(),
  /** A preview changes nothing, and is asked for with every letter of the replacement. */
  findReplace: { changes: ({ apply }) => apply } as Operation<FindReplaceRequest, FindReplaceResult>,
  findDuplicates: asks<InDocument, { groups: DuplicateGroup[]; total: number }>(),

  // attachments and files
  addAttachment: changes<OnItem & { paths?: string[] }, EditOutcome>(),
  removeAttachment: changes<OnItem & { field: string }, EditOutcome>(),
  relocateAttachment: changes<OnItem & { field: string }, EditOutcome>(),
  findBrokenLinks: asks<InDocument, { links: BrokenLink[] }>(),
  autoFile: changes<OnItems, AutoFileResult>(),
  consolidateLinkedFiles: changes<InDocument & { itemIds?: string[] }, ConsolidateResult>(),
  readAttachment: asks<OnItem & { url: string }, { data: Bytes | null; error?: string }>(),
  openExternal: asks<{ target: string; kind: 'url' | 'file' }, Done>(),
  exportFolderTree: asks<InDocument & { folderId: string }, { canceled: boolean; copied: number; errors: string[] }>(),

  // imports
  pasteEntries: changes<InDocument & { text: string }, ImportResult>(),
  importFiles: changes<InDocument & { paths: string[] }, ImportResult>(),
  importDialog: changes<InDocument, ImportResult>(),
  importOnline: changes<InDocument & { result: OnlineResult }, EditOutcome>(),
  commitStagedEntry: changes<
    OnItem & { stagingDocId: string; attachPath: string },
    { itemId?: string; dirty?: boolean; error?: string }
  >(),
  discardStagingDoc: asks<{ stagingDocId: string }, Done>(),
  searchOnline: asks<{ source: string; query: string }, { results: OnlineResult[]; error?: string }>(),

  // export and printing
  exportText: asks<InDocument & { format: ExportFormat; itemIds?: string[] }, { text: string; error?: string }>(),
  exportSelection: asks<OnItems, Done>(),
  exportTemplate: asks<
    InDocument & { templateName: string; itemIds?: string[] },
    { ok?: boolean; canceled?: boolean; error?: string }
  >(),
  previewTemplate: asks<InDocument & { body: string }, { text?: string; error?: string }>(),
  print: asks<OnItems & { styleId: string; title: string }, Done>(),

  // citations and styles
  /** `text` is the reference for programs that take no HTML. Both are empty for an entry that says nothing yet. */
  formatCitation: asks<OnItem & { styleId: string }, { styleId: string; html: string; text: string; error?: string }>(),
  copyRtf: asks<OnItem & { styleId: string }, Done>(),
  listCitationStyles: asks<Empty, { styles: CslStyleDescriptor[] }>(),
  installCitationStyle: asks<Empty, { style?: CslStyleDescriptor; error?: string }>(),
  removeCitationStyle: asks<{ id: string }, Done>(),
  texPreview: asks<InDocument & { scope: 'library' | 'selection'; citeKeys?: string[] }, TexPreviewReply>(),

  // journal covers
  journalCover: asks<OnItem, { data: Bytes | null; kind?: string; journal?: string }>(),
  setJournalCover: changes<OnItem & { data: Bytes; ext: string }, { ok: boolean; journal?: string }>(),
  scanJournalCovers: asks<
    InDocument,
    { proposals: CoverProposal[]; missing: number; capped?: boolean; error?: string }
  >(),
  saveJournalCovers: asks<InDocument & { covers: CoverProposal[] }, { saved: number }>(),

  // open-access PDFs and text recognition
  /** Every attached PDF is a change of its own, which other windows are told of at once. */
  findOpenAccessPdf: changes<OnItems, { results: OaEntryResult[] }>(),
  fetchPdfBytes: asks<{ url: string }, { data: Bytes | null; error?: string }>(),
  attachPdfBytes: changes<
    OnItem & { data: Bytes },
    { ok: boolean; dirty?: boolean; fileName?: string; error?: string }
  >(),
  ocrScannedPdfs: asks<OnItems & { lang?: string }, { results: OcrEntryResult[] }>(),

  // settings and panels
  getSettings: asks<Empty, Settings>(),
  updateSettings: asks<{ patch: Partial<Settings> }, Settings>(),
  previewPanel: asks<
    InDocument & { which: 'details' | 'bottom'; body: string; itemId?: string },
    { html?: string; error?: string }
  >(),
  chooseFolder: asks<Empty, { path: string | null }>(),

  // scripts and assistant
  runScript: changes<InDocument & { code: string }, ScriptRunReply>(),
  agentKeyStatus: asks<Empty, AgentKeyStatus>(),
  agentSetKey: asks<{ key: string }, AgentKeyStatus>(),
  agentRun: changes<InDocument & { message: string }, AgentTurnResult & { dirty: boolean }>(),
  agentReset: asks<InDocument, Done>(),
}

/** The request and the answer of every operation, by name. */
export type Operations = { [Name in keyof typeof OPERATIONS]: NonNullable<(typeof OPERATIONS)[Name]['types']> }
export type OperationName = keyof Operations

// ---- Notices

interface Notice<Payload> {
  /** Never set: it carries the type. */
  payload?: [Payload]
}
const carries = <Payload>(): Notice<Payload> => ({})

/** Every notice that the main process sends to pages. */
export const NOTICES = {
  documentOpened: carries<OpenedDocument>(),
  documentClosed: carries<unknown>(),
  /** `dirty` is left out when the document has unsaved changes. */
  documentChanged: carries<{ documentId: string; dirty?: boolean }>(),
  showPreferences: carries<void>(),
  /** What the application menu asks the page to do: with its selection, or with the entry that is named. */
  menuCommand: carries<MenuCommand | { command: MenuCommand; itemId: string }>(),
  /** A column key. */
  menuToggleColumn: carries<string>(),
  menuExportTemplate: carries<MenuExportTemplate>(),
  /** A colour label, 0 for none. */
  menuSetColor: carries<number>(),
  oaPdfProgress: carries<OaProgress>(),
  indexProgress: carries<IndexProgress>(),
  ocrProgress: carries<OcrProgress>(),
}

/** What every notice carries, by name. */
export type Notices = { [Name in keyof typeof NOTICES]: NonNullable<(typeof NOTICES)[Name]['payload']>[0] }
export type NoticeName = keyof Notices
