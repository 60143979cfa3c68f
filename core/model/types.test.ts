/*
 * Asks a `TypeManager` about fields and entry types, before and after the user's sets and types
 * are put in. Tests that change something make their own manager, because `sharedTypeManager` is
 * one object for the whole process and would carry the change into other tests. Answers are
 * compared in mixed letter case, as the lookups fold it.
 */
import { expect, test } from 'vitest'
import { sharedTypeManager, TypeManager } from './types.ts'

test('which fields are written as TeX', () => {
  const literal = ['Url', 'Local-Url', 'DOI', 'Citeseerurl', 'cites', 'Cited-By', 'Annote', 'Abstract']
  for (const field of [...literal, 'Rss-Description', 'Crossref', 'ids', 'File', 'Local-File']) {
    expect(sharedTypeManager.shouldTeXifyField(field), field).toBe(false)
  }
  // `constructor` is a name that plain objects inherit, so a lookup in one would find it; the sets
  // do not.
  for (const field of ['Title', 'author', 'Keywords', 'constructor']) {
    expect(sharedTypeManager.shouldTeXifyField(field), field).toBe(true)
  }
})

test('the user changes the sets', () => {
  const types = new TypeManager()
  // An empty list empties its set, while null leaves the set as it was: `Doi` stops being a link,
  // `Author` still names a person.
  types.setFieldTypeOverrides({ 'Remote URL Fields': [], 'Three state fields': ['Rating'], 'Person fields': null })
  expect(types.isURLField('Doi')).toBe(false)
  expect(types.shouldTeXifyField('Doi')).toBe(true)
  expect(types.isInvalidGroupField('doi')).toBe(false)
  expect(types.isRatingField('RATING') && types.isTriStateField('rating')).toBe(true)
  expect(types.isSingleValuedGroupField('Rating')).toBe(true)
  expect(types.isPersonField('AUTHOR')).toBe(true)
  // Only letter case is folded; the blank at the end makes this another name.
  expect(types.isPersonField('author ')).toBe(false)

  types.resetFieldTypeOverrides()
  expect(types.fieldArray('Remote URL Fields')).toEqual(['Url', 'Doi', 'Citeseerurl'])
  expect(types.isInvalidGroupField('Doi')).toBe(true)
  expect(types.isTriStateField('Rating')).toBe(false)
  expect(() => types.fieldArray('Fields' as 'Default Fields')).toThrow('"Fields"')
})

test('the user adds and changes entry types, but none of the standard ones', () => {
  const types = new TypeManager()
  // `Article` is standard, so its entry is dropped. The empty lists of `webpage` do replace the
  // built-in ones, as only a missing type falls back to them.
  types.setTypeInfoOverlay({
    Article: { required: ['Nothing'], optional: [] },
    thesis: { required: ['Title'], optional: ['title', 'Year'] },
    webpage: { required: [], optional: [] },
  })
  expect(types.requiredFieldsForType('ARTICLE')).toEqual(['Author', 'Title', 'Journal', 'Year'])
  // `title` repeats `Title`, and the first spelling stays.
  expect(types.regularFieldsForType('thesis')).toEqual(['Title', 'Year'])
  expect(types.requiredFieldsForType('webpage')).toEqual([])
  expect([types.isKnownType('THESIS'), types.isStandardType('thesis')]).toEqual([true, false])
  expect(types.bundledTypes()).toHaveLength(21)
  // Six of the 21 built-in types may be replaced, which leaves 15.
  expect(types.bundledTypes().filter(type => types.isStandardType(type))).toHaveLength(15)

  types.setTypeInfoOverlay({})
  expect(types.isKnownType('thesis')).toBe(false)
  expect(types.requiredFieldsForType('webpage')).toEqual(['Url'])
  expect(types.requiredFieldsForType('constructor')).toEqual([])
})

test('answers are copies', () => {
  const types = new TypeManager()
  types.requiredFieldsForType('book').push('X')
  types.fieldArray('Person fields').push('X')
  types.userDefaultFields().push('X')
  types.bundledTypes().push('X')
  expect(types.requiredFieldsForType('book')).toEqual(['Title', 'Publisher', 'Year'])
  expect(types.fieldArray('Person fields')).toEqual(['Author', 'Editor'])
  expect(types.userDefaultFields()).toEqual(['Keywords'])
  expect(types.bundledTypes()).not.toContain('X')
})
