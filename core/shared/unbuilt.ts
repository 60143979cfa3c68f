// What has its name already and nothing behind it yet: its menu item is disabled, its request refused. For everything
// that is not listed here, the compiler asks for the deed of a command and the handler of an operation.

/** Operations of the contract. */
export const UNBUILT_OPERATIONS = ['findOpenAccessPdf', 'fetchPdfBytes', 'attachPdfBytes'] as const

export const UNBUILT_COMMANDS = ['findOpenAccessPdf'] as const

export type UnbuiltOperation = (typeof UNBUILT_OPERATIONS)[number]
export type UnbuiltCommand = (typeof UNBUILT_COMMANDS)[number]

export const isUnbuilt = (name: string): boolean => (UNBUILT_COMMANDS as readonly string[]).includes(name)
