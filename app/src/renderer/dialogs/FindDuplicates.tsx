// Lists entries that the library holds twice, and merges them.

import type { DuplicateGroup } from '#core/shared/contract.ts'
import { LongList } from '../parts/LongList.tsx'
import { Modal } from '../parts/Modal.tsx'
import { useStore, useT } from '../state/store.ts'
import type { DialogProps } from './index.tsx'
import { NothingFound, useSearch } from './search.tsx'

/**
 * Shows groups of duplicate entries as one flat list and merges a group at the press of its
 * button. Each group is unrolled into a head row and its entry rows, because LongList asks for
 * rows by a single index. The head carries the merge button, which goes through repair from
 * useSearch, and an entry row reveals its entry and closes the dialog. All rows share this one
 * height, heads included.
 */
const ROW_HEIGHT = 28

export function FindDuplicates({ onClose }: DialogProps) {
  const t = useT()
  const edit = useStore(state => state.edit)
  const revealItem = useStore(state => state.revealItem)
  const { found, searching, repair } = useSearch(useStore(state => state.findDuplicates))
  // Empty until there is an answer, so the rows can be built without a check. The text for no
  // duplicates still tests the answer itself.
  const groups = found?.groups ?? []
  /** Each group's head, then its entries. */
  const rows = groups.flatMap(group => [{ group, entry: undefined }, ...group.entries.map(entry => ({ group, entry }))])

  // The first entry of the group is sent as the primary one and the rest as those to merge into
  // it, so the order of entries matters. A group of fewer than two sends no edit.
  async function merge({ entries: [primary, ...others] }: DuplicateGroup) {
    if (primary && others.length)
      await edit({ kind: 'mergeEntries', primaryId: primary.id, otherIds: others.map(({ id }) => id) })
  }

  return (
    <Modal
      wide
      list={rows.length > 0}
      title={t('dup.title')}
      label={t('dup.ariaLabel')}
      aside={found && rows.length > 0 ? t('dup.summary', { groups: groups.length, total: found.total }) : ''}
      onClose={onClose}
    >
      <div role="status">
        {searching && <p className="tq-modal__empty">{t('dup.scanning')}</p>}
        {found && !rows.length && <NothingFound text={t('dup.none')} />}
      </div>
      {rows.length > 0 && (
        <LongList count={rows.length} rowHeight={ROW_HEIGHT}>
          {index => {
            // Groups of 2 and 3 entries make 7 rows: heads at 0 and 3, entries at 1 to 2 and 4 to
            // 6.
            const { group, entry } = rows[index]!
            if (entry)
              return (
                <button
                  className={`tq-row${entry === group.entries.at(-1) ? ' tq-dup__last' : ''}`}
                  onClick={() => {
                    void revealItem(entry.id)
                    onClose()
                  }}
                >
                  <code>{entry.citeKey}</code>
                  <span className="tq-cut">{entry.title || t('common.untitled')}</span>
                </button>
              )
            // Reached by head rows alone, as entry rows have returned above.
            const kind = t(group.kind === 'citeKey' ? 'dup.identicalKey' : 'dup.equivalent')
            return (
              <div className="tq-dup__head">
                <span className="tq-hint">
                  {kind} · {t('dup.entriesCount', { count: group.entries.length })}
                </span>
                <button
                  className="tq-btn tq-btn--small"
                  title={t('dup.mergeTitle')}
                  onClick={repair(() => merge(group))}
                >
                  {t('dup.merge')}
                </button>
              </div>
            )
          }}
        </LongList>
      )}
    </Modal>
  )
}
