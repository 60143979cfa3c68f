/** Find and replace, the search for duplicates, and merging several entries into one. */
import { tmrlFileKey, TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import { checkRoom } from '#core/bibtex/write.ts'
import { collapseWhitespace } from '#core/formats/sanitize.ts'
import { equivalenceKey, itemsEquivalent } from '#core/model/equivalence.ts'
import type { BibItem } from '#core/model/item.ts'
import { fieldKey, sharedTypeManager } from '#core/model/types.ts'
import type { DuplicateGroup, FindReplaceMatch, FindReplaceRequest, FindReplaceResult } from '#core/shared/contract.ts'
import { toDisplay } from '#core/tex/display.ts'
import { balanceBraces } from '#core/tex/tex.ts'
import { keywordsOf, otherForm } from './fields.ts'
import { nextTmrlFileIndex, setAttachment } from './entryFiles.ts'
import { membersOf } from './listing.ts'
import { ABSTRACT_COMPRESSED_FIELD, COMPRESSED_FIELD, decodeReadable, encodeReadable } from './noteFields.ts'
import { itemOf, removeItems } from './state.ts'
import type { DocumentState } from './state.ts'
import { snapshot } from './undo.ts'

// Find and replace

type Search = Omit<FindReplaceRequest, 'documentId'>

/** Finds text in fields as they are stored, TeX included. With `apply` it is replaced, as one undo step. */
export function findReplace(state: DocumentState, search: Search): FindReplaceResult {
  const nothing = (error?: string): FindReplaceResult => {
    return { matches: [], total: 0, applied: false, dirty: state.dirty, ...(error !== undefined && { error }) }
  }
  const { find, replace, regex, field, groupId, itemIds, apply } = search
  if (!find) return nothing()
  if (apply) snapshot(state)
  let pattern: RegExp
  try {
    pattern = patternOf(search)
  } catch (failure) {
    return nothing((failure as Error).message)
  }
  const chosen = itemIds && new Set(itemIds)
  const matches: FindReplaceMatch[] = []
  for (const item of membersOf(state, groupId)) {
    if (chosen && !chosen.has(item.id)) continue
    for (const name of field ? [field] : item.fieldNames()) {
      if (isEncodedField(name)) continue
      const stored = item.stringValueOfField(name)
      const before = otherForm(name) ? decodeReadable(stored) : stored
      const count = before.match(pattern)?.length
      if (!before || !count) continue
      // Text that is no pattern is put in as it was typed, dollar signs included.
      const after = regex ? before.replace(pattern, replace) : before.replace(pattern, () => replace)
      matches.push({ itemId: item.id, citeKey: item.citeKey, field: name, before, after, count })
      if (!apply || after === before) continue
      item.setField(name, otherForm(name) ? storedLike(stored, before, after) : after)
      state.dirty = true
    }
  }
  const total = matches.reduce((sum, { count }) => sum + count, 0)
  return { matches, total, applied: apply, dirty: state.dirty }
}

function patternOf({ find, regex, caseSensitive }: Search): RegExp {
  const source = regex ? find : find.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  const flags = caseSensitive ? 'g' : 'gi'
  try {
    // Whole characters: without "u" a pattern may match one half of an emoji.
    return new RegExp(source, `${flags}u`)
  } catch {
    // It also refuses needless escapes, such as `\-`, which people write.
    return new RegExp(source, flags)
  }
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
      title: collapseWhitespace(toDisplay(item.stringValueOfField('Title', true))),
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
