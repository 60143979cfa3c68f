// What the assistant's model is told and offered: the system text and the tools, each of which answers a text. Those that
// are marked `mutating` change the library; `agentTurn.ts` has the user approve every call of them first.

import type { ExportFormat } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { addEntry, findEntry, listEntries, readEntry, searchEntries, setField } from '../automation/entries.ts'
import type { DocumentStore } from '../store/documentStore.ts'

/**
 * The tool names and the meaning of a missing `citeKeys` are repeated here as plain text, so a
 * change to either in `AGENT_TOOLS` has to be made here as well.
 */
export const AGENT_SYSTEM_PROMPT = [
  'You are the Tomarel Assistant, embedded in a BibTeX reference manager.',
  'You help the user inspect and tidy their bibliography and write small scripts.',
  'Use the provided tools to read the open library; prefer reading before acting.',
  'For any change that affects MANY entries, ALWAYS use the bulk tools',
  '(regenerate_cite_keys, batch_set_field) in a single call — do NOT loop the',
  'per-entry tools (set_field, generate_cite_key) across the whole library; that is',
  'slow and wastes tokens. Omit the citeKeys argument to act on every entry.',
  "Mutating tools require the user's approval, which the app will ask for — explain",
  'what you intend (and roughly how many entries it affects) before calling them.',
  'Be concise. When you change the library, summarize exactly what changed.',
].join(' ')

/** The part of JSON Schema that the tools need. */
interface Schema {
  type: 'string' | 'array' | 'object'
  enum?: string[]
  items?: Schema
  properties?: Record<string, Schema>
  additionalProperties?: Schema
  required?: string[]
}

const TEXT: Schema = { type: 'string' }
const TEXTS: Schema = { type: 'array', items: TEXT }

/**
 * With no required names, the spread of `0` adds nothing, so the schema has no `required` member
 * at all instead of an empty list.
 */
const takes = (properties: Record<string, Schema>, ...required: string[]): Schema => ({
  type: 'object',
  properties,
  ...(required.length && { required }),
})

/** The members of all inputs. Each may be missing, whatever the schema says. */
export interface ToolInput {
  citeKey?: string
  citeKeys?: string[]
  query?: string
  format?: string
  field?: string
  value?: string
  type?: string
  fields?: Record<string, string>
}

/**
 * `run` may throw: `executeAgentTool` turns the failure into the answer. It gets its input after
 * `checkInput`, so the members that are present have the right kind, but any of them may be
 * missing.
 */
interface AgentTool {
  name: string
  description: string
  input_schema: Schema
  mutating: boolean
  run: (store: DocumentStore, documentId: string, input: ToolInput) => string
}

/** Every later message sends the answer again: a longer one would end the conversation. */
const LONGEST_ANSWER = 100_000
const LONGEST_EXPORT = 20_000
const KEYS_SHOWN = 25

/**
 * The limit counts UTF-16 units and leaves out the notice, so a text cut at 20,000 comes back with
 * 20,013. The cut can split a surrogate pair, which `executeAgentTool` mends afterwards.
 */
