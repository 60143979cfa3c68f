// What scripts may ask of the program, and nothing else. What they see of it is in scriptObjects.ts.

import { isAbsolute } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { fieldKey, sharedTypeManager } from '#core/model/types.ts'
import { MAX_FIELDS } from '#core/bibtex/write.ts'
import type { BibItem } from '#core/model/item.ts'
import type { EditCommand, ExportFormat } from '#core/shared/contract.ts'
import { FAILURES } from '#core/shared/failures.ts'
import { toDisplay } from '#core/tex/display.ts'
import type { CitationOptions } from '../render/citations.ts'
import type { CslItem } from '../render/csl.ts'
import { citeForScript } from '../services/citation.ts'
import { listStyles } from '../services/userStyles.ts'
import type { Shell } from '../shell.ts'
import { canBeAdded, checkName } from '../store/edits.ts'
import { fieldDisplayValue } from '../store/fields.ts'
import { ABSTRACT_FIELD, ANNOTATION_FIELD, fieldText } from '../store/noteFields.ts'
import { saveLibrary } from './entries.ts'
import type { ScriptRun } from './scriptRuns.ts'
import type { FetchOptions } from './webRequest.ts'

export type EntryAt = readonly [documentId: string, itemId: string]

/**
 * Distributes over the union, so each command loses `itemId` by itself and keeps its other
 * members; one that has none becomes never and drops out. A plain Omit would keep just what all
 * commands share.
 */
type WithoutItem<Command> = Command extends { itemId: string } ? Omit<Command, 'itemId'> : never
export type EntryEdit = WithoutItem<EditCommand>
type MacroEdit = Extract<EditCommand, { kind: 'setMacro' | 'removeMacro' }>
type StyledOptions = CitationOptions & { style?: string }

export interface ReadEntry {
  citeKey: string
  type: string
  /** By the names in small letters. Notes and the abstract are always among them. */
  texts: Record<string, string>
  /** How many more fields it can take for certain. */
  room: number
  /** Set by a script that has changed it since. */
  isChanged?: boolean
}

const MOST_READ_AHEAD = 128

const SEARCHED = 'Title Author Editor Journal Booktitle Year Keywords Abstract Note'.split(' ')

/** A script has no folder of its own: the file would lie wherever the program was started. */
function requireAbsolute(path: string): void {
  if (!isAbsolute(path)) throw new Error(`“${path}” is no absolute path.`)
}

