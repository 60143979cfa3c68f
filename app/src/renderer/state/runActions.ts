// The store's actions for long runs: the search for open-access PDFs, text recognition and indexing.

import type { Bytes, IndexProgress, OaEntryResult } from '#core/shared/contract.ts'
import { createRunner } from './runs.ts'
import type { ActionTools } from './store.ts'

export interface RunActions {
  startOaLookup: (itemIds: string[]) => Promise<void>
  closeOaLookup: () => void
  attachReviewedPdf: (itemId: string, data: Bytes) => Promise<boolean>
  startOcr: (itemIds: string[]) => Promise<void>
  closeOcr: () => void
  applyIndexProgress: (progress: IndexProgress) => void
  dismissIndexing: () => void
}

/** How often a run may change what the window shows: its results, and the rows of the library. */
const RESULTS_MS = 50
const ROWS_MS = 400

/** What comes in quick succession is shown together. */
function together(ms: number, show: () => void): () => void {
  // True while a timer waits. Further calls are absorbed without pushing the timer back, so a
  // steady stream still gets shown: with 50 ms, calls at 0, 10 and 40 give one show at about 50,
  // and a call at 60 gives the next at about 110.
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
export function runActions({ bridge, get, set, attempt, onDocument }: ActionTools): RunActions & {
  endRuns: () => void
} {
  const oaRun = createRunner(
    () => get().oaLookup,
    oaLookup => set({ oaLookup }),
  )
  const ocrRun = createRunner(
    () => get().ocr,
    ocr => set({ ocr }),
  )

  return {
    // Forgetting clears both records and makes later `tell` calls of those runs do nothing. It
    // does not cancel the bridge calls, whose answers still arrive. Index progress has no runner,
    // so it is cleared by hand.
    endRuns() {
      oaRun.forget()
      ocrRun.forget()
      set({ indexing: null })
      if (get().dialog?.name === 'oaReview') get().closeDialog()
    },

    async startOaLookup(itemIds) {
      const { documentId, settings } = get()
      if (!documentId || !itemIds.length) return
      // Closing the panel only clears the record, so a run can still be busy with nothing on show.
      if (oaRun.busy) return set({ error: 'A Find Open-Access PDFs run is already in progress.' })
      if (!settings.contactEmail.trim())
        return set({ error: 'Set a contact email in Preferences → Citations to use Find Open-Access PDFs.' })
      const first = { total: itemIds.length, done: 0, running: true, results: [] }
      await attempt(
        () =>
          oaRun.start(first, async (tell, current) => {
            // Results wait here between two shows. `splice(0)` empties the list as it reads it, so
            // each result is counted once: with 4 done and 3 waiting, one change brings `done` to
            // 7.
            const arrived: OaEntryResult[] = []
            const showResults = together(RESULTS_MS, () => {
              const more = arrived.splice(0)
              tell(({ done, results }) => ({ done: done + more.length, results: [...results, ...more] }))
            })
            const showRows = together(ROWS_MS, () => {
              // Asked when the timer fires, since the run may have ended or been forgotten during
              // the wait.
              if (current()) void get().loadPublications().then(get().loadDetail)
            })
            const unsubscribe = bridge.onOaPdfProgress(({ documentId: from, result }) => {
              // The progress events carry their document's id, and those of another document or a
              // forgotten run must not mark this one dirty.
              if (from !== documentId || !current()) return
              arrived.push(result)
              showResults()
              if (result.status !== 'attached') return
              set({ dirty: true })
              showRows()
            })
            try {
              const { results } = await bridge.findOpenAccessPdf({ documentId, itemIds })
              // Reloads before the run ends, so the final rows do not depend on a `showRows`
              // timer, which does nothing once the run is over.
              if (current() && results.some(({ status }) => status === 'attached')) await get().refresh()
              // What is shown may know more: a match that was reviewed meanwhile is attached.
              const shown = new Map(get().oaLookup?.results.map(result => [result.itemId, result]))
              // The answer sets the order and the count, while a result already on show wins over
              // the answered one with the same `itemId`. With the panel closed the map is empty
              // and the answer stands alone.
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
        // Read after the bridge call, so that results which arrived meanwhile are kept. It is null
        // when the panel was closed, and then only the library is refreshed.
        const lookup = get().oaLookup
        const attached = (result: OaEntryResult): OaEntryResult => {
          // An attached result loses its `url`, and keeps its earlier `fileName` when the reply
          // names none.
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
              // Without a page the event reports progress in entries: it updates `done` and clears
              // `current`. With a page only `current` changes. `tell` itself drops events of a
              // forgotten run.
              tell(() => (page === undefined ? { done, current: null } : { current: { citeKey, page, pages } }))
            })
            try {
              const { results } = await bridge.ocrScannedPdfs({ documentId, itemIds })
              if (current() && results.some(({ status }) => status === 'ocred')) await get().refresh()
              // The progress events carry no results, so the list stays empty until this answer
              // fills it.
              return { done: results.length, current: null, results }
            } finally {
              unsubscribe()
            }
          }),
        undefined,
      )
    },

    closeOcr: () => set({ ocr: null }),

    applyIndexProgress({ documentId, done, total, error }) {
      if (documentId !== get().documentId) return
      // The search under way finds more now.
      if (total && done >= total && get().query.trim()) void get().setQuery(get().query)
      // A count of 0 without an error marks a new run and lifts the dismissal, so this must
      // precede the next check. After a dismissal at 3 of 10, the events for 4 to 10 stay hidden,
      // and the next run shows again from 0.
      if (done === 0 && !error) set({ indexDismissed: null })
      if (get().indexDismissed === documentId) return
      if (error) set({ indexing: { done, total, error } })
      else set({ indexing: done >= total ? null : { done, total } })
    },

    dismissIndexing: () => set({ indexing: null, indexDismissed: get().documentId ?? null }),
  }
}
