/**
 * The commands that change entries and macros: `applyEdit` for one entry, the others for many at once. Each is one undo
 * step. Names that a `.bib` file can't hold are refused before anything changes.
 */
import { tmrlFileKey } from '#core/bibtex/attachment.ts'
import { readsBack } from '#core/bibtex/names.ts'
import type { NameKind } from '#core/bibtex/names.ts'
import { parseWholeValue } from '#core/bibtex/syntax.ts'
import { checkRoom } from '#core/bibtex/write.ts'
import { generateCiteKey } from '#core/formats/unique.ts'
import { COLOR_FIELD, labelIndexToColorField } from '#core/model/colors.ts'
import { isFieldName } from '#core/model/fieldName.ts'
import { createBibItem } from '#core/model/item.ts'
import type { BibItem, BibItemInit } from '#core/model/item.ts'
import { splitList } from '#core/model/lists.ts'
import { fieldKey, sharedTypeManager } from '#core/model/types.ts'
import { complexValueToBibTeX, isComplex } from '#core/model/values.ts'
import type { FieldValue } from '#core/model/values.ts'
import { makeAuthor, splitNameList } from '#core/names/person.ts'
import type { BatchOp, BatchOutcome, EditCommand, EditOutcome, MacroRow } from '#core/shared/contract.ts'
import { DEFAULT_SETTINGS } from '#core/shared/settings.ts'
import { toDisplay } from '#core/tex/display.ts'
import { collapseWhitespace } from '#core/tex/whitespace.ts'
import { changeCiteKeys, keyOwners, removeEntries } from './citeKeys.ts'
import type { CiteKeyChanges } from './citeKeys.ts'
import { keywordsOf, otherForm, writeField } from './fields.ts'
import { doMerge } from './merging.ts'
import { ABSTRACT_FIELD, ANNOTATION_FIELD, writeAbstract, writeAnnotation } from './noteFields.ts'
import { addItems, fileTier, itemOf } from './state.ts'
import type { DocumentState, StoreContext } from './state.ts'
import { snapshot } from './undo.ts'
import { outcomeFor } from './views.ts'

const EDIT_LABELS: Record<EditCommand['kind'], string> = {
  setField: 'Set Field',
  removeField: 'Remove Field',
  setCiteKey: 'Set Cite Key',
  setType: 'Set Type',
  generateCiteKey: 'Generate Cite Key',
  addEntry: 'Add Entry',
  duplicateEntry: 'Duplicate Entry',
  deleteEntry: 'Delete Entry',
  mergeEntries: 'Merge Entries',
  setMacro: 'Set Macro',
  removeMacro: 'Remove Macro',
}

export function applyEdit(state: DocumentState, context: StoreContext, command: EditCommand): EditOutcome {
  const item = edit(state, context, command)
  return item ? outcomeFor(state, context, item) : { dirty: state.dirty }
}

/** The same without the entry's detail, which takes longer to make than the change. */
export function edit(state: DocumentState, context: StoreContext, command: EditCommand): BibItem | undefined {
  snapshot(state, EDIT_LABELS[command.kind])
  return carryOut(state, context, command)
}

/** Answers the entry that was changed or made, if it is still there. */
function carryOut(state: DocumentState, context: StoreContext, command: EditCommand): BibItem | undefined {
  switch (command.kind) {
    case 'setField': {
      const item = itemOf(state, command.itemId)
      if (command.value) checkField([item], command.field)
      writeText(state, context, item, command.field, command.value)
      return item
    }
    case 'removeField': {
      const item = itemOf(state, command.itemId)
      writeField(state, item, command.field, '')
      return item
    }
    case 'setCiteKey': {
      const item = itemOf(state, command.itemId)
      checkName('citeKey', command.citeKey)
      changeCiteKeys(state, [item], () => command.citeKey)
      return item
    }
    case 'setType': {
      const item = itemOf(state, command.itemId)
      checkName('type', command.entryType)
      item.setType(command.entryType)
      return item
    }
    case 'generateCiteKey': {
      const item = itemOf(state, command.itemId)
      regenerateKeysFor(state, context, [item])
      return item
    }
    case 'addEntry': {
      const type = command.entryType || context.settings.defaultEntryType
      checkName('type', type)
      const fields = command.crossref ? [['Crossref', command.crossref] as const] : []
      return addEntry(state, { type, fields, citeKey: uniqueCiteKey(state, 'untitled') })
    }
    case 'duplicateEntry':
      return duplicateEntry(state, itemOf(state, command.itemId))
    case 'deleteEntry':
      removeEntries(state, [itemOf(state, command.itemId)])
      return undefined
    case 'mergeEntries':
      return doMerge(state, command.primaryId, command.otherIds)
    case 'setMacro':
      checkName('macro', command.name)
      fileTier(state).define(command.name, writtenFor(state, fileTier(state).definitionOf(command.name), command.value))
      return undefined
    case 'removeMacro':
      fileTier(state).undefine(command.name)
      return undefined
    default:
      return undefined
  }
}

/**
 * What somebody wrote in the place of a value is text, unless the old value was composed, as `nat # { (London)}`, and this
 * can be read as composed too.
 */
