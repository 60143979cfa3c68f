/**
 * Guesses the encoding of a text that doesn't name it, from the words with letters beyond a to z. In a wrong encoding
 * these turn into symbols, have capitals in their midst, or letters that no one language has.
 */
import { analyse } from 'chardet'
import iconv from 'iconv-lite'

/**
 * For each encoding, the letters beyond a to z of languages that are written in it, the most frequent first. In Latin
 * letters the last row is for the names in an English bibliography, which come from everywhere.
 */
const WESTERN = [
  'äöüß',
  'éèàêçôâîûïœùëæÿ',
  'óáíñúéü',
  'ãçéáíõêúóâàô',
  'èàìòéùó',
  'óàéíèòçúïü',
  'öäåé',
  'äõüöšž',
  'øæåéöäü',
  'íáðöóþéúýæ',
  'ëéïèöüó',
  'šžčáé',
  'éáöüíóäñçèøåýôãêðúëïþâàßæõšžòùì',
]
const CENTRAL_EUROPEAN = [
  'łąóęśćżńź',
  'íářéžčěýšůúťňďóöü',
  'áíčéšžúýľťňäďôóŕĺ',
  'éáőöóúíüű',
  'čšžćđ',
  'ăâîşţ',
  'üöäß',
  'éáöüíóćäčšžłńçřęşőëúýôâßăţîśżąěđźůűňľťď',
]
const TURKISH = ['ıüişğöçâî', 'éáöüíóıäñçèøåşğôãêúëïâàßæõšžòùì']
const CYRILLIC = [
  'оиаетнрсвлпкмудьябзыйючжцгхфэщшёъ',
  'аонитвеірлпкудмсзябйьгцючжшхєїфщґ',
  'аоеинрстувдкмплјзгбчћшцжњхљђфџ',
  'аеіноцрсклудвмятпзыьбгчйшжэхюўфё',
]
const GREEK = ['αοιετνσηρπκμςλυίόάγέδήωθχφβύώξζψϊϋΐΰ']

/** Of two encodings in which a text reads the same, the first is taken. */
const ALPHABETS: [encoding: string, alphabets: string[]][] = [
  ['windows1252', WESTERN],
  ['macroman', WESTERN],
  ['windows1250', CENTRAL_EUROPEAN],
  ['latin2', CENTRAL_EUROPEAN],
  ['latin5', TURKISH],
  ['windows1251', CYRILLIC],
  ['koi8r', CYRILLIC],
  ['greek', GREEK],
]

/** These are recognised by their frequent characters. By the names that `chardet` has for them. */
export const EAST_ASIAN = new Map([
  ['GB18030', 'gb18030'],
  ['Big5', 'big5'],
  ['Shift_JIS', 'shiftjis'],
  ['EUC-JP', 'eucjp'],
  ['EUC-KR', 'euckr'],
])

const WORD = /(?<![A-Za-z\x80-\xff])[A-Za-z]{0,40}[\x80-\xff][A-Za-z\x80-\xff]{0,40}/g
/** Words may be joined by a dash, as in “Navier–Stokes”. */
const WORD_END = /\n|(?<=\p{L}{3})[–—](?=\p{L}{3})/u
/** More words than this tell nothing new. */
const ENOUGH_WORDS = 2000
/** By how many foreign words the next reading must be worse. */
const CLEAR_LEAD = 0.5
/** The same for Western, in which most libraries are. */
const WESTERN_LEAD = 0.15
/** What each place in the alphabet counts against a letter, in foreign words. */
const RARITY = 0.03

/** Bytes that mean nothing in an encoding, or hardly anything there, but dashes, quotes or Ά in its Windows form. */
const WINDOWS_FORMS = new Map([
  ['latin1', { id: 'windows1252', signs: /[\x80-\x9f]/ }],
  ['latin5', { id: 'windows1254', signs: /[\x80-\x9f]/ }],
  ['greek', { id: 'windows1253', signs: /[\x80-\x9f]|(?<![\xb6-\xfe])\xa2(?=[\xc1-\xfe])/ }],
])

