// The store's actions on the groups beside the list: selecting one, changing them, renaming an author in all entries.

import type { GroupCommand, SmartGroupDefinition } from '#core/shared/contract.ts'
import { changing } from './changing.ts'
import { findDefaultGroupId, sameGroup } from './listing.ts'
import type { ActionTools } from './store.ts'

export interface GroupActions {
  loadGroups: () => Promise<void>
  selectGroup: (groupId: string) => Promise<void>
  selectFolder: (folderId: string) => Promise<void>
  groupEdit: (command: GroupCommand) => Promise<string | undefined>
  groupConditions: (groupId: string) => Promise<SmartGroupDefinition | undefined>
  renameAuthor: (oldName: string, newName: string) => Promise<void>
}

export function groupActions({ bridge, get, set, attempt, onDocument }: ActionTools): GroupActions {
  return {
    loadGroups: () =>
      attempt(async () => {
        const { documentId } = get()
        if (!documentId) return
        const { groups } = await bridge.listGroups({ documentId })
        // The library group counts all entries; if the answer has no such group, the old count
        // stays.
        const itemCount = groups.find(group => group.kind === 'library')?.count ?? get().itemCount
        // Read after the answer, so a group selected while the request was under way is the one
        // carried over.
        const { groups: before, selectedGroupId, selectedFolderId } = get()
        // Both selections are matched from the old groups to the new ones. A group that finds no
        // match gives way to the default group; a folder has no such fallback.
        set({
          groups,
          itemCount,
          selectedGroupId: sameGroup(before, groups, selectedGroupId) ?? findDefaultGroupId(groups),
          selectedFolderId: sameGroup(before, groups, selectedFolderId),
        })
      }, undefined),

    selectGroup(groupId) {
      // Selecting a group clears the folder, and selectFolder does the reverse. It has to be set
      // before the rows are loaded, since loadPublications reads the group from the store.
      set({ selectedGroupId: groupId, selectedFolderId: undefined })
      return get().loadPublications()
    },

    selectFolder(folderId) {
      set({ selectedFolderId: folderId, selectedGroupId: undefined })
      return get().loadPublications()
    },

    groupEdit: command =>
      onDocument(async documentId => {
        const { dirty, groupId } = await changing(() => bridge.groupEdit({ documentId, command }))
        // Cleared before the refresh, or the rows would be asked for with the id of a group that
        // was just deleted.
        set({
          ...(command.kind === 'delete' && { selectedGroupId: undefined }),
          ...(command.kind === 'deleteFolder' && { selectedFolderId: undefined }),
        })
        // A new group or folder is selected at once, so that the refresh below already lists with
        // the new selection.
        if (groupId && (command.kind === 'createStatic' || command.kind === 'createSmart'))
          set({ selectedGroupId: groupId, selectedFolderId: undefined })
        if (groupId && command.kind === 'createFolder') set({ selectedFolderId: groupId, selectedGroupId: undefined })
        await get().refresh({ dirty })
        // Callers get the id that the answer named, if it named one.
        return groupId
      }, undefined),

    groupConditions: groupId =>
      attempt(async () => {
        const { documentId } = get()
        return documentId ? await bridge.groupConditions({ documentId, groupId }) : undefined
      }, undefined),

    renameAuthor: (oldName, newName) =>
      onDocument(async documentId => {
        const name = newName.trim()
        // An empty name, or one that differs only by spaces around it, changes nothing.
        if (!name || name === oldName) return
        const { groupId, dirty } = await changing(() => bridge.renameAuthor({ documentId, oldName, newName: name }))
        const { groups, selectedGroupId } = get()
        const selected = groups.find(({ id }) => id === selectedGroupId)
        // The selected author group gets another id through the renaming. Its stored name, where
        // it has one, counts before the shown name. The selection moves before the refresh, which
        // would otherwise ask for rows under the old id.
        if (selected?.kind === 'author' && (selected.storedName ?? selected.name) === oldName)
          set({ selectedGroupId: groupId })
        await get().refresh({ dirty })
      }, undefined),
  }
}
