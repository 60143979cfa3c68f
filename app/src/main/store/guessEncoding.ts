/**
 * Guesses the encoding of a text that doesn't name it, from the words with letters beyond a to z. In a wrong encoding
 * these turn into symbols, have capitals in their midst, or letters that no one language has.
 */
import { analyse } from 'chardet'
import iconv from 'iconv-lite'

/**
 * For each encoding, the letters beyond a to z of languages that are written in it, the most frequent first. The last row
 * of the Western ones is for the names in a bibliography, which come from everywhere.
 */
const WESTERN = [
  'äöüß',
  'éèàêçôâîûïœùëæÿ',
  'óáíñúéü',
  'ãçéáíõêúóâàô',
  'èàìòéùó',
  'öäåé',
  'äõüöšž',
  'øæåéöäü',
  'íáðöóþéúýæ',
  'ëéïèöüó',
  'šžčáé',
  'éáöüíóäñçèøåôãêúëïâàßæ',
]
const CENTRAL_EUROPEAN = ['łąóęśćżńź', 'íářéžčěýšůúťňďóöü', 'áíčéšžúýľťňäďôóŕĺ', 'éáőöóúíüű', 'čšžćđ', 'ăâîşţ', 'üöäß']
const TURKISH = ['ıüişğöçâî']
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
const EAST_ASIAN = new Map([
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
/** What each place in the alphabet counts against a letter, in foreign words. */
const RARITY = 0.03

/** One of the encodings of the menu, or nothing while it is unsure. For text that is not Unicode. */
export function guessEncoding(bytes: Buffer): string | undefined {
  const text = bytes.toString('latin1')
  const found = new Set<string>()
  for (const [word] of text.matchAll(WORD)) {
    if (tells(word)) found.add(word)
    if (found.size === ENOUGH_WORDS) break
  }
  const words = Buffer.from([...found].join('\n'), 'latin1')
  const readings = ALPHABETS.map(([encoding, alphabets]) => {
    const read = iconv.decode(words, encoding)
    return { encoding, read, ...bestLanguage(read.split(WORD_END), alphabets) }
  })
  const [best, ...others] = readings.toSorted((a, b) => a.strangeness - b.strangeness)
  const next = others.find(({ read }) => read !== best!.read)

  // Chinese looks like letters at random in all of these.
  if (best!.foreign > found.size / 5) {
    const eastAsian = guessEastAsian(text)
    if (eastAsian) return eastAsian
  }
  const isClear = best!.foreign <= found.size / 2 && (!next || next.strangeness - best!.strangeness >= CLEAR_LEAD)
  return isClear ? readings.find(({ read }) => read === best!.read)!.encoding : undefined
}

/** A lone letter, a symbol or a unit, such as `é`, `°` or `µm`, is none the wiser in any encoding. */
function tells(word: string): boolean {
  const read = iconv.decode(Buffer.from(word, 'latin1'), 'windows1252')
  return /[\uFFFD\x80-\x9f]|\p{L}.*\p{L}/u.test(read) && !/^µ[a-z]{0,3}$/i.test(read)
}

interface Fit {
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
  const fit = { foreign: 0, strangeness: 0 }
  for (const letters of words) {
    const places = letters === undefined ? [-1] : Array.from(letters, letter => alphabet.indexOf(letter))
    if (places.includes(-1)) fit.foreign++
    else if (places.length) fit.strangeness += (RARITY * places.reduce((a, b) => a + b)) / places.length
  }
  fit.strangeness += fit.foreign
  return fit
}

const PUNCTUATION = /^[\s“”‘’„‚«»‹›–—•°¡¿©-]+|[\s“”‘’„‚«»‹›–—…•®™-]+$/g
const ELISION = /^\p{L}{1,2}’|’(?:s|t|re|ll|d|m|ve)$/iu

const VOWEL = '[aeiouyáéíóúýäëöüâêîôûěů]'
const CONSONANT = '[b-df-hj-np-tv-xz]'
/** What no language spells so, but a letter that was misread does: "Genčve", "Kuèera", "Nińo", "Poznañ", "Alzheimerís". */
const MISREAD = new RegExp(
  [
    `${VOWEL}[èòøæ]${VOWEL}`,
    `${VOWEL}${CONSONANT}{1,2}(?<!n)[čš]${CONSONANT}`,
    `nč(?![nk])${CONSONANT}`,
    `^${CONSONANT}{1,3}[čřš][dlnr]`,
    '^(?:ř[rs]|ÿ|è(?![rv]))',
    `ń${VOWEL}|ñ(?!${VOWEL})|${CONSONANT}[ñğ]|[ăő][eo]|ďv`,
    String.raw`\p{L}{4}ís$|nít$`,
  ].join('|'),
  'iu',
)

/** The letters of a word that are not ASCII, in lower case. Nothing for what can be no word. */
function lettersOf(written: string): string | undefined {
  const word = written.replace(PUNCTUATION, '').replace(ELISION, '')
  const letters = word.replace(/[a-zµ]/gi, '')
  const hasCapitalInside = /\p{Ll}\p{Lu}|\p{L}(?![A-Z])\p{Lu}\p{Ll}/u.test(word.replace(/[a-z][A-Z]/g, ''))
  const mixesScripts = /[\p{Script=Greek}\p{Script=Cyrillic}]/u.test(letters) && letters !== word
  if (!/^\p{L}*$/u.test(word) || hasCapitalInside || mixesScripts || MISREAD.test(word)) return undefined
  return letters.replaceAll('İ', 'ı').toLowerCase()
}

const ENOUGH_LINES = 1000
/** `chardet` gives no verdict on less text than this, though the text may be clear. */
const LEAST_SAMPLE = 400

function guessEastAsian(text: string): string | undefined {
  const found = text.matchAll(/^.*[\x80-\xff].*\n?/gm).take(ENOUGH_LINES)
  const lines = Array.from(found, ([line]) => line).join('')
  const sample = Buffer.from(lines.repeat(Math.ceil(LEAST_SAMPLE / lines.length)), 'latin1')
  const isValid = (encoding: string) => !iconv.decode(sample, encoding).includes('\uFFFD')
  const [best, next] = analyse(sample)
    .map(({ name, confidence }) => ({ encoding: EAST_ASIAN.get(name), confidence }))
    .filter(({ encoding }) => encoding && isValid(encoding))
  return best && best.confidence >= 50 && best.confidence - (next?.confidence ?? 0) >= 10 ? best.encoding : undefined
}
