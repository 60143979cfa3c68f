// Reads the text of a `.bib` file. What the syntax leaves open, `syntax.ts` settles; here its blocks become a library.

import { createBibItem } from '../model/item.ts'
import type { BibItem } from '../model/item.ts'
import { sharedTypeManager } from '../model/types.ts'
import { MacroResolver } from '../model/values.ts'
import type { FieldValue } from '../model/values.ts'
import { balanceBraces } from '../tex/tex.ts'
import { decodeTmrlFile, isTmrlFileBlob, TMRL_FILE_RE, tmrlFileKey } from './attachment.ts'
import type { TmrlFilePlist } from './attachment.ts'
import { groupKindForCommentText, parseGroup } from './plist.ts'
import type { GroupRecord } from './plist.ts'
import { parseAssignments, parseCiteKey, scanBlocks } from './syntax.ts'
import type { Block } from './syntax.ts'

/** A `.bib` file in memory. Its owner changes it in place. */
export interface BibLibrary {
  /** In the order of the file. */
  items: BibItem[]
  /** The document tier; its parent holds the file's `@string` macros. */
  macroResolver: MacroResolver
  /** `@preamble` and `@comment` blocks, whole. */
  preambles: string[]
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

/** Throws for macros that are part of their own definition and for damaged group records, and for nothing else. */
export function parse(text: string): BibLibrary {
  const source = text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text
  const library: BibLibrary = {
    items: [],
    macroResolver: MacroResolver.createStandardStack(),
    preambles: [],
    groups: [],
    header: captureHeader(source),
    tmrlFiles: new Map(),
  }
  const fieldNames = new Map<string, string>()
  for (const block of scanBlocks(source)) {
    const handle = HANDLERS.get(block.type) ?? handleEntry
    handle(library, block, fieldNames)
  }
  return library
}

function captureHeader(text: string): BibHeader {
  const header: BibHeader = {}
  const line = /%%[^\S\n]*(Created for|Saved with string encoding) ([^\n]*)/y
  for (let at = text.indexOf('%%'); at !== -1; at = text.indexOf('%%', at + 2)) {
    if (at > 0 && text[at - 1] !== '\n') continue
    line.lastIndex = at
    const [, label, value] = line.exec(text) ?? []
    if (label === 'Created for') header.createdFor ??= value
    else if (label) header.savedEncoding ??= value
  }
  return header
}

type BlockHandler = (library: BibLibrary, block: Block, fieldNames: Map<string, string>) => void

const HANDLERS = new Map<string, BlockHandler>([
  ['string', handleString],
  ['preamble', handlePreamble],
  ['comment', handleComment],
  ['tomarel_info', handleDocumentInfo],
])

function handleString({ macroResolver }: BibLibrary, { segments }: Block): void {
  for (const [name, value] of parseAssignments(segments)) macroResolver.parent?.define(name, value)
}

function handlePreamble({ preambles }: BibLibrary, { body }: Block): void {
  preambles.push(`@preamble{${balanceBraces(body.trim())}}`)
}

function handleComment({ groups, preambles }: BibLibrary, { body }: Block): void {
  const kind = groupKindForCommentText(body.trimStart())
  const start = body.indexOf('{')
  const end = body.lastIndexOf('}')
  if (kind && start !== -1 && start < end) groups.push(parseGroup(kind, body.slice(start + 1, end)))
  // Groups that break off stay as text. With a pair of braces they would be taken for groups again, and refused.
  else preambles.push(`@comment{${kind ? body.replace(/[{}]/g, '') : balanceBraces(body)}}`)
}

/** What stands before the first comma is a label, whatever it says. */
function handleDocumentInfo(library: BibLibrary, { segments }: Block): void {
  library.documentInfo = parseAssignments(segments, 1).map(([key, value]) => ({ key, value }))
}

function handleEntry(library: BibLibrary, { type, segments }: Block, fieldNames: Map<string, string>): void {
  const { items, macroResolver, tmrlFiles } = library
  const fields = parseAssignments(segments, 1)
  for (const field of fields) {
    const [written] = field
    let name = fieldNames.get(written)
    if (name === undefined) fieldNames.set(written, (name = canonicalFieldName(written)))
    field[0] = name
  }
  const item = createBibItem({ citeKey: parseCiteKey(segments[0]!), type, fields, macroResolver }, sharedTypeManager)
  items.push(item)
  for (const [name, value] of fields) {
    if (typeof value !== 'string' || !isTmrlFileBlob(value) || !TMRL_FILE_RE.test(name)) continue
    const record = value === item.rawValueOfField(name) && decodeTmrlFile(value)
    if (record) tmrlFiles.set(tmrlFileKey(item.id, name), record)
  }
}

/** `date-added` → `Date-Added`: how the fields of a file are named. */
export function canonicalFieldName(name: string): string {
  return name.toLowerCase().replace(/[^\s-]+/g, capWord)
}

export function capWord(word: string): string {
  const first = word.charAt(0)
  const capital = first.toUpperCase()
  // Not every letter comes back from its capital: "ß" would be "ss" in the next file.
  return (capital.toLowerCase() === first.toLowerCase() ? capital : first) + word.slice(1).toLowerCase()
}
