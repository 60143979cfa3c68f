// The store's actions for work that the main process does on request: attachments, imports, find and replace, the
// open-access and OCR runs with their progress, styles, previews, groups, printing, exports, the assistant.

import type {
  AgentTurnResult,
  BrokenLink,
  Bytes,
  DuplicateGroup,
  EditOutcome,
  FindReplaceResult,
  GroupCommand,
  ImportResult,
  IndexProgress,
  OaEntryResult,
  OnlineResult,
  ScriptRunReply,
} from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { storeT } from './translate.ts'
import { changing } from './changing.ts'
import { visibleRows } from './listing.ts'
import { createRunner } from './runs.ts'
import type { ActionTools, PdfReviewState } from './store.ts'

export interface FindReplaceOptions {
  find: string
  replace: string
  regex: boolean
  caseSensitive: boolean
  apply: boolean
  field?: string
}

export interface ServiceActions {
  addAttachment: (itemId: string, paths?: string[]) => Promise<void>
  removeAttachment: (itemId: string, field: string) => Promise<void>
  relocateAttachment: (itemId: string, field: string) => Promise<void>
  autoFile: (itemIds: string[]) => Promise<void>
  consolidateLinkedFiles: () => Promise<void>
  /** Nothing when the search failed; so with the duplicates. */
  findBrokenLinks: () => Promise<BrokenLink[] | undefined>
  /** Answers whether the entry came. */
  importOnline: (result: OnlineResult) => Promise<boolean>
  pasteEntries: (text: string) => Promise<void>
  importFiles: (paths: string[]) => Promise<void>
  importFromDialog: () => Promise<void>
  afterImport: (result: ImportResult) => Promise<void>
  acceptStagedPdf: (draftId: string) => Promise<void>
  discardStagedPdf: (draftId: string) => void
  finishPdfReview: () => Promise<void>
  findReplace: (options: FindReplaceOptions) => Promise<FindReplaceResult>
  findDuplicates: () => Promise<{ groups: DuplicateGroup[]; total: number } | undefined>
  startOaLookup: (itemIds: string[]) => Promise<void>
  closeOaLookup: () => void
  attachReviewedPdf: (itemId: string, data: Bytes) => Promise<boolean>
  startOcr: (itemIds: string[]) => Promise<void>
  closeOcr: () => void
  applyIndexProgress: (progress: IndexProgress) => void
  dismissIndexing: () => void
  installCitationStyle: () => Promise<void>
  removeCitationStyle: (styleId: string) => Promise<void>
  texPreview: () => Promise<void>
  groupEdit: (command: GroupCommand) => Promise<string | undefined>
  renameAuthor: (oldName: string, newName: string) => Promise<void>
  print: () => Promise<void>
  exportSelection: () => Promise<void>
  exportTemplate: (templateName: string, scope: 'library' | 'shown' | 'selected') => Promise<void>
  runScript: (code: string) => Promise<Partial<ScriptRunReply>>
  agentSend: (message: string) => Promise<AgentTurnResult>
}

/** How often a run may change what the window shows: its results, and the rows of the library. */
const RESULTS_MS = 50
const ROWS_MS = 400

/** What comes in quick succession is shown together. */
function together(ms: number, show: () => void): () => void {
  let due = false
  return () => {
    if (due) return
    due = true
    setTimeout(() => {
      due = false
      show()
    }, ms)
  }
}

