// The store's actions on the files that belong to entries.

import type { EditOutcome } from '#core/shared/contract.ts'
import type { ActionTools } from './store.ts'

export interface AttachmentActions {
  addAttachment: (itemId: string, paths?: string[]) => Promise<void>
  removeAttachment: (itemId: string, field: string) => Promise<void>
  relocateAttachment: (itemId: string, field: string) => Promise<void>
  autoFile: (itemIds: string[]) => Promise<void>
  consolidateLinkedFiles: () => Promise<void>
}

export function attachmentActions({ bridge, get, set, onDocument }: ActionTools): AttachmentActions {
  // Common path of the three edits on a single entry: send the request for the open document, then
  // hand the whole answer to refresh, which takes over its dirty mark and reloads what is on show.
  const attachmentEdit = (request: (documentId: string) => Promise<EditOutcome>) =>
    onDocument(async documentId => get().refresh(await request(documentId)), undefined)

  return {
    // `paths` is left out of the request altogether when the caller gives none.
    addAttachment: (itemId, paths) =>
      attachmentEdit(documentId => bridge.addAttachment({ documentId, itemId, ...(paths && { paths }) })),

    removeAttachment: (itemId, field) =>
      attachmentEdit(documentId => bridge.removeAttachment({ documentId, itemId, field })),

    relocateAttachment: (itemId, field) =>
      attachmentEdit(documentId => bridge.relocateAttachment({ documentId, itemId, field })),

    autoFile: itemIds =>
      onDocument(async documentId => {
        if (!itemIds.length) return
        const answer = await bridge.autoFile({ documentId, itemIds })
        await get().refresh(answer)
        // Set after the refresh, because loading the rows clears `error`. Several messages are
        // joined into one.
        if (answer.errors.length) set({ error: answer.errors.join('; ') })
      }, undefined),

    consolidateLinkedFiles: () =>
      onDocument(async documentId => {
        // Only a selection of two or more entries narrows the request. With one entry selected, as
        // with none, no itemIds are sent.
        const { selectedIds } = get()
        const scope = selectedIds.length > 1 ? { itemIds: selectedIds } : {}
        await get().refresh(await bridge.consolidateLinkedFiles({ documentId, ...scope }))
      }, undefined),
  }
}
