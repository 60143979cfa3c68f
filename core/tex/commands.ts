// What TeX's commands for letters and signs print, however they are spelled: `\"o`, `\"{o}`, `{\"o}`, `\o{}`, `\'{\i}`.

/** Those that `texify` writes too. */
export const SPECIAL_CHARACTERS = {
  '¡': "{!'}",
  '§': '{\\S}',
  '©': '{\\copyright}',
  '®': '{\\textregistered}',
  Å: '{\\AA}',
  Æ: '{\\AE}',
  Ø: '{\\O}',
  ß: '{\\ss}',
  å: '{\\aa}',
  æ: '{\\ae}',
  ø: '{\\o}',
  Ł: '{\\L}',
  ł: '{\\l}',
  Œ: '{\\OE}',
  œ: '{\\oe}',
  '…': '{\\ldots}',
  '™': '{\\texttrademark}',
  ı: '{\\i}',
  ȷ: '{\\j}',
}

/** More commands that print a sign or a word. `texify` writes none of them. */
const ONLY_READ = {
  dh: 'ð',
  DH: 'Ð',
  th: 'þ',
  TH: 'Þ',
  dj: 'đ',
  DJ: 'Đ',
  ng: 'ŋ',
  NG: 'Ŋ',
  cc: 'ç',
  dots: '…',
  textellipsis: '…',
  textendash: '–',
  textemdash: '—',
  textquoteleft: '`',
  textquoteright: "'",
  textquotedblleft: '“',
  textquotedblright: '”',
  guillemotleft: '«',
  guillemotright: '»',
  textdegree: '°',
  textbullet: '•',
  textperiodcentered: '·',
  textordfeminine: 'ª',
  textordmasculine: 'º',
  textexclamdown: '¡',
  textquestiondown: '¿',
  textbraceleft: '{',
  textbraceright: '}',
  textasciitilde: '~',
  textunderscore: '_',
  textless: '<',
  textgreater: '>',
  P: '¶',
  pounds: '£',
  euro: '€',
  texteuro: '€',
  slash: '/',
  TeX: 'TeX',
  LaTeX: 'LaTeX',
  LaTeXe: 'LaTeX2e',
  BibTeX: 'BibTeX',
  XeTeX: 'XeTeX',
  LuaTeX: 'LuaTeX',
  ConTeXt: 'ConTeXt',
  '&': '&',
  '%': '%',
  '#': '#',
  _: '_',
  $: '$',
  ' ': ' ',
  ',': ' ',
  // Where a word may be parted, and what sets letters closer or sentences apart.
  '-': '',
  '/': '',
  '!': '',
  '@': '',
}

/** What follows the backslash for an accent, and the mark that Unicode combines with the letter. */
export const MARK_OF_ACCENT = new Map([
  ['`', '\u0300'],
  ["'", '\u0301'],
  ['^', '\u0302'],
  ['~', '\u0303'],
  ['=', '\u0304'],
  ['u', '\u0306'],
  ['.', '\u0307'],
  ['"', '\u0308'],
  ['r', '\u030a'],
  ['H', '\u030b'],
  ['v', '\u030c'],
  ['d', '\u0323'],
  ['c', '\u0327'],
  ['k', '\u0328'],
  ['b', '\u0331'],
])

/** Accents that `texify` doesn't write. */
const MARKS_ONLY_READ = new Map([
  ['h', '\u0309'],
  ['G', '\u030f'],
  ['textcommabelow', '\u0326'],
  ['t', '\u0361'],
])

/** Below an i or j there is room for its dot; accents above take the dotless letter. */
export const ACCENTS_BELOW = 'dckb'

/** What commands without an argument print. */
const CHARACTER_OF_COMMAND = new Map([
  ...Object.entries(SPECIAL_CHARACTERS)
    .filter(([, tex]) => tex.startsWith('{\\'))
    .map(([character, tex]) => [tex.slice(2, -1), character] as const),
  ...Object.entries(ONLY_READ),
])

const DOTTED = new Map([
  ['ı', 'i'],
  ['ȷ', 'j'],
])

/** What commands make of their argument. */
const CHANGE_OF_ARGUMENT = new Map<string, (text: string) => string | undefined>([
  ...[...MARK_OF_ACCENT, ...MARKS_ONLY_READ].map(
    ([accent, mark]) => [accent, (text: string) => withMark(accent, mark, text)] as const,
  ),
  // Letters other than the two of ordinal numbers stand in the line.
  ['textsuperscript', text => (text === 'o' ? 'º' : text === 'a' ? 'ª' : withDigits(text, '⁰¹²³⁴⁵⁶⁷⁸⁹'))],
  ['textsubscript', text => withDigits(text, '₀₁₂₃₄₅₆₇₈₉')],
  // Prints nothing: BibTeX's manual proposes it for sorting by a hidden text.
  ['noopsort', () => ''],
])

const withDigits = (text: string, digits: string): string => text.replace(/\d/g, digit => digits[Number(digit)]!)

/** What a command prints, and where it ends with all that belongs to it. */
interface Printed {
  text: string
  end: number
}

/** Blanks after a command made of letters, or after an accent, belong to it. */
const COMMAND = /\\(?:([a-zA-Z]+|["'`^~=.])[ \t]*|([^]))/y
const MOST_ACCENTS = 3
const LONGEST_ARGUMENT = 40

/** Nothing for a command that is not known. */
export function readCommand(source: string, start: number, accents = 0): Printed | undefined {
  COMMAND.lastIndex = start
  const [whole = '', word, sign = ''] = COMMAND.exec(source) ?? []
  const name = word ?? sign
  const end = start + whole.length
  const character = CHARACTER_OF_COMMAND.get(name)
  if (character !== undefined) return { text: character, end: word && source.startsWith('{}', end) ? end + 2 : end }
  const change = CHANGE_OF_ARGUMENT.get(name)
  const argument = change && accents < MOST_ACCENTS ? readArgument(source, end, accents) : undefined
  const text = argument && change!(argument.text)
  return text === undefined ? undefined : { text, end: argument!.end }
}

/** A letter, a command or what stands in braces. */
function readArgument(source: string, start: number, accents: number): Printed | undefined {
  if (source[start] === '\\') return readCommand(source, start, accents + 1)
  if (source[start] !== '{') return { text: source.slice(start, start + 1), end: start + 1 }
  let text = ''
  let depth = 1
  for (let i = start + 1; i < start + LONGEST_ARGUMENT;) {
    const character = source.charAt(i)
    if (character === '\\') {
      const printed = readCommand(source, i, accents + 1)
      if (!printed) return undefined
      text += printed.text
      i = printed.end
      continue
    }
    i++
    if (character === '{') depth++
    else if (character !== '}') text += character
    else if (--depth === 0) return { text: text.trim(), end: i }
  }
  return undefined
}

/** `e` → `é`. TeX puts the accent on the first of several letters. */
function withMark(accent: string, mark: string, text: string): string | undefined {
  if (!text && (accent === '~' || accent === '^')) return accent
  const [letter = ''] = text
  if (!/\p{L}/u.test(letter)) return undefined
  const base = ACCENTS_BELOW.includes(accent) ? letter : (DOTTED.get(letter) ?? letter)
  return (base + mark + text.slice(letter.length)).normalize('NFC')
}
