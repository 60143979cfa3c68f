// Keys as the menu writes them (`Mod+Shift+S`), as they are shown, and as they are pressed.

const MODIFIERS = ['Mod', 'Ctrl', 'Alt', 'Shift', 'Meta']
const MAC_SIGNS: Record<string, string> = { Mod: '⌘', Ctrl: '⌃', Alt: '⌥', Shift: '⇧' }

/** `Mod+Shift+S` in its parts; the key itself may be a plus. */
const shortcutParts = (shortcut: string) => shortcut.split(/\+(?!$)/)

export function shortcutLabel(shortcut: string, mac: boolean) {
  if (!mac) return shortcut.replace('Mod', 'Ctrl')
  const parts = shortcutParts(shortcut)
  return (
    ['Ctrl', 'Alt', 'Shift', 'Mod']
      .filter(m => parts.includes(m))
      .map(m => MAC_SIGNS[m])
      .join('') + parts.at(-1)
  )
}

/** One spelling for every way to write or press the same keys. */
function chord(modifiers: string[], key: string) {
  const sign = key.length === 1 && !/[\p{L}\d]/u.test(key)
  // Where a sign stands decides whether it takes Shift; plus and equals share a key on most keyboards.
  const held = MODIFIERS.filter(m => modifiers.includes(m) && !(sign && m === 'Shift'))
  return [...held, key === '=' ? '+' : key.length === 1 ? key.toUpperCase() : key].join('+')
}

/** The chords that a key press can stand for: what the key types, else what is printed there on a Latin keyboard. */
export function pressedChords(event: KeyboardEvent, mac: boolean) {
  const held = [
    (mac ? event.metaKey : event.ctrlKey) && 'Mod',
    mac && event.ctrlKey && 'Ctrl',
    event.altKey && 'Alt',
    event.shiftKey && 'Shift',
    !mac && event.metaKey && 'Meta',
  ].filter(m => m !== false)
  const chords = [chord(held, event.key)]
  const place = /^(?:Key([A-Z])|Digit(\d))$/.exec(event.code)
  if (place && !/^[a-z\d]$/i.test(event.key)) chords.push(chord(held, (place[1] ?? place[2])!))
  return chords
}

export function spelled(shortcut: string) {
  const parts = shortcutParts(shortcut)
  return chord(parts.slice(0, -1), parts.at(-1)!)
}
