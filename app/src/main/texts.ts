// The main process's own texts, in the user's language.

import { makeT, resolveLocale, type Translate } from '#core/shared/i18n.ts'

let translate: Translate = makeT('en')

/** Text of a key in the user's language. */
export const t: Translate = (key, params) => translate(key, params)

export function setMainLocale(setting: string, systemLocale: string): void {
  translate = makeT(resolveLocale(setting, systemLocale), process.platform === 'darwin')
}
