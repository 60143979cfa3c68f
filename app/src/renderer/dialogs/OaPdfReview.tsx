// A possible match of the open-access search: its PDF as it was found, to attach or to discard.

import { useEffect, useRef, useState } from 'react'
import type { Bytes, OaEntryResult } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { Modal } from '../parts/Modal.tsx'
import { showPdf } from '../parts/pdf.ts'
import { useStore, useT } from '../state/store.ts'

export function OaPdfReview({ result, onClose }: { result: OaEntryResult; onClose: () => void }) {
  const t = useT()
  const attachReviewedPdf = useStore(state => state.attachReviewedPdf)
  const pages = useRef<HTMLDivElement>(null)
  /** What is shown is what gets attached. */
  const [data, setData] = useState<Bytes>()
  const [status, setStatus] = useState<'loading' | 'ready' | 'attaching'>('loading')
  const [failure, setFailure] = useState<string>()
  const { itemId, citeKey, matchedTitle, url = '' } = result

  useEffect(() => {
    const ending = new AbortController()
    const { signal } = ending
    void (async () => {
      try {
        const answer = await globalThis.tomarel.fetchPdfBytes({ url })
        if (signal.aborted) return
        if (!answer.data) return setFailure(answer.error || t('oareview.error'))
        await showPdf(pages.current!, answer.data, { signal, scale: 1.2 })
        setData(answer.data)
        setStatus('ready')
      } catch (error) {
        if (signal.aborted) return
        console.error(messageOf(error))
        setFailure(t('oareview.error'))
      }
    })()
    return () => ending.abort()
  }, [url, t])

  async function attach() {
    if (!data || status !== 'ready') return
    setStatus('attaching')
    if (await attachReviewedPdf(itemId, data)) onClose()
    else setStatus('ready')
  }

  return (
    <Modal
      className="tq-oareview"
      list
      title={t('oareview.title')}
      aside={matchedTitle ? `${citeKey} · ${matchedTitle}` : citeKey}
      {...(failure && { failure })}
      onClose={onClose}
      footer={
        <>
          <span className="tq-hint">{t('oareview.hint')}</span>
          <span className="tq-gap" />
          <button className="tq-btn" onClick={onClose}>
            {t('oareview.discard')}
          </button>
          <button className="tq-btn tq-btn--primary" disabled={status !== 'ready'} onClick={() => void attach()}>
            {t(status === 'attaching' ? 'oareview.attaching' : 'oareview.attach')}
          </button>
        </>
      }
    >
      {status === 'loading' && !failure && <p className="tq-hint">{t('oareview.loading')}</p>}
      <div className="tq-pages" ref={pages} />
    </Modal>
  )
}
