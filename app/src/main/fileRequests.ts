// Files that users attach, open and import, some of them chosen in a dialog.

import { basename } from 'node:path'
import type { Bytes } from '#core/shared/contract.ts'
import { addressOf } from '#core/tex/syntax.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import type { Desktop, DesktopWindow } from '../desktop/desktop.ts'
import { afterChange } from './changes.ts'
import { diskAnswers } from './disk/diskAnswers.ts'
import { readWholeFile } from './disk/readWholeFile.ts'
import { orError, type Answer, type Handlers, type Request } from './handlers.ts'
import { downloadPdf, isRememberedUrl, looksLikePdf } from './services/net.ts'
import { locateOaPdfs, saveAndAttachPdf } from './services/pdf/openAccessPdfs.ts'
import { importFilesSmart } from './services/pdf/pdfImport.ts'
import { ocrScannedPdfs } from './services/pdf/recognition.ts'
import { ask, legible, type Shell } from './shell.ts'
import { documentFolder, linkedPath } from './store/entryFiles.ts'
import { t } from './texts.ts'

/**
 * The handlers share the one shell and keep no state of their own. They settle which paths are
 * meant, by request or by dialog, and leave changes to the document to the store and the services.
 */
export function fileRequests(shell: Shell) {
  const { desktop, store, windows } = shell
  // Answers for a dialog that was cancelled: the present dirty flag and item detail, so the page
  // gets a full answer though nothing changed.
  const unchanged = (documentId: string, itemId: string) => ({
    dirty: store.isDirty(documentId),
    affectedItemId: itemId,
    detail: store.getItemDetail({ documentId, itemId }),
  })

  return {
    addAttachment: async ({ documentId, itemId, paths }) => {
      // An empty list of paths counts like a missing one, so both open the dialog.
      const chosen = paths?.length
        ? paths
        : await desktop.openDialog({
            parent: windows.dialogParent(),
            title: t('dialog.addAttachmentTitle'),
            multiple: true,
          })
      return chosen.length ? store.addAttachments(documentId, itemId, chosen) : unchanged(documentId, itemId)
    },
    removeAttachment: ({ documentId, itemId, field }) => store.removeAttachment(documentId, itemId, field),
    relocateAttachment: async ({ documentId, itemId, field }) => {
      // A cancelled dialog gives an empty list, which leaves `path` undefined.
      const [path] = await desktop.openDialog({ parent: windows.dialogParent(), title: t('dialog.locateFileTitle') })
      return path ? store.relocateAttachment(documentId, itemId, field, path) : unchanged(documentId, itemId)
    },
    findBrokenLinks: ({ documentId }) => ({ links: store.findBrokenLinks(documentId) }),
    readAttachment: async ({ documentId, itemId, url }) => {
      const library = store.documentPath(documentId)
      // The store looks up the path without a promise, so the disks are awaited first: that of the
      // library, then those to which the link may lead.
      await diskAnswers(library)
      await linkAnswers(library, url)
      const path = store.attachmentPath(documentId, itemId, url)
      if (!path) return { data: null, error: 'Attachment not found or not readable' }
      // A failed read becomes an answer with null data and its message. A failure in the steps
      // above is not caught here and refuses the request.
      return readWholeFile(path).then(
        data => ({ data: data as Bytes }),
        (failure: unknown) => ({ data: null, error: messageOf(failure) }),
      )
    },
    // The asking window goes along because its document decides where a relative link leads, and
    // because a question about a program belongs to it.
    openExternal: (request, from) => openExternalTarget(shell, request, from),

    importFiles: ({ documentId, paths }) => importFilesSmart(shell, documentId, paths),
    importDialog: async ({ documentId }) => {
      const paths = await desktop.openDialog({
        parent: windows.dialogParent(),
        title: t('dialog.importTitle'),
        multiple: true,
        filters: [
          { name: 'Bibliographies', extensions: ['bib', 'ris', 'enw', 'enl', 'xml'] },
          { name: 'All Files', extensions: ['*'] },
        ],
      })
      // Cancelling answers with empty lists, and the import is never started.
      if (!paths.length) return { dirty: store.isDirty(documentId), addedIds: [], warnings: [] }
      return importFilesSmart(shell, documentId, paths)
    },
    commitStagedEntry({ documentId, stagingDocId, itemId, attachPath }) {
      // The commit comes before the deletion. Only an answer that carries an `itemId` removes the
      // entry from the staging document; after any other answer it stays there and can be
      // committed again.
      const answer = store.commitStagedEntry(stagingDocId, itemId, documentId, attachPath)
      // What is left there is what the user still has to decide on.
      if ('itemId' in answer) store.applyEdit({ documentId: stagingDocId, command: { kind: 'deleteEntry', itemId } })
      // The flag is that of the target document, not of the staging one, and it overrides a
      // `dirty` in the store's answer because it stands after the spread.
      return { ...answer, dirty: store.isDirty(documentId) }
    },
    discardStagingDoc({ stagingDocId }) {
      // A staging document that is already gone is no error, so a second discard also answers ok.
      if (store.has(stagingDocId)) store.closeDocument({ documentId: stagingDocId })
      return { ok: true }
    },

    findOpenAccessPdf: (request, from) =>
      locateOaPdfs(shell, request, progress => {
        // Progress with any other status has not attached a file, so it only notifies the page.
        // For an attached one the change is announced before the progress.
        if (progress.result.status === 'attached') afterChange(shell, request.documentId, from)
        windows.notify(from, 'oaPdfProgress', progress)
      }),
    async fetchPdfBytes({ url }) {
      // The check stands before the download, so a refused address causes no request. The refusal
      // is an answer with null data, not a thrown error.
      if (!isRememberedUrl(url)) {
        console.warn('[fetch] refused a URL this app did not surface:', url)
        return { data: null, error: 'That PDF link did not come from a search result.' }
      }
      const data = await downloadPdf(url)
      return data ? { data } : { data: null, error: 'Could not download the PDF.' }
    },
    attachPdfBytes: ({ documentId, itemId, data }) =>
      orError({ ok: false }, async () => {
        // `orError` turns this throw into an answer with `ok: false` and the message, and does the
        // same when saving fails. Nothing is written before the check has passed.
        if (!looksLikePdf(data)) throw new Error('That file is not a PDF.')
        const fileName = await saveAndAttachPdf(shell, documentId, itemId, data)
        return { ok: true, dirty: store.isDirty(documentId), fileName }
      }),
    ocrScannedPdfs: (request, from) =>
      ocrScannedPdfs(shell, request, progress => windows.notify(from, 'ocrProgress', progress)),
  } satisfies Partial<Handlers>
}

