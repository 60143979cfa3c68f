/*
 * Checks the answer, the errors and the time limit of templates that a worker thread fills in.
 */
import { expect, test } from 'vitest'
import { fillTemplate } from './template.ts'

const context = { title: 'Works', count: 20, entries: Array.from({ length: 20 }, () => ({}) as never) }

test('a template is filled in, tells what is wrong with it, and is given up when it takes too long', async () => {
  // Nine loops over 20 entries, one inside the other, make 20^9 or 512 billion turns, far too many
  // for a second.
  const endless = `${'{{#each @root.entries}}'.repeat(9)}${'{{/each}}'.repeat(9)}`
  await expect(fillTemplate(endless, context, 1000)).rejects.toThrow('Template error: No answer after 1 s.')
  await expect(fillTemplate('{{#if}}', context, 60_000)).rejects.toThrow('Template error: ')
  expect(await fillTemplate('{{title}}: {{count}}', context, 60_000)).toBe('Works: 20')
})
