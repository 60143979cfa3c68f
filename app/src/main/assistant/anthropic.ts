// The hosted service whose model the assistant speaks with.

import { messageOf } from '#core/shared/messageOf.ts'
import { fetchWithTimeout } from '../services/net.ts'
import type { ModelAnswer, ModelRequest } from './agentTurn.ts'

/** Fixed: nothing but the program's code says where the user's key is sent. */
const MESSAGES = 'https://api.anthropic.com/v1/messages'
const LIMIT_MS = 120_000
const ERROR_SHOWN = 400

/** Never fails. What it tells of an error never holds the key, whatever the service or the system says. */
export async function callAnthropic(request: ModelRequest, key: string): Promise<ModelAnswer> {
  const refused = (message: string): ModelAnswer => ({ error: { message: message.replaceAll(key, '…') } })
  const init: RequestInit = {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-api-key': key, 'anthropic-version': '2023-06-01' },
    body: JSON.stringify(request),
    redirect: 'error', // the key would go with it
  }
  try {
    return await fetchWithTimeout(MESSAGES, init, LIMIT_MS, async answer => {
      if (answer.ok) return (await answer.json()) as ModelAnswer
      const text = (await answer.text()).replaceAll(key, '…')
      return refused(`HTTP ${answer.status}: ${text.slice(0, ERROR_SHOWN)}`)
    })
  } catch (failure) {
    return refused(messageOf(failure))
  }
}