/** The encoding itself, or its Windows form if the text, which has a character for each byte, is in that. */
export function windowsForm(encoding: string, text: string): string {
  const windows = WINDOWS_FORMS.get(encoding)
  return windows?.signs.test(text) ? windows.id : encoding
}

/** One of the encodings of the menu, or nothing while it is unsure. For text that is not Unicode. */
export function guessEncoding(bytes: Buffer): string | undefined {
  const text = bytes.toString('latin1')
  const found = new Set<string>()
  for (const [word] of text.matchAll(WORD)) {
    if (tells(word)) found.add(word)
    if (found.size === ENOUGH_WORDS) break
  }
  const words = Buffer.from([...found].join('\n'), 'latin1')
  const readings = ALPHABETS.map(([name, alphabets]) => {
    const encoding = windowsForm(name, text)
    const read = iconv.decode(words, encoding)
    return { encoding, read, ...bestLanguage(read.split(WORD_END), alphabets) }
  })
  const [best, ...others] = readings.toSorted((a, b) => a.strangeness - b.strangeness)
  const next = others.find(({ read }) => read !== best!.read)

  // Chinese looks like letters at random in all of these.
  if (best!.foreign > best!.telling / 5) {
    const eastAsian = guessEastAsian(text)
    if (eastAsian) return eastAsian
  }
  const clearLead = best!.encoding === 'windows1252' ? WESTERN_LEAD : CLEAR_LEAD
  const isClear = best!.foreign <= best!.telling / 2 && (!next || next.strangeness - best!.strangeness >= clearLead)
  return isClear ? readings.find(({ read }) => read === best!.read)!.encoding : undefined
}

/** Signs that stand side by side in no Western text, but do in place of Chinese: `±±¾©` for 北京. */
const SIGNS = /(?![°®™²³]{2})[^\p{L}\p{P}\s]{2}/u

/** A lone letter, a symbol or a unit, such as `é`, `°` or `µm`, is none the wiser in any encoding. */
function tells(word: string): boolean {
  const read = iconv.decode(Buffer.from(word, 'latin1'), 'windows1252')
  return /[\uFFFD\x80-\x9f]|\p{L}.*\p{L}/u.test(read) ? !/^µ[a-z]{0,3}$/i.test(read) : SIGNS.test(read)
}

interface Fit {
  /** How many of the words have letters beyond a to z, or what must be misread ones. */
  telling: number
  /** How many of the words the language can't have. */
  foreign: number
  /** The same, and a little for each of the others: the rarer its letters, the more. */
  strangeness: number
}

function bestLanguage(words: readonly string[], alphabets: readonly string[]): Fit {
  const letters = words.map(lettersOf)
  return alphabets.map(alphabet => fitOf(letters, alphabet)).reduce((a, b) => (b.strangeness < a.strangeness ? b : a))
}

function fitOf(words: readonly (string | undefined)[], alphabet: string): Fit {
  const fit = { telling: 0, foreign: 0, strangeness: 0 }
  for (const letters of words) {
    const places = letters === undefined ? [-1] : Array.from(letters, letter => alphabet.indexOf(letter))
    if (places.length) fit.telling++
    if (places.includes(-1)) fit.foreign++
    else if (places.length) fit.strangeness += (RARITY * places.reduce((a, b) => a + b)) / places.length
  }
  fit.strangeness += fit.foreign
  return fit
}

const PUNCTUATION = /^[\s“”‘’„‚«»‹›–—•°¡¿-]+|[\s“”‘’„‚«»‹›–—…•®™-]+$/g
const ELISION = /^\p{L}{1,2}’|’(?:s|t|re|ll|d|m|ve)$/iu

