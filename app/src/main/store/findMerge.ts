/** Find and replace, the search for duplicates, and merging several entries into one. */
import { tmrlFileKey, TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import { checkRoom } from '#core/bibtex/write.ts'
import { comparedFields, equivalenceKey, itemsEquivalent } from '#core/model/equivalence.ts'
import type { BibItem } from '#core/model/item.ts'
import { fieldKey, sharedTypeManager } from '#core/model/types.ts'
import { authorsEquivalent } from '#core/names/person.ts'
import type { PersonName } from '#core/names/person.ts'
import type { DuplicateGroup, FindReplaceRequest, FindReplaceResult } from '#core/shared/contract.ts'
import { asReopened, toDisplay } from '#core/tex/display.ts'
import { meansAbout } from '#core/tex/tex.ts'
import { inTime } from '../render/inTime.ts'
import { removeEntries } from './citeKeys.ts'
import { keywordsOf, otherForm, shownText } from './fields.ts'
import {
  breaksLink,
  isFileLink,
  itemFilePaths,
  itemFiles,
  nextTmrlFileIndex,
  recordOf,
  setAttachment,
} from './entryFiles.ts'
import { isKeyField, keepCitations } from './keysInFields.ts'
import { membersOf } from './listing.ts'
import { decodeReadable, isCompressedField, storedLike } from './noteFields.ts'
import { readShown, replaceAt, replaceShown } from './replaceShown.ts'
import type { Change } from './replaceShown.ts'
import { itemOf } from './state.ts'
import type { DocumentState } from './state.ts'
import { snapshot } from './undo.ts'

// Find and replace

type Search = Omit<FindReplaceRequest, 'documentId'>

/** How many matches are listed; the others are only counted. */
const LISTED = 40

/**
 * Finds text as people read it, however the file spells it; text with TeX in it is found as it is stored. With `apply`
 * it is replaced, as one undo step. Nothing changes when the pattern is invalid or takes too long.
 */
export function findReplace(state: DocumentState, search: Search): FindReplaceResult {
  const { find, regex, apply } = search
  const nothing: FindReplaceResult = { matches: [], fields: 0, total: 0, applied: false, dirty: state.dirty }
  if (!find) return nothing
  if (apply) snapshot(state)
  let found: Found
  try {
    const pattern = patternOf(search)
    const texts = searchedTexts(state, search)
    // Only the pattern may take too long, and not the reading of the texts.
    const read = regex ? [...texts] : texts
    const find = () => findIn(state, read, pattern, search)
    found = regex ? inTime(find, limitFor(state), TOO_LONG) : find()
  } catch (failure) {
    return { ...nothing, error: (failure as Error).message }
  }
  const { hits, fields, total } = found
  if (apply) {
    for (const { item, field, stored, text, changes } of hits) {
      const changed = replaceIn(search, field, text, changes)
      if (changed === text) continue
      item.setField(field, otherForm(field) ? storedLike(stored, changed) : changed)
    }
  }
  const matches = hits.slice(0, LISTED).map(({ item, field, before, changes }) => {
    const { id: itemId, citeKey } = item
    return { itemId, citeKey, field, before, after: replaceAt(before, changes), count: changes.length }
  })
  return { matches, fields, total, applied: apply, dirty: state.dirty }
}

/** Whether what is sought can only stand in TeX: it has braces or a backslash, or a pattern has the dash of `10--20`. */
const asStored = ({ find, regex }: Search): boolean => (regex ? /\\[\\{}]|--/ : /[\\{}]/).test(find)

interface SearchedText {
  item: BibItem
  field: string
  /** As the field has it. */
  stored: string
  /** Without the escapes of a note. */
  text: string
  /** What is searched. */
  before: string
}

interface Hit extends SearchedText {
  /** Of `before`. */
  changes: Change[]
}

function* searchedTexts(state: DocumentState, search: Search): Generator<SearchedText> {
  const { field, groupId, itemIds } = search
  const chosen = itemIds && new Set(itemIds)
  const isStored = asStored(search)
  for (const item of membersOf(state, groupId)) {
    if (chosen && !chosen.has(item.id)) continue
    for (const name of field ? [field] : item.fieldNames().filter(isText)) {
      const stored = isEncodedField(name) ? '' : item.stringValueOfField(name)
      if (!stored) continue
      const text = otherForm(name) ? decodeReadable(stored) : stored
      yield { item, field: name, stored, text, before: isStored ? text : readShown(name, text) }
    }
  }
}

/** Another text in the place of a cite key would lead to another entry, or to none. */
const isText = (name: string): boolean => !isKeyField(name)

/** Stand around what is put in, so that it is known from what was there. They are no characters. */
const [START, END] = ['\uFFFE', '\uFFFF']

interface Found {
  /** All that will change, or the first ones that a preview lists. */
  hits: Hit[]
  /** How many fields hold what is sought, and how often. */
  fields: number
  total: number
}

function findIn(state: DocumentState, texts: Iterable<SearchedText>, pattern: RegExp, search: Search): Found {
  const found: Found = { hits: [], fields: 0, total: 0 }
  for (const text of texts) {
    const occurrences = text.before.match(pattern)
    if (!occurrences) continue
    let count = occurrences.length
    const isListed = search.apply || found.hits.length < LISTED
    if (isListed || namesOthers(text)) {
      const changes = harmless(state, search, text, changesIn(text.before, pattern, occurrences, search))
      count = changes.length
      if (!count) continue
      if (isListed) found.hits.push({ ...text, changes })
    }
    found.fields++
    found.total += count
  }
  return found
}

/** Whether the text may name files or entries, which get no other name when it changes. */
const namesOthers = ({ field, text }: SearchedText): boolean => isFileLink(field) || /cite|\[\[/i.test(text)

/** The changes after which links to files and citations still lead somewhere. */
function harmless(state: DocumentState, search: Search, searched: SearchedText, changes: Change[]): Change[] {
  const { field, text, before } = searched
  // Who replaces in all fields corrects a name in texts.
  if (!search.field && isFileLink(field) && breaksLink(state.path, before, replaceAt(before, changes))) return []
  return keepCitations(state, { field, text, changes }, search.find, some => replaceIn(search, field, text, some))
}

const replaceIn = (search: Search, field: string, text: string, changes: Change[]): string =>
  asStored(search) ? replaceAt(text, changes) : replaceShown(field, text, changes)

function changesIn(text: string, pattern: RegExp, occurrences: string[], { replace, regex }: Search): Change[] {
  // What was typed for a text is put in as it is, dollar signs included.
  if (!regex)
    return Array.from(text.matchAll(pattern), ({ 0: old, index: from }) => {
      return { from, to: from + old.length, text: replace }
    })
  let to = 0
  const pieces = text.replace(pattern, START + replace + END).split(/[\uFFFE\uFFFF]/)
  return occurrences.map((old, i) => {
    const from = to + pieces[2 * i]!.length
    to = from + old.length
    return { from, to, text: pieces[2 * i + 1]! }
  })
}

/** How long a pattern may take: some never come to an end. */
const limitFor = ({ library }: DocumentState): number => Math.max(2000, Math.ceil(library.items.length / 10))
const TOO_LONG = 'The pattern takes too long to match. Nothing was changed.'

function patternOf(search: Search): RegExp {
  const { find, regex, caseSensitive } = search
  const source = regex ? find : asStored(search) ? RegExp.escape(find) : patternOfText(find)
  const flags = caseSensitive ? 'g' : 'gi'
  try {
    // Whole characters: without "u" a pattern may match one half of an emoji.
    return new RegExp(source, `${flags}u`)
  } catch {
    // It also refuses needless escapes, such as `\-`, which people write.
    return new RegExp(source, flags)
  }
}

/** Between words blanks stand for any, and each sign for all that reads the same. */
function patternOfText(typed: string): string {
  const text = typed.normalize('NFC')
  return text.replace(/---?|``|''|[!?]`|\s+|./gsu, (sign, place: number) => {
    if (sign === '~' && meansAbout(text, place)) return sign
    if (/\s/.test(sign)) return text.trim() ? String.raw`\s+` : RegExp.escape(sign)
    if (/['’]/.test(sign)) return "['’]"
    if (/^[`‘]$/.test(sign)) return '[`‘]'
    const saved = asReopened(sign)
    // Typography that TeX writes in plain characters is not sought: a soft hyphen would find every hyphen.
    const forms = [sign, sign.normalize('NFD'), toDisplay(sign), ...(saved.startsWith('$') ? [saved] : [])]
    return `(?:${[...new Set(forms)].map(form => RegExp.escape(form)).join('|')})`
  })
}

