/** Find and replace, the search for duplicates, and merging several entries into one. */
import { runInNewContext } from 'node:vm'
import { tmrlFileKey, TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import { checkRoom } from '#core/bibtex/write.ts'
import { equivalenceKey, itemsEquivalent } from '#core/model/equivalence.ts'
import type { BibItem } from '#core/model/item.ts'
import { fieldKey, sharedTypeManager } from '#core/model/types.ts'
import type { DuplicateGroup, FindReplaceRequest, FindReplaceResult } from '#core/shared/contract.ts'
import { detexify } from '#core/tex/display.ts'
import { balanceBraces, texify } from '#core/tex/tex.ts'
import { keywordsOf, otherForm, shownText } from './fields.ts'
import { nextTmrlFileIndex, setAttachment } from './entryFiles.ts'
import { membersOf } from './listing.ts'
import { ABSTRACT_COMPRESSED_FIELD, COMPRESSED_FIELD, decodeReadable, encodeReadable } from './noteFields.ts'
import { itemOf, removeItems } from './state.ts'
import type { DocumentState } from './state.ts'
import { snapshot } from './undo.ts'

// Find and replace

type Search = Omit<FindReplaceRequest, 'documentId'>

/** How many matches are listed; the others are only counted. */
const LISTED = 40

/**
 * Finds text in fields as they are stored, TeX included. With `apply` it is replaced, as one undo step. Nothing changes
 * when the pattern is invalid or takes too long.
 */
export function findReplace(state: DocumentState, search: Search): FindReplaceResult {
  const { find, replace, regex, apply } = search
  const nothing: FindReplaceResult = { matches: [], fields: 0, total: 0, applied: false, dirty: state.dirty }
  if (!find) return nothing
  if (apply) snapshot(state)
  const texts = searchedTexts(state, search)
  let hits: Hit[]
  try {
    const pattern = patternOf(search)
    hits = regex
      ? inTime(state, () => hitsIn(texts, pattern, text => text.replace(pattern, replace)))
      : // Put in as it was typed, dollar signs included.
        hitsIn(texts, pattern, text => text.replace(pattern, () => replace))
  } catch (failure) {
    return { ...nothing, error: (failure as Error).message }
  }
  if (apply) {
    for (const { item, field, stored, before, after } of hits) {
      if (after === before) continue
      item.setField(field, otherForm(field) ? storedLike(stored, before, after) : after)
      state.dirty = true
    }
  }
  const matches = hits.slice(0, LISTED).map(({ item, field, before, after, count }) => {
    return { itemId: item.id, citeKey: item.citeKey, field, before, after, count }
  })
  const total = hits.reduce((sum, { count }) => sum + count, 0)
  return { matches, fields: hits.length, total, applied: apply, dirty: state.dirty }
}

interface SearchedText {
  item: BibItem
  field: string
  stored: string
  before: string
}

interface Hit extends SearchedText {
  after: string
  count: number
}

function searchedTexts(state: DocumentState, { field, groupId, itemIds }: Search): SearchedText[] {
  const chosen = itemIds && new Set(itemIds)
  const texts: SearchedText[] = []
  for (const item of membersOf(state, groupId)) {
    if (chosen && !chosen.has(item.id)) continue
    for (const name of field ? [field] : item.fieldNames()) {
      const stored = isEncodedField(name) ? '' : item.stringValueOfField(name)
      if (stored) texts.push({ item, field: name, stored, before: otherForm(name) ? decodeReadable(stored) : stored })
    }
  }
  return texts
}

function hitsIn(texts: readonly SearchedText[], pattern: RegExp, replaced: (text: string) => string): Hit[] {
  return texts.flatMap(text => {
    const count = text.before.match(pattern)?.length
    return count ? { ...text, after: replaced(text.before), count } : []
  })
}

const MS_PER_ENTRY = 0.1

/**
 * Ends work that takes too long, for some patterns never come to an end. The work may stop anywhere, so it must change
 * nothing but its own answer.
 */
function inTime<T>({ library }: DocumentState, work: () => T): T {
  try {
    const timeout = Math.max(2000, Math.ceil(library.items.length * MS_PER_ENTRY))
    return runInNewContext('work()', { work }, { timeout }) as T
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw failure
    throw new Error('The pattern takes too long to match. Nothing was changed.', { cause: failure })
  }
}

function patternOf({ find, regex, caseSensitive }: Search): RegExp {
  const source = regex ? find : patternOfText(find)
  const flags = caseSensitive ? 'g' : 'gi'
  try {
    // Whole characters: without "u" a pattern may match one half of an emoji.
    return new RegExp(source, `${flags}u`)
  } catch {
    // It also refuses needless escapes, such as `\-`, which people write.
    return new RegExp(source, flags)
  }
}

/** Not within a character that is written as TeX, `{\"u}` or `{\ss}`: there is no "u" in "Müller". */
const BETWEEN_CHARACTERS = String.raw`(?<!\{\\(?:[a-zA-Z]*|[^a-zA-Z]\\?|[a-zA-Z] \\?))`

/** Finds each character as it was typed and as a saved library has it, so that "&" finds `\&` too. */
function patternOfText(text: string): string {
  const characters = Array.from(text.normalize('NFC'), character => {
    const tex = texify(character)
    // Typography that TeX writes in plain characters is not sought: a soft hyphen would find every hyphen.
    const forms = [...(detexify(tex) === character ? [tex] : []), character, character.normalize('NFD')]
    return `(?:${[...new Set(forms)].map(form => RegExp.escape(form)).join('|')})`
  })
  return (text.includes('\\') ? '' : BETWEEN_CHARACTERS) + characters.join('')
}

const COMPRESSED_FIELDS = new Set([COMPRESSED_FIELD, ABSTRACT_COMPRESSED_FIELD].map(fieldKey))

function isEncodedField(name: string): boolean {
  return TMRL_FILE_RE.test(name) || COMPRESSED_FIELDS.has(fieldKey(name))
}

/** An open note or abstract stays plain text if it was, unless it would then read as something else. */
function storedLike(stored: string, before: string, after: string): string {
  const wasPlain = stored === before
  return wasPlain && decodeReadable(after) === after && balanceBraces(after) === after ? after : encodeReadable(after)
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
    .flatMap(splitByContent)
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

function splitByContent(items: BibItem[]): BibItem[][] {
  const groups: [BibItem, ...BibItem[]][] = []
  for (const item of items) {
    const group = groups.find(([first]) => itemsEquivalent(first, item, sharedTypeManager))
    if (group) group.push(item)
    else groups.push([item])
  }
  return groups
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

/** Moves what the primary entry lacks from the others to it, and removes them. Answers the primary entry. */
export function doMerge(state: DocumentState, primaryId: string, otherIds: readonly string[]): BibItem {
  const primary = itemOf(state, primaryId)
  const others = new Set(otherIds.flatMap(id => state.itemsById.get(id) ?? []))
  others.delete(primary)
  checkMergedRoom(primary, others)
  for (const other of others) {
    mergeFields(primary, other)
    mergeAttachments(state, primary, other)
  }
  removeItems(state, others)
  return primary
}

/** Throws when the entry would have more fields than can be saved. Attached files are all kept, of other fields one. */
function checkMergedRoom(primary: BibItem, others: Iterable<BibItem>): void {
  const moving = [...others].flatMap(item => item.fieldNames().filter(field => item.stringValueOfField(field).trim()))
  const files = moving.filter(field => TMRL_FILE_RE.test(field))
  const missing = new Set(
    moving.map(fieldKey).filter(field => !TMRL_FILE_RE.test(field) && !primary.rawValueOfField(field)),
  )
  const added = missing.size + files.length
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

function mergeAttachments({ library }: DocumentState, primary: BibItem, other: BibItem): void {
  let number = nextTmrlFileIndex(primary)
  for (const field of other.fieldNames()) {
    const record = TMRL_FILE_RE.test(field) && library.tmrlFiles.get(tmrlFileKey(other.id, field))
    if (record) setAttachment(library, primary, `Tmrl-File-${number++}`, record)
  }
}
