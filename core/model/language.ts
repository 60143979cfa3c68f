// The language of a work as its entry names it: `ngerman`, `German`, `de-AT` or `ger`.

/** Names that languages have in LaTeX's packages only. */
const IN_LATEX = {
  de: 'ngerman austrian naustrian swissgerman nswissgerman',
  en: 'american australian british canadian newzealand ukenglish usenglish',
  fr: 'acadian canadien francais frenchb',
  hu: 'magyar',
  nb: 'norsk',
  nn: 'nynorsk',
  pt: 'brazil brazilian portuges',
  sl: 'slovene',
}

const LETTERS = 'abcdefghijklmnopqrstuvwxyz'.split('')

let codes: Map<string, string> | undefined

/** Codes of two letters, by themselves and by all names of their languages. */
function codesByName(): Map<string, string> {
  if (codes) return codes
  codes = new Map(Object.entries(IN_LATEX).flatMap(([code, names]) => names.split(' ').map(name => [name, code])))
  const english = new Intl.DisplayNames('en', { type: 'language', fallback: 'none' })
  for (const code of LETTERS.flatMap(first => LETTERS.map(second => first + second))) {
    const name = english.of(code)?.toLowerCase()
    if (name) codes.set(code, code).set(name, code)
  }
  return codes
}

/** The language's code of two letters; nothing for a text that names no language, or several. */
export function languageCode(text: string): string | undefined {
  const name = text.trim().toLowerCase().replace('_', '-')
  const isTag = /^[a-z]{2,3}(?:-[a-z]{2,4})?$/.test(name)
  return codesByName().get(name) ?? (isTag ? codesByName().get(new Intl.Locale(name).language) : undefined)
}
