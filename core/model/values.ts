// What a field or an `@string` macro of a library holds: plain text, or BibTeX's concatenation `{text} # 12 # macro`.
// Values stay as they are written in the file, TeX included. Macros live in three tiers, the months, the file's own
// and the document's; a record expands its values from the last one down.

export type FieldValue = string | ComplexValue

/** The pieces in the order of the source, never none. */
export type ComplexValue = readonly ValueNode[]

export interface ValueNode {
  readonly type: 'string' | 'number' | 'macro'
  readonly value: string
}

export const stringNode = (text: string): ValueNode => ({ type: 'string', value: text })
export const numberNode = (digits: string): ValueNode => ({ type: 'number', value: digits })
export const macroNode = (name: string): ValueNode => ({ type: 'macro', value: name })

export function complexValue(nodes: readonly ValueNode[]): ComplexValue {
  if (nodes.length === 0) throw new Error('complexValue requires at least one node')
  return Object.freeze(nodes.slice())
}

export function isComplex(value: FieldValue): value is ComplexValue {
  return typeof value !== 'string'
}

/** A lone piece of text or a lone number is plain text; a lone macro stays a reference. */
export function normalizeValue(value: FieldValue): FieldValue {
  if (typeof value === 'string' || value.length > 1) return value
  const [node] = value
  return node && node.type !== 'macro' ? node.value : value
}

/** The value with other texts between its macros and numbers. `place` is 0 for one that begins the value. */
export function changeTexts(value: FieldValue, change: (text: string, place: number) => string): FieldValue {
  if (!isComplex(value)) return change(value, 0)
  const changed = value.map((node, place) => (node.type === 'string' ? stringNode(change(node.value, place)) : node))
  return normalizeValue(changed)
}

/** Compares what is written, not what it expands to. */
export function valuesEqual(a: FieldValue, b: FieldValue): boolean {
  if (!isComplex(a) || !isComplex(b)) return a === b
  return a.length === b.length && a.every((node, i) => node.type === b[i]?.type && node.value === b[i].value)
}

/** The value as BibTeX source. Escapes nothing and balances no braces. */
export function complexValueToBibTeX(value: FieldValue): string {
  if (!isComplex(value)) return `{${value}}`
  return value.map(node => (node.type === 'string' ? `{${node.value}}` : node.value)).join(' # ')
}

/** Where an expansion finds its macros; letter case does not count. */
export interface MacroLookup {
  definitionOf(name: string): FieldValue | undefined
}

/** How deep references may nest while one value expands. */
const MAX_MACRO_DEPTH = 256
/** Definitions that double each other grow without end: past these bounds a macro stands for its name. */
const MAX_REFERENCES = 10_000
const MAX_EXPANDED_LENGTH = 1_000_000

/** The value as text. A macro that is unknown, or that is part of its own definition, stands for its name. */
export function expandComplexValue(value: FieldValue, lookup: MacroLookup): string {
  if (!isComplex(value)) return value
  let text = ''
  let references = 0
  const active = new Set<string>()

  const append = (nodes: ComplexValue): void => {
    for (const node of nodes) {
      if (node.type !== 'macro') {
        text += node.value
        continue
      }
      const key = node.value.toLowerCase()
      const stopped =
        active.has(key) ||
        active.size >= MAX_MACRO_DEPTH ||
        references >= MAX_REFERENCES ||
        text.length >= MAX_EXPANDED_LENGTH
      const definition = stopped ? undefined : lookup.definitionOf(node.value)
      references++
      if (definition === undefined) {
        text += node.value
      } else if (!isComplex(definition)) {
        text += definition
      } else {
        active.add(key)
        append(definition)
        active.delete(key)
      }
    }
  }
  append(value)
  return text
}

export const MONTH_KEYS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']

export const ENGLISH_MONTHS: readonly string[] = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
]

/** The full names of the months, January first; English ones where the locale gives none. */
function monthNames(locale: string): readonly string[] {
  if (locale === 'en-US') return ENGLISH_MONTHS
  try {
    const format = new Intl.DateTimeFormat(locale, { month: 'long', timeZone: 'UTC' })
    const names = MONTH_KEYS.map((_, month) => format.format(Date.UTC(2001, month, 15)))
    return names.every(Boolean) ? names : ENGLISH_MONTHS
  } catch {
    return ENGLISH_MONTHS
  }
}