/** Each answers with plain data; one that throws throws in the script. */
export function scriptCalls(shell: Shell, run: ScriptRun) {
  const { desktop, store, windows } = shell
  // A document without a window holds drafts that wait for review.
  const isOpen = (documentId: string) => windows.windowForDoc(documentId) !== undefined
  // Hands the id back so that it can stand inside the call it guards. Without a window it throws,
  // and the store isn't asked.
  const open = (documentId: string): string => {
    if (!isOpen(documentId)) throw new Error(`${FAILURES.noDocument}: ${documentId}`)
    return documentId
  }
  /** The same for one that is about to be changed. */
  const changing = (documentId: string): string => {
    // `open` runs first, so an unknown id isn't noted as changed. The note is made before the
    // change itself, so an edit that then fails still counts.
    run.changed.add(open(documentId))
    return documentId
  }
  // Doesn't throw for an unknown document, unlike `open`: its count is 0 and its entries are none.
  const itemsOf = (documentId: string) => (isOpen(documentId) ? store.itemsOf(documentId) : [])
  const itemAt = ([documentId, itemId]: EntryAt): BibItem => {
    const item = isOpen(documentId) ? store.itemById(documentId, itemId) : undefined
    if (!item) throw new Error(`Entry no longer exists (id ${itemId}).`)
    return item
  }
  const fields = (item: BibItem) => Object.fromEntries(item.fieldNames().map(name => [name, fieldText(item, name)]))
  /** Where a script that goes through the library reads on, and how many entries it got last. */
  const ahead = { next: 0, count: 1 }
  const readEntry = (item: BibItem): ReadEntry => ({
    citeKey: item.citeKey,
    type: item.type,
    texts: Object.fromEntries(
      [...item.fieldNames(), ANNOTATION_FIELD, ABSTRACT_FIELD].map(name => [fieldKey(name), fieldText(item, name)]),
    ),
    room: Math.max(0, MAX_FIELDS - item.fieldNames().length),
  })
  // Keeps the order of the cite keys. One that no entry has adds nothing, and one given twice
  // comes twice.
  const idsFor = (documentId: string, citeKeys: string[]) =>
    citeKeys.flatMap(citeKey => store.itemIdForCiteKey(open(documentId), citeKey) ?? [])

  const cslItem = ([documentId, itemId]: EntryAt) => store.cslItemFor(open(documentId), itemId)
  /** In steps, between which windows are answered. */
  async function cslItems(documentId: string, citeKeys: string[] | null): Promise<CslItem[]> {
    // Null stands for the whole library; an empty list is truthy and so stays a choice of no
    // entries.
    const ids = citeKeys ? idsFor(documentId, citeKeys) : itemsOf(documentId).map(({ id }) => id)
    const items: CslItem[] = []
    for (const id of ids) {
      // Pauses with 99 items made, then 199 and so on, so fewer than 100 entries go through in one
      // go. The document may be closed in a pause: `cslItem` asks `open` for each entry and then
      // throws.
      if (items.length % 100 === 99) await setImmediate()
      items.push(cslItem([documentId, id]))
    }
    return items
  }
  const cite = (kind: 'references' | 'citation', items: CslItem[], options: StyledOptions) =>
    citeForScript(options.style ?? run.defaultCiteStyle, { kind, items, options }, run.sandbox.left)

  /** Answers whether other entries may have changed too: they follow a cite key. */
  function edit([documentId, itemId]: EntryAt, command: EntryEdit): boolean {
    // Looked up afresh on both sides of the edit. From `a` to `c` answers true, and so does a
    // deleted entry, whose key is undefined afterwards; the script's side then drops all that it
    // read ahead.
    const citeKey = () => store.itemById(documentId, itemId)?.citeKey
    const before = citeKey()
    // `itemId` comes last, so the id from the pair counts even if the command brings one.
    store.edit(changing(documentId), { ...command, itemId } as EditCommand)
    return citeKey() !== before
  }

  return {
    // An entry
    /** By ids: the entry, and those after it for a script that has come to it in their order. */
    read(at: EntryAt): Record<string, ReadEntry> {
      // An entry of another library comes alone and with no room, which makes `setField` in
      // scriptObjects.ts send its changes at once instead of collecting them.
      const [documentId] = at
      const item = itemAt(at)
      // Other libraries may change under the script's hands.
      if (documentId !== run.documentId) return { [item.id]: { ...readEntry(item), room: 0 } }
      const items = itemsOf(documentId)
      const place = items.indexOf(item)
      // Doubles while the script asks for exactly the entry after the last batch: place 0 answers
      // 2 entries, place 2 then 4, place 6 then 8, up to 128. A request for another place starts
      // again with one, so jumping about doesn't cost a whole batch each time.
      ahead.count = place === ahead.next ? Math.min(2 * ahead.count, MOST_READ_AHEAD) : 1
      ahead.next = place + ahead.count
      return Object.fromEntries(items.slice(place, ahead.next).map(each => [each.id, readEntry(each)]))
    },
    field: (at: EntryAt, name: string, inherit: boolean) => fieldText(itemAt(at), name, inherit),
    displayField: (at: EntryAt, name: string, inherit: boolean) =>
      fieldDisplayValue(name, fieldText(itemAt(at), name, inherit)),
    fieldNames: (at: EntryAt) => itemAt(at).fieldNames(),
    fields: (at: EntryAt) => fields(itemAt(at)),
    authors(at: EntryAt, field: string, inherit: boolean) {
      const item = itemAt(at)
      // A field that doesn't hold people answers an empty list instead of an error. The people are
      // copied member by member to make plain data.
      const people = sharedTypeManager.isPersonField(field) ? item.peopleForField(field, inherit) : []
      return people.map(({ displayName, first, von, last, jr }) => ({ displayName, first, von, last, jr }))
    },
    attachments: ([documentId, itemId]: EntryAt) =>
      store
        .filesOf(open(documentId), itemId)
        .map(({ field, kind, displayName: name, url }) => ({ ...(field && { field }), kind, name, url })),
    entryBibTeX: ([documentId, itemId]: EntryAt) => store.entryText(open(documentId), itemId),
    record(at: EntryAt) {
      const item = itemAt(at)
      return { id: item.id, citeKey: item.citeKey, type: item.type, fields: fields(item) }
    },
    cslItem,
    citation: (at: EntryAt, options: StyledOptions) => cite('references', [cslItem(at)], options),
    edit,
    // Runs in the given order; one that throws keeps those after it from being made. The script's
    // side therefore collects just the changes that it takes to be sure.
    editAll: (edits: [EntryAt, EntryEdit][]) => edits.forEach(each => void edit(...each)),
    takesField: (name: string) => canBeAdded(name),
    attach([documentId, itemId]: EntryAt, path: string) {
      // Checked before `changing`, so a relative path leaves the run's list of changes as it was.
      requireAbsolute(path)
      store.addAttachments(changing(documentId), itemId, [path])
    },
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
      // Every text includes an empty one, so without this an empty query would find all entries.
      if (!wanted) return []
      // One text per entry, joined by blanks, so a match can run across two parts: entry `a` of
      // type `misc` is found by `a misc`.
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
      if (citeKey) checkName('citeKey', citeKey) // before there is an entry
      // `changing` has checked the document here, so the cite key below is set without asking
      // again.
      const { affectedItemId: itemId } = store.importEntry(changing(documentId), type, Object.fromEntries(given))
      if (itemId === undefined) throw new Error('Could not create the entry.')
      if (citeKey) store.edit(documentId, { kind: 'setCiteKey', itemId, citeKey })
      return itemId
    },
    import: (documentId: string, text: string) => store.importBibtexText(changing(documentId), text).addedIds,
    // The cast checks nothing: `format` is whatever the script gave, and one like `rtf` comes back
    // as an error. Null cite keys are passed on as undefined, unlike an empty list.
    export: (documentId: string, format: string, citeKeys: string[] | null) =>
      store.exportText(open(documentId), format as ExportFormat, citeKeys ? idsFor(documentId, citeKeys) : undefined),
    documentBibTeX: (documentId: string) => store.serializeDocument(open(documentId)),
    save(documentId: string, path: string) {
      if (path) requireAbsolute(path)
      saveLibrary(shell, open(documentId), path)
      // Noted after the save, so that one that throws doesn't count as a change. `open` is enough
      // before it.
      run.changed.add(documentId)
    },
    // Async because of the pauses in `cslItems`; the script still gets the finished text from its
    // call.
    bibliography: async (documentId: string, citeKeys: string[] | null, options: StyledOptions) =>
      cite('references', await cslItems(documentId, citeKeys), options),
    cite: async (documentId: string, citeKeys: string[] | null, options: StyledOptions) =>
      cite('citation', await cslItems(documentId, citeKeys), options),
    beginGroup: (documentId: string, label: string) => run.beginGroup(open(documentId), label || 'Script'),
    endGroup: () => run.endGroup(),

    // The program
    version: () => desktop.version,
    // The library that the run was started on, whichever window has the focus by now.
    activeDocument: () => run.documentId,
    documents: () => windows.documents(),
    citationStyles: () => listStyles().map(({ id }) => id),
    fetch: (url: string, options: FetchOptions) => run.fetch(url, options),
    addHook: () => run.addHook(),
    removeHook: (id: number) => run.removeHook(id),
    log: (line: string) => run.print(line),
  }
}

/**
 * Taken from the object itself, so a call that is renamed or gets other arguments shows as a type
 * error in scriptObjects.ts.
 */
export type ScriptCalls = ReturnType<typeof scriptCalls>
