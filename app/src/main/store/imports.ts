/**
 * Brings entries from outside into a document: records of a service, pasted text, files, reviewed drafts. Each becomes a
 * new entry at the end of the library; none replaces one that is there. Also finds the entries that a LaTeX document
 * cites.
 */
import { readFileSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import { readsBack } from '#core/bibtex/names.ts'
import { parse } from '#core/bibtex/read.ts'
import type { BibLibrary } from '#core/bibtex/read.ts'
import { checkRoom, hasRoom, tooManyFields } from '#core/bibtex/write.ts'
import { typedFieldName } from '#core/model/fieldName.ts'
import { itemsEquivalent } from '#core/model/equivalence.ts'
import { BOOKTITLE_DUP_TYPES, createBibItem } from '#core/model/item.ts'
import type { BibItem } from '#core/model/item.ts'
import { sharedTypeManager } from '#core/model/types.ts'
import { complexValue, expandComplexValue, isComplex, stringNode } from '#core/model/values.ts'
import type { MacroLookup, MacroResolver } from '#core/model/values.ts'
import type { AuxSelection, EditOutcome, FileRef, ImportResult } from '#core/shared/contract.ts'
import { refuseFolder } from '../disk/isFolder.ts'
import { addAttachments } from './attachments.ts'
import { checkName, formattedCiteKey, uniqueCiteKey } from './edits.ts'
import { decodeBib } from './encodings.ts'
import { writeField } from './fields.ts'
import { attachedFilePath, documentFolder, isFileLink, itemFiles, linkedPath, rebaseFiles } from './entryFiles.ts'
import { parseEndnote, parseRis } from './importReaders.ts'
import type { ImportRecord } from './importReaders.ts'
import { replaceKeys } from './keysInFields.ts'
import { addItems, itemForCiteKey } from './state.ts'
import type { DocumentState, StoreContext } from './state.ts'
import { snapshot } from './undo.ts'
import { outcomeFor } from './views.ts'

export function importEntry(
  state: DocumentState,
  context: StoreContext,
  entryType: string,
  fields: Record<string, string>,
): EditOutcome {
  snapshot(state)
  const item = entryFrom(state, context, { entryType, fields })
  addItems(state, [item])
  return outcomeFor(state, context, item)
}

/** An entry with those fields that have a value and a cite key made from them. It isn't in the library yet. */
function entryFrom(
  state: DocumentState,
  context: StoreContext,
  { entryType, fields }: ImportRecord,
  provisionalKey = 'imported',
): BibItem {
  const type = entryType || 'misc'
  const given = Object.entries(fields)
    .filter(([, text]) => text)
    .map(([name, text]) => [typedFieldName(name), text] as const)
  checkName('type', type)
  for (const [name] of given) checkName('field', name)
  const citeKey = uniqueCiteKey(state, provisionalKey)
  const item = createBibItem({ type, citeKey, fields: given }, sharedTypeManager)
  checkRoom(item, 0)
  for (const [name, text] of given) if (TMRL_FILE_RE.test(name)) writeField(state, item, name, text)
  nameByFormat(state, context, item)
  return item
}

function nameByFormat(state: DocumentState, context: StoreContext, item: BibItem): void {
  item.setCiteKey(uniqueCiteKey(state, formattedCiteKey(state, context, item)))
}

// Text

export function importRisText(state: DocumentState, context: StoreContext, text: string): ImportResult {
  snapshot(state)
  return addParsedRecords(state, context, parseRis(text), 'No RIS records found in the text.')
}

export function importEndnoteText(state: DocumentState, context: StoreContext, text: string): ImportResult {
  snapshot(state)
  return addParsedRecords(state, context, parseEndnote(text), 'No EndNote records found in the text.')
}

function addParsedRecords(
  state: DocumentState,
  context: StoreContext,
  records: readonly ImportRecord[],
  nothingFound: string,
): ImportResult {
  const added = records.map(record => {
    const item = entryFrom(state, context, record)
    addItems(state, [item])
    return item
  })
  return resultOf(state, added, nothingFound)
}

function resultOf(
  state: DocumentState,
  added: readonly BibItem[],
  nothingFound: string,
  leftOut: string[] = [],
): ImportResult {
  const warnings = added.length || leftOut.length ? leftOut : [nothingFound]
  return { dirty: state.dirty, addedIds: added.map(({ id }) => id), warnings }
}

/** `folder` is where the paths of attached files start from. Those of text without a file start from the library's. */
export function importBibtexText(
  state: DocumentState,
  context: StoreContext,
  text: string,
  folder?: string,
): ImportResult {
  snapshot(state)
  let source: BibLibrary
  try {
    source = parse(text)
  } catch (error) {
    return { dirty: state.dirty, addedIds: [], warnings: [(error as Error).message] }
  }
  rebaseFiles(source, folder, documentFolder(state.path))
  for (const [key, record] of source.tmrlFiles) state.library.tmrlFiles.set(key, record)

  const fitting = source.items.filter(item => hasRoom(item))
  const tooLarge = source.items.filter(item => !hasRoom(item))
  const chapters = fitting.filter(({ type }) => BOOKTITLE_DUP_TYPES.has(type))
  const books = new Set(chapters.map(item => item.crossrefKey()?.toLowerCase()))
  const added: BibItem[] = []
  const crossrefs = new Map<BibItem, string>()
  const newKeys = new Map<string, string>()
  for (const item of fitting) {
    item.comment = ''
    settleMacros(item, source.macroResolver, state.library.macroResolver)
    const { citeKey } = item
    const key = citeKey.toLowerCase()
    const parent = item.crossrefKey()
    // A book that only came along with its chapter may have come with another one before.
    const known = !parent && books.has(key) ? itemForCiteKey(state, citeKey) : undefined
    if (known && saysAllOf(state, known, item)) {
      if (!newKeys.has(key)) newKeys.set(key, known.citeKey)
      continue
    }
    if (parent) {
      crossrefs.set(item, parent)
      item.removeField('Crossref')
    }
    if (citeKey && readsBack('citeKey', citeKey)) item.setCiteKey(uniqueCiteKey(state, citeKey))
    else nameByFormat(state, context, item)
    addItems(state, [item])
    added.push(item)
    if (!newKeys.has(key)) newKeys.set(key, item.citeKey)
  }
  // What they name came with them, or is in the library.
  for (const item of added) replaceKeys(item, key => newKeys.get(key))
  for (const [item, parent] of crossrefs) item.setField('Crossref', newKeys.get(parent.toLowerCase()) ?? parent)
  return resultOf(state, added, 'No BibTeX entries found in the pasted text.', tooLarge.map(tooManyFields))
}

/** Whether an entry is the same work as another and has all that this one says of it, notes and files included. */
function saysAllOf({ library, path }: DocumentState, item: BibItem, other: BibItem): boolean {
  // A file may be named by its place beside the library, or by its whole path.
  const namesFiles = (name: string) => isFileLink(name) || !!attachedFilePath(other, name, library, path)
  const placeOf = ({ kind, url }: FileRef) => (kind === 'file' ? linkedPath(documentFolder(path), url) : url)
  const filesOf = (each: BibItem) => new Set(itemFiles(each, library, path).map(placeOf))
  const texts = other.fieldNames().filter(name => !namesFiles(name))
  return itemsEquivalent(item, other, sharedTypeManager, texts) && filesOf(other).isSubsetOf(filesOf(item))
}

/**
 * The text's own macros stay behind: a reference that would mean something else in the document becomes its text. Those
 * that the text doesn't define are the document's.
 */
function settleMacros(item: BibItem, there: MacroResolver, here: MacroResolver): void {
  const both: MacroLookup = { definitionOf: name => there.definitionOf(name) ?? here.definitionOf(name) }
  item.setMacroResolver(here)
  for (const name of item.fieldNames()) {
    const value = item.rawValueOfField(name)!
    if (!isComplex(value)) continue
    const nodes = value.map(node => {
      const text = expandComplexValue([node], both)
      return here.expand([node]) === text ? node : stringNode(text)
    })
    item.setField(name, complexValue(nodes))
  }
}

// Files

type TextImport = (state: DocumentState, context: StoreContext, text: string, folder: string) => ImportResult

const TEXT_IMPORTS = new Map<string, TextImport>([
  ['.bib', importBibtexText],
  ['.ris', importRisText],
  ['.enw', importEndnoteText],
  ['.enl', importEndnoteText],
  ['.xml', importEndnoteText],
])

/** Reads bibliographies; any other file becomes an entry that it is attached to. One that fails gives a warning. */
export function importFiles(state: DocumentState, context: StoreContext, paths: readonly string[]): ImportResult {
  snapshot(state)
  const addedIds: string[] = []
  const warnings: string[] = []
  for (const path of paths) {
    const name = basename(path)
    const [extension = ''] = /\.[^.]*$/.exec(name) ?? []
    const importText = TEXT_IMPORTS.get(extension.toLowerCase())
    try {
      refuseFolder(path)
      if (importText) {
        const { text, doubt } = decodeBib(readFileSync(path))
        const imported = importText(state, context, text, dirname(path))
        addedIds.push(...imported.addedIds)
        if (doubt)
          warnings.push(`${name}: its text encoding is a guess, see if this is right:  ${doubt.words.join('  ')}`)
        warnings.push(...imported.warnings.map(warning => `${name}: ${warning}`))
      } else {
        const title = name.slice(0, name.length - extension.length)
        addedIds.push(addFileEntry(state, context, path, title))
      }
    } catch (error) {
      warnings.push(`${name}: ${(error as Error).message}`)
    }
  }
  return { dirty: state.dirty, addedIds, warnings }
}

function addFileEntry(state: DocumentState, context: StoreContext, path: string, title: string): string {
  const entryType = context.settings.defaultEntryType
  const item = entryFrom(state, context, { entryType, fields: { Title: title } }, title || undefined)
  addItems(state, [item])
  addAttachments(state, context, item.id, [path])
  return item.id
}

// Drafts

/** Copies a reviewed draft from its staging document, and attaches the file that it was made for. */
export function commitStagedEntry(
  staging: DocumentState | undefined,
  itemId: string,
  target: DocumentState,
  context: StoreContext,
  attachPath: string,
): { itemId: string } | { error: string } {
  const draft = staging?.itemsById.get(itemId)
  if (!draft) return { error: 'Staged entry not found.' }
  snapshot(target)
  const fields = Object.fromEntries(draft.fieldNames().map(name => [name, draft.stringValueOfField(name)]))
  const item = entryFrom(target, context, { entryType: draft.type, fields })
  // A key that only says where the draft came from makes way for one made here.
  if (draft.citeKey && !/^imported/i.test(draft.citeKey)) item.setCiteKey(uniqueCiteKey(target, draft.citeKey))
  addItems(target, [item])
  if (attachPath) addAttachments(target, context, item.id, [attachPath])
  return { itemId: item.id }
}

// What a LaTeX document cites

export function selectFromAux({ library }: DocumentState, text: string): Omit<AuxSelection, 'canceled'> {
  const ids = new Map(library.items.map(item => [item.citeKey, item.id]))
  const keys = parseAuxCiteKeys(text)
  const matchedKeys = keys.filter(key => ids.has(key))
  const missingKeys = keys.filter(key => !ids.has(key))
  return { matchedIds: matchedKeys.map(key => ids.get(key)!), matchedKeys, missingKeys }
}

/** The keys that an `.aux` file cites, each once. */
export function parseAuxCiteKeys(text: string): string[] {
  const found = (command: RegExp) => Array.from(text.matchAll(command), ([, key = '']) => key)
  const keys = [
    ...found(/\\citation\s*\{([^}]*)\}/g).flatMap(list => list.split(',')),
    ...found(/\\bibcite\s*\{([^}]*)\}/g),
    // The number of the section may come first.
    ...found(/\\abx@aux@cite\s*(?:\{[^}]*\}\s*(?=\{))?\{([^}]*)\}/g),
  ]
  return [...new Set(keys.map(key => key.trim()))].filter(key => key && key !== '*')
}
