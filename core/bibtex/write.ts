// Writes a library as the text of a `.bib` file. Reading that text gives the same library, and writing it once more the
// same text. The order is fixed: header, preambles and comments, document information, macros, preambles that use one,
// entries, groups.
//
// An entry's text depends on the entry, its attached files and the field-type settings alone, so whoever writes often
// can keep `serializeEntry`'s answers and join them between the parts of `serializeAround`.

import type { BibItem } from '../model/item.ts'
import { sharedTypeManager } from '../model/types.ts'
import type { TypeManager } from '../model/types.ts'
import { changeTexts, complexValueToBibTeX, isComplex, macrosIn } from '../model/values.ts'
import type { FieldValue, MacroDefinition, MacroResolver } from '../model/values.ts'
import { RESERVED_TYPES } from '../shared/entryTypes.ts'
import { escapeNote } from '../tex/notes.ts'
import { balanceBraces } from '../tex/braces.ts'
import { texify, texifyDotless } from '../tex/texify.ts'
import { encodeTmrlFile, TMRL_FILE_RE, tmrlFileKey } from './attachment.ts'
import type { TmrlFilePlist } from './attachment.ts'
import { GROUP_ORDER, serializeGroup } from './plist.ts'
import type { GroupRecord } from './plist.ts'
import type { BibLibrary, DocumentInfo } from './read.ts'
import { preambleValue, scanBlocks } from './syntax.ts'

const TEMPLATE = `%% This BibTeX bibliography file was created using Tomarel.
%% https://quireworks.invalid
`

/** BibTeX itself gives up at 98 fields. */
export const MAX_FIELDS = 97

/** What stands between two entries. */
export const ENTRY_SEPARATOR = '\n\n'

/** The whole file. Throws for an entry with more than `maxFields` fields. */
export function serialize(library: BibLibrary, maxFields = MAX_FIELDS): string {
  const entries = library.items.map(item => item.comment + serializeEntry(item, library.tmrlFiles, maxFields))
  return joinFile(serializeAround(library), entries)
}

/** In one go: what is added to a long text copies it once more. */
export function joinFile({ front, head, ending, tail }: Surroundings, entries: readonly string[]): string {
  const texts = [...entries]
  texts[0] = front + head + (texts[0] ?? '')
  texts[texts.length - 1] += ending + tail
  return texts.join(ENTRY_SEPARATOR)
}

/** What stands around the entries of a file. In front and at the end it is what people wrote, and the header. */
export interface Surroundings {
  front: string
  /** Document information, macros, and the preambles that use them. */
  head: string
  ending: string
  /** Groups. */
  tail: string
}

/** Nothing at all for an empty library. */
export function serializeAround(library: BibLibrary): Surroundings {
  const { documentInfo, macroResolver, items, ending } = library
  const [preambles, latePreambles] = splitPreambles(library)
  const frontMatter = preambles.join('\n')
  const hasFrontMatter = frontMatter.trim() !== ''
  const information = documentInfo?.length ? buildDocumentInfo(documentInfo) : ''
  const macros = buildMacroString(macroResolver) + latePreambles.map(block => `\n${block}\n`).join('')
  const groups = GROUP_ORDER.flatMap(kind => library.groups.filter(group => group.kind === kind && groupHasData(group)))
  if (!hasFrontMatter && !information && !macros && !items.length && !ending && !groups.length) {
    return { front: '', head: '', ending: '', tail: '' }
  }

  const followsFrontMatter = hasFrontMatter && !information && !macros
  return {
    front: buildHeader(library) + (hasFrontMatter ? `${frontMatter}\n\n` : ''),
    head: information + macros + (items.length && !followsFrontMatter ? ENTRY_SEPARATOR : ''),
    ending: ending ? `\n\n${ending}` : '',
    tail: `${groups.map(serializeGroup).join('')}\n`,
  }
}

/** A preamble that uses a macro comes after it, and so do the preambles after that one: LaTeX reads them in order. */
function splitPreambles({ preambles, macroResolver: { parent } }: BibLibrary): [early: string[], late: string[]] {
  const usesMacro = (block: string) => macrosIn(preambleValue(block)).some(name => parent?.isDefinedLocally(name))
  const first = preambles.findIndex(usesMacro)
  const isLate = (block: string, place: number) => first !== -1 && place >= first && block.startsWith('@preamble{')
  return [preambles.filter((block, place) => !isLate(block, place)), preambles.filter(isLate)]
}

/** An empty list of groups is no data. */
function groupHasData({ data }: GroupRecord): boolean {
  return Array.isArray(data) ? data.length > 0 : data !== undefined && data !== null
}

function buildHeader({ header }: Pick<BibLibrary, 'header'>): string {
  let text = TEMPLATE
  if (header.createdFor !== undefined) text += `\n%% Created for ${header.createdFor}\n\n`
  if (header.savedEncoding !== undefined) text += `\n%% Saved with string encoding ${header.savedEncoding}\n\n`
  return text
}

/** The macros of the file; those of a tier above or below are never written. */
export function buildMacroString({ parent }: MacroResolver): string {
  const macros = parent?.orderedLocalDefinitions() ?? []
  return macros.map(macro => `\n${serializeMacro(macro)}\n`).join('')
}

export const serializeMacro = ({ name, value }: MacroDefinition): string =>
  `@string{${name} = ${renderMacroValue(value)}}`

function buildDocumentInfo(pairs: readonly DocumentInfo[]): string {
  const lines = pairs.map(({ key, value }) => `,\n\t${key} = ${renderRawValue(value)}`)
  return `@tomarel_info{document_info${lines.join('')}\n}\n`
}

// Entries

