// The notes of entries as HTML. The citations in them take too long to be made while everybody waits: whoever shows notes
// asks a thread for those that are missing, and shows the notes again. Until then they have cite keys in those places.

import { isDeepStrictEqual } from 'node:util'
import type { BibItem } from '#core/model/item.ts'
import type { Settings } from '#core/shared/settings.ts'
import { renderUncited, REFERENCES, type Cited } from '../render/citations.ts'
import { addedStyle } from '../render/cslProcessor.ts'
import { renderNotes } from '../render/notes.ts'
import { cslItemOf } from './cslItem.ts'
import { itemForCiteKey, type DocumentState } from './state.ts'

/** The citations in the notes of one entry. */
export interface NoteCitations {
  cited: Cited
  /** By their commands; nothing for those that are not made yet. */
  html: Map<string, string | undefined>
}

/** As they were when the entry was last shown. */
const kept = new WeakMap<BibItem, NoteCitations>()

/** Those that are missing in what is being shown. */
let missing: NoteCitations[] | undefined

/** Answers what `show` does, and the citations that are missing in it. */
export function findMissing<T>(show: () => T): { shown: T; missing: NoteCitations[] } {
  const found: NoteCitations[] = (missing = [])
  try {
    return { shown: show(), missing: found }
  } finally {
    missing = undefined
  }
}

export const missingCommands = ({ html }: NoteCitations): string[] =>
  [...html].flatMap(([command, made]) => (made === undefined ? [command] : []))

export function notesHtmlOf(
  state: DocumentState,
  settings: Readonly<Settings>,
  item: BibItem,
  notes: string,
): { notesHtml: string; lacksCitations?: true } {
  let citations: NoteCitations | undefined
  const render = (command: string, keys: readonly string[]) => {
    citations ??= citationsOf(item, citedBy(state, settings, keys))
    const html = citations.html.get(command)
    if (html === undefined) citations.html.set(command, undefined)
    return html ?? renderUncited(command)
  }
  const isCiteKey = (key: string) => !!itemForCiteKey(state, key)
  const notesHtml = renderNotes(notes, isCiteKey, render, keys => render(REFERENCES, keys))
  if (!citations || !missingCommands(citations).length) return { notesHtml }
  missing?.push(citations)
  return { notesHtml, lacksCitations: true }
}

function citedBy(state: DocumentState, settings: Readonly<Settings>, keys: readonly string[]): Cited {
  const styleId = settings.inlineCiteStyle || settings.defaultCiteStyle
  const works = new Map(
    keys.flatMap(key => {
      const work = itemForCiteKey(state, key)
      return work ? [[key, cslItemOf(state, work)] as const] : []
    }),
  )
  return { keys, works, styleId, style: addedStyle(styleId), autolink: settings.citationAutolink }
}

/** Those that are kept, when they still say the same. */
function citationsOf(item: BibItem, cited: Cited): NoteCitations {
  const before = kept.get(item)
  if (before && isDeepStrictEqual(before.cited, cited)) return before
  const citations = { cited, html: new Map() }
  kept.set(item, citations)
  return citations
}
