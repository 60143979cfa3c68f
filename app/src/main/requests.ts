// Answers what the pages ask for: joins the handlers of all areas, and has every change followed by what it needs. The
// desktop layer refuses an operation without a handler.

import { OPERATIONS, type OperationName } from '#core/shared/contract.ts'
import type { DesktopWindow } from '../desktop/desktop.ts'
import { assistantRequests } from './assistant/assistant.ts'
import { scriptRequests } from './automation/scriptRuns.ts'
import { afterChange } from './changes.ts'
import { citationRequests } from './citationRequests.ts'
import { entryRequests } from './entryRequests.ts'
import { exportRequests } from './exportCommands.ts'
import { fileRequests } from './fileRequests.ts'
import { filingRequests } from './filingRequests.ts'
import type { Handlers } from './handlers.ts'
import { libraryRequests } from './libraryCommands.ts'
import { onlineRequests } from './onlineRequests.ts'
import { settingsRequests } from './settingsRequests.ts'
import type { Shell } from './shell.ts'
import { texRequests } from './texRequests.ts'

export const handlers = (shell: Shell): Handlers => ({
  ...libraryRequests(shell),
  ...entryRequests(shell),
  ...fileRequests(shell),
  ...filingRequests(shell),
  ...exportRequests(shell),
  ...citationRequests(shell),
  ...onlineRequests(shell),
  ...texRequests(shell),
  ...settingsRequests(shell),
  ...scriptRequests(shell),
  ...assistantRequests(shell),
})

export function registerIpc(shell: Shell): void {
  for (const [name, handler] of Object.entries(handlers(shell))) {
    const answer = handler as (request: unknown, from: DesktopWindow) => unknown
    const { changes } = OPERATIONS[name as OperationName]
    shell.desktop.handle(name, async (request, from) => {
      if (!changes(request as never)) return answer(request, from)
      const { documentId } = request as { documentId: string }
      await shell.scripts.idle(documentId)
      const result = await answer(request, from)
      // Hooks hear of what users do in a window; not of undo, for they would do at once what was undone, nor of scripts.
      const changedMore = name !== 'runScript' && (await shell.scripts.callHooks(documentId))
      afterChange(shell, documentId, changedMore ? undefined : from)
      return result
    })
  }
}
