// Publications found online, and the covers of journals.

import { setImmediate } from 'node:timers/promises'
import type { Bytes } from '#core/shared/contract.ts'
import { readWholeFile } from './disk/readWholeFile.ts'
import { orError, type Handlers } from './handlers.ts'
import {
  coverPathOf,
  invalidateCoverIndex,
  loadCoverIndex,
  resolveCover,
  saveUserCover,
  scanForCovers,
  userCoversDir,
} from './services/covers.ts'
import { searchOnline } from './services/lookup/sources.ts'
import type { Shell } from './shell.ts'

export function onlineRequests({ desktop, store, windows }: Shell) {
  // A function and not a value, so that each request asks for the index anew and sees covers saved
  // since the last invalidation.
  const covers = () => loadCoverIndex(desktop.paths.app, desktop.paths.userData)
  const userDir = userCoversDir(desktop.paths.userData)

  return {
    searchOnline: ({ source, query }) =>
      orError({ results: [] }, async () => ({ results: await searchOnline(source, query) })),
    importOnline: ({ documentId, result }) => store.importEntry(documentId, result.entryType, result.fields),

    async journalCover({ documentId, itemId }) {
      const wanted = store.journalOf(documentId, itemId)
      const { journal } = wanted
      const loaded = covers()
      const hit = resolveCover(loaded.index, wanted)
      // Without a hit, or when the file can't be read, `data` ends up undefined. A cover that is
      // missing on the disk therefore looks the same to the page as none at all.
      const data = hit && (await readWholeFile(coverPathOf(loaded, hit)).catch(() => undefined))
      // The page gets null for no cover, and then no `kind` either. The journal's name is sent in
      // both cases if the entry has one.
      return { data: (data as Bytes) ?? null, ...(data && { kind: hit.kind }), ...(journal && { journal }) }
    },
    setJournalCover({ documentId, itemId, data, ext }) {
      const { journal, issn } = store.journalOf(documentId, itemId)
      // The cover is filed under the journal's name, so an entry without one has nothing to save
      // it by.
      if (!journal) return { ok: false }
      try {
        saveUserCover(userDir, { name: journal, issn, kind: 'user', ext, bytes: data })
      } catch (failure) {
        console.error('[covers]', failure)
        return { ok: false, journal }
      }
      // Comes after the write. An index loaded before it would not know the new file.
      invalidateCoverIndex()
      return { ok: true, journal }
    },
    scanJournalCovers: ({ documentId }) => scanForCovers(store.distinctJournals(documentId), covers().index),
    async saveJournalCovers({ documentId, covers: chosen }) {
      let saved = 0
      let failed: unknown
      // What is left in `cover` after taking out the journal and the data is passed on to
      // saveUserCover as it came.
      for (const { journal, data, ...cover } of chosen) {
        await setImmediate() // windows may ask for something meanwhile
        // Caught one by one, so a cover that can't be written doesn't keep the others from being
        // saved.
        try {
          saveUserCover(userDir, { ...cover, name: journal, kind: 'wikipedia', bytes: data })
          saved++
        } catch (failure) {
          failed = failure
        }
      }
      // If one of three covers fails, the answer is 2 and the failure is dropped. If all three
      // fail, the last failure is thrown. An empty choice answers 0.
      if (!saved && failed) throw failed
      invalidateCoverIndex()
      // Has the windows of the library ask again for covers, after the index was invalidated.
      windows.broadcastDocumentChanged(documentId)
      return { saved }
    },
  } satisfies Partial<Handlers>
}
