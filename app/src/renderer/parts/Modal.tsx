// The frame of every dialog of the page. Escape and a press on the backdrop close it; the focus stays inside while it
// is open and returns afterwards.

import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { Icon } from './icons.tsx'
import { useT } from '../state/store.ts'

const FOCUSABLE = 'button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex="0"]'

export function Modal({
  title,
  wide = false,
  footer,
  onSubmit,
  onClose,
  children,
}: {
  title: string
  wide?: boolean
  footer: ReactNode
  /** What Enter does in a text input. */
  onSubmit?: () => void
  onClose: () => void
  children: ReactNode
}) {
  const t = useT()
  const dialog = useRef<HTMLDivElement>(null)
  // Read before a control of the dialog takes the focus.
  const [before] = useState(() => document.activeElement)

  useEffect(() => {
    if (!dialog.current!.contains(document.activeElement))
      dialog.current!.querySelector<HTMLElement>(FOCUSABLE)?.focus()
    return () => {
      if (before instanceof HTMLElement) before.focus({ preventScroll: true })
    }
  }, [before])

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    if (event.key === 'Escape') return onClose()
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement) return onSubmit?.()
    if (event.key !== 'Tab') return
    const controls = [...dialog.current!.querySelectorAll<HTMLElement>(FOCUSABLE)]
    const leaving = event.shiftKey ? controls[0] : controls.at(-1)
    if (document.activeElement !== leaving) return
    event.preventDefault()
    ;(event.shiftKey ? controls.at(-1) : controls[0])?.focus()
  }

  return (
    <div className="tq-backdrop" onMouseDown={event => event.target === event.currentTarget && onClose()}>
      <div
        className={`tq-modal${wide ? ' tq-modal--wide' : ''}`}
        role="dialog"
        aria-modal="true"
        aria-label={title}
        ref={dialog}
        onKeyDown={onKeyDown}
      >
        <div className="tq-modal__header">
          {title}
          <span className="tq-gap" />
          <button
            className="tq-btn tq-btn--quiet tq-btn--icon"
            title={t('common.close')}
            aria-label={t('common.close')}
            onClick={onClose}
          >
            <Icon name="close" />
          </button>
        </div>
        <div className="tq-modal__body">{children}</div>
        <div className="tq-modal__footer">{footer}</div>
      </div>
    </div>
  )
}
