// A small menu at a point of the window: of a sidebar row, of the table, of an entry's files.

import { useEffect, useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react'

export interface MenuPoint {
  x: number
  y: number
}

/**
 * Shows `children` (buttons of the class `tq-menu__item`) at the point, moved so that the window holds the whole menu.
 * A press anywhere else and Escape close it; whatever had the focus gets it back.
 */
export function FloatingMenu({
  x,
  y,
  className = 'tq-menu',
  onClose,
  children,
}: MenuPoint & { className?: string; onClose: () => void; children: ReactNode }) {
  const menu = useRef<HTMLDivElement>(null)

  // The size is known only once the menu is in the page. A layout effect moves it before the
  // browser paints, so it isn't seen jumping.
  useLayoutEffect(() => {
    const element = menu.current!
    const { width, height } = element.getBoundingClientRect()
    // In a window 800 wide, a menu of 200 asked for at 700 goes to 596, which leaves 4 pixels at
    // the edge. One wider than the window would get a negative place, and starts at 0 instead.
    element.style.left = `${Math.max(0, Math.min(x, innerWidth - width - 4))}px`
    element.style.top = `${Math.max(0, Math.min(y, innerHeight - height - 4))}px`
  }, [x, y])

  useEffect(() => {
    // Has to be read before the first button takes the focus, or there would be nothing to give it
    // back to.
    const before = document.activeElement
    const element = menu.current!
    element.querySelector('button')?.focus({ preventScroll: true })
    return () => {
      const { activeElement } = document
      // The focus falls to the body when the focused button is removed. If it is elsewhere by now,
      // say in a field that the chosen action opened, it is left there.
      if ((activeElement === document.body || element.contains(activeElement)) && before instanceof HTMLElement)
        before.focus({ preventScroll: true })
    }
  }, [])

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    if (event.key === 'Escape' || event.key === 'Tab') {
      event.preventDefault()
      return onClose()
    }
    // Keys other than the arrows give undefined and keep their usual effect.
    const step = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }[event.key]
    if (!step) return
    event.preventDefault()
    const items = [...menu.current!.querySelectorAll<HTMLButtonElement>('button:enabled')]
    const at = items.indexOf(document.activeElement as HTMLButtonElement)
    // Adding the length keeps the index from going below 0: with 4 items, up from the first gives
    // (0 - 1 + 4) % 4 = 3, the last.
    items[(at + step + items.length) % items.length]?.focus()
  }

  return (
    <div
      style={{ position: 'fixed', inset: 0, zIndex: 5 }}
      onMouseDown={event => event.target === event.currentTarget && onClose()}
      onClick={event => event.stopPropagation()}
      onContextMenu={event => {
        event.preventDefault()
        event.stopPropagation()
        if (event.target === event.currentTarget) onClose()
      }}
    >
      <div className={className} role="menu" ref={menu} onKeyDown={onKeyDown}>
        {children}
      </div>
    </div>
  )
}

export interface ContextMenuItem {
  /**
   * Also the React key, so labels must differ within a menu.
   */
  label: string
  danger?: boolean
  action: () => void
}

export function ContextMenu({ x, y, items, onClose }: MenuPoint & { items: ContextMenuItem[]; onClose: () => void }) {
  return (
    <FloatingMenu x={x} y={y} onClose={onClose}>
      {items.map(({ label, danger, action }) => (
        <button
          key={label}
          role="menuitem"
          className={`tq-menu__item${danger ? ' tq-menu__item--danger' : ''}`}
          onClick={() => {
            // Closing comes first, so the menu is dismissed even if the action throws.
            onClose()
            action()
          }}
        >
          {label}
        </button>
      ))}
    </FloatingMenu>
  )
}
