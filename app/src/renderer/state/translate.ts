import { makeT, resolveLocale, type Translate } from '#core/shared/i18n.ts'

/** The texts of the language that the setting asks for. */
export const storeT = (locale: string): Translate => makeT(resolveLocale(locale, globalThis.navigator?.language))
