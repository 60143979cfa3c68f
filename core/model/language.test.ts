/*
 * Splits each row's text at blanks, and `languageCode` must give the row's code, or undefined, for
 * every piece.
 */
import { expect, test } from 'vitest'
import { languageCode } from './language.ts'

test.each([
  ['de', 'German ngerman de de-AT de_CH ger deu'],
  ['en', 'English UKenglish en-US eng'],
  ['he', 'he heb'],
  [undefined, 'x xx new french,german Kauderwelsch'],
])('%s is the language of %s', (code, names) =>
  expect(names.split(' ').map(languageCode)).toEqual(names.split(' ').map(() => code)),
)
