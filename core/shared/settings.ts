// The user's preferences: one record, its defaults, and how a change is merged into it. The main process keeps the live
// record; every page starts from the same defaults.

/** Which fields belong to which category, by their names. */
export interface FieldTypeSettings {
  person: string[]
  localFile: string[]
  remoteURL: string[]
  rating: string[]
  boolean: string[]
  triState: string[]
  citation: string[]
}

export interface CustomType {
  required: string[]
  optional: string[]
}

/** A template of the details or the bottom panel that the user made; its name is unique in its list. */
export interface PanelFork {
  name: string
  body: string
}

export interface ExportTemplate {
  name: string
  extension: string
  body: string
}

export interface LayoutSettings {
  leftPaneWidth: number
  rightPaneWidth: number
  rightPaneVisible: boolean
  rightPaneContent: 'details' | 'assistant'
  bottomPanelHeight: number
  bottomPanelVisible: boolean
  bottomPaneContent: 'annotation' | 'tabbed' | 'texPreview'
}

export interface Settings {
  /** "system" or a language code. */
  locale: string
  theme: 'system' | 'light' | 'dark'
  defaultCiteStyle: string
  /** Sent with open-access lookups. */
  contactEmail: string
  /** Style of citations inside notes; empty follows `defaultCiteStyle`. */
  inlineCiteStyle: string
  citationAutolink: boolean
  citeKeyFormat: string
  annotationStorage: 'compressed' | 'readable'
  abstractStorage: 'plain' | 'readable' | 'compressed'
  defaultEntryType: string
  /** `%K` becomes the cite keys, `%%` a percent sign. */
  citeCommandTemplate: string
  /** Keys of the shown columns, in order; a key that is no built-in column is a field name. */
  columns: string[]
  columnWidths: Record<string, number>
  /** Where attachments are filed; empty means nowhere. */
  rezazuFolder: string
  autoFileFormat: string
  autoFileOnAdd: boolean
  autosave: boolean
  /** Search the text of attached PDFs too. */
  fullTextSearch: boolean
  /** Pages of each PDF that are indexed; 0 means all. */
  ftsPageLimit: number
  agentModel: string
  texBibStyle: string
  texBinDir: string
  fieldTypes: FieldTypeSettings
  customTypes: Record<string, CustomType>
  exportTemplates: ExportTemplate[]
  detailsForks: PanelFork[]
  bottomForks: PanelFork[]
  layout: LayoutSettings
  /** Name of the fork in use; absent, or naming none, means the built-in panel. */
  activeDetailsFork?: string
  activeBottomFork?: string
}

export const DEFAULT_SETTINGS: Settings = {
  locale: 'system',
  theme: 'system',
  defaultCiteStyle: 'apa',
  contactEmail: '',
  inlineCiteStyle: '',
  citationAutolink: true,
  citeKeyFormat: '%p[/][/etal1]2:%Y%u0',
  annotationStorage: 'compressed',
  abstractStorage: 'plain',
  defaultEntryType: 'article',
  citeCommandTemplate: '\\cite{%K}',
  columns: ['citeKey', 'type', 'authors', 'title', 'year', 'keywords', 'attachments', 'read'],
  columnWidths: {},
  rezazuFolder: '',
  autoFileFormat: '%p1/%T5',
  autoFileOnAdd: false,
  autosave: false,
  fullTextSearch: false,
  ftsPageLimit: 40,
  agentModel: 'claude-opus-4-8',
  texBibStyle: 'plain',
  texBinDir: '',
  fieldTypes: {
    person: ['Author', 'Editor'],
    localFile: ['Local-Url'],
    remoteURL: ['Url', 'Doi', 'Citeseerurl'],
    rating: ['Rating'],
    boolean: ['Read'],
    triState: [],
    citation: ['Cited-By', 'Cites'],
  },
  customTypes: {},
  exportTemplates: [],
  detailsForks: [],
  bottomForks: [],
  layout: {
    leftPaneWidth: 220,
    rightPaneWidth: 340,
    rightPaneVisible: true,
    rightPaneContent: 'details',
    bottomPanelHeight: 200,
    bottomPanelVisible: false,
    bottomPaneContent: 'annotation',
  },
}

/** The settings with a patch over them. A member of the patch without a value returns to its default, or goes away. */
export function mergeSettings(base: Settings, patch: Partial<Settings>): Settings {
  const merged = {
    ...base,
    ...patch,
    fieldTypes: { ...base.fieldTypes, ...patch.fieldTypes },
    layout: { ...base.layout, ...patch.layout },
  }
  return {
    ...DEFAULT_SETTINGS,
    ...Object.fromEntries(Object.entries(merged).filter(([, value]) => value !== undefined)),
  }
}
