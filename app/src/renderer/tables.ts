// Fixed choices, labels and starting texts of the page's dialogs.

import type { FieldTypeSettings } from '#core/shared/settings.ts'
import type { IconName } from './parts/icons.tsx'

/** Bold, emphasis and code runs in catalog texts: `**bold**`, `*emphasis*`, and code between backquotes. */
export const RUN = /\*\*[^*]+\*\*|\*[^*]+\*|`[^`]+`/g

/** The text's runs and the plain pieces between them, each with the element that shows it. */
export function markupRuns(text: string): { text: string; as: 'b' | 'em' | 'code' | null }[] {
  const runs: { text: string; as: 'b' | 'em' | 'code' | null }[] = []
  let end = 0
  const plain = (to: number) => {
    if (to > end) runs.push({ text: text.slice(end, to), as: null })
  }
  for (const { 0: run, index } of text.matchAll(RUN)) {
    plain(index)
    const mark = run.startsWith('**') ? 2 : 1
    runs.push({ text: run.slice(mark, -mark), as: run[0] === '`' ? 'code' : mark === 2 ? 'b' : 'em' })
    end = index + run.length
  }
  plain(text.length)
  return runs
}

export const COLUMN_LABELS: Record<string, string> = {
  citeKey: 'Cite Key',
  type: 'Type',
  authors: 'Authors',
  title: 'Title',
  year: 'Year',
  keywords: 'Keywords',
  attachments: 'Attachments',
  annotation: 'Annotation',
  read: 'Read',
  rating: 'Rating',
}

/** Offered while the page holds no entry types from the main process. */
export const ENTRY_TYPES =
  'article book inbook incollection inproceedings conference proceedings phdthesis mastersthesis techreport manual misc unpublished booklet'.split(
    ' ',
  )

export const FIELD_CATEGORIES: { key: keyof FieldTypeSettings; labelKey: string }[] = [
  { key: 'person', labelKey: 'prefs.fieldType.person' },
  { key: 'remoteURL', labelKey: 'prefs.fieldType.remoteURL' },
  { key: 'localFile', labelKey: 'prefs.fieldType.localFile' },
  { key: 'rating', labelKey: 'prefs.fieldType.rating' },
  { key: 'boolean', labelKey: 'prefs.fieldType.boolean' },
  { key: 'triState', labelKey: 'prefs.fieldType.triState' },
  { key: 'citation', labelKey: 'prefs.fieldType.citation' },
]

export const STARTER_TEMPLATE = `{{#each entries}}
{{authorsText}} ({{year}}). {{title}}. {{venue}}. [{{citeKey}}]
{{/each}}
`

export const PREF_SECTIONS: { id: string; icon: IconName; labelKey: string }[] = [
  { id: 'general', icon: 'prefGeneral', labelKey: 'prefs.section.general' },
  { id: 'display', icon: 'prefDisplay', labelKey: 'prefs.section.display' },
  { id: 'citation', icon: 'prefCitation', labelKey: 'prefs.citations' },
  { id: 'citeKeys', icon: 'prefCiteKeys', labelKey: 'prefs.citeKeys' },
  { id: 'files', icon: 'prefFiles', labelKey: 'prefs.section.files' },
  { id: 'fields', icon: 'prefFields', labelKey: 'prefs.section.fields' },
  { id: 'templates', icon: 'prefTemplates', labelKey: 'prefs.section.templates' },
  { id: 'panels', icon: 'prefPanels', labelKey: 'prefs.panels' },
  { id: 'assistant', icon: 'prefAssistant', labelKey: 'prefs.assistant' },
]

/** The fields that Find & Replace offers beside all fields. */
export const FIELD_OPTIONS =
  'Title Author Editor Journal Booktitle Year Publisher Keywords Abstract Note Annote Doi Url'.split(' ')

export const truncate = (text: string, limit = 60): string => (text.length > limit ? `${text.slice(0, limit)}…` : text)

export const OA_STATUS_KEY = {
  attached: 'oa.status.attached',
  candidate: 'oa.status.candidate',
  none: 'oa.status.none',
  skipped: 'oa.status.skipped',
  error: 'oa.status.error',
} as const

export const OCR_STATUS_KEY = {
  ocred: 'ocr.status.ocred',
  skipped: 'ocr.status.skipped',
  error: 'ocr.status.error',
} as const

/** What the script console starts with. */
export const STARTER = `// JavaScript. The global object \`quireworks\` is the API.
const doc = quireworks.activeDocument
console.log(doc.count, 'entries')

// One Undo reverts a whole run:
// for (const entry of doc.entries) entry.setField('Note', entry.field('Note').trim())

return doc.entries.slice(0, 5).map(entry => entry.citeKey)
`

export const ONLINE_SOURCES = [
  { id: 'crossref', label: 'CrossRef' },
  { id: 'openalex', label: 'OpenAlex' },
  { id: 'pubmed', label: 'PubMed' },
  { id: 'arxiv', label: 'arXiv' },
  { id: 'doi', label: 'DOI lookup' },
  { id: 'isbn', label: 'ISBN (book)' },
] as const
