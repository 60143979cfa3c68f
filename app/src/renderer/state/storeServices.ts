// The store's actions for work that the main process does on request: attachments, find and replace, styles, previews,
// groups, printing, exports, scripts, the assistant.

import type {
  AgentTurnResult,
  BrokenLink,
  DuplicateGroup,
  EditOutcome,
  FindReplaceResult,
  GroupCommand,
  ScriptRunReply,
} from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { changing } from './changing.ts'
import { visibleRows } from './listing.ts'
import type { ActionTools } from './store.ts'

/**
 * What findReplace sends on unchanged, beside the group and the entries that it takes from the
 * store itself.
 */
export interface FindReplaceOptions {
  find: string
  replace: string
  regex: boolean
  caseSensitive: boolean
  apply: boolean
  field?: string
}

/**
 * Where a failure shows depends on the action. Most tell it in the store's `error`; texPreview
 * puts it into `texPreviewState`, and runScript and agentSend only into their answer. findReplace
 * does both, in the store and in its answer.
 */
export interface ServiceActions {
  addAttachment: (itemId: string, paths?: string[]) => Promise<void>
  removeAttachment: (itemId: string, field: string) => Promise<void>
  relocateAttachment: (itemId: string, field: string) => Promise<void>
  autoFile: (itemIds: string[]) => Promise<void>
  consolidateLinkedFiles: () => Promise<void>
  /** Nothing when the search failed; so with the duplicates. */
  findBrokenLinks: () => Promise<BrokenLink[] | undefined>
  findReplace: (options: FindReplaceOptions) => Promise<FindReplaceResult>
  findDuplicates: () => Promise<{ groups: DuplicateGroup[]; total: number } | undefined>
  installCitationStyle: () => Promise<void>
  removeCitationStyle: (styleId: string) => Promise<void>
  texPreview: () => Promise<void>
  /**
   * Answers the group id that the main process gave, or undefined without one, without a document
   * or after a failure.
   */
  groupEdit: (command: GroupCommand) => Promise<string | undefined>
  renameAuthor: (oldName: string, newName: string) => Promise<void>
  print: () => Promise<void>
  exportSelection: () => Promise<void>
  exportTemplate: (templateName: string, scope: 'library' | 'shown' | 'selected') => Promise<void>
  runScript: (code: string) => Promise<Partial<ScriptRunReply>>
  agentSend: (message: string) => Promise<AgentTurnResult>
}

