import { expect, test } from 'vitest'
import { colorFieldLabelIndex, colorFieldToHex } from './colors.ts'

test.each([
  ['1', 1, '#FF3B30'],
  [' 007 ', 7, '#8E8E93'],
  ['0', undefined, undefined],
  ['8', undefined, '#000000'],
  ['4294967295', undefined, '#ffffff'],
  [String(0x0a3b30ff), undefined, '#0a3b30'],
  [String(2 ** 32 + 0x0a3b3000), undefined, '#0a3b30'],
  ['9'.repeat(400), undefined, undefined],
  ['-1', undefined, undefined],
  ['1.0', undefined, undefined],
  ['red', undefined, undefined],
  ['', undefined, undefined],
  [undefined, undefined, undefined],
])('"%s" is label %s, %s', (text, label, hex) => {
  expect(colorFieldLabelIndex(text)).toBe(label)
  expect(colorFieldToHex(text)).toBe(hex)
})
