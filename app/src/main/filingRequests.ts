// Filing: moves attached files into the user's Rezazu folder, under names made from their entries, and tells what became of
// them.

import type { AutoFileResult, ConsolidateResult } from '#core/shared/contract.ts'
import type { Handlers, Request } from './handlers.ts'
import { ask, problemList, report, type Shell } from './shell.ts'
import { t } from './texts.ts'

export function filingRequests(shell: Shell) {
  return {
    autoFile: request => autoFile(shell, request),
    consolidateLinkedFiles: request => consolidateLinkedFiles(shell, request),
  } satisfies Partial<Handlers>
}

/** Files the attachments of one entry at once; those of several after a question. */
async function autoFile(shell: Shell, { documentId, itemIds }: Request<'autoFile'>): Promise<AutoFileResult> {
  const { store, windows } = shell
  // A function rather than a value, so that the dirty flag is read when the answer is given, which
  // may be after the question has been open for a while.
  const nothing = () => ({ moved: 0, errors: [], dirty: store.isDirty(documentId) })
  const [only] = itemIds
  if (only === undefined) return nothing()
  // A single entry is filed without a question or a closing report; the store's answer goes
  // straight to the page.
  if (itemIds.length === 1) return store.autoFile(documentId, only)
  const answer = await ask(shell, {
    parent: windows.dialogParent(),
    message: t('dialog.autoFileConfirm'),
    detail: t('dialog.autoFileDetail', { count: itemIds.length }),
    buttons: [t('dialog.autoFile'), t('common.cancel')],
    default: 0,
    cancel: 1,
  })
  if (answer !== 0) return nothing()
  // The result also carries counts that this operation does not answer with, so only three fields
  // are passed on.
  const { moved, errors, dirty } = fileAndReport(shell, documentId, itemIds)
  return { moved, errors, dirty }
}

async function consolidateLinkedFiles(
  shell: Shell,
  { documentId, itemIds }: Request<'consolidateLinkedFiles'>,
): Promise<ConsolidateResult> {
  // A missing list and an empty one both count as 0 and mean the whole library, not nothing. The
  // question names that scope.
  const count = itemIds?.length ?? 0
  const scope =
    count === 0
      ? t('dialog.consolidateScopeAll')
      : t(count === 1 ? 'dialog.consolidateScopeSelected' : 'dialog.consolidateScopeSelectedPlural', { count })
  const answer = await ask(shell, {
    parent: shell.windows.dialogParent(),
    message: t('dialog.consolidateConfirm'),
    detail: t('dialog.consolidateDetail', { scope }),
    buttons: [t('dialog.consolidate'), t('common.cancel')],
    default: 0,
    cancel: 1,
  })
  if (answer !== 0) {
    const dirty = shell.store.isDirty(documentId)
    return { scanned: 0, itemsAffected: 0, moved: 0, dirty, errors: [] }
  }
  // An empty list is passed as undefined, so that the store gets the same scope that the user has
  // confirmed.
  return fileAndReport(shell, documentId, count ? itemIds : undefined)
}

/**
 * Shared by both operations once the user has agreed. Problems do not stop the report: they turn
 * it into a warning and become its detail, and without any the `detail` key is left out.
 */
function fileAndReport(shell: Shell, documentId: string, itemIds?: string[]): ConsolidateResult {
  const result = shell.store.consolidateLinkedFiles(documentId, itemIds)
  const detail = problemList(result.errors)
  report(shell, detail ? 'warning' : 'info', {
    parent: shell.windows.dialogParent(),
    message: filingSummary(result),
    ...(detail && { detail }),
  })
  return result
}

/**
 * Builds up to two sentences and drops those whose count is 0. With 2 files moved for 1 entry and
 * none refreshed, it gives one sentence with the plural for files and the singular for the entry.
 * If both counts are 0, the text says that no filing was needed.
 */
function filingSummary({ moved, itemsAffected, refreshed = 0 }: ConsolidateResult): string {
  const files = (count: number) => t(count === 1 ? 'dialog.file' : 'dialog.files')
  const sentences = [
    moved > 0 &&
      t('dialog.filed', {
        count: moved,
        fileNoun: files(moved),
        entryCount: itemsAffected,
        entryNoun: t(itemsAffected === 1 ? 'dialog.entry' : 'dialog.entries'),
      }),
    refreshed > 0 && t('dialog.linksRefreshed', { count: refreshed, fileNoun: files(refreshed) }),
  ].filter(sentence => sentence !== false)
  return sentences.join(' ') || t('dialog.noFilingNeeded')
}
