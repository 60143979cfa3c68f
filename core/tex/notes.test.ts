/*
 * Checks that a huge note comes back unchanged from escaping and unescaping, in time.
 */
import { expect, test } from 'vitest'
import { escapeNote, unescapeNote } from './notes.ts'

test('thousands of backslashes do not hold a note up', { timeout: 5000 }, () => {
  const note = `${'\\'.repeat(200_000)}, 5%`
  expect(unescapeNote(escapeNote(note)) === note).toBe(true)
})
