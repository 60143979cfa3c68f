// The frame of every dialog of the page. Escape and a press beside it close it, after what is being typed was committed;
// the focus stays inside while it is open and returns afterwards. Failures are told inside: the footer lies behind it.

import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { IconButton } from './IconButton.tsx'
import { useStore, useT } from '../state/store.ts'
import { blurFocused } from './focus.ts'

/** What the Tab key stops at; of radio buttons, only the one that is on. */
const FOCUSABLE =
  'button:enabled, input:enabled:not([type="radio"]:not(:checked)), select:enabled, textarea:enabled, summary, tq-code-editor, [tabindex="0"]'

export function Modal({
  title,
  label = title,
  aside,
  className = '',
  wide = false,
  list = false,
  failure,
  bar,
  footer,
  onSubmit,
  mayClose,
  onClose,
  children,
}: {
  title: string
  /** Its name for those who don't see the title. */
  label?: string
  /** What the header says about the content, which may change. */
  aside?: ReactNode
  className?: string
  wide?: boolean
  /** The content is a list that runs from edge to edge. */
  list?: boolean
  /** Told in place of the store's message. */
  failure?: string
  /** Controls that rule the content. */
  bar?: ReactNode
  footer?: ReactNode
  /** What Enter does in a text input. */
  onSubmit?: () => void
  /** Asked before the user closes the dialog; false keeps it open. */
  mayClose?: () => boolean | Promise<boolean>
  onClose: () => void
  children: ReactNode
}) {
  const t = useT()
  const error = useStore(state => state.error)
  const told = failure ?? error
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

  // A control that takes the focus as it appears does so before the dialog is known.
  const controls = () => [...(dialog.current?.querySelectorAll<HTMLElement>(FOCUSABLE) ?? [])]
  /** The control that had the focus last, and its place among the others. */
  const held = useRef<{ control: HTMLElement; place: number }>(undefined)

  // A control that is disabled, or goes away with its row, loses the focus and tells nobody; the disabled one does so a
  // moment later.
  useEffect(() => {
    const isLost = () => document.activeElement?.matches('body, :disabled') ?? true
    /** Meanwhile the dialog itself has the focus. */
    let isDisabled = false
    const observer = new MutationObserver(() => {
      isDisabled &&= document.activeElement === dialog.current
      if (!held.current || !(isDisabled || isLost())) return
      const { control, place } = held.current
      if (control.isConnected) control.focus()
      else (controls()[place] ?? controls().at(-1))?.focus()
      isDisabled = isLost()
      if (isDisabled) dialog.current!.focus()
    })
    observer.observe(dialog.current!, { subtree: true, childList: true, attributeFilter: ['disabled'] })
    return () => observer.disconnect()
  }, [])

  async function close() {
    blurFocused()
    if (!mayClose || (await mayClose())) onClose()
  }

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    // The key ends the composing of a Chinese or Japanese word, or a control has used it: a code editor ends its search.
    if (event.nativeEvent.isComposing || event.defaultPrevented) return
    if (event.key === 'Escape') {
      if (event.repeat) return // it would leave an editor and close the dialog at once
      const [target] = event.nativeEvent.composedPath()
      if (!(target instanceof HTMLElement && target.isContentEditable)) return void close()
      // A code editor takes the Tab key for itself: this is the way out of it.
      const all = controls()
      return (all[all.indexOf(document.activeElement as HTMLElement) + 1] ?? all[0])?.focus()
    }
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement) return onSubmit?.()
    // A key that is held presses a button once.
    if (event.key === 'Enter' && event.repeat && event.target instanceof HTMLButtonElement) event.preventDefault()
    if (event.key !== 'Tab') return
    const all = controls()
    const [edge, opposite] = event.shiftKey ? [all[0], all.at(-1)] : [all.at(-1), all[0]]
    // With the focus on its frame, the dialog goes on from the control that lost it.
    const lostAt = (held.current?.place ?? 0) - (event.shiftKey ? 1 : 0)
    const { activeElement } = document
    const next = activeElement === dialog.current ? all.at(lostAt % all.length) : activeElement === edge && opposite
    if (!next) return
    event.preventDefault()
    next.focus()
  }

  return (
    <div className="tq-backdrop" onMouseDown={event => event.target === event.currentTarget && void close()}>
      <div
        className={`tq-modal${wide ? ' tq-modal--wide' : ''} ${className}`}
        role="dialog"
        aria-modal="true"
        aria-label={label}
        ref={dialog}
        tabIndex={-1} // a press on its title keeps the keys here
        onFocus={({ target }) => {
          if (target !== dialog.current) held.current = { control: target, place: controls().indexOf(target) }
        }}
        onKeyDown={onKeyDown}
      >
        <div className="tq-modal__header">
          {title}
          {aside !== undefined && (
            <span className="tq-modal__aside" role="status">
              {aside}
            </span>
          )}
          <span className="tq-gap" />
          <IconButton icon="close" label={t('common.close')} className="tq-btn--quiet" onClick={() => void close()} />
        </div>
        {bar && <div className="tq-modal__bar">{bar}</div>}
        <div className={`tq-modal__body${list ? ' tq-modal__body--list' : ''}`}>{children}</div>
        {told && (
          <div className="tq-error" role="alert">
            {told}
          </div>
        )}
        {footer && <div className="tq-modal__footer">{footer}</div>}
      </div>
    </div>
  )
}
