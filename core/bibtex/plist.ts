// Groups ride inside a `.bib` file as XML property lists in comments: one comment for each kind of group, one
// dictionary for each group. Other programs read and write the same records, so their form is fixed.

/** An integer element. It keeps its text, so that reading and writing leave it as it was. */
class PlistInteger {
  readonly text: string

  constructor(text: string) {
    this.text = text
  }
}

export type PlistValue = string | boolean | number | PlistInteger | PlistValue[] | PlistDict

export interface PlistDict {
  [key: string]: PlistValue
}

/** One group or one condition, keys and values as they stand in the file. */
export type GroupDict = PlistDict
export type ConditionDict = PlistDict

export function plistInteger(text: string): PlistInteger {
  return new PlistInteger(text)
}

export function isPlistInteger(value: unknown): value is PlistInteger {
  return value instanceof PlistInteger
}

/** A copy in which every text is replaced; keys, numbers and booleans stay. */
function mapStrings(value: PlistValue, change: (text: string) => string): PlistValue {
  if (typeof value === 'string') return change(value)
  if (typeof value !== 'object' || isPlistInteger(value)) return value
  if (Array.isArray(value)) return value.map(member => mapStrings(member, change))
  const copy = emptyDict()
  for (const key of Object.keys(value)) copy[key] = mapStrings(value[key]!, change)
  return copy
}

/** Keys come from files: without a prototype, no key means anything but itself. */
function emptyDict(): PlistDict {
  return Object.create(null) as PlistDict
}

// Writing

