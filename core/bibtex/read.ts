// Reads the text of a `.bib` file. What the syntax leaves open, `syntax.ts` settles; here its blocks become a library.

import { createBibItem, isEmptyValue } from '../model/item.ts'
import type { BibItem } from '../model/item.ts'
import { sharedTypeManager } from '../model/types.ts'
import {
  changeTexts,
  complexValueToBibTeX,
  isComplex,
  MacroResolver,
  macrosIn,
  normalizeValue,
  stringNode,
} from '../model/values.ts'
import type { FieldValue, ValueNode } from '../model/values.ts'
import { unescapeNote } from '../tex/notes.ts'
import { balanceBraces } from '../tex/braces.ts'
import { decodeTmrlFile, isTmrlFileBlob, TMRL_FILE_RE, tmrlFileKey } from './attachment.ts'
import type { TmrlFilePlist } from './attachment.ts'
import { groupKindForCommentText, parseGroup } from './plist.ts'
import type { GroupRecord } from './plist.ts'
import { parseAssignments, parseEntry, preambleValue, scanBlocks } from './syntax.ts'
import type { Assignment, Block } from './syntax.ts'

/** A `.bib` file in memory. Its owner changes it in place. */
export interface BibLibrary {
  /** In the order of the file. */
  items: BibItem[]
  /** The document tier; its parent holds the file's `@string` macros. */
  macroResolver: MacroResolver
  /** `@preamble` and `@comment` blocks, whole, and the text that opens the file or stands before such blocks. */
  preambles: string[]
  /** The text that follows the last entry. */
  ending?: string
  documentInfo?: DocumentInfo[]
  groups: GroupRecord[]
  header: BibHeader
  /** The records of attached files, by `tmrlFileKey`. */
  tmrlFiles: Map<string, TmrlFilePlist>
}

export interface DocumentInfo {
  key: string
  value: FieldValue
}

/** The two header lines that are kept. */
export interface BibHeader {
  createdFor?: string
  savedEncoding?: string
}

/**
 * Throws for macros that are part of their own definition and for damaged group records, and for nothing else. Text that
 * the program wrote itself `isWhole`: nothing in it is taken for damage.
 */
export const parse = (text: string, isWhole = false): BibLibrary => finished(parseInSteps(text, isWhole))

/** Goes through all steps at once. */
export function finished<T>(steps: Generator<void, T>): T {
  let step = steps.next()
  while (!step.done) step = steps.next()
  return step.value
}

/** Pauses every few milliseconds, so that others may have their turn. */
export function* parseInSteps(text: string, isWhole = false): Generator<void, BibLibrary> {
  const source = text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text
  const library: BibLibrary = {
    items: [],
    macroResolver: MacroResolver.createStandardStack(),
    preambles: [],
    groups: [],
    header: {},
    tmrlFiles: new Map(),
  }
  const { items, preambles } = library
  const fieldNames = new Map<string, string>()
  const macroUsers: MacroUsers = { byMacro: new Map(), entries: 0 }
  /** Places among the preambles of the texts that followed the last entry so far. */
  const following = new Set<number>()
  let opensFile = true
  for (const block of scanBlocks(source, isWhole)) {
    const text = textOf(block, library.header)
    const handle = HANDLERS.get(block.type)
    if (!handle) following.clear()
    const goesWithEntry = !handle && !opensFile
    if (text && !goesWithEntry) {
      if (handle && items.length) following.add(preambles.length)
      preambles.push(text.trimEnd())
    }
    if (handle) {
      handle(library, block, macroUsers)
    } else {
      const item = readEntry(library, block, fieldNames)
      if (goesWithEntry) item.comment = text
      items.push(item)
    }
    opensFile = false
    if (items.length % 500 === 499) yield
  }
  if (following.size) {
    library.preambles = preambles.filter((_, place) => !following.has(place))
    library.ending = preambles.filter((_, place) => following.has(place)).join('\n')
  }
  return library
}