function writtenFor(state: DocumentState, old: FieldValue | undefined, text: string): FieldValue {
  const value = old !== undefined && isComplex(old) ? parseWholeValue(text) : undefined
  if (value === undefined) return text
  // A single word is a macro only if there is one.
  const isWord = isComplex(value) && value.length === 1 && !fileTier(state).isDefined(value[0]!.value)
  return isWord ? text : value
}

const NAMES: Record<NameKind, string> = {
  citeKey: 'a cite key',
  type: 'the type of an entry',
  field: 'the name of a field',
  macro: 'the name of a macro',
}

/** Throws for a name that would damage the file or come back as another one. */
export function checkName(kind: NameKind, name: string): void {
  if (!readsBack(kind, name)) throw new Error(`“${name}” can't be ${NAMES[kind]}.`)
}

/** Whether any entry with room for one more field can get one of this name. */
export const canBeAdded = (field: string): boolean => readsBack('field', field) && isFieldName(field)

/**
 * Throws for a field that one of the entries can't take: BibTeX refuses its name or has no room for it. A field that an
 * entry has already can be changed, whatever its name.
 */
function checkField(items: readonly BibItem[], field: string): void {
  checkName('field', field)
  const other = otherForm(field)
  for (const item of items) {
    if (item.rawValueOfField(field) || (other && item.rawValueOfField(other))) continue
    if (!isFieldName(field)) throw new Error(`BibTeX can't read a field named “${field}”.`)
    checkRoom(item, 1)
  }
}

/** Sets a field to what somebody wrote: a note or an abstract takes the form that the settings give it. */
function writeText(state: DocumentState, { settings }: StoreContext, item: BibItem, field: string, text: string): void {
  const key = fieldKey(field)
  const value = writtenFor(state, item.rawValueOfField(field), text)
  if (isComplex(value)) item.setField(field, value)
  else if (key === fieldKey(ANNOTATION_FIELD)) writeAnnotation(item, text, settings.annotationStorage)
  else if (key === fieldKey(ABSTRACT_FIELD)) writeAbstract(item, text, settings.abstractStorage)
  else writeField(state, item, field, value)
}

function addEntry(state: DocumentState, init: BibItemInit): BibItem {
  const item = createBibItem(init, sharedTypeManager)
  addItems(state, [item])
  return item
}

/** The copy lists the same attached files. */
function duplicateEntry(state: DocumentState, source: BibItem): BibItem {
  const { tmrlFiles } = state.library
  const fields = source.fieldNames().map(name => [name, source.rawValueOfField(name)!] as const)
  const copy = addEntry(state, {
    type: source.type,
    fields,
    citeKey: uniqueCiteKey(state, `${source.citeKey}-copy`),
  })
  for (const [name] of fields) {
    const record = tmrlFiles.get(tmrlFileKey(source.id, name))
    if (record) tmrlFiles.set(tmrlFileKey(copy.id, name), record)
  }
  return copy
}

// Cite keys

/** The key itself, or the first of `key-1`, `key-2`, … that no entry has, and by which none is named. */
export function uniqueCiteKey(state: DocumentState, key: string): string {
  const { citeKeys, byName } = state.upkeep
  const unique = citeKeys.numbered(key)
  return byName.get(unique).length ? uniqueCiteKey(state, `${unique}-1`) : unique
}

/** Makes the entries' cite keys anew, each one different from all others as far as the format allows. */
function regenerateKeysFor(state: DocumentState, context: StoreContext, items: readonly BibItem[]): CiteKeyChanges {
  const isOwner = keyOwners(state, items)
  return changeCiteKeys(state, items, item => formattedCiteKey(state, context, item, isOwner(item)))
}

/** The key that the user's format gives the entry, which may be its own unless that belongs to another. */
export function formattedCiteKey(
  state: DocumentState,
  { settings }: StoreContext,
  item: BibItem,
  ownsKey = true,
): string {
  const format = settings.citeKeyFormat || DEFAULT_SETTINGS.citeKeyFormat
  return generateCiteKey(format, item, state.upkeep.citeKeys, ownsKey)
}

// Many entries

export function batchEdit(
  state: DocumentState,
  context: StoreContext,
  itemIds: readonly string[],
  op: BatchOp,
): BatchOutcome {
  snapshot(state, op.kind === 'generateCiteKey' ? EDIT_LABELS.generateCiteKey : undefined)
  const count = changeAll(state, context, knownItems(state, itemIds), op)
  return { dirty: state.dirty, count }
}

function knownItems(state: DocumentState, itemIds: readonly string[]): BibItem[] {
  return [...new Set(itemIds)].flatMap(id => state.itemsById.get(id) ?? [])
}

