// The commands that write a library, or some of its entries, in other forms: export files, a tree of attached files, a
// printed list, a clone.

import { randomBytes } from 'node:crypto'
import { realpathSync, rmSync, writeFileSync } from 'node:fs'
import { copyFile, mkdir } from 'node:fs/promises'
import { basename, dirname, join, parse } from 'node:path'
import type { ExportFormat } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import type { DesktopWindow } from '../desktop/desktop.ts'
import { orError, type Answer, type Handlers, type Request } from './handlers.ts'
import { BIBTEX_FILES } from './libraryCommands.ts'
import { formatReferences } from './services/citation.ts'
import { fillTemplate } from './services/template.ts'
import { buildPrintHtml } from './render/printPage.ts'
import { htmlToRtf, wrapRtf } from './render/rtf.ts'
import { getSettings } from './settings.ts'
import { t } from './texts.ts'
import { firstProblems, problemList, report, reportFailure, type Shell } from './shell.ts'

/** Entries over which the Preferences show an export template. */
const PREVIEW_ENTRIES = 8
/** How long a template may take over them, and over a library. */
const PREVIEW_LIMIT_MS = 5_000
const EXPORT_LIMIT_MS = 60_000

/**
 * Answers what the pages ask for. `exportDocumentAs` and `cloneBibliography` are no requests: they
 * act on the focused library and report failures in a box.
 */
export function exportRequests(shell: Shell) {
  const { store } = shell
  return {
    exportText: ({ documentId, format, itemIds }) =>
      orError({ text: '' }, () => ({ text: store.exportText(documentId, format, itemIds) })),
    exportSelection: request => exportSelectionAs(shell, request),
    exportTemplate: request => exportTemplate(shell, request),
    previewTemplate: ({ documentId, body }) =>
      orError({}, async () => {
        // The body comes with the request and isn't looked up in the settings, so a template can
        // be previewed before it is saved.
        const context = store.templateContext(documentId, { limit: PREVIEW_ENTRIES })
        return { text: await fillTemplate(body, context, PREVIEW_LIMIT_MS) }
      }),
    exportFolderTree: request => exportFolderTree(shell, request),
    print: request => printItems(shell, request),
  } satisfies Partial<Handlers>
}

const withoutBib = (name: string) => name.replace(/\.bib$/i, '')

/** The name offered for a library in another form. Its own is that of an open file, which is never written over. */
const exportName = ({ store }: Shell, documentId: string, extension: string) => {
  const name = withoutBib(store.summarize(documentId).displayName)
  // `Thesis.BIB` is offered as `Thesis.rtf`, but as `Thesis-export.bib` where the extension is the
  // library's own. A template's extension may be `BIB` too, hence the test without case.
  return `${name}${/^bib$/i.test(extension) ? '-export' : ''}.${extension}`
}

/** Asks for a file and writes the text there; answers whether the user chose one. */
async function exportTo(
  shell: Shell,
  documentId: string,
  dialog: { title: string; name: string; filter: string; extension: string },
  text: () => string | Promise<string>,
): Promise<boolean> {
  const { desktop, windows } = shell
  const parent = windows.dialogParent()
  const path = await desktop.saveDialog({
    parent,
    title: dialog.title,
    defaultPath: dialog.name,
    filters: [{ name: dialog.filter, extensions: [dialog.extension] }],
  })
  // `text` is a function so that nothing is built before a file was chosen and accepted.
  if (!path) return false
  // Throws when the file belongs to an open library, so callers need to catch.
  windows.refuseOpenFile(path)
  // The text is complete before the file is touched: if building it fails, a file already at that
  // path keeps its content.
  writeFileSync(path, await text())
  return true
}

/** References of the entries, in their order. The title of the library's window tells how far a long list is. */
async function references(
  shell: Shell,
  documentId: string,
  itemIds: string[],
  styleId: string,
  forPaper = false,
): Promise<string[]> {
  const { store, windows } = shell
  const items = itemIds.map(itemId => store.cslItemFor(documentId, itemId))
  const showTitle = (progress = '') => {
    // Looked up anew each time, since the window may be closed while a long list is formatted; the
    // work then goes on without a title.
    const window = windows.windowForDoc(documentId)
    if (!window) return
    const { displayName, path } = store.summarize(documentId)
    windows.setWindowTitle(window, displayName + progress, path)
  }
  let shown = 0
  try {
    const onProgress = (done: number) => {
      const percent = Math.floor((100 * done) / items.length)
      // The title changes only when the whole percentage grows. Three entries give 33, 66 and 100;
      // a thousand give at most a hundred changes instead of a thousand.
      if (percent > shown) showTitle(` (${percent}%)`)
      shown = percent
    }
    return await formatReferences(items, styleId, { forPaper, onProgress })
  } finally {
    // Also after a failure, or the title would go on showing a percentage.
    showTitle()
  }
}