function isEncodedField(name: string): boolean {
  return TMRL_FILE_RE.test(name) || isCompressedField(name)
}

// Duplicates

/** Groups of entries that share a cite key, then groups of entries that say the same. */
export function findDuplicates({ library }: DocumentState): { groups: DuplicateGroup[]; total: number } {
  const { items } = library
  const byCiteKey = Map.groupBy(items, comparedCiteKey)
  byCiteKey.delete('')
  const sameCiteKey = [...byCiteKey.values()].filter(group => group.length > 1)
  const involved = new Set(sameCiteKey.flat())

  const alreadyListed = (group: BibItem[]) =>
    group.every(item => involved.has(item)) && group.length === byCiteKey.get(comparedCiteKey(group[0]!))?.length
  const sameContent = [...Map.groupBy(items, item => equivalenceKey(item, sharedTypeManager)).values()]
    .flatMap(bucket => splitByContent(bucket as [BibItem, ...BibItem[]]))
    .filter(group => group.length > 1 && !alreadyListed(group))
  for (const item of sameContent.flat()) involved.add(item)

  const groups = [
    ...sameCiteKey.map(group => duplicateGroup('citeKey', group)),
    ...sameContent.map(group => duplicateGroup('content', group)),
  ]
  return { groups, total: involved.size }
}

