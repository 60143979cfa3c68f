// Interface languages: which there are, which one a user gets, and the function that turns a text key into a text.

import { ar } from './catalogs/ar.ts'
import { bn } from './catalogs/bn.ts'
import { cs } from './catalogs/cs.ts'
import { da } from './catalogs/da.ts'
import { de } from './catalogs/de.ts'
import { el } from './catalogs/el.ts'
import { en, type Catalog } from './catalogs/en.ts'
import { englishOnly } from './catalogs/englishOnly.ts'
import { es } from './catalogs/es.ts'
import { fa } from './catalogs/fa.ts'
import { fi } from './catalogs/fi.ts'
import { fr } from './catalogs/fr.ts'
import { he } from './catalogs/he.ts'
import { hi } from './catalogs/hi.ts'
import { hu } from './catalogs/hu.ts'
import { id } from './catalogs/id.ts'
import { it } from './catalogs/it.ts'
import { ja } from './catalogs/ja.ts'
import { ko } from './catalogs/ko.ts'
import { nl } from './catalogs/nl.ts'
import { pl } from './catalogs/pl.ts'
import { pt } from './catalogs/pt.ts'
import { ro } from './catalogs/ro.ts'
import { ru } from './catalogs/ru.ts'
import { sv } from './catalogs/sv.ts'
import { th } from './catalogs/th.ts'
import { tr } from './catalogs/tr.ts'
import { uk } from './catalogs/uk.ts'
import { ur } from './catalogs/ur.ts'
import { vi } from './catalogs/vi.ts'
import { zhHans } from './catalogs/zh-Hans.ts'

/** The languages in the order of the language picker, each named in itself. */
export const LOCALES = [
  { code: 'en', name: 'English' },
  { code: 'zh-Hans', name: '简体中文' },
  { code: 'es', name: 'Español' },
  { code: 'hi', name: 'हिन्दी' },
  { code: 'ar', name: 'العربية' },
  { code: 'fr', name: 'Français' },
  { code: 'pt', name: 'Português' },
  { code: 'ru', name: 'Русский' },
  { code: 'de', name: 'Deutsch' },
  { code: 'ja', name: '日本語' },
  { code: 'bn', name: 'বাংলা' },
  { code: 'id', name: 'Bahasa Indonesia' },
  { code: 'ur', name: 'اردو' },
  { code: 'it', name: 'Italiano' },
  { code: 'ko', name: '한국어' },
  { code: 'tr', name: 'Türkçe' },
  { code: 'vi', name: 'Tiếng Việt' },
  { code: 'pl', name: 'Polski' },
  { code: 'uk', name: 'Українська' },
  { code: 'nl', name: 'Nederlands' },
  { code: 'fa', name: 'فارسی' },
  { code: 'th', name: 'ไทย' },
  { code: 'sv', name: 'Svenska' },
  { code: 'el', name: 'Ελληνικά' },
  { code: 'cs', name: 'Čeština' },
  { code: 'ro', name: 'Română' },
  { code: 'hu', name: 'Magyar' },
  { code: 'da', name: 'Dansk' },
  { code: 'fi', name: 'Suomi' },
  { code: 'he', name: 'עברית' },
] as const

const OFFERED: ReadonlySet<string> = new Set(LOCALES.map(({ code }) => code))

export const ENGLISH = { ...en, ...englishOnly }

export type TextKey = keyof typeof ENGLISH

/** The texts of each language; a key outside them shows its English text. */
export const CATALOGS: Readonly<Record<string, Catalog | undefined>> = {
  en,
  'zh-Hans': zhHans,
  es,
  hi,
  ar,
  fr,
  pt,
  ru,
  de,
  ja,
  bn,
  id,
  ur,
  it,
  ko,
  tr,
  vi,
  pl,
  uk,
  nl,
  fa,
  th,
  sv,
  el,
  cs,
  ro,
  hu,
  da,
  fi,
  he,
} satisfies Record<(typeof LOCALES)[number]['code'], Catalog>

/** The language for the user's setting: the one chosen, else the system's when it is offered, else English. */
export function resolveLocale(setting: string | undefined, systemLocale: string | undefined): string {
  if (setting && OFFERED.has(setting)) return setting
  const system = systemLocale || 'en'
  if (OFFERED.has(system)) return system
  // The catalog is in simplified characters, which readers of traditional ones (Taiwan, Hong Kong) don't use.
  if (/^zh(-(CN|SG|Hans-.+))?$/i.test(system)) return 'zh-Hans'
  // Filipino is not Finnish.
  if (/^fil\b/i.test(system)) return 'en'
  const language = system.slice(0, 2).toLowerCase()
  return OFFERED.has(language) ? language : 'en'
}

/** Gives the text of a key with its {placeholders} filled; without parameters they stay as written. */
export type Translate = (key: TextKey, params?: Readonly<Record<string, string | number>>) => string

/** The texts name keys by the signs of a Mac: `⇧⌘Z`, elsewhere `Ctrl+Shift+Z`. */
const keysByName = (text: string): string =>
  text.replace(/(⇧?)⌘([A-Z])/g, (_, shift: string, key: string) => `Ctrl+${shift && 'Shift+'}${key}`)

export function makeT(code: string, mac = false): Translate {
  const texts: Readonly<Record<TextKey, string>> = { ...ENGLISH, ...CATALOGS[code] }
  return (key, params) => {
    const text = mac ? texts[key] : keysByName(texts[key])
    if (!params) return text
    return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => String(params[name] ?? placeholder))
  }
}
