/*
 * Checks that the bytes of a bibliography file are read in the right encoding and that text
 * survives being written. The detection cases feed crafted bytes to decodeBib, each row isolating
 * one kind of evidence. The writing cases send text through encodeBib and read the bytes back with
 * decodeBibAs, so the two directions vouch for each other. What lostChars reports must agree with
 * what encodeBib replaces.
 */
import iconv from 'iconv-lite'
import { expect, test } from 'vitest'
import { decodeBib, decodeBibAs, encodeBib, lostChars } from './encodings.ts'

/**
 * The title's brace stays open so that a row can append raw bytes as the end of the file.
 */
const header = (name: string) => `%% Saved with string encoding ${name} \n\n@misc{a, title = {`
const bytes = (text: string, ...codes: number[]) => Buffer.concat([Buffer.from(text), Buffer.from(codes)])

// In the first unmarked UTF-16 row, 一 (U+4E00) puts a zero at an even offset: 21 odd zeros and 1
// even in 44 bytes, within the limit of 44 / 40. The row with stray bytes has six UTF-8 characters
// against four strays, a balance of 2, so UTF-8 wins.
test.each([
  ['UTF-8 although the header names another encoding', bytes(`${header('Western (ISO Latin 1)')}é`), 'utf8', 'é'],
  ['a byte-order mark', Buffer.from('\uFEFFé', 'utf16le'), 'utf16le', 'é'],
  ['the zeros of UTF-16', Buffer.from('@misc{a, title = {一é}}', 'utf16le'), 'utf16le', '{一é}}'],
  ['the same, the other way round', Buffer.from('@misc{a, title = {é}}', 'utf16le').swap16(), 'utf16be', '{é}}'],
  ['the header by its label', bytes(header('Western (Mac OS Roman)'), 0x8e), 'macroman', 'é'],
  ['the header by a common name', bytes(header('ISO-8859-2'), 0xb9), 'latin2', 'š'],
  ['no header', bytes('x', 0x93, 0xe9), 'windows1252', 'x“é'],
  [
    'the header, though most of the bytes fit UTF-8',
    iconv.encode(`${header('GB18030')}模型系统`, 'gb18030'),
    'gb18030',
    '模型系统',
  ],
  ['the header, in its Windows form', bytes(header('Greek (ISO 8859-7)'), 0xe1, 0x96, 0xe2), 'windows1253', 'α–β'],
  ['a header that the bytes contradict', bytes(header('EUC-JP'), 0xe9), 'windows1252', 'é'],
  [
    'most of the bytes, and reads the others too',
    bytes('Größe für “Öl”', 0x94, 0xe9, 0x81, 0xc3),
    'utf8',
    'für “Öl””é\x81Ã',
  ],
  ['bytes that Windows lacks', bytes('x', 0x81, 0xe9), 'latin1', 'x\x81é'],
])('finds the encoding by %s', (_, file, encoding, end) => {
  const decoded = decodeBib(file)
  expect(decoded.encoding).toBe(encoding)
  expect(decoded.text.endsWith(end)).toBe(true)
})

test('what is written reads back, marked or not', () => {
  for (const [encoding, withBom] of [
    ['utf8', true],
    ['utf8', false],
    ['utf16be', false],
    ['shiftjis', false],
  ] as const) {
    const { bytes: written, lossy } = encodeBib('日本 @misc{a}', encoding, withBom)
    expect(lossy).toBe(false)
    const decoded = decodeBibAs(written, encoding)
    // UTF-16 comes back marked even though no mark was asked for.
    expect(decoded).toMatchObject({ text: '日本 @misc{a}', hadBom: withBom || encoding === 'utf16be' })
  }
})

test('letters that the encoding lacks become TeX where that is read, and only there', () => {
  const file = (name: string) => `% Līga\n@misc{k,\n\tauthor = {L${name}ga \\url{ī}},\n\turl = {ī}}`
  const saved = (encoding: string) => decodeBibAs(encodeBib(file('ī'), encoding, false).bytes, encoding).text
  expect(saved('latin1')).toBe(file('{\\=\\i}').replaceAll('ī', '?'))
  expect(saved('utf8')).toBe(file('ī'))
  expect(lostChars('@misc{k, title = {ĩīĭǐĵǰ}}', 'latin1')).toEqual([])

  const entry = (letter: string) => `@misc{k,\n\ttitle = {${letter}}}\n`
  const commented = '@misc{k,\n% was: @misc{old, note = {x}, }\n\ttitle = {T}}\n'
  const around = (letter: string) => entry(letter) + commented + entry(letter)
  // The commented-out entry must stay as it is and not keep the letters on either side from being
  // replaced.
  expect(encodeBib(around('ī'), 'latin1', false).bytes.toString()).toBe(around('{\\=\\i}'))
})

test('characters that the encoding lacks are named once and written as "?"', () => {
  // 𝒳 is a surrogate pair but counts as one character, so below it costs a single 0x3f.
  expect(lostChars('Σé𝒳Σ\uFFFD', 'windows1252')).toEqual(['Σ', '𝒳', '\uFFFD'])
  expect(encodeBib('Σé𝒳', 'latin1', false)).toEqual({ bytes: Buffer.from([0x3f, 0xe9, 0x3f]), lossy: true })
  expect(encodeBib('Σ', 'utf8', false).lossy).toBe(false)
  expect(() => encodeBib('a', 'klingon', false)).toThrow('klingon')
})