/** The lines that begin every file of this program. Two of them say something that is kept. */
const HEADER_LINES =
  /^%% This BibTeX bibliography file was created using Tomarel\.(?:\n%% https?:.*)?\n?|^%%[^\S\n]*(Created for|Saved with string encoding) (.*)\n?/gm

/** What people wrote before a block, and in it outside of its values. Ends with a line break, or with an empty line. */
function textOf({ before, comments }: Block, header: BibHeader): string {
  if (!comments.length && !/\S/.test(before)) return ''
  const above = before.trimEnd()
  // A heading stays parted from the entry, whatever is written in that.
  const gap = before.slice(above.length).split('\n').length > 2 ? '\n' : ''
  const written = comments.length ? [above + gap, ...comments, ''].join('\n') : before
  const text = written.replace(HEADER_LINES, (_, label?: string, value?: string) => {
    if (label === 'Created for') header.createdFor ??= value
    else if (label) header.savedEncoding ??= value
    return ''
  })
  const lines = text.trimEnd()
  const endsWithEmptyLine = text.slice(lines.length).split('\n').length > 2
  return lines && lines.replace(/^\s*\n/, '') + (endsWithEmptyLine ? '\n\n' : '\n')
}

/** Whether the text can be a library: there is a block in it, or nothing but "%" lines. */
export function isBibText(text: string): boolean {
  const [first] = scanBlocks(text)
  return !!first?.type || !/^[^\S\n\r\u2028\u2029]*[^%\s]/m.test(text)
}

/**
 * The entries and macros whose values refer to a macro so far, by its lower-cased name. Few files define a macro twice,
 * so entries are noted when that happens: `entries` tells how many are.
 */
interface MacroUsers {
  byMacro: Map<string, Set<BibItem | string>>
  entries: number
}

type BlockHandler = (library: BibLibrary, block: Block, macroUsers: MacroUsers) => void

/** Blocks of all other types are entries. */
const HANDLERS = new Map<string, BlockHandler>([
  ['string', handleString],
  ['preamble', handlePreamble],
  ['comment', handleComment],
  ['tomarel_info', handleDocumentInfo],
  // The end of the file.
  ['', () => {}],
])

/**
 * In BibTeX a definition counts for what follows it, but a library has one for each macro. At another one, which may use
 * the old one, what stands before it keeps the old text.
 */
function handleString(library: BibLibrary, { segments }: Block, macroUsers: MacroUsers): void {
  const macros = library.macroResolver.parent!
  for (const [name, written] of parseAssignments(segments)) {
    const key = name.toLowerCase()
    let value = written
    if (macros.isDefinedLocally(key)) {
      const old = macros.definitionOf(key)!
      const text = macros.expand(old)
      const isSame = macros.expand(written) === text
      if (!isSame) keepText(library, key, text, macroUsers)
      value = isSame ? old : withText(written, key, text)
    }
    macros.define(name, value)
    noteMacros(macroUsers, value, name)
  }
}

function noteMacros({ byMacro }: MacroUsers, value: FieldValue, user: BibItem | string): void {
  for (const macro of macrosIn(value)) {
    const users = byMacro.get(macro)
    if (users) users.add(user)
    else byMacro.set(macro, new Set([user]))
  }
}

/** Puts its text in the place of a macro, wherever it was used so far. */
function keepText(library: BibLibrary, macro: string, text: string, macroUsers: MacroUsers): void {
  const { items, macroResolver, preambles } = library
  const macros = macroResolver.parent!
  for (; macroUsers.entries < items.length; macroUsers.entries++) {
    const item = items[macroUsers.entries]!
    for (const name of item.fieldNames()) noteMacros(macroUsers, item.rawValueOfField(name)!, item)
  }
  for (const user of macroUsers.byMacro.get(macro) ?? []) {
    if (typeof user === 'string') macros.define(user, withText(macros.definitionOf(user)!, macro, text))
    else for (const name of user.fieldNames()) user.setField(name, withText(user.rawValueOfField(name)!, macro, text))
  }
  macroUsers.byMacro.delete(macro)
  preambles.forEach((block, i) => {
    const value = preambleValue(block)
    if (!macrosIn(value).includes(macro)) return
    preambles[i] = `@preamble{${complexValueToBibTeX(withText(value, macro, text))}}`
  })
}

