/*
 * Checks that a record survives writing and reading, and that other texts give nothing, among them
 * a tiny one that would unfold enormously.
 */
import { expect, it } from 'vitest'
import { decodeTmrlFile, encodeTmrlFile, relativePathOf } from './attachment.ts'

const file = { relativePath: 'Paper/Größe 1.pdf', bookmark: Buffer.from([0, 1, 255]), version: 3 }

it('reads what it writes', () => {
  const text = encodeTmrlFile(file)
  const record = decodeTmrlFile(`${text.slice(0, 20)}\n ${text.slice(20)}`)
  expect(record).toEqual(file)
  expect(encodeTmrlFile(record!)).toBe(text)
  // A copy is a new object without a remembered text, so it is encoded afresh.
  expect(encodeTmrlFile({ ...record, relativePath: 'b.pdf' })).not.toBe(text)
  expect(relativePathOf(record!)).toBe(file.relativePath)
})

/** A record whose one list holds another twice, and so on, `levels` deep. */
function doubling(levels: number): string {
  const bytes = [...Buffer.from('bplist00')]
  const offsets: number[] = []
  for (let level = 1; level <= levels; level++) {
    offsets.push(bytes.length)
    // A list of two members, both pointing to the object after it. Each level thus doubles the one
    // below: 3 levels end in 8 copies of the last value, 40 in about 10^12.
    bytes.push(0xa2, level, level)
  }
  offsets.push(bytes.length)
  bytes.push(0x09)
  const trailer = Buffer.alloc(32)
  trailer.set([1, 1], 6)
  trailer[15] = offsets.length
  trailer[31] = bytes.length
  return Buffer.from([...bytes, ...offsets, ...trailer]).toString('base64')
}

it('makes nothing of what is no record, however far it would unfold', () => {
  expect(decodeTmrlFile(doubling(3))).toBeDefined()
  const text = encodeTmrlFile(file)
  for (const value of ['', 'abc', 'YnBsaXN0', text.slice(0, 60), `${text} tmrl-url-1 = {x}`, doubling(40)]) {
    expect(decodeTmrlFile(value)).toBeUndefined()
  }
})
