// Answers what the pages ask for. Most requests go straight to the document store; here stands what they need beside it:
// dialogs, limits, and what follows a change. An operation without a handler is refused by the desktop layer.

import { readFile } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { sharedTypeManager } from '#core/model/types.ts'
import {
  CITATION_STYLES,
  OPERATIONS,
  type Bytes,
  type EntryTypeInfo,
  type OperationName,
  type Operations,
} from '#core/shared/contract.ts'
import { SentRows } from '#core/shared/rows.ts'
import { unescapeTexReserved } from '#core/tex/tex.ts'
import type { DesktopWindow } from '../desktop/desktop.ts'
import { exportFolderTree, exportSelectionAs, exportTemplate, htmlToPlain, printItems } from './exportCommands.ts'
import { autoFile, consolidateLinkedFiles, newDocument, selectFromAux, showOpenDialog } from './libraryCommands.ts'
import { saveWithEncodingGuard } from './saveGuard.ts'
import { formatCitation, renderBibliography, renderCite } from './render/citations.ts'
import { prepareStyle } from './render/csl.ts'
import { htmlToRtf, wrapRtf } from './render/rtf.ts'
import { editConfig, getSettings, setMainLocale, t, updateSettings } from './settings.ts'
import { messageOf, report, type Shell } from './shell.ts'
import { localPath } from './store/entryFiles.ts'
import { renderMultiPanels } from './render/panels.ts'

type Answer<Name extends OperationName> = Operations[Name]['answer']
type Handlers = {
  [Name in OperationName]?: (
    request: Operations[Name]['request'],
    from: DesktopWindow,
  ) => Answer<Name> | Promise<Answer<Name>>
}

/** How long the page asks for more once it has its first rows. */
const FIRST_ROWS_MS = 300

/** Entries that a panel of several shows. */
const MULTI_LIST_CAP = 50
/** Entries over which the Preferences show an export template. */
const PREVIEW_ENTRIES = 8

