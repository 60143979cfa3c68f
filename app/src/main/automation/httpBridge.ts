// The bridge lets other programs of the same user read and change the focused library over HTTP on this machine. Where it
// listens, and the token that each request must carry, stand in a file that only this user can read.

import { randomBytes, timingSafeEqual } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { ExportFormat } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { refreshDocument } from '../changes.ts'
import type { Shell } from '../shell.ts'
import type { DocumentStore } from '../store/documentStore.ts'
import { addFromParams, listEntries, readEntry, searchEntries, setField } from './entries.ts'

export interface BridgeRequest {
  method: string
  params: Record<string, string>
}

export interface BridgeReply {
  ok: boolean
  error?: string
  /** The library is another than before. */
  mutated?: true
  [answer: string]: unknown
}

type Method = (store: DocumentStore, documentId: string, params: Record<string, string>) => Omit<BridgeReply, 'ok'>

const METHODS: Record<string, Method> = {
  list: (store, documentId) => ({
    entries: listEntries(store, documentId).map(({ citeKey, title, type, year }) => ({ citeKey, title, type, year })),
  }),
  get(store, documentId, { citeKey = '' }) {
    const entry = readEntry(store, documentId, citeKey)
    const fields = Object.fromEntries(entry.fields.map(({ name, rawValue }) => [name, rawValue]))
    return { entry: { citeKey: entry.citeKey, type: entry.type, fields } }
  },
  search: (store, documentId, { q = '' }) => ({
    entries: searchEntries(store, documentId, q).map(({ citeKey, title }) => ({ citeKey, title })),
  }),
  export: (store, documentId, { format = 'bibtex' }) => ({
    text: store.exportText(documentId, format as ExportFormat),
  }),
  add: (store, documentId, params) => ({ mutated: true, citeKey: addFromParams(store, documentId, params) }),
  set(store, documentId, { citeKey = '', field = '', value = '' }) {
    setField(store, documentId, citeKey, field, value)
    return { mutated: true }
  },
}

const BRIDGE_METHODS = ['ping', ...Object.keys(METHODS)]

function dispatchBridge(
  store: DocumentStore,
  documentId: string | undefined,
  { method, params }: BridgeRequest,
): BridgeReply {
  if (method === 'ping') return { ok: true, methods: BRIDGE_METHODS }
  try {
    if (!documentId) throw new Error('No document is open.')
    if (!Object.hasOwn(METHODS, method)) throw new Error(`Unknown method "${method}".`)
    return { ok: true, ...METHODS[method]!(store, documentId, params) }
  } catch (failure) {
    return { ok: false, error: messageOf(failure) }
  }
}

const HOST = '127.0.0.1'

/** All of a request is in its address: room for a long note. */
const LONGEST_REQUEST = 1 << 20

export function startBridge(shell: Shell): void {
  const { desktop, store, windows } = shell
  const token = randomBytes(24).toString('hex')

  const server = createServer({ maxHeaderSize: LONGEST_REQUEST }, async (request, response) => {
    const answer = (status: number, reply: BridgeReply) => {
      response.statusCode = status
      response.setHeader('Content-Type', 'application/json').end(JSON.stringify(reply))
    }

    const asked = readRequest(request)
    if (!asked || !isSame(asked.token, token)) return answer(403, { ok: false, error: 'forbidden' })
    const documentId = windows.focusedDocId()
    if (documentId) await shell.scripts.idle(documentId)
    const reply = dispatchBridge(store, documentId, asked)
    if (reply.mutated) refreshDocument(shell, documentId!)
    return answer(reply.ok ? 200 : 400, reply)
  })
  server.on('error', error => console.error('[bridge] server error:', error.message))
  server.listen(0, HOST, () => {
    const { port } = server.address() as AddressInfo
    announce(join(desktop.paths.userData, 'bridge.json'), { port, token, pid: process.pid })
  })
  server.unref() // The windows keep the program running.
}

/** Nothing for what no program of this machine asks: a web page can lead its own host name to this address. */
function readRequest({ url: target = '', headers }: IncomingMessage): (BridgeRequest & { token: string }) | undefined {
  const url = URL.parse(target.replace(/^\/+/, '/'), `http://${HOST}`)
  const host = URL.parse(`http://${headers.host ?? HOST}`)?.hostname
  if (!url || (host !== HOST && host !== 'localhost')) return undefined
  const { token = '', ...params } = Object.fromEntries(url.searchParams)
  return {
    method: url.pathname.replace(/^\/+/, '') || 'ping',
    params,
    token: String(headers['x-tomarel-token'] ?? token),
  }
}

/** Takes as long for a token that is nearly right as for any other. */
function isSame(presented: string, token: string): boolean {
  const [given, expected] = [Buffer.from(presented), Buffer.from(token)]
  return given.length === expected.length && timingSafeEqual(given, expected)
}

function announce(file: string, place: { port: number; token: string; pid: number }): void {
  try {
    rmSync(file, { force: true }) // One that is there would keep its own permissions.
    writeFileSync(file, JSON.stringify(place, null, 2), { flag: 'wx', mode: 0o600 })
  } catch {
    // Without the file nobody finds the bridge; the program runs on all the same.
  }
}
