// Finds PDFs that are free to read for many entries, and attaches those that surely belong to them. The others wait for
// the user's review.

import { mkdir, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { textInEither } from '#core/model/biblatex.ts'
import { plainDoi } from '#core/model/doi.ts'
import type { BibItem } from '#core/model/item.ts'
import type { OaEntryResult, OaProgress } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { toDisplay } from '#core/tex/display.ts'
import { getSettings } from '../../settings.ts'
import type { Shell } from '../../shell.ts'
import { extractDoi } from '../lookup/identifiers.ts'
import { firstAuthorSurname, locateOa, setContactEmail, type OaInput } from '../lookup/openAccess.ts'
import { titleOfEntry } from '../lookup/titles.ts'
import { downloadPdf, rememberFetchableUrl } from '../net.ts'

/** So many entries are looked up at once. */
const WORKERS = 6
/** After so many failures in a row the services are left alone. */
const ABORT_AFTER_FAILS = 8

/** Before each entry: most of a large library may need no look-up, and windows must keep up with the results. */
const PAUSE_MS = 5

type Outcome = Omit<OaEntryResult, 'itemId' | 'citeKey'>

/** Answers the results in the order in which they came. It ends early when the document is closed. */
export async function locateOaPdfs(
  shell: Shell,
  { documentId, itemIds }: { documentId: string; itemIds: string[] },
  onProgress: (progress: OaProgress) => void,
): Promise<{ results: OaEntryResult[] }> {
  const { store } = shell
  const results: OaEntryResult[] = []
  let failures = 0
  let stopped = false
  setContactEmail(getSettings().contactEmail)

  async function locate(input: OaInput) {
    try {
      const found = await locateOa(input)
      failures = 0
      return found
    } catch (failure) {
      stopped ||= ++failures === ABORT_AFTER_FAILS
      throw failure
    }
  }

  async function see(item: BibItem | undefined): Promise<Outcome> {
    if (!item) return skipped('Entry not found.')
    if (stopped) return skipped('Stopped — the lookup service is unreachable or rate-limiting.')
    if (store.filesOf(documentId, item.id).some(({ kind }) => kind === 'file'))
      return skipped('Already has a file attachment.')
    const input = inputOf(item)
    if (!input.doi && !input.title) return skipped('No DOI or title to search with.')

    const found = await locate(input)
    if (found.status === 'none') return { status: 'none', message: found.reason }
    if (found.status === 'candidate') {
      const { matchedTitle, year, pdfUrl: url } = found
      const message = `Possible match — “${matchedTitle}”${year ? ` (${year})` : ''}. Not attached.`
      return { status: 'candidate', message, via: 'fuzzy', matchedTitle, url }
    }
    const bytes = await downloadPdf(found.pdfUrl)
    if (!bytes) throw new Error('The open-access link did not return a PDF.')
    const { via } = found
    const how = via === 'doi' ? { via } : { via, matchedTitle: found.matchedTitle }
    const message = `Attached (matched ${via === 'doi' ? 'by DOI' : `“${found.matchedTitle}”`}).`
    try {
      return {
        status: 'attached',
        message,
        ...how,
        fileName: await saveAndAttachPdf(shell, documentId, item.id, bytes),
      }
    } catch (failure) {
      throw new Error(`Could not save the PDF: ${messageOf(failure)}`, { cause: failure })
    }
  }

  const waiting = itemIds.values()
  async function work() {
    for (const itemId of waiting) {
      await sleep(PAUSE_MS)
      if (!store.has(documentId)) return
      const item = store.itemById(documentId, itemId)
      const outcome = await see(item).catch((failure: unknown) => failed(messageOf(failure)))
      if (!store.has(documentId)) return
      const result = { itemId, citeKey: item?.citeKey ?? itemId, ...outcome }
      if (result.url) rememberFetchableUrl(result.url)
      results.push(result)
      onProgress({ documentId, done: results.length, total: itemIds.length, result })
    }
  }
  await Promise.all(Array.from({ length: Math.min(WORKERS, itemIds.length) }, work))
  return { results }
}

const skipped = (message: string): Outcome => ({ status: 'skipped', message })
const failed = (message: string): Outcome => ({ status: 'error', message })

/** A DOI and a title must be the entry's own: those that a chapter inherits lead to the whole book. */
function inputOf(item: BibItem): OaInput {
  const address = plainDoi(item.stringValueOfField('Url'))
  return {
    doi: plainDoi(item.stringValueOfField('Doi')) || (/^10\.\d/.test(address) ? address : (extractDoi(address) ?? '')),
    ...titleOfEntry(item),
    year: toDisplay(textInEither(item, 'Year', true)).trim(),
    authorLast: firstAuthorSurname(item.stringValueOfField('Author', true)),
  }
}

/** Answers the file's name. */
export async function saveAndAttachPdf(
  { store, desktop }: Shell,
  documentId: string,
  itemId: string,
  bytes: Uint8Array,
): Promise<string> {
  const item = store.itemById(documentId, itemId)
  if (!item) throw new Error('The entry was deleted.')
  const library = store.documentPath(documentId)
  const folder = getSettings().rezazuFolder || (library ? dirname(library) : join(desktop.paths.userData, 'Found PDFs'))
  await mkdir(folder, { recursive: true })
  const path = await takeName(join(folder, item.citeKey.replace(/[^\w.-]+/g, '_') || 'attachment'))
  try {
    await writeFile(path, bytes, { flush: true })
  } catch (failure) {
    await rm(path, { force: true })
    throw failure
  }
  store.addAttachments(documentId, itemId, [path])
  return basename(path)
}

/** The first free name, held by an empty file: others look for theirs while a large PDF is written. */
async function takeName(stem: string): Promise<string> {
  for (let number = 1; ; number++) {
    const path = number === 1 ? `${stem}.pdf` : `${stem}-${number}.pdf`
    try {
      await writeFile(path, '', { flag: 'wx' })
      return path
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code !== 'EEXIST') throw failure
    }
  }
}
