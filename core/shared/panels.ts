// The built-in templates of the details and bottom panels, and the presets for a user's own. They are Handlebars
// templates over one entry, or over several selected ones; the page brings their data attributes and `tq-` elements to
// life. Users read and edit these texts, so they are laid out to be read.

import type { PanelFork } from './settings.ts'

/**
 * Double braces escape their value, so a title with '<' in it stays text; triple braces insert
 * previewHtml and notesHtml as they are, so whoever fills the template must hand over finished
 * HTML there. The icon helper has to be registered before rendering, since Handlebars throws on an
 * unknown helper that is given arguments. Its #if counts an empty array as false: an entry with no
 * attachments gets the "No attachments." line, while the Links section vanishes with its heading.
 * Files carry data-open-file and links data-open-url, though both take their value from url.
 */
export const DEFAULT_DETAILS_TEMPLATE = `<div class="tq-view__actions">
  <button class="tq-btn tq-btn--small tq-btn--primary" data-action="edit" title="Edit this publication in a separate window">{{icon "edit"}} Edit…</button>
</div>
<tq-journal-cover doc-id="{{documentId}}" item-id="{{id}}"></tq-journal-cover>
{{#if previewHtml}}<div class="tq-preview">{{{previewHtml}}}</div>{{/if}}
<tq-citation doc-id="{{documentId}}" item-id="{{id}}" cite-style="{{citeStyle}}"></tq-citation>

<h3 class="tq-detail__section">Fields</h3>
<dl class="tq-viewfields">
  <dt>Cite Key</dt><dd class="tq-viewfields__mono">{{citeKey}}</dd>
  <dt>Type</dt><dd>{{type}}</dd>
  {{#each fields}}
  <dt{{#if isInherited}} class="tq-viewfields__inherited"{{/if}}>{{name}}{{#if isInherited}} <span class="tq-field__badge">(inherited)</span>{{/if}}</dt><dd>{{value}}</dd>
  {{/each}}
</dl>

<h3 class="tq-detail__section tq-detail__section--withaction">Annotation</h3>
{{#if notesHtml}}<div class="tq-notes">{{{notesHtml}}}</div>{{else}}<p class="tq-notes__empty">No annotation.</p>{{/if}}

<h3 class="tq-detail__section tq-detail__section--withaction">Attachments</h3>
{{#if attachments}}
<ul class="tq-files">
  {{#each attachments}}
  <li class="tq-file"><button class="tq-file__btn" title="Open {{displayName}}" data-open-file="{{url}}"><span class="tq-file__icon" aria-hidden="true">{{icon "file"}}</span><span class="tq-file__name">{{displayName}}</span></button></li>
  {{/each}}
</ul>
{{else}}<p class="tq-files__empty">No attachments.</p>{{/if}}
{{#if links}}

<h3 class="tq-detail__section">Links</h3>
<ul class="tq-files">
  {{#each links}}
  <li class="tq-file"><button class="tq-file__btn" title="Open {{displayName}}" data-open-url="{{url}}"><span class="tq-file__icon" aria-hidden="true">{{icon "link"}}</span><span class="tq-file__name">{{displayName}}</span></button></li>
  {{/each}}
</ul>
{{/if}}
`

/**
 * Missing and empty notesHtml look the same here: both are false to #if and lead to the line for
 * no annotation.
 */
export const DEFAULT_BOTTOM_TEMPLATE = `<h3 class="tq-detail__section">Annotation — <span class="tq-viewfields__mono">{{citeKey}}</span></h3>
{{#if notesHtml}}<div class="tq-notes tq-notes--wide">{{{notesHtml}}}</div>{{else}}<p class="tq-notes__empty">No annotation for this entry.</p>{{/if}}
`

/**
 * All three panels are rendered at once, and nothing in the markup hides the inactive ones. Each
 * data-tab value must equal the data-tabpanel of its panel, so rename them in pairs. The class
 * tq-tab--active marks the annotation tab as the one to start with.
 */
