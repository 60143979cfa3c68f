// The store's actions that look through the library for something to mend: texts, duplicates, broken links.

import type { BrokenLink, DuplicateGroup, FindReplaceResult } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { shownIds } from './listing.ts'
import type { ActionTools } from './store.ts'

/**
 * What to find and where. `apply` is passed on with the rest; the store reloads only when the
 * answer says that something was applied.
 */
export interface FindReplaceOptions {
  find: string
  replace: string
  regex: boolean
  caseSensitive: boolean
  apply: boolean
  field?: string
  /** Absent: those on show. */
  itemIds?: string[]
}

export interface FindActions {
  findReplace: (options: FindReplaceOptions) => Promise<FindReplaceResult>
  /** Nothing when the search failed; so with the broken links. */
  findDuplicates: () => Promise<{ groups: DuplicateGroup[]; total: number } | undefined>
  findBrokenLinks: () => Promise<BrokenLink[] | undefined>
}

export function findActions({ bridge, get, set, onDocument }: ActionTools): FindActions {
  return {
    async findReplace(options) {
      // An empty result in the usual shape, for the paths without an answer. It reads `dirty` when
      // called, so a failure reports the current state.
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
        // The options are spread last, so itemIds given by the caller replace those on show.
        // Without a search, none are added here and the selected group alone limits the request.
        const result = await bridge.findReplace({
          documentId,
          ...(selectedGroupId === undefined ? {} : { groupId: selectedGroupId }),
          ...(searched.trim() ? { itemIds: shownIds(get()) } : {}),
          ...options,
        })
        // A mere preview, or a replacement that hit nothing, needs no reload.
        if (result.applied && result.total > 0) await get().refresh(result)
        return result
      } catch (failure) {
        const error = messageOf(failure)
        // The failure goes both to the store and into the result.
        set({ error })
        return { ...nothing(), error }
      }
    },

    findDuplicates: () => onDocument(documentId => bridge.findDuplicates({ documentId }), undefined),

    findBrokenLinks: () =>
      onDocument(async documentId => (await bridge.findBrokenLinks({ documentId })).links, undefined),
  }
}
