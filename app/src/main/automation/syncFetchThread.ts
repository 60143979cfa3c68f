// Makes one web request and leaves the answer in the shared memory.

import { workerData } from 'node:worker_threads'
import { messageOf } from '#core/shared/messageOf.ts'
import { CAP, HEAD, type FetchOptions, type FetchWorkerReply } from './syncFetch.ts'

const { memory, url, options } = workerData as { memory: SharedArrayBuffer; url: string; options: FetchOptions }

/**
 * Failures become a reply as well, since after an uncaught one no mark would be set and
 * `syncFetch` would wait out its whole limit.
 */
async function request(): Promise<FetchWorkerReply> {
  try {
    const response = await fetch(url, options)
    const { status, headers } = response
    return { ok: true, status, headers: Object.fromEntries(headers), text: await response.text() }
  } catch (failure) {
    const { cause = failure } = failure as Error // "fetch failed" is all that the failure itself says
    return { ok: false, error: messageOf(cause) }
  }
}

let reply = JSON.stringify(await request())
// Escapes and headers count too. `write` would silently cut a longer text at the end of the
// memory, leaving broken JSON.
if (Buffer.byteLength(reply) > CAP) {
  const tooLarge: FetchWorkerReply = { ok: false, error: `response too large (> ${CAP} bytes)` }
  reply = JSON.stringify(tooLarge)
}
const words = new Int32Array(memory, 0, 2)
Atomics.store(words, 1, Buffer.from(memory, HEAD).write(reply))
// The mark comes last, because the waiting thread reads length and text as soon as it sees it.
Atomics.store(words, 0, 1)
Atomics.notify(words, 0)
