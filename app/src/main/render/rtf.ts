// References as rich text, which word processors read.

import { decodeHTML } from 'entities'

const signed = (unit: number) => (unit > 32767 ? unit - 65536 : unit)

/** Plain ASCII: other characters are escapes, with "?" for readers that don't know them. */
const escapeRtfText = (text: string): string =>
  text
    .replace(/[\\{}]/g, character => `\\${character}`)
    .replaceAll('\n', '\\line ')
    .replace(/[^\0-\x7f]/g, unit => `\\u${signed(unit.charCodeAt(0))}?`)

const INLINE: Record<string, [on: string, off: string]> = {
  i: ['\\i ', '\\i0 '],
  em: ['\\i ', '\\i0 '],
  b: ['\\b ', '\\b0 '],
  strong: ['\\b ', '\\b0 '],
  sub: ['\\sub ', '\\nosupersub '],
  sup: ['\\super ', '\\nosupersub '],
}

/** The HTML of references as a piece of RTF. White space collapses as in HTML: in the text, across the marks. */
export function htmlToRtf(html: string): string {
  let rtf = ''
  /** The text so far ends with a blank, or a line begins. */
  let blank = true
  /** How the open spans end. In a title in italics the name of a species is upright. */
  const spans: string[] = []
  const endLine = (mark: string) => {
    if (blank && rtf.endsWith(' ') && !/\\[a-z]+\d* $/.test(rtf)) rtf = rtf.slice(0, -1)
    rtf += mark
    blank = true
  }
  // A tag that never ends takes the rest with it.
  for (const [part] of html.replace(/<[^>]*$/, '').matchAll(/<[^>]*>|[^<]+/g)) {
    if (part[0] === '<') {
      const [, closing, name = ''] = /^<\s*(\/?)\s*([a-z]+)/i.exec(part) ?? []
      const tag = name.toLowerCase()
      if (tag === 'br') endLine('\\line ')
      else if (closing && (tag === 'p' || tag === 'div')) endLine('\\par ')
      else if (tag === 'span' && closing) rtf += spans.pop() ?? ''
      else if (tag === 'span') {
        const isUpright = part.includes('font-style:normal')
        if (isUpright) rtf += '\\i0 '
        spans.push(isUpright ? '\\i ' : '')
      } else if (Object.hasOwn(INLINE, tag)) rtf += INLINE[tag]![closing ? 1 : 0]
      continue
    }
    const text = decodeHTML(part).replace(/\s+/g, ' ')
    const fresh: string = blank ? text.trimStart() : text
    rtf += escapeRtfText(fresh)
    if (text) blank = text.endsWith(' ') || (blank && !fresh)
  }
  return rtf.trim()
}

export const wrapRtf = (paragraphs: string[]): string =>
  `{\\rtf1\\ansi\\deff0{\\fonttbl{\\f0 Helvetica;}}\\fs24\n${paragraphs.join('\\par\n')}\n}`
