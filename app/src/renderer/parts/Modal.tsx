// The frame of every dialog of the page. Escape and a press beside it close it, after what is being typed was committed;
// the focus stays inside while it is open and returns afterwards. Failures are told inside: the footer lies behind it.

import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { Icon } from './icons.tsx'
import { useStore, useT } from '../state/store.ts'
import { blurFocused } from './focus.ts'

const FOCUSABLE = 'button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex="0"]'

export function Modal({
  title,
  wide = false,
  footer,
  onSubmit,
  mayClose,
  onClose,
  children,
}: {
  title: string
  wide?: boolean
  footer: ReactNode
  /** What Enter does in a text input. */
  onSubmit?: () => void
  /** Asked before the user closes the dialog; false keeps it open. */
  mayClose?: () => boolean | Promise<boolean>
  onClose: () => void
  children: ReactNode
}) {
  const t = useT()
  const error = useStore(state => state.error)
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

  async function close() {
    blurFocused()
    if (!mayClose || (await mayClose())) onClose()
  }

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    if (event.key === 'Escape') {
      // In a code editor it ends a search or a list of completions.
      const [target] = event.nativeEvent.composedPath()
      return target instanceof HTMLElement && target.isContentEditable ? undefined : void close()
    }
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement) return onSubmit?.()
    if (event.key !== 'Tab') return
    const controls = [...dialog.current!.querySelectorAll<HTMLElement>(FOCUSABLE)]
    const leaving = event.shiftKey ? controls[0] : controls.at(-1)
    if (document.activeElement !== leaving) return
    event.preventDefault()
    ;(event.shiftKey ? controls.at(-1) : controls[0])?.focus()
  }

  return (
    <div className="tq-backdrop" onMouseDown={event => event.target === event.currentTarget && void close()}>
      <div
        className={`tq-modal${wide ? ' tq-modal--wide' : ''}`}
        role="dialog"
        aria-modal="true"
        aria-label={title}
        ref={dialog}
        tabIndex={-1} // a press on its title keeps the keys here
        onKeyDown={onKeyDown}
      >
        <div className="tq-modal__header">
          {title}
          <span className="tq-gap" />
          <button
            className="tq-btn tq-btn--quiet tq-btn--icon"
            title={t('common.close')}
            aria-label={t('common.close')}
            onClick={() => void close()}
          >
            <Icon name="close" />
          </button>
        </div>
        <div className="tq-modal__body">{children}</div>
        {error && (
          <div className="tq-error" role="alert">
            {error}
          </div>
        )}
        <div className="tq-modal__footer">{footer}</div>
      </div>
    </div>
  )
}
