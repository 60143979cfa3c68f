// What scripts may ask of the program, and nothing else. What they see of it is in scriptObjects.ts.

import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { sharedTypeManager } from '#core/model/types.ts'
import type { BibItem } from '#core/model/item.ts'
import type { EditCommand, ExportFormat } from '#core/shared/contract.ts'
import { toDisplay } from '#core/tex/display.ts'
import { cslBibliography, cslCitation, type CitationOptions } from '../render/citations.ts'
import { listStyles } from '../services/userStyles.ts'
import type { Shell } from '../shell.ts'
import { fieldDisplayValue } from '../store/fields.ts'
import { fieldText } from '../store/noteFields.ts'
import { saveLibrary } from './entries.ts'
import type { ScriptRun } from './scriptRuns.ts'
import type { FetchOptions } from './syncFetch.ts'

export type EntryAt = readonly [documentId: string, itemId: string]

type WithoutItem<Command> = Command extends { itemId: string } ? Omit<Command, 'itemId'> : never
type EntryEdit = WithoutItem<EditCommand>
type MacroEdit = Extract<EditCommand, { kind: 'setMacro' | 'removeMacro' }>
type StyledOptions = CitationOptions & { style?: string }

const SEARCHED = 'Title Author Editor Journal Booktitle Year Keywords Abstract Note'.split(' ')

