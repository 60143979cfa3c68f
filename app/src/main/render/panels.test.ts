/*
 * Renders panel templates for one parsed entry and expects either HTML or an error message as the
 * result, never an exception.
 */
import { expect, test } from 'vitest'
import { parse } from '#core/bibtex/read.ts'
import { DEFAULT_SETTINGS } from '#core/shared/settings.ts'
import { createState } from '../store/state.ts'
import { detailFor } from '../store/views.ts'
import { renderPanelPreview } from './panels.ts'

test('a template that never ends is given up', () => {
  const state = createState(parse('@misc{a, title = {A}, year = 1, note = {B}}'), 'doc-0')
  const detail = detailFor(state, { docs: new Map(), settings: DEFAULT_SETTINGS }, state.library.items[0]!)
  const preview = (body: string) => renderPanelPreview(detail, 'doc-0', 'apa', body)
  expect(preview('{{title}}')).toEqual({ html: 'A' })
  // Loops within each other multiply: over three fields, thirty of them make 3^30 rounds, about
  // 200 million million.
  const endless = `${'{{#each @root.fields}}'.repeat(30)}x${'{{/each}}'.repeat(30)}`
  expect(preview(endless)).toEqual({ error: 'The template takes too long.' })
})
