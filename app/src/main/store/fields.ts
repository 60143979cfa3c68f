/**
 * Reading and changing one field of an entry with all that hangs on it: the record of an attached file, and the second
 * field that can hold the same note or abstract.
 */
import { decodeTmrlFile, tmrlFileKey, TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import { textInEither } from '#core/model/biblatex.ts'
import { isEmptyValue } from '#core/model/item.ts'
import type { BibItem } from '#core/model/item.ts'
import { splitList } from '#core/model/lists.ts'
import { fieldKey } from '#core/model/types.ts'
import { collapseWhitespace } from '#core/tex/whitespace.ts'
import { toDisplay } from '#core/tex/display.ts'
import { addressOf } from '#core/tex/syntax.ts'
import { setAttachment, URL_FIELDS_LOCAL, URL_FIELDS_REMOTE } from './entryFiles.ts'
import {
  ABSTRACT_COMPRESSED_FIELD,
  ABSTRACT_FIELD,
  ANNOTATION_FIELD,
  COMPRESSED_FIELD,
  decodeReadable,
} from './noteFields.ts'
import type { DocumentState } from './state.ts'

const OTHER_FORM = new Map([
  [fieldKey(ANNOTATION_FIELD), COMPRESSED_FIELD],
  [fieldKey(COMPRESSED_FIELD), ANNOTATION_FIELD],
  [fieldKey(ABSTRACT_FIELD), ABSTRACT_COMPRESSED_FIELD],
  [fieldKey(ABSTRACT_COMPRESSED_FIELD), ABSTRACT_FIELD],
])

/** The other field that can hold the note, or the abstract, that this one holds. A compressed text hides an open one. */
export function otherForm(field: string): string | undefined {
  return OTHER_FORM.get(fieldKey(field))
}

/** A field's text, inherited if need be, without the escapes in which notes are stored. */
export function textOf(item: BibItem, field: string): string {
  const stored = textInEither(item, field, true)
  return otherForm(field) ? decodeReadable(stored) : stored
}

/** The text of a field as people read it. An address may stand in TeX, but its `~` and `--` are its own. */
export function fieldDisplayValue(field: string, text: string): string {
  const key = fieldKey(field)
  if (URL_FIELDS_LOCAL.has(key)) return text
  return URL_FIELDS_REMOTE.has(key) ? addressOf(text) : toDisplay(text)
}

/** A field as people read it, inherited if need be, in one line however the file wraps it. */
export const shownText = (item: BibItem, field: string): string =>
  collapseWhitespace(fieldDisplayValue(field, textOf(item, field)))

/** Sets a field to plain text as it is given. An empty text removes the field. */
export function writeField({ library }: DocumentState, item: BibItem, field: string, text: string): void {
  if (TMRL_FILE_RE.test(field)) {
    const record = decodeTmrlFile(text)
    if (record) return setAttachment(library, item, field, record)
    library.tmrlFiles.delete(tmrlFileKey(item.id, field))
  }
  // An empty field would keep the new parent's value out, though it was left empty when there was no parent.
  if (text && fieldKey(field) === 'crossref' && !item.crossrefKey())
    for (const name of item.fieldNames()) if (isEmptyValue(item.rawValueOfField(name))) item.removeField(name)
  if (text) item.setField(field, text)
  else item.removeField(field)
  const other = otherForm(field)
  if (other) item.removeField(other)
}

/** The entry's own keywords as they are stored. */
export function keywordsOf(item: BibItem): string[] {
  return splitList(item.stringValueOfField('Keywords'))
}
