// Shows a PDF that was found for an entry by its title alone: the user decides whether it is the right paper. The very
// bytes that were shown are attached.

import { useEffect, useRef, useState } from 'react'
import type { Bytes } from '#core/shared/contract.ts'
import { Modal } from '../parts/Modal.tsx'
import { showPdf } from '../parts/pdf.ts'
import { useStore, useT } from '../state/store.ts'
import type { DialogProps } from './index.tsx'

/**
 * Fetches the PDF at the given URL, draws its pages and attaches the bytes if the user agrees. The
 * status leads the way: loading turns to ready once the pages are drawn, or to error, and attach
 * moves it from ready to attaching. The attach button works only when ready, so attach can count
 * on the bytes being there.
 */
export function OaPdfReview({ found, onClose }: DialogProps) {
  const { itemId, citeKey, matchedTitle, url = '' } = found!
  const t = useT()
  const attachReviewedPdf = useStore(state => state.attachReviewedPdf)
  const [status, setStatus] = useState<'loading' | 'error' | 'ready' | 'attaching'>('loading')
  const [reason, setReason] = useState<string>()
  // A ref will do, since nothing on screen depends on the bytes.
  const bytes = useRef<Bytes>(undefined)
  const pages = useRef<HTMLDivElement>(null)

  useEffect(() => {
    const open = new AbortController()
    const { signal } = open
    async function show() {
      const { data, error } = await globalThis.tomarel.fetchPdfBytes({ url })
      // An answer that arrives after closing or a change of URL is dropped.
      if (signal.aborted) return
      // May set undefined, and a failure then shows the general text.
      setReason(error)
      if (!data) return setStatus('error')
      // Kept before drawing, so that attaching needs no second download.
      bytes.current = data
      await showPdf(pages.current!, data, { signal, scale: 1.2 })
      setStatus('ready')
    }
    show().catch(() => setStatus('error'))
    return () => open.abort()
  }, [url])

  async function attach() {
    setStatus('attaching')
    // If attaching did not succeed, the dialog stays open and the button works again.
    if (await attachReviewedPdf(itemId, bytes.current!)) onClose()
    else setStatus('ready')
  }

  return (
    <Modal
      className="tq-oareview"
      title={t('oareview.title')}
      aside={
        <>
          <code>{citeKey}</code>
          {matchedTitle && ` · ${matchedTitle}`}
        </>
      }
      list
      {...(status === 'error' && { failure: reason ?? t('oareview.error') })}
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
      onClose={onClose}
    >
      {status === 'loading' && <p className="tq-modal__empty">{t('oareview.loading')}</p>}
      <div className="tq-pages" ref={pages} />
    </Modal>
  )
}