const EXPORT_EXT = { bibtex: 'bib', ris: 'ris', csv: 'csv', html: 'html', rtf: 'rtf' } as const

/** Writes the whole focused library. */
export async function exportDocumentAs(shell: Shell, format: keyof typeof EXPORT_EXT): Promise<void> {
  const { store, windows } = shell
  const documentId = windows.focusedDocId()
  if (!documentId) return
  const extension = EXPORT_EXT[format]
  const name = exportName(shell, documentId, extension)
  const dialog = { title: t('dialog.exportTitle'), name, filter: format.toUpperCase(), extension }
  try {
    // Rich text is put together here from formatted references; the store writes the other forms.
    // `satisfies` makes the type check fail when a format is added above that the store doesn't
    // know.
    await exportTo(shell, documentId, dialog, () =>
      format === 'rtf'
        ? buildLibraryRtf(shell, documentId, getSettings().defaultCiteStyle)
        : store.exportText(documentId, format satisfies ExportFormat),
    )
  } catch (failure) {
    reportFailure(shell, t('dialog.couldNotExport'), failure, windows.focusedWindow())
  }
}

async function buildLibraryRtf(shell: Shell, documentId: string, styleId: string): Promise<string> {
  // Taken from the list and not from the file, so the references have the order of the list. The
  // limit of -1 asks for all rows.
  const { rows } = shell.store.listPublications({ documentId, offset: 0, limit: -1 })
  const html = await references(
    shell,
    documentId,
    rows.map(row => row.id),
    styleId,
  )
  return wrapRtf(html.map(htmlToRtf))
}

async function exportSelectionAs(
  shell: Shell,
  { documentId, itemIds }: Request<'exportSelection'>,
): Promise<Answer<'exportSelection'>> {
  // Both checks come before the dialog, so nobody chooses a file in vain.
  if (!itemIds.length) return { ok: false, error: 'No entries are selected.' }
  if (!shell.store.has(documentId)) return { ok: false, error: 'No document open.' }
  const name = `${withoutBib(shell.store.summarize(documentId).displayName)}-selection.bib`
  const dialog = { title: t('dialog.exportSelectedTitle'), name, filter: BIBTEX_FILES.name, extension: 'bib' }
  try {
    await exportTo(shell, documentId, dialog, () => shell.store.exportText(documentId, 'bibtex', itemIds))
    return { ok: true }
  } catch (failure) {
    return { ok: false, error: messageOf(failure) }
  }
}

export async function exportTemplate(
  shell: Shell,
  { documentId, templateName, itemIds }: Request<'exportTemplate'>,
): Promise<Answer<'exportTemplate'>> {
  // Templates are known by name alone; of two with the same name the first is used.
  const template = getSettings().exportTemplates.find(({ name }) => name === templateName)
  if (!template) return { error: `No export template named “${templateName}”.` }
  // `.md` and `md` both give `md`; an empty extension or a lone dot gives `txt`.
  const extension = template.extension.replace(/^\./, '') || 'txt'
  const name = exportName(shell, documentId, extension)
  const dialog = { title: `Export — ${templateName}`, name, filter: templateName, extension }
  try {
    // Without `itemIds` no options are passed, and the template is filled from the whole library.
    const done = await exportTo(shell, documentId, dialog, () =>
      fillTemplate(template.body, shell.store.templateContext(documentId, itemIds && { itemIds }), EXPORT_LIMIT_MS),
    )
    // A closed dialog is told apart from a written file, and is no error.
    return done ? { ok: true } : { canceled: true }
  } catch (failure) {
    return { error: messageOf(failure) }
  }
}

