// The syntax of `.bib` files. A file is a row of blocks `@word{…}` or `@word(…)`, with any text between them. Damaged
// blocks are read as far as they go.
//
// Two things nest: braces everywhere, and in a value the stretches between double quotes outside braces. Commas, "=",
// "%" and parentheses count only outside of both. The text is walked by index; what is kept are slices of it.

import { complexValue, isComplex, macroNode, normalizeValue, numberNode, stringNode } from '../model/values.ts'
import type { FieldValue, ValueNode } from '../model/values.ts'
import { RESERVED_TYPES } from '../shared/entryTypes.ts'
import { balanceBraces } from '../tex/braces.ts'

export interface Block {
  /** The text between the block before and this one. */
  before: string
  /** The word after the "@", in lower case. Empty for the end of the file, which is a block when text stands there. */
  type: string
  /** The text between the delimiters. */
  body: string
  /** The body cut at its commas; none for comments and preambles. */
  segments: Segment[]
  /** From each "%" outside of values to the end of its line, and what stands in the place of a field but is none. */
  comments: string[]
}

/** A cite key or `name = value`: a stretch of `text`, which is the whole source unless comments were taken out. */
export interface Segment {
  text: string
  start: number
  /** Where the first "=" is, or -1. */
  equals: number
  end: number
}

interface Body {
  segments: Segment[]
  comments: string[]
  /** Where its closing delimiter is, or the "@" of the next entry, or the end of the text. */
  end: number
  closed: boolean
  /** Where the value begins that lacks its end, if one does. */
  brokenOff?: number
}

const QUOTE = 0x22
const HASH = 0x23
const PERCENT = 0x25
const PAREN_OPEN = 0x28
const PAREN_CLOSE = 0x29
const COMMA = 0x2c
const EQUALS = 0x3d
const AT = 0x40
const BRACE_OPEN = 0x7b
const BRACE_CLOSE = 0x7d

/** Blocks that hold text: quotes, commas and "%" mean nothing in them. */
const TEXT_BLOCKS = new Set(['comment', 'preamble'])

/** How many times the whole text may be searched in vain for the ends of blocks. Few files need one search. */
const VAIN_SEARCHES = 20

/** Text that the program wrote itself is whole. Then nothing in a value is taken for the next entry. */
export function* scanBlocks(text: string, isWhole = false): Generator<Block> {
  const blockStart = new RegExp(String.raw`@[ \t]*(${WORD})\s*([{(])`, 'g')
  const nextStart = isWhole ? () => text.length : finder(text, BLOCK_START)
  const nextEntry = isWhole ? () => text.length : finder(text, WHOLE_ENTRY_START)
  let patience = VAIN_SEARCHES * text.length
  let scanned = 0
  let lineStart = 0
  let lineKnownTo = 0
  for (let match = blockStart.exec(text); match; match = blockStart.exec(text)) {
    const lineEnd = text.slice(lineKnownTo, match.index).lastIndexOf('\n')
    if (lineEnd !== -1) lineStart = lineKnownTo + lineEnd + 1
    lineKnownTo = match.index
    if (!beginsBlock(text, match, text.slice(lineStart, match.index))) {
      blockStart.lastIndex = match.index + 1
      continue
    }
    const type = match[1]!.toLowerCase()
    const isText = TEXT_BLOCKS.has(type)
    const readBody = isText ? readTextBody : splitEntryBody
    const closer = match[2] === '{' ? BRACE_CLOSE : PAREN_CLOSE
    const start = blockStart.lastIndex

    // A body ends before the next entry, unless what looks like one is part of a comment or a value.
    const upToEntry = text.slice(0, isText ? nextStart(start) : nextEntry(start))
    let body = readBody(upToEntry, start, closer)
    const { closed, brokenOff } = body
    const isValue = brokenOff !== undefined && type !== 'string'
    // None stands in those that the program writes, such as groups: broken off, they would take the next entries along.
    const mayHoldEntry = isText && !text.startsWith('Tomarel', start)
    const goesOn = mayHoldEntry || (isValue && (isWrittenHere(body) || !holdsFields(upToEntry, brokenOff)))
    if (!closed && patience > 0 && goesOn) {
      const longer = readBody(text, start, closer)
      if (longer.closed && longer.brokenOff === undefined) body = longer
      else patience -= longer.end - start
    }
    const { segments, end } = body
    const stray = segments.filter((segment, place) => (place || type === 'string') && isNameless(segment))
    const comments = [...body.comments, ...stray.flatMap(asComment)]
    yield { before: text.slice(scanned, match.index), type, body: text.slice(start, end), segments, comments }
    scanned = text.charCodeAt(end) === AT ? end : end + 1
    blockStart.lastIndex = lineStart = lineKnownTo = scanned
  }
  const before = text.slice(scanned)
  if (/\S/.test(before)) yield { before, type: '', body: '', segments: [], comments: [] }
}

