/** Takes the focus off the edited control, so that it commits its text. */
export function blurFocused(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}
