/*
 * Checks that placeholders are filled in one pass and `$&` in a key stays literal.
 */
import { expect, test } from 'vitest'
import { formatCiteCommand } from './citeCommand.ts'

test('the cite command of dragged entries, whatever their keys hold', () => {
  expect(formatCiteCommand('\\cite{%K} 100%% %x %%K', ['a$&b', 'c'])).toBe('\\cite{a$&b,c} 100% %x %K')
})