/** The macros that every library knows: `jan` to `dec`. */
function buildMonthMacros(locale = 'en-US'): Map<string, string> {
  const names = monthNames(locale)
  return new Map(MONTH_KEYS.map((key, month) => [key, names[month] ?? key]))
}

/** Tells its listeners, in the order in which they came, of each event, within the call that caused it. */
export class Emitter<Event> {
  // Replaced, never changed in place: a delivery goes on with the list that it began with.
  #listeners: readonly ((event: Event) => void)[] = []

  get listenerCount(): number {
    return this.#listeners.length
  }

  /** Answers how to remove the listener again. */
  subscribe(listener: (event: Event) => void): () => void {
    if (!this.#listeners.includes(listener)) this.#listeners = [...this.#listeners, listener]
    return () => this.unsubscribe(listener)
  }

  unsubscribe(listener: (event: Event) => void): void {
    this.#listeners = this.#listeners.filter(other => other !== listener)
  }

  clear(): void {
    this.#listeners = []
  }

  /** A listener that fails neither keeps the event from the others nor reaches the caller. */
  emit(event: Event): void {
    for (const listener of this.#listeners) {
      try {
        listener(event)
      } catch (error) {
        console.error('[events] listener threw; continuing', error)
      }
    }
  }
}

export interface MacroDefinition {
  /** In the letter case of the latest definition. */
  readonly name: string
  readonly value: FieldValue
}

export type MacroTier = 'global' | 'file' | 'document'

export type MacroChange = { readonly resolver: MacroResolver } & (
  | { readonly type: 'add'; readonly macro: string; readonly newValue: FieldValue }
  | { readonly type: 'change'; readonly macro: string; readonly oldValue: FieldValue; readonly newValue: FieldValue }
  | { readonly type: 'remove'; readonly macro: string; readonly oldValue: FieldValue }
  | {
      readonly type: 'rename'
      readonly oldMacro: string
      readonly newMacro: string
      readonly oldValue: FieldValue
      readonly newValue: FieldValue
    }
  | { readonly type: 'set' }
)

/** One tier of macros. What it does not define is sought in its parent. */
export class MacroResolver implements MacroLookup {
  readonly tier: MacroTier
  readonly parent: MacroResolver | undefined
  /** By lower-cased name, in the order in which they were defined. */
  readonly #definitions = new Map<string, MacroDefinition>()
  /** The macros that some definition of this tier refers to, or once did. */
  readonly #used = new Set<string>()
  readonly #changes = new Emitter<MacroChange>()
  #modification = 0

  constructor(tier: MacroTier = 'document', parent?: MacroResolver) {
    this.tier = tier
    this.parent = parent
  }

  /** The months, the file's macros and the document's, each the parent of the next. Answers the last. */
  static createStandardStack(locale?: string): MacroResolver {
    const months = new MacroResolver('global')
    for (const [name, month] of buildMonthMacros(locale)) months.defineSilently(name, month)
    return new MacroResolver('document', new MacroResolver('file', months))
  }

  /** Grows with every change of this tier. */
  get modification(): number {
    return this.#modification
  }

  subscribe(listener: (change: MacroChange) => void): () => void {
    return this.#changes.subscribe(listener)
  }

  /** Throws when the macro would be part of its own definition. */
  define(name: string, value: FieldValue): void {
    const key = name.toLowerCase()
    if (this.wouldCycle(key, value)) throw new Error(`Defining macro "${name}" would create a cycle`)
    const old = this.#definitions.get(key)
    this.defineSilently(name, value)
    this.#changed(
      old
        ? { type: 'change', resolver: this, macro: name, oldValue: old.value, newValue: value }
        : { type: 'add', resolver: this, macro: name, newValue: value },
    )
  }

  /** For the macros that a tier is born with. */
  defineSilently(name: string, value: FieldValue): void {
    this.#definitions.set(name.toLowerCase(), { name, value })
    for (const used of macrosIn(value)) this.#used.add(used)
  }