/** One entry, without a line break around it. Throws when it has more than `maxFields` fields. */
export function serializeEntry(
  item: BibItem,
  tmrlFiles: ReadonlyMap<string, TmrlFilePlist>,
  maxFields = MAX_FIELDS,
): string {
  const lines = [`@${item.type}{${item.citeKey}`]
  for (const { name, lowerCased } of inFileOrder(item.fieldNames())) {
    const value = item.rawValueOfField(name)
    if (value === undefined || !isWritten(item, value)) continue
    lines.push(`${lowerCased} = ${renderFieldValue(name, value, item, tmrlFiles, sharedTypeManager)}`)
  }
  if (lines.length - 1 > maxFields) throw new Error(tooManyFields(item))
  return `${lines.join(',\n\t')}}`
}

/** Whether the entry can be saved with so many fields more. */
export function hasRoom(item: BibItem, added = 0): boolean {
  const names = item.fieldNames()
  if (names.length + added <= MAX_FIELDS) return true
  return names.filter(name => isWritten(item, item.rawValueOfField(name)!)).length + added <= MAX_FIELDS
}

export function checkRoom(item: BibItem, added: number): void {
  if (!hasRoom(item, added)) throw new Error(tooManyFields(item))
}

export function tooManyFields({ citeKey }: BibItem): string {
  return `Too many fields for item with cite key "${citeKey}" (BibTeX 98-field limit)`
}

/** White space alone is something. So is an empty field of an entry with a Crossref: it keeps the parent's value out. */
function isWritten(item: BibItem, value: FieldValue): boolean {
  return value.length > 0 || item.crossrefKey() !== undefined
}

interface FieldPlace {
  readonly name: string
  readonly lowerCased: string
  /** Made of letters and hyphens, which collate in the order of their character codes. */
  readonly plain: boolean
  /** Attached files and links stand last. */
  readonly linked: boolean
}

const orders = new Map<string, readonly FieldPlace[]>()

/** Many entries have the same fields, so each list of them is sorted once. */
function inFileOrder(names: readonly string[]): readonly FieldPlace[] {
  const list = names.join()
  let order = orders.get(list)
  if (!order) {
    order = names.map(placeOf).sort(comparePlaces)
    if (orders.size < 10_000) orders.set(list, order)
  }
  return order
}

function placeOf(name: string): FieldPlace {
  const lowerCased = name.toLowerCase()
  return { name, lowerCased, plain: /^[a-z-]+$/.test(lowerCased), linked: isLinkedFileOrURLField(name) }
}

function comparePlaces(a: FieldPlace, b: FieldPlace): number {
  if (a.linked !== b.linked) return a.linked ? 1 : -1
  if (!a.plain || !b.plain) return caseInsensitiveNumericCompare(a.lowerCased, b.lowerCased)
  return a.lowerCased < b.lowerCased ? -1 : a.lowerCased > b.lowerCased ? 1 : 0
}

/** One locale for all, or the same library would be another file on another machine. */
const collator = new Intl.Collator('en-US', { numeric: true, sensitivity: 'base' })

export function caseInsensitiveNumericCompare(a: string, b: string): number {
  return collator.compare(a.toLowerCase(), b.toLowerCase())
}

function isLinkedFileOrURLField(name: string): boolean {
  return /^tmrl-(?:file|url)-\d+$/i.test(name)
}

// Values

function renderFieldValue(
  name: string,
  value: FieldValue,
  item: BibItem,
  tmrlFiles: ReadonlyMap<string, TmrlFilePlist>,
  typeManager: TypeManager,
): string {
  if (TMRL_FILE_RE.test(name)) {
    const record = tmrlFiles.get(tmrlFileKey(item.id, name))
    return (record && renderAttachment(record)) ?? renderRawValue(value)
  }
  const toTeX = typeManager.isNoteField(name) ? escapeNote : typeManager.shouldTeXifyField(name) ? texify : undefined
  return renderBalanced(value, toTeX)
}

/** The text of a whole file for an encoding that lacks some letters: `texifyDotless`, where fields are TeX. */
export function withDotlessAsTex(file: string): string {
  let result = ''
  let copied = 0
  for (const { type, segments } of scanBlocks(file, true)) {
    if (RESERVED_TYPES.has(type)) continue
    for (const { text, start, equals, end } of segments.slice(1)) {
      // What stood in a comment has places of its own.
      if (text !== file || equals === -1) continue
      if (!sharedTypeManager.shouldTeXifyField(file.slice(start, equals).trim())) continue
      result += file.slice(copied, equals) + texifyDotless(file.slice(equals, end))
      copied = end
    }
  }
  return result + file.slice(copied)
}

function renderAttachment(record: TmrlFilePlist): string | undefined {
  try {
    return `{${encodeTmrlFile(record)}}`
  } catch {
    // It holds something that can be read but not written; the field still has the text it was read from.
    return undefined
  }
}

/** The value as BibTeX source whose braces pair up. Macros and bare numbers stay as they are. */
function renderBalanced(value: FieldValue, toTeX?: (text: string) => string): string {
  const rendered = changeTexts(value, (text, place) => {
    if (!toTeX) return balanceBraces(text)
    // It ties the text to what stands before it, as in `jan # {~1}`.
    const tie = place > 0 && text.startsWith('~') ? '~' : ''
    // Braces first: `\url{` without an end is no address, and the next writing would find out.
    return tie + toTeX(balanceBraces(text.slice(tie.length), true))
  })
  return isComplex(rendered) ? complexValueToBibTeX(rendered) : `{${rendered}}`
}

function renderMacroValue(value: FieldValue): string {
  return renderBalanced(value)
}

function renderRawValue(value: FieldValue): string {
  return renderBalanced(value)
}