/** Settles when the disks have answered to which a link may lead, also one that lacks its first slash. */
const linkAnswers = (library: string, link: string) =>
  Promise.all([documentFolder(library), '/'].map(folder => diskAnswers(linkedPath(folder, link, () => false))))

/**
 * Serves twice: as the prefix for bare DOIs and as the test for which links get their “#” encoded.
 */
const DOI_RESOLVER = 'https://doi.org/'

/** The files that each system runs when they are opened. Windows passes over dots and blanks at the end. */
const PROGRAMS: Record<Desktop['platform'], RegExp> = {
  darwin: /\.(?:app|command|jar|terminal)$/i,
  linux: /\.(?:appimage|desktop|jar)$/i,
  win32: /\.(?:bat|cmd|com|cpl|exe|hta|jar|jse?|lnk|msi|pif|ps1|pyw?|reg|scr|url|vb[es]|ws[fh])[. ]*$/i,
}

/** A library may come from anybody, and so may the files that it names. */
async function mayOpen(shell: Shell, path: string, parent: DesktopWindow): Promise<boolean> {
  // The pattern is tied to the end of the path, so on Windows “report.pdf.exe” leads to the
  // question while “setup.exe.pdf” opens without one.
  if (!PROGRAMS[shell.desktop.platform].test(path)) return true
  // Cancel, at index 1, is both the default and the cancel button, so a program starts only when
  // the first button is chosen.
  const answer = await ask(shell, {
    parent,
    message: t('dialog.programConfirm', { name: legible(basename(path)) }),
    detail: t('dialog.programDetail'),
    buttons: [t('dialog.programStart'), t('common.cancel')],
    default: 1,
    cancel: 1,
  })
  return answer === 0
}

/** Opens a link in the browser or mail program, or a file with its program. */
async function openExternalTarget(
  shell: Shell,
  { target, kind }: Request<'openExternal'>,
  from: DesktopWindow,
): Promise<Answer<'openExternal'>> {
  const { desktop, store, windows } = shell
  try {
    const text = target.trim()
    if (kind === 'url') {
      // A bare DOI is one that begins with “10.”, four to nine digits and a slash. The address
      // 10.1234/ab# gets the resolver before it and ends as 10.1234/ab%23; a link to another host
      // keeps its “#”.
      const address = addressOf(text)
      const link = /^10\.\d{4,9}\//.test(address) ? DOI_RESOLVER + address : address
      // Many older DOIs end in “#”, which a browser would keep from the resolver.
      const url = link.startsWith(DOI_RESOLVER) ? link.replaceAll('#', '%23') : link
      // Tests the finished link, so a bare DOI passes by the resolver's scheme. Links with other
      // schemes, or with none, do not reach the desktop.
      if (!/^(https?|mailto):/i.test(url)) return { ok: false, error: 'Unsupported URL scheme' }
      await desktop.openUrl(url)
      return { ok: true }
    }
    // An entry may name a file by its place beside the library.
    const library = store.documentPath(windows.docIdForPage(from) ?? '')
    await linkAnswers(library, text)
    const path = linkedPath(documentFolder(library), text)
    // If the user declines to start a program, `error` is false: the file is not opened, and the
    // answer is still ok. Otherwise it is what `openPath` gives, where anything truthy is the
    // error's text.
    const error = (await mayOpen(shell, path, from)) && (await desktop.openPath(path))
    return error ? { ok: false, error } : { ok: true }
  } catch (failure) {
    // Failures while waiting for the disks, finding the path or opening it all end as an answer
    // with their message, so the request is not refused.
    return { ok: false, error: messageOf(failure) }
  }
}
