import { makeT, resolveLocale, type Translate } from '#core/shared/i18n.ts'

/** The language that the setting asks for. */
export const shownLocale = (setting: string): string => resolveLocale(setting, globalThis.navigator?.language)

/** The texts of that language. */
export const storeT = (setting: string): Translate =>
  makeT(shownLocale(setting), globalThis.navigator?.platform.startsWith('Mac'))
