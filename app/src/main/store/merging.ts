// Merges several entries into one.

import { tmrlFileKey, TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import { checkRoom } from '#core/bibtex/write.ts'
import type { BibItem } from '#core/model/item.ts'
import { fieldKey } from '#core/model/types.ts'
import { removeEntries } from './citeKeys.ts'
import { itemFilePaths, itemFiles, nextTmrlFileIndex, recordOf, setAttachment } from './entryFiles.ts'
import { keywordsOf, otherForm } from './fields.ts'
import { itemOf } from './state.ts'
import type { DocumentState } from './state.ts'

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
