// The store's action that tells the assistant what the user writes.

import type { AgentTurnResult } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import type { ActionTools } from './store.ts'

export interface AssistantActions {
  agentSend: (message: string) => Promise<AgentTurnResult>
}

export function assistantActions({ bridge, get }: ActionTools): AssistantActions {
  return {
    async agentSend(message) {
      // Failures come back as an ordinary result with `error` filled in, so a caller reads one
      // shape and needs no catch for a failed run.
      const failed = (error: string): AgentTurnResult => ({ reply: '', toolLog: [], mutated: false, error })
      const { documentId } = get()
      if (!documentId) return failed('No document open.')
      try {
        const result = await bridge.agentRun({ documentId, message })
        const { mutated, dirty } = result
        // Another document may have been opened while the assistant worked; its lists and its
        // dirty mark must not be touched by this answer.
        if (mutated && get().documentId === documentId) await get().refresh({ dirty })
        return result
      } catch (failure) {
        return failed(messageOf(failure))
      }
    },
  }
}
