// The frame of a panel that tells of work in the background. It floats above the window, which stays in use.

import type { ReactNode } from 'react'
import { useT } from '../state/store.ts'
import { IconButton } from './IconButton.tsx'

export function FloatingPanel({
  title,
  count,
  progress,
  className = 'tq-oa-panel',
  onClose,
  children,
}: {
  title: string
  /** How far the work is, in words. */
  count: string
  /** Draws a bar. */
  progress?: { done: number; total: number } | undefined
  className?: string
  /** The work goes on. */
  onClose: () => void
  children: ReactNode
}) {
  const t = useT()
  const { done, total } = progress ?? { done: 0, total: 0 }
  const percent = total ? Math.round((done / total) * 100) : 0
  // Each tenth of the work is read out, and its end: all steps would drown everything else.
  const tenths = (steps: number) => Math.floor((10 * steps) / total)
  const isTold = !total || tenths(done) > tenths(done - 1)
  return (
    <div className={className} role="dialog" aria-label={title}>
      <div className="tq-oa__head">
        {title}
        <span className="tq-oa__count" role="status" aria-live={isTold ? 'polite' : 'off'}>
          {count}
        </span>
        <IconButton icon="close" label={t('common.close')} className="tq-btn--quiet" onClick={onClose} />
      </div>
      {progress && (
        <div
          className="tq-progress"
          role="progressbar"
          aria-label={title}
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={percent}
        >
          <div style={{ width: `${percent}%` }} />
        </div>
      )}
      {children}
    </div>
  )
}
