// The colours that a user can mark entries with. An entry holds the number of its label as text; libraries of other
// programs hold any colour there, packed into one number.

export interface LabelColor {
  readonly name: string
  readonly hex: string
}

/** A label's number is its place here, counted from 1. */
export const LABEL_COLORS: readonly LabelColor[] = [
  { name: 'Red', hex: '#FF3B30' },
  { name: 'Orange', hex: '#FF9500' },
  { name: 'Yellow', hex: '#FFCC00' },
  { name: 'Green', hex: '#34C759' },
  { name: 'Blue', hex: '#007AFF' },
  { name: 'Purple', hex: '#AF52DE' },
  { name: 'Gray', hex: '#8E8E93' },
]

export const COLOR_FIELD = 'Tmrl-Color'

export function labelIndexToColorField(label: number): string {
  return String(label)
}

/** A label's colour, or one packed as red, green, blue and alpha from the highest byte down; alpha does not show. */
export function colorFieldToHex(text: string | undefined): string | undefined {
  const color = colorNumber(text)
  if (color <= LABEL_COLORS.length) return LABEL_COLORS[color - 1]?.hex
  if (!Number.isFinite(color)) return undefined
  return `#${((color % 2 ** 32) >>> 8).toString(16).padStart(6, '0')}`
}

/** NaN where the text is more than digits. */
function colorNumber(text = ''): number {
  const digits = text.trim()
  return /^[0-9]+$/.test(digits) ? Number(digits) : Number.NaN
}
