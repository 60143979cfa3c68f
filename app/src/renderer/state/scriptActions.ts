// The store's action that runs a script of the user on the library.

import type { ScriptRunReply } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import type { ActionTools } from './store.ts'

export interface ScriptActions {
  runScript: (code: string) => Promise<Partial<ScriptRunReply>>
}

export function scriptActions({ bridge, get }: ActionTools): ScriptActions {
  return {
    async runScript(code) {
      const { documentId } = get()
      // With no document open the reply is empty, with neither a result nor an error.
      if (!documentId) return {}
      try {
        const reply = await bridge.runScript({ documentId, code })
        const { mutated, dirty } = reply
        // The window may have changed documents while the script ran. The caller still gets the
        // reply, but the document now shown is not reloaded for it.
        const isShown = get().documentId === documentId
        if (isShown && (mutated || dirty !== get().dirty)) void get().reloadAfterExternalChange(dirty)
        return reply
      } catch (failure) {
        // A failed call becomes a reply with `error`, so callers need not catch it.
        return { error: messageOf(failure) }
      }
    },
  }
}