function withText(value: FieldValue, macro: string, text: string): FieldValue {
  if (!isComplex(value)) return value
  const isMacro = ({ type, value: name }: ValueNode) => type === 'macro' && name.toLowerCase() === macro
  return normalizeValue(value.map(node => (isMacro(node) ? stringNode(text) : node)))
}

function handlePreamble({ preambles }: BibLibrary, { body }: Block): void {
  preambles.push(`@preamble{${balanceBraces(body.trim())}}`)
}

function handleComment({ groups, preambles }: BibLibrary, { body }: Block): void {
  const kind = groupKindForCommentText(body.trimStart())
  const start = body.indexOf('{')
  const end = body.lastIndexOf('}')
  const isWhole = start !== -1 && start < end && !/\S/.test(body.slice(end + 1))
  if (kind && isWhole) groups.push(parseGroup(kind, body.slice(start + 1, end)))
  // Groups that break off stay as text. With a pair of braces they would be taken for groups again, and refused.
  else preambles.push(`@comment{${kind ? body.replace(/[{}]/g, '') : balanceBraces(body)}}`)
}

/** What stands before the first comma is a label, whatever it says. */
function handleDocumentInfo(library: BibLibrary, { segments }: Block): void {
  library.documentInfo = parseAssignments(segments, 1).map(([key, value]) => ({ key, value }))
}

function readEntry(library: BibLibrary, { type, segments }: Block, fieldNames: Map<string, string>): BibItem {
  const { macroResolver, tmrlFiles } = library
  const { citeKey, fields } = parseEntry(segments)
  for (const field of fields) {
    const [written] = field
    let name = fieldNames.get(written)
    if (name === undefined) fieldNames.set(written, (name = canonicalFieldName(written)))
    field[0] = name
    if (sharedTypeManager.isNoteField(name)) field[1] = changeTexts(field[1], unescapeNote)
  }
  const all = withRepeated(fields)
  const item = createBibItem({ citeKey, type, fields: all, macroResolver }, sharedTypeManager)
  for (const [name, value] of all) {
    if (isComplex(value) || !isTmrlFileBlob(value) || !TMRL_FILE_RE.test(name)) continue
    const record = decodeTmrlFile(value)
    if (record) tmrlFiles.set(tmrlFileKey(item.id, name), record)
  }
  return item
}

/** Of a field that is there twice the last value counts. Others stay under names of their own: `Note-2`, `Note-3`. */
function withRepeated(fields: readonly Assignment[]): Iterable<Assignment> {
  const all = new Map(fields)
  if (all.size === fields.length) return fields
  const written = ([name, value]: Assignment) => `${name} = ${complexValueToBibTeX(value)}`
  const kept = new Set(Array.from(all, written))
  const numbers = new Map<string, number>()
  for (const field of fields) {
    const [name, value] = field
    if (isEmptyValue(value) || kept.has(written(field))) continue
    kept.add(written(field))
    const stem = name.replace(/-\d+$/, '')
    let number = numbers.get(stem) ?? 2
    while (all.has(`${stem}-${number}`)) number++
    all.set(`${stem}-${number}`, value)
    numbers.set(stem, number)
  }
  return all
}

/** `date-added` → `Date-Added`: how the fields of a file are named. */
export function canonicalFieldName(name: string): string {
  return name.toLowerCase().replace(/[^\s-]+/g, capWord)
}

function capWord(word: string): string {
  const first = word.charAt(0)
  const capital = first.toUpperCase()
  // Not every letter comes back from its capital: "ß" would be "ss" in the next file.
  return (capital.toLowerCase() === first.toLowerCase() ? capital : first) + word.slice(1).toLowerCase()
}
