// The HTML of the panels beside and below the table, made from templates: the built-in ones or the user's own. Templates
// see plain records only, and windows receive the finished HTML.

import Handlebars from 'handlebars'
import { yearOfDate } from '#core/model/biblatex.ts'
import type { FileRef, ItemDetail, MultiPanelReply } from '#core/shared/contract.ts'
import {
  DEFAULT_BOTTOM_TEMPLATE,
  DEFAULT_DETAILS_TEMPLATE,
  DEFAULT_MULTI_BOTTOM_TEMPLATE,
  DEFAULT_MULTI_DETAILS_TEMPLATE,
  DEFAULT_TABBED_BOTTOM_TEMPLATE,
} from '#core/shared/panels.ts'
import { panelIconSvg } from './icons.ts'
import { inTime } from './inTime.ts'

/** What a panel's template sees of one entry. */
export interface DetailContext extends Omit<ItemDetail, 'files' | 'notesRaw'> {
  documentId: string
  citeStyle: string
  attachments: FileRef[]
  links: FileRef[]
  title: string
  authors: string
  year: string
  venue: string
  doi: string
}

export interface MultiPanelContext {
  count: number
  /** Entries that the list leaves out. */
  moreCount: number
  items: Pick<ItemDetail, 'id' | 'citeKey' | 'previewHtml' | 'notesHtml'>[]
}

// ---- The template engine, with the functions that every template may call

const engine = Handlebars.create()

engine.registerHelper('eq', (a: unknown, b: unknown) => a === b)
engine.registerHelper('icon', (name: unknown) => new engine.SafeString(panelIconSvg(String(name))))
engine.registerHelper('join', (list: unknown, separator: unknown) =>
  Array.isArray(list) ? list.join(typeof separator === 'string' ? separator : ', ') : '',
)
engine.registerHelper('field', function (this: { fields?: Record<string, string> }, name: unknown) {
  if (typeof name !== 'string' || !this.fields) return ''
  const key = Object.keys(this.fields).find(field => field.toLowerCase() === name.toLowerCase())
  return key === undefined ? '' : this.fields[key]
})

/** Compiles a template's text; only text is ever taken, never a parsed template. */
export const compileTemplate = (body: string): ((context: object) => string) => engine.compile(String(body))

const compiled = new Map<string, (context: object) => string>()

const BUILT_IN = new Set([
  DEFAULT_BOTTOM_TEMPLATE,
  DEFAULT_DETAILS_TEMPLATE,
  DEFAULT_MULTI_BOTTOM_TEMPLATE,
  DEFAULT_MULTI_DETAILS_TEMPLATE,
  DEFAULT_TABBED_BOTTOM_TEMPLATE,
])
/** A user's template with lists inside lists may take for ever. Watching over it takes longer than most templates. */
const LIMIT_MS = 500

function renderCached(body: string, context: object): string {
  const template = compiled.get(body) ?? compileTemplate(body)
  compiled.set(body, template)
  const render = () => template(context)
  return BUILT_IN.has(body) ? render() : inTime(render, LIMIT_MS, 'The template takes too long.')
}

/** Nothing when the template fails: the rest of the detail is still shown. */
function renderOrNothing(body: string, context: object): string | undefined {
  try {
    return renderCached(body, context)
  } catch {
    return undefined
  }
}

// ---- Panels

function buildDetailContext(detail: ItemDetail, documentId: string, citeStyle: string): DetailContext {
  const { files, notesRaw: _, ...rest } = detail
  const value = (...names: string[]) => {
    for (const name of names) {
      const found = detail.fields.find(field => field.name.toLowerCase() === name)?.value
      if (found) return found
    }
    return ''
  }
  return {
    ...rest,
    documentId,
    citeStyle,
    attachments: files.filter(({ kind }) => kind === 'file'),
    links: files.filter(({ kind }) => kind === 'url'),
    title: value('title'),
    authors: value('author', 'editor'),
    year: value('year') || yearOfDate(value('date')),
    venue: value('journal', 'journaltitle', 'booktitle'),
    doi: value('doi'),
  }
}

/** The three panels of one entry; a user's template that is empty or missing leaves the built-in one. */
export function renderPanels(
  detail: ItemDetail,
  documentId: string,
  citeStyle: string,
  templates: { details: string | undefined; bottom: string | undefined },
): Pick<ItemDetail, 'detailsPanelHtml' | 'bottomPanelHtml' | 'bottomPanelTabbedHtml'> {
  const context = buildDetailContext(detail, documentId, citeStyle)
  return {
    detailsPanelHtml: renderOrNothing(templates.details || DEFAULT_DETAILS_TEMPLATE, context),
    bottomPanelHtml: renderOrNothing(templates.bottom || DEFAULT_BOTTOM_TEMPLATE, context),
    bottomPanelTabbedHtml: renderOrNothing(DEFAULT_TABBED_BOTTOM_TEMPLATE, context),
  }
}

export function renderPanelPreview(
  detail: ItemDetail,
  documentId: string,
  citeStyle: string,
  body: string,
): { html: string } | { error: string } {
  try {
    return { html: renderCached(body, buildDetailContext(detail, documentId, citeStyle)) }
  } catch (failure) {
    return { error: (failure as Error).message }
  }
}

export const renderMultiPanels = (context: MultiPanelContext): Omit<MultiPanelReply, 'count'> => ({
  detailsHtml: renderOrNothing(DEFAULT_MULTI_DETAILS_TEMPLATE, context),
  bottomHtml: renderOrNothing(DEFAULT_MULTI_BOTTOM_TEMPLATE, context),
})
