// Saving with three questions: what to do when another program changed the file, whether it was read in the right
// encoding when that is a guess, and what to do when the document's encoding lacks characters that it holds. The menu, the
// pages and a closing window all save through here.

import { basename } from 'node:path'
import type { SaveResult } from '#core/shared/contract.ts'
import type { DesktopWindow } from '../desktop/desktop.ts'
import { t } from './texts.ts'
import { ask, type Shell } from './shell.ts'
import { encodingLabel } from './store/encodings.ts'
import { sameFile } from './disk/sameFile.ts'

/**
 * Saves the document, to its own file unless a target is given. A cancelled answer that names another document means
 * that the user chose to read the file again. `closing` leaves that choice out: the window is about to go.
 */
export async function saveWithEncodingGuard(
  shell: Shell,
  documentId: string,
  targetPath?: string,
  window?: DesktopWindow,
  { closing = false } = {},
): Promise<SaveResult> {
  const { store, windows } = shell
  if (targetPath) windows.refuseOpenFile(targetPath, documentId)
  const path = store.documentPath(documentId)
  const cancelled: SaveResult = { documentId, path, cancelled: true }

  const ownFile = !targetPath || sameFile(path, targetPath)
  const overwrite = ownFile && store.diskChangedSinceLoad(documentId)
  if (overwrite) {
    const buttons = [t('save.overwrite'), ...(closing ? [] : [t('save.reloadFromDisk')]), t('common.cancel')]
    const cancel = buttons.length - 1
    const answer = await ask(shell, {
      parent: window,
      message: t('save.conflictTitle'),
      detail: t(closing ? 'save.conflictDetailClose' : 'save.conflictDetail', { name: basename(path) }),
      buttons,
      default: cancel,
      cancel,
    })
    if (answer === cancel) return cancelled
    if (answer === 1) {
      // The box may have outlasted what its window showed.
      if (!window || windows.docIdForWindow(window) !== documentId) return cancelled
      return { ...cancelled, documentId: windows.loadDocumentInto(window, path).documentId }
    }
  }

  // Without a window there is nobody to ask, and the store refuses.
  const doubt = window && store.openDoubt(documentId)
  if (doubt) {
    const answer = await ask(shell, {
      parent: window,
      message: t('save.doubtTitle'),
      detail: t('save.doubtDetail', { name: basename(path), words: doubt.words.join('\n') }),
      buttons: [t('save.wordsAreRight'), t('common.cancel')],
      default: 1,
      cancel: 1,
    })
    if (answer !== 0 || !store.has(documentId)) return cancelled
    store.settleDoubt(documentId)
  }

  const preview = store.saveEncodingPreview(documentId)
  let convert = false
  if (preview.lossy) {
    const encoding = encodingLabel(preview.encoding)
    const answer = await ask(shell, {
      parent: window,
      message: t('save.lossyTitle', { encoding }),
      detail: t('save.lossyDetail', { encoding, chars: preview.lostChars.join('  ') }),
      buttons: [t('save.convertUtf8'), t('save.saveAnyway'), t('common.cancel')],
      default: 0,
      cancel: 2,
    })
    if (answer === 2) return cancelled
    convert = answer === 0
  }

  // Without the user's word the store refuses to replace a file that changed while the other questions stood.
  const saved = store.saveDocument(documentId, targetPath, {
    force: overwrite,
    ...(convert ? { encoding: 'utf8' } : { allowLossy: preview.lossy }),
  })
  if (window) windows.setWindowTitle(window, basename(saved.path), saved.path)
  if (convert) shell.buildMenu()
  return saved
}
