// An attached file is a field `Tmrl-File-N`: a binary property list in base64, which other programs read too. It holds
// the file's path and, from a Mac, a bookmark that finds the file after it was moved.

import { parseBuffer } from 'bplist-parser'
import createPlist from 'bplist-creator'

/** Node's. Declared here and not for all of this folder, which otherwise runs anywhere. */
type Buffer = ReturnType<typeof createPlist>
declare const Buffer: { from(text: string, encoding: 'base64'): Buffer }

/** Read from a file, a record keeps what else it holds. Records never change: make a new one. */
export interface TmrlFilePlist {
  /** Relative to the folder of the `.bib` file. */
  readonly relativePath?: string
  readonly bookmark?: Buffer
  readonly [key: string]: unknown
}

/** How the base64 text of every binary property list begins. */
const TMRL_FILE_PREFIX = 'YnBsaXN0'

export function isTmrlFileBlob(value: string): boolean {
  return value.startsWith(TMRL_FILE_PREFIX)
}

/** The names of the fields; the group is the number. */
export const TMRL_FILE_RE = /^tmrl-file-(\d+)$/i

/** Under which the library keeps the record of an item's field. */
export function tmrlFileKey(itemId: string, fieldName: string): string {
  return `${itemId}\0${fieldName.toLowerCase()}`
}

/** The id of the entry that such a key is for. */
export const tmrlFileOwner = (key: string): string => key.slice(0, key.indexOf('\0'))

export function relativePathOf(plist: TmrlFilePlist): string | undefined {
  const path: unknown = plist?.relativePath
  return typeof path === 'string' ? path : undefined
}

/** The texts from which records were read. They are written back as another program made them, and at once. */
const texts = new WeakMap<TmrlFilePlist, string>()

/** Nothing for a text that is no record. */
export function decodeTmrlFile(value: string): TmrlFilePlist | undefined {
  // With more in it, the value swallowed what stands after it in a damaged entry. As a record it would lose that.
  if (!isTmrlFileBlob(value) || /[^A-Za-z\d+/=\s]/.test(value)) return undefined
  try {
    const bytes = Buffer.from(value, 'base64')
    if (unfoldsTooFar(bytes)) return undefined
    const [record] = parseBuffer<unknown>(bytes)
    if (typeof record !== 'object' || record === null) return undefined
    texts.set(Object.freeze(record) as TmrlFilePlist, value.replace(/\s+/g, ''))
    return record as TmrlFilePlist
  } catch {
    return undefined
  }
}

/** Throws for a record with values that the format lacks. */
export function encodeTmrlFile(plist: TmrlFilePlist): string {
  return texts.get(plist) ?? createPlist(plist).toString('base64')
}

/**
 * The lists and dictionaries of a record may share members, and reading makes a copy for each that holds one: a few
 * bytes can stand for billions. This counts the copies without making them.
 */
function unfoldsTooFar(bytes: Buffer): boolean {
  const limit = 10 * bytes.length
  const trailer = bytes.length - 32
  const offsetWidth = bytes.readUInt8(trailer + 6)
  const memberWidth = bytes.readUInt8(trailer + 7)
  const offsets = Number(bytes.readBigUInt64BE(trailer + 24))
  const sizes = new Map<number, number>()
  let steps = 0
  return sizeOf(Number(bytes.readBigUInt64BE(trailer + 16))) > limit

  function sizeOf(object: number): number {
    const known = sizes.get(object)
    if (known !== undefined) return known
    sizes.set(object, Infinity) // what holds itself has no end
    const start = bytes.readUIntBE(offsets + object * offsetWidth, offsetWidth)
    const kind = bytes.readUInt8(start) >> 4
    let size = 1
    if (kind >= 4) {
      let length = bytes.readUInt8(start) & 15
      let members = start + 1
      if (length === 15) {
        const lengthWidth = 2 ** (bytes.readUInt8(start + 1) & 15)
        length = bytes.readUIntBE(start + 2, lengthWidth)
        members = start + 2 + lengthWidth
      }
      const isDict = kind === 13
      if (isDict || kind === 10) {
        for (let i = 0; i < (isDict ? 2 * length : length) && size <= limit; i++) {
          if (++steps > limit) return Infinity
          size += sizeOf(bytes.readUIntBE(members + i * memberWidth, memberWidth))
        }
      } else {
        size += length
      }
    }
    sizes.set(object, size)
    return size
  }
}
