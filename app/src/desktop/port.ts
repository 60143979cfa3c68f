/// <reference lib="es2026.typedarrays" />
// What crosses between the main process and a page, and the page's end of it. The text of this file also runs in
// every page before its scripts, so it imports nothing.

declare const document: { createElement(tag: 'input'): { type: string } }

export interface Packed {
  text: string
  bytes: Uint8Array<ArrayBuffer>[]
}

/** JSON drops members whose value is undefined and spoils byte arrays: both are listed beside it, by their path. */
export function pack(value: unknown): Packed {
  const bytes: Packed['bytes'] = []
  const marks: [path: string[], index?: number][] = []
  const path: string[] = []

  // The value itself when JSON can carry it, else a copy with null in the places marked.
  function plain(value: unknown): unknown {
    if (value === undefined) {
      marks.push([[...path]])
      return null
    }
    if (ArrayBuffer.isView(value)) {
      marks.push([[...path], bytes.length])
      bytes.push(new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength))
      return null
    }
    if (typeof value !== 'object' || value === null) return value
    const members = value as Record<string, unknown>
    let copy: Record<string, unknown> | undefined
    for (const key of Object.keys(members)) {
      path.push(key)
      const carried = plain(members[key])
      path.pop()
      if (carried === members[key]) continue
      copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string, unknown>
      copy[key] = carried
    }
    return copy ?? value
  }

  return { text: JSON.stringify([plain(value), marks]), bytes }
}

export function unpack({ text, bytes }: Packed): unknown {
  const [value, marks] = JSON.parse(text) as [unknown, [path: string[], index?: number][]]
  const whole: Record<string, unknown> = { value }
  for (const [path, index] of marks) {
    let parent = whole
    let last = 'value'
    for (const key of path) {
      if (!Object.hasOwn(parent, last)) throw new Error('The message is damaged.')
      parent = parent[last] as Record<string, unknown>
      last = key
    }
    parent[last] = index === undefined ? undefined : bytes[index]
  }
  return whole.value
}

/** A page's way to the main process. */
export interface Port {
  call(operation: string, request?: unknown): Promise<unknown>
  /** Notices that came before the first listener of their name are kept for it. */
  onNotice(name: string, listener: (payload: unknown) => void): () => void
  /** The path of a dropped or chosen file; empty when it is not on the disk. */
  pathForFile(file: File): Promise<string>
  /** Runs something as if the window had the focus: a page without it has no clipboard. */
  withFocus<T>(run: () => Promise<T>): Promise<T>
}

/** What the main process sends back: the answer to a call, by its number, or a notice, by its name. */
export type Delivery = [key: number | string, error: string | null, text: string, bytes: string[]]

/** The page's end: its port, and the functions through which the main process reaches it. */
export function openPort(send: (message: string) => void) {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const early = new Map<string, unknown[]>()
  const files = new Map<number, File>()
  let last = 0

  function request(...message: unknown[]) {
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    waiting.set(++last, { resolve, reject })
    send(JSON.stringify([last, ...message]))
    return promise
  }

  function arrive(key: number | string, error: string | null, packed: Packed) {
    if (typeof key === 'string') {
      const heard = listeners.get(key)
      const payload = unpack(packed)
      if (heard) for (const listener of heard) listener(payload)
      else early.set(key, [...(early.get(key) ?? []).slice(-99), payload])
      return
    }
    const call = waiting.get(key)
    waiting.delete(key)
    if (error === null) call?.resolve(unpack(packed))
    else call?.reject(new Error(error))
  }

  const port: Port = {
    async call(operation, value) {
      const { text, bytes } = pack(value)
      return request(
        operation,
        text,
        bytes.map(each => each.toBase64()),
      )
    },
    onNotice(name, listener) {
      const heard = listeners.get(name) ?? new Set()
      listeners.set(name, heard.add(listener))
      const kept = early.get(name) ?? []
      early.delete(name)
      for (const payload of kept) listener(payload)
      return () => void heard.delete(listener)
    },
    pathForFile(file) {
      files.set(last + 1, file)
      return request(null) as Promise<string>
    },
    async withFocus(run) {
      await port.call('focus', true)
      try {
        return await run()
      } finally {
        await port.call('focus', false)
      }
    },
  }

  const reach = {
    deliver: ([key, error, text, bytes]: Delivery) =>
      arrive(key, error, { text, bytes: bytes.map(each => Uint8Array.fromBase64(each)) }),
    /** Large answers come as files put into an input: several times as fast as any message. */
    input: () => Object.assign(document.createElement('input'), { type: 'file', multiple: true }),
    async deliverFiles(key: number | string, [text, ...rest]: Iterable<File>) {
      const bytes = await Promise.all(rest.map(async file => new Uint8Array(await file.arrayBuffer())))
      arrive(key, null, { text: await text!.text(), bytes })
    },
    file(call: number) {
      const file = files.get(call)
      files.delete(call)
      return file
    },
  }
  return { port, reach }
}
