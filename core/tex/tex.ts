// TeX and Unicode: `texify` writes text as TeX for the `.bib` file, `detexify` reads it for people.
// Both know a fixed vocabulary of braced commands, `{\"o}` or `{\ss}`; all else passes through unchanged.
// They run over every field of a library, so text in which there is nothing to convert comes back at once.

const SPECIAL_CHARACTERS = {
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

/** Typography that TeX writes in plain characters. These are not read back. */
const TYPOGRAPHY = {
  '\u00a0': ' ',
  '\u00ad': '-',
  '°': '$\\,^{\\circ}$',
  '±': '$\\pm$',
  '–': '--',
  '—': '---',
  '‘': '`',
  '’': "'",
  '‛': '`',
  '“': '``',
  '”': "''",
  '‟': '``',
  '•': '*',
  '\ufb00': 'ff',
  '\ufb01': 'fi',
  '\ufb02': 'fl',
  '\ufb03': 'ffi',
  '\ufb04': 'ffl',
}

/** What follows the backslash for an accent, and the mark that Unicode combines with the letter. */
const MARK_OF_ACCENT = new Map([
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
const ACCENT_OF_MARK = new Map([...MARK_OF_ACCENT].map(([accent, mark]) => [mark, accent]))

/** Below an i or j there is room for its dot; accents above take the dotless letter. */
const ACCENTS_BELOW = 'dckb'

const LETTER = /^[A-Za-z]$/

/** `é` → `{\'e}`; nothing for a character that is not one letter with one of the known accents. */
export function texifyChar(character: string): string | undefined {
  const [letter = '', mark = '', ...more] = character.normalize('NFD')
  const accent = ACCENT_OF_MARK.get(mark)
  if (!accent || !LETTER.test(letter) || more.length) return undefined
  const dotless = (letter === 'i' || letter === 'j') && !ACCENTS_BELOW.includes(accent)
  return `{\\${accent}${LETTER.test(accent) ? ' ' : ''}${dotless ? '\\' : ''}${letter}}`
}

/** `{\'e}` → `é`; nothing for a span that is no accent on one letter. */
export function detexifyAccentSpan(span: string): string | undefined {
  const accent = span.charAt(2)
  const mark = MARK_OF_ACCENT.get(accent)
  if (!mark || (LETTER.test(accent) && span[3] !== ' ' && span[3] !== '\\')) return undefined
  let letter = span.slice(span[3] === ' ' ? 4 : 3, -1)
  if ((letter === '\\i' || letter === '\\j') && !ACCENTS_BELOW.includes(accent)) letter = letter.charAt(1)
  const composed = (letter + mark).normalize('NFC')
  return letter.length === 1 && composed.length === 1 ? composed : undefined
}

/** Latin letters with an accent, each with its TeX. */
function accentedLetters(): [string, string][] {
  const letters: [string, string][] = []
  for (const [first, last] of [
    [0x80, 0x24f],
    [0x1e00, 0x1eff],
  ] as const) {
    for (let code = first; code <= last; code++) {
      const character = String.fromCharCode(code)
      const tex = texifyChar(character)
      if (tex) letters.push([character, tex])
    }
  }
  return letters
}

const READ_BOTH_WAYS = [...accentedLetters(), ...Object.entries(SPECIAL_CHARACTERS)]

const TEX_OF_CHARACTER = new Map([...READ_BOTH_WAYS, ...Object.entries(TYPOGRAPHY)])

const CHARACTER_OF_TEX = new Map([
  ...READ_BOTH_WAYS.map(([character, tex]) => [tex, character] as const),
  ['{\\cc}', 'ç'],
  ['{\\textbraceleft}', '{'],
  ['{\\textbraceright}', '}'],
])
const LONGEST_SPAN = Math.max(...[...CHARACTER_OF_TEX.keys()].map(tex => tex.length))

/** How maths that begins with the key ends. */
export const END_OF_MATHS = new Map([
  ['$', '$'],
  ['$$', '$$'],
  ['\\(', '\\)'],
  ['\\[', '\\]'],
])

/** Commands whose first argument is an address, a key or maths: it works only as typed. */
const LITERAL_COMMAND = /\\(?:ensuremath|url|href|nolinkurl|path|cite[a-z]*\*?(?:\[[^\]]{0,1000}\]){0,2})\s*\{/y

const TO_TEXIFY = /[&%#_$\u0080-\uffff]/

/**
 * Writes characters as TeX and escapes `&`, `%`, `#` and `_`, which stay as typed in maths and addresses.
 * A `$` begins or ends maths; one without a partner, as in "The $100 laptop", is text and escaped too.
 */
export function texify(text: string): string {
  if (!TO_TEXIFY.test(text)) return text
  const source = text.normalize('NFC')
  let tex = ''
  let copied = 0
  let endOfMaths = ''
  /** Ends of maths that no longer come. */
  const missing = new Set<string>()
  for (let i = 0; i < source.length; i++) {
    const code = source.charCodeAt(i)
    if (code === 0x5c /* \ */ || code === 0x24 /* $ */) {
      if (endOfMaths) {
        if (source.startsWith(endOfMaths, i)) {
          i += endOfMaths.length - 1
          endOfMaths = ''
          continue
        }
      } else {
        const opening = code === 0x24 && source[i + 1] !== '$' ? '$' : source.slice(i, i + 2)
        const end = END_OF_MATHS.get(opening)
        if (end && !missing.has(end)) {
          if (hasEndOfMaths(source, i + opening.length, end)) {
            endOfMaths = end
            i += opening.length - 1
            continue
          }
          missing.add(end)
        }
        if (code === 0x24) {
          tex += source.slice(copied, i) + '\\'
          copied = i
        } else {
          LITERAL_COMMAND.lastIndex = i
          if (LITERAL_COMMAND.test(source)) {
            i = endOfArgument(source, LITERAL_COMMAND.lastIndex)
            continue
          }
        }
      }
      // The character after a backslash belongs to it.
      if (code === 0x5c && source.charCodeAt(i + 1) < 0x80) i++
    } else if (code === 0x26 /* & */ || code === 0x25 /* % */ || code === 0x23 /* # */ || code === 0x5f /* _ */) {
      if (endOfMaths) continue
      tex += source.slice(copied, i) + '\\'
      copied = i
    } else if (code >= 0x80) {
      let replacement = TEX_OF_CHARACTER.get(source.charAt(i))
      if (replacement === undefined) continue
      if (endOfMaths && replacement.startsWith('$')) {
        replacement = replacement.slice(1, -1) + (LETTER.test(source.charAt(i + 1)) ? ' ' : '')
      }
      tex += source.slice(copied, i) + replacement
      copied = i + 1
    }
  }
  return tex + source.slice(copied)
}

function hasEndOfMaths(text: string, start: number, end: string): boolean {
  for (let i = start; i < text.length; i++) {
    if (text.startsWith(end, i)) return true
    if (text.charCodeAt(i) === 0x5c) i++
  }
  return false
}

/** Where the braces that opened just before `start` close; the end of the text when they don't. */
function endOfArgument(text: string, start: number): number {
  let depth = 1
  for (let i = start; i < text.length; i++) {
    const code = text.charCodeAt(i)
    if (code === 0x7b) depth++
    else if (code === 0x7d && --depth === 0) return i
  }
  return text.length
}

/** Reads braced TeX as characters, and `\&`, `\%`, `\#`, `\_` and `\$` without their backslash. */
export function detexify(text: string): string {
  const source = text.includes("{!'}") ? text.replaceAll("{!'}", '¡') : text
  if (!source.includes('\\')) return source
  let result = ''
  let copied = 0
  let close = 0
  for (let open = source.indexOf('{\\'); open >= 0; open = source.indexOf('{\\', open + 1)) {
    if (close < open + 2) close = source.indexOf('}', open + 2)
    if (close < 0) break
    if (close - open >= LONGEST_SPAN) continue
    const span = source.slice(open, close + 1)
    const character = CHARACTER_OF_TEX.get(span) ?? detexifyAccentSpan(span)
    if (character === undefined) continue
    result += source.slice(copied, open) + character
    copied = close + 1
    open = close
  }
  return unescapeTexReserved(copied ? result + source.slice(copied) : source)
}

export function unescapeTexReserved(text: string): string {
  return text.includes('\\') ? text.replace(/\\([&%#_$])/g, '$1') : text
}

/** Writes braces that have no partner as commands, so that the text can stand in a braced field. */
export function balanceBraces(text: string): string {
  if (bracesPairUp(text)) return text
  const open: number[] = []
  const stray: number[] = []
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i)
    if (code === 0x7b) open.push(i)
    else if (code === 0x7d && open.pop() === undefined) stray.push(i)
  }
  let result = ''
  let copied = 0
  // Every unmatched closing brace stands before every unmatched opening one.
  for (const i of [...stray, ...open]) {
    result += text.slice(copied, i) + (text[i] === '{' ? '{\\textbraceleft}' : '{\\textbraceright}')
    copied = i + 1
  }
  return result + text.slice(copied)
}

/** Whether each "}" comes after the "{" of the same number. Every value that is written passes here. */
function bracesPairUp(text: string): boolean {
  let open = -1
  let close = -1
  do {
    open = text.indexOf('{', open + 1)
    close = text.indexOf('}', close + 1)
  } while (open !== -1 && open < close)
  return open === -1 && close === -1
}
