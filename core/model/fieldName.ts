// Names of fields as BibTeX reads them. After any other it skips the rest of the entry.

export function isFieldName(name: string): boolean {
  return /^[^\d\s"#%'(),={}][^\s"#%'(),={}]*$/.test(name)
}

/** The name that somebody meant who typed `Access Date`. */
export function typedFieldName(text: string): string {
  return text.trim().replace(/\s+/g, '-')
}
