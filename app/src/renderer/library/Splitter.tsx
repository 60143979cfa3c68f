// The line between two panes, which the user drags.

import { useRef, type PointerEvent } from 'react'
import { DEFAULT_SETTINGS, type LayoutSettings } from '#core/shared/settings.ts'
import { useStore, useStoreApi } from '../state/store.ts'

/** Reports the pointer's way while it is dragged; the arrow keys move it too. Each drag or key ends with a call. */
export function Splitter({
  orientation,
  label,
  value,
  low,
  high,
  onDrag,
  onCommit,
}: {
  orientation: 'vertical' | 'horizontal'
  label: string
  /** The size that it sets, between the least and the greatest. */
  value: number
  low: number
  high: number
  onDrag: (delta: number) => void
  onCommit: () => void
}) {
  const vertical = orientation === 'vertical'
  const from = useRef<number>(undefined)
  const at = (event: PointerEvent) => (vertical ? event.clientX : event.clientY)
  const end = () => {
    if (from.current === undefined) return
    from.current = undefined
    document.body.classList.remove('tq-resizing')
    onCommit()
  }
  return (
    <div
      className={`tq-splitter${vertical ? '' : ' tq-splitter--horizontal'}`}
      role="separator"
      tabIndex={0}
      aria-orientation={orientation}
      aria-label={label}
      aria-valuenow={value}
      aria-valuemin={low}
      aria-valuemax={high}
      onPointerDown={event => {
        // Captured, the pointer is followed over frames and out of the window.
        event.currentTarget.setPointerCapture(event.pointerId)
        from.current = at(event)
        document.body.classList.add('tq-resizing')
      }}
      onPointerMove={event => {
        if (from.current === undefined) return
        onDrag(at(event) - from.current)
        from.current = at(event)
      }}
      onPointerUp={end}
      onPointerCancel={end}
      onKeyDown={event => {
        const [back, on] = vertical ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']
        const step = event.key === back ? -16 : event.key === on ? 16 : 0
        if (!step) return
        event.preventDefault()
        onDrag(step)
        onCommit()
      }}
    />
  )
}

const PANES = {
  leftPaneWidth: { pane: '.tq-sidebar', extent: 'offsetWidth', low: 150, high: 500, sign: 1 },
  rightPaneWidth: { pane: '.tq-rightpane', extent: 'offsetWidth', low: 240, high: 800, sign: -1 },
  bottomPanelHeight: { pane: '.tq-bottompanel', extent: 'offsetHeight', low: 80, high: 600, sign: -1 },
} as const
type PaneSize = keyof typeof PANES

/** What a splitter of this size calls: the layout follows the drag and is written once, at its end. */
export function useSplitter(size: PaneSize) {
  const store = useStoreApi()
  const { pane, extent, low, high, sign } = PANES[size]
  const value = useStore(state => state.settings.layout[size])
  const dragged = useRef<number>(undefined)
  return {
    value,
    low,
    high,
    onDrag: (delta: number) => {
      // In a small window the pane may be smaller than the layout has it.
      const from = dragged.current ?? document.querySelector<HTMLElement>(pane)![extent]
      const to = (dragged.current = Math.min(Math.max(from + sign * delta, low), high))
      // The default size is one that nobody has chosen.
      const chosen = to === DEFAULT_SETTINGS.layout[size] ? to + 1 : to
      store.getState().setLayout({ [size]: chosen } as Partial<LayoutSettings>, false)
    },
    onCommit: () => {
      dragged.current = undefined
      store.getState().setLayout({})
    },
  }
}

/** How wide a side pane is. One whose width the user has chosen gives way only for a usable table. */
export function usePaneWidth(size: 'leftPaneWidth' | 'rightPaneWidth') {
  const width = useStore(state => state.settings.layout[size])
  const isChosen = width !== DEFAULT_SETTINGS.layout[size]
  return { width, ...(isChosen && { flexShrink: 1 }) }
}
