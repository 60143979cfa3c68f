// What the drawn parts are made of: elements, buttons and glyphs; and which element has the keyboard.

type Attributes = Record<string, string>
/**
 * `undefined` and `false` are allowed so that a caller can pass an optional text or `condition &&
 * node` as it is; `element` drops both.
 */
type Child = Node | string | false | undefined

/**
 * A full circle as two half arcs of radius 10 around 12,12: from 2,12 to 22,12 and back. Strokes
 * added after it must begin with an absolute `M`, as the arcs end at the left edge.
 */
const RING = 'M2 12a10 10 0 1 0 20 0a10 10 0 1 0-20 0'
const GLYPHS = {
  check: 'M20 6 9 17l-5-5',
  chevron: 'm9 18 6-6-6-6',
  close: 'M18 6 6 18M6 6l12 12',
  plus: 'M5 12h14M12 5v14',
  up: 'm5 12 7-7 7 7M12 19V5',
  file: 'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5',
  folder:
    'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z',
  home: 'M15 21v-8a1 1 0 0 0-1-1h-4a1 1 0 0 0-1 1v8M3 10a2 2 0 0 1 .709-1.528l7-6a2 2 0 0 1 2.582 0l7 6A2 2 0 0 1 21 10v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z',
  recent: `${RING}M12 6v6l4 2`,
  info: `${RING}M12 16v-4M12 8h.01`,
  question: `${RING}M9.09 9a3 3 0 0 1 5.83 1c0 2-3 3-3 3M12 17h.01`,
  warning: 'm21.73 18-8-14a2 2 0 0 0-3.48 0l-8 14A2 2 0 0 0 4 21h16a2 2 0 0 0 1.73-3M12 9v4M12 17h.01',
  error: `${RING}M15 9l-6 6M9 9l6 6`,
  dot: RING,
}
export type Glyph = keyof typeof GLYPHS

/** Runs `f` as soon as the document has its <html>; this script may run before. */
export function whenRooted(f: (html: HTMLElement) => void) {
  if (document.documentElement) return f(document.documentElement)
  const observer = new MutationObserver(() => {
    if (!document.documentElement) return
    // Stops before the call, so that `f` runs once however often the document's children change
    // later.
    observer.disconnect()
    // The body may still be null here; `insertBefore` with null then appends to <html>.
    f(document.documentElement)
  })
  observer.observe(document, { childList: true })
}

export function element<K extends keyof HTMLElementTagNameMap>(tag: K, attributes: Attributes, ...children: Child[]) {
  const made = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value)
  // Strings become text nodes and are never parsed as markup, so a message or path may contain
  // `<`.
  made.append(...children.filter(child => child !== undefined && child !== false))
  return made
}

export function glyph(name: Glyph) {
  // Made without the SVG namespace, these would be unknown HTML elements and draw nothing.
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path')
  const look = { class: 'tq-fa', viewBox: '0 0 24 24', fill: 'none', stroke: 'currentColor', 'stroke-width': '1.75' }
  const ends = { 'stroke-linecap': 'round', 'stroke-linejoin': 'round', 'aria-hidden': 'true' }
  for (const [key, value] of Object.entries({ ...look, ...ends })) svg.setAttribute(key, value)
  path.setAttribute('d', GLYPHS[name])
  svg.append(path)
  return svg
}

export function colorDot(color: string) {
  const dot = glyph('dot')
  // Overrides what `glyph` has set: the ring loses its outline and becomes a filled disc.
  dot.setAttribute('stroke', 'none')
  dot.setAttribute('fill', color)
  return dot
}

export function button(className: string, press: () => void, ...children: Child[]) {
  // Without a type, a button inside a form would submit it.
  const made = element('button', { type: 'button', class: className }, ...children)
  made.addEventListener('click', press)
  return made
}

/** The element that has the keyboard, looked up through open shadow roots. */
export function focusedElement() {
  let at = document.activeElement
  // For focus inside a shadow root, `activeElement` names only the host, so this goes down root by
  // root to the innermost element.
  while (at?.shadowRoot?.activeElement) at = at.shadowRoot.activeElement
  // The body stands for no focus at all.
  return at instanceof HTMLElement && at !== document.body ? at : undefined
}

const isEditor = (target: unknown) => target instanceof HTMLElement && target.isContentEditable

/** Whether it is an editor or a field of its search, which share a shadow root. */
export function isOfEditor(target: unknown) {
  // Outside shadow roots this gives the document, so an ordinary field beside an editor doesn't
  // count.
  const root = target instanceof HTMLElement && target.getRootNode()
  return isEditor(target) || (root instanceof ShadowRoot && !!root.querySelector('[contenteditable=true]'))
}

export function isTextField(target: unknown) {
  if (target instanceof HTMLTextAreaElement) return !target.readOnly
  // Types are excluded rather than listed, so `number` or `date` counts as text and `checkbox`
  // doesn't.
  if (target instanceof HTMLInputElement)
    return !target.readOnly && !/^(button|checkbox|color|file|image|radio|range|reset|submit)$/.test(target.type)
  return isEditor(target)
}