/** Each answers with plain data; one that throws throws in the script. */
export function scriptCalls(shell: Shell, run: ScriptRun) {
  const { desktop, store, windows } = shell
  // A document without a window holds drafts that wait for review.
  const isOpen = (documentId: string) => windows.windowForDoc(documentId) !== undefined
  const open = (documentId: string): string => {
    if (!isOpen(documentId)) throw new Error(`Unknown documentId: ${documentId}`)
    return documentId
  }
  /** The same for one that is about to be changed. */
  const changing = (documentId: string): string => {
    run.changed.add(open(documentId))
    return documentId
  }
  const itemsOf = (documentId: string) => (isOpen(documentId) ? store.itemsOf(documentId) : [])
  const itemAt = ([documentId, itemId]: EntryAt): BibItem => {
    const item = isOpen(documentId) ? store.itemById(documentId, itemId) : undefined
    if (!item) throw new Error(`Entry no longer exists (id ${itemId}).`)
    return item
  }
  const fields = (item: BibItem) => Object.fromEntries(item.fieldNames().map(name => [name, fieldText(item, name)]))
  const idsFor = (documentId: string, citeKeys: string[]) =>
    citeKeys.flatMap(citeKey => store.itemIdForCiteKey(open(documentId), citeKey) ?? [])

  const cslItem = ([documentId, itemId]: EntryAt) => store.cslItemFor(open(documentId), itemId)
  const cslItems = (documentId: string, citeKeys: string[] | null) =>
    (citeKeys ? idsFor(documentId, citeKeys) : itemsOf(documentId).map(({ id }) => id)).map(id =>
      cslItem([documentId, id]),
    )
  const styleOf = ({ style }: StyledOptions) => style ?? run.defaultCiteStyle

  return {
    // An entry
    citeKey: (at: EntryAt) => itemAt(at).citeKey,
    type: (at: EntryAt) => itemAt(at).type,
    field: (at: EntryAt, name: string, inherit: boolean) => fieldText(itemAt(at), name, inherit),
    displayField: (at: EntryAt, name: string, inherit: boolean) =>
      fieldDisplayValue(name, fieldText(itemAt(at), name, inherit)),
    fieldNames: (at: EntryAt) => itemAt(at).fieldNames(),
    fields: (at: EntryAt) => fields(itemAt(at)),
    authors(at: EntryAt, field: string, inherit: boolean) {
      const item = itemAt(at)
      const people = sharedTypeManager.isPersonField(field) ? item.peopleForField(field, inherit) : []
      return people.map(({ displayName, first, von, last, jr }) => ({ displayName, first, von, last, jr }))
    },
    attachments: ([documentId, itemId]: EntryAt) =>
      store
        .filesOf(open(documentId), itemId)
        .map(({ field, kind, displayName: name, url }) => ({ ...(field && { field }), kind, name, url })),
    entryBibTeX: ([documentId, itemId]: EntryAt) =>
      store.itemById(open(documentId), itemId) ? store.exportText(documentId, 'bibtex', [itemId]) : '',
    record(at: EntryAt) {
      const item = itemAt(at)
      return { id: item.id, citeKey: item.citeKey, type: item.type, fields: fields(item) }
    },
    cslItem,
    citation: (at: EntryAt, options: StyledOptions) =>
      cslBibliography([cslItem(at)], styleOf(options), options.format ?? 'text'),
    edit: ([documentId, itemId]: EntryAt, command: EntryEdit) =>
      store.edit(changing(documentId), { ...command, itemId } as EditCommand),
    attach: ([documentId, itemId]: EntryAt, path: string) =>
      void store.addAttachments(changing(documentId), itemId, [path]),
    autoFile: ([documentId, itemId]: EntryAt) => void store.autoFile(changing(documentId), itemId),

    // A document
    documentName: (documentId: string) => store.summarize(open(documentId)).displayName,
    documentPath: (documentId: string) => store.documentPath(open(documentId)),
    modified: (documentId: string) => store.isDirty(open(documentId)),
    count: (documentId: string) => itemsOf(documentId).length,
    entries: (documentId: string) => itemsOf(documentId).map(({ id }) => id),
    byId: (documentId: string, itemId: string) =>
      isOpen(documentId) ? store.itemById(documentId, itemId)?.id : undefined,
    byCiteKey: (documentId: string, citeKey: string) => store.itemIdForCiteKey(open(documentId), citeKey),
    search(documentId: string, query: string) {
      const wanted = query.toLowerCase()
      if (!wanted) return []
      const searched = (item: BibItem) =>
        [item.citeKey, item.type, ...SEARCHED.map(name => toDisplay(fieldText(item, name)))].join(' ').toLowerCase()
      return itemsOf(documentId).flatMap(item => (searched(item).includes(wanted) ? item.id : []))
    },
    duplicates: (documentId: string) =>
      store.findDuplicates(open(documentId)).groups.map(({ entries }) => entries.map(({ id }) => id)),
    groups: (documentId: string) =>
      store
        .listGroups({ documentId: open(documentId) })
        .groups.map(({ id, kind, name, count }) => ({ id, kind, name, count })),
    groupEntries: (documentId: string, groupId: string) =>
      groupId
        ? store
            .listPublications({ documentId: open(documentId), groupId, offset: 0, limit: -1 })
            .rows.map(({ id }) => id)
        : [],
    macros: (documentId: string): Record<string, string> =>
      Object.fromEntries(
        store.listMacros({ documentId: open(documentId) }).macros.map(({ name, value }) => [name, value]),
      ),
    editDocument: (documentId: string, command: MacroEdit) => store.edit(changing(documentId), command),
    addEntry(documentId: string, type: string, given: [name: string, text: string][], citeKey: string): string {
      const { affectedItemId: itemId } = store.importEntry(changing(documentId), type, Object.fromEntries(given))
      if (itemId === undefined) throw new Error('Could not create the entry.')
      if (citeKey) store.edit(documentId, { kind: 'setCiteKey', itemId, citeKey })
      return itemId
    },
    import: (documentId: string, text: string) => store.importBibtexText(changing(documentId), text).addedIds,
    export: (documentId: string, format: string, citeKeys: string[] | null) =>
      store.exportText(open(documentId), format as ExportFormat, citeKeys ? idsFor(documentId, citeKeys) : undefined),
    documentBibTeX: (documentId: string) => store.serializeDocument(open(documentId)),
    save(documentId: string, path: string) {
      saveLibrary(shell, open(documentId), path)
      run.changed.add(documentId)
    },
    bibliography: (documentId: string, citeKeys: string[] | null, options: StyledOptions) =>
      cslBibliography(cslItems(documentId, citeKeys), styleOf(options), options.format ?? 'text'),
    cite: (documentId: string, citeKeys: string[] | null, options: StyledOptions) =>
      cslCitation(cslItems(documentId, citeKeys), styleOf(options), options),
    beginGroup: (documentId: string, label: string) => run.beginGroup(open(documentId), label || 'Script'),
    endGroup: () => run.endGroup(),

    // The program
    version: () => desktop.version,
    activeDocument: () => run.documentId,
    documents: () => windows.documents(),
    citationStyles: () => listStyles().map(({ id }) => id),
    readText: (path: string) => readFileSync(path, 'utf8'),
    writeText: (path: string, text: string) => writeFileSync(path, text),
    exists: (path: string) => existsSync(path),
    fetch: (url: string, options: FetchOptions) => run.fetch(url, options),
    addHook: () => run.addHook(),
    removeHook: (id: number) => run.removeHook(id),
    log: (line: string) => run.print(line),
  }
}

export type ScriptCalls = ReturnType<typeof scriptCalls>
