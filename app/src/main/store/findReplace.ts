// Finds text as people read it, and replaces it in what the file has. How a change reaches the stored text is told in
// replaceShown.ts.

import { TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import type { BibItem } from '#core/model/item.ts'
import type { FindReplaceRequest, FindReplaceResult } from '#core/shared/contract.ts'
import { asReopened, toDisplay } from '#core/tex/display.ts'
import { meansAbout } from '#core/tex/syntax.ts'
import { inTime } from '../render/inTime.ts'
import { breaksLink, isFileLink } from './entryFiles.ts'
import { otherForm } from './fields.ts'
import { citationsIn, isKeyField } from './keysInFields.ts'
import { membersOf } from './listing.ts'
import { decodeReadable, isCompressedField, storedLike } from './noteFields.ts'
import { placesOfShown, readShown, replaceAt, replaceShown } from './replaceShown.ts'
import type { Change } from './replaceShown.ts'
import { holdsAll, keysOf, sparingCitations } from './sparedCitations.ts'
import type { DocumentState } from './state.ts'
import { snapshot } from './undo.ts'

type Search = Omit<FindReplaceRequest, 'documentId'>

/** How many matches are listed; the others are only counted. */
const LISTED = 40

/**
 * Finds text as people read it, however the file spells it; text with TeX in it is found as it is stored. With `apply`
 * it is replaced, as one undo step. Nothing changes when the pattern is invalid or takes too long.
 */
export function findReplace(state: DocumentState, search: Search): FindReplaceResult {
  const { find, regex, apply } = search
  const nothing: FindReplaceResult = { matches: [], fields: 0, total: 0, applied: false, dirty: state.dirty }
  if (!find) return nothing
  if (apply) snapshot(state)
  let found: Found
  try {
    const pattern = patternOf(search)
    const texts = searchedTexts(state, search)
    // Only the pattern may take too long, and not the reading of the texts.
    const read = regex ? [...texts] : texts
    const findAll = () => findIn(state, read, pattern, search)
    found = regex ? inTime(findAll, limitFor(state), TOO_LONG) : findAll()
  } catch (failure) {
    return { ...nothing, error: (failure as Error).message }
  }
  const { hits, fields, total } = found
  if (apply) {
    for (const { item, field, stored, text, changes } of hits) {
      const changed = replaceIn(search, field, text, changes)
      if (changed === text) continue
      item.setField(field, otherForm(field) ? storedLike(stored, changed) : changed)
    }
  }
  const matches = hits.slice(0, LISTED).map(({ item, field, before, changes }) => {
    const { id: itemId, citeKey } = item
    return { itemId, citeKey, field, before, after: replaceAt(before, changes), count: changes.length }
  })
  return { matches, fields, total, applied: apply, dirty: state.dirty }
}

/** Whether what is sought can only stand in TeX: it has braces or a backslash, or a pattern has the dash of `10--20`. */
const asStored = ({ find, regex }: Search): boolean => (regex ? /\\[\\{}]|--/ : /[\\{}]/).test(find)

interface SearchedText {
  item: BibItem
  field: string
  /** As the field has it. */
  stored: string
  /** Without the escapes of a note. */
  text: string
  /** What is searched. */
  before: string
}

interface Hit extends SearchedText {
  /** Of `before`. */
  changes: Change[]
}

function* searchedTexts(state: DocumentState, search: Search): Generator<SearchedText> {
  const { field, groupId, itemIds } = search
  const chosen = itemIds && new Set(itemIds)
  const isStored = asStored(search)
  for (const item of membersOf(state, groupId)) {
    if (chosen && !chosen.has(item.id)) continue
    for (const name of field ? [field] : item.fieldNames().filter(isText)) {
      const stored = isEncodedField(name) ? '' : item.stringValueOfField(name)
      if (!stored) continue
      const text = otherForm(name) ? decodeReadable(stored) : stored
      yield { item, field: name, stored, text, before: isStored ? text : readShown(name, text) }
    }
  }
}

/** Another text in the place of a cite key would lead to another entry, or to none. */
const isText = (name: string): boolean => !isKeyField(name)

/** Stand around what is put in, so that it is known from what was there. They are no characters. */
const [START, END] = ['\uFFFE', '\uFFFF']

interface Found {
  /** All that will change, or the first ones that a preview lists. */
  hits: Hit[]
  /** How many fields hold what is sought, and how often. */
  fields: number
  total: number
}

function findIn(state: DocumentState, texts: Iterable<SearchedText>, pattern: RegExp, search: Search): Found {
  const found: Found = { hits: [], fields: 0, total: 0 }
  for (const text of texts) {
    const occurrences = text.before.match(pattern)
    if (!occurrences) continue
    let count = occurrences.length
    const isListed = search.apply || found.hits.length < LISTED
    if (isListed || namesOthers(text)) {
      const changes = harmless(state, search, text, changesIn(text.before, pattern, occurrences, search))
      count = changes.length
      if (!count) continue
      if (isListed) found.hits.push({ ...text, changes })
    }
    found.fields++
    found.total += count
  }
  return found
}

/** Whether the text may name files or entries, which get no other name when it changes. */
const namesOthers = ({ field, text }: SearchedText): boolean => isFileLink(field) || /cite|\[\[/i.test(text)

/** The changes after which links to files and citations still lead somewhere. */
function harmless(state: DocumentState, search: Search, searched: SearchedText, changes: Change[]): Change[] {
  const { field, before } = searched
  // Who replaces in all fields corrects a name in texts.
  if (!search.field && isFileLink(field) && breaksLink(state.path, before, replaceAt(before, changes))) return []
  return keepingCitations(state, search, searched, changes)
}

/**
 * Those of the changes after which the text still cites what it cited. Only who looks for a citation itself, as
 * `[[key]]`, gets another one in its place.
 */
function keepingCitations(
  { upkeep: { byName } }: DocumentState,
  search: Search,
  { field, text }: SearchedText,
  changes: Change[],
): Change[] {
  const citations = isKeyField(field) ? [] : citationsIn(field, text)
  if (!citations.length) return changes
  const leads = (key: string) => byName.get(key).length > 0
  const isSought = /cite|\[\\?\[/i.test(search.find)
  const isHarmless = sparingCitations(field, text, citations, leads, isSought)
  const places = asStored(search) ? changes : placesOfShown(field, text, changes)
  const harmless = changes.filter((_, i) => isHarmless(places[i]!))
  if (isSought || !harmless.length) return harmless
  // What was put in elsewhere may swallow a citation, as a "[[" without its end does.
  const after = citationsIn(field, replaceIn(search, field, text, harmless))
  return holdsAll(keysOf(after), keysOf(citations).filter(leads)) ? harmless : []
}

const replaceIn = (search: Search, field: string, text: string, changes: Change[]): string =>
  asStored(search) ? replaceAt(text, changes) : replaceShown(field, text, changes)

function changesIn(text: string, pattern: RegExp, occurrences: string[], { replace, regex }: Search): Change[] {
  // What was typed for a text is put in as it is, dollar signs included.
  if (!regex)
    return Array.from(text.matchAll(pattern), ({ 0: old, index: from }) => {
      return { from, to: from + old.length, text: replace }
    })
  let to = 0
  const pieces = text.replace(pattern, START + replace + END).split(/[\uFFFE\uFFFF]/)
  return occurrences.map((old, i) => {
    const from = to + pieces[2 * i]!.length
    to = from + old.length
    return { from, to, text: pieces[2 * i + 1]! }
  })
}

/** How long a pattern may take: some never come to an end. */
const limitFor = ({ library }: DocumentState): number => Math.max(2000, Math.ceil(library.items.length / 10))
const TOO_LONG = 'The pattern takes too long to match. Nothing was changed.'

function patternOf(search: Search): RegExp {
  const { find, regex, caseSensitive } = search
  const source = regex ? find : asStored(search) ? RegExp.escape(find) : patternOfText(find)
  const flags = caseSensitive ? 'g' : 'gi'
  try {
    // Whole characters: without "u" a pattern may match one half of an emoji.
    return new RegExp(source, `${flags}u`)
  } catch {
    // It also refuses needless escapes, such as `\-`, which people write.
    return new RegExp(source, flags)
  }
}

/** Between words blanks stand for any, and each sign for all that reads the same. */
function patternOfText(typed: string): string {
  const text = typed.normalize('NFC')
  return text.replace(/---?|``|''|[!?]`|\s+|./gsu, (sign, place: number) => {
    if (sign === '~' && meansAbout(text, place)) return sign
    if (/\s/.test(sign)) return text.trim() ? String.raw`\s+` : RegExp.escape(sign)
    if (/['’]/.test(sign)) return "['’]"
    if (/^[`‘]$/.test(sign)) return '[`‘]'
    const saved = asReopened(sign)
    // Typography that TeX writes in plain characters is not sought: a soft hyphen would find every hyphen.
    const forms = [sign, sign.normalize('NFD'), toDisplay(sign), ...(saved.startsWith('$') ? [saved] : [])]
    return `(?:${[...new Set(forms)].map(form => RegExp.escape(form)).join('|')})`
  })
}

function isEncodedField(name: string): boolean {
  return TMRL_FILE_RE.test(name) || isCompressedField(name)
}
