// The assistant as the windows ask for it: a conversation for each library, and the box in which the user approves a
// change.

import { fieldKey } from '#core/model/types.ts'
import type { AgentKeyStatus, AgentTurnResult } from '#core/shared/contract.ts'
import { FAILURES } from '#core/shared/failures.ts'
import { DEFAULT_SETTINGS } from '#core/shared/settings.ts'
import { afterChange } from '../changes.ts'
import type { Handlers } from '../handlers.ts'
import { legible, type Shell } from '../shell.ts'
import { ANNOTATION_FIELD, COMPRESSED_FIELD } from '../store/noteFields.ts'
import { t } from '../texts.ts'
import { hasAgentKey, loadAgentKey, saveAgentKey } from './agentKey.ts'
import { AGENT_TOOLS, executeAgentTool, MUTATING, type ToolInput } from './agentTools.ts'
import { runAgentTurn, type AgentMessage } from './agentTurn.ts'
import { callAnthropic } from './anthropic.ts'

/** The service takes no such messages, most often because they are too long, nor any that come after them. */
const NOT_TAKEN = /^HTTP (400|413):/

const NOTE_FIELDS = [ANNOTATION_FIELD, COMPRESSED_FIELD].map(fieldKey)

/** What the call would do, for the user's eyes. What it is about comes first, however long its texts are. */
function describeCall({ store }: Shell, documentId: string, name: string, input: ToolInput): string {
  const members = Object.keys(AGENT_TOOLS.find(tool => tool.name === name)!.input_schema.properties!)
  const given = members.filter(member => Object.hasOwn(input, member))
  const meansAll = members.includes('citeKeys') && !input.citeKeys
  // The model has not seen the notes that it would replace.
  const replacesNotes = input.field !== undefined && NOTE_FIELDS.includes(fieldKey(input.field))
  const call = Object.fromEntries(given.map(member => [member, input[member as keyof ToolInput]]))
  return [
    legible(store.summarize(documentId).displayName),
    ...(meansAll ? [t('dialog.allEntries', { count: store.itemsOf(documentId).length })] : []),
    ...(replacesNotes ? [t('dialog.notesReplaced')] : []),
    JSON.stringify(call, null, 2).split('\n').map(legible).join('\n'),
  ].join('\n\n')
}

/** Asks over the window of the library that would change, and fails when that is closed. */
async function approveAgentTool(shell: Shell, documentId: string, name: string, input: ToolInput): Promise<boolean> {
  const parent = shell.windows.windowForDoc(documentId)
  if (!parent) throw new Error('The library has been closed.')
  const answer = await shell.desktop.message({
    parent,
    kind: 'question',
    message: t('dialog.assistantRun', { name }),
    detail: describeCall(shell, documentId, name, input),
    buttons: [t('dialog.approve'), t('dialog.deny')],
    default: 0,
    cancel: 1,
    unasked: true,
  })
  await shell.scripts.idle(documentId)
  return answer === 0
}

export function assistantRequests(shell: Shell) {
  const { desktop, store } = shell
  const agentHistories = new Map<string, AgentMessage[]>()
  /** The last turn of each document. The next one waits for it: the service takes no mixed exchanges. */
  const turns = new Map<string, Promise<unknown>>()

  const keyStatus = async (): Promise<AgentKeyStatus> => ({
    hasKey: hasAgentKey(desktop),
    encryptionAvailable: await desktop.secrets.available(),
  })

  async function takeTurn(documentId: string, message: string): Promise<AgentTurnResult> {
    const key = await loadAgentKey(desktop)
    if (!key) {
      const error = `${FAILURES.noApiKey} set (Preferences → Claude Assistant).`
      return { reply: '', toolLog: [], mutated: false, error }
    }
    const conversation = agentHistories.get(documentId) ?? []
    agentHistories.set(documentId, conversation) // now: the user may begin a new one before this turn ends
    const { length } = conversation
    conversation.push({ role: 'user', content: message })
    const result = await runAgentTurn(conversation, {
      model: store.settings.agentModel || DEFAULT_SETTINGS.agentModel,
      callModel: request => callAnthropic(request, key),
      executeTool(name, input) {
        const answer = executeAgentTool(store, documentId, name, input)
        // The turn may still take minutes.
        if (MUTATING.has(name) && store.has(documentId)) afterChange(shell, documentId)
        return answer
      },
      approve: (name, input) => approveAgentTool(shell, documentId, name, input),
    })
    if (result.error && NOT_TAKEN.test(result.error)) conversation.length = length
    return result
  }

  return {
    agentKeyStatus: keyStatus,
    async agentSetKey({ key }) {
      await saveAgentKey(desktop, key)
      return keyStatus()
    },
    async agentRun({ documentId, message }) {
      const turn = Promise.allSettled([turns.get(documentId)]).then(() => takeTurn(documentId, message))
      turns.set(documentId, turn)
      const result = await turn
      return { ...result, dirty: store.has(documentId) && store.isDirty(documentId) }
    },
    agentReset({ documentId }) {
      agentHistories.delete(documentId)
      return { ok: true }
    },
  } satisfies Partial<Handlers>
}
