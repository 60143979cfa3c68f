// Lists attached files that are gone from the disk, to point their entries to other files or take them out.

import type { BrokenLink } from '#core/shared/contract.ts'
import { LongList } from '../parts/LongList.tsx'
import { Modal } from '../parts/Modal.tsx'
import { useStore, useT } from '../state/store.ts'
import type { DialogProps } from './index.tsx'
import { NothingFound, useSearch } from './search.tsx'

/**
 * Runs the store's search for broken links and shows what it finds in a modal, one row a link.
 * useSearch hands back the list, a searching flag and repair, which turns an action into a click
 * handler. The key button of a row reveals the entry and closes the dialog, while the other two
 * relocate or remove the attachment through the store. Those two need the field that holds the
 * link, so a row without one shows a hint in their place.
 */
const ROW_HEIGHT = 54

export function BrokenLinks({ onClose }: DialogProps) {
  const t = useT()
  // The list may be undefined, which is not the same as empty: the text for no broken links needs
  // a list that is there and has no rows, so it does not show before an answer.
  const { found: links, searching, repair } = useSearch(useStore(state => state.findBrokenLinks))
  const revealItem = useStore(state => state.revealItem)
  const relocateAttachment = useStore(state => state.relocateAttachment)
  const removeAttachment = useStore(state => state.removeAttachment)
  // Counts as 0 while there is no list, which leaves the aside blank.
  const count = links?.length ?? 0

  const row = ({ itemId, citeKey, displayName, path, field }: BrokenLink) => (
    <div className="tq-item">
      <div className="tq-item__text">
        <div>
          <button
            className="tq-citelink"
            title={t('broken.selectEntry')}
            onClick={() => {
              // Not waited for, since the dialog closes in the same click.
              void revealItem(itemId)
              onClose()
            }}
          >
            <code>{citeKey}</code>
          </button>
          &ensp;<b>{displayName}</b>
        </div>
        <div className="tq-hint tq-cut" title={path}>
          {path}
        </div>
      </div>
      {field ? (
        <>
          <button
            className="tq-btn tq-btn--small"
            title={t('broken.locateTitle')}
            onClick={repair(() => relocateAttachment(itemId, field))}
          >
            {t('broken.locate')}
          </button>
          <button
            className="tq-btn tq-btn--small"
            title={t('broken.removeTitle')}
            onClick={repair(() => removeAttachment(itemId, field))}
          >
            {t('common.remove')}
          </button>
        </>
      ) : (
        <i className="tq-hint" title={t('broken.fieldLinkTitle')}>
          {t('broken.fieldLink')}
        </i>
      )}
    </div>
  )

  return (
    <Modal
      wide
      list={count > 0}
      title={t('broken.title')}
      label={t('broken.ariaLabel')}
      aside={count ? t(count === 1 ? 'broken.summary' : 'broken.summaryPlural', { count }) : ''}
      onClose={onClose}
    >
      <div role="status">
        {searching && <p className="tq-modal__empty">{t('common.scanning')}</p>}
        {links && !count && <NothingFound text={t('broken.none')} />}
      </div>
      {links && count > 0 && (
        <LongList count={count} rowHeight={ROW_HEIGHT}>
          {index => row(links[index]!)}
        </LongList>
      )}
    </Modal>
  )
}
