// What has its name already and nothing behind it yet: its menu item is disabled, its request refused. For everything
// that is not listed here, the compiler asks for the deed of a command, the handler of an operation and the component of
// a dialog.

/** Operations of the contract. */
export const UNBUILT_OPERATIONS = [
  'searchOnline',
  'importOnline',
  'journalCover',
  'setJournalCover',
  'scanJournalCovers',
  'saveJournalCovers',
  'findOpenAccessPdf',
  'fetchPdfBytes',
  'attachPdfBytes',
] as const

export const UNBUILT_COMMANDS = ['findOpenAccessPdf'] as const

/** Dialogs; those that a command opens have its name. */
export const UNBUILT_DIALOGS = ['online', 'scanJournalCovers'] as const

export type UnbuiltOperation = (typeof UNBUILT_OPERATIONS)[number]
export type UnbuiltCommand = (typeof UNBUILT_COMMANDS)[number]
export type UnbuiltDialog = (typeof UNBUILT_DIALOGS)[number]

export const isUnbuilt = (name: string): boolean =>
  ([...UNBUILT_COMMANDS, ...UNBUILT_DIALOGS] as string[]).includes(name)
