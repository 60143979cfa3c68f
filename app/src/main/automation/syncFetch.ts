// Web requests of scripts, which wait for the answer where they stand. A thread makes the request meanwhile.

import { Worker } from 'node:worker_threads'

/** The longest answer, in bytes of its JSON. */
export const CAP = 8_388_608

/** In the memory that both threads see stand a mark that the answer is there, its length, and the answer. */
export const HEAD = 8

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

export type FetchWorkerReply = ({ ok: true } & ScriptFetchReply) | { ok: false; error: string }

/** Waits for the answer, whatever its status. */
export function syncFetch(url: string, options: FetchOptions, limitMs: number): ScriptFetchReply {
  const memory = new SharedArrayBuffer(HEAD + CAP)
  const [done, length] = [0, 1]
  const words = new Int32Array(memory, 0, 2)
  const worker = new Worker(new URL('syncFetchThread.ts', import.meta.url), { workerData: { memory, url, options } })
  worker.on('error', () => {})
  try {
    Atomics.wait(words, done, 0, limitMs)
    if (!Atomics.load(words, done)) throw new Error(`fetch timed out after ${Math.round(limitMs)}ms: ${url}`)
    const text = Buffer.from(memory, HEAD, Atomics.load(words, length)).toString()
    const reply = JSON.parse(text) as FetchWorkerReply
    if (!reply.ok) throw new Error(`fetch failed: ${reply.error}`)
    const { status, headers, text: body } = reply
    return { status, headers, text: body }
  } finally {
    void worker.terminate()
  }
}