function comparedCiteKey({ citeKey }: BibItem): string {
  return citeKey.trim().toLowerCase()
}

function splitByContent(items: [BibItem, ...BibItem[]]): BibItem[][] {
  const [one, ...others] = items
  if (!others.length) return []
  const personFields = [...comparedFields(one, one, sharedTypeManager)].filter(field =>
    sharedTypeManager.isPersonField(field),
  )
  const groups: { people: PersonName[]; members: [BibItem, ...BibItem[]] }[] = []
  for (const item of items) {
    const people = personFields.flatMap(field => item.peopleForField(field))
    // Names are told apart at once, and there may be thousands of them beside one title.
    const isSame = (person: PersonName, i: number) => !!people[i] && authorsEquivalent(person, people[i])
    const group = groups.find(
      known => known.people.every(isSame) && itemsEquivalent(known.members[0], item, sharedTypeManager),
    )
    if (group) group.members.push(item)
    else groups.push({ people, members: [item] })
  }
  return groups.map(({ members }) => members)
}

function duplicateGroup(kind: DuplicateGroup['kind'], items: BibItem[]): DuplicateGroup {
  const entries = items.map(item => {
    return {
      id: item.id,
      citeKey: item.citeKey,
      title: shownText(item, 'Title'),
    }
  })
  return { kind, entries }
}

// Merging

/**
 * Moves what the primary entry lacks from the others to it, and removes them: what names one of these now names the
 * primary entry. Answers that.
 */
export function doMerge(state: DocumentState, primaryId: string, otherIds: readonly string[]): BibItem {
  const primary = itemOf(state, primaryId)
  const others = new Set(otherIds.flatMap(id => state.itemsById.get(id) ?? []))
  others.delete(primary)
  checkMergedRoom(state, primary, others)
  for (const other of others) {
    mergeFields(primary, other)
    mergeAttachments(state, primary, other)
  }
  removeEntries(state, [...others], primary)
  return primary
}

/** Throws when the entry could get more fields than can be saved. Files are all kept, of other fields one. */
function checkMergedRoom({ library, path }: DocumentState, primary: BibItem, others: Iterable<BibItem>): void {
  const moving = [...others].flatMap(item => item.fieldNames().filter(field => item.stringValueOfField(field).trim()))
  const files = moving.filter(field => TMRL_FILE_RE.test(field))
  const missing = new Set(
    moving.map(fieldKey).filter(field => !TMRL_FILE_RE.test(field) && !primary.rawValueOfField(field)),
  )
  const links = [...others].flatMap(item =>
    itemFiles(item, library, path).filter(({ kind, field }) => kind === 'file' && !field),
  )
  const added = missing.size + files.length + links.length
  if (added) checkRoom(primary, added)
}

function mergeFields(primary: BibItem, other: BibItem): void {
  const lacks = (field: string | undefined) => !field || !primary.stringValueOfField(field).trim()
  // All before the first is set: a note may come in two forms. They are sorted because a title that comes before the
  // booktitle and the Crossref would stand in for the booktitle.
  const missing = other.fieldNames().filter(field => lacks(field) && lacks(otherForm(field)))
  for (const field of missing.sort()) {
    const text = other.stringValueOfField(field).trim()
    // A paper merged into its own book leaves no Crossref: the book would be its own parent.
    if (fieldKey(field) === 'crossref' && primary.canSetCrossref(text) === 'self') continue
    if (text && !TMRL_FILE_RE.test(field)) primary.setField(field, text)
  }
  const keywords = keywordsOf(other)
  if (keywords.length) primary.setField('Keywords', [...new Set([...keywordsOf(primary), ...keywords])].join(', '))
}

/** The files of fields that the primary entry has already become attachments. */
function mergeAttachments({ library, path }: DocumentState, primary: BibItem, other: BibItem): void {
  let number = nextTmrlFileIndex(primary)
  for (const field of other.fieldNames()) {
    const record = TMRL_FILE_RE.test(field) && library.tmrlFiles.get(tmrlFileKey(other.id, field))
    if (record) setAttachment(library, primary, `Tmrl-File-${number++}`, record)
  }
  const own = new Set(itemFilePaths(primary, library, path))
  for (const file of new Set(itemFilePaths(other, library, path)).difference(own))
    setAttachment(library, primary, `Tmrl-File-${number++}`, recordOf(path, file))
}
