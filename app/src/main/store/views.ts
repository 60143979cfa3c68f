// What windows see of entries: a row of the table, and the detail of one entry with its preview card and panels.

import { TMRL_FILE_RE } from '#core/bibtex/attachment.ts'
import { complexValueToBibTeX, isComplex } from '#core/model/values.ts'
import { COLOR_FIELD, colorFieldToHex } from '#core/model/colors.ts'
import type { BibItem } from '#core/model/item.ts'
import { fieldKindOf } from '#core/model/fieldKind.ts'
import { fieldKey, sharedTypeManager } from '#core/model/types.ts'
import type { EditOutcome, FieldView, ItemDetail, PublicationRow } from '#core/shared/contract.ts'
import { resolveActivePanelBody } from '#core/shared/panels.ts'
import { splitKeywords } from '#core/groups/groups.ts'
import { fieldDisplayValue, shownText } from './fields.ts'
import { itemFiles } from './entryFiles.ts'
import { linkedFiles } from './linkedFiles.ts'
import { escapeHtml } from '../render/html.ts'
import { panelIconSvg } from '../render/icons.ts'
import { renderMarkdown } from '../render/notes.ts'
import { notesHtmlOf } from './noteCitations.ts'
import {
  ABSTRACT_COMPRESSED_FIELD,
  ABSTRACT_FIELD,
  ANNOTATION_FIELD,
  COMPRESSED_FIELD,
  readAbstract,
  readAnnotation,
} from './noteFields.ts'
import { renderPanels } from '../render/panels.ts'
import { t } from '../texts.ts'
import { perEntry, type DocumentState, type StoreContext } from './state.ts'

/**
 * The text as the library holds it, the parent's if the entry has none. Links need this exact
 * text, not the one that `shownText` makes for reading.
 */
const stored = (item: BibItem, field: string): string => item.stringValueOfField(field, true).trim()

// ---- Rows

/** "A", "A and B", "A, B and C et al."; the editors stand in for missing authors. */
export function formatAuthorsDisplay(item: BibItem): string {
  const own = item.parsedAuthorField('Author', true)
  // The names and the "et al." come from the same field. Authors without a single name give way to
  // the editors altogether.
  const { authors, hasOthers } = own.authors.length ? own : item.parsedAuthorField('Editor', true)
  const names = authors.map(person => person.displayName)
  // Takes the last name off, so `names` then holds only those before it: A, B, C gives "A, B" and
  // "C". A single name leaves it empty and stands alone.
  const last = names.pop()
  const line = names.length ? `${names.join(', ')} and ${last}` : (last ?? '')
  // Without names the line would begin with a space, hence the trim.
  return hasOthers ? `${line} et al.`.trim() : line
}

/**
 * Adds up three ways to hold a file, in the entry's own fields only: each managed field counts as
 * one whatever is in it, `File` may list several, and `Local-Url` counts once if it is not blank.
 */
function attachmentCountOf(item: BibItem): number {
  const managed = item.fieldNames().filter(name => TMRL_FILE_RE.test(name)).length
  const linked = linkedFiles(item.stringValueOfField('File')).length
  return managed + linked + (item.stringValueOfField('Local-Url').trim() ? 1 : 0)
}

/** 1 read, -1 unread, 0 not said. */
function readStateOf(item: BibItem): number {
  // Any other text than the four listed counts as unread, so "maybe" gives -1.
  const text = item.stringValueOfField('Read').trim().toLowerCase()
  return text === '' ? 0 : ['yes', 'true', '1', 'on'].includes(text) ? 1 : -1
}

/**
 * Title, year and authors may come from the crossref parent; the marks tell of the entry's own
 * fields.
 */
export function toPublicationRow(item: BibItem): PublicationRow {
  // Takes the leading whole number: "3.9" gives 3, and text without one gives 0. The row then
  // holds it between 0 and 5, so 7 becomes 5.
  const rating = Number.parseInt(item.stringValueOfField('Rating'), 10) || 0
  const color = colorFieldToHex(item.stringValueOfField(COLOR_FIELD))
  return {
    id: item.id,
    citeKey: item.citeKey,
    type: item.type,
    authorsDisplay: formatAuthorsDisplay(item),
    title: shownText(item, 'Title'),
    year: shownText(item, 'Year'),
    hasKeywords: item.stringValueOfField('Keywords').trim() !== '',
    hasAnnotation: readAnnotation(item).trim() !== '',
    attachmentCount: attachmentCountOf(item),
    read: readStateOf(item),
    rating: Math.min(5, Math.max(0, rating)),
    ...(color && { color }),
  }
}