/** `endRuns` forgets the runs under way: another document took the window. */
export function serviceActions({ bridge, get, set, attempt, reloadDetail }: ActionTools): ServiceActions & {
  endRuns: () => void
} {
  let texSeq = 0
  const oaRun = createRunner(
    () => get().oaLookup,
    oaLookup => set({ oaLookup }),
  )
  const ocrRun = createRunner(
    () => get().ocr,
    ocr => set({ ocr }),
  )
  let accepting = false
  /** Reviews of later imports wait until the user is through with the one that is open. */
  const laterReviews: PdfReviewState[] = []

  /** Runs the body for the open document; without one the answer is `otherwise`. */
  const onDocument = <T>(body: (documentId: string) => Promise<T>, otherwise: T): Promise<T> =>
    attempt(async () => {
      const { documentId } = get()
      return documentId ? await body(documentId) : otherwise
    }, otherwise)

  const attachmentEdit = (request: (documentId: string) => Promise<EditOutcome>) =>
    onDocument(async documentId => get().refresh(await request(documentId)), undefined)

  async function importing(request: (documentId: string) => Promise<ImportResult>): Promise<void> {
    await onDocument(async documentId => {
      set({ importing: true, importSummary: null, error: undefined })
      try {
        const result = await request(documentId)
        if (result.addedIds.length || result.warnings.length || result.summary || result.review?.items.length)
          await get().afterImport(result)
      } finally {
        set({ importing: false })
      }
    }, undefined)
  }

  const shownRows = () => visibleRows(get().rows, get().searched, get().ftsIds)

  return {
    endRuns() {
      oaRun.forget()
      ocrRun.forget()
      laterReviews.length = 0
      set({ indexing: null, pdfReview: null })
      const name = get().dialog?.name
      if (name === 'pdfReview' || name === 'oaReview') get().closeDialog()
    },

    addAttachment: (itemId, paths) =>
      attachmentEdit(documentId => bridge.addAttachment({ documentId, itemId, ...(paths && { paths }) })),

    removeAttachment: (itemId, field) =>
      attachmentEdit(documentId => bridge.removeAttachment({ documentId, itemId, field })),

    relocateAttachment: (itemId, field) =>
      attachmentEdit(documentId => bridge.relocateAttachment({ documentId, itemId, field })),

    autoFile: itemIds =>
      onDocument(async documentId => {
        if (!itemIds.length) return
        const answer = await bridge.autoFile({ documentId, itemIds })
        await get().refresh(answer)
        if (answer.errors.length) set({ error: answer.errors.join('; ') })
      }, undefined),

    consolidateLinkedFiles: () =>
      onDocument(async documentId => {
        const { selectedIds } = get()
        const scope = selectedIds.length > 1 ? { itemIds: selectedIds } : {}
        await get().refresh(await bridge.consolidateLinkedFiles({ documentId, ...scope }))
      }, undefined),

    findBrokenLinks: () =>
      onDocument(async documentId => (await bridge.findBrokenLinks({ documentId })).links, undefined),

    importOnline: result =>
      onDocument(async documentId => {
        const answer = await bridge.importOnline({ documentId, result })
        const { affectedItemId: added } = answer
        set({ selectedGroupId: undefined, ...(added && { selectedItemId: added, selectedIds: [added] }) })
        await get().refresh(answer)
        return true
      }, false),

    pasteEntries: text =>
      onDocument(async documentId => {
        if (!text.trim()) return set({ error: storeT(get().settings.locale)('app.clipboardEmpty') })
        await get().afterImport(await changing(() => bridge.pasteEntries({ documentId, text })))
      }, undefined),

    async importFiles(paths) {
      if (paths.length) await importing(documentId => bridge.importFiles({ documentId, paths }))
    },

    importFromDialog: () => importing(documentId => bridge.importDialog({ documentId })),

    async afterImport({ dirty, summary, addedIds, warnings, review }) {
      set({ selectedGroupId: undefined, importSummary: summary ?? null })
      await get().refresh({ dirty })
      if (addedIds[0] !== undefined) await get().selectItem(addedIds[0])
      if (warnings.length) set({ error: warnings.join('; ') })
      if (!review?.items.length) return
      laterReviews.push({ ...review, accepted: [] })
      if (!get().pdfReview) set({ pdfReview: laterReviews.shift()! })
      if (!get().dialog) set({ dialog: { name: 'pdfReview' } })
    },

    async acceptStagedPdf(draftId) {
      const review = get().pdfReview
      const draft = review?.items.find(item => item.itemId === draftId)
      if (!review || !draft || accepting) return
      accepting = true
      await onDocument(async documentId => {
        const { stagingDocId } = review
        const request = { documentId, stagingDocId, itemId: draftId, attachPath: draft.pdf }
        const { itemId, dirty, error } = await bridge.commitStagedEntry(request)
        if (error || !itemId) return set({ error: error ?? 'Could not create the entry.' })
        const current = get().pdfReview ?? review
        const items = current.items.filter(item => item.itemId !== draftId)
        set({ pdfReview: { ...current, items, accepted: [...current.accepted, itemId] } })
        await get().refresh({ dirty })
        if (!items.length) await get().finishPdfReview()
      }, undefined)
      accepting = false
    },

    discardStagedPdf(draftId) {
      const review = get().pdfReview
      if (!review) return
      const { stagingDocId } = review
      const items = review.items.filter(item => item.itemId !== draftId)
      set({ pdfReview: { ...review, items } })
      if (!items.length) return void get().finishPdfReview()
      // Before the window closes, the main process asks about the drafts that are left.
      const command = { kind: 'deleteEntry', itemId: draftId } as const
      bridge.applyEdit({ documentId: stagingDocId, command }).catch(() => {})
    },

    async finishPdfReview() {
      const review = get().pdfReview
      if (!review) return
      bridge.discardStagingDoc({ stagingDocId: review.stagingDocId }).catch(() => {})
      set({ pdfReview: laterReviews.shift() ?? null })
      get().closeDialog()
      const last = review.accepted.at(-1)
      if (last !== undefined) await get().selectItem(last)
    },

    async findReplace(options) {
      const nothing = (): FindReplaceResult => ({
        matches: [],
        fields: 0,
        total: 0,
        applied: false,
        dirty: get().dirty,
      })
      const { documentId, selectedGroupId, searched } = get()
      if (!documentId) return { ...nothing(), dirty: false }
      try {
        const result = await bridge.findReplace({
          documentId,
          ...(selectedGroupId === undefined ? {} : { groupId: selectedGroupId }),
          ...(searched.trim() ? { itemIds: shownRows().map(row => row.id) } : {}),
          ...options,
        })
        if (result.applied && result.total > 0) await get().refresh(result)
        return result
      } catch (failure) {
        const error = messageOf(failure)
        set({ error })
        return { ...nothing(), error }
      }
    },

    findDuplicates: () => onDocument(documentId => bridge.findDuplicates({ documentId }), undefined),

    async startOaLookup(itemIds) {
      const { documentId, settings } = get()
      if (!documentId || !itemIds.length) return
      if (oaRun.busy) return set({ error: 'A Find Open-Access PDFs run is already in progress.' })
      if (!settings.contactEmail.trim())
        return set({ error: 'Set a contact email in Preferences → Citations to use Find Open-Access PDFs.' })
      const first = { total: itemIds.length, done: 0, running: true, results: [] }
      await attempt(
        () =>
          oaRun.start(first, async (tell, current) => {
            const arrived: OaEntryResult[] = []
            const showResults = together(RESULTS_MS, () => {
              const more = arrived.splice(0)
              tell(({ done, results }) => ({ done: done + more.length, results: [...results, ...more] }))
            })
            const showRows = together(ROWS_MS, () => {
              if (current()) void get().loadPublications().then(reloadDetail)
            })
            const unsubscribe = bridge.onOaPdfProgress(({ documentId: from, result }) => {
              if (from !== documentId || !current()) return
              arrived.push(result)
              showResults()
              if (result.status !== 'attached') return
              set({ dirty: true })
              showRows()
            })
            try {
              const { results } = await bridge.findOpenAccessPdf({ documentId, itemIds })
              if (current() && results.some(({ status }) => status === 'attached')) await get().refresh()
              // What is shown may know more: a match that was reviewed meanwhile is attached.
              const shown = new Map(get().oaLookup?.results.map(result => [result.itemId, result]))
              return { done: results.length, results: results.map(result => shown.get(result.itemId) ?? result) }
            } finally {
              unsubscribe()
            }
          }),
        undefined,
      )
    },

    closeOaLookup: () => set({ oaLookup: null }),

    attachReviewedPdf: (itemId, data) =>
      onDocument(async documentId => {
        const { ok, dirty, fileName, error } = await bridge.attachPdfBytes({ documentId, itemId, data })
        if (!ok) {
          set({ error: error ?? 'Could not attach the PDF.' })
          return false
        }
        const lookup = get().oaLookup
        const attached = (result: OaEntryResult): OaEntryResult => {
          const { url: _url, ...known } = result
          return { ...known, status: 'attached', message: 'Attached (reviewed).', ...(fileName && { fileName }) }
        }
        if (lookup) {
          const results = lookup.results.map(result => (result.itemId === itemId ? attached(result) : result))
          set({ oaLookup: { ...lookup, results } })
        }
        await get().refresh({ dirty })
        return true
      }, false),

    async startOcr(itemIds) {
      const { documentId } = get()
      if (!documentId || !itemIds.length) return
      if (ocrRun.busy) return set({ error: 'An OCR run is already in progress.' })
      const first = { total: itemIds.length, done: 0, running: true, current: null, results: [] }
      await attempt(
        () =>
          ocrRun.start(first, async (tell, current) => {
            const unsubscribe = bridge.onOcrProgress(({ documentId: from, done, citeKey, page, pages = 0 }) => {
              if (from !== documentId) return
              tell(() => (page === undefined ? { done, current: null } : { current: { citeKey, page, pages } }))
            })
            try {
              const { results } = await bridge.ocrScannedPdfs({ documentId, itemIds })
              if (current() && results.some(({ status }) => status === 'ocred')) await get().refresh()
              return { done: results.length, current: null, results }
            } finally {
              unsubscribe()
            }
          }),
        undefined,
      )
    },

    closeOcr: () => set({ ocr: null }),

    applyIndexProgress({ documentId, done, total }) {
      if (documentId !== get().documentId) return
      // The search under way finds more now.
      if (total && done >= total && get().query.trim()) void get().setQuery(get().query)
      if (done === 0) set({ indexDismissed: null })
      if (get().indexDismissed === documentId) return
      set({ indexing: total === 0 || done >= total ? null : { done, total } })
    },

    dismissIndexing: () => set({ indexing: null, indexDismissed: get().documentId ?? null }),

    installCitationStyle: () =>
      attempt(async () => {
        const { error, style } = await bridge.installCitationStyle({})
        if (error || style) set({ error })
        if (style) await get().loadCitationStyles()
      }, undefined),

    removeCitationStyle: id =>
      attempt(async () => {
        await bridge.removeCitationStyle({ id })
        const { defaultCiteStyle, inlineCiteStyle } = get().settings
        if (defaultCiteStyle === id || inlineCiteStyle === id)
          await get().saveSettings({
            ...(defaultCiteStyle === id && { defaultCiteStyle: 'apa' }),
            ...(inlineCiteStyle === id && { inlineCiteStyle: '' }),
          })
        await get().loadCitationStyles()
      }, undefined),

    async texPreview() {
      const { documentId, rows, selectedIds } = get()
      if (!documentId) return
      const seq = ++texSeq
      const keyOf = new Map(rows.map(row => [row.id, row.citeKey]))
      const citeKeys = selectedIds.flatMap(id => keyOf.get(id) ?? [])
      set({ texPreviewState: { loading: true } })
      try {
        const scope = citeKeys.length ? ({ scope: 'selection', citeKeys } as const) : ({ scope: 'library' } as const)
        const reply = await bridge.texPreview({ documentId, ...scope })
        if (seq !== texSeq) return
        const { ok, ...result } = reply
        set({
          texPreviewState: { loading: false, ...(ok ? result : { error: reply.error || 'LaTeX preview failed.' }) },
        })
      } catch (failure) {
        if (seq === texSeq) set({ texPreviewState: { loading: false, error: messageOf(failure) } })
      }
    },

    groupEdit: command =>
      onDocument(async documentId => {
        const { dirty, groupId } = await changing(() => bridge.groupEdit({ documentId, command }))
        set({
          ...(command.kind === 'delete' && { selectedGroupId: undefined }),
          ...(command.kind === 'deleteFolder' && { selectedFolderId: undefined }),
        })
        if (groupId && (command.kind === 'createStatic' || command.kind === 'createSmart'))
          set({ selectedGroupId: groupId, selectedFolderId: undefined })
        if (groupId && command.kind === 'createFolder') set({ selectedFolderId: groupId, selectedGroupId: undefined })
        await get().refresh({ dirty })
        return groupId
      }, undefined),

    renameAuthor: (oldName, newName) =>
      onDocument(async documentId => {
        const name = newName.trim()
        if (!name || name === oldName) return
        const { groupId, dirty } = await changing(() => bridge.renameAuthor({ documentId, oldName, newName: name }))
        const { groups, selectedGroupId } = get()
        const selected = groups.find(({ id }) => id === selectedGroupId)
        if (selected?.kind === 'author' && (selected.storedName ?? selected.name) === oldName)
          set({ selectedGroupId: groupId })
        await get().refresh({ dirty })
      }, undefined),

    print: () =>
      onDocument(async documentId => {
        const { selectedIds, displayName, groups, selectedGroupId, settings } = get()
        const itemIds = selectedIds.length > 1 ? selectedIds : shownRows().map(row => row.id)
        if (!itemIds.length) return
        const group = groups.find(({ id }) => id === selectedGroupId)
        const name = (displayName ?? 'Bibliography').replace(/\.bib$/i, '')
        const title = group && group.kind !== 'library' ? `${name} — ${group.name}` : name
        const { ok, error } = await bridge.print({ documentId, itemIds, styleId: settings.defaultCiteStyle, title })
        if (!ok && error) set({ error })
      }, undefined),

    exportSelection: () =>
      onDocument(async documentId => {
        const { selectedIds, selectedItemId } = get()
        const itemIds = selectedIds.length ? selectedIds : selectedItemId ? [selectedItemId] : []
        if (!itemIds.length) return set({ error: 'Select one or more entries to export.' })
        const { ok, error } = await bridge.exportSelection({ documentId, itemIds })
        if (!ok && error) set({ error })
      }, undefined),

    exportTemplate: (templateName, scope) =>
      onDocument(async documentId => {
        const selected = new Set(get().selectedIds)
        const rows = scope === 'selected' ? shownRows().filter(row => selected.has(row.id)) : shownRows()
        if (scope !== 'library' && !rows.length)
          return set({
            error: scope === 'selected' ? 'Select one or more entries to export.' : 'No entries to export.',
          })
        const ids = scope === 'library' ? {} : { itemIds: rows.map(row => row.id) }
        const { error } = await bridge.exportTemplate({ documentId, templateName, ...ids })
        if (error) set({ error })
      }, undefined),

    async runScript(code) {
      const { documentId } = get()
      if (!documentId) return {}
      try {
        const reply = await bridge.runScript({ documentId, code })
        const { mutated, dirty } = reply
        const isShown = get().documentId === documentId
        if (isShown && (mutated || dirty !== get().dirty)) void get().reloadAfterExternalChange(dirty)
        return reply
      } catch (failure) {
        return { error: messageOf(failure) }
      }
    },

    async agentSend(message) {
      const failed = (error: string): AgentTurnResult => ({ reply: '', toolLog: [], mutated: false, error })
      const { documentId } = get()
      if (!documentId) return failed('No document open.')
      try {
        const result = await bridge.agentRun({ documentId, message })
        const { mutated, dirty } = result
        if (mutated && get().documentId === documentId) await get().refresh({ dirty })
        return result
      } catch (failure) {
        return failed(messageOf(failure))
      }
    },
  }
}
