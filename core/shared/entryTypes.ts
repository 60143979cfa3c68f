// Which names an entry type may have.

/** Words whose blocks are no entries. */
export const RESERVED_TYPES: ReadonlySet<string> = new Set(['string', 'preamble', 'comment', 'tomarel_info'])

export const canBeType = (name: string): boolean => /^[\w.-]+$/.test(name) && !RESERVED_TYPES.has(name.toLowerCase())
