/*
 * Runs the normal and the strict cleaning side by side on the same text for each use of a field,
 * then the two stricter file name options, then the checksum.
 */
import { expect, test } from 'vitest'
import { TypeManager } from '../model/types.ts'
import { crc32, sanitize, strictlySanitize } from './sanitize.ts'

const types = new TypeManager()

// `²` shows where the columns part: NFKD turns it into 2 for the strict key, while NFD leaves it
// whole and the key filter drops it.
test.each([
  // field, text, normal, strict
  ['Cite Key', 'Café, Bar.', 'Cafe-Bar.', 'Cafe-Bar.'],
  ['Cite Key', 'a  b', 'a--b', 'a--b'],
  ['Cite Key', 'R&D x²', 'R&D-x', 'RD-x2'],
  ['Cite Key', 'Stra{\\ss}e “ﬁeld” 日本', 'Strasse-field-', 'Strasse-field-'],
  ['Local-Url', 'J. {Phys}.: Conf/Ser. Größe?', 'J. Phys. Conf/Ser. Größe?', 'J. Phys. Conf/Ser. Größe?'],
  ['Doi', '/a b/é%41', '/ab/e41', '/ab/e41'],
  ['Title', '{\\"a} % b', '{\\"a} % b', '{\\"a} % b'],
])('%s: %s', (field, text, normal, strict) => {
  expect(sanitize(text, field, types)).toBe(normal)
  expect(strictlySanitize(text, field, types)).toBe(strict)
})

test('file names for every system', () => {
  expect(strictlySanitize('a<b>:c?', 'Local-Url', types, { localFileCleanOption: 3 })).toBe('abc')
  expect(strictlySanitize('Ærø', 'Local-Url', types, { localFileCleanOption: 4 })).toBe('ro')
})

test('crc32 takes the UTF-8 bytes', () => {
  expect(crc32('')).toBe(0)
  expect(crc32('123456789')).toBe(0xcbf43926)
  // These characters take two, three and four bytes.
  expect(crc32('é€😀')).toBe(0x84d8cda6)
  expect(crc32('\ud800')).toBe(0x1dc4a528)
})
