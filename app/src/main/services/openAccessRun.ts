// The run behind Find Open-Access PDFs…: looks every selected entry up, attaches what was found for certain, and tells of
// the rest, entry by entry, while the user goes on.

import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { OaEntryResult, OaProgress } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { showChange } from '../changes.ts'
import { getSettings } from '../settings.ts'
import type { Shell } from '../shell.ts'
import { extractDoi } from './lookup/identifiers.ts'
import { downloadPdf, rememberFetchableUrl } from './net.ts'
import { firstAuthorSurname, locateOa, setContactEmail, type OaOutcome, type OaWork } from './openAccess.ts'

/**
 * Entries handled at once. When the run stops, the look-ups of the other workers are still under
 * way and finish.
 */
const WORKERS = 6
/** Look-ups that fail in a row before the run gives up. */
const ABORT_AFTER_FAILS = 8

/**
 * The part of a result that depends on the outcome; handle adds the entry's id and cite key.
 */
type Verdict = Omit<OaEntryResult, 'itemId' | 'citeKey'>
type Found = Extract<OaOutcome, { status: 'attach' }>

/** Answers when every entry has its result. A library that is closed meanwhile ends the run. */
export async function locateOaPdfs(
  shell: Shell,
  documentId: string,
  itemIds: string[],
  onProgress: (progress: OaProgress) => void = () => {},
): Promise<{ results: OaEntryResult[] }> {
  const { store } = shell
  const results: OaEntryResult[] = []
  // One iterator for all workers: an id that one of them takes is gone for the others.
  const waiting = itemIds.values()
  // Shared as well, so failures count in the order in which look-ups end, whichever worker made
  // them.
  let fails = 0
  let stopped = false
  // Has to come before the workers start, since unpaywallPdf throws while there is no address.
  setContactEmail(getSettings().contactEmail)

  async function locate(work: OaWork): Promise<OaOutcome> {
    try {
      const outcome = await locateOa(work)
      // An answer that nothing was found counts too: the service was reached, so the row of
      // failures ends.
      fails = 0
      return outcome
    } catch (failure) {
      // A later success sets the count back but not this, so the run stays stopped.
      if (++fails >= ABORT_AFTER_FAILS) stopped = true
      throw failure
    }
  }

  async function attach(itemId: string, found: Found): Promise<Verdict> {
    const data = await downloadPdf(found.pdfUrl)
    if (!data) return { status: 'error', message: 'The open-access link did not return a PDF.' }
    try {
      const fileName = saveAndAttachPdf(shell, documentId, itemId, data)
      showChange(shell, documentId)
      const matched = found.via === 'fuzzy' ? { matchedTitle: found.matchedTitle } : {}
      const how = found.via === 'fuzzy' ? `matched “${found.matchedTitle}”` : 'matched by DOI'
      return { status: 'attached', message: `Attached (${how}).`, via: found.via, fileName, ...matched }
    } catch (failure) {
      return { status: 'error', message: `Could not save the PDF: ${messageOf(failure)}` }
    }
  }

  async function handle(itemId: string): Promise<OaEntryResult> {
    // The entry may have been deleted while others were looked up. Its id then takes the place of
    // the cite key.
    if (!store.itemById(documentId, itemId))
      return { itemId, citeKey: itemId, status: 'skipped', message: 'Entry not found.' }
    const { citeKey, files, fields } = store.getItemDetail({ documentId, itemId })
    // The reasons to skip come before the first request. Once the run has stopped, waiting entries
    // still pass through here, so each gets a result and the progress reaches its total.
    const verdict = async (): Promise<Verdict> => {
      const skipped = (message: string): Verdict => ({ status: 'skipped', message })
      if (stopped) return skipped('Stopped — the lookup service is unreachable or rate-limiting.')
      if (files.some(({ kind }) => kind === 'file')) return skipped('Already has a file attachment.')
      const field = (name: string) => fields.find(each => each.name.toLowerCase() === name)
      // The DOI that a chapter inherits is that of the whole book.
      const own = (name: string) => (field(name)?.isInherited ? '' : (field(name)?.rawValue ?? ''))
      // Only the DOI and the URL have to be the entry's own; title, year and author count even
      // when inherited. An empty DOI field falls back to a DOI found in the URL.
      const work: OaWork = {
        doi: (own('doi') || extractDoi(own('url')) || '').trim(),
        title: field('title')?.value.trim() ?? '',
        year: field('year')?.value.trim() ?? '',
        authorLast: firstAuthorSurname(field('author')?.rawValue ?? ''),
      }
      if (!work.doi && !work.title) return skipped('No DOI or title to search with.')
      // Turns a failed look-up into its message, so it costs this entry alone and not the whole
      // run; locate has counted it by then.
      const outcome = await locate(work).catch((failure: unknown) => messageOf(failure))
      if (typeof outcome === 'string') return { status: 'error', message: outcome }
      if (outcome.status === 'none') return { status: 'none', message: outcome.reason }
      if (outcome.status === 'attach') return attach(itemId, outcome)
      const { matchedTitle, year, pdfUrl: url } = outcome
      const message = `Possible match — “${matchedTitle}”${year ? ` (${year})` : ''}. Not attached.`
      return { status: 'candidate', message, via: 'fuzzy', matchedTitle, url }
    }
    return { itemId, citeKey, ...(await verdict()) }
  }

  await Promise.all(
    Array.from({ length: WORKERS }, async () => {
      // Leaving the loop early doesn't close an array iterator, so the workers don't end each
      // other.
      for (const itemId of waiting) {
        // Asked anew before each entry, as the library may be closed during any wait. Ids not
        // taken by then get no result.
        if (!store.has(documentId)) return
        const result = await handle(itemId)
        // Only a candidate carries a URL here; an attached PDF has its file name instead.
        if (result.url) rememberFetchableUrl(result.url)
        // Results lie in the order of finishing, not in that of the ids. Pushing first makes the
        // count include this entry.
        results.push(result)
        onProgress({ documentId, done: results.length, total: itemIds.length, result })
      }
    }),
  )
  return { results }
}

/** Writes the PDF under the entry's cite key and attaches it; answers the file's name. */
export function saveAndAttachPdf(shell: Shell, documentId: string, itemId: string, data: Uint8Array): string {
  const { store, desktop } = shell
  // Looked up again because the download took its time.
  const item = store.itemById(documentId, itemId)
  if (!item) throw new Error('The entry is gone.')
  const library = store.documentPath(documentId)
  const folder = getSettings().rezazuFolder || (library ? dirname(library) : join(desktop.paths.userData, 'Found PDFs'))
  // A run of other signs becomes one underscore, so “a b” and “a/b” both give a_b, and the loop
  // below has to tell them apart.
  const stem = item.citeKey.replace(/[^\w.-]+/g, '_') || 'attachment'
  let name = `${stem}.pdf`
  // Counts from 2: where a_b.pdf exists, the next is a_b-2.pdf.
  for (let number = 2; existsSync(join(folder, name)); number++) name = `${stem}-${number}.pdf`
  mkdirSync(folder, { recursive: true })
  // With wx the write fails rather than replace a file that appeared since the check. Nothing is
  // awaited between the two, so workers of one run can't pick the same name. Attaching comes last:
  // a failed write leaves the entry as it was.
  writeFileSync(join(folder, name), data, { flag: 'wx' })
  store.addAttachments(documentId, itemId, [join(folder, name)])
  return name
}
