// What every source of publications makes of its answer: a summary for people and fields for BibTeX.

import { decodeHTML } from 'entities'
import { sharedTypeManager } from '#core/model/types.ts'
import type { OnlineResult } from '#core/shared/contract.ts'
import { child, listed, type XmlNode } from '#core/shared/xml.ts'
import { toDisplay } from '#core/tex/display.ts'
import { formulasAsText } from '#core/tex/formulas.ts'
import { escapePrices, rewriteAroundMaths } from '#core/tex/maths.ts'
import { collapseWhitespace } from '#core/tex/whitespace.ts'
import { joinNames } from '../../store/foreignNames.ts'

interface Found {
  title: string
  /** As BibTeX reads them, one name each. */
  authors: string[]
  /** As people read them; absent when that is the same but for TeX. */
  authorsShown?: string[]
  year: string
  /** The journal of an article, or the book that anything else is part of. */
  venue?: string
  doi?: string
  url?: string
  /** Further fields, in the order in which they are written. */
  more?: Record<string, string>
}

export function makeResult(source: OnlineResult['source'], entryType: string, found: Found): OnlineResult {
  const { title, authors, authorsShown = authors.map(toDisplay), year, venue, doi, url, more = {} } = found
  const fields = {
    Author: joinNames(authors.filter(Boolean)),
    Title: title,
    Year: year,
    [entryType === 'article' ? 'Journal' : 'Booktitle']: venue ?? '',
    Doi: doi ?? '',
    Url: url ?? '',
  }
  return {
    source,
    entryType,
    title: formulasAsText(title),
    authorsDisplay: authorsShown.filter(Boolean).join(', '),
    year,
    ...(venue && { venue }),
    ...(doi && { doi }),
    ...(url && { url }),
    fields: Object.fromEntries(
      [...Object.entries(fields), ...Object.entries(more)].flatMap(([name, text]) =>
        text ? [[name, stored(source, name, text)]] : [],
      ),
    ),
  }
}

/** A text as its field holds it. Addresses are no TeX, and what arXiv says is TeX already. */
function stored(source: OnlineResult['source'], name: string, text: string): string {
  if (sharedTypeManager.isURLField(name)) return text
  const priced = escapePrices(text)
  return source === 'arxiv' || !sharedTypeManager.shouldTeXifyField(name) ? priced : keepTildes(priced)
}

/** TeX prints a blank for "~". In formulas it is meant so. */
const keepTildes = (text: string): string =>
  rewriteAroundMaths(text, /\\[^]?|[$~]/g, token => (token === '~' ? '{\\textasciitilde}' : undefined))

/** Of what stands above the line, only this would read as something else: 10⁵ is not 105. */
const POWER = /(?<=\d)<sup>\s*([-−–]|&minus;)?\s*(\d+)\s*<\/sup>/gi

/** The text of a title or name that a service gives as HTML. */
export function textOfHtml(html: string): string {
  const withPowers = html.replace(POWER, (_, minus, power: string) => `$^{${minus ? '-' : ''}${power}}$`)
  return collapseWhitespace(decodeHTML(withPowers.replace(/<\/?[a-z][^<>]*>/gi, '')))
}

/** Reads JSON as XML is read: any member may be missing, and one thing stand where others have a list. */
export function readJson(text: string): XmlNode {
  const answer = JSON.parse(text, (_, value: unknown) => value ?? undefined) as XmlNode
  if (typeof answer !== 'object' || Array.isArray(answer)) throw new Error('The answer holds no data.')
  return answer
}

/** The first text at the end of a path of names; empty without one. */
export function textAt(node: XmlNode, ...path: string[]): string {
  const [first] = listed(child(node, ...path))
  return typeof first === 'string' || typeof first === 'number' ? String(first) : ''
}

export const htmlAt = (node: XmlNode, ...path: string[]): string => textOfHtml(textAt(node, ...path))

/** A DOI with the address that leads to the work. */
export const resolvable = (doi: string) => (doi ? { doi, url: `https://doi.org/${doi}` } : {})