/** Neither half of `title, = {Home}` is a field. */
const isNameless = ({ text, start, equals }: Segment): boolean => equals === -1 || isAt(EQUALS_HERE, text, start)
const EQUALS_HERE = /\s*=/y

/** What is no field, as `note {See p. 3}` without its "=", stays in the file. */
function asComment({ text, start, end }: Segment): string[] {
  const stray = text.slice(start, end).trim()
  return stray ? [`% ${stray.replace(/\n\s*/g, '\n% ')}`] : []
}

/** `line` is what stands before the "@" on its line. */
function beginsBlock(text: string, { 0: start, 1: word = '', index }: RegExpExecArray, line: string): boolean {
  if (!/\S/.test(line)) return true
  // BibTeX knows no comments, so an entry in one counts. An address does not, nor an entry that is commented out whole.
  if (/^\s*%/.test(line)) return !RESERVED_TYPES.has(word.toLowerCase()) && isAt(wholeEntryHere, text, index)
  return /^@[\w-]+\s*[{(]$/.test(start)
}

/** Whether the fields stand on their lines as this program writes them, and then all of them do. */
function isWrittenHere({ segments }: Body): boolean {
  return segments.length > 1 && segments.every(({ text, start }, i) => i === 0 || text.startsWith('\n\t', start))
}

/** Whether the text of a value that breaks off has fields in it. If so the value lacks its end. */
function holdsFields(text: string, from: number): boolean {
  // Those of an entry that someone put into a note are that entry's.
  let rest = ''
  let copied = from + 1
  const entry = /@[\w-]+\s*(?=\{)/g
  entry.lastIndex = copied
  while (entry.test(text)) {
    rest += text.slice(copied, entry.lastIndex)
    copied = entry.lastIndex = closingBrace(text, entry.lastIndex)
  }
  const [, ...others] = splitEntryBody(rest + text.slice(copied), 0).segments
  return others.some(segment => /^\s*[\w-]+\s*=\s*["{]/.test(segment.text.slice(segment.start, segment.end)))
}

/** What BibTeX takes as the type of an entry or the name of a field. */
const WORD = String.raw`[^\s"#%'(),={}@]+`
const BLOCK_START = new RegExp(String.raw`@(?<=^[ \t]*@)[ \t]*${WORD}\s*[{(]`, 'm')

/** `@word{key, name =`, or the same without the key. Lines of code begin with `@word(` too. */
const WHOLE_ENTRY = String.raw`@[ \t]*${WORD}\s*\{(?:[^,{}"]*,\s*${WORD}\s*=|\s*${WORD}\s*=\s*["{])`
const WHOLE_ENTRY_START = new RegExp(`(?<=^[ \t]*)${WHOLE_ENTRY}`, 'm')

/** Finds the next place of the pattern for positions that only grow. */
function finder(text: string, pattern: RegExp): (from: number) => number {
  const search = new RegExp(pattern, 'gm')
  let next = -1
  return from => {
    if (next < from) {
      search.lastIndex = from
      next = search.exec(text)?.index ?? text.length
    }
    return next
  }
}

const blockStartHere = new RegExp(BLOCK_START, 'my')
const wholeEntryHere = new RegExp(WHOLE_ENTRY, 'y')

function isAt(pattern: RegExp, text: string, at: number): boolean {
  pattern.lastIndex = at
  return pattern.test(text)
}

function readTextBody(text: string, start: number, closer: number): Body {
  let parens = 0
  for (let i = start; i < text.length; i++) {
    const code = text.charCodeAt(i)
    if (code === closer && parens === 0) return { segments: [], comments: [], end: i, closed: true }
    if (code === BRACE_OPEN) i = closingBrace(text, i)
    else if (closer === PAREN_CLOSE && code === PAREN_OPEN) parens++
    else if (closer === PAREN_CLOSE && code === PAREN_CLOSE) parens--
  }
  return { segments: [], comments: [], end: text.length, closed: false }
}

/** Without a `closer`, the body is the rest of the text. */
function splitEntryBody(text: string, start: number, closer = 0): Body {
  const segments: Segment[] = []
  const comments: string[] = []
  let from = start
  let equals = -1
  let parens = 0
  let strayBraces = 0
  // The segment up to `copied` without its comments, once there was one.
  let uncommented = ''
  let copied = start
  let brokenOff: number | undefined

  const endSegment = (end: number): void => {
    if (copied === from) {
      segments.push({ text, start: from, equals, end })
    } else {
      uncommented += text.slice(copied, end)
      segments.push(...splitEntryBody(uncommented, 0).segments)
    }
    from = copied = end + 1
    equals = -1
    uncommented = ''
  }

  for (let i = start; i < text.length; i++) {
    let ends = false
    switch (text.charCodeAt(i)) {
      case BRACE_OPEN: {
        const close = closingBrace(text, i)
        // No name has a comma in braces: this one lacks its "}", or has a "{" too many.
        if (equals === -1 && strayBraces < 10 && text.slice(i, close).includes(',')) {
          strayBraces++
          break
        }
        if (close === text.length) brokenOff = i
        i = close
        break
      }
      case QUOTE: {
        if (equals === -1) break
        const close = closingQuote(text, i, closer)
        if (text.charCodeAt(close) !== QUOTE) brokenOff = i
        i = close
        break
      }
      case EQUALS:
        if (equals === -1) equals = i
        break
      case COMMA:
        endSegment(i)
        break
      case PERCENT: {
        uncommented += text.slice(copied, i)
        const lineEnd = text.indexOf('\n', i)
        copied = lineEnd === -1 ? text.length : lineEnd
        comments.push(text.slice(i, copied))
        i = copied - 1
        break
      }
      case PAREN_OPEN:
        parens++
        break
      case PAREN_CLOSE:
        ends = closer === PAREN_CLOSE && parens === 0
        parens--
        break
      case BRACE_CLOSE:
        ends = closer === BRACE_CLOSE
        break
      case AT:
        // No name or value looks like this: the entry lacks its end.
        ends = closer !== 0 && isAt(blockStartHere, text, i)
        break
    }
    if (ends) {
      endSegment(i)
      return { segments, comments, end: i, closed: true, brokenOff }
    }
  }
  endSegment(text.length)
  return { segments, comments, end: text.length, closed: false, brokenOff }
}

/** Where the brace at `open` is closed, or the end of the text. */
function closingBrace(text: string, open: number): number {
  // Each further "{" needs one more "}". Searching is far quicker here than looking at every character.
  let close = open
  do {
    close = text.indexOf('}', close + 1)
    if (close === -1) return text.length
    open = text.indexOf('{', open + 1)
  } while (open !== -1 && open < close)
  return close
}

/** Where the quote at `open` is closed, or the end of the text. In a block with braces, a stray "}" ends it too. */
function closingQuote(text: string, open: number, closer = 0): number {
  for (let i = open + 1; i < text.length; i++) {
    const code = text.charCodeAt(i)
    if (code === QUOTE) return i
    if (code === BRACE_OPEN) i = closingBrace(text, i)
    else if (code === BRACE_CLOSE && closer === BRACE_CLOSE) return i - 1
  }
  return text.length
}

// Names and values

export type Assignment = [name: string, value: FieldValue]

/**
 * An entry's cite key and fields. The key may look like `a=b`, but with a value in braces or quotes the first piece is a
 * field: some programs write entries without a key, or without the comma after it.
 */
export function parseEntry(segments: readonly Segment[]): { citeKey: string; fields: Assignment[] } {
  const { text, start, equals, end } = segments[0]!
  if (equals === -1 || !/^\s*["{]/.test(text.slice(equals + 1, end))) {
    return { citeKey: parseName(text, start, end), fields: parseAssignments(segments, 1) }
  }
  const beforeEquals = text.slice(start, equals).trimEnd()
  const nameStart = start + beforeEquals.search(/\s\S*$/) + 1
  const first = { text, start: nameStart, equals, end }
  return { citeKey: parseName(text, start, nameStart), fields: parseAssignments([first, ...segments.slice(1)]) }
}

/** A name that would break the block when it is written again loses what does it. */
function parseName(text: string, start: number, end: number): string {
  while (start < end && isSpace(text.charCodeAt(start))) start++
  while (start < end && isSpace(text.charCodeAt(end - 1))) end--
  const name = text.slice(start, end)
  return !NESTING.test(name) || standsAlone(name) ? name : name.replace(/[{}",%@=]/g, '').trim()
}

const NESTING = /["{},%@]/

/** Whether the text ends where it should when something else is written after it. */
function standsAlone(text: string): boolean {
  const { segments, end } = splitEntryBody(`${text},}`, 0, BRACE_CLOSE)
  return balanceBraces(text) === text && segments[0]?.end === text.length && end === text.length + 1
}

/** Those segments that have a name and an "=". */
export function parseAssignments(segments: readonly Segment[], first = 0): Assignment[] {
  const assignments: Assignment[] = []
  for (let i = first; i < segments.length; i++) {
    const { text, start, equals, end } = segments[i]!
    if (equals === -1) continue
    const name = parseName(text, start, equals)
    if (name) assignments.push([name, parseValue(text, equals + 1, end)])
  }
  return assignments
}

/** The text of a `@preamble` block, as the library keeps it; empty for what is none. */
export function preambleValue(block: string): FieldValue {
  const start = '@preamble{'
  return block.startsWith(start) ? parseValue(block, start.length, block.length - 1) : ''
}

/** The value that the text is as BibTeX source; nothing when it is no such source, or not from end to end. */
export function parseWholeValue(text: string): FieldValue | undefined {
  const value = parseValue(text, 0, text.length)
  const pieces = (isComplex(value) ? value : [stringNode(value)]).map(({ type, value: piece }) => {
    const source = RegExp.escape(piece)
    return type === 'string' ? String.raw`(?:\{${source}\}|"${source}")` : source
  })
  return new RegExp(String.raw`^\s*${pieces.join(String.raw`\s*#\s*`)}\s*$`).test(text) ? value : undefined
}

/** Braced, quoted and bare pieces, joined by "#" or just side by side. */
function parseValue(source: string, start: number, end: number): FieldValue {
  while (start < end && isSpace(source.charCodeAt(end - 1))) end--
  const text = source.slice(0, end)
  const nodes: ValueNode[] = []
  for (let i = start; i < end; i++) {
    const code = text.charCodeAt(i)
    if (code === HASH || isSpace(code)) continue
    const from = i
    if (code === BRACE_OPEN || code === QUOTE) {
      i = code === QUOTE ? closingQuote(text, i) : closingBrace(text, i)
      const piece = text.slice(from + 1, i)
      if (!nodes.length && i >= end - 1) return piece
      nodes.push(stringNode(piece))
    } else {
      // What is braced or quoted in a word belongs to it, blanks too: `b={x y}` where the comma before it is missing.
      for (; i < end; i++) {
        const inside = text.charCodeAt(i)
        if (inside === HASH || isSpace(inside)) break
        if (inside === BRACE_OPEN) i = closingBrace(text, i)
        else if (inside === QUOTE) i = closingQuote(text, i)
      }
      nodes.push(parseBare(text.slice(from, i)))
    }
  }
  return nodes.length ? normalizeValue(complexValue(nodes)) : ''
}

function parseBare(word: string): ValueNode {
  if (/^\d+$/.test(word)) return numberNode(word)
  // With half a pair of quotes, say, a macro would swallow what is written after it.
  return !NESTING.test(word) || standsAlone(`=${word}`) ? macroNode(word) : stringNode(word)
}

/** The white space of `trim` and `\s`. */
function isSpace(code: number): boolean {
  return code === 0x20 || (code >= 9 && code <= 13) || (code >= 0xa0 && /\s/.test(String.fromCharCode(code)))
}