/** Copies the attached files of a sidebar folder's groups into folders of the same names. */
export async function exportFolderTree(
  shell: Shell,
  { documentId, folderId }: Request<'exportFolderTree'>,
): Promise<Answer<'exportFolderTree'>> {
  const { desktop, store, windows } = shell
  const parent = windows.dialogParent()
  const [target] = await desktop.openDialog({
    parent,
    title: t('dialog.exportFolderTitle'),
    folder: true,
  })
  if (!target) return { canceled: true, copied: 0, errors: [] }

  const errors: string[] = []
  let copied = 0
  // Several groups may share a folder, when their names differ only in what the disk can't tell apart. For each folder,
  // the names in it with the files that they came from.
  const folders = new Map<string, Map<string, string>>()
  // Problems are gathered and don't stop the rest: a folder that can't be made costs its own files
  // only, a failed copy just that file.
  for (const { dir, files } of store.folderExportPlan(documentId, folderId)) {
    let folder: string
    try {
      await mkdir(join(target, dir), { recursive: true })
      // The path as the disk itself spells it. Where letter case doesn't count, `a_b` and `A_B`
      // thus give one key and share their record of names.
      folder = realpathSync.native(join(target, dir))
    } catch (failure) {
      errors.push(`${dir}: ${messageOf(failure)}`)
      continue
    }
    const sources = folders.get(folder) ?? new Map<string, string>()
    folders.set(folder, sources)
    for (const file of files) {
      const { name, ext } = parse(file)
      let free = name + ext
      // Runs until a name is unused or already stands for this very file. If `paper.pdf` came from
      // `x`, then `Paper.pdf` from `y` becomes `Paper-2.pdf` and the next one `paper-3.pdf`. Names
      // are compared in lower case, so none replaces another on a disk that ignores case.
      for (let number = 2; (sources.get(free.toLowerCase()) ?? file) !== file; number++)
        free = `${name}-${number}${ext}`
      // Another group with the same folder has brought this file already; it is neither copied nor
      // counted twice.
      if (sources.has(free.toLowerCase())) continue
      // Noted before the copy, so a file that fails isn't tried again for the next group and its
      // error is listed once.
      sources.set(free.toLowerCase(), file)
      try {
        await copyFile(file, join(folder, free))
        copied++
      } catch (failure) {
        errors.push(`${basename(file)}: ${messageOf(failure)}`)
      }
    }
  }
  const detail = problemList(errors)
  report(shell, detail ? 'warning' : 'info', {
    parent,
    message: t(copied === 1 ? 'dialog.exportedFiles' : 'dialog.exportedFilesPlural', {
      count: copied,
      dest: basename(target),
    }),
    ...(detail && { detail }),
  })
  return { canceled: false, copied, errors }
}

async function printItems(
  shell: Shell,
  { documentId, itemIds, styleId, title }: Request<'print'>,
): Promise<Answer<'print'>> {
  const { desktop } = shell
  const entries = await references(shell, documentId, itemIds, styleId, true)
  // Six random bytes give twelve hex digits, the form that the pattern in `leftovers.ts` looks
  // for. With another form, a page left by a killed run would stay.
  const file = join(desktop.paths.temp, `tomarel-print-${randomBytes(6).toString('hex')}.html`)
  let window: DesktopWindow | undefined
  try {
    // `wx` refuses a path where something exists already, and the mode lets only this user read
    // the entries.
    writeFileSync(file, buildPrintHtml(entries, title), { flag: 'wx', mode: 0o600 })
    window = desktop.openWindow({ width: 900, height: 700, title, page: { file } })
    const { ok, reason = '' } = await window.print()
    // Whoever cancels the printing has done so knowingly and gets no error.
    return ok || reason === 'cancelled' ? { ok: true } : { ok: false, error: reason }
  } catch (failure) {
    return { ok: false, error: messageOf(failure) }
  } finally {
    // The window is closed before its page is removed. There is none if writing the page failed.
    window?.close()
    rmSync(file, { force: true })
  }
}

/** Writes the focused library anew with copies of its files, and opens it. */
export async function cloneBibliography(shell: Shell): Promise<void> {
  const { desktop, store, windows } = shell
  const documentId = windows.focusedDocId()
  if (!documentId) return
  const parent = windows.windowForDoc(documentId)
  const { path, displayName } = store.summarize(documentId)
  const target = await desktop.saveDialog({
    parent,
    title: t('dialog.cloneTitle'),
    defaultPath: join(dirname(path), `${withoutBib(displayName)} copy.bib`),
    filters: [BIBTEX_FILES],
  })
  if (!target) return
  try {
    const { rezazuFolder } = getSettings()
    // Without a folder in the settings, `Copy.bib` gets its files in `Copy Rezazu` beside it.
    const filesTo = rezazuFolder || join(dirname(target), `${basename(target, '.bib')} Rezazu`)
    const clone = store.cloneDocument(documentId, target, filesTo)
    // Opened before the summary is shown, so the clone already has its window when the box
    // appears.
    windows.openPath(clone.path)
    const { entries, copied, notCopied, errors } = clone
    // Files that couldn't be copied count too: the entries did have files, and the summary must
    // not say that there were none.
    const linked = copied + notCopied > 0
    // Parts that don't apply are `false` here and are dropped before the rest is joined.
    const detail = [
      linked
        ? t('dialog.cloneFilesCopied', {
            count: copied,
            fileNoun: t(copied === 1 ? 'dialog.file' : 'dialog.files'),
            dir: filesTo,
          })
        : t('dialog.cloneNoFiles'),
      !rezazuFolder && t('dialog.cloneNoRezazuFolder'),
      notCopied > 0 && t('dialog.cloneNotCopied', { count: notCopied }),
      errors.length > 0 && firstProblems(errors),
    ]
    report(shell, errors.length ? 'warning' : 'info', {
      parent,
      message: t('dialog.cloneDone', {
        count: entries,
        entryNoun: t(entries === 1 ? 'dialog.entry' : 'dialog.entries'),
        name: basename(clone.path),
      }),
      detail: detail.filter(Boolean).join('\n\n'),
    })
  } catch (failure) {
    reportFailure(shell, t('dialog.couldNotClone'), failure, parent)
  }
}
