// What other programs and the assistant do with a library. They know its entries by their cite keys: letter case and
// blanks around one don't count.

import type { ItemDetail, PublicationRow } from '#core/shared/contract.ts'
import type { Shell } from '../shell.ts'
import type { DocumentStore } from '../store/documentStore.ts'

export const listEntries = (store: DocumentStore, documentId: string): PublicationRow[] =>
  store.listPublications({ documentId, offset: 0, limit: -1 }).rows

/** The entries with the text in their cite key, title, authors or year. */
export function searchEntries(store: DocumentStore, documentId: string, text: string): PublicationRow[] {
  const sought = text.toLowerCase()
  return listEntries(store, documentId).filter(({ citeKey, title, authorsDisplay, year }) =>
    [citeKey, title, authorsDisplay, year].some(shown => shown.toLowerCase().includes(sought)),
  )
}

/** Answers the entry's item id, and fails when there is none. */
export function findEntry(store: DocumentStore, documentId: string, citeKey: string): string {
  const itemId = store.itemIdForCiteKey(documentId, citeKey)
  if (!itemId) throw new Error(`No entry with cite key "${citeKey}".`)
  return itemId
}

export const readEntry = (store: DocumentStore, documentId: string, citeKey: string): ItemDetail =>
  store.getItemDetail({ documentId, itemId: findEntry(store, documentId, citeKey) })

/** Answers the cite key that the new entry got. */
export const addEntry = (
  store: DocumentStore,
  documentId: string,
  entryType: string,
  fields: Record<string, string>,
): string => store.importEntry(documentId, entryType, fields).detail!.citeKey

/** The same from the parameters of a link or request: `type`, and a field for each of the others. */
export function addFromParams(store: DocumentStore, documentId: string, params: Record<string, string>): string {
  const fields = Object.entries(params).filter(([name]) => name.toLowerCase() !== 'type')
  return addEntry(store, documentId, params.type || 'misc', Object.fromEntries(fields))
}

/** An empty value removes the field. */
export function setField(
  store: DocumentStore,
  documentId: string,
  citeKey: string,
  field: string,
  value: string,
): void {
  const itemId = findEntry(store, documentId, citeKey)
  store.applyEdit({ documentId, command: { kind: 'setField', itemId, field, value } })
}

/** Asks nothing, and fails where a user would be asked. With a path, the library has its file there from now on. */
export function saveLibrary({ desktop, store, windows }: Shell, documentId: string, path: string): void {
  if (path) windows.refuseOpenFile(path, documentId)
  const before = store.documentPath(documentId)
  const saved = store.saveDocument(documentId, path || undefined)
  if (saved.path === before) return
  desktop.addRecent(saved.path)
  windows.setWindowTitle(windows.windowForDoc(documentId)!, store.summarize(documentId).displayName, saved.path)
  windows.notifyDocumentOpened(documentId)
}