  undefine(name: string): void {
    const key = name.toLowerCase()
    const old = this.#definitions.get(key)
    if (!old) return
    this.#definitions.delete(key)
    this.#changed({ type: 'remove', resolver: this, macro: old.name, oldValue: old.value })
  }

  /** References to the old name stay as they are. */
  rename(oldName: string, newName: string): void {
    const oldKey = oldName.toLowerCase()
    const newKey = newName.toLowerCase()
    const old = this.#definitions.get(oldKey)
    if (!old) throw new Error(`Macro "${oldName}" is not defined`)
    if (newKey !== oldKey && this.#definitions.has(newKey)) throw new Error(`Macro "${newName}" already exists`)
    this.#definitions.delete(oldKey)
    this.#definitions.set(newKey, { name: newName, value: old.value })
    this.#changed({
      type: 'rename',
      resolver: this,
      oldMacro: oldName,
      newMacro: newName,
      oldValue: old.value,
      newValue: old.value,
    })
  }

  /** Replaces all macros of this tier. Looks for no cycles. */
  setAll(entries: Iterable<readonly [string, FieldValue]>): void {
    const definitions = [...entries]
    this.#definitions.clear()
    for (const [name, value] of definitions) this.defineSilently(name, value)
    this.#changed({ type: 'set', resolver: this })
  }

  definitionOf(name: string): FieldValue | undefined {
    const key = name.toLowerCase()
    return this.#definitions.get(key)?.value ?? this.parent?.definitionOf(key)
  }

  isDefined(name: string): boolean {
    return this.definitionOf(name) !== undefined
  }

  isDefinedLocally(name: string): boolean {
    return this.#definitions.has(name.toLowerCase())
  }

  /** The macro as text. */
  resolve(name: string): string | undefined {
    const definition = this.definitionOf(name)
    return definition === undefined ? undefined : this.expand(definition)
  }

  expand(value: FieldValue): string {
    return expandComplexValue(value, this)
  }

  localMacroNames(): string[] {
    return Array.from(this.#definitions.values(), definition => definition.name)
  }

  /** Alphabetical, but each macro after those of this tier that it uses, so that a reader knows them in time. */
  orderedLocalDefinitions(): MacroDefinition[] {
    const ordered: MacroDefinition[] = []
    const seen = new Set<string>()
    // Each step waits for what it still uses; a stack, for chains may be longer than calls can nest.
    const waiting: { readonly definition: MacroDefinition; readonly uses: string[] }[] = []
    const visit = (key: string): void => {
      const definition = this.#definitions.get(key)
      if (!definition || seen.has(key)) return
      seen.add(key)
      waiting.push({ definition, uses: macrosIn(definition.value).reverse() })
    }
    for (const key of [...this.#definitions.keys()].sort()) {
      visit(key)
      for (let step = waiting.at(-1); step; step = waiting.at(-1)) {
        const used = step.uses.pop()
        if (used !== undefined) {
          visit(used)
        } else {
          waiting.pop()
          ordered.push(step.definition)
        }
      }
    }
    return ordered
  }

  /** Would a macro with this lower-cased name and this value be part of its own definition within this tier? */
  wouldCycle(key: string, value: FieldValue): boolean {
    const pending = macrosIn(value)
    // Only a macro that others use can close a longer circle; long chains are defined bottom up.
    if (!this.#used.has(key)) return pending.includes(key)
    // Nor does one that uses nothing new, as when a chain stands in the file twice.
    const usedBefore = new Set(macrosIn(this.#definitions.get(key)?.value ?? ''))
    if (pending.every(name => usedBefore.has(name))) return false
    const seen = new Set<string>()
    for (let name = pending.pop(); name !== undefined; name = pending.pop()) {
      if (name === key) return true
      if (seen.has(name)) continue
      seen.add(name)
      for (const used of macrosIn(this.#definitions.get(name)?.value ?? '')) pending.push(used)
    }
    return false
  }

  #changed(change: MacroChange): void {
    this.#modification++
    this.#changes.emit(change)
  }
}

/** The lower-cased names of the macros that a value refers to. */
export function macrosIn(value: FieldValue): string[] {
  if (!isComplex(value)) return []
  return value.filter(node => node.type === 'macro').map(node => node.value.toLowerCase())
}