export const DEFAULT_TABBED_BOTTOM_TEMPLATE = `<div class="tq-tabs">
  <div class="tq-tabs__bar" role="tablist">
    <button class="tq-tab tq-tab--active" role="tab" data-tab="annotation">Annotation</button>
    <button class="tq-tab" role="tab" data-tab="abstract">Abstract</button>
    <button class="tq-tab" role="tab" data-tab="attachments">Attachments</button>
  </div>
  <div class="tq-tab__panel" role="tabpanel" data-tabpanel="annotation">
    {{#if notesHtml}}<div class="tq-notes tq-notes--wide">{{{notesHtml}}}</div>{{else}}<p class="tq-notes__empty">No annotation for this entry.</p>{{/if}}
  </div>
  <div class="tq-tab__panel" role="tabpanel" data-tabpanel="abstract">
    {{#if abstractHtml}}<div class="tq-notes tq-notes--wide">{{{abstractHtml}}}</div>{{else}}<p class="tq-notes__empty">No abstract for this entry.</p>{{/if}}
  </div>
  <div class="tq-tab__panel" role="tabpanel" data-tabpanel="attachments">
    {{#if attachments}}
    <div class="tq-thumbs">
      {{#each attachments}}
      <figure class="tq-thumb" data-thumb data-file="{{url}}" title="Double-click to open {{displayName}}">
        <div class="tq-thumb__img">{{icon "file"}}</div>
        <figcaption class="tq-thumb__name">{{displayName}}</figcaption>
      </figure>
      {{/each}}
    </div>
    {{else}}<p class="tq-files__empty">No attachments for this entry.</p>{{/if}}
  </div>
</div>
`

/** The panel of several selected entries: `modifier` of its block, and what it shows of each entry. */
const multiTemplate = (modifier: string, ofEntry: string) => `<div class="tq-multi${modifier}">
  <div class="tq-multi__sticky tq-multi__head">Multiple entries selected <span class="tq-multi__count">{{count}}</span></div>
  <ul class="tq-multi__list">
    {{#each items}}
    <li class="tq-multi__item" data-item="{{id}}">
      <div class="tq-multi__key">{{citeKey}}</div>
      ${ofEntry}
    </li>
    {{/each}}
    {{#if moreCount}}<li class="tq-multi__more">+{{moreCount}} more not shown</li>{{/if}}
  </ul>
</div>
`

/**
 * The second argument lands inside the #each over items, so previewHtml is looked up on each entry
 * and not on the whole selection. The counts come ready-made from the context: with count 53 and
 * moreCount 3 the panel ends in "+3 more not shown", and with moreCount 0 that line is left out,
 * as #if takes 0 for false.
 */
export const DEFAULT_MULTI_DETAILS_TEMPLATE = multiTemplate(
  '',
  '{{#if previewHtml}}<div class="tq-preview tq-preview--multi">{{{previewHtml}}}</div>{{else}}<p class="tq-multi__bare">No preview.</p>{{/if}}',
)

/**
 * The modifier is joined straight onto "tq-multi", so its leading space is needed to give two
 * classes, "tq-multi tq-multi--bottom".
 */
export const DEFAULT_MULTI_BOTTOM_TEMPLATE = multiTemplate(
  ' tq-multi--bottom',
  '{{#if notesHtml}}<div class="tq-notes tq-notes--wide">{{{notesHtml}}}</div>{{else}}<p class="tq-multi__bare">No annotation.</p>{{/if}}',
)

/**
 * Title, authors, venue, year and the lists each have their own #if, so a sparse entry leaves no
 * empty elements behind; type and cite key are shown regardless. The notes sit outside the card's
 * body as a sibling, and without them there is no substitute text.
 */
const HORIZONTAL_CARD = `<div class="tq-hcard">
  <tq-journal-cover doc-id="{{documentId}}" item-id="{{id}}"></tq-journal-cover>
  <div class="tq-hcard__body">
    <div class="tq-hcard__type">{{type}}</div>
    {{#if title}}<h2 class="tq-hcard__title">{{title}}</h2>{{/if}}
    {{#if authors}}<p class="tq-hcard__authors">{{authors}}</p>{{/if}}
    <p class="tq-hcard__meta">
      {{#if venue}}<span>{{venue}}</span>{{/if}}
      {{#if year}}<span>{{year}}</span>{{/if}}
      <span class="tq-viewfields__mono">{{citeKey}}</span>
    </p>
    <tq-citation doc-id="{{documentId}}" item-id="{{id}}" cite-style="{{citeStyle}}"></tq-citation>
    {{#if attachments}}
    <div class="tq-hcard__links">
      {{#each attachments}}
      <button class="tq-chip" data-open-file="{{url}}">{{icon "file"}} {{displayName}}</button>
      {{/each}}
    </div>
    {{/if}}
    {{#if links}}
    <div class="tq-hcard__links">
      {{#each links}}
      <button class="tq-chip" data-open-url="{{url}}">{{icon "link"}} {{displayName}}</button>
      {{/each}}
    </div>
    {{/if}}
  </div>
  {{#if notesHtml}}<div class="tq-hcard__notes">{{{notesHtml}}}</div>{{/if}}
</div>
`

