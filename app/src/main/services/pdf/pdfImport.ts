// Makes entries of PDFs that the user drops or chooses. The identifier in a PDF tells which publication it is: it joins
// the entry that has the identifier, or gets a new one with what the services know. The others wait as drafts for the
// user's review.

import { basename, parse } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { ImportResult, ImportSummary, OnlineResult, StagedReview } from '#core/shared/contract.ts'
import { isFolder } from '../../disk/isFolder.ts'
import { sameBytes } from '../../disk/sameBytes.ts'
import type { Shell } from '../../shell.ts'
import { arxivDoi, extractArxivId, extractDoi } from '../lookup/identifiers.ts'
import { NoAnswer, searchArxivById, searchDoi } from '../lookup/sources.ts'
import { titleOfEntry } from '../lookup/titles.ts'

/** What an import needs of the library and the services. */
export interface SmartImportDeps {
  /** The text of each of the first pages. */
  pages: (path: string) => Promise<string[]>
  findExisting: (kind: Kind, id: string) => string | undefined
  titleOf: (itemId: string) => string
  /** Whether the entry has the file, or a copy of it. */
  hasFile: (itemId: string, path: string) => boolean
  addAttachment: (itemId: string, path: string) => void
  lookUp: Record<Kind, (id: string) => Promise<OnlineResult[]>>
  importEntry: (entryType: string, fields: Record<string, string>) => string | undefined
  /** Whether the library is still open. */
  open: () => boolean
}

/** What tells a work, and how to find it in a text; the first kind that tells of the PDF itself decides. */
const IDENTIFIERS = { doi: extractDoi, arxivId: extractArxivId }
type Kind = keyof typeof IDENTIFIERS
const KINDS = Object.keys(IDENTIFIERS) as Kind[]

/** So many questions in a row that nobody answered are enough. */
const SILENCES = 2

/** On the first page an identifier is the work's own; further on it may be that of a cited work. */
function identify(kind: Kind, [first = '', ...others]: string[]): { id: string | undefined; sure: boolean } {
  const own = IDENTIFIERS[kind](first)
  return { id: own ?? IDENTIFIERS[kind](others.join('\n')), sure: own !== undefined }
}

const lettersAndDigits = (text: string): string =>
  text
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, '')

function holdsTitle(page: string, title: string): boolean {
  const wanted = lettersAndDigits(title)
  return wanted !== '' && lettersAndDigits(page).includes(wanted)
}

/** One PDF after the other. One that can't be placed is left for `review`; it never stops the others. */
export async function importPdfsSmart(
  paths: string[],
  deps: SmartImportDeps,
): Promise<{ addedIds: string[]; review: string[]; summary: ImportSummary }> {
  const addedIds: string[] = []
  const review: string[] = []
  const summary = { created: 0, linked: 0, review: 0 }
  let silences = 0

  async function lookUp(kind: Kind, id: string): Promise<OnlineResult | undefined> {
    if (silences === SILENCES) return undefined
    try {
      const [hit] = await deps.lookUp[kind](id)
      silences = 0
      return hit
    } catch (failure) {
      silences = failure instanceof NoAnswer ? silences + 1 : 0
      return undefined
    }
  }

  async function place(path: string): Promise<'created' | 'linked' | 'review'> {
    const pages = await deps.pages(path)
    for (const kind of KINDS) {
      const { id, sure } = identify(kind, pages)
      if (!id) continue
      const isOf = (title: string) => sure || holdsTitle(pages[0]!, title)

      const existing = deps.findExisting(kind, id)
      if (existing !== undefined) {
        if (!isOf(deps.titleOf(existing))) continue
        if (!deps.hasFile(existing, path)) deps.addAttachment(existing, path)
        addedIds.push(existing)
        return 'linked'
      }
      const hit = await lookUp(kind, id)
      if (!hit) return 'review'
      if (!isOf(hit.title)) continue
      const created = deps.importEntry(hit.entryType, hit.fields)
      if (created === undefined) return 'review'
      addedIds.push(created)
      deps.addAttachment(created, path)
      return 'created'
    }
    return 'review'
  }

  for (const path of paths) {
    if (!deps.open()) break
    const outcome = await place(path).catch(() => 'review' as const)
    summary[outcome]++
    if (outcome === 'review') review.push(path)
  }
  return { addedIds, review, summary }
}

/** Where a work is said to be what it is. */
const PAGES = 3

export async function importFilesSmart(
  { store, indexing }: Shell,
  documentId: string,
  paths: string[],
): Promise<ImportResult> {
  const isPdf = (path: string) => /\.pdf$/i.test(path) && !isFolder(path)
  const others = paths.filter(path => !isPdf(path))
  const { addedIds, review, summary } = await importPdfsSmart(paths.filter(isPdf), {
    pages: path => indexing.pool.pages(path, PAGES),
    findExisting(kind, id) {
      const arxivId = kind === 'arxivId' ? id : extractArxivId(id)
      return store.findItemByIdentifier(documentId, arxivId ? { arxivId, doi: arxivDoi(arxivId) } : { doi: id })
    },
    titleOf(itemId) {
      const item = store.itemById(documentId, itemId)!
      return titleOfEntry(item, item.isFieldInherited('Title')).title
    },
    hasFile: (itemId, path) => store.itemPdfPaths(documentId, itemId).some(attached => sameBytes(attached, path)),
    addAttachment: (itemId, path) => void store.addAttachments(documentId, itemId, [path]),
    lookUp: { doi: searchDoi, arxivId: searchArxivById },
    importEntry: (entryType, fields) => store.importEntry(documentId, entryType, fields).affectedItemId,
    open: () => store.has(documentId),
  })
  if (!store.has(documentId)) return { dirty: false, addedIds: [], warnings: [] } // nobody is there to see it
  const imported = others.length ? store.importFiles(documentId, others) : { addedIds: [], warnings: [] }
  const staged = await stage(store, documentId, review)
  return {
    dirty: store.has(documentId) && store.isDirty(documentId),
    addedIds: [...addedIds, ...imported.addedIds],
    warnings: imported.warnings,
    summary,
    ...(staged && { review: staged }),
  }
}

/** A draft for each PDF, titled like its file. */
async function stage(store: Shell['store'], documentId: string, pdfs: string[]): Promise<StagedReview | undefined> {
  if (!pdfs.length) return undefined
  const items: StagedReview['items'] = []
  const stagingDocId = store.openDrafts(documentId)
  const entryType = store.settings.defaultEntryType || 'misc'
  for (const [index, pdf] of pdfs.entries()) {
    await setImmediate()
    if (!store.has(stagingDocId)) return undefined // the library was closed, and its drafts with it
    const itemId = store.importEntry(stagingDocId, entryType, { Title: parse(pdf).name }).affectedItemId!
    // The key is made from what the user adds, unless that is a key.
    const command = { kind: 'setCiteKey', itemId, citeKey: `imported${index + 1}` } as const
    store.applyEdit({ documentId: stagingDocId, command })
    items.push({ itemId, pdf, name: basename(pdf) })
  }
  return { stagingDocId, items }
}
