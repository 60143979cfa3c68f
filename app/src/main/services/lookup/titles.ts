// Titles of works that are found, and those of entries that they are compared with.

import type { BibItem } from '#core/model/item.ts'
import { toDisplay } from '#core/tex/display.ts'
import { joinTitles } from '../../store/cslItem.ts'

export interface Titled {
  /** With the subtitle. */
  title: string
  /** Without it; absent when there is none. */
  mainTitle?: string
}

/** The words of a title, whatever its TeX, accents and punctuation: `{\"U}ber $x$-rays` → `uber rays` */
export const normalizeTitle = (text: string): string =>
  toDisplay(text)
    .replace(/\$[^$]*\$/g, ' ')
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim()

/** `Emma` and `A Novel` → `Emma: A Novel`. One of the two may hold the other already. */
export function withSubtitle(title: string, subtitle: string): string {
  const [words, more] = [title, subtitle].map(text => ` ${normalizeTitle(text)} `) as [string, string]
  if (!title || !subtitle || words.endsWith(more)) return title
  if (more.startsWith(words)) return subtitle
  return joinTitles(title, ':', subtitle)
}

/** As people read it. What a chapter inherits is the title of its book. */
export function titleOfEntry(item: BibItem, inherit = false): Titled {
  const [mainTitle, subtitle] = ['Title', 'Subtitle'].map(field =>
    toDisplay(item.stringValueOfField(field, inherit)).trim(),
  ) as [string, string]
  return { title: withSubtitle(mainTitle, subtitle), ...(subtitle && { mainTitle }) }
}
