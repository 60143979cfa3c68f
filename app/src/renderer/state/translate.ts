import { makeT, resolveLocale, type Translate } from '#core/shared/i18n.ts'

/** Texts name keys as a Mac does: ⌘Z, ⇧⌘Z. */
const withKeys = (text: string): string =>
  globalThis.navigator?.platform.startsWith('Mac')
    ? text
    : text.replace(/(⇧?)⌘([A-Z])/g, (_, shift: string, key: string) => `Ctrl+${shift && 'Shift+'}${key}`)

/** The texts of the language that the setting asks for, with their keys as this system names them. */
export function storeT(locale: string): Translate {
  const t = makeT(resolveLocale(locale, globalThis.navigator?.language))
  return (key, params) => (params ? t(key, params) : withKeys(t(key)))
}
