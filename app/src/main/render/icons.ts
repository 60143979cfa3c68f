// The few glyphs that panels and preview cards may show, drawn as the windows draw theirs.

const PANEL_ICONS: Record<string, string[]> = {
  edit: [
    'M21.174 6.812a1 1 0 0 0-3.986-3.987L3.842 16.174a2 2 0 0 0-.5.83l-1.321 4.352a.5.5 0 0 0 .623.622l4.353-1.32a2 2 0 0 0 .83-.497z',
  ],
  file: [
    'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z',
    'M14 2v5a1 1 0 0 0 1 1h5',
  ],
  link: [
    'm11 6 1.5-1.5a5 5 0 0 1 8.415 3.51A5 5 0 0 1 19.5 11.5L18 13',
    'm13 18-1.5 1.5a5 5 0 0 1-8.415-3.51A5 5 0 0 1 4.5 12.5L6 11',
    'm9 15 6-6',
  ],
  paperclip: [
    'm16 6-8.414 8.586a2 2 0 0 0 2.829 2.829l8.414-8.586a4 4 0 1 0-5.657-5.657l-8.379 8.551a6 6 0 1 0 8.485 8.485l8.379-8.551',
  ],
  plus: ['M5 12h14', 'M12 5v14'],
  removeMinus: ['M5 12h14'],
}

/** Inline SVG of the glyph, empty for a name that there is none for. */
export function panelIconSvg(name: string): string {
  if (!Object.hasOwn(PANEL_ICONS, name)) return ''
  const paths = PANEL_ICONS[name]!.map(d => `<path d="${d}"/>`).join('')
  return `<svg class="tq-fa" aria-hidden="true" focusable="false" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.75" stroke-linecap="round" stroke-linejoin="round">${paths}</svg>`
}
