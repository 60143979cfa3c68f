// The store's actions on the settings. Every window has them, and each may change them.

import { mergeSettings, type LayoutSettings, type Settings } from '#core/shared/settings.ts'
import type { ActionTools } from './store.ts'
import { applyTheme } from './theme.ts'

/**
 * Members to set. What depends on their present values is a function of the settings with all changes that are on their
 * way: of two quick changes of one list both last. Without an answer it changes nothing.
 */
export type SettingsChange = Partial<Settings> | ((settings: Settings) => Partial<Settings> | undefined)

export interface SettingsActions {
  loadSettings: () => Promise<void>
  saveSettings: (change: SettingsChange) => Promise<void>
  setLayout: (patch: Partial<LayoutSettings>, persist?: boolean) => void
  toggleColumn: (key: string) => Promise<void>
}

export function settingsActions({ bridge, get, set, attempt }: ActionTools): SettingsActions {
  /** Changes of the settings that are not answered yet, oldest first. */
  const settingsSent = new Set<Partial<Settings>>()
  let settingsLoading: Promise<Settings> | undefined
  /** What the main process told last. All that it has made for this page follows them. */
  let settingsTold: Settings | undefined

  /** Takes over the settings, and loads what they show differently. */
  async function followSettings(settings: Settings): Promise<void> {
    const { columns } = get().settings
    const before = settingsTold ?? settings
    settingsTold = settings
    set({ settings })
    applyTheme(settings.theme)
    if (!get().editorMode && String(settings.columns) !== String(columns)) await get().loadPublications()
    if (JSON.stringify(settings.customTypes) !== JSON.stringify(before.customTypes)) await get().loadEntryTypes()
    if (JSON.stringify(settings) === JSON.stringify(before)) return
    if (get().selectedIds.length > 1) await get().loadMultiPanel()
    else await get().loadDetail()
  }

  return {
    loadSettings: () =>
      attempt(async () => {
        settingsLoading = bridge.getSettings({}).finally(() => (settingsLoading = undefined))
        await followSettings(await settingsLoading)
      }, undefined),

    saveSettings: change =>
      attempt(async () => {
        // A press on a button of a window also gives it the focus: what other windows have changed is just arriving.
        if (typeof change === 'function' && settingsLoading) await settingsLoading.catch(() => {})
        const patch =
          typeof change === 'function' ? change([...settingsSent].reduce(mergeSettings, get().settings)) : change
        if (!patch) return
        settingsSent.add(patch)
        const settings = await bridge.updateSettings({ patch }).finally(() => settingsSent.delete(patch))
        set({ error: undefined })
        await followSettings(settings)
      }, undefined),

    setLayout(patch, persist = true) {
      const { settings } = get()
      const layout = { ...settings.layout, ...patch }
      set({ settings: { ...settings, layout } })
      if (persist) bridge.updateSettings({ patch: { layout } }).catch(() => {})
    },

    toggleColumn: key =>
      get().saveSettings(({ columns }) => ({
        columns: columns.includes(key) ? columns.filter(column => column !== key) : [...columns, key],
      })),
  }
}
