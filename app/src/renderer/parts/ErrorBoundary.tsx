// Stands around a part of the window. When that can't be drawn, the rest stays, and this says so in its place.

import { Component, type ReactNode } from 'react'
import { tNow } from '../state/store.ts'

interface Props {
  /** What the message needs around it. */
  frame?: (message: ReactNode) => ReactNode
  children: ReactNode
}

export class ErrorBoundary extends Component<Props, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override render() {
    const { frame = message => message, children } = this.props
    if (!this.state.failed) return children
    return frame(
      <div className="tq-undrawn" role="alert">
        <p>{tNow('window.partFailed')}</p>
        <button className="tq-btn" onClick={() => location.reload()}>
          {tNow('window.loadAgain')}
        </button>
      </div>,
    )
  }
}