export function serializePlist(value: PlistValue): string {
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
${serializeNode(value, 0)}</plist>
`
}

function serializeNode(value: PlistValue, level: number): string {
  const start = indent(level)
  if (typeof value === 'string') return `${start}<string>${escapeXmlText(value)}</string>\n`
  if (typeof value === 'boolean') return `${start}<${value}/>\n`
  if (typeof value === 'number') {
    return Number.isInteger(value) ? `${start}<integer>${BigInt(value)}</integer>\n` : `${start}<real>${value}</real>\n`
  }
  if (isPlistInteger(value)) return `${start}<integer>${value.text}</integer>\n`
  if (Array.isArray(value)) {
    if (!value.length) return `${start}<array/>\n`
    return `${start}<array>\n${value.map(member => serializeNode(member, level + 1)).join('')}${start}</array>\n`
  }
  const keys = Object.keys(value).sort()
  if (!keys.length) return `${start}<dict/>\n`
  const pairs = keys.map(key => `${start}\t<key>${escapeXmlText(key)}</key>\n${serializeNode(value[key]!, level + 1)}`)
  return `${start}<dict>\n${pairs.join('')}${start}</dict>\n`
}

export function indent(level: number): string {
  return '\t'.repeat(level)
}

function escapeXmlText(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}

const XML_ENTITIES = new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
])

/** Also undoes the references that this writer never makes: other programs do. */
function unescapeXmlText(text: string): string {
  return text.replace(
    /&(?:(\w+)|#(\d+)|#x([\da-f]+));/gi,
    (reference, name?: string, decimal?: string, hex?: string) => {
      if (name) return XML_ENTITIES.get(name) ?? reference
      const code = decimal ? parseInt(decimal, 10) : parseInt(hex!, 16)
      return code <= 0x10ffff ? String.fromCodePoint(code) : reference
    },
  )
}

// Reading

type Token = { type: 'text'; text: string } | { type: 'open' | 'close' | 'empty'; name: string }

/** The tags and texts of a document, without its declarations, comments, `plist` tags and the white space between. */
export function tokenize(xml: string): Token[] {
  const tokens: Token[] = []
  let at = 0
  while (at < xml.length) {
    const tag = xml.indexOf('<', at)
    const text = xml.slice(at, tag === -1 ? undefined : tag)
    if (text.trim()) tokens.push({ type: 'text', text })
    if (tag === -1) break

    const skippedTo = xml.startsWith('<?', tag)
      ? '?>'
      : xml.startsWith('<!--', tag)
        ? '-->'
        : xml.startsWith('<!', tag)
          ? '>'
          : undefined
    const closer = skippedTo ?? '>'
    const end = xml.indexOf(closer, tag + 1)
    if (end === -1) break
    at = end + closer.length
    if (skippedTo) continue

    let inside = xml.slice(tag + 1, end).trim()
    const type = inside.startsWith('/') ? 'close' : inside.endsWith('/') ? 'empty' : 'open'
    if (type === 'close') inside = inside.slice(1).trim()
    if (type === 'empty') inside = inside.slice(0, -1)
    const name = inside.split(/\s/, 1)[0]!.toLowerCase()
    if (name !== 'plist') tokens.push({ type, name })
  }
  return tokens
}

/** Other programs nest groups a few levels deep. What is nested without end could be read, but never written again. */
const MAX_LEVELS = 500

/** Throws when the document is malformed. Closing tags are not matched with their elements. */
export function parsePlist(xml: string): PlistValue {
  const tokens = tokenize(xml)
  let next = 0
  return tokens.length ? readValue(1) : []

  function readValue(level: number): PlistValue {
    if (level > MAX_LEVELS) throw new Error('Too many levels in plist')
    while (tokens[next]?.type === 'text') next++
    const token = tokens[next++]
    if (!token || token.type === 'text') throw new Error('Unexpected end of plist')
    if (token.type === 'close') throw new Error(`Unsupported plist element </${token.name}>`)
    const empty = token.type === 'empty'
    switch (token.name) {
      case 'dict':
        return empty ? emptyDict() : readDict(level + 1)
      case 'array':
        return empty ? [] : readArray(level + 1)
      case 'string':
        return unescapeXmlText(readText(empty))
      case 'integer':
        return plistInteger(readText(empty).trim())
      case 'real':
        return Number(readText(empty).trim())
      case 'true':
      case 'false':
        if (!empty) closes(token.name)
        return token.name === 'true'
      case 'data':
        return readText(empty).replace(/\s+/g, '')
      case 'date':
        return readText(empty).trim()
      default:
        throw new Error(`Unsupported plist element <${token.name}>`)
    }
  }

  function readDict(level: number): PlistDict {
    const dict = emptyDict()
    while (next < tokens.length && !closes('dict')) {
      const token = tokens[next++]!
      if (token.type === 'text' || token.type === 'close' || token.name !== 'key') {
        throw new Error('Expected <key> in <dict>')
      }
      const key = unescapeXmlText(readText(token.type === 'empty'))
      dict[key] = readValue(level)
    }
    return dict
  }

  function readArray(level: number): PlistValue[] {
    const members: PlistValue[] = []
    while (next < tokens.length && !closes('array')) members.push(readValue(level))
    return members
  }

  function readText(empty: boolean): string {
    let text = ''
    if (empty) return text
    for (let token = tokens[next]; token?.type === 'text'; token = tokens[++next]) text += token.text
    if (tokens[next]?.type === 'close') next++
    return text
  }

  /** Steps over the closing tag of the element if it comes next. */
  function closes(name: string): boolean {
    const token = tokens[next]
    if (token?.type !== 'close' || token.name !== name) return false
    next++
    return true
  }
}

// Groups

export type GroupKind = 'static' | 'smart' | 'url' | 'script'

export interface GroupRecord {
  kind: GroupKind
  /** As a rule a list of `GroupDict`s, but whatever was read is kept. */
  data: PlistValue
}

const KIND_LABEL: Record<GroupKind, string> = { static: 'Static', smart: 'Smart', url: 'URL', script: 'Script' }

/** The order of the records in the file. */
export const GROUP_ORDER: readonly GroupKind[] = ['static', 'smart', 'url', 'script']

export function groupKindForCommentText(text: string): GroupKind | undefined {
  return GROUP_ORDER.find(kind => text.startsWith(`Tomarel ${KIND_LABEL[kind]} Groups`))
}

/** Characters that would end the comment, begin an entry in it or confuse programs that look for tags. */
const ESCAPE_MAP = new Map([
  ['%', '%25'],
  ['{', '%7B'],
  ['}', '%7D'],
  ['<', '%3C'],
  ['>', '%3E'],
  ['@', '%40'],
])
const CHARACTER_OF_ESCAPE = new Map([...ESCAPE_MAP].map(([character, escape]) => [escape, character]))

function escapeGroupEntities(text: string): string {
  return text.replace(/[%{}<>@]/g, character => ESCAPE_MAP.get(character)!)
}

function unescapeGroupEntities(text: string): string {
  return text.replace(/%(?:25|7B|7D|3C|3E|40)/g, escape => CHARACTER_OF_ESCAPE.get(escape)!)
}

export function parseGroup(kind: GroupKind, payload: string): GroupRecord {
  return { kind, data: mapStrings(parsePlist(payload), unescapeGroupEntities) }
}

/** The whole comment, with the empty line before it. */
export function serializeGroup({ kind, data }: GroupRecord): string {
  return `\n\n@comment{Tomarel ${KIND_LABEL[kind]} Groups{\n${serializePlist(mapStrings(data, escapeGroupEntities))}}}`
}