/**
 * The separating dots belong to the #if blocks of venue and year, so none is left dangling:
 * without a venue the line reads "article · 2001 · Key", without either "article · Key".
 */
const COMPACT = `<div class="tq-compact">
  {{#if title}}<h2 class="tq-compact__title">{{title}}</h2>{{/if}}
  {{#if authors}}<p class="tq-compact__authors">{{authors}}</p>{{/if}}
  <p class="tq-compact__meta">{{type}}{{#if venue}} · {{venue}}{{/if}}{{#if year}} · {{year}}{{/if}} · <span class="tq-viewfields__mono">{{citeKey}}</span></p>
  <tq-citation doc-id="{{documentId}}" item-id="{{id}}" cite-style="{{citeStyle}}"></tq-citation>
  {{#if attachments}}
  <div class="tq-compact__files">
    {{#each attachments}}
    <button class="tq-chip" data-open-file="{{url}}">{{icon "file"}} {{displayName}}</button>
    {{/each}}
  </div>
  {{/if}}
  <div class="tq-compact__actions">
    <button class="tq-btn tq-btn--small tq-btn--primary" data-action="edit" title="Edit this publication in a separate window">{{icon "edit"}} Edit…</button>
  </div>
</div>
`

/**
 * The year is nested in the authors' block and so appears only together with them. Below that, the
 * first that is there wins: the notes, then the preview, then the line saying there is neither.
 * The chained else shares the one closing tag.
 */
const READING = `<article class="tq-reading">
  {{#if title}}<h1 class="tq-reading__title">{{title}}</h1>{{/if}}
  {{#if authors}}<p class="tq-reading__by">{{authors}}{{#if year}} · {{year}}{{/if}}</p>{{/if}}
  {{#if notesHtml}}<div class="tq-notes tq-notes--wide">{{{notesHtml}}}</div>
  {{else if previewHtml}}<div class="tq-preview">{{{previewHtml}}}</div>
  {{else}}<p class="tq-notes__empty">No annotation or abstract for this entry.</p>{{/if}}
</article>
`

/**
 * A ready-made template together with the panels it suits.
 */
export interface PanelPreset {
  name: string
  /** The panels that offer it. */
  for: 'details' | 'bottom' | 'both'
  /**
   * Handlebars source, not yet compiled.
   */
  body: string
}

/**
 * The tests take these bodies by position, so a change of order has to be made there too.
 */
export const PANEL_PRESETS: readonly PanelPreset[] = [
  { name: 'Horizontal card (wide)', for: 'bottom', body: HORIZONTAL_CARD },
  { name: 'Compact summary', for: 'both', body: COMPACT },
  { name: 'Reading view', for: 'bottom', body: READING },
]

/**
 * The built-in template for a panel showing a single entry; the tabbed and the multiple-selection
 * ones are not reached from here.
 */
export function defaultPanelBody(which: 'details' | 'bottom'): string {
  return which === 'bottom' ? DEFAULT_BOTTOM_TEMPLATE : DEFAULT_DETAILS_TEMPLATE
}

/** The template of the fork in use; none when the built-in panel is to be shown. */
export function resolveActivePanelBody(forks: readonly PanelFork[], activeName?: string): string | undefined {
  // An empty name counts as no choice, so a fork named '' can't be selected.
  if (!activeName) return undefined
  // The match is exact, case included, and the first of several forks with the same name wins. An
  // empty body becomes undefined, so the caller needs to test for one value only before using the
  // built-in panel.
  return forks.find(({ name }) => name === activeName)?.body || undefined
}

/** The name itself, or the first of "name 2", "name 3" … that no fork has. */
export function uniqueForkName(name: string, forks: readonly PanelFork[]): string {
  // Names are compared exactly, as in resolveActivePanelBody, so "custom" doesn't block "Custom".
  const taken = new Set(forks.map(fork => fork.name))
  let free = name
  // Each try starts from the original name, not from the last candidate: with "Custom" and "Custom
  // 2" taken, it goes on to "Custom 3", not "Custom 2 3". Gaps are filled, so with "Custom" and
  // "Custom 3" taken the result is "Custom 2". The list is finite, so the loop ends.
  for (let number = 2; taken.has(free); number++) free = `${name} ${number}`
  return free
}
