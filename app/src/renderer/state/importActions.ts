// The store's actions that bring entries in, with the review of dropped PDFs that nobody recognised.

import type { ImportResult, OnlineResult } from '#core/shared/contract.ts'
import { changing } from './changing.ts'
import type { ActionTools, PdfReviewState } from './store.ts'
import { storeT } from './translate.ts'

export interface ImportActions {
  /** Answers whether the entry came. */
  importOnline: (result: OnlineResult) => Promise<boolean>
  pasteEntries: (text: string) => Promise<void>
  importFiles: (paths: string[]) => Promise<void>
  importFromDialog: () => Promise<void>
  afterImport: (result: ImportResult) => Promise<void>
  acceptStagedPdf: (draftId: string) => Promise<void>
  discardStagedPdf: (draftId: string) => void
  finishPdfReview: () => Promise<void>
}

/** `endReviews` forgets what waits for review: another document took the window. */
export function importActions({
  bridge,
  get,
  set,
  onDocument,
}: ActionTools): ImportActions & { endReviews: () => void } {
  // True while a draft is being committed. A second accept in that time is dropped, so one draft
  // can't become two entries.
  let accepting = false
  /** Reviews of later imports wait until the user is through with the one that is open. */
  const laterReviews: PdfReviewState[] = []

  // Frame for imports from files and from the dialog: clears the last summary and error, and keeps
  // `importing` set until the answer has been worked in or the request has failed.
  async function importing(request: (documentId: string) => Promise<ImportResult>): Promise<void> {
    await onDocument(async documentId => {
      set({ importing: true, importSummary: null, error: undefined })
      try {
        const result = await request(documentId)
        // An answer with nothing to tell causes no reload and leaves selection and group as they
        // were.
        if (result.addedIds.length || result.warnings.length || result.summary || result.review?.items.length)
          await get().afterImport(result)
      } finally {
        set({ importing: false })
      }
    }, undefined)
  }

  return {
    endReviews() {
      laterReviews.length = 0
      // Before closeDialog, which would show the review again as long as `pdfReview` is set.
      set({ pdfReview: null })
      if (get().dialog?.name === 'pdfReview') get().closeDialog()
    },

    importOnline: result =>
      onDocument(async documentId => {
        const answer = await bridge.importOnline({ documentId, result })
        // The new entry need not belong to the selected group; without one, the refresh lists it
        // wherever it belongs.
        set({ selectedGroupId: undefined })
        if (answer.affectedItemId) get().select([answer.affectedItemId])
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
      // Before the lists are loaded: the keys that follow mean the new entry.
      if (addedIds.length) get().select(addedIds.slice(0, 1))
      await get().refresh({ dirty })
      // Only now, since the refresh clears `error` when it loads the rows.
      if (warnings.length) set({ error: warnings.join('; ') })
      if (!review?.items.length) return
      // Each review goes through the queue. With A open, B and C wait as [B, C]; finishing A shows
      // B and leaves [C].
      laterReviews.push({ ...review, accepted: [] })
      if (!get().pdfReview) set({ pdfReview: laterReviews.shift()! })
      // A dialog that is already open isn't replaced: closeDialog brings up the review afterwards.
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
        // The draft stays in the review, so it can be accepted again.
        if (error || !itemId) return set({ error: error ?? 'Could not create the entry.' })
        // Read again after the commit: drafts discarded meanwhile must not come back with the
        // older list.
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
      // Discarding the last draft ends the review, and with it goes the whole staging document, so
      // no single deletion is sent.
      if (!items.length) return void get().finishPdfReview()
      // Before the window closes, the main process asks about the drafts that are left.
      const command = { kind: 'deleteEntry', itemId: draftId } as const
      bridge.applyEdit({ documentId: stagingDocId, command }).catch(() => {})
    },

    async finishPdfReview() {
      const review = get().pdfReview
      if (!review) return
      // Not waited for, and a failure is ignored: the next review shouldn't be held up by the
      // cleanup.
      bridge.discardStagingDoc({ stagingDocId: review.stagingDocId }).catch(() => {})
      // Has to come before closeDialog, which keeps the review dialog open if another review has
      // moved up.
      set({ pdfReview: laterReviews.shift() ?? null })
      get().closeDialog()
      // The entry accepted last gets selected; when all drafts were discarded, the selection
      // stays.
      const last = review.accepted.at(-1)
      if (last !== undefined) await get().selectItem(last)
    },
  }
}
