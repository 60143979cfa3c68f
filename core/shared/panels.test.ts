/*
 * Renders the built-in templates and presets with Handlebars and compares the text that is left
 * without markup, then checks how a user's own panel is looked up and named. Each row of the table
 * goes through render, which compiles a template and fills it from a context. The contexts bare
 * and full give an entry with almost nothing and one with most parts.
 */
import Handlebars from 'handlebars'
import { expect, test } from 'vitest'
import * as panels from './panels.ts'

/**
 * An instance of its own keeps the icon helper off the shared Handlebars object.
 */
const templates = Handlebars.create()
templates.registerHelper('icon', (name: string) => `[${name}]`)

/**
 * Tags are stripped after filling, so an escaped title keeps its '&lt;b&gt;' in the result, while
 * one inserted raw would lose it.
 */
const render = (body: string, context: object) =>
  templates
    .compile(body, { strict: false })(context)
    .replace(/<[^>]+>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()

const bare = { documentId: 'doc-1', id: 'i1', citeKey: 'Key', type: 'article', citeStyle: 'apa', fields: [] }
const file = { kind: 'file', displayName: '<a>.pdf', url: '/x/<a>.pdf' }
const full = {
  ...bare,
  title: 'T <b>',
  authors: 'A',
  year: '2001',
  fields: [{ name: 'Title', value: 'T <b>', isInherited: true }],
  notesHtml: '<p>note</p>',
  attachments: [file],
  links: [{ kind: 'url', displayName: 'example.org', url: 'https://example.org' }],
}
/**
 * Taken by position: reordering PANEL_PRESETS would pair the rows below with the wrong templates.
 */
const [card, compact, reading] = panels.PANEL_PRESETS.map(({ body }) => body) as [string, string, string]

test.each([
  ['details', panels.DEFAULT_DETAILS_TEMPLATE, bare, 'No annotation. Attachments No attachments.'],
  [
    'details',
    panels.DEFAULT_DETAILS_TEMPLATE,
    full,
    'Title (inherited) T &lt;b&gt; Annotation note Attachments [file]',
  ],
  ['details', panels.DEFAULT_DETAILS_TEMPLATE, full, 'Links [link] example.org'],
  ['bottom', panels.DEFAULT_BOTTOM_TEMPLATE, bare, 'Annotation — Key No annotation for this entry.'],
  ['tabbed', panels.DEFAULT_TABBED_BOTTOM_TEMPLATE, full, 'note No abstract for this entry. [file] &lt;a&gt;.pdf'],
  [
    'multi',
    panels.DEFAULT_MULTI_DETAILS_TEMPLATE,
    { count: 53, items: [bare], moreCount: 3 },
    'selected 53 Key No preview. +3 more',
  ],
  [
    'multi bottom',
    panels.DEFAULT_MULTI_BOTTOM_TEMPLATE,
    { count: 2, items: [full], moreCount: 0 },
    'selected 2 Key note',
  ],
  ['card', card, full, 'article T &lt;b&gt; A 2001 Key [file] &lt;a&gt;.pdf [link] example.org note'],
  ['compact', compact, full, 'T &lt;b&gt; A article · 2001 · Key [file] &lt;a&gt;.pdf [edit] Edit…'],
  ['reading', reading, full, 'T &lt;b&gt; A · 2001 note'],
  ['reading', reading, { ...bare, previewHtml: '<i>card</i>' }, 'card'],
])('the %s template shows what an entry has', (_name, body, context, shown) => {
  expect(render(body, context)).toContain(shown)
})

test('the fork in use is found by its exact name; an empty one means the built-in panel', () => {
  const forks = [
    { name: 'Custom', body: 'one' },
    { name: 'Custom 2', body: '' },
  ]
  // 'custom' differs in case and 'Custom 2' has an empty body, so both give undefined.
  const bodies = ['Custom', 'custom', 'Custom 2', undefined].map(name => panels.resolveActivePanelBody(forks, name))
  expect(bodies).toEqual(['one', undefined, undefined, undefined])
  expect(panels.uniqueForkName('Custom', forks)).toBe('Custom 3')
})