export function handlers(shell: Shell): Handlers {
  const { desktop, store, windows } = shell
  const sentRows = new WeakMap<DesktopWindow, SentRows>()
  let prepared = false
  /** Selecting an entry cites it, and the first citation takes long: it is got ready while the page draws its first rows. */
  const prepareCitations = () => {
    if (!prepared) setTimeout(() => prepareStyle(getSettings().defaultCiteStyle), FIRST_ROWS_MS).unref()
    prepared = true
  }
  const unchanged = (documentId: string, itemId: string) => ({
    dirty: store.isDirty(documentId),
    affectedItemId: itemId,
    detail: store.getItemDetail({ documentId, itemId }),
  })
  const citation = (documentId: string, itemId: string, styleId: string, autolink: boolean) =>
    formatCitation(store.cslItemFor(documentId, itemId), styleId, autolink)

  return {
    openDocument: ({ path }) => windows.openPath(path),
    closeDocument: request => {
      const closed = windows.closeDocument(request)
      shell.buildMenu()
      return closed
    },
    openDialog: () => inBackground(showOpenDialog(shell)),
    newDocument: () => inBackground(newDocument(shell)),
    openEditor: ({ documentId, itemId }) => {
      windows.openEntry('editor', documentId, itemId)
      return { ok: true }
    },
    openAnnotation: ({ documentId, itemId }) => {
      windows.openEntry('annotation', documentId, itemId)
      return { ok: true }
    },
    saveDocument: ({ documentId, targetPath }) =>
      saveWithEncodingGuard(shell, documentId, targetPath, windows.windowForDoc(documentId)),

    listPublications: ({ known, ...query }, from) => {
      const sent = sentRows.get(from) ?? new SentRows()
      sentRows.set(from, sent)
      prepareCitations()
      return sent.pack(store.listPublications(query), known)
    },
    listGroups: request => store.listGroups(request),
    getItemDetail: request => store.getItemDetail(request),
    renderMultiPanel: ({ documentId, itemIds }) => {
      const items = itemIds.slice(0, MULTI_LIST_CAP).map(itemId => {
        const { id, citeKey, previewHtml, notesHtml } = store.getItemDetail({ documentId, itemId })
        return { id, citeKey, previewHtml, notesHtml }
      })
      const count = itemIds.length
      return { count, ...renderMultiPanels({ count, moreCount: count - items.length, items }) }
    },
    listMacros: request => store.listMacros(request),
    listEntryTypes: () => ({ types: entryTypes() }),
    fieldSuggestions: ({ documentId, field }) => store.fieldSuggestions(documentId, field),
    groupConditions: request => store.groupConditions(request),
    selectIncomplete: ({ documentId }) => {
      const itemIds = store.incompleteItemIds(documentId)
      if (!itemIds.length)
        report(shell, 'info', {
          parent: windows.dialogParent(),
          message: t('dialog.noIncomplete'),
          detail: t('dialog.noIncompleteDetail'),
        })
      return { itemIds }
    },
    selectFromAux: request => selectFromAux(shell, request),
    ftsSearch: ({ documentId, query, includePdf }) => store.ftsSearch(documentId, query, includePdf),

    applyEdit: request => store.applyEdit(request),
    batchEdit: ({ documentId, itemIds, op }) => store.batchEdit(documentId, itemIds, op),
    setColor: ({ documentId, itemIds, colorIndex }) => store.setItemColor(documentId, itemIds, colorIndex),
    groupEdit: request => store.groupEdit(request),
    renameAuthor: ({ documentId, oldName, newName }) => store.renameAuthor(documentId, oldName, newName),
    findReplace: request => store.findReplace(request),
    findDuplicates: ({ documentId }) => store.findDuplicates(documentId),

    addAttachment: async ({ documentId, itemId, paths }) => {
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
      const [path] = await desktop.openDialog({ parent: windows.dialogParent(), title: t('dialog.locateFileTitle') })
      return path ? store.relocateAttachment(documentId, itemId, field, path) : unchanged(documentId, itemId)
    },
    findBrokenLinks: ({ documentId }) => ({ links: store.findBrokenLinks(documentId) }),
    autoFile: request => autoFile(shell, request),
    consolidateLinkedFiles: request => consolidateLinkedFiles(shell, request),
    readAttachment: async ({ documentId, itemId, url }) => {
      const path = store.attachmentPath(documentId, itemId, url)
      if (!path) return { data: null, error: 'Attachment not found or not readable' }
      return readFile(path).then(
        data => ({ data: data as Bytes }),
        (failure: unknown) => ({ data: null, error: messageOf(failure) }),
      )
    },
    openExternal: (request, from) => openExternalTarget(shell, request, from),
    exportFolderTree: request => exportFolderTree(shell, request),

    pasteEntries: ({ documentId, text }) => store.importBibtexText(documentId, text),
    importFiles: ({ documentId, paths }) => store.importFiles(documentId, paths),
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
      if (!paths.length) return { dirty: store.isDirty(documentId), addedIds: [], warnings: [] }
      return store.importFiles(documentId, paths)
    },

    exportText: ({ documentId, format, itemIds }) =>
      orError({ text: '' }, () => ({ text: store.exportText(documentId, format, itemIds) })),
    exportSelection: request => exportSelectionAs(shell, request),
    exportTemplate: request => exportTemplate(shell, request),
    previewTemplate: ({ documentId, body }) =>
      orError({}, () => ({ text: store.renderExportTemplate(documentId, body, { limit: PREVIEW_ENTRIES }) })),
    print: request => printItems(shell, request),

    formatCitation: ({ documentId, itemId, styleId }) =>
      orError({ styleId, html: '' }, () => ({
        styleId,
        html: citation(documentId, itemId, styleId, getSettings().citationAutolink),
      })),
    copyRtf: ({ documentId, itemId, styleId }) =>
      orError({ ok: false }, async () => {
        const html = citation(documentId, itemId, styleId, false)
        await desktop.copy({ text: htmlToPlain(html), rtf: wrapRtf([htmlToRtf(html)]) })
        return { ok: true }
      }),
    listCitationStyles: () => ({ styles: [...CITATION_STYLES] }),

    getSettings: () => getSettings(),
    updateSettings: ({ patch }) => {
      const settings = updateSettings(patch)
      configureStore(shell)
      if ('locale' in patch) setMainLocale(settings.locale, desktop.locale())
      if ('columns' in patch || 'exportTemplates' in patch || 'locale' in patch) shell.buildMenu()
      return settings
    },
    previewPanel: request => store.previewPanel(request),
    chooseFolder: async () => {
      const [path] = await desktop.openDialog({
        parent: windows.dialogParent(),
        title: t('dialog.chooseRezazuTitle'),
        folder: true,
      })
      return { path: path ?? null }
    },
  }
}

