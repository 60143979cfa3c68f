/*
 * Pins down how a BibTeX person field becomes people: splitting the list, cutting a name into
 * parts, deriving its written forms and deciding whether two names mean one person. Tables feed
 * literal text through the parser and compare the result with written-out text, so a row documents
 * a rule of the syntax by example. Backslashes are doubled in the literals: `\\"o` reaches the
 * parser as `\"o`.
 */
import { describe, expect, test } from 'vitest'
import { authorsEquivalent, makeAuthor, parseAuthorField, parseName, splitNameList } from './person.ts'

describe('lists of names', () => {
  // A doubled `and` leaves an empty piece, which is dropped, while an `and` at the very end has no
  // blank after it and stays part of the name.
  test.each([
    ['', []],
    [' \n ', []],
    ['A B AND C, D\n\tand  and E', ['A B', 'C, D', 'E']],
    ['{Barnes and Noble} and Anderson and', ['{Barnes and Noble}', 'Anderson and']],
    ['A {B and C', ['A {B and C']],
    ['A and Others and B', ['A', 'others', 'B']],
  ])('%j', (text, names) => expect(splitNameList(text)).toEqual(names))

  test('others are no person', () => {
    const { authors, hasOthers } = parseAuthorField('Alder, Ann and OTHERS')
    expect(authors.map(author => author.name)).toEqual(['Ann Alder'])
    expect(hasOthers).toBe(true)
  })
})

describe('the parts of a name', () => {
  // first | von | last | jr
  test.each([
    ['', '|||'],
    ['Plato', '||Plato|'],
    ['Ann Mary Alder', 'Ann Mary||Alder|'],
    ['Jan van der Berg', 'Jan|van der|Berg|'],
    ['Jan van berg', 'Jan|van|berg|'],
    ['de Gaulle', '|de|Gaulle|'],
    ['A b C d E', 'A|b|C d E|'],
    ['{van der Berg} Corp.', '{van der Berg}||Corp.|'],
    ['Berg ,Jan  Piet,,', 'Jan Piet||Berg|'],
    ['van berg, jan', 'jan|van|berg|'],
    ['berg, jan', 'jan||berg|'],
    ['Berg van, Jan', 'Jan||Berg van|'],
    [', Jan Piet', 'Jan Piet|||'],
    ['van der Berg, Jr., Jan', 'Jan|van der|Berg|Jr.'],
    ['Berg, Jr., Jan, Piet', 'Jan Piet||Berg|Jr.'],
    ['D.~E.~Knuth', 'D. E.||Knuth|'],
    ['Jos\\~ao Fran\\c cois \\O rsted', 'Jos\\~ao Fran\\c cois||\\O rsted|'],
  ])('%s', (name, parts) => {
    // An empty part leaves nothing between its bars. Before a comma, lower-case words count as von
    // only when they come first, so `Berg van, Jan` gives `Jan||Berg van|`.
    const { first, von, last, jr } = parseName(name)
    expect([first, von, last, jr].join('|')).toBe(parts)
  })
})

test('the forms of a name', () => {
  expect(makeAuthor('van der B{\\"o}rg, Jr., Jan-Willem P.')).toMatchObject({
    originalName: 'van der B{\\"o}rg, Jr., Jan-Willem P.',
    first: 'Jan-Willem P.',
    von: 'van der',
    last: 'B{\\"o}rg',
    jr: 'Jr.',
    name: 'Jan-Willem P. van der B{\\"o}rg, Jr.',
    normalizedName: 'van der B{\\"o}rg, Jr., Jan-Willem P.',
    fullLastName: 'van der B{\\"o}rg, Jr.',
    sortableName: 'börg jan-willem p.',
    abbreviatedName: 'J.-W. P. van der B{\\"o}rg, Jr.',
    abbreviatedNormalizedName: 'van der B{\\"o}rg, Jr., J.-W. P.',
    unpunctuatedAbbreviatedNormalizedName: 'van der B{\\"o}rg JWP Jr.',
    displayName: 'Jan-Willem P. van der Börg, Jr.',
    fuzzyName: 'vanderbörg',
    firstNames: ['Jan-Willem', 'P'],
  })
  expect(makeAuthor('{Barnes and Noble}')).toMatchObject({ displayName: 'Barnes and Noble', firstNames: [] })
})

test.each([
  ['{Barnes and Noble}', '{Barnes and Noble}'],
  ["Garc{\\'\\i}a M{\\'a}rquez, Gabriel", 'García Márquez, Gabriel'],
  ['King, Jr., Martin', 'King, Jr., Martin'],
  ['van der M{\\"u}hl, {J}an', 'Jan van der Mühl'],
])('%s is typed as %s', (name, typed) => {
  // Shown as `Gabriel García Márquez`, that name would parse with `Gabriel García` as its first
  // part, so the form with the last name in front is expected.
  expect(makeAuthor(name).typedName).toBe(typed)
  // Typing the suggested text must lead back to the same person.
  expect(authorsEquivalent(makeAuthor(name), makeAuthor(typed))).toBe(true)
})

test.each([
  ['M{\\"u}ller, Jos{\\\'e}', 'José Müller', true],
  ['MÜLLER, josé', 'José Maria Müller', true],
  ['M{\\"{u}}ller, Jos\\\'e', 'José Müller', true],
  ['J. Müller', 'José Müller', false],
  ['Müller', 'José Müller', false],
  ['{O}Brien', "O'Brien", true],
])('%s and %s are the same person: %s', (a, b, same) => {
  // First names are compared only as far as both sides have them, so `josé` matches `José Maria`,
  // but a name without any first name does not match one that has some.
  expect(authorsEquivalent(makeAuthor(a), makeAuthor(b))).toBe(same)
})
