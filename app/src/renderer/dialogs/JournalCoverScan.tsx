// Looks for covers of journals that have none, and keeps those that the user leaves ticked. It floats: the library stays
// in use meanwhile.

import { useEffect, useRef, useState } from 'react'
import type { CoverProposal } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { IconButton } from '../parts/IconButton.tsx'
import { useT } from '../state/store.ts'
import { NothingFound } from './search.tsx'

/**
 * Scans a document's journals for missing covers, shows the proposals with tick boxes and saves
 * the ticked ones. useScan starts the scan on mounting, turns the picture data into object URLs
 * and revokes them on cleanup, so a picture address is good only while the dialog is open. The
 * dialog works out its choice from the proposals and the unticked journals. Failures of the scan
 * and of saving share one message state.
 */
interface Found {
  /** Each with the address of its picture in this page. */
  proposals: (CoverProposal & { picture: string })[]
  /**
   * Tells two empty outcomes apart: 0 reads as every journal having a cover, more than 0 as none
   * found for those without.
   */
  missing: number
  capped?: boolean
}

/** The answer of a scan; nothing while it runs. Pictures are released with the dialog. */
function useScan(documentId: string, onFailure: (message: string) => void): Found | undefined {
  const [found, setFound] = useState<Found>()
  useEffect(() => {
    let closed = false
    // Held outside the state so that the cleanup can reach the URLs made by this very run.
    let proposals: Found['proposals'] = []
    globalThis.tomarel.scanJournalCovers({ documentId }).then(
      ({ error, ...answer }) => {
        // Leaving before any URL is made matters, because the cleanup has already run and would
        // not revoke it.
        if (closed) return
        proposals = answer.proposals.map(proposal => {
          // Browsers recognise raster images by their bytes, but an SVG in an img element needs
          // its type declared.
          const type = proposal.ext === 'svg' ? 'image/svg+xml' : ''
          return { ...proposal, picture: URL.createObjectURL(new Blob([proposal.data], { type })) }
        })
        setFound({ ...answer, proposals })
        // An error can come along with proposals, and then both are shown.
        if (error) onFailure(error)
      },
      (failure: unknown) => {
        if (closed) return
        // An empty answer ends the scanning text. The failure set next keeps the texts for empty
        // outcomes from showing beside it.
        setFound({ proposals: [], missing: 0 })
        onFailure(messageOf(failure))
      },
    )
    return () => {
      closed = true
      for (const { picture } of proposals) URL.revokeObjectURL(picture)
    }
  }, [documentId, onFailure])
  return found
}

export function JournalCoverScan({ documentId, onClose }: { documentId: string; onClose: () => void }) {
  const t = useT()
  const [failure, setFailure] = useState<string>()
  // Keeping the unticked ones rather than the ticked means that proposals start out ticked as soon
  // as they arrive.
  const [unticked, setUnticked] = useState<string[]>([])
  const [saving, setSaving] = useState(false)
  // The callback is a dependency of the scan's effect, so it has to stay the same function between
  // renders, as a state setter does. An inline function would start the scan anew on each render.
  const found = useScan(documentId, setFailure)
  const frame = useRef<HTMLDivElement>(null)
  // Escape is caught by the frame's own key handler, which hears it only while the focus is
  // inside.
  useEffect(() => frame.current!.focus(), [])

  const { proposals = [], missing = 0, capped = false } = found ?? {}
  const chosen = proposals.filter(({ journal }) => !unticked.includes(journal))
  const toggle = (journal: string) =>
    setUnticked(others => (others.includes(journal) ? others.filter(each => each !== journal) : [...others, journal]))

  async function save() {
    setSaving(true)
    setFailure(undefined)
    try {
      // The picture address means something in this page alone, so it is taken off before the
      // proposals are sent.
      const covers = chosen.map(({ picture: _picture, ...proposal }) => proposal)
      await globalThis.tomarel.saveJournalCovers({ documentId, covers })
      onClose()
    } catch (error) {
      setFailure(messageOf(error))
      // Reset only on failure, to let the user try again. After success the dialog closes with the
      // button still disabled.
      setSaving(false)
    }
  }

  return (
    <div
      className="tq-modal tq-modal--wide tq-modal--float"
      role="dialog"
      aria-label={t('covers.title')}
      ref={frame}
      tabIndex={-1}
      onKeyDown={event => event.key === 'Escape' && onClose()}
    >
      <div className="tq-modal__header">
        {t('covers.title')}
        <span className="tq-gap" />
        <IconButton icon="close" label={t('common.close')} className="tq-btn--quiet" onClick={onClose} />
      </div>
      <div className="tq-modal__body">
        <div role="status">
          {!found && <p className="tq-modal__empty">{t('covers.scanning')}</p>}
          {found && !failure && !proposals.length && !missing && <NothingFound text={t('covers.allHaveCovers')} />}
          {found && !failure && !proposals.length && missing > 0 && (
            <p className="tq-modal__empty">{t('covers.noneFound')}</p>
          )}
          {proposals.length > 0 && (
            <p className="tq-hint">
              {t('covers.found', { found: proposals.length, missing })} {capped && `${t('covers.capped')} `}
              {t('covers.reviewHint')}
            </p>
          )}
        </div>
        {proposals.length > 0 && (
          <div className="tq-covers">
            {proposals.map(({ journal, picture, wikiTitle, sourceUrl }) => {
              const on = !unticked.includes(journal)
              return (
                <label key={journal} className={`tq-covers__item${on ? ' tq-covers__item--on' : ''}`}>
                  <input type="checkbox" checked={on} onChange={() => toggle(journal)} />
                  <img src={picture} alt="" />
                  <span className="tq-cut" title={journal}>
                    {journal}
                  </span>
                  <span className="tq-cut tq-hint" title={sourceUrl}>
                    {wikiTitle}
                  </span>
                </label>
              )
            })}
          </div>
        )}
      </div>
      {failure && (
        <div className="tq-error" role="alert">
          {failure}
        </div>
      )}
      {proposals.length > 0 && (
        <div className="tq-modal__footer">
          <button className="tq-btn" onClick={onClose}>
            {t('common.cancel')}
          </button>
          <button className="tq-btn tq-btn--primary" disabled={saving || !chosen.length} onClick={() => void save()}>
            {t('covers.save', { count: chosen.length })}
          </button>
        </div>
      )}
    </div>
  )
}
