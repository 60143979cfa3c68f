// Message boxes, and the stack in which boxes and the file dialog lie above the page.
import type { Drawn } from '../drawing.ts'
import { button, element, focusedElement, glyph } from './elements.ts'

export interface Modals {
  open(): boolean
  /** Settles when the next dialog is shown, before any key can reach it. */
  next(): Promise<void>
  /** Shows a dialog above all else and gives `first` the keyboard; the answer takes it away again. */
  show(dialog: HTMLElement, first: HTMLElement, cancel: () => void): () => void
}

export function modalStack(root: ShadowRoot): Modals {
  const stack: HTMLElement[] = []
  let next = Promise.withResolvers<void>()
  const blockRest = () => {
    const below = [document.body, root.querySelector<HTMLElement>('.tq-menubar'), ...stack.slice(0, -1)]
    for (const each of below) if (each) each.inert = stack.length > 0
    const top = stack.at(-1)
    if (top) top.inert = false
  }
  return {
    open: () => stack.length > 0,
    next: () => next.promise,
    show(dialog, first, cancel) {
      const before = focusedElement()
      const backdrop = element('div', { class: 'tq-backdrop' }, dialog)
      backdrop.addEventListener('keydown', event => {
        if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return
        event.preventDefault()
        cancel()
      })
      dialog.tabIndex = -1 // a click on its text leaves the keyboard here
      // What else takes the keyboard away: a click beside the dialog, and the page when it is asked to close.
      backdrop.addEventListener('focusout', ({ target, relatedTarget }) => {
        if (relatedTarget || stack.at(-1) !== backdrop) return
        if (target instanceof HTMLElement) target.focus()
        if (!root.activeElement) first.focus() // a button that is disabled now
      })
      stack.push(backdrop)
      root.append(backdrop)
      first.focus() // before the rest is blocked: what had the keyboard must hear that it left
      blockRest()
      next.resolve()
      next = Promise.withResolvers()
      return () => {
        stack.splice(stack.indexOf(backdrop), 1)
        backdrop.remove()
        blockRest()
        before?.focus({ preventScroll: true })
      }
    },
  }
}

/** How long a box that comes by itself takes no key: what is typed just then was meant for something else. */
const UNASKED_MS = 500

/** Keeps from a box what was meant for something else: keys until the typing ends, one held down, a second click. */
function ignoreStray(dialog: HTMLElement): void {
  let typed = performance.now()
  const ignore = (event: Event) => {
    event.preventDefault()
    event.stopPropagation()
  }
  const capture = { capture: true }
  dialog.addEventListener(
    'keydown',
    event => {
      const presses = event.key === 'Enter' || event.key === ' '
      const stray = event.timeStamp < typed + UNASKED_MS || (presses && event.repeat)
      if (stray || (event.key.length === 1 && !presses)) typed = event.timeStamp
      if (stray) ignore(event)
    },
    capture,
  )
  dialog.addEventListener('click', event => event.detail > 1 && ignore(event), capture)
}

export function showMessage(modals: Modals, box: Parameters<Drawn['message']>[0]) {
  return new Promise<number>(resolve => {
    const answer = (index: number) => {
      hide()
      resolve(index)
    }
    const buttons = box.buttons.map((label, index) =>
      button(index === box.default ? 'tq-btn tq-btn--primary' : 'tq-btn', () => answer(index), label),
    )
    const detail = element('div', { class: 'tq-box__detail' }, box.detail)
    const dialog = element(
      'div',
      { class: 'tq-modal tq-box', role: 'alertdialog', 'aria-modal': 'true', 'aria-label': box.message },
      element('span', { class: `tq-box__icon tq-box__icon--${box.kind}` }, glyph(box.kind)),
      element('div', { class: 'tq-box__message' }, box.message),
      detail,
      element('div', { class: 'tq-box__buttons' }, ...buttons),
    )
    dialog.ariaDescribedByElements = [detail]
    dialog.addEventListener('keydown', event => {
      const at = buttons.findIndex(each => each.matches(':focus'))
      const by = { ArrowRight: 1, ArrowLeft: -1 }[event.key]
      if (by && at >= 0) buttons[(at + by + buttons.length) % buttons.length]!.focus()
      if (event.key === 'Enter' && at < 0) answer(box.default)
    })
    if (box.unasked) ignoreStray(dialog)
    const hide = modals.show(dialog, buttons[box.default] ?? buttons[0]!, () => answer(box.cancel))
  })
}
