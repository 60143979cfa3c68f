// The LaTeX preview. Each window has one run at a time, that of its newest request.

import type { DesktopWindow } from '../desktop/desktop.ts'
import { orError, type Handlers } from './handlers.ts'
import { texPreview } from './services/tex/preview.ts'
import { getSettings } from './settings.ts'
import type { Shell } from './shell.ts'
import { t } from './texts.ts'

interface Run {
  /**
   * `end` only asks the run to stop; `ended` settles once it has, and never fails.
   */
  end: () => void
  ended: Promise<unknown>
}

export function texRequests({ store }: Shell) {
  const runs = new WeakMap<DesktopWindow, Run>()

  /** Ends the window's earlier run and begins when that is gone. */
  async function runFor<T>(window: DesktopWindow, body: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const earlier = runs.get(window)
    // Aborting does not wait, so the new body is chained to the earlier run's end.
    earlier?.end()
    const ending = new AbortController()
    const end = () => ending.abort(new Error(t('texPreview.failed')))
    const off = window.onClosed(end)
    const answer = Promise.resolve(earlier?.ended).then(() => {
      // A request that was overtaken while waiting stops here, before its body begins.
      ending.signal.throwIfAborted()
      return body(ending.signal)
    })
    // Set before anything is awaited, so the next request finds this run. A failed run must not
    // fail the one that waits for it.
    runs.set(window, { end, ended: answer.catch(() => {}) })
    return answer.finally(off)
  }

  return {
    texPreview: ({ documentId, scope, citeKeys = [] }, from) =>
      orError({ ok: false }, () =>
        runFor(from, signal => {
          const { texBibStyle: bstStyle, texBinDir: binDir } = getSettings()
          // Read only when the run begins, so edits made during the wait are included.
          const bibText = store.serializeDocument(documentId)
          return texPreview({ bibText, citeKeys: scope === 'selection' ? citeKeys : [], bstStyle, binDir, signal })
        }),
      ),
  } satisfies Partial<Handlers>
}
