/*
 * Runs label numbers, packed colours and unreadable texts through `colorFieldToHex`; 8, one past
 * the last label, is read as packed, and dropping its lowest byte leaves black.
 */
import { expect, test } from 'vitest'
import { colorFieldToHex } from './colors.ts'

test.each([
  ['1', '#FF3B30'],
  [' 007 ', '#8E8E93'],
  ['0', undefined],
  ['8', '#000000'],
  ['4294967295', '#ffffff'],
  [String(0x0a3b30ff), '#0a3b30'],
  [String(2 ** 32 + 0x0a3b3000), '#0a3b30'],
  ['9'.repeat(400), undefined],
  ['-1', undefined],
  ['1.0', undefined],
  ['red', undefined],
  ['', undefined],
  [undefined, undefined],
])('"%s" has the colour %s', (text, hex) => {
  expect(colorFieldToHex(text)).toBe(hex)
})
