/**
 * Text encodings of `.bib` files: which there are, how the one of a file is found, and what an encoding cannot hold.
 */
import { isUtf8 } from 'node:buffer'
import iconv from 'iconv-lite'
import { withDotlessAsTex } from '#core/bibtex/write.ts'
import type { EncodingOption } from '#core/shared/contract.ts'
import { TEX_OF_DOTLESS } from '#core/tex/characters.ts'
import { EAST_ASIAN, guessEncoding, windowsForm } from './guessEncoding.ts'

export interface DecodedBib {
  /** Without the byte-order mark. */
  text: string
  encoding: string
  hadBom: boolean
  doubt?: Doubt
}

/** A text may have been read in the wrong encoding. */
export interface Doubt {
  encoding: string
  /** Some of its words, which will tell a reader. */
  words: string[]
  /** The user has seen them and found them right. */
  isSettled?: boolean
}

export interface EncodedBib {
  bytes: Buffer
  /** Characters that the encoding lacks were written as "?". */
  lossy: boolean
}

/** In the order of the Text Encoding menu. */
export const SUPPORTED_ENCODINGS: readonly EncodingOption[] = [
  { id: 'utf8', label: 'Unicode (UTF-8)' },
  { id: 'utf16le', label: 'Unicode (UTF-16 Little Endian)' },
  { id: 'utf16be', label: 'Unicode (UTF-16 Big Endian)' },
  { id: 'latin1', label: 'Western (ISO Latin 1)' },
  { id: 'latin9', label: 'Western (ISO Latin 9)' },
  { id: 'windows1252', label: 'Western (Windows Latin 1)' },
  { id: 'macroman', label: 'Western (Mac OS Roman)' },
  { id: 'latin2', label: 'Central European (ISO Latin 2)' },
  { id: 'windows1250', label: 'Central European (Windows Latin 2)' },
  { id: 'windows1251', label: 'Cyrillic (Windows)' },
  { id: 'koi8r', label: 'Cyrillic (KOI8-R)' },
  { id: 'greek', label: 'Greek (ISO 8859-7)' },
  { id: 'windows1253', label: 'Greek (Windows)' },
  { id: 'latin5', label: 'Turkish (ISO Latin 5)' },
  { id: 'windows1254', label: 'Turkish (Windows Latin 5)' },
  { id: 'shiftjis', label: 'Japanese (Shift JIS)' },
  { id: 'eucjp', label: 'Japanese (EUC)' },
  { id: 'gb18030', label: 'Simplified Chinese (GB 18030)' },
  { id: 'big5', label: 'Traditional Chinese (Big 5)' },
  { id: 'euckr', label: 'Korean (EUC)' },
]

const BYTE_ORDER_MARKS: Record<string, readonly number[]> = {
  utf8: [0xef, 0xbb, 0xbf],
  utf16le: [0xff, 0xfe],
  utf16be: [0xfe, 0xff],
}

const NOT_ASCII = /[\u{80}-\u{10ffff}]/gu

/** Whether every text can be written in it. */
export const isUnicode = (encoding: string): boolean => encoding.startsWith('utf')

export function encodingLabel(id: string): string {
  return optionOf(id).label
}

/** Finds the encoding by the byte-order mark, else by what the bytes and the file's own header allow, else by its words. */
export function decodeBib(bytes: Buffer): DecodedBib {
  const marked = SUPPORTED_ENCODINGS.find(({ id }) => hasMark(bytes, id))
  if (marked) return decodeBibAs(bytes, marked.id)
  const utf16 = unmarkedUtf16(bytes)
  if (utf16) return decodeBibAs(bytes, utf16)
  if (isUtf8(bytes)) return decodeBibAs(bytes, 'utf8')
  const named = decodeAsNamed(bytes)
  // In the other encodings almost any bytes are valid.
  const isProven = named && [...EAST_ASIAN.values()].includes(named.encoding)
  if (!isProven && isMostlyUtf8(bytes)) return decodeBibAs(bytes, 'utf8')
  if (named) return named
  const guess = guessEncoding(bytes)
  const guessed = decodeWhole(bytes, guess)
  if (guessed) return guessed
  const western = decodeWhole(bytes, 'windows1252') ?? decodeBibAs(bytes, 'latin1')
  return guess === 'windows1252' ? western : { ...western, doubt: doubtOf(western) }
}

/** Nothing when the header names no encoding, or one that the bytes contradict. */
function decodeAsNamed(bytes: Buffer): DecodedBib | undefined {
  const name = encodingOfHeader(bytes)
  if (!name) return undefined
  return decodeWhole(bytes, windowsForm(name, bytes.toString('latin1'))) ?? decodeWhole(bytes, name)
}

/** Nothing when some of the bytes are not valid in the encoding. */
function decodeWhole(bytes: Buffer, encoding: string | undefined): DecodedBib | undefined {
  const decoded = encoding === undefined ? undefined : decodeBibAs(bytes, encoding)
  return decoded?.text.includes('\uFFFD') ? undefined : decoded
}

