// What the code editor marks beside the toolkit's own highlighting: TeX math and pipe tables in Markdown, Handlebars
// expressions in HTML. Marks are made for the visible lines only.

import type { Extension, Range } from '@codemirror/state'
import { Decoration, ViewPlugin, type DecorationSet, type EditorView, type ViewUpdate } from '@codemirror/view'

export interface Line {
  from: number
  text: string
}
/** A styled stretch of text; without an end, the whole line that starts there. */
export interface Mark {
  from: number
  to?: number
  name: 'delimiter' | 'command' | 'brace' | 'operator' | 'expression' | 'block' | 'pipe' | 'table'
}

/** The inline math of one line, delimiters included. An opening that finds no close ends the search. */
export function findMathSpans(text: string): [start: number, end: number][] {
  const spans: [number, number][] = []
  const isDouble = (at: number) => text[at + 1] === '$'
  let at = 0
  while (at < text.length) {
    if (text[at] === '\\') at += 2
    else if (text[at] !== '$') at++
    else {
      const start = at
      const double = isDouble(at)
      const size = double ? 2 : 1
      at += size
      while (at < text.length && !(text[at] === '$' && isDouble(at) === double)) at += text[at] === '\\' ? 2 : 1
      if (at >= text.length) break
      at += size
      spans.push([start, at])
    }
  }
  return spans
}

const INNER: [RegExp, Mark['name']][] = [
  [/\\(?:(?:[bB]igg?|left|right)(?:\\[{}|]|[()[\]|./])?|[A-Za-z@]+|[\\,;!>{}|&%#_^~$ ])/g, 'command'],
  [/[{}]/g, 'brace'],
  [/[_^&]/g, 'operator'],
]

const found = (from: number, text: string, pattern: RegExp, name: Mark['name']): Mark[] =>
  [...text.matchAll(pattern)].map(match => ({
    from: from + match.index,
    to: from + match.index + match[0].length,
    name,
  }))

function formula(from: number, text: string, delimiter: number): Mark[] {
  const end = from + text.length
  const inner = text.slice(delimiter, -delimiter)
  return [
    { from, to: from + delimiter, name: 'delimiter' },
    { from: end - delimiter, to: end, name: 'delimiter' },
    ...INNER.flatMap(([pattern, name]) => found(from + delimiter, inner, pattern, name)),
  ]
}

export function mathMarks(lines: Line[]): Mark[] {
  const marks: Mark[] = []
  let inline: Line[] = []
  let block: Line[] = []
  for (const line of lines) {
    const text = line.text.trim()
    if (block.length) {
      block.push(line)
      if (!text.endsWith('$$')) continue
      const first = block[0]!
      const start = first.from + first.text.indexOf('$$')
      const source = block.map(part => part.text).join('\n')
      const from = start - first.from
      marks.push(...formula(start, source.slice(from, source.lastIndexOf('$$') + 2), 2))
      block = []
    } else if (text === '$$' || (text.startsWith('$$') && !text.endsWith('$$'))) {
      block = [line]
    } else {
      inline.push(line)
    }
  }
  // A block that the visible lines leave open is none: its lines are searched like the others.
  inline = [...inline, ...block]
  for (const { from, text } of inline)
    for (const [start, end] of findMathSpans(text))
      marks.push(...formula(from + start, text.slice(start, end), text[start + 1] === '$' ? 2 : 1))
  return marks
}

export const tableMarks = (lines: Line[]): Mark[] =>
  lines
    .filter(({ text }) => /^\s*\|.+\|\s*$/.test(text))
    .flatMap(({ from, text }) => [{ from, name: 'table' as const }, ...found(from, text, /\|/g, 'pipe')])

export const handlebarsMarks = (lines: Line[]): Mark[] =>
  lines.flatMap(({ from, text }) =>
    [...text.matchAll(/\{\{\{[^{}]*\}\}\}|\{\{[^{}]*\}\}/g)].map(({ 0: expression, index }) => ({
      from: from + index,
      to: from + index + expression.length,
      name: /^\{+(?:[#/^]|else)/.test(expression) ? ('block' as const) : ('expression' as const),
    })),
  )

/** An editor extension that marks the visible lines as `find` says, again whenever they or the text change. */
export function marking(find: (lines: Line[]) => Mark[]): Extension {
  const build = (view: EditorView): DecorationSet => {
    const lines: Line[] = []
    for (const { from, to } of view.visibleRanges)
      for (let at = from; at <= to;) {
        const line = view.state.doc.lineAt(at)
        if (lines.at(-1)?.from !== line.from) lines.push(line)
        at = line.to + 1
      }
    const ranges = find(lines).map(({ from, to, name }): Range<Decoration> =>
      to === undefined
        ? Decoration.line({ class: `mark-${name}` }).range(from)
        : Decoration.mark({ class: `mark-${name}` }).range(from, to),
    )
    return Decoration.set(ranges, true)
  }
  return ViewPlugin.define(
    view => ({
      marks: build(view),
      update(update: ViewUpdate) {
        if (update.docChanged || update.viewportChanged) this.marks = build(update.view)
      },
    }),
    { decorations: plugin => plugin.marks },
  )
}