const VOWEL = '[aeiouyáéíóúýäëöüâêîôûěů]'
const CONSONANT = '[b-df-hj-np-tv-xz]'
/** What no language spells so, but a letter that was misread does. */
const MISREAD = new RegExp(
  [
    // Central European or Turkish in a Western encoding:
    `${VOWEL}[òøæ]${VOWEL}|è${VOWEL}|^è(?![rv])|ø[íá]`, // Kuèera, Benèík, Jiøí
    String.raw`[oe]viæ$|[ìù]\p{L}|eò$|õs?$|yõ|ã(?!o|e|s?$)`, // Petroviæ, Vanìk, Plzeò, Erdõs, Gyõr, Nãstase
    `ñ(?!${VOWEL})|${CONSONANT}[ñğ]`, // Poznañ
    String.raw`^ý|ý\p{L}*ý|þ$|${VOWEL}þ${VOWEL}|[^l]þ${CONSONANT}`, // Ýstanbul, Yýldýz, Barýþ, Ayþe
    '[ao]ðl|oðan$|uðb', // Çaðlar, Doðan, Tuðba
    // Western in a Central European one:
    `${VOWEL}${CONSONANT}{1,2}(?<!n)[čš]${CONSONANT}|nč(?![nk])${CONSONANT}|č[dglmrsv]e|[cglps]č$`, // Genčve, Rivičre
    `^${CONSONANT}{1,3}[čřš][dlnr]|^ř[rs]|ř[yý]|[jlmns]ř|${CONSONANT}ř[glmnrs]`, // Bjřrn, Řystein, Tromsř
    String.raw`${CONSONANT}ć${CONSONANT}|^ĺ|ĺ[dglrs]|\p{L}đ[mrs]`, // Kjćr, Ĺse, Gĺrding, Friđrik
    `ń${VOWEL}|[ăő][eo]|ę${VOWEL}|ď[lstv]|ŕ(?:$|${VOWEL})|${CONSONANT}ň$`, // Nińo, Joăo, Corręa, naďve, Papŕ, Nicolň
    // Western in a Turkish one:
    `[eioöuü]${CONSONANT}{1,2}ı|skı$|uğm|iğr|^ş[oó]r`, // Novotnı, Guğmundsson, Şorsteinn
    // One Central European encoding in the other, Cyrillic in Greek, the signs of Mac OS:
    String.raw`^ą|ą${VOWEL}|[ąęł]\p{L}*š`, // Maruąić, Błšd
    String.raw`(?-i:ς)\p{L}|[βγδζθκλμνξπρστφχψ]{4}`, // Μΰςεμΰςθκΰ
    String.raw`^ÿ|\p{L}{4}ís$|nít$`, // Alzheimerís
  ].join('|'),
  'iu',
)

/** The letters of a word that are not ASCII, in lower case. Nothing for what can be no word. */
function lettersOf(written: string): string | undefined {
  const word = written.replace(PUNCTUATION, '').replace(ELISION, '')
  const letters = word.replace(/[A-Za-zµ]/g, '')
  const hasCapitalInside = /\p{Ll}\p{Lu}|\p{L}(?![A-Z])\p{Lu}\p{Ll}/u.test(word.replace(/[a-z][A-Z]/g, ''))
  const mixesScripts = /[\p{Script=Greek}\p{Script=Cyrillic}]/u.test(letters) && letters !== word
  const lacksAscii = letters.length > 1 && letters === word && /\p{Script=Latin}/u.test(word)
  if (!/^\p{L}*$/u.test(word) || hasCapitalInside || mixesScripts || lacksAscii || MISREAD.test(word)) return undefined
  return letters.replaceAll('İ', 'ı').toLowerCase()
}

const ENOUGH_LINES = 1000
/** `chardet` gives no verdict on fewer bytes beyond ASCII, though a single word may be clear. */
const LEAST_SAMPLE = 100

function guessEastAsian(text: string): string | undefined {
  const found = text.matchAll(/^.*[\x80-\xff].*\n?/gm).take(ENOUGH_LINES)
  const lines = Array.from(found, ([line]) => line).join('')
  const beyondAscii = lines.replace(/[^\x80-\xff]+/g, '').length
  const sample = Buffer.from(lines.repeat(Math.ceil(LEAST_SAMPLE / beyondAscii)), 'latin1')
  const isValid = (encoding: string) => !iconv.decode(sample, encoding).includes('\uFFFD')
  const [best, next] = analyse(sample)
    .map(({ name, confidence }) => ({ encoding: EAST_ASIAN.get(name), confidence }))
    .filter(({ encoding }) => encoding && isValid(encoding))
  return best && best.confidence >= 50 && best.confidence - (next?.confidence ?? 0) >= 10 ? best.encoding : undefined
}
