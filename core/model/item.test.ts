/*
 * Exercises the entries that `createBibItem` makes: how they keep and announce fields, fill in a
 * booktitle, inherit through a Crossref and read their text as people, stars or states. `entry`
 * makes one that stands alone; `library` makes several and connects them through a common store,
 * without which a Crossref leads to no parent. `changesOf` returns an array that goes on filling,
 * so it has to be called before the changes that a test wants to see.
 */
import { describe, expect, test } from 'vitest'
import { type BibItem, type BibItemInit, createBibItem, type ItemChange } from './item.ts'
import { sharedTypeManager, TypeManager } from './types.ts'
import { complexValue, type FieldValue, macroNode, MacroResolver, stringNode } from './values.ts'

type Fields = Record<string, FieldValue>

function entry(type: string, fields: Fields, init: BibItemInit = {}) {
  return createBibItem({ type, fields: new Map(Object.entries(fields)), ...init }, sharedTypeManager)
}

/** Entries that find each other by cite key. */
function library(entries: Record<string, Fields>): BibItem[] {
  const items = Object.entries(entries).map(([citeKey, fields]) => entry('article', fields, { citeKey }))
  const itemForCiteKey = (key: string) => items.find(item => item.citeKey.toLowerCase() === key.toLowerCase())
  // The lookup searches the finished list, so an entry finds a parent that comes after it in the
  // record.
  for (const item of items) item.setStore({ itemForCiteKey })
  return items
}

/** What changed, the old and the new value of each change to come. */
function changesOf(item: BibItem): unknown[][] {
  const changes: unknown[][] = []
  item.subscribe((change: ItemChange) => {
    if (change.type === 'files') changes.push(['files'])
    else changes.push([change.type === 'field' ? change.field : change.type, change.oldValue, change.newValue])
  })
  return changes
}

describe('fields', () => {
  test('are found in any letter case and keep their first one and their place', () => {
    // `cited-by` has no capitals and gets a first one. As `Cited-by` is not the usual `Cited-By`,
    // the entry remembers it, like `DOI` and `My-own field`; `Title` needs no note.
    const item = entry('article', { 'cited-by': 'a', DOI: '1', Title: 'T', 'my-own field': 'x' })
    item.setField('title', 'U')
    item.setField('doi', '2')
    expect(item.fieldNames()).toEqual(['Cited-by', 'DOI', 'Title', 'My-own field'])
    expect(item.canonicalFieldName('Doi')).toBe('DOI')
    expect([item.stringValueOfField('dOi'), item.stringValueOfField('TITLE')]).toEqual(['2', 'U'])
    item.removeField('doi')
    expect(item.canonicalFieldName('DOI')).toBeUndefined()
    // A removed field loses its place, so this one is added at the end. `Doi` is the usual
    // spelling, and setting it deletes the remembered `DOI`.
    item.setField('Doi', '3')
    expect(item.fieldNames()).toEqual(['Cited-by', 'Title', 'My-own field', 'Doi'])
  })

  test('may have the names of an object’s own members', () => {
    // A map, because an object literal would take `__proto__` for its prototype and not for a
    // field.
    const fields = new Map([
      ['__proto__', 'a'],
      ['constructor', 'b'],
    ])
    const item = createBibItem({ fields }, sharedTypeManager)
    expect(item.stringValueOfField('__proto__') + item.stringValueOfField('Constructor')).toBe('ab')
    expect(item.stringValueOfField('toString')).toBe('')
    // `Object.fromEntries` defines each name as a property of its own, so `__proto__` survives
    // here too.
    expect(Object.keys(item.toJSON().fields)).toEqual(['__proto__', 'Constructor'])
  })

  test('changes are announced, equal values are none', () => {
    const item = entry('article', { Title: 'T' }, { citeKey: 'a' })
    const changes = changesOf(item)
    item.setField('title', 'T')
    // A value made of a single string node equals the plain text, so nothing is announced.
    item.setField('Title', complexValue([stringNode('T')]))
    item.setField('year', '1999')
    item.removeField('Year')
    item.removeField('Year')
    // Types are put in lower case before they are compared, so this is no change. Cite keys are
    // compared as they are, so `a` to `A` below is one.
    item.setType('ARTICLE')
    item.setType('Book')
    item.setCiteKey('A')
    item.addFile({ kind: 'url', url: 'https://x.org' })
    expect(changes).toEqual([
      ['Year', undefined, '1999'],
      ['Year', '1999', undefined],
      ['type', 'article', 'book'],
      ['citeKey', 'a', 'A'],
      ['files'],
    ])
  })

  test('macros expand through the tier, else stand for their names', () => {
    const item = entry('article', { Month: complexValue([stringNode('1 '), macroNode('Jan')]) })
    expect(item.stringValueOfField('Month')).toBe('1 Jan')
    // No field is touched: the text is expanded anew at each call, so a new resolver shows at
    // once.
    item.setMacroResolver(MacroResolver.createStandardStack())
    expect(item.stringValueOfField('Month')).toBe('1 January')
  })
})

