/**
 * The open libraries. Windows, menus, scripts and services reach a document only through here, by its id; each method
 * looks the document up and hands it to the operation of that name.
 */
import { readFileSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { setImmediate, setTimeout } from 'node:timers/promises'
import { finished, isBibText, parse, parseInSteps } from '#core/bibtex/read.ts'
import type { BibItem } from '#core/model/item.ts'
import type {
  AutoFileResult,
  AuxSelection,
  BatchOp,
  BatchOutcome,
  BrokenLink,
  ConsolidateResult,
  DuplicateGroup,
  EditCommand,
  EditOutcome,
  EncodingPreview,
  ExportFormat,
  FileRef,
  FindReplaceRequest,
  FindReplaceResult,
  FtsSearchResult,
  GroupCommand,
  GroupEditOutcome,
  GroupNode,
  ImportResult,
  ItemDetail,
  MacroRow,
  OpenedDocument,
  Operations,
  PublicationList,
  PublicationQuery,
  SaveResult,
  SmartGroupDefinition,
  UndoState,
} from '#core/shared/contract.ts'
import { FAILURES } from '#core/shared/failures.ts'
import { defaultPanelBody } from '#core/shared/panels.ts'
import { DEFAULT_SETTINGS, type Settings } from '#core/shared/settings.ts'
import type { CslItem } from '../render/csl.ts'
import * as attachments from './attachments.ts'
import { cloneDocument, type CloneResult } from './clone.ts'
import { cslItemOf } from './cslItem.ts'
import { findDuplicates } from './duplicates.ts'
import * as edits from './edits.ts'
import { decodeBib } from './encodings.ts'
import type { Doubt } from './encodings.ts'
import { itemFiles } from './entryFiles.ts'
import * as exports from './exports.ts'
import { indexAhead } from './fieldIndex.ts'
import * as filing from './filing.ts'
import { findReplace } from './findReplace.ts'
import * as groups from './groups.ts'
import * as imports from './imports.ts'
import * as listing from './listing.ts'
import { giveUpMovedFiles, noteClosedFile } from './movedFiles.ts'
import { refuseDevice } from '../disk/readWholeFile.ts'
import { renderPanelPreview } from '../render/panels.ts'
import { indexAttachments, pdfPathsOfItem } from './pdfIndexing.ts'
import * as saving from './saving.ts'
import { createState, itemForCiteKey, itemOf, nextDocumentId, noticeFieldTypes } from './state.ts'
import type { DocumentState, PdfIndex, StoreContext } from './state.ts'
import { watchText, writeAhead } from './text.ts'
import * as undo from './undo.ts'
import * as unsavedCopy from './unsavedCopy.ts'
import * as views from './views.ts'

type PanelPreview = Operations['previewPanel']['request']
type IndexingArguments = [
  extract: (path: string) => Promise<string>,
  onProgress?: (done: number, total: number) => void,
  pageLimit?: number,
]

export class DocumentStore implements StoreContext {
  /** By document id, in opening order. */
  readonly docs = new Map<string, DocumentState>()
  pdfIndex?: PdfIndex
  readonly #settings: () => Settings

  /** `settings` answers the user's settings as they are at that moment. */
  constructor(settings: () => Settings = () => DEFAULT_SETTINGS) {
    this.#settings = settings
  }

  get settings(): Settings {
    return this.#settings()
  }

  // Opening and closing

  /** Opens a library from text; the path may be empty. */
  openText(text: string, path: string): OpenedDocument {
    const state = createState(parse(text), nextDocumentId(), path)
    saving.restamp(state, saving.fileStamp(path))
    return this.#register(state)
  }

  openFile(path: string): OpenedDocument {
    return finished(this.openFileInSteps(path))
  }

  /** Pauses every few milliseconds, so that others may have their turn. */
  *openFileInSteps(path: string): Generator<void, OpenedDocument> {
    const file = resolve(path)
    refuseDevice(file)
    const stamp = saving.fileStamp(file)
    const { text, ...reading } = decodeBib(readFileSync(file))
    if (!isBibText(text)) {
      throw new Error(
        `“${basename(file)}” is not a BibTeX library. What it lists can be added to one with File > Import.`,
      )
    }
    const state = createState(yield* parseInSteps(text), nextDocumentId(), file)
    Object.assign(state, reading)
    saving.restamp(state, stamp)
    return this.#register(state)
  }

  /** Opens a library as `keepUnsaved` left it. */
  openUnsaved(copy: string): OpenedDocument {
    return this.#register(unsavedCopy.readUnsavedCopy(copy))
  }

  /** Opens an empty document for drafts that may come into the library. It closes with it. */
  openDrafts(documentId: string): string {
    const drafts = this.openText('', '').documentId
    this.requireDoc(drafts).draftsFor = documentId
    return drafts
  }

  #draftsFor(documentId: string): DocumentState[] {
    return [...this.docs.values()].filter(({ draftsFor }) => draftsFor === documentId)
  }

  /** How many drafts wait for the user's decision. */
  draftCount(documentId: string): number {
    return this.#draftsFor(documentId).reduce((count, { library }) => count + library.items.length, 0)
  }

  closeDrafts(documentId: string): void {
    for (const drafts of this.#draftsFor(documentId)) this.closeDocument(drafts)
  }

  #register(state: DocumentState): OpenedDocument {
    this.docs.set(state.documentId, state)
    // What fails here fails again, and is reported, when an edit or a search needs it.
    prepare(state).catch(() => {})
    return this.summarize(state.documentId)
  }

  closeDocument({ documentId }: { documentId: string }): { documentId: string } {
    const state = this.requireDoc(documentId)
    state.closed = true
    unsavedCopy.dropUnsavedCopy(state)
    noteClosedFile(this, state.path)
    giveUpMovedFiles(state, this)
    state.fts?.close()
    this.docs.delete(documentId)
    this.closeDrafts(documentId)
    return { documentId }
  }

  // Lookups

  requireDoc(documentId: string): DocumentState {
    const state = this.docs.get(documentId)
    if (!state) throw new Error(`${FAILURES.noDocument}: ${documentId}`)
    noticeFieldTypes(state)
    return state
  }

  has(documentId: string): boolean {
    return this.docs.has(documentId)
  }

  /** The open libraries; drafts are none. */
  openDocumentIds(): string[] {
    return [...this.docs.values()].filter(({ draftsFor }) => !draftsFor).map(({ documentId }) => documentId)
  }

  summarize(documentId: string): OpenedDocument {
    const { path, library, encoding, dirty } = this.requireDoc(documentId)
    const displayName = basename(path)
    return { documentId, path, displayName, itemCount: library.items.length, warnings: [], encoding, dirty }
  }

  /** The entries in library order; none for a document that is not open. */
  itemsOf(documentId: string): readonly BibItem[] {
    return this.docs.get(documentId)?.library.items ?? []
  }

  itemById(documentId: string, itemId: string): BibItem | undefined {
    return this.docs.get(documentId)?.itemsById.get(itemId)
  }

  documentPath(documentId: string): string {
    return this.docs.get(documentId)?.path ?? ''
  }

  isDirty(documentId: string): boolean {
    return this.requireDoc(documentId).dirty
  }

  itemIdForCiteKey(documentId: string, citeKey: string): string | undefined {
    return itemForCiteKey(this.requireDoc(documentId), citeKey.trim())?.id
  }

  /** The field's text, inherited if need be; empty when there is no such document, entry or field. */
  fieldValue(documentId: string, itemId: string, field: string): string {
    return this.itemById(documentId, itemId)?.stringValueOfField(field, true) ?? ''
  }

  // What windows show

  listPublications(query: PublicationQuery): PublicationList {
    return listing.listPublications(this.requireDoc(query.documentId), query)
  }

  ftsSearch(documentId: string, query: string, includePdf?: boolean): FtsSearchResult {
    return listing.ftsSearch(this.requireDoc(documentId), this, query, includePdf)
  }

  /** Takes the text of the attached PDFs into the PDF index, each once for each opening. */
  async indexAttachments(documentId: string, ...how: IndexingArguments): Promise<void> {
    const state = this.docs.get(documentId)
    if (state) await indexAttachments(state, this.pdfIndex, ...how)
  }

  /** The same once more, in place of a run that is still going. */
  async reindexAttachments(documentId: string, ...how: IndexingArguments): Promise<void> {
    const state = this.docs.get(documentId)
    if (state) delete state.indexingRun
    state?.indexedPdfs.clear()
    await this.indexAttachments(documentId, ...how)
  }

  incompleteItemIds(documentId: string): string[] {
    return listing.incompleteItemIds(this.requireDoc(documentId))
  }

  journalOf(documentId: string, itemId: string): listing.JournalRef {
    const item = this.itemById(documentId, itemId)
    return item ? listing.journalOf(item) : { journal: '', issn: '' }
  }

  distinctJournals(documentId: string): listing.JournalRef[] {
    const state = this.docs.get(documentId)
    return state ? listing.distinctJournals(state) : []
  }

  findItemByIdentifier(documentId: string, query: { doi?: string; arxivId?: string }): string | undefined {
    const state = this.docs.get(documentId)
    return state && listing.findItemByIdentifier(state, query)
  }

  getItemDetail({ documentId, itemId }: { documentId: string; itemId: string }): ItemDetail {
    const state = this.requireDoc(documentId)
    return views.detailFor(state, this, itemOf(state, itemId))
  }

  cslItemFor(documentId: string, itemId: string): CslItem {
    const state = this.requireDoc(documentId)
    return cslItemOf(state, itemOf(state, itemId))
  }

  /** A user's template, or the built-in one, over the given entry or the first. */
  previewPanel(request: PanelPreview): { html: string } | { error: string } {
    const { documentId, itemId, which, body } = request
    const state = this.requireDoc(documentId)
    const item = itemId === undefined ? state.library.items[0] : state.itemsById.get(itemId)
    if (!item) return { error: 'No publications to preview against — open a library with entries.' }
    const detail = views.detailFor(state, this, item)
    return renderPanelPreview(detail, documentId, this.settings.defaultCiteStyle, body || defaultPanelBody(which))
  }

  setPdfIndex(pdfIndex: PdfIndex): void {
    this.pdfIndex = pdfIndex
  }

  // Undo

  withinUndoGroup<T>(documentId: string, group: undo.UndoGroup, body: () => T): T {
    const state = this.docs.get(documentId)
    return state ? undo.withinUndoGroup(state, group, body) : body()
  }

  takeBack(documentId: string, group: undo.UndoGroup): void {
    const state = this.docs.get(documentId)
    if (state) undo.takeBack(state, group)
  }

  /** Answers a function that tells whether the document's text has become another since. */
  watchText(documentId: string): () => boolean {
    return watchText(this.requireDoc(documentId))
  }

  undoState(documentId: string): UndoState {
    const state = this.docs.get(documentId)
    return state ? undo.undoState(state) : { canUndo: false, canRedo: false }
  }

  /** Answers whether there was a step. */
  undo(documentId: string): boolean {
    const state = this.docs.get(documentId)
    return !!state && undo.undo(state)
  }

  redo(documentId: string): boolean {
    const state = this.docs.get(documentId)
    return !!state && undo.redo(state)
  }

  // Saving

  serializeDocument(documentId: string): string {
    return saving.serializeDocument(this.requireDoc(documentId))
  }

  saveDocument(documentId: string, targetPath?: string, options?: saving.SaveOptions): SaveResult {
    return saving.saveDocument(this.requireDoc(documentId), this, targetPath, options)
  }

  /** Writes what is unsaved into the folder, where it stays until the document is saved or closed. */
  keepUnsaved(documentId: string, folder: string): void {
    unsavedCopy.writeUnsavedCopy(this.requireDoc(documentId), folder)
  }

  /** The same without holding the program: what changes meanwhile is left to the next time. */
  keepUnsavedAhead(documentId: string, folder: string): Promise<void> {
    return unsavedCopy.writeUnsavedCopyAhead(this.requireDoc(documentId), folder)
  }

  diskChangedSinceLoad(documentId: string): boolean {
    const state = this.docs.get(documentId)
    return !!state && saving.diskChangedSinceLoad(state)
  }

  saveEncodingPreview(documentId: string, encoding?: string): EncodingPreview {
    return saving.saveEncodingPreview(this.requireDoc(documentId), encoding)
  }

  /** What the user has to confirm before the document can be saved: its encoding is a guess. */
  openDoubt(documentId: string): Doubt | undefined {
    return saving.openDoubt(this.requireDoc(documentId))
  }

  settleDoubt(documentId: string): void {
    saving.settleDoubt(this.requireDoc(documentId))
  }

  documentEncoding(documentId: string): string {
    return this.requireDoc(documentId).encoding
  }

  /** Reads the file again in another encoding or, with `convertOnly`, saves in it from now on. */
  setDocumentEncoding(documentId: string, encoding: string, convertOnly = false): OpenedDocument {
    const state = this.requireDoc(documentId)
    if (convertOnly) saving.convertEncoding(state, encoding)
    else saving.rereadAs(state, this, encoding)
    return this.summarize(documentId)
  }

  // Edits

  applyEdit({ documentId, command }: { documentId: string; command: EditCommand }): EditOutcome {
    return edits.applyEdit(this.requireDoc(documentId), this, command)
  }

  /** For who shows no entry: `applyEdit` takes longer to describe one than to change it. */
  edit(documentId: string, command: EditCommand): void {
    edits.edit(this.requireDoc(documentId), this, command)
  }

  batchEdit(documentId: string, itemIds: string[], op: BatchOp): BatchOutcome {
    return edits.batchEdit(this.requireDoc(documentId), this, itemIds, op)
  }

  setItemColor(documentId: string, itemIds: string[], colorIndex?: number | null): BatchOutcome {
    return edits.setItemColor(this.requireDoc(documentId), itemIds, colorIndex)
  }

  renameAuthor(documentId: string, oldName: string, newName: string): { changed: number; dirty: boolean } {
    return edits.renameAuthor(this.requireDoc(documentId), oldName, newName)
  }

  agentRegenerateCiteKeys(documentId: string, citeKeys?: string[]) {
    return edits.agentRegenerateCiteKeys(this.requireDoc(documentId), this, citeKeys)
  }

  agentBatchSetField(documentId: string, field: string, value: string, citeKeys?: string[]): { count: number } {
    return edits.agentBatchSetField(this.requireDoc(documentId), this, field, value, citeKeys)
  }

  fieldSuggestions(documentId: string, field: string): { values: string[] } {
    return edits.fieldSuggestions(this.requireDoc(documentId), field)
  }

  listMacros({ documentId }: { documentId: string }): { macros: MacroRow[] } {
    return edits.listMacros(this.requireDoc(documentId))
  }

  findReplace(request: FindReplaceRequest): FindReplaceResult {
    return findReplace(this.requireDoc(request.documentId), request)
  }

  findDuplicates(documentId: string): { groups: DuplicateGroup[]; total: number } {
    return findDuplicates(this.requireDoc(documentId))
  }

  // Groups

  listGroups({ documentId }: { documentId: string }): { groups: GroupNode[] } {
    return groups.listGroups(this.requireDoc(documentId))
  }

  groupEdit({ documentId, command }: { documentId: string; command: GroupCommand }): GroupEditOutcome {
    return groups.groupEdit(this.requireDoc(documentId), command)
  }

  groupConditions({ documentId, groupId }: { documentId: string; groupId: string }): SmartGroupDefinition {
    return groups.groupConditions(this.requireDoc(documentId), groupId)
  }

  folderExportPlan(documentId: string, folderId: string): groups.FolderExportStep[] {
    return groups.folderExportPlan(this.requireDoc(documentId), folderId)
  }

  // Exports

  exportText(documentId: string, format: ExportFormat, itemIds?: string[]): string {
    return exports.exportText(this.requireDoc(documentId), format, itemIds)
  }

  /** One entry as BibTeX, without its parent. */
  entryText(documentId: string, itemId: string): string {
    return exports.entryText(this.requireDoc(documentId), itemId)
  }

  templateContext(documentId: string, options?: { itemIds?: string[]; limit?: number }): exports.TemplateContext {
    return exports.templateContext(this.requireDoc(documentId), options)
  }

  // Attached files

  addAttachments(documentId: string, itemId: string, paths: string[]): EditOutcome {
    return attachments.addAttachments(this.requireDoc(documentId), this, itemId, paths)
  }

  removeAttachment(documentId: string, itemId: string, field: string): EditOutcome {
    return attachments.removeAttachment(this.requireDoc(documentId), this, itemId, field)
  }

  relocateAttachment(documentId: string, itemId: string, field: string, path: string): EditOutcome {
    return attachments.relocateAttachment(this.requireDoc(documentId), this, itemId, field, path)
  }

  attachmentPath(documentId: string, itemId: string, url: string): string | undefined {
    const state = this.docs.get(documentId)
    return state && attachments.attachmentPath(state, itemId, url)
  }

  /** The entry's files and links, as its detail lists them. */
  filesOf(documentId: string, itemId: string): FileRef[] {
    const state = this.requireDoc(documentId)
    return itemFiles(itemOf(state, itemId), state.library, state.path)
  }

  /** Absolute paths of the PDFs that the entry links. */
  itemPdfPaths(documentId: string, itemId: string): string[] {
    const state = this.requireDoc(documentId)
    return pdfPathsOfItem(state, itemOf(state, itemId))
  }

  findBrokenLinks(documentId: string): BrokenLink[] {
    return attachments.findBrokenLinks(this.requireDoc(documentId))
  }

  autoFile(documentId: string, itemId: string): AutoFileResult {
    return filing.autoFile(this.requireDoc(documentId), this, itemId)
  }

  consolidateLinkedFiles(documentId: string, itemIds?: string[]): ConsolidateResult {
    return filing.consolidateLinkedFiles(this.requireDoc(documentId), this, itemIds)
  }

  cloneDocument(documentId: string, targetPath: string, filesTo: string): CloneResult {
    return cloneDocument(this.requireDoc(documentId), this, targetPath, filesTo)
  }

  // Imports

  importEntry(documentId: string, entryType: string, fields: Record<string, string>): EditOutcome {
    return imports.importEntry(this.requireDoc(documentId), this, entryType, fields)
  }

  importBibtexText(documentId: string, text: string): ImportResult {
    return imports.importBibtexText(this.requireDoc(documentId), this, text)
  }

  importRisText(documentId: string, text: string): ImportResult {
    return imports.importRisText(this.requireDoc(documentId), this, text)
  }

  importEndnoteText(documentId: string, text: string): ImportResult {
    return imports.importEndnoteText(this.requireDoc(documentId), this, text)
  }

  importFiles(documentId: string, paths: string[]): ImportResult {
    return imports.importFiles(this.requireDoc(documentId), this, paths)
  }

  commitStagedEntry(stagingDocId: string, itemId: string, documentId: string, attachPath: string) {
    const staging = this.docs.get(stagingDocId)
    return imports.commitStagedEntry(staging, itemId, this.requireDoc(documentId), this, attachPath)
  }

  selectFromAux(documentId: string, text: string): Omit<AuxSelection, 'canceled'> {
    return imports.selectFromAux(this.requireDoc(documentId), text)
  }
}

/** How long the first list has to reach the screen before the first search is prepared. */
const LIST_FIRST_MS = 1500
/** Whoever changes the document again and again, as a script does, goes first: this long nothing may have changed. */
const CHANGING_MS = 100

/** Makes what a window will soon ask for, a little at a time, while there is nothing else to do. */
async function prepare(state: DocumentState): Promise<void> {
  for (const _ of listing.listAhead(state)) {
    await setImmediate()
    if (state.closed) return
  }
  while (!state.closed && writeAhead(state)) await setImmediate()
  await setTimeout(LIST_FIRST_MS, undefined, { ref: false })
  while (!state.closed && indexAhead(state)) {
    let { revision } = state
    await setImmediate()
    while (revision !== state.revision) {
      revision = state.revision
      await setTimeout(CHANGING_MS, undefined, { ref: false })
    }
  }
}