/** Answers the number of entries that count as changed. */
function changeAll(state: DocumentState, context: StoreContext, items: BibItem[], op: BatchOp): number {
  switch (op.kind) {
    case 'setField':
      if (op.value) checkField(items, op.field)
      for (const item of items) writeField(state, item, op.field, op.value)
      return items.length
    case 'addKeyword':
    case 'removeKeyword': {
      const isGiven = (keyword: string) => comparedKeyword(keyword) === comparedKeyword(op.keyword)
      const adds = op.kind === 'addKeyword'
      const changing = items.filter(item => keywordsOf(item).some(isGiven) !== adds)
      if (adds) checkField(changing, 'Keywords')
      for (const item of changing) {
        const others = keywordsOf(item).filter(keyword => !isGiven(keyword))
        writeField(state, item, 'Keywords', [...others, ...(adds ? [op.keyword] : [])].join(', '))
      }
      return changing.length
    }
    case 'generateCiteKey':
      return regenerateKeysFor(state, context, items).changes.length
    case 'delete':
      removeEntries(state, items)
      return items.length
    default:
      return 0
  }
}

/** Typed or read from a file, where it is written in TeX, a keyword is the same. */
function comparedKeyword(keyword: string): string {
  return toDisplay(keyword).trim().toLowerCase()
}

/** Marks entries with one of the colour labels, or with none. */
export function setItemColor(
  state: DocumentState,
  itemIds: readonly string[],
  colorIndex?: number | null,
): BatchOutcome {
  snapshot(state, 'Color Label')
  const items = knownItems(state, itemIds)
  const color = colorIndex && colorIndex > 0 ? labelIndexToColorField(colorIndex) : ''
  if (color) checkField(items, COLOR_FIELD)
  for (const item of items) writeField(state, item, COLOR_FIELD, color)
  return { dirty: state.dirty, count: items.length }
}

/** Gives a person another name wherever it stands among authors or editors, in whatever order and TeX it is written. */
export function renameAuthor(
  state: DocumentState,
  oldName: string,
  newName: string,
): { changed: number; dirty: boolean } {
  snapshot(state)
  const person = comparedName(makeAuthor(oldName).normalizedName)
  // `Gabriel García Márquez`, as lists show him, doesn't tell where the last name begins.
  const shown = comparedName(oldName)
  const isPerson = (written: string) => {
    const { normalizedName, displayName } = makeAuthor(written)
    return comparedName(normalizedName) === person || displayName === shown
  }
  const replacement = newName.trim()
  let changed = 0
  if (person && replacement) {
    for (const item of state.library.items) {
      const renamed = ['Author', 'Editor'].filter(field => {
        const names = splitNameList(item.stringValueOfField(field))
        if (!names.some(isPerson)) return false
        const replaced = names.map(name => (isPerson(name) ? replacement : name))
        item.setField(field, replaced.join(' and '))
        return true
      })
      if (renamed.length) changed++
    }
  }
  return { changed, dirty: state.dirty }
}

function comparedName(name: string): string {
  return toDisplay(name).trim()
}

// For the assistant, which knows entries by their cite keys

export function agentRegenerateCiteKeys(
  state: DocumentState,
  context: StoreContext,
  citeKeys?: readonly string[],
): CiteKeyChanges & { count: number } {
  snapshot(state, 'Regenerate Cite Keys')
  const result = regenerateKeysFor(state, context, targetItems(state, citeKeys))
  return { count: result.changes.length, ...result }
}

export function agentBatchSetField(
  state: DocumentState,
  context: StoreContext,
  field: string,
  value: string,
  citeKeys?: readonly string[],
): { count: number } {
  snapshot(state, EDIT_LABELS.setField)
  const items = targetItems(state, citeKeys)
  if (value) checkField(items, field)
  for (const item of items) writeText(state, context, item, field, value)
  return { count: items.length }
}

/** The entries with the cite keys, letter case aside, or all. Unknown keys are left out. */
function targetItems(state: DocumentState, citeKeys?: readonly string[]): BibItem[] {
  const { items } = state.library
  if (!citeKeys) return [...items]
  const byCiteKey = new Map(items.map(item => [item.citeKey.toLowerCase(), item]))
  return citeKeys.flatMap(key => byCiteKey.get(key.trim().toLowerCase()) ?? [])
}

// What editors ask for

const MOST_SUGGESTIONS = 500
const collator = new Intl.Collator()

/** What the library's entries have in a field, each in one line, to complete what is being typed. */
export function fieldSuggestions(state: DocumentState, field: string): { values: string[] } {
  const isList = fieldKey(field) === 'keywords' || sharedTypeManager.isCitationField(field)
  const values = new Map<string, string>()
  for (const item of state.library.items) {
    const text = collapseWhitespace(item.stringValueOfField(field))
    for (const value of isList ? splitList(text) : [text]) {
      const key = value.toLowerCase()
      if (value && !values.has(key) && values.size < MOST_SUGGESTIONS) values.set(key, value)
    }
    if (values.size === MOST_SUGGESTIONS) break
  }
  return { values: [...values.values()].sort(collator.compare) }
}

/** The document's own macros, each in one line and after those that it uses. */
export function listMacros(state: DocumentState): { macros: MacroRow[] } {
  const macros = fileTier(state)
    .orderedLocalDefinitions()
    .map(({ name, value }) => {
      const text = isComplex(value) ? complexValueToBibTeX(value) : value
      return { name, value: text.replace(/\n\s*/g, ' ') }
    })
  return { macros }
}