test('dates', () => {
  const init = { dateAdded: 'B', dateModified: 'C' }
  const item = entry('article', { 'date-added': 'A' }, init)
  // The field's A replaces the B of `init`. No field stands against C, so the constructor writes
  // it into Date-Modified.
  expect([item.dateAdded, item.stringValueOfField('Date-Added')]).toEqual(['A', 'A'])
  expect([item.dateModified, item.stringValueOfField('Date-Modified')]).toEqual(['C', 'C'])
  item.removeField('Date-Added')
  expect(item.dateAdded).toBe('A')
  // A macro is not plain text and leaves `dateAdded` at B, which the constructor then writes over
  // the field.
  expect(
    entry('article', { 'Date-Added': complexValue([macroNode('x')]) }, init).stringValueOfField('Date-Added'),
  ).toBe('B')
  expect(entry('article', {}).toJSON()).not.toHaveProperty('dateAdded')
})

describe('booktitle', () => {
  // A Crossref blocks the copy by its text alone: `proc` leads to no entry here, yet the booktitle
  // stays empty. A blank Crossref does not block, and a blank booktitle counts as missing.
  test.each<[string, Fields, string]>([
    ['InProceedings', { Title: 'T' }, 'T'],
    ['inproceedings', { Title: 'T', Booktitle: 'B' }, 'B'],
    ['inproceedings', { Title: 'T', Crossref: 'proc' }, ''],
    ['inproceedings', { Title: 'T', Booktitle: ' ', Crossref: '' }, 'T'],
    ['article', { Title: 'T' }, ''],
  ])('%s %j', (type, fields, booktitle) => {
    expect(entry(type, fields).stringValueOfField('Booktitle')).toBe(booktitle)
  })

  test('follows a title only while it is missing', () => {
    const item = entry('incollection', { Title: 'T' })
    item.setField('title', 'U')
    // The constructor copied T, and from then on the booktitle is a value of its own that later
    // titles leave alone.
    expect(item.stringValueOfField('Booktitle')).toBe('T')
    item.removeField('Booktitle')
    const changes = changesOf(item)
    item.setField('title', 'V')
    expect(changes).toEqual([
      ['Title', 'U', 'V'],
      ['Booktitle', undefined, 'V'],
    ])
    item.setField('Title', 'W')
    // The booktitle still holds V. Without `overwrite` a filled one is kept; with it W is written,
    // and a second time nothing differs, so the answer is false.
    expect([item.duplicateTitleToBooktitle(), item.duplicateTitleToBooktitle(true)]).toEqual([false, true])
    expect(item.duplicateTitleToBooktitle(true)).toBe(false)
  })
})

