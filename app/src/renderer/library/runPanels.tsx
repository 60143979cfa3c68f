// The panels of long runs: the search for open-access PDFs, the text recognition of scanned PDFs, and the indexing of
// PDFs for the search.

import { useEffect, useState, type ReactNode } from 'react'
import { FloatingPanel } from '../parts/FloatingPanel.tsx'
import { LongList } from '../parts/LongList.tsx'
import { useStore, useT } from '../state/store.ts'

/**
 * The keys are written out whole, and `as const` keeps them as literal types instead of plain
 * strings.
 */
const OA_STATUS_KEY = {
  attached: 'oa.status.attached',
  candidate: 'oa.status.candidate',
  none: 'oa.status.none',
  skipped: 'oa.status.skipped',
  error: 'oa.status.error',
} as const

export function OaPdfLocator() {
  const t = useT()
  const run = useStore(state => state.oaLookup)
  const onClose = useStore(state => state.closeOaLookup)
  const showDialog = useStore(state => state.showDialog)
  // Without a run nothing is drawn. The hooks stand above this return, because React needs them
  // called in the same order at each drawing.
  if (!run) return null
  const { running, done, total, results } = run
  const attached = results.filter(({ status }) => status === 'attached').length
  // Entries that have no result yet: with a total of 10 and 7 results, 3 are left. The line under
  // way is shown only while the run goes on and this is above 0.
  const left = total - results.length
  return (
    <FloatingPanel
      title={t('oa.title')}
      count={running ? t('oa.progress', { done, total }) : t('oa.summary', { attached, total })}
      progress={running ? run : undefined}
      onClose={onClose}
    >
      <Results results={results} current={running && left > 0 && <i>{t('oa.searching', { count: left })}</i>}>
        {result => (
          <ResultRow {...result} label={t(OA_STATUS_KEY[result.status])}>
            {result.url && (
              <button className="tq-btn tq-btn--small" onClick={() => showDialog({ name: 'oaReview', found: result })}>
                {t('oa.review')}
              </button>
            )}
          </ResultRow>
        )}
      </Results>
    </FloatingPanel>
  )
}

const OCR_STATUS_KEY = {
  ocred: 'ocr.status.ocred',
  skipped: 'ocr.status.skipped',
  error: 'ocr.status.error',
} as const

export function OcrPanel() {
  const t = useT()
  const run = useStore(state => state.ocr)
  const onClose = useStore(state => state.closeOcr)
  // A finished run is still drawn, with its summary in place of the progress, until the store
  // holds no run.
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
      <Results results={results} current={running && current && t('ocr.page', current)}>
        {result => <ResultRow {...result} label={t(OCR_STATUS_KEY[result.status])} />}
      </Results>
    </FloatingPanel>
  )
}

/**
 * Given to LongList for the results and for the line under way alike.
 */
const ROW_HEIGHT = 28

/** What became of each entry, and below it what is under way. */
function Results<Result>({
  results,
  current,
  children: row,
}: {
  results: Result[]
  current: ReactNode
  children: (result: Result) => ReactNode
}) {
  // The line under way counts as one more row after the results: with 5 results the count is 6,
  // and index 5 draws `current`. With neither, the list is left out.
  const count = results.length + (current ? 1 : 0)
  return (
    <div className="tq-oa__list">
      {count > 0 && (
        <LongList count={count} rowHeight={ROW_HEIGHT}>
          {index => (index < results.length ? row(results[index]!) : <div className="tq-row tq-hint">{current}</div>)}
        </LongList>
      )}
    </div>
  )
}

/** What became of one entry. A click selects it. */
function ResultRow({
  status,
  label,
  citeKey,
  message,
  children,
}: {
  /**
   * Goes into the class names as it is; the reader sees the translated `label`.
   */
  status: string
  label: string
  citeKey: string
  message: string
  /** What can be done about it. */
  children?: ReactNode
}) {
  const select = useStore(state => state.selectByCiteKey)
  return (
    <div className={`tq-oa__row tq-oa__row--${status}`}>
      <button className="tq-row" title={message} onClick={() => void select(citeKey)}>
        <span className={`tq-oa__status tq-oa__status--${status}`}>{label}</span>
        <code>{citeKey}</code>
        <span className="tq-oa__message tq-cut">{message}</span>
      </button>
      {children}
    </div>
  )
}

/** Short runs are not worth a panel. */
const PATIENCE_MS = 700

export function IndexingPanel() {
  const t = useT()
  const run = useStore(state => state.indexing)
  const onClose = useStore(state => state.dismissIndexing)
  // The effect below depends on this boolean and not on the run itself. Otherwise each new
  // progress object would restart the timer, and a run with frequent steps might never be shown.
  const running = run !== null
  const [shown, setShown] = useState(false)
  useEffect(() => {
    if (!running) return undefined
    // A run that is over after 400 ms clears the timer before it fires, so its panel never
    // appears.
    const timer = setTimeout(() => setShown(true), PATIENCE_MS)
    return () => {
      clearTimeout(timer)
      // Hides the panel again, so that the next run has to wait its full time too.
      setShown(false)
    }
  }, [running])
  // Both are tested: `shown` can still be true at the drawing in which the run has just become
  // null, as the cleanup comes after it. A run that failed is not null, so its panel stays to tell
  // the error.
  if (!run || !shown) return null
  return (
    <FloatingPanel
      className="tq-index-panel"
      title={t('index.title')}
      count={run.error ? '' : t('index.progress', run)}
      progress={run.error ? undefined : run}
      onClose={onClose}
    >
      <p className="tq-hint">{run.error ? t('index.failed', { error: run.error }) : t('index.hint')}</p>
    </FloatingPanel>
  )
}