export function doubtOf({ text, encoding }: DecodedBib): Doubt {
  const words = new Set<string>()
  for (const [word] of text.matchAll(/[^\s{}"#,=]{0,20}\P{ASCII}[^\s{}"#,=]{0,20}/gu)) {
    if (word.length > 1) words.add(word)
    if (words.size === 3) break
  }
  return { encoding, words: [...words] }
}

/** Bytes that are not valid in the encoding become U+FFFD, in UTF-8 what they are in Windows Latin 1. */
export function decodeBibAs(bytes: Buffer, encoding: string): DecodedBib {
  const { id } = optionOf(encoding)
  const hadBom = hasMark(bytes, id)
  const content = hadBom ? bytes.subarray(BYTE_ORDER_MARKS[id]!.length) : bytes
  const isDamaged = id === 'utf8' && !isUtf8(content)
  const text = isDamaged ? decodeDamagedUtf8(content) : iconv.decode(content, id, { stripBOM: false })
  return { text, encoding: id, hadBom }
}

/** UTF-16 without a mark has a zero in place of every second byte, but for what is not ASCII. */
function unmarkedUtf16(bytes: Buffer): string | undefined {
  const start = bytes.subarray(0, 1000)
  const zerosAt = (parity: number) => start.filter((byte, i) => byte === 0 && i % 2 === parity).length
  const [even, odd] = [zerosAt(0), zerosAt(1)]
  if (Math.max(even, odd) <= start.length / 8 || Math.min(even, odd) > start.length / 40) return undefined
  return even > odd ? 'utf16be' : 'utf16le'
}

/** The non-ASCII characters of UTF-8 as the group, or one byte that is part of none. Each byte is a character here. */
const UTF8_OR_STRAY =
  /((?:[\xc2-\xdf]|\xe0[\xa0-\xbf]|\xed[\x80-\x9f]|[\xe1-\xec\xee\xef][\x80-\xbf]|(?:\xf0[\x90-\xbf]|[\xf1-\xf3][\x80-\xbf]|\xf4[\x80-\x8f])[\x80-\xbf])[\x80-\xbf])|[\x80-\xff]/g

/** Whether it is a file in UTF-8 into which a few bytes of another encoding were pasted. */
function isMostlyUtf8(bytes: Buffer): boolean {
  let balance = 0
  for (const [, character] of bytes.toString('latin1').matchAll(UTF8_OR_STRAY)) balance += character ? 1 : -1
  return balance > 0
}

function decodeDamagedUtf8(bytes: Buffer): string {
  return bytes.toString('latin1').replace(UTF8_OR_STRAY, (found, character?: string) => {
    if (character) return Buffer.from(character, 'latin1').toString()
    const stray = iconv.decode(Buffer.from(found, 'latin1'), 'windows1252')
    return stray === '\uFFFD' ? found : stray
  })
}

/** Whether the bytes alone tell in which encoding they were written. */
export function tellsEncoding(bytes: Buffer, encoding: string): boolean {
  if (isUnicode(encoding)) return true
  const { text, doubt } = decodeBib(bytes)
  return !doubt && text === decodeBibAs(bytes, encoding).text
}

/** UTF-16 is always marked: nothing else in the file would tell it. */
export function encodeBib(text: string, encoding: string, withBom: boolean): EncodedBib {
  const { id } = optionOf(encoding)
  const { fitted, missing } = fittedTo(text, id)
  const lost = new Set(missing)
  const kept = lost.size ? fitted.replace(NOT_ASCII, char => (lost.has(char) ? '?' : char)) : fitted
  const bytes = iconv.encode(kept, id)
  const mark = withBom || id.startsWith('utf16') ? BYTE_ORDER_MARKS[id] : undefined
  return { bytes: mark ? Buffer.concat([Buffer.from(mark), bytes]) : bytes, lossy: lost.size > 0 }
}

/** Each character that the encoding cannot represent once, in the order of the text. */
export const lostChars = (text: string, encoding: string): string[] => fittedTo(text, optionOf(encoding).id).missing

/** The text with TeX in the place of what is typed only where the encoding has it, and what that lacks all the same. */
function fittedTo(text: string, id: string): { fitted: string; missing: string[] } {
  const missing = missingIn(id, text)
  if (!missing.some(char => TEX_OF_DOTLESS.has(char))) return { fitted: text, missing }
  const fitted = withDotlessAsTex(text)
  return { fitted, missing: missingIn(id, fitted) }
}

function missingIn(id: string, text: string): string[] {
  if (isUnicode(id)) return []
  const chars = new Set(text.match(NOT_ASCII))
  return [...chars].filter(char => char === '\uFFFD' || iconv.decode(iconv.encode(char, id), id) !== char)
}

function optionOf(id: string): EncodingOption {
  const option = SUPPORTED_ENCODINGS.find(known => known.id === id)
  if (!option) throw new Error(`Unknown text encoding: ${id}`)
  return option
}

function hasMark(bytes: Buffer, id: string): boolean {
  const mark = BYTE_ORDER_MARKS[id]
  return !!mark && mark.every((byte, i) => bytes[i] === byte)
}

/** The encoding that the line "%% Saved with string encoding …" names, by its label or any common name. */
function encodingOfHeader(bytes: Buffer): string | undefined {
  const name = /^%%\s*Saved with string encoding (.*)$/m.exec(bytes.toString('latin1'))?.[1]?.trim()
  if (!name) return undefined
  const byLabel = SUPPORTED_ENCODINGS.find(({ label }) => label.toLowerCase() === name.toLowerCase())
  if (byLabel) return byLabel.id
  if (!iconv.encodingExists(name)) return undefined
  const codec = iconv.getCodec(name)
  return SUPPORTED_ENCODINGS.find(({ id }) => iconv.getCodec(id) === codec)?.id
}
