// The store's action that lets the user's own LaTeX set the selected entries.

import { messageOf } from '#core/shared/messageOf.ts'
import type { ActionTools } from './store.ts'

export interface TexPreviewActions {
  texPreview: () => Promise<void>
}

export function texPreviewActions({ bridge, get, set }: ActionTools): TexPreviewActions {
  let texSeq = 0
  return {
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
  }
}
