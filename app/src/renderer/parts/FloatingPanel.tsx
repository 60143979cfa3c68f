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
  const percent = progress?.total ? Math.round((progress.done / progress.total) * 100) : 0
  return (
    <div className={className} role="dialog" aria-label={title}>
      <div className="tq-oa__head">
        {title}
        <span className="tq-oa__count">{count}</span>
        <IconButton icon="close" label={t('common.close')} className="tq-btn--quiet" onClick={onClose} />
      </div>
      {progress && (
        <div className="tq-progress" role="progressbar" aria-valuemin={0} aria-valuemax={100} aria-valuenow={percent}>
          <div style={{ width: `${percent}%` }} />
        </div>
      )}
      {children}
    </div>
  )
}
