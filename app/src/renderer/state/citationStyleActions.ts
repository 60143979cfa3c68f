// The store's actions on citation styles: those that come with the program, and those that the user installs.

import type { ActionTools } from './store.ts'

export interface CitationStyleActions {
  loadCitationStyles: () => Promise<void>
  installCitationStyle: () => Promise<void>
  removeCitationStyle: (styleId: string) => Promise<void>
}

export function citationStyleActions({ bridge, get, set, attempt }: ActionTools): CitationStyleActions {
  return {
    loadCitationStyles: () =>
      attempt(async () => set({ citationStyles: (await bridge.listCitationStyles({})).styles }), undefined),

    installCitationStyle: () =>
      attempt(async () => {
        const { error, style } = await bridge.installCitationStyle({})
        // An answer with neither leaves the store alone. When a style came without an error, this
        // clears an older message.
        if (error || style) set({ error })
        if (style) await get().loadCitationStyles()
      }, undefined),

    removeCitationStyle: id =>
      attempt(async () => {
        await bridge.removeCitationStyle({ id })
        // A setting must not go on naming a removed style: the default falls back to 'apa', the
        // inline style to the empty string. Only the settings that named it are sent; if neither
        // did, nothing is saved.
        const { defaultCiteStyle, inlineCiteStyle } = get().settings
        if (defaultCiteStyle === id || inlineCiteStyle === id)
          await get().saveSettings({
            ...(defaultCiteStyle === id && { defaultCiteStyle: 'apa' }),
            ...(inlineCiteStyle === id && { inlineCiteStyle: '' }),
          })
        // Loaded last, when the settings no longer name the style.
        await get().loadCitationStyles()
      }, undefined),
  }
}
