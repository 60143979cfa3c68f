/**
 * The library as text: what is saved, and what undo keeps. An entry's text is written once and kept until it changes.
 */
import type { BibItem } from '#core/model/item.ts'
import type { BibLibrary } from '#core/bibtex/read.ts'
import { joinFile, serializeAround, serializeEntry } from '#core/bibtex/write.ts'
import type { Surroundings } from '#core/bibtex/write.ts'
import type { DocumentState } from './state.ts'

/** The text of a library in pieces that steps share. Joined, they are the whole file. */
export interface LibraryText {
  readonly around: Surroundings
  /** What is never read again, since it means something only where it stood in its file. */
  readonly kept: Kept
  /** The entries in library order: a changed one costs a step a page, and not a list of them all. */
  readonly pages: readonly Page[]
}

type Kept = Pick<BibLibrary, 'header' | 'preambles' | 'ending'>

type Page = readonly EntryText[]

export interface EntryText {
  readonly id: string
  readonly text: string
  /** Where the entry begins in it, after its comment. */
  readonly start: number
  /** The key by which others meant the entry: citeKeys.ts. */
  readonly name: string
}

const PAGE_SIZE = 256
const PARTS = ['front', 'head', 'ending', 'tail'] as const

/** The library as text. Only what changed since the last call is written anew. */
export function libraryText(state: DocumentState): LibraryText {
  const { library, upkeep } = state
  const { items } = library
  const { text: last, textStale } = upkeep
  const around = serializeAround(library)
  // A part that is equal but a text of its own would be kept once for each step.
  for (const part of PARTS) {
    if (around[part] === last.around[part]) around[part] = last.around[part]
  }
  const sameAround = isSameAround(around, last.around)
  if (!textStale.size && !upkeep.reordered && sameAround) return last

  for (const item of textStale) writeEntry(state, item)
  let pages = [...last.pages]
  if (upkeep.reordered) {
    pages = inPages(items.map(item => upkeep.texts.get(item)!))
  } else {
    const places = textStale.size > 100 ? new Map(items.map((item, i) => [item, i])) : undefined
    for (const item of textStale) {
      const place = places?.get(item) ?? items.indexOf(item)
      const number = Math.floor(place / PAGE_SIZE)
      pages[number] = pages[number]!.with(place % PAGE_SIZE, upkeep.texts.get(item)!)
    }
  }
  textStale.clear()
  upkeep.reordered = false
  upkeep.text = sameAround ? { ...last, pages } : { around, kept: copyOfKept(library), pages }
  return upkeep.text
}

export function copyOfKept({ header, preambles, ending }: Kept): Kept {
  return { header: { ...header }, preambles: [...preambles], ending }
}

/** Writes some of the entries that the next `libraryText` needs. Answers whether there are more. */
export function writeAhead(state: DocumentState): boolean {
  const { textStale } = state.upkeep
  // Where so many changed, all pages are made anew.
  const reordered = (state.upkeep.reordered ||= textStale.size > PAGE_SIZE)
  let count = 0
  if (reordered) {
    for (const item of textStale) {
      if (++count > PAGE_SIZE) return true
      writeEntry(state, item)
      textStale.delete(item)
    }
  }
  return false
}

/** Undo takes entries of any size: only a file has to be one that BibTeX reads. */
function writeEntry({ library, upkeep }: DocumentState, item: BibItem): void {
  const text = item.comment + serializeEntry(item, library.tmrlFiles, Infinity)
  upkeep.texts.set(item, { id: item.id, text, start: item.comment.length, name: upkeep.byName.keyOf(item)! })
}

function inPages(entries: readonly EntryText[]): Page[] {
  const pages: Page[] = []
  for (let i = 0; i < entries.length; i += PAGE_SIZE) pages.push(entries.slice(i, i + PAGE_SIZE))
  return pages
}

export function wholeText(state: DocumentState): string {
  const { around, pages } = libraryText(state)
  return joinText(around, pages.flat())
}

export function joinText(around: Surroundings, entries: readonly EntryText[]): string {
  return joinFile(
    around,
    entries.map(({ text }) => text),
  )
}

function isSameAround(a: Surroundings, b: Surroundings): boolean {
  return a === b || (a.front === b.front && a.head === b.head && a.ending === b.ending && a.tail === b.tail)
}

export function sameText(a: LibraryText, b: LibraryText): boolean {
  const samePage = (page: Page, other: Page | undefined) =>
    page === other || (page.length === other?.length && page.every((entry, i) => entry.text === other[i]!.text))
  return (
    a === b ||
    (isSameAround(a.around, b.around) &&
      a.pages.length === b.pages.length &&
      a.pages.every((page, i) => samePage(page, b.pages[i])))
  )
}

/** Answers a function that tells whether the document's text has become another since. */
export function watchText(state: DocumentState): () => boolean {
  const before = libraryText(state)
  return () => !sameText(before, libraryText(state))
}

/** How much text, in characters, the first holds that the second doesn't share. */
export function unsharedLength(text: LibraryText, other: LibraryText): number {
  const changedPages = (of: LibraryText, from: LibraryText) => of.pages.filter((page, i) => page !== from.pages[i])
  const shared = new Set(changedPages(other, text).flat())
  let length = 0
  for (const page of changedPages(text, other)) {
    for (const entry of page) if (!shared.has(entry)) length += entry.text.length
  }
  for (const part of PARTS) if (text.around[part] !== other.around[part]) length += text.around[part].length
  return length
}