const rowOf = perEntry(toPublicationRow)
/**
 * A record that `publicationRow` fills in place. It does not compare the basic row inside, so this
 * has to be renewed at the same changes as `rowOf`.
 */
const extendedRow = perEntry((): { fields: string; row?: PublicationRow } => ({ fields: '' }))

/** The entry's row, with the texts of the extra columns that are asked for; the same record until something changes. */
export function publicationRow(state: DocumentState, item: BibItem, extraFields: string[] = []): PublicationRow {
  const row = rowOf(state, item)
  if (!extraFields.length) return row
  const last = extendedRow(state, item)
  // Only the last set of columns is kept, and its order counts: asking by turns for A, B and B, A
  // builds the row anew each time.
  const fields = extraFields.join('\n')
  if (!last.row || last.fields !== fields) {
    last.fields = fields
    // A copy, as the basic row is shared with callers that ask for no extra columns.
    last.row = { ...row, extra: Object.fromEntries(extraFields.map(field => [field, shownText(item, field)])) }
  }
  return last.row
}

// ---- Detail

/** The entry's own value as an editor shows it: a macro by its name. */
function rawFieldText(item: BibItem, name: string): string {
  // For `month = jan` this gives `jan`, where the shown value is "January". Braces stay, and a
  // missing field gives an empty text.
  const value = item.rawValueOfField(name)
  return value === undefined || typeof value === 'string' ? (value ?? '') : complexValueToBibTeX(value)
}

const HIDDEN = new Set([ANNOTATION_FIELD, COMPRESSED_FIELD, COLOR_FIELD].map(name => name.toLowerCase()))
const ABSTRACTS = [ABSTRACT_FIELD, ABSTRACT_COMPRESSED_FIELD].map(name => name.toLowerCase())

/**
 * The entry's own fields, then those that it inherits, each in the order of the type and then in their own: a file that
 * was written lists them by the alphabet. The abstract is one line, whatever its form.
 */
function fieldViews(item: BibItem): FieldView[] {
  const required = new Set(sharedTypeManager.requiredFieldsForType(item.type).map(fieldKey))
  // Required fields come first, then the optional ones; this order is what `place` looks up.
  const ofType = [...required, ...sharedTypeManager.optionalFieldsForType(item.type).map(fieldKey)]
  const place = (name: string) => {
    const index = ofType.indexOf(fieldKey(name))
    // Fields that the type does not know share the place after all others. The sort is stable, so
    // they keep their own order.
    return index < 0 ? ofType.length : index
  }
  const views: FieldView[] = []
  const listed = new Set<string>()
  const add = (name: string, value: string, rawValue: string, isInherited: boolean) => {
    const isComposed = isComplex(item.rawValueOfField(name) ?? '')
    const view = {
      name,
      value: fieldDisplayValue(name, value),
      rawValue,
      isInherited,
      ...(isComposed && { isComposed }),
    }
    views.push({ ...view, kind: fieldKindOf(name), required: required.has(name.toLowerCase()) })
  }
  const addFrom = (source: BibItem, isInherited: boolean) => {
    for (const name of source.fieldNames().sort((a, b) => place(a) - place(b))) {
      const key = name.toLowerCase()
      // An own field keeps out the parent's even when it is empty. The parent's other fields pass
      // only if the entry does inherit them.
      if (listed.has(key) || (isInherited && !item.isFieldInherited(name))) continue
      listed.add(key)
      if (HIDDEN.has(key) || TMRL_FILE_RE.test(name)) continue
      if (!ABSTRACTS.includes(key)) {
        add(name, item.stringValueOfField(name, isInherited), rawFieldText(source, name), isInherited)
        continue
      }
      // Whichever form comes first stands for both, so the other makes no second line and an own
      // abstract keeps out the parent's.
      for (const form of ABSTRACTS) listed.add(form)
      const abstract = readAbstract(item, isInherited)
      // An own abstract gets its line even when empty, an inherited one only if it has text.
      if (abstract || !isInherited) add(ABSTRACT_FIELD, abstract, abstract, isInherited)
    }
  }
  // Own fields must go first: `listed` then holds what the parent may no longer add.
  addFrom(item, false)
  const parent = item.crossrefParent()
  if (parent) addFrom(parent, true)
  return views
}

