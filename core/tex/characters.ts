// Characters and their TeX. Writing has one spelling for each, `{\"o}` or `{\ss}`; reading knows more commands than that.

/** Letters and signs that have a command of their own. */
const SPECIAL_CHARACTERS = {
  '¡': '{\\textexclamdown}',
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

/** What is written in characters that stand for themselves too, or as maths: it doesn't read back. */
const TYPOGRAPHY = {
  '\u00a0': ' ',
  // Thin spaces and line separators come with copied titles. Nobody sees them, and LaTeX stops at them.
  '\u2009': ' ',
  '\u200a': ' ',
  '\u2028': ' ',
  '\u202f': ' ',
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
const MARK_OF_ACCENT = {
  '`': '\u0300',
  "'": '\u0301',
  '^': '\u0302',
  '~': '\u0303',
  '=': '\u0304',
  u: '\u0306',
  '.': '\u0307',
  '"': '\u0308',
  r: '\u030a',
  H: '\u030b',
  v: '\u030c',
  d: '\u0323',
  c: '\u0327',
  k: '\u0328',
  b: '\u0331',
}

/** Accents that are only read. */
const MORE_ACCENTS = {
  h: '\u0309',
  G: '\u030f',
  textcommabelow: '\u0326',
  t: '\u0361',
}

/** Below an i or j there is room for its dot; accents above take the dotless letter. */
const ACCENTS_BELOW = 'dckb'

/** LaTeX takes the dot off an i below these itself, and Biber can't read `{\'\i}`: its accent is lost. */
const ACCENTS_OF_I = '`\'^"'

/** Commands that are only read: signs, words, and what prints nothing but space. */
const MORE_COMMANDS = {
  dh: 'ð',
  DH: 'Ð',
  th: 'þ',
  TH: 'Þ',
  dj: 'đ',
  DJ: 'Đ',
  ng: 'ŋ',
  NG: 'Ŋ',
  cc: 'ç',
  // The soft sign, which databases of mathematics write so.
  cprime: "'",
  dots: '…',
  textellipsis: '…',
  textendash: '–',
  textemdash: '—',
  textquoteleft: '`',
  textquoteright: "'",
  textquotedblleft: '“',
  textquotedblright: '”',
  textquotesingle: "'",
  quotedblbase: '„',
  quotesinglbase: '‚',
  glqq: '„',
  grqq: '“',
  glq: '‚',
  grq: '‘',
  guillemotleft: '«',
  guillemotright: '»',
  flqq: '«',
  frqq: '»',
  og: '« ',
  fg: '»',
  guilsinglleft: '‹',
  guilsinglright: '›',
  textcopyright: '©',
  textsection: '§',
  textdegree: '°',
  textcelsius: '°C',
  textperthousand: '‰',
  textmu: 'µ',
  textpm: '±',
  texttimes: '×',
  textdiv: '÷',
  textonesuperior: '¹',
  texttwosuperior: '²',
  textthreesuperior: '³',
  textonehalf: '½',
  textonequarter: '¼',
  textthreequarters: '¾',
  textbullet: '•',
  textperiodcentered: '·',
  textordfeminine: 'ª',
  textordmasculine: 'º',
  textquestiondown: '¿',
  textbackslash: '\\',
  textbraceleft: '{',
  textbraceright: '}',
  textasciitilde: '~',
  textunderscore: '_',
  textless: '<',
  textgreater: '>',
  textbar: '|',
  textasciicircum: '^',
  dag: '†',
  textdagger: '†',
  ddag: '‡',
  textdaggerdbl: '‡',
  P: '¶',
  pounds: '£',
  textsterling: '£',
  textyen: '¥',
  textcent: '¢',
  euro: '€',
  texteuro: '€',
  slash: '/',
  hyphen: '-',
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
  '\n': ' ',
  ',': ' ',
  thinspace: ' ',
  // Where a word may be parted, and what sets letters closer or sentences apart.
  '-': '',
  '/': '',
  '!': '',
  '@': '',
  protect: '',
  relax: '',
}

// ---- Writing

const ACCENT_OF_MARK = new Map(Object.entries(MARK_OF_ACCENT).map(([accent, mark]) => [mark, accent]))

const LETTER = /^[A-Za-z]$/

/** `é` → `{\'e}`; nothing for a character that is not one letter with one of the known accents. */
function accentedLetter(character: string): string | undefined {
  const [letter = '', mark = '', ...more] = character.normalize('NFD')
  const accent = ACCENT_OF_MARK.get(mark)
  if (!accent || !LETTER.test(letter) || more.length) return undefined
  const keepsDot = ACCENTS_BELOW + (letter === 'i' ? ACCENTS_OF_I : '')
  const dotless = (letter === 'i' || letter === 'j') && !keepsDot.includes(accent)
  return `{\\${accent}${LETTER.test(accent) ? ' ' : ''}${dotless ? '\\' : ''}${letter}}`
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
      const tex = accentedLetter(character)
      if (tex) letters.push([character, tex])
    }
  }
  return letters
}

