// What a script sees: the objects `quireworks` and `console`. They hold ids only and ask the main process, so they always
// show the library as it is.

import type { CitationOptions } from '../render/citations.ts'
import type { FileCalls } from './sandboxProcess.ts'
import type { EntryAt, EntryEdit, ReadEntry, ScriptCalls } from './scriptCalls.ts'

type Calls = ScriptCalls & FileCalls

/** How a script's code ended, as JSON: what it returned, or what it threw. */
export interface ScriptEnd {
  result?: unknown
  error?: string
  stack?: string
}

/**
 * Runs inside the script's own context, from its text: it can use nothing of this file but types. Whatever it hands to a
 * script is made there too, for an object from outside would lead the script out. The built-in functions that it relies
 * on are taken before a script can exchange them.
 */
export function scriptObjects(host: (text: string) => string) {
  const { parse, stringify } = JSON
  const { create, freeze, hasOwn } = Object
  const { isArray } = Array
  const ScriptError = Error
  const ScriptPromise = Promise
  const toText = String

  const ask = (text: string): string => {
    try {
      return host(text)
    } catch {
      throw new ScriptError('There is no room for this call: its text is too long, or it is nested too deeply.')
    }
  }
  /** Entries that were read ahead, by their ids: scripts like to go through all, and each call takes its time. */
  let ahead: Record<string, ReadEntry> = {}
  /** The calls after which these are still right. */
  const reading: (keyof Calls)[] = ['read', 'edit', 'editAll', 'takesField', 'field', 'displayField', 'authors', 'log']
  /** Changes that can't fail: they are made together, before anything else is asked. */
  let waiting: [EntryAt, EntryEdit][] = []
  const MOST_WAITING = 200
  const LONGEST_WAITING = 10_000
  // What `takesField` answered, by the name as the script wrote it, so each is asked for once.
  // Without a prototype even `__proto__` is an ordinary key.
  const fieldNames: Record<string, boolean> = create(null)

  // Sends the name and arguments as one JSON list and waits for the answer, which is why a script
  // sees even async calls as plain ones. The answer holds either `error`, thrown here on the
  // script's side, or `value`.
  const call = <Name extends keyof Calls>(
    name: Name,
    ...args: Parameters<Calls[Name]>
  ): Awaited<ReturnType<Calls[Name]>> => {
    // Waiting changes go out first, so the library sees a script's steps in their order and an
    // answer takes them into account.
    if (waiting.length) settle()
    // Calls that aren't listed may change entries or, like `fetch`, leave windows time to do so,
    // so the copies go.
    if (!reading.includes(name)) ahead = {}
    const answer = parse(ask(stringify([name, ...args])))
    if (answer.error !== undefined) throw new ScriptError(answer.error)
    return answer.value
  }

  const settle = (): void => {
    // The list is emptied before the call: `call` settles as well, and would otherwise come back
    // here without end.
    const edits = waiting
    waiting = []
    if (edits.length) call('editAll', edits)
  }

  const read = (at: EntryAt): ReadEntry => {
    const [, id] = at
    // A copy with changes that wait isn't kept up to date but fetched again, and `call` sends the
    // changes first. After a waiting `setField('Title', 'One')`, `field('title')` thus makes two
    // calls, `editAll` and `read`, and answers `One`.
    if (!hasOwn(ahead, id) || ahead[id]!.isChanged) ahead = call('read', at)
    return ahead[id]!
  }
  const edit = (at: EntryAt, command: EntryEdit): void => {
    // This entry's copy is out of date in any case. The others go too when its cite key changed,
    // as their cross-references may have followed it.
    delete ahead[at[1]]
    if (call('edit', at, command)) ahead = {}
  }
  const setField = (at: EntryAt, field: string, value: string): void => {
    const entry = hasOwn(ahead, at[1]) ? ahead[at[1]] : undefined
    if (!hasOwn(fieldNames, field)) fieldNames[field] = call('takesField', field)
    // The error of a waiting change would turn up at some later call, so a change waits only if it
    // is sure to succeed: the entry has been read and has room, the name is accepted and the text
    // is no longer than 10,000 characters. Others go at once and throw where the script made them.
    if (!entry?.room || !fieldNames[field] || value.length > LONGEST_WAITING)
      return edit(at, { kind: 'setField', field, value })
    // Goes down by one even if the field exists already, so the count may be too low but not too
    // high. With room for 1, the first change waits and the second is sent directly, unless the
    // entry was read again in between.
    entry.room--
    entry.isChanged = true
    waiting.push([at, { kind: 'setField', field, value }])
    if (waiting.length === MOST_WAITING) settle()
  }

  /** A missing value is an empty text. */
  const text = (value: unknown): string => (value === undefined || value === null ? '' : toText(value))
  /** A list of cite keys, or just one. */
  const texts = (values: Iterable<unknown> | null | undefined): string[] | null => {
    // A text can be iterated too: without this, `ab` would become the keys `a` and `b`.
    if (typeof values === 'string') return [values]
    return values ? [...values].map(text) : null
  }

  class ScriptEntry {
    readonly #at: EntryAt
    constructor(documentId: string, id: string) {
      this.#at = [documentId, id]
    }

    get citeKey() {
      return read(this.#at).citeKey
    }
    get type() {
      return read(this.#at).type
    }
    field(name: unknown, inherit = false) {
      // With `inherit` the host is asked each time; otherwise the copy read ahead answers, by the
      // name in small letters, so `TITLE` and `title` are the same.
      if (inherit) return call('field', this.#at, text(name), true)
      const { texts } = read(this.#at)
      const key = text(name).toLowerCase()
      return hasOwn(texts, key) ? texts[key]! : ''
    }
    displayField(name: unknown, inherit = false) {
      return call('displayField', this.#at, text(name), !!inherit)
    }
    fieldNames() {
      return call('fieldNames', this.#at)
    }
    fields() {
      return call('fields', this.#at)
    }
    authors(field: unknown = 'Author', inherit = false) {
      return call('authors', this.#at, text(field), !!inherit)
    }
    attachments() {
      return call('attachments', this.#at)
    }
    toBibTeX() {
      return call('entryBibTeX', this.#at)
    }
    /**
     * `stringify` calls this, so logging or returning an entry gives its record; without it the
     * private member would leave `{}`.
     */
    toJSON() {
      return call('record', this.#at)
    }
    cslItem() {
      return call('cslItem', this.#at)
    }
    citation(options: CitationOptions & { style?: string } = {}) {
      return call('citation', this.#at, options)
    }

    setField(name: unknown, value?: unknown) {
      setField(this.#at, text(name), text(value))
      return this
    }
    removeField(name: unknown) {
      edit(this.#at, { kind: 'removeField', field: text(name) })
      return this
    }
    setType(type: unknown) {
      edit(this.#at, { kind: 'setType', entryType: text(type) })
      return this
    }
    setCiteKey(citeKey: unknown) {
      edit(this.#at, { kind: 'setCiteKey', citeKey: text(citeKey) })
      return this
    }
    generateCiteKey() {
      edit(this.#at, { kind: 'generateCiteKey' })
      return this.citeKey
    }
    attach(path: unknown) {
      call('attach', this.#at, text(path))
      return this
    }
    autoFile() {
      call('autoFile', this.#at)
      return this
    }
    delete() {
      edit(this.#at, { kind: 'deleteEntry' })
    }
  }

  type Predicate = (entry: ScriptEntry, index: number, entries: ScriptEntry[]) => unknown

  class ScriptDocument {
    readonly #id: string
    constructor(id: string) {
      this.#id = id
    }
    #entries(ids: string[]) {
      return ids.map(id => this.wrap(id))
    }
    #entry(id: string | undefined) {
      return id === undefined ? undefined : this.wrap(id)
    }

    get name() {
      return call('documentName', this.#id)
    }
    get path() {
      return call('documentPath', this.#id)
    }
    get modified() {
      return call('modified', this.#id)
    }
    count() {
      return call('count', this.#id)
    }
    entries() {
      return this.#entries(call('entries', this.#id))
    }
    wrap(id: unknown) {
      return new ScriptEntry(this.#id, text(id))
    }
    getById(id: unknown) {
      return this.#entry(call('byId', this.#id, text(id)))
    }
    getByCiteKey(citeKey: unknown) {
      return this.#entry(call('byCiteKey', this.#id, text(citeKey)))
    }
    get(key: unknown) {
      // A text that is both is taken as a cite key.
      return this.getByCiteKey(key) ?? this.getById(key)
    }
    find(predicate: Predicate) {
      return this.entries().find(predicate)
    }
    filter(predicate: Predicate) {
      return this.entries().filter(predicate)
    }
    search(query: unknown) {
      return this.#entries(call('search', this.#id, text(query)))
    }
    findDuplicates() {
      return call('duplicates', this.#id).map(ids => this.#entries(ids))
    }
    groups() {
      return call('groups', this.#id)
    }
    groupEntries(groupId: unknown) {
      return this.#entries(call('groupEntries', this.#id, text(groupId)))
    }
    macros() {
      return call('macros', this.#id)
    }
    setMacro(name: unknown, value?: unknown) {
      call('editDocument', this.#id, { kind: 'setMacro', name: text(name), value: text(value) })
    }
    removeMacro(name: unknown) {
      call('editDocument', this.#id, { kind: 'removeMacro', name: text(name) })
    }
    addEntry({ type, fields, citeKey }: { type?: unknown; fields?: Record<string, unknown>; citeKey?: unknown } = {}) {
      const given: [string, string][] = []
      // Does nothing if `fields` is missing. The values become texts here, so the number 1 arrives
      // as `1` and null as an empty text.
      for (const name in fields) given.push([name, text(fields[name])])
      return this.wrap(call('addEntry', this.#id, text(type), given, text(citeKey)))
    }
    import(bibtex: unknown) {
      return this.#entries(call('import', this.#id, text(bibtex)))
    }
    export(format: unknown, citeKeys?: Iterable<unknown>) {
      return call('export', this.#id, text(format), texts(citeKeys))
    }
    toBibTeX() {
      return call('documentBibTeX', this.#id)
    }
    save(path?: unknown) {
      call('save', this.#id, text(path))
    }
    bibliography(citeKeys?: Iterable<unknown>, options: CitationOptions & { style?: string } = {}) {
      return call('bibliography', this.#id, texts(citeKeys), options)
    }
    cite(citeKeys?: Iterable<unknown>, options: CitationOptions & { style?: string } = {}) {
      return call('cite', this.#id, texts(citeKeys), options)
    }
    transaction<T>(label: unknown, body: (document: ScriptDocument) => T): T {
      // Both calls settle what waits, so earlier changes stay outside the group and those of
      // `body` fall inside. `finally` closes it when `body` throws too. A body that returns a
      // promise has its group closed at that moment, not when the promise is done.
      call('beginGroup', this.#id, text(label))
      try {
        return body(this)
      } finally {
        call('endGroup')
      }
    }
  }

  type Hook = (change: { documentId: string }) => unknown
  // Functions can't go through JSON, so they stay here under the id that the host gave, and
  // `callHook` looks them up after the run has ended.
  const hooks: Record<number, Hook> = {}

  class ScriptApp {
    readonly name = 'Quireworks'
    get version() {
      return call('version')
    }
    get activeDocument() {
      return new ScriptDocument(call('activeDocument'))
    }
    documents() {
      return call('documents').map(id => new ScriptDocument(id))
    }
    document(id: unknown) {
      return new ScriptDocument(text(id))
    }
    citationStyles() {
      return call('citationStyles')
    }
    get io() {
      return freeze({
        readText: (path: unknown) => call('readText', text(path)),
        writeText: (path: unknown, content?: unknown) => call('writeText', text(path), text(content)),
        exists: (path: unknown) => call('exists', text(path)),
      })
    }
    fetch(url: unknown, { method, headers, body }: { method?: string; headers?: object; body?: unknown } = {}) {
      // Options that weren't given are left out altogether. A null body counts as none, and the
      // body 1 is sent as the text `1`.
      return call('fetch', text(url), {
        ...(method !== undefined && { method: text(method) }),
        ...(headers && { headers: { ...headers } as Record<string, string> }),
        ...(body !== undefined && body !== null && { body: text(body) }),
      })
    }
    onChange(hook: Hook) {
      if (typeof hook !== 'function') throw new ScriptError('onChange takes a function.')
      const id = call('addHook')
      hooks[id] = hook
      return () => call('removeHook', id)
    }
  }

  /** One argument of a `console` method. */
  const printed = (value: unknown): string => {
    // An error's message isn't enumerable, so `stringify` would make `{}` of it; as a text it
    // reads `TypeError: No.`
    if (typeof value !== 'object' || value === null || value instanceof ScriptError) return toText(value)
    try {
      return stringify(value) ?? toText(value)
    } catch {
      return toText(value)
    }
  }
  const log = (...values: unknown[]): void => call('log', values.map(printed).join(' '))

  Object.assign(globalThis, {
    quireworks: freeze(new ScriptApp()),
    console: freeze({ log, info: log, warn: log, error: log }),
  })

  /** A result as data: an entry becomes its record, a date its text. */
  const plain = (value: unknown): unknown => {
    // Item by item, so that one awkward item doesn't cost the whole list: `[entry, undefined, 2n]`
    // ends as the record, null and `2`.
    if (isArray(value)) return value.map(plain)
    if (typeof value === 'bigint') return toText(value)
    if (typeof value !== 'object' || value === null) return value
    try {
      return parse(stringify(value))
    } catch {
      return toText(value)
    }
  }
  // Reading a message or turning a value into text may run the script's own getters, which may
  // throw.
  const safely = (read: () => unknown): string => {
    try {
      return toText(read())
    } catch {
      return ''
    }
  }
  const failed = (thrown: unknown): string => {
    // Anything can be thrown: `throw 'No.'` gives the message `No.`, and null has no `stack` to
    // read, which `safely` absorbs.
    const message = safely(() => (thrown instanceof ScriptError ? thrown.message : thrown))
    return stringify({ error: message || 'Error', stack: safely(() => (thrown as Error).stack) })
  }
  const returned = (value: unknown): string => {
    let result: unknown
    try {
      result = plain(value)
    } catch {
      result = toText(value) // a list that contains itself
    }
    // JSON leaves out an undefined result and a function, so a script that returns nothing has no
    // `result` at all.
    return stringify({ result })
  }
  /** Answers what tells how it ended, to be called when all that waits for promises has run. */
  const end = (body: () => unknown): (() => string) => {
    ahead = {} // The library may have changed since the last run.
    let tell = returned
    let value: unknown
    const fail = (thrown: unknown) => {
      tell = failed
      value = thrown
    }
    try {
      value = body()
      if (value instanceof ScriptPromise) void value.then(kept => (value = kept), fail)
    } catch (thrown) {
      fail(thrown)
    }
    return () => {
      try {
        // Sends what still waits, also after a throw. If that fails, its error becomes the ending,
        // whatever the script itself came to.
        settle()
        return tell(value)
      } catch (thrown) {
        return failed(thrown)
      }
    }
  }
  return {
    run: end,
    // `void` drops what the hook answers, and an id without a function does nothing.
    callHook: (id: number, documentId: string) => end(() => void hooks[id]?.({ documentId })),
  }
}
