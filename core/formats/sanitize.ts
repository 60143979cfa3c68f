// Makes field text fit for a cite key, a file name or an address, and the checksum behind hashed name endings.

import type { TypeManager } from '../model/types.ts'
import { detexify } from '../tex/display.ts'

/** Names the cite key where a format asks for a field; no entry has a field of this name. */
export const CITE_KEY_FIELD = 'Cite Key'
export const LOCAL_FILE_FIELD = 'Local-Url'
const REMOTE_URL_FIELD = 'Url'

/** What a field's text is for, which decides what it may hold. */
export type TextUse = 'citeKey' | 'localFile' | 'remoteURL' | 'general'

export function textUse(fieldName: string, typeManager: TypeManager): TextUse {
  if (fieldName === CITE_KEY_FIELD) return 'citeKey'
  if (typeManager.isLocalFileField(fieldName) || fieldName === LOCAL_FILE_FIELD) return 'localFile'
  if (typeManager.isRemoteURLField(fieldName) || fieldName === REMOTE_URL_FIELD) return 'remoteURL'
  return 'general'
}

const INVALID_IN_CITE_KEY = /[^A-Za-z0-9!$&*+\-./:;<>?[\]^_`|]/g
const INVALID_IN_STRICT_CITE_KEY = /[^A-Za-z0-9\-./:;]/g
const INVALID_IN_FILE = /:/g
/** What some file system refuses, the solidus aside: it names folders. */
// oxlint-disable-next-line no-control-regex
const INVALID_IN_ANY_FILE = /[\u0001-\u001f"*:<>?\\|]/g
const INVALID_IN_URL = /[^A-Za-z0-9\-._~:/?#[\]@!$&'()*+,;=]/g

/** Characters at which BibTeX, Biber or LaTeX stops reading a cite key, or fails. */
export const UNREADABLE_IN_CITE_KEY = /[\s"#%'(),=\\{}~]/

/** Whether a cite key can't hold the character with this UTF-16 code. */
export function isInvalidCiteKeyChar(code: number): boolean {
  return String.fromCharCode(code).search(INVALID_IN_CITE_KEY) === 0
}

/** Text for a field: what the field can't hold is left out, accents become plain letters where they must. */
export function sanitize(text: string | undefined, fieldName: string, typeManager: TypeManager): string {
  if (!text) return ''
  switch (textUse(fieldName, typeManager)) {
    case 'citeKey':
      return replaceComposedCharacters(detexify(text)).replace(/\s/g, '-').replace(INVALID_IN_CITE_KEY, '')
    case 'localFile':
      return removeTeX(detexify(text)).replace(INVALID_IN_FILE, '')
    case 'remoteURL':
      return replaceComposedCharacters(detexify(text)).replace(INVALID_IN_URL, '')
    case 'general':
      return text
  }
}

export interface CleanOptions {
  /** 1 drops braces, 2 converts TeX twice. */
  citeKeyCleanOption?: number
  /** 3 leaves out what any file system refuses, 4 everything but ASCII as well. */
  localFileCleanOption?: number
}

/** Like `sanitize`, with fewer characters left in cite keys, and more letters found a plain form. */
export function strictlySanitize(
  text: string | undefined,
  fieldName: string,
  typeManager: TypeManager,
  { citeKeyCleanOption = 0, localFileCleanOption = 0 }: CleanOptions = {},
): string {
  if (!text) return ''
  switch (textUse(fieldName, typeManager)) {
    case 'citeKey': {
      let key = detexify(text)
      if (citeKeyCleanOption === 1) key = removeCurlyBraces(key)
      if (citeKeyCleanOption === 2) key = detexify(key)
      key = replaceComposedCharacters(key).replace(/\s/g, '-')
      return lossyASCII(key).replace(INVALID_IN_STRICT_CITE_KEY, '')
    }
    case 'localFile': {
      const name = removeTeX(detexify(text))
      return (localFileCleanOption === 4 ? lossyASCII(name) : name).replace(
        localFileCleanOption >= 3 ? INVALID_IN_ANY_FILE : INVALID_IN_FILE,
        '',
      )
    }
    case 'remoteURL':
    case 'general':
      return sanitize(text, fieldName, typeManager)
  }
}

/** Letters that no normalization takes apart. Generated keys depend on every row, odd ones included. */
const COMPOSED_CHAR_MAP = new Map([
  ['\u0132', 'IJ'],
  ['\u0133', 'ij'],
  ['\u0198', 'AE'],
  ['\u00e6', 'ae'],
  ['\u0152', 'OE'],
  ['\u0153', 'oe'],
  ['\ua74e', 'OO'],
  ['\ua74f', 'oo'],
  ['\ua732', 'AA'],
  ['\ua733', 'aa'],
  ['\ua734', 'AO'],
  ['\ua735', 'ao'],
  ['\ua736', 'AU'],
  ['\ua737', 'au'],
  ['\ua738', 'AV'],
  ['\ua739', 'av'],
  ['\ua73a', 'AV'],
  ['\ua73b', 'av'],
  ['\ua73c', 'AY'],
  ['\ua73d', 'ay'],
  ['\ua728', 'TZ'],
  ['\ua729', 'tz'],
  ['\ua760', 'VY'],
  ['\ua761', 'vy'],
  ['\u1d6b', 'ue'],
  ['\ufb00', 'ff'],
  ['\ufb01', 'fi'],
  ['\ufb02', 'fl'],
  ['\ufb03', 'ffi'],
  ['\ufb04', 'ffl'],
  ['\u1e9e', 'SS'],
  ['\u00df', 'ss'],
  ['\ufb05', 'it'],
  ['\ufb06', 'st'],
  ['\u00d8', 'O'],
  ['\u00f8', 'o'],
  ['\u0110', 'D'],
  ['\u0111', 'd'],
  ['\u0126', 'H'],
  ['\u0127', 'h'],
  ['\u0140', 'L'],
  ['\u0141', 'l'],
  ['\u0166', 'T'],
  ['\u0167', 't'],
  ['\u00d0', 'D'],
  ['\u00f0', 'd'],
  ['\u00de', 'TH'],
  ['\u00fe', 'th'],
])

const COMBINING_MARKS = /[\u0300-\u036f]|[\u1ab0-\u1aff]|[\u1dc0-\u1dff]|[\u20d0-\u20ff]|[\ufe20-\ufe2f]/g
const NOT_ASCII = /[^\0-\u007f]/gu

/** Letters without their accents, ligatures as letters. Other scripts stay. */
export function replaceComposedCharacters(text: string): string {
  return text
    .normalize('NFD')
    .replace(COMBINING_MARKS, '')
    .replace(NOT_ASCII, character => COMPOSED_CHAR_MAP.get(character) ?? character)
}

/** The nearest ASCII text; what has no ASCII form is dropped. */
function lossyASCII(text: string): string {
  return text
    .normalize('NFKD')
    .replace(COMBINING_MARKS, '')
    .replace(NOT_ASCII, character => COMPOSED_CHAR_MAP.get(character) ?? '')
}

/** Drops braces, `\{` and `\}` aside. */
function removeCurlyBraces(text: string): string {
  return text.replace(/(?<!\\)[{}]/g, '')
}

/** `\emph{Foo} $x$` → `emphFoo x` */
function removeTeX(text: string): string {
  return text.replace(/[$\\{}]/g, '')
}

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, index) => {
  let entry = index
  for (let round = 0; round < 8; round++) entry = entry & 1 ? (entry >>> 1) ^ 0xedb88320 : entry >>> 1
  return entry
})

/** CRC-32 as in zlib, of the text's UTF-8 bytes. */
export function crc32(text: string): number {
  let register = -1
  for (const byte of utf8Bytes(text)) register = (register >>> 8) ^ (CRC_TABLE[(register ^ byte) & 0xff] ?? 0)
  return ~register >>> 0
}

/** Half a surrogate pair becomes the three bytes of its own value. */
function utf8Bytes(text: string): number[] {
  const bytes: number[] = []
  for (const character of text) {
    const code = character.codePointAt(0) ?? 0
    if (code < 0x80) bytes.push(code)
    else if (code < 0x800) bytes.push(0xc0 | (code >> 6), 0x80 | (code & 0x3f))
    else if (code < 0x10000) bytes.push(0xe0 | (code >> 12), 0x80 | ((code >> 6) & 0x3f), 0x80 | (code & 0x3f))
    else {
      const rest = [0x80 | ((code >> 12) & 0x3f), 0x80 | ((code >> 6) & 0x3f), 0x80 | (code & 0x3f)]
      bytes.push(0xf0 | (code >> 18), ...rest)
    }
  }
  return bytes
}