describe('crossref', () => {
  test('a value comes from the parent, one level up, but for citations', () => {
    // A chain of three: `child` names `parent`, which names `top`. The Journal of `top` therefore
    // reaches `parent` but not `child`.
    const [child, parent] = library({
      child: { Crossref: 'PARENT', Note: '' },
      parent: { Crossref: 'top', Year: '1999', Note: 'N', Cites: 'x' },
      top: { Journal: 'J' },
    }) as [BibItem, BibItem]
    expect([child.stringValueOfField('Year', true), child.stringValueOfField('Year')]).toEqual(['1999', ''])
    // The child's empty Note is a value of its own and hides the parent's `N`.
    expect([child.valueOfField('Note', true), child.isFieldInherited('note')]).toEqual(['', false])
    expect([child.isFieldInherited('year'), parent.isFieldInherited('year')]).toEqual([true, false])
    expect(child.valueOfField('Journal', true)).toBeUndefined()
    expect(parent.valueOfField('Journal', true)).toBe('J')
    // The parent has Cites, but for citation fields `#inheritedValue` answers before it looks at
    // the parent: what one work cites says nothing about another.
    expect(child.valueOfField('Cites', true)).toBeUndefined()
  })

  test('an entry is not its own parent, and a macro may name none', () => {
    const [item] = library({ me: { Crossref: 'ME', Note: '' } }) as [BibItem]
    expect(item.crossrefParent()).toBeUndefined()
    item.setMacroResolver(MacroResolver.createStandardStack())
    item.macroResolver?.define('none', '')
    // A macro counts as a value, so the first check in `crossrefKey` lets it pass; only its empty
    // expansion turns the key into undefined.
    item.setField('Crossref', complexValue([macroNode('none')]))
    expect(item.crossrefKey()).toBeUndefined()
  })

  test('who may become the parent', () => {
    const items = library({ child: { Crossref: 'Parent' }, parent: {}, other: {} })
    const [child, parent, other] = items as [BibItem, BibItem, BibItem]
    // A blank candidate names no parent, so it passes before the other checks, even for an entry
    // that is a parent itself.
    expect(parent.canSetCrossref(' ', items)).toBe('none')
    expect(parent.canSetCrossref('PARENT', items)).toBe('self')
    expect(other.canSetCrossref('child', items)).toBe('chain')
    expect(parent.canSetCrossref('other', items)).toBe('isCrossreffed')
    // Without the list of entries nobody can be found who names this one, so that check is left
    // out and the same candidate passes.
    expect(parent.canSetCrossref('other')).toBe('none')
    expect(child.canSetCrossref('other', items)).toBe('none')
  })
})

test('people are read once, and again when the text or a macro in it changes', () => {
  const macros = MacroResolver.createStandardStack()
  macros.define('me', 'Ann Alder')
  const author = complexValue([macroNode('me'), stringNode(' and others')])
  const item = entry('article', { Author: author }, { macroResolver: macros })
  const first = item.parsedAuthorField()
  expect(first).toMatchObject({ authors: [{ last: 'Alder' }], hasOthers: true })
  // `toBe` asks for the very same object: the people are kept by lower-cased field name together
  // with their text.
  expect(item.parsedAuthorField('author')).toBe(first)
  // Nothing tells the entry of this. The next call expands the text again, finds it different from
  // the one kept with the people, and reads them anew.
  macros.define('me', 'Ann Birch')
  expect(item.authors()[0]?.last).toBe('Birch')
  item.setField('Author', 'C. Cedar')
  expect(item.authors().map(({ last }) => last)).toEqual(['Cedar'])
  expect(item.editors()).toEqual([])
})

// Stars are cut to a whole number and held between 0 and 5, so `9` gives 5. For the state, numbers
// from 2 up are on, from 0 down off, and `1.5` is read as 1, which is mixed. Empty text gives no
// number and is mixed too, unlike `0`. The state ignores white space around the text; the boolean
// compares with it, so ` yes` is on for one and not for the other.
test.each([
  ['3', 3, false, 1],
  [' 4', 4, false, 1],
  ['9', 5, false, 1],
  ['2.9', 2, false, 1],
  ['-2', 0, false, -1],
  ['1.5', 1, false, 0],
  ['1', 1, false, 0],
  ['0', 0, false, -1],
  ['', 0, false, 0],
  ['YES', 0, true, 1],
  [' yes', 0, false, 1],
  ['On', 0, false, 1],
  [' NO ', 0, false, -1],
  ['true', 0, false, 0],
])('"%s" is %i stars, read: %s, state %i', (text, stars, on, state) => {
  const item = entry('article', { X: text })
  expect(item.ratingValueOfField('X')).toBe(stars)
  expect(item.boolValueOfField('X')).toBe(on)
  expect(item.triStateValueOfField('X')).toBe(state)
})

test('an entry needs a type manager', () => {
  // The manager in `init` serves as the default for the second argument, and an entry without a
  // type becomes `misc`.
  expect(createBibItem({ typeManager: new TypeManager() }).type).toBe('misc')
  expect(() => createBibItem({})).toThrow('createBibItem requires a TypeManager (pass one or set init.typeManager)')
})
