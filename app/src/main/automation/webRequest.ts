// Web requests of scripts. They go to any address: the user has been asked.

import { messageOf } from '#core/shared/messageOf.ts'

const MOST_BYTES = 8_388_608

export interface FetchOptions {
  method?: string
  headers?: Record<string, string>
  body?: string
}

export interface ScriptFetchReply {
  status: number
  headers: Record<string, string>
  text: string
}

/** Answers whatever the status is. */
export async function requestForScript(url: string, options: FetchOptions, limitMs: number): Promise<ScriptFetchReply> {
  const signal = AbortSignal.timeout(Math.max(0, Math.round(limitMs)))
  try {
    const response = await fetch(url, { ...options, signal })
    const { status, headers } = response
    return { status, headers: Object.fromEntries(headers), text: await textOf(response) }
  } catch (failure) {
    if (signal.aborted) throw new Error(`fetch timed out after ${Math.round(limitMs)}ms: ${url}`, { cause: failure })
    const { cause = failure } = failure as Error // "fetch failed" is all that the failure itself says
    throw new Error(`fetch failed: ${messageOf(cause)}`, { cause })
  }
}

async function textOf(response: Response): Promise<string> {
  const parts: Uint8Array[] = []
  let size = 0
  for await (const part of response.body ?? []) {
    size += part.length
    if (size > MOST_BYTES) throw new Error(`response too large (> ${MOST_BYTES} bytes)`)
    parts.push(part)
  }
  return new TextDecoder().decode(Buffer.concat(parts))
}
