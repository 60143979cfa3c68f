// The review of dropped PDFs that nobody could tell us about: each has a draft, which the user completes and accepts into
// the library or discards. The drafts are a document of their own, and so is the store that the entry form works on.

import { useEffect, useState } from 'react'
import { useStore as useZustand } from 'zustand'
import { DetailPane } from '../entry/panes.tsx'
import { blurFocused } from '../parts/focus.ts'
import { Icon } from '../parts/icons.tsx'
import { Modal } from '../parts/Modal.tsx'
import { oneClick } from '../parts/oneClick.ts'
import { createStore, StoreContext, useStore, useStoreApi, useT } from '../state/store.ts'

export function PdfReviewDialog() {
  const t = useT()
  const { acceptStagedPdf, discardStagedPdf, finishPdfReview } = useStoreApi().getState()
  const review = useStore(state => state.pdfReview)
  const [drafts] = useState(() => createStore(globalThis.tomarel))
  const refused = useZustand(drafts, state => state.error)
  const [chosen, setChosen] = useState<string>()
  /** The draft that was shown when the user was asked whether to discard what is left. */
  const [askedAt, setAskedAt] = useState<string>()
  /** The refusal of an edit that the user has been told of. */
  const [told, setTold] = useState<string>()

  const { stagingDocId, items } = review ?? { stagingDocId: undefined, items: [] }
  const draft = items.find(item => item.itemId === chosen) ?? items[0]
  const itemId = draft?.itemId
  const asking = askedAt !== undefined && askedAt === itemId

  useEffect(() => {
    const { loadEntryTypes, loadCitationStyles } = drafts.getState()
    void loadEntryTypes()
    void loadCitationStyles()
  }, [drafts])

  useEffect(() => {
    if (!stagingDocId || !itemId) return
    const { documentId, initEditor, selectItem } = drafts.getState()
    void (documentId === stagingDocId ? selectItem(itemId) : initEditor(stagingDocId, itemId))
  }, [drafts, stagingDocId, itemId])

  async function accept() {
    if (!itemId) return
    blurFocused()
    // Answered after the edit that this may have sent. When it was refused, the draft stays until Accept is pressed again.
    await drafts.getState().loadDetail()
    const { error } = drafts.getState()
    setTold(error)
    if (!error || error === told) await acceptStagedPdf(itemId)
  }

  const count = items.length
  return (
    <Modal
      className="tq-review"
      title={t('pdfReview.heading', { count })}
      label={t('pdfReview.title')}
      {...(refused && { failure: refused })}
      mayClose={() => {
        setAskedAt(itemId)
        return !count
      }}
      onClose={() => void finishPdfReview()}
      footer={
        <>
          <span className="tq-hint">{t('pdfReview.remaining', { count })}</span>
          <span className="tq-gap" />
          <button
            className="tq-btn tq-btn--danger"
            disabled={!itemId}
            onClick={oneClick(() => itemId && discardStagedPdf(itemId))}
          >
            {t('pdfReview.discard')}
          </button>
          <button className="tq-btn tq-btn--primary" disabled={!itemId} onClick={oneClick(accept)}>
            {t('pdfReview.accept')}
          </button>
        </>
      }
    >
      {asking && (
        <div className="tq-review__confirm" role="alert" aria-label={t('pdfReview.confirmDiscard', { count })}>
          <p>
            <b>{t('pdfReview.confirmDiscard', { count })}</b> {t('pdfReview.confirmDiscardDetail')}
          </p>
          <button className="tq-btn" autoFocus onClick={() => setAskedAt(undefined)}>
            {t('pdfReview.keepEditing')}
          </button>
          <button className="tq-btn tq-btn--danger" onClick={() => void finishPdfReview()}>
            {t('pdfReview.discardRemaining')}
          </button>
        </div>
      )}
      <p className="tq-review__hint">{t('pdfReview.hint')}</p>
      <div className="tq-modal__columns" onMouseDown={() => setAskedAt(undefined)}>
        <div className="tq-rail">
          {items.map(item => (
            <button
              key={item.itemId}
              className="tq-row"
              title={item.pdf}
              aria-current={item === draft || undefined}
              onClick={() => setChosen(item.itemId)}
            >
              <Icon name="attachment" />
              <span className="tq-cut">{item.name}</span>
            </button>
          ))}
        </div>
        <div className="tq-review__entry">
          <StoreContext.Provider value={drafts}>{draft && <DetailPane />}</StoreContext.Provider>
        </div>
      </div>
    </Modal>
  )
}