/** The card of an entry; nothing when there is nothing to show on it. Its data attributes name what a click does. */
export function buildPreviewHtml(item: BibItem, fileCount: number): string | undefined {
  const title = shownText(item, 'Title')
  const authors = formatAuthorsDisplay(item)
  const journal = shownText(item, 'Journal') || shownText(item, 'Booktitle')
  const year = shownText(item, 'Year')
  // Only these four decide. An entry with just a link, a file or an abstract gets no card.
  if (!title && !authors && !journal && !year) return undefined

  // `content` is HTML already, so callers escape it. Empty content gives an empty text, which
  // leaves no empty element in the card.
  const element = (name: string, className: string, content: string) =>
    content && `<${name} class="tq-card__${className}">${content}</${name}>`
  // Empty parts are dropped before the separators are put between them, so none stands at an end.
  const venue = [
    journal && `<span class="tq-card__journal">${escapeHtml(journal)}</span>`,
    ...Object.entries({ vol: 'Volume', pp: 'Pages' }).map(([label, field]) => {
      const text = shownText(item, field)
      return text && `<span>${label}.&nbsp;${escapeHtml(text)}</span>`
    }),
    year && `<span class="tq-card__year">${escapeHtml(year)}</span>`,
  ].filter(Boolean)

  // `action` and `label` go in as they are; callers escape what comes from the entry.
  const chip = (kind: string, action: string, label: string) =>
    `<button type="button" class="tq-chip tq-chip--${kind}" ${action}>${label}</button>`
  const opens = (url: string) => `data-open-url="${escapeHtml(url)}"`
  const doi = stored(item, 'Doi')
  const url = stored(item, 'Url')
  const files = t(fileCount === 1 ? 'detail.fileChip' : 'detail.fileChipPlural', { count: fileCount })
  const chips = [
    doi && chip('doi', opens(doi), `DOI ${escapeHtml(doi)}`),
    url && chip('url', opens(url), 'URL'),
    fileCount > 0 && chip('files', 'data-open-files="1"', `${panelIconSvg('paperclip')} ${escapeHtml(files)}`),
  ].filter(Boolean)

  // Includes inherited keywords, unlike the mark in the row.
  const keywords = splitKeywords(item.stringValueOfField('Keywords', true))
  const tags = keywords.map(keyword => `<span class="tq-tag">${escapeHtml(keyword)}</span>`)
  return [
    `<article class="tq-card" data-type="${escapeHtml(item.type)}">`,
    element('div', 'type', escapeHtml(item.type)),
    element('h1', 'title', escapeHtml(title)),
    element('p', 'authors', escapeHtml(authors)),
    element('p', 'venue', venue.join('<span class="tq-card__sep">·</span>')),
    element('div', 'chips', chips.join('')),
    element('div', 'tags', tags.join('')),
    element('div', 'abstract', renderMarkdown(readAbstract(item))),
    `<p class="tq-card__citekey">${escapeHtml(item.citeKey)}</p>`,
    '</article>',
  ].join('')
}

/** Everything a window shows of the entry, its panels included. */
export function detailFor(state: DocumentState, { settings }: StoreContext, item: BibItem): ItemDetail {
  const files = itemFiles(item, state.library, state.path)
  const notesRaw = readAnnotation(item)
  const abstractRaw = readAbstract(item)
  // Files of other kinds are listed in the detail but not counted on the card.
  const previewHtml = buildPreviewHtml(item, files.filter(({ kind }) => kind === 'file').length)
  const detail: ItemDetail = {
    id: item.id,
    citeKey: item.citeKey,
    type: item.type,
    fields: fieldViews(item),
    files,
    ...(previewHtml && { previewHtml }),
    notesRaw,
    ...notesHtmlOf(state, settings, item, notesRaw),
    abstractRaw,
    abstractHtml: renderMarkdown(abstractRaw),
  }
  // The index only narrows the search: the exact comparison decides, and the entry itself is among
  // those found.
  const isTaken = state.upkeep.byCiteKey
    .get(item.citeKey)
    .some(other => other !== item && other.citeKey === item.citeKey)
  return {
    ...detail,
    ...(isTaken && { citeKeyTaken: true }),
    ...renderPanels(detail, state.documentId, settings.defaultCiteStyle, {
      details: resolveActivePanelBody(settings.detailsForks, settings.activeDetailsFork),
      bottom: resolveActivePanelBody(settings.bottomForks, settings.activeBottomFork),
    }),
  }
}

/** The answer of every command that may have changed one entry. */
export function outcomeFor(state: DocumentState, context: StoreContext, item: BibItem): EditOutcome {
  // Reads the state as it is now, so it has to be called after the change.
  return { dirty: state.dirty, affectedItemId: item.id, detail: detailFor(state, context, item) }
}