const READ_BOTH_WAYS = [...accentedLetters(), ...Object.entries(SPECIAL_CHARACTERS)]

/**
 * ĩ ī ĭ ǐ ĵ ǰ. Of `{\=\i}` Biber makes what pdfLaTeX doesn't know, and a paper stops there. So they stay as typed, unless the
 * encoding of the file lacks them.
 */
export const TEX_OF_DOTLESS = new Map(READ_BOTH_WAYS.filter(([, tex]) => /^\{\\.+\\[ij]\}$/.test(tex)))

export const TEX_OF_CHARACTER = new Map(
  [...READ_BOTH_WAYS, ...Object.entries(TYPOGRAPHY)].filter(([character]) => !TEX_OF_DOTLESS.has(character)),
)

/** By the spelling that is written, or once was: TeX prints `{!'}` as it stands. */
export const CHARACTER_OF_TEX = new Map([
  ...READ_BOTH_WAYS.map(([character, tex]) => [tex, character] as const),
  ["{!'}", '¡'],
])

// ---- Reading

const characterwise = (from: string, to: string): ReadonlyMap<string, string> => {
  const characters = Array.from(to)
  return new Map(Array.from(from, (character, index) => [character, characters[index]!]))
}

/** Characters as they stand above the line, and below it. */
export const RAISED = characterwise(
  '0123456789+−=()abcdefghijklmnoprstuvwxyzTβγ.,/*′°†±∓∞',
  '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ᵃᵇᶜᵈᵉᶠᵍʰⁱʲᵏˡᵐⁿᵒᵖʳˢᵗᵘᵛʷˣʸᶻᵀᵝᵞ.,/*′°†±∓∞',
)
export const LOWERED = characterwise('0123456789+−=()aehijklmnoprstuvxβγ.,⊙⊕', '₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₐₑₕᵢⱼₖₗₘₙₒₚᵣₛₜᵤᵥₓᵦᵧ.,⊙⊕')

/** What commands without an argument print, by their names. */
export const CHARACTER_OF_COMMAND = new Map([
  ...Object.entries(SPECIAL_CHARACTERS).map(([character, tex]) => [tex.slice(2, -1), character] as const),
  ...Object.entries(MORE_COMMANDS),
])

/** What commands make of their argument, by their names; nothing when it is not for them. */
export const CHANGE_OF_ARGUMENT = new Map<string, (text: string) => string | undefined>([
  ...Object.entries({ ...MARK_OF_ACCENT, ...MORE_ACCENTS }).map(
    ([accent, mark]) => [accent, (text: string) => withMark(accent, mark, text)] as const,
  ),
  // Letters other than the two of ordinal numbers stand in the line.
  ['textsuperscript', text => (text === 'o' ? 'º' : text === 'a' ? 'ª' : withDigits(text, RAISED))],
  ['textsubscript', text => withDigits(text, LOWERED)],
  // BibTeX's manual proposes it for sorting by a hidden text.
  ['noopsort', () => ''],
])

const withDigits = (text: string, places: ReadonlyMap<string, string>): string =>
  text.replace(/[\d+]|--?/g, sign => places.get(sign[0] === '-' ? '−' : sign)!)

const DOTTED: Record<string, string> = { ı: 'i', ȷ: 'j' }

/** `e` → `é`. TeX puts the accent on the first of several letters. */
function withMark(accent: string, mark: string, text: string): string | undefined {
  if (!text && (accent === '~' || accent === '^')) return accent
  const [letter = ''] = text
  if (!/\p{L}/u.test(letter)) return undefined
  const base = ACCENTS_BELOW.includes(accent) ? letter : (DOTTED[letter] ?? letter)
  return (base + mark + text.slice(letter.length)).normalize('NFC')
}
