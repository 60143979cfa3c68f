// The panels of long runs: the text recognition of scanned PDFs, and the indexing of PDFs for the search.

import { useEffect, useState } from 'react'
import { FloatingPanel } from '../parts/FloatingPanel.tsx'
import { useStore, useT } from '../state/store.ts'

const STATUS_KEY = {
  ocred: 'ocr.status.ocred',
  skipped: 'ocr.status.skipped',
  error: 'ocr.status.error',
} as const

export function OcrPanel() {
  const t = useT()
  const run = useStore(state => state.ocr)
  const onClose = useStore(state => state.closeOcr)
  if (!run) return null
  const { running, done, total, current, results } = run
  const ocred = results.filter(({ status }) => status === 'ocred').length
  return (
    <FloatingPanel
      title={t('ocr.title')}
      count={running ? t('ocr.progress', { done, total }) : t('ocr.summary', { ocred, total })}
      progress={running ? run : undefined}
      onClose={onClose}
    >
      <ul className="tq-oa__list">
        {results.map(({ itemId, status, citeKey, message }) => (
          <ResultRow key={itemId} status={status} label={t(STATUS_KEY[status])} citeKey={citeKey} message={message} />
        ))}
        {running && current && <li className="tq-row tq-hint">{t('ocr.page', current)}</li>}
      </ul>
    </FloatingPanel>
  )
}

/** What became of one entry. A click selects it. */
function ResultRow({
  status,
  label,
  citeKey,
  message,
}: {
  status: string
  label: string
  citeKey: string
  message: string
}) {
  const select = useStore(state => state.selectByCiteKey)
  return (
    <li className={`tq-oa__row tq-oa__row--${status}`}>
      <button className="tq-row" title={message} onClick={() => void select(citeKey)}>
        <span className={`tq-oa__status tq-oa__status--${status}`}>{label}</span>
        <code>{citeKey}</code>
        <span className="tq-oa__message tq-cut">{message}</span>
      </button>
    </li>
  )
}

/** Short runs are not worth a panel. */
const PATIENCE_MS = 700

export function IndexingPanel() {
  const t = useT()
  const run = useStore(state => state.indexing)
  const onClose = useStore(state => state.dismissIndexing)
  const running = run !== null
  const [shown, setShown] = useState(false)
  useEffect(() => {
    if (!running) return undefined
    const timer = setTimeout(() => setShown(true), PATIENCE_MS)
    return () => {
      clearTimeout(timer)
      setShown(false)
    }
  }, [running])
  if (!run || !shown) return null
  return (
    <FloatingPanel
      className="tq-index-panel"
      title={t('index.title')}
      count={t('index.progress', run)}
      progress={run}
      onClose={onClose}
    >
      <p className="tq-hint">{t('index.hint')}</p>
    </FloatingPanel>
  )
}