/** Hands the store what it needs of the settings, with the citation renderers. */
export function configureStore({ store }: Shell): void {
  store.setEditConfig({ ...editConfig(), renderCite, renderBibliography })
}

export function registerIpc(shell: Shell): void {
  for (const [name, handler] of Object.entries(handlers(shell))) {
    const answer = handler as (request: unknown, from: DesktopWindow) => unknown
    const { changes } = OPERATIONS[name as OperationName]
    shell.desktop.handle(name, async (request, from) => {
      const result = await answer(request, from)
      if (changes) {
        shell.windows.broadcastDocumentChanged((request as { documentId: string }).documentId, from)
        shell.buildMenu()
      }
      return result
    })
  }
}

function inBackground(work: Promise<void>): { ok: boolean } {
  work.catch((failure: unknown) => console.error('[open] failed:', failure))
  return { ok: true }
}

/** The body's answer, or `otherwise` with its failure's message. */
async function orError<T extends object, E extends object>(
  otherwise: E,
  body: () => T | Promise<T>,
): Promise<T | (E & { error: string })> {
  try {
    return await body()
  } catch (failure) {
    return { ...otherwise, error: messageOf(failure) }
  }
}

function entryTypes(): EntryTypeInfo[] {
  const builtin = sharedTypeManager.bundledTypes().map(name => ({
    name,
    standard: sharedTypeManager.isStandardType(name),
    required: sharedTypeManager.requiredFieldsForType(name),
    optional: sharedTypeManager.optionalFieldsForType(name),
  }))
  const taken = new Set(builtin.map(({ name }) => name.toLowerCase()))
  const custom = Object.entries(getSettings().customTypes)
    .filter(([name]) => !taken.has(name.toLowerCase()))
    .map(([name, { required, optional }]) => ({ name, standard: false, required, optional }))
  return [...builtin, ...custom]
}

const DOI_RESOLVER = 'https://doi.org/'

/** Opens a link in the browser or mail program, or a file with its program. */
export async function openExternalTarget(
  { desktop, store, windows }: Shell,
  { target, kind }: Operations['openExternal']['request'],
  from: DesktopWindow,
): Promise<Answer<'openExternal'>> {
  try {
    const text = target.trim()
    if (kind === 'url') {
      const address = unescapeTexReserved(text) // other programs write `\_` into links
      const link = /^10\.\d{4,9}\//.test(address) ? DOI_RESOLVER + address : address
      // Many older DOIs end in “#”, which a browser would keep from the resolver.
      const url = link.startsWith(DOI_RESOLVER) ? link.replaceAll('#', '%23') : link
      if (!/^(https?|mailto):/i.test(url)) return { ok: false, error: 'Unsupported URL scheme' }
      await desktop.openUrl(url)
      return { ok: true }
    }
    // An entry may name a file by its place beside the library.
    const library = store.documentPath(windows.docIdForPage(from) ?? '')
    const error = await desktop.openPath(resolve(dirname(library), localPath(text)))
    return error ? { ok: false, error } : { ok: true }
  } catch (failure) {
    return { ok: false, error: messageOf(failure) }
  }
}
