// Are two entries the same work? `equivalenceKey` sorts a library into buckets, cheaply; within one, `itemsEquivalent`
// compares what matters for the entry's type.

import { authorsEquivalent } from '../names/person.ts'
import { asReopened } from '../tex/display.ts'
import { collapseWhitespace } from '../tex/whitespace.ts'
import { textInEither } from './biblatex.ts'
import { COLOR_FIELD } from './colors.ts'
import { type BibItem, FieldNames, isEmptyValue } from './item.ts'
import { fieldKey, type TypeManager } from './types.ts'

/** Where an entry's file lies says nothing about the work. */
const LOCAL_FILE_FIELD = 'local-url'

/** `further` names fields that have to be the same too, whatever the entry's type. */
export function itemsEquivalent(
  a: BibItem,
  b: BibItem,
  typeManager: TypeManager,
  further: readonly string[] = [],
): boolean {
  if (a === b) return true
  if (a.type !== b.type) return false
  const fields = comparedFields(a, b, typeManager)
  for (const name of further) fields.add(fieldKey(name))
  for (const field of fields) {
    const same = typeManager.isPersonField(field)
      ? personFieldsEquivalent(a, b, field)
      : comparedText(a, field) === comparedText(b, field)
    if (!same) return false
  }
  return comparedCrossref(a) === comparedCrossref(b)
}

function comparedCrossref(item: BibItem): string {
  const citeKey = item.stringValueOfField(FieldNames.Crossref).toLowerCase()
  return isEmptyValue(citeKey) ? '' : citeKey
}

/** Typed, imported or read from a file, where it is written in TeX and over several lines, a text is the same. */
const comparedText = (item: BibItem, field: string): string => collapseWhitespace(asReopened(textInEither(item, field)))

/** The lower-cased names of the fields to compare: those of the type, or all where the type lists none. */
export function comparedFields(a: BibItem, b: BibItem, typeManager: TypeManager): Set<string> {
  const keys = new Set(typeManager.regularFieldsForType(a.type).map(fieldKey))
  if (keys.size === 0) {
    for (const field of [...a.fieldNames(), ...b.fieldNames()]) keys.add(fieldKey(field))
    keys.delete(fieldKey(COLOR_FIELD))
  }
  for (const field of typeManager.userDefaultFields()) keys.add(fieldKey(field))
  // The year that a date stands for says too little: what appeared in May is not what appeared in June.
  if (a.stringValueOfField('Date') && b.stringValueOfField('Date')) keys.add('date')
  keys.delete(LOCAL_FILE_FIELD)
  return keys
}

/** Person by person, however each is written; lists of different lengths must be the same text. */
function personFieldsEquivalent(a: BibItem, b: BibItem, field: string): boolean {
  const peopleA = a.peopleForField(field)
  const peopleB = b.peopleForField(field)
  if (peopleA.length !== peopleB.length) return comparedText(a, field) === comparedText(b, field)
  return peopleA.every((person, i) => authorsEquivalent(person, peopleB[i]!))
}

/** Entries with different keys are never compared. */
export function equivalenceKey(item: BibItem, typeManager: TypeManager): string {
  return `${item.type}#${equivalenceHash(item, typeManager).toString(36)}`
}

function equivalenceHash(item: BibItem, typeManager: TypeManager): number {
  // Chapters without titles of their own would otherwise be one bucket, whatever their books.
  let hash = caseInsensitiveStringHash(item.type) + stringHash(comparedCrossref(item))
  let factor = 1
  for (const field of hashedFields(item, typeManager)) {
    factor = Math.imul(factor, 31)
    const text = typeManager.isPersonField(field) ? comparedNames(item, field) : comparedText(item, field)
    hash += Math.imul(factor, stringHash(text))
  }
  return hash >>> 0
}

/** The same in whatever order the names are written. Of two first names the second may be missing. */
function comparedNames(item: BibItem, field: string): string {
  const people = item.peopleForField(field)
  return people.map(({ fuzzyName, firstNames: [first = ''] }) => `${fuzzyName} ${first.toLowerCase()}`).join('\n')
}

/**
 * The fields of the type. Where it lists none, those that the entry has: otherwise a library full of `@online` would be
 * one bucket, and each of its entries compared with all others.
 */
function hashedFields(item: BibItem, typeManager: TypeManager): string[] {
  let fields = typeManager.regularFieldsForType(item.type).map(fieldKey)
  if (fields.length === 0) {
    fields = [...comparedFields(item, item, typeManager)].filter(field =>
      typeManager.isPersonField(field) ? item.peopleForField(field).length : item.stringValueOfField(field),
    )
  }
  return fields.filter(field => field !== LOCAL_FILE_FIELD).sort()
}

/** FNV-1a over the UTF-16 units, an unsigned 32-bit number. */
export function stringHash(text: string): number {
  let hash = 0x811c9dc5
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193)
  return hash >>> 0
}

function caseInsensitiveStringHash(text: string): number {
  return stringHash(text.toLowerCase())
}
