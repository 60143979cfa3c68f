// Lists, details and edits of entries: the document store answers them as they come.

import { authorGroupId } from '#core/groups/groups.ts'
import { SentRows } from '#core/shared/rows.ts'
import type { DesktopWindow } from '../desktop/desktop.ts'
import type { Handlers } from './handlers.ts'
import { renderMultiPanels } from './render/panels.ts'
import { prepareCitations, withCitations } from './services/citation.ts'
import { getSettings } from './settings.ts'
import { report, type Shell } from './shell.ts'
import { t } from './texts.ts'

/** How long the page asks for more once it has its first rows. */
const FIRST_ROWS_MS = 300

/** Entries that a panel of several shows. */
const MULTI_LIST_CAP = 50

/**
 * The handlers share two things: what each window was sent, and whether the first citation was
 * prepared. The latter holds for all windows together.
 */
export function entryRequests(shell: Shell) {
  const { store, windows } = shell
  // Held weakly by window, so that the record can go when the window object does.
  const sentRows = new WeakMap<DesktopWindow, SentRows>()
  let prepared = false
  /** Selecting an entry cites it, and the first citation takes long: it is got ready once the page has its first rows. */
  const prepareFirst = () => {
    // The style is read when the timer fires, not when it is set. `unref` keeps the timer from
    // holding the process open.
    if (!prepared) setTimeout(() => prepareCitations(getSettings().defaultCiteStyle), FIRST_ROWS_MS).unref()
    // Set at once and not in the timer, so a second list within the 300 ms starts no second
    // preparation.
    prepared = true
  }

  return {
    // `known` is for `pack` alone and is split off, so the store gets just the query.
    listPublications: ({ known, ...query }, from) => {
      const sent = sentRows.get(from) ?? new SentRows()
      sentRows.set(from, sent)
      // Only a request with a negative limit, which asks for the list without an end, starts the
      // preparation.
      if (query.limit < 0) prepareFirst()
      return sent.pack(store.listPublications(query), known)
    },
    listGroups: request => store.listGroups(request),
    getItemDetail: request => withCitations(() => store.getItemDetail(request)),
    renderMultiPanel: async ({ documentId, itemIds }) => {
      // With 120 entries selected, 50 are looked up and shown, `count` stays 120 and `moreCount`
      // becomes 70.
      const listed = itemIds.slice(0, MULTI_LIST_CAP)
      const details = await withCitations(() => listed.map(itemId => store.getItemDetail({ documentId, itemId })))
      // The panel gets these four fields only, not the whole details.
      const items = details.map(({ id, citeKey, previewHtml, notesHtml }) => ({ id, citeKey, previewHtml, notesHtml }))
      const count = itemIds.length
      return { count, ...renderMultiPanels({ count, moreCount: count - items.length, items }) }
    },
    listMacros: request => store.listMacros(request),
    fieldSuggestions: ({ documentId, field }) => store.fieldSuggestions(documentId, field),
    groupConditions: request => store.groupConditions(request),
    selectIncomplete: ({ documentId }) => {
      const itemIds = store.incompleteItemIds(documentId)
      // The box is for the user; the page still gets its answer, an empty list.
      if (!itemIds.length)
        report(shell, 'info', {
          parent: windows.dialogParent(),
          message: t('dialog.noIncomplete'),
          detail: t('dialog.noIncompleteDetail'),
        })
      return { itemIds }
    },
    ftsSearch: ({ documentId, query, includePdf }) => store.ftsSearch(documentId, query, includePdf),

    // This edit passes through `windows.edit` with the window that asked, while the edits below go
    // straight to the store.
    applyEdit: (request, from) => windows.edit(from, () => store.applyEdit(request)),
    batchEdit: ({ documentId, itemIds, op }) => store.batchEdit(documentId, itemIds, op),
    setColor: ({ documentId, itemIds, colorIndex }) => store.setItemColor(documentId, itemIds, colorIndex),
    groupEdit: request => store.groupEdit(request),
    // The id of an author's group is made from the name, so the answer carries the one that
    // belongs to the new name.
    renameAuthor: ({ documentId, oldName, newName }) => ({
      ...store.renameAuthor(documentId, oldName, newName),
      groupId: authorGroupId(documentId, newName),
    }),
    findReplace: request => store.findReplace(request),
    findDuplicates: ({ documentId }) => store.findDuplicates(documentId),
    pasteEntries: ({ documentId, text }) => store.importBibtexText(documentId, text),
  } satisfies Partial<Handlers>
}
