// The user's settings as the main process keeps them: one live record and its file settings.json. Pages change them only
// through `updateSettings`; whoever depends on one listens with `onSettings`.

import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sharedTypeManager } from '#core/model/types.ts'
import { uniqueForkName } from '#core/shared/panels.ts'
import { DEFAULT_SETTINGS, mergeSettings, type PanelFork, type Settings } from '#core/shared/settings.ts'
import { freePath } from './disk/freePath.ts'
import { replaceFile } from './disk/replaceFile.ts'

let path = ''
let settings = DEFAULT_SETTINGS
/** The file holds something that we could not use: it is kept under another name before we write ours. */
let keepOldFile = false

/** The live record: ask at the moment of use, and don't change it. */
export const getSettings = () => settings

/** Reads settings.json in the user's data folder. Whatever it holds, the start goes on: what can't be used is default. */
export function loadSettings(folder: string): Settings {
  path = join(folder, 'settings.json')
  settings = DEFAULT_SETTINGS
  keepOldFile = false
  try {
    if (existsSync(path)) {
      const stored = usable(
        mergeSettings(DEFAULT_SETTINGS, JSON.parse(readFileSync(path, 'utf8')) as Partial<Settings>),
      )
      settings = migrateSettings(stored)
      if (settings !== stored) persist()
    }
  } catch {
    keepOldFile = true
  }
  for (const { listener } of listeners) listener(settings)
  return settings
}

/** Takes over the changed members and writes the file; answers the whole new record. */
export function updateSettings(patch: Partial<Settings>): Settings {
  settings = mergeSettings(settings, patch)
  persist()
  for (const { names, listener } of listeners) if (names.some(name => name in patch)) listener(settings)
  return settings
}

const listeners: { names: (keyof Settings)[]; listener: (settings: Settings) => void }[] = []

/** Calls the listener when the settings are loaded, and whenever one of those named is set. */
export function onSettings(names: (keyof Settings)[], listener: (settings: Settings) => void): void {
  listeners.push({ names, listener })
}

/** A file that can't be written costs the user only the settings of the next start, so nothing is said. */
function persist(): void {
  try {
    mkdirSync(dirname(path), { recursive: true })
    if (keepOldFile) renameSync(path, freePath(`${path}.broken`))
    keepOldFile = false
    replaceFile(path, Buffer.from(JSON.stringify(settings, null, 2)))
  } catch (error) {
    console.error(`The settings were not saved: ${(error as Error).message}`)
  }
}

onSettings(['fieldTypes', 'customTypes'], ({ fieldTypes, customTypes }) => {
  sharedTypeManager.setFieldTypeOverrides({
    'Person fields': fieldTypes.person,
    'Local File Fields': fieldTypes.localFile,
    'Remote URL Fields': fieldTypes.remoteURL,
    'Rating fields': fieldTypes.rating,
    'Boolean fields': fieldTypes.boolean,
    'Three state fields': fieldTypes.triState,
    'Citation fields': fieldTypes.citation,
  })
  sharedTypeManager.setTypeInfoOverlay(customTypes)
})

// ---- What settings.json may hold in another form

const OLD_DEFAULT_CITE_KEY_FORMAT = '%a1:%Y%u2'

/** Brings a stored record up to date; answers the record itself when there was nothing to do. */
function migrateSettings(stored: Settings): Settings {
  let migrated = stored
  if (migrated.citeKeyFormat === OLD_DEFAULT_CITE_KEY_FORMAT) {
    migrated = { ...migrated, citeKeyFormat: DEFAULT_SETTINGS.citeKeyFormat }
  }
  migrated = templateToFork(migrated, 'detailsTemplate', 'detailsForks', 'activeDetailsFork')
  return templateToFork(migrated, 'bottomPanelTemplate', 'bottomForks', 'activeBottomFork')
}

/** A panel once had a single template of the user's: it becomes one of the forks. */
function templateToFork(
  stored: Settings & { detailsTemplate?: unknown; bottomPanelTemplate?: unknown },
  template: 'detailsTemplate' | 'bottomPanelTemplate',
  forks: 'detailsForks' | 'bottomForks',
  active: 'activeDetailsFork' | 'activeBottomFork',
): Settings {
  const { [template]: body, ...rest } = stored
  if (typeof body !== 'string' || !body) return stored
  const name = uniqueForkName('Custom', rest[forks])
  return { ...rest, [forks]: [...rest[forks], { name, body }], [active]: rest[active] || name } as Settings
}

// ---- Files edited by hand

const FORK: PanelFork = { name: '', body: '' }

/** One example of each setting: a stored value must be of its kind. The member "*" stands for any name. */
const EXAMPLES = {
  ...DEFAULT_SETTINGS,
  columns: [''],
  columnWidths: { '*': 0 },
  fieldTypes: { '*': [''] },
  customTypes: { '*': { required: [''], optional: [''] } },
  exportTemplates: [{ name: '', extension: '', body: '' }],
  detailsForks: [FORK],
  bottomForks: [FORK],
  activeDetailsFork: '',
  activeBottomFork: '',
}

/** The settings with the default in place of every value of the wrong kind. */
function usable(stored: Settings): Settings {
  const misfits = Object.entries(EXAMPLES).filter(([key, example]) => {
    const value = stored[key as keyof Settings]
    return value !== undefined && !fits(value, example)
  })
  if (!misfits.length) return stored
  keepOldFile = true
  const defaults = misfits.map(([key]) => [key, DEFAULT_SETTINGS[key as keyof Settings]])
  return { ...stored, ...Object.fromEntries(defaults) }
}

function fits(value: unknown, example: unknown): boolean {
  if (Array.isArray(example)) return Array.isArray(value) && value.every(element => fits(element, example[0]))
  if (!isRecord(example)) return typeof value === typeof example
  if (!isRecord(value)) return false
  if ('*' in example) return Object.values(value).every(member => fits(member, example['*']))
  return Object.entries(example).every(([name, member]) => fits(value[name], member))
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
