/** Takes the focus off the edited control, so that it commits its text. */
export function blurFocused(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}

export const focusTable = () => document.querySelector<HTMLElement>('.tq-table__body')?.focus({ preventScroll: true })
