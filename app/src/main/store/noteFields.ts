// How an entry stores its notes and its abstract: in a field that others read, or compressed in one of our own.

import LZString from 'lz-string'
import type { BibItem } from '#core/model/item.ts'
import { fieldKey } from '#core/model/types.ts'
import { balanceBraces } from '#core/tex/braces.ts'
import { unpackedLength } from './unpackedLength.ts'

export const ANNOTATION_FIELD = 'Annote'
export const COMPRESSED_FIELD = 'Tmrl-Annotation'
export const ABSTRACT_FIELD = 'Abstract'
export const ABSTRACT_COMPRESSED_FIELD = 'Tmrl-Abstract'

const COMPRESSED = new Set([COMPRESSED_FIELD, ABSTRACT_COMPRESSED_FIELD].map(fieldKey))

/** Whether the field holds a compressed text, in which nothing can be sought as it stands. */
export const isCompressedField = (name: string): boolean => COMPRESSED.has(fieldKey(name))

type StorageMode = 'plain' | 'readable' | 'compressed'

/** The field that others read, and the one that holds the compressed form. */
interface StoredText {
  open: string
  compressed: string
}
const ANNOTATION: StoredText = { open: ANNOTATION_FIELD, compressed: COMPRESSED_FIELD }
const ABSTRACT: StoredText = { open: ABSTRACT_FIELD, compressed: ABSTRACT_COMPRESSED_FIELD }

const ESCAPES: Record<string, string> = { '%': '%25', '{': '%7B', '}': '%7D' }

/** Base64, which the writer of `.bib` files passes on as it is. */
export const encodeCompressed = (text: string): string => LZString.compressToBase64(text)

/** Readable for people and other programs; a stray brace can't break the file. */
export const encodeReadable = (text: string): string => text.replace(/[%{}]/g, character => ESCAPES[character]!)

/** A text that `encodeReadable` can't have made is one that somebody typed: it stands for itself. */
export function decodeReadable(stored: string): string {
  if (/[{}]|%(?!25|7B|7D)/.test(stored)) return stored
  return stored.replace(/%(25|7B|7D)/g, escape => decodeURIComponent(escape))
}

/** What an open field holds for a new text. It stays plain if it was, unless it would then read as something else. */
export function storedLike(stored: string, text: string): string {
  const wasPlain = decodeReadable(stored) === stored
  return wasPlain && decodeReadable(text) === text && balanceBraces(text, true) === text ? text : encodeReadable(text)
}

/** A text of so many characters, and of so many for each packed one, was made to fill the memory: it stays packed. */
const MOST_UNPACKED = 100_000
const MOST_GROWTH = 100
/** So few packed characters can't stand for that many. */
const HARMLESS = 500

function unpack(packed: string): string {
  const limit = Math.max(MOST_UNPACKED, MOST_GROWTH * packed.length)
  if (packed.length > HARMLESS && unpackedLength(packed, limit) > limit) return packed
  return LZString.decompressFromBase64(packed) || ''
}

function read(item: BibItem, { open, compressed }: StoredText): string {
  const packed = item.stringValueOfField(compressed, false)
  if (packed) return unpack(packed)
  return decodeReadable(item.stringValueOfField(open, false) ?? '')
}

function write(item: BibItem, { open, compressed }: StoredText, text: string, mode: StorageMode): void {
  const [used, other] = mode === 'compressed' ? [compressed, open] : [open, compressed]
  if (text) {
    const staysPlain = mode === 'plain' && decodeReadable(text) === text
    item.setField(used, mode === 'compressed' ? encodeCompressed(text) : staysPlain ? text : encodeReadable(text))
  } else {
    item.removeField(used)
  }
  item.removeField(other)
}

export const readAnnotation = (item: BibItem): string => read(item, ANNOTATION)

export const writeAnnotation = (item: BibItem, text: string, mode: 'readable' | 'compressed'): void =>
  write(item, ANNOTATION, text, mode)

/** Changes the note in the form in which it is stored. */
export function changeAnnotation(item: BibItem, change: (note: string) => string): void {
  const before = readAnnotation(item)
  const note = change(before)
  if (note === before) return
  if (item.stringValueOfField(COMPRESSED_FIELD)) item.setField(COMPRESSED_FIELD, encodeCompressed(note))
  else item.setField(ANNOTATION_FIELD, storedLike(item.stringValueOfField(ANNOTATION_FIELD), note))
}

/** The entry's own abstract, else that of its crossref parent. */
export function readAbstract(item: BibItem, inherit = true): string {
  const own = read(item, ABSTRACT)
  const parent = own || !inherit ? undefined : item.crossrefParent()
  return parent ? read(parent, ABSTRACT) : own
}

export const writeAbstract = (item: BibItem, text: string, mode: StorageMode): void => write(item, ABSTRACT, text, mode)

/** Any field as it was written: a note or an abstract too, in whatever form the settings have it stored. */
export function fieldText(item: BibItem, name: string, inherit = false): string {
  const key = fieldKey(name)
  if (key === fieldKey(ABSTRACT_FIELD)) return readAbstract(item, inherit)
  if (key !== fieldKey(ANNOTATION_FIELD)) return item.stringValueOfField(name, inherit)
  const parent = inherit ? item.crossrefParent() : undefined
  return readAnnotation(item) || (parent ? readAnnotation(parent) : '')
}