const cut = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length)}\n…(truncated)` : text

/** A line for each entry, as far as there is room. */
function listing<Entry>(entries: Entry[], lineOf: (entry: Entry) => string): string {
  const lines: string[] = []
  let length = 0
  for (const entry of entries) {
    const line = lineOf(entry)
    // The extra one is for the line break that `join` puts after the line.
    length += line.length + 1
    // Stopping at the first line that doesn't fit, even if a later one would, keeps the shown
    // entries an unbroken start of the list. The count of those left out then refers to its end.
    if (length > LONGEST_ANSWER) break
    lines.push(line)
  }
  const left = entries.length - lines.length
  // No entries give an empty string, which the callers replace with a text of their own through
  // `||`.
  return [...lines, ...(left ? [`…(${left} more entries left out)`] : [])].join('\n')
}

function requireName(field: string): void {
  // An input without `field` passes `checkInput` and reaches the tool as an empty string, so the
  // name has to be checked here, before the store is touched.
  if (!field.trim()) throw new Error('A field needs a name.')
}

export const AGENT_TOOLS: AgentTool[] = [
  {
    name: 'list_entries',
    description: 'List all entries in the open library as "citeKey — title (type, year)" lines.',
    input_schema: takes({}),
    mutating: false,
    run: (store, documentId) =>
      listing(
        listEntries(store, documentId),
        ({ citeKey, title, type, year }) =>
          `${citeKey} — ${title || '(untitled)'} (${type}${year === '' ? '' : `, ${year}`})`,
      ) || '(the library is empty)',
  },
  {
    name: 'get_entry',
    description: 'Get all fields of one entry by its cite key.',
    input_schema: takes({ citeKey: TEXT }, 'citeKey'),
    mutating: false,
    // A key that no entry has makes `readEntry` throw, and its message becomes the answer.
    run(store, documentId, { citeKey = '' }) {
      const entry = readEntry(store, documentId, citeKey)
      const fields = entry.fields.map(({ name, rawValue }) => `${name}: ${rawValue}`)
      return cut([`${entry.citeKey} [${entry.type}]`, ...fields].join('\n'), LONGEST_ANSWER)
    },
  },
  {
    name: 'search',
    description: 'Full-text/substring search the library; returns matching cite keys + titles.',
    input_schema: takes({ query: TEXT }, 'query'),
    mutating: false,
    run: (store, documentId, { query = '' }) =>
      listing(searchEntries(store, documentId, query), ({ citeKey, title }) => `${citeKey} — ${title}`) ||
      '(no matches)',
  },
  {
    name: 'find_duplicates',
    description: 'Find duplicate entries (identical cite keys or equivalent content).',
    input_schema: takes({}),
    mutating: false,
    run(store, documentId) {
      const { groups } = store.findDuplicates(documentId)
      const lines = groups.map(({ kind, entries }) => `${kind}: ${entries.map(({ citeKey }) => citeKey).join(', ')}`)
      // Without groups the joined text is empty, so the fallback answers.
      return cut(lines.join('\n'), LONGEST_ANSWER) || 'No duplicates found.'
    },
  },
  {
    name: 'export',
    description: 'Serialize the library (or a list of cite keys) to text.',
    input_schema: takes(
      { format: { type: 'string', enum: ['bibtex', 'ris', 'csv', 'html'] }, citeKeys: TEXTS },
      'format',
    ),
    mutating: false,
    run(store, documentId, { format, citeKeys }) {
      // A missing list stays `undefined` and means the whole library, while an empty one means no
      // entries. Unknown keys drop out: `['C', 'Nobody']` gives one id, and `['Nobody']` gives an
      // empty list, not `undefined`.
      const itemIds = citeKeys?.flatMap(citeKey => store.itemIdForCiteKey(documentId, citeKey) ?? [])
      // The cast proves nothing: `format` can be any text here, and it is the store that refuses
      // one it doesn't support, such as `rtf`.
      const text = store.exportText(documentId, format as ExportFormat, itemIds)
      return text.trim() ? cut(text, LONGEST_EXPORT) : '(no entries)'
    },
  },
  {
    name: 'set_field',
    description: 'Set (or clear, with an empty value) a field on an entry. MUTATES the library.',
    input_schema: takes({ citeKey: TEXT, field: TEXT, value: TEXT }, 'citeKey', 'field', 'value'),
    mutating: true,
    run(store, documentId, { citeKey = '', field = '', value = '' }) {
      requireName(field)
      // If this throws, the line below is not reached, so the model never reads of a change that
      // didn't happen.
      setField(store, documentId, citeKey, field, value)
      return `Set ${field} on ${citeKey}.`
    },
  },
  {
    name: 'add_entry',
    description: 'Add a new entry of the given BibTeX type with the given fields. MUTATES.',
    input_schema: takes({ type: TEXT, fields: { type: 'object', additionalProperties: TEXT } }, 'type', 'fields'),
    mutating: true,
    // The answer names the key that `addEntry` returns, so that the model can refer to the new
    // entry in later calls.
    run: (store, documentId, { type = 'misc', fields = {} }) =>
      `Added entry ${addEntry(store, documentId, type, fields)}.`,
  },
  {
    name: 'delete_entry',
    description: 'Delete the entry with the given cite key. MUTATES the library.',
    input_schema: takes({ citeKey: TEXT }, 'citeKey'),
    mutating: true,
    run(store, documentId, { citeKey = '' }) {
      // The store's commands take an item id, so the cite key has to be resolved first.
      const itemId = findEntry(store, documentId, citeKey)
      store.applyEdit({ documentId, command: { kind: 'deleteEntry', itemId } })
      return `Deleted ${citeKey}.`
    },
  },
  {
    name: 'generate_cite_key',
    description: "Regenerate one entry's cite key from the configured format. MUTATES.",
    input_schema: takes({ citeKey: TEXT }, 'citeKey'),
    mutating: true,
    run(store, documentId, { citeKey = '' }) {
      const itemId = findEntry(store, documentId, citeKey)
      const { detail } = store.applyEdit({ documentId, command: { kind: 'generateCiteKey', itemId } })
      // This relies on the store filling `detail` for a `generateCiteKey` command.
      return `Cite key is now ${detail!.citeKey}.`
    },
  },
  {
    name: 'regenerate_cite_keys',
    description:
      'Bulk-regenerate cite keys from the configured format for MANY entries in ONE call (omit `citeKeys` to do the WHOLE library). One approval, one undo step. Always prefer this over calling generate_cite_key once per entry. MUTATES.',
    input_schema: takes({ citeKeys: TEXTS }),
    mutating: true,
    run(store, documentId, { citeKeys }) {
      const { count, changes, crossrefUpdated } = store.agentRegenerateCiteKeys(documentId, citeKeys)
      if (!count) return 'No cite keys changed (they already match the configured format).'
      // The heading gives the full count even when the list is cut: 30 renamed keys show 25 lines
      // and an ellipsis. The crossref line comes after the cut, so it is never lost to it.
      return [
        `Regenerated ${count} cite key(s):`,
        ...changes.slice(0, KEYS_SHOWN).map(({ from, to }) => `${from} → ${to}`),
        ...(count > KEYS_SHOWN ? ['…'] : []),
        ...(crossrefUpdated ? [`Repointed ${crossrefUpdated} crossref reference(s) to the renamed entries.`] : []),
      ].join('\n')
    },
  },
  {
    name: 'batch_set_field',
    description:
      'Set (or clear, with an empty value) a field on MANY entries in ONE call (omit `citeKeys` to do the WHOLE library). One approval, one undo step. Always prefer this over calling set_field once per entry. MUTATES.',
    input_schema: takes({ field: TEXT, value: TEXT, citeKeys: TEXTS }, 'field'),
    mutating: true,
    // Only `field` is needed. A missing `value` counts as empty and clears the field, and a
    // missing `citeKeys` is handed on as `undefined`, which means every entry.
    run(store, documentId, { field = '', value = '', citeKeys }) {
      requireName(field)
      const { count } = store.agentBatchSetField(documentId, field, value, citeKeys)
      return `${value ? 'Set' : 'Cleared'} ${field} on ${count} ${count === 1 ? 'entry' : 'entries'}.`
    },
  },
]

/**
 * Names come from the model, and a `Map` finds only what was put in: `constructor` is an unknown
 * tool here, where a plain object would return an inherited member.
 */
const TOOLS = new Map(AGENT_TOOLS.map(tool => [tool.name, tool]))

/** The tools that change the library. */
export const MUTATING: ReadonlySet<string> = new Set(AGENT_TOOLS.filter(tool => tool.mutating).map(({ name }) => name))

/**
 * Fails for an input with a member that the tool doesn't know or of another kind: a single cite key where a list belongs
 * must not count as none, which means the whole library.
 */
export function checkInput(name: string, input: unknown): asserts input is ToolInput {
  // `required` isn't enforced: the defaults in each `run` stand in for missing members. An unknown
  // tool name passes without a check, so the caller has to deal with it first.
  const schema = TOOLS.get(name)?.input_schema
  if (!schema) return
  if (!isRecord(input)) throw new Error(`The input of ${name} must be an object.`)
  for (const [member, value] of Object.entries(input)) {
    // A misspelt member must not be ignored: `keys` in place of `citeKeys` would leave the list
    // missing and change the whole library. `hasOwn` keeps inherited names such as `constructor`
    // from counting as known.
    if (!Object.hasOwn(schema.properties!, member)) throw new Error(`${name} takes no “${member}”.`)
    const expected = schema.properties![member]!
    if (!fits(value, expected)) throw new Error(`“${member}” of ${name} must fit ${JSON.stringify(expected)}.`)
  }
}

/**
 * `typeof` also says `object` for null and for arrays, so both are ruled out by hand.
 */
const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Only the kind counts: the store knows more formats than the schema names. */
function fits(value: unknown, { type, items, additionalProperties }: Schema): boolean {
  // An empty list fits. `['c', 1]` doesn't, since every element is checked against `items`, which
  // an array schema therefore has to state.
  if (type === 'array') return Array.isArray(value) && value.every(element => fits(element, items!))
  // An object nested in an input needs `additionalProperties` in its schema, or the check of its
  // values would throw. The outermost object doesn't come through here, as `checkInput` goes
  // through its members itself.
  if (type === 'object') return isRecord(value) && Object.values(value).every(each => fits(each, additionalProperties!))
  return typeof value === 'string'
}

/** Runs a tool on a document. It never fails: the model reads what went wrong. */
export function executeAgentTool(store: DocumentStore, documentId: string, name: string, input: unknown): string {
  try {
    const tool = TOOLS.get(name)
    if (!tool) return `Unknown tool: ${name}`
    // The check has to come before `run`, so that a refused input changes nothing. It also narrows
    // `input` to the type that `run` takes.
    checkInput(name, input)
    // A text cut within a character would make the service refuse the whole conversation.
    return tool.run(store, documentId, input).toWellFormed()
  } catch (failure) {
    return messageOf(failure)
  }
}
