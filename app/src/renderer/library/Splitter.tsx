// The line between two panes, which the user drags.

import { useRef, type PointerEvent } from 'react'
import type { LayoutSettings } from '#core/shared/settings.ts'
import { useStore, useStoreApi } from '../state/store.ts'

/** Reports the pointer's way while it is dragged; the arrow keys move it too. Each drag or key begins and ends with a call. */
export function Splitter({
  orientation,
  label,
  value,
  low,
  high,
  onStart,
  onDrag,
  onCommit,
}: {
  orientation: 'vertical' | 'horizontal'
  label: string
  /** The size that it sets, between the least and the greatest. */
  value: number
  low: number
  high: number
  onStart: () => void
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
        onStart()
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
        onStart()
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
  const { low, high, sign } = PANES[size]
  const value = useStore(state => state.settings.layout[size])
  return {
    value,
    low,
    high,
    // In a small window the panes may be smaller than the layout has them.
    onStart: () => {
      const shown: Partial<LayoutSettings> = {}
      for (const [name, { pane, extent }] of Object.entries(PANES) as [PaneSize, (typeof PANES)[PaneSize]][]) {
        const element = document.querySelector<HTMLElement>(pane)
        if (element) shown[name] = element[extent]
      }
      store.getState().setLayout(shown, false)
    },
    onDrag: (delta: number) => {
      const { settings, setLayout } = store.getState()
      const value = Math.min(Math.max(settings.layout[size] + sign * delta, low), high)
      setLayout({ [size]: value } as Partial<LayoutSettings>, false)
    },
    onCommit: () => store.getState().setLayout({}),
  }
}
