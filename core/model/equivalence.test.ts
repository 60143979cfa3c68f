/*
 * Tries out both steps of finding entries of the same work: `itemsEquivalent` gives the verdict on
 * a pair, while `equivalenceKey` only has to bring possible matches together and may also do so
 * for entries that differ. The entries come from `entry`, which gives them one shared macro
 * resolver but no store, so a Crossref is compared as text here and never followed to a parent.
 */
import { describe, expect, test } from 'vitest'
import { equivalenceKey, itemsEquivalent, stringHash } from './equivalence.ts'
import { createBibItem } from './item.ts'
import { sharedTypeManager } from './types.ts'
import { complexValue, type FieldValue, macroNode, MacroResolver } from './values.ts'

type Fields = Record<string, FieldValue>

const macroResolver = MacroResolver.createStandardStack()
// The row with the `jacm` macro depends on this: an undefined macro stands for its name, and
// `jacm` would not equal the full title.
macroResolver.define('jacm', 'Journal of the ACM')

function entry(type: string, fields: Fields) {
  return createBibItem({ type, fields: Object.entries(fields), macroResolver }, sharedTypeManager)
}

describe('the same work', () => {
  // Two people. `and others` is not counted as one, so the row that adds it still compares two
  // with two, while `Jan Müller` alone makes lists of unequal length, whose texts then differ.
  const names = { Author: 'M{\\"u}ller, Jan and Ann Alder' }
  test.each<[string, Fields, Fields, boolean]>([
    ['article', { Title: 'T', Abstract: 'x' }, { Title: 'T', 'Tmrl-Color': '1', 'Local-Url': '/a' }, true],
    ['article', { Title: 'T' }, { Title: 't' }, false],
    ['article', { Title: 'Gr{\\"o}{\\ss}e -- und\n  {Ma\\ss}' }, { Title: 'Größe – und Maß' }, true],
    ['article', { Keywords: 'a' }, {}, false],
    ['article', { Journal: complexValue([macroNode('jacm')]) }, { Journal: 'Journal of the ACM' }, true],
    ['article', { Date: '2019-05', Journaltitle: 'J' }, { Year: '2019', Journal: 'J' }, true],
    ['article', { Date: '2019' }, { Date: '2020' }, false],
    ['article', { Date: '2019-05' }, { Date: '2019-06' }, false],
    ['article', { Journaltitle: 'J' }, { Journaltitle: 'K' }, false],
    ['article', names, { Author: 'Jan Müller and Alder, Ann and others' }, true],
    ['article', names, { Author: 'Jan Müller' }, false],
    ['article', { Crossref: 'a' }, { Crossref: 'A' }, true],
    ['article', { Crossref: 'a' }, { Crossref: 'a ' }, false],
    ['article', { Crossref: ' ' }, {}, true],
    ['online', { Title: 'T', 'Tmrl-Color': '1', 'Local-Url': '/a' }, { Title: 'T' }, true],
    ['online', { Title: 'T', 'Date-Added': '1' }, { Title: 'T', 'Date-Added': '2' }, false],
    ['online', names, { Author: 'Jan Müller and Alder, Ann' }, true],
  ])('%s %j, %j: %s', (type, a, b, same) => {
    const [first, second] = [entry(type, a), entry(type, b)]
    expect(itemsEquivalent(first, second, sharedTypeManager)).toBe(same)
    // The verdict must not depend on the order, although `comparedFields` takes the type's fields
    // from the first entry only.
    expect(itemsEquivalent(second, first, sharedTypeManager)).toBe(same)
  })

  test('needs the same type', () => {
    expect(itemsEquivalent(entry('article', {}), entry('book', {}), sharedTypeManager)).toBe(false)
  })
})

describe('buckets', () => {
  const key = (type: string, fields: Fields) => equivalenceKey(entry(type, fields), sharedTypeManager)

  test('hold what may be the same', () => {
    expect(key('article', { Title: 'T', Note: 'x' })).toBe(key('ARTICLE', { Title: 'T' }))
    const typed = { Title: 'Größe’s “Maß”', Author: 'Müller, Jan' }
    expect(key('article', typed)).toBe(
      key('article', { Title: "Gr{\\\"o}{\\ss}e's ``Maß''", Author: 'Jan M{\\"u}ller' }),
    )
    // Where `year` is missing, `date` is read and cut to its year, so both sides hash 2019. May
    // and June of 2019 thus share a bucket, and `itemsEquivalent` has to tell them apart.
    expect(key('article', { Date: '2019-05', Journaltitle: 'J' })).toBe(key('article', { Year: '2019', Journal: 'J' }))
    expect(key('article', { Title: 'T' })).not.toBe(key('article', { Title: 'U' }))
    // The factor grows by 31 with each field, so the same text adds another amount to the sum when
    // it stands in another field.
    expect(key('article', { Title: 'T' })).not.toBe(key('article', { Journal: 'T' }))
    // Thousands of namesakes may stand beside one title.
    expect(key('article', { Author: 'Ann Alder' })).toBe(key('article', { Author: 'Alder, Ann B.' }))
    expect(key('article', { Author: 'Ann Alder' })).not.toBe(key('article', { Author: 'Bo Alder' }))
    expect(key('article', { Crossref: 'a' })).toBe(key('article', { Crossref: 'A' }))
    expect(key('article', { Crossref: 'a' })).not.toBe(key('article', { Crossref: 'b' }))
  })

  test('tell entries of a type without fields apart', () => {
    // Only filled fields are hashed for such a type, sorted by name: author with factor 31, title
    // with 961. If the empty Note were kept, it would take 961 and push the title to 29791, and
    // the keys would differ.
    const a = { Author: 'Ann Alder', Title: 'T', 'Tmrl-Color': '1', 'Local-Url': '/a', Note: '' }
    expect(key('online', a)).toBe(key('online', { Title: 'T', Author: 'Alder, Ann' }))
    expect(key('online', a)).not.toBe(key('online', { ...a, Title: 'U' }))
    expect(key('online', a)).not.toBe(key('online', { ...a, Author: 'Bo Alder' }))
  })

  test('FNV-1a over UTF-16 units', () => {
    expect(stringHash('')).toBe(0x811c9dc5)
    // The highest bit of this result is set, so without the final `>>> 0` it would come out
    // negative.
    expect(stringHash('foobar')).toBe(0xbf9cf968)
  })
})
