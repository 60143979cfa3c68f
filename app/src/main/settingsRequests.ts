// The settings, and what the Preferences ask for beside them.

import { sharedTypeManager } from '#core/model/types.ts'
import type { EntryTypeInfo } from '#core/shared/contract.ts'
import { orError, type Handlers } from './handlers.ts'
import { withCitations } from './services/citation.ts'
import { getSettings, updateSettings } from './settings.ts'
import type { Shell } from './shell.ts'
import { t } from './texts.ts'

export function settingsRequests({ desktop, store, windows }: Shell) {
  return {
    getSettings: () => getSettings(),
    updateSettings: ({ patch }) => updateSettings(patch),
    listEntryTypes: () => ({ types: entryTypes() }),
    previewPanel: request => orError({}, () => withCitations(() => store.previewPanel(request))),
    chooseFolder: async () => {
      const [path] = await desktop.openDialog({
        parent: windows.dialogParent(),
        title: t('dialog.chooseRezazuTitle'),
        folder: true,
      })
      // When nothing is picked the list is empty and `path` is undefined. The answer turns that
      // into null, so the member is there in both cases: a string or null.
      return { path: path ?? null }
    },
  } satisfies Partial<Handlers>
}

function entryTypes(): EntryTypeInfo[] {
  const builtin = sharedTypeManager.bundledTypes().map(name => ({
    name,
    standard: sharedTypeManager.isStandardType(name),
    required: sharedTypeManager.requiredFieldsForType(name),
    optional: sharedTypeManager.optionalFieldsForType(name),
  }))
  // Both sides are compared in lower case: a custom type "ARTICLE" is left out when the bundled
  // list has "article", and the bundled row stands. Custom names are held against this set alone,
  // so two of them that differ just in case are both listed.
  const taken = new Set(builtin.map(({ name }) => name.toLowerCase()))
  const custom = Object.entries(getSettings().customTypes)
    .filter(([name]) => !taken.has(name.toLowerCase()))
    .map(([name, { required, optional }]) => ({ name, standard: false, required, optional }))
  // Bundled types come first, then the custom ones in the order in which the settings hold them.
  return [...builtin, ...custom]
}