export function serviceActions({ bridge, get, set, attempt, onDocument }: ActionTools): ServiceActions {
  // Number of the latest preview asked for. It belongs to one store, and an answer with a lower
  // number is out of date.
  let texSeq = 0
  // The common way of the attachment actions: ask, then hand the whole answer to `refresh`.
  // Without an open document the request is not made.
  const attachmentEdit = (request: (documentId: string) => Promise<EditOutcome>) =>
    onDocument(async documentId => get().refresh(await request(documentId)), undefined)

  // Filters by `searched` and not by `query`: while a search is running, the rows on show still
  // belong to the former. Reads the state at each call, so the result should not be kept across an
  // await.
  const shownRows = () => visibleRows(get().rows, get().searched, get().ftsIds)

  return {
    // Without paths the member is left out of the request altogether; an empty list is still sent.
    addAttachment: (itemId, paths) =>
      attachmentEdit(documentId => bridge.addAttachment({ documentId, itemId, ...(paths && { paths }) })),

    removeAttachment: (itemId, field) =>
      attachmentEdit(documentId => bridge.removeAttachment({ documentId, itemId, field })),

    relocateAttachment: (itemId, field) =>
      attachmentEdit(documentId => bridge.relocateAttachment({ documentId, itemId, field })),

    autoFile: itemIds =>
      onDocument(async documentId => {
        if (!itemIds.length) return
        // Some files may be filed although others failed. So the window is refreshed in either
        // case, and the failures are told afterwards as one text, such as `a; b`.
        const answer = await bridge.autoFile({ documentId, itemIds })
        await get().refresh(answer)
        if (answer.errors.length) set({ error: answer.errors.join('; ') })
      }, undefined),

    consolidateLinkedFiles: () =>
      onDocument(async documentId => {
        const { selectedIds } = get()
        // Only a selection of several entries narrows the work: three selected send three ids,
        // while one or none sends no ids at all.
        const scope = selectedIds.length > 1 ? { itemIds: selectedIds } : {}
        await get().refresh(await bridge.consolidateLinkedFiles({ documentId, ...scope }))
      }, undefined),

    findBrokenLinks: () =>
      onDocument(async documentId => (await bridge.findBrokenLinks({ documentId })).links, undefined),

    async findReplace(options) {
      // A function, so that `dirty` is read when the failure happens and not when the search
      // began.
      const nothing = (): FindReplaceResult => ({
        matches: [],
        fields: 0,
        total: 0,
        applied: false,
        dirty: get().dirty,
      })
      const { documentId, selectedGroupId, searched } = get()
      if (!documentId) return { ...nothing(), dirty: false }
      try {
        // A search narrows the work to the rows on show. If it has no hits, an empty list is sent,
        // which differs from leaving `itemIds` out.
        const result = await bridge.findReplace({
          documentId,
          ...(selectedGroupId === undefined ? {} : { groupId: selectedGroupId }),
          ...(searched.trim() ? { itemIds: shownRows().map(row => row.id) } : {}),
          ...options,
        })
        // A mere preview, or a replacement without matches, has changed nothing and needs no
        // refresh.
        if (result.applied && result.total > 0) await get().refresh(result)
        return result
      } catch (failure) {
        const error = messageOf(failure)
        set({ error })
        return { ...nothing(), error }
      }
    },

    findDuplicates: () => onDocument(documentId => bridge.findDuplicates({ documentId }), undefined),

    installCitationStyle: () =>
      attempt(async () => {
        const { error, style } = await bridge.installCitationStyle({})
        // A style without an error also clears an older message. An answer with neither leaves the
        // message as it is.
        if (error || style) set({ error })
        if (style) await get().loadCitationStyles()
      }, undefined),

    removeCitationStyle: id =>
      attempt(async () => {
        await bridge.removeCitationStyle({ id })
        // Read after the removal, so a style chosen in the meantime is respected. Only a setting
        // that names the removed style is replaced; the default one falls back to `apa`.
        const { defaultCiteStyle, inlineCiteStyle } = get().settings
        if (defaultCiteStyle === id || inlineCiteStyle === id)
          await get().saveSettings({
            ...(defaultCiteStyle === id && { defaultCiteStyle: 'apa' }),
            ...(inlineCiteStyle === id && { inlineCiteStyle: '' }),
          })
        await get().loadCitationStyles()
      }, undefined),

    async texPreview() {
      const { documentId, rows, selectedIds } = get()
      if (!documentId) return
      const seq = ++texSeq
      const keyOf = new Map(rows.map(row => [row.id, row.citeKey]))
      // Ids without a loaded row drop out. If no key is left, the whole library is previewed.
      const citeKeys = selectedIds.flatMap(id => keyOf.get(id) ?? [])
      set({ texPreviewState: { loading: true } })
      try {
        const scope = citeKeys.length ? ({ scope: 'selection', citeKeys } as const) : ({ scope: 'library' } as const)
        const reply = await bridge.texPreview({ documentId, ...scope })
        // Of two quick presses, the first has number 1 and finds `texSeq` at 2 when its answer
        // comes. It is dropped, and the loading state of the second stays.
        if (seq !== texSeq) return
        const { ok, ...result } = reply
        set({
          texPreviewState: { loading: false, ...(ok ? result : { error: reply.error || 'LaTeX preview failed.' }) },
        })
      } catch (failure) {
        // A late failure is held back by the same rule, so it cannot cover a newer preview.
        if (seq === texSeq) set({ texPreviewState: { loading: false, error: messageOf(failure) } })
      }
    },

    groupEdit: command =>
      onDocument(async documentId => {
        const { dirty, groupId } = await changing(() => bridge.groupEdit({ documentId, command }))
        // The selection is set before the refresh, so that the rows are loaded for the new choice.
        // A group and a folder are never chosen together here: taking a new one clears the other.
        set({
          ...(command.kind === 'delete' && { selectedGroupId: undefined }),
          ...(command.kind === 'deleteFolder' && { selectedFolderId: undefined }),
        })
        if (groupId && (command.kind === 'createStatic' || command.kind === 'createSmart'))
          set({ selectedGroupId: groupId, selectedFolderId: undefined })
        if (groupId && command.kind === 'createFolder') set({ selectedFolderId: groupId, selectedGroupId: undefined })
        await get().refresh({ dirty })
        return groupId
      }, undefined),

    renameAuthor: (oldName, newName) =>
      onDocument(async documentId => {
        const name = newName.trim()
        // Compared after trimming: ` A ` for `A` is no change and asks nothing.
        if (!name || name === oldName) return
        const { groupId, dirty } = await changing(() => bridge.renameAuthor({ documentId, oldName, newName: name }))
        // Read after the renaming but before the refresh, so the groups still have the old name to
        // compare with. If the renamed author was selected, the selection moves on to the id from
        // the answer.
        const { groups, selectedGroupId } = get()
        const selected = groups.find(({ id }) => id === selectedGroupId)
        if (selected?.kind === 'author' && (selected.storedName ?? selected.name) === oldName)
          set({ selectedGroupId: groupId })
        await get().refresh({ dirty })
      }, undefined),

    print: () =>
      onDocument(async documentId => {
        const { selectedIds, displayName, groups, selectedGroupId, settings } = get()
        // A single selected entry does not narrow the print: then all rows on show are printed, as
        // with none selected.
        const itemIds = selectedIds.length > 1 ? selectedIds : shownRows().map(row => row.id)
        if (!itemIds.length) return
        const group = groups.find(({ id }) => id === selectedGroupId)
        const name = (displayName ?? 'Bibliography').replace(/\.bib$/i, '')
        // For `refs.bib` and a group `New` the title is `refs — New`; for the library it is just
        // `refs`.
        const title = group && group.kind !== 'library' ? `${name} — ${group.name}` : name
        const { ok, error } = await bridge.print({ documentId, itemIds, styleId: settings.defaultCiteStyle, title })
        // An answer that is not ok but has no message stays silent.
        if (!ok && error) set({ error })
      }, undefined),

    exportSelection: () =>
      onDocument(async documentId => {
        const { selectedIds, selectedItemId } = get()
        const itemIds = selectedIds.length ? selectedIds : selectedItemId ? [selectedItemId] : []
        if (!itemIds.length) return set({ error: 'Select one or more entries to export.' })
        const { ok, error } = await bridge.exportSelection({ documentId, itemIds })
        if (!ok && error) set({ error })
      }, undefined),

    exportTemplate: (templateName, scope) =>
      onDocument(async documentId => {
        const selected = new Set(get().selectedIds)
        // Entries that are selected but hidden by the search are left out, and the order is that
        // of the rows, not of the selection.
        const rows = scope === 'selected' ? shownRows().filter(row => selected.has(row.id)) : shownRows()
        if (scope !== 'library' && !rows.length)
          return set({
            error: scope === 'selected' ? 'Select one or more entries to export.' : 'No entries to export.',
          })
        // The library scope sends no ids, so neither the search nor an empty list on show has a
        // say in it.
        const ids = scope === 'library' ? {} : { itemIds: rows.map(row => row.id) }
        const { error } = await bridge.exportTemplate({ documentId, templateName, ...ids })
        if (error) set({ error })
      }, undefined),

    async runScript(code) {
      const { documentId } = get()
      if (!documentId) return {}
      try {
        const reply = await bridge.runScript({ documentId, code })
        const { mutated, dirty } = reply
        // Another document may have been opened while the script ran; its view must not take over
        // this answer.
        const isShown = get().documentId === documentId
        // Not awaited: the caller gets the script's output without waiting for the reload. A
        // differing `dirty` is reason enough to reload, even if the script reports no change.
        if (isShown && (mutated || dirty !== get().dirty)) void get().reloadAfterExternalChange(dirty)
        return reply
      } catch (failure) {
        return { error: messageOf(failure) }
      }
    },

    async agentSend(message) {
      // Gives a failure the shape of a finished turn, so callers need no separate path for it.
      const failed = (error: string): AgentTurnResult => ({ reply: '', toolLog: [], mutated: false, error })
      const { documentId } = get()
      if (!documentId) return failed('No document open.')
      try {
        const result = await bridge.agentRun({ documentId, message })
        const { mutated, dirty } = result
        // Awaited, so the refresh is done before the caller gets the reply. As with scripts, the
        // document must still be the one that was asked about.
        if (mutated && get().documentId === documentId) await get().refresh({ dirty })
        return result
      } catch (failure) {
        return failed(messageOf(failure))
      }
    },
  }
}
