import type { Store } from './store.ts'

const AUTOSAVE_MS = 1500

/**
 * Saves 1.5 s after the library became dirty. After a save that was cancelled or failed it waits for the next change
 * or for a save by hand, or the same question would come again and again.
 */
export function autosave(store: Store): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let refused = false
  const stop = () => {
    clearTimeout(timer)
    timer = undefined
  }
  const update = () => {
    const { settings, dirty, saving } = store.getState()
    if (!settings.autosave || !dirty || saving || refused) return stop()
    timer ??= setTimeout(() => {
      timer = undefined
      void store.getState().save()
    }, AUTOSAVE_MS)
  }
  const unsubscribe = store.subscribe((state, before) => {
    if (before.saving && !state.saving) refused = state.dirty && !before.dirty
    else if (state.changes !== before.changes) refused = false
    update()
  })
  update()
  return () => {
    unsubscribe()
    stop()
  }
}
