/*
 * Runs small `.bib` texts through `parse` and compares the library that comes out with exact
 * values: entries, macros, preambles, groups, document information and header. One part reads
 * well-formed entries, the next reads damaged ones and checks that what follows them survives, and
 * the rest covers the other blocks and the helpers `isBibText` and `canonicalFieldName`. Each test
 * parses its own text, so no state passes between them and their order does not matter.
 */
import { describe, expect, it } from 'vitest'
import { macroNode, numberNode, stringNode } from '../model/values.ts'
import { canonicalFieldName, isBibText, parse } from './read.ts'

/** Each entry as its type, its cite key and its fields. */
function entries(text: string) {
  // A field's value is a plain string when it is one piece of text or a number, and a list of
  // nodes when it has macros or several pieces. The fields become an object, so `toEqual` checks
  // their names and values but not their order.
  return parse(text).items.map(item => [
    item.type,
    item.citeKey,
    Object.fromEntries(item.fieldNames().map(name => [name, item.rawValueOfField(name)])),
  ])
}

describe('an entry', () => {
  // In the row with `a` several times, the last value, 3, keeps the name `A`. The earlier 1 finds
  // `A-2` taken by the file itself and becomes `A-3`, and `x # 1` becomes `A-4`. The first `a-2`
  // loses to the later 5, and its 4 is numbered on from the same stem as `A-5`. Empty values and
  // repeats of a kept one are dropped.
  it.each([
    ['capitals', '@ARTICLE{Key, TITLE = {A}, dAtE-aDDed = {B}}', 'article', 'Key', { Title: 'A', 'Date-Added': 'B' }],
    [
      'parentheses',
      '@book(k, a = {1) first (}, b = "a) b", c = 2)',
      'book',
      'k',
      { A: '1) first (', B: 'a) b', C: '2' },
    ],
    ['a hyphen in its type', '@online-video{k, title = {A}}', 'online-video', 'k', { Title: 'A' }],
    ['nothing in it', '@misc{}', 'misc', '', {}],
    ['only a cite key', '@misc{k,}', 'misc', 'k', {}],
    ['no cite key', '@misc{\n a = {A, B}, year = 1}', 'misc', '', { A: 'A, B', Year: '1' }],
    ['no comma after its key', '@misc{k\n a = "A", year = 1}', 'misc', 'k', { A: 'A', Year: '1' }],
    ['"=" in its key', '@misc{a=b, year = 1}', 'misc', 'a=b', { Year: '1' }],
    ['a blank before its type', '\n @ misc{k, a = {A}}', 'misc', 'k', { A: 'A' }],
    ['a dot in its type', '\n@data.set{k, a = {A}}', 'data.set', 'k', { A: 'A' }],
    [
      'commas and "=" in values',
      '@misc{k, a = {x, y = z}, b = "x, y = z"}',
      'misc',
      'k',
      { A: 'x, y = z', B: 'x, y = z' },
    ],
    ['comments', '@misc{k, % x = 1, {\n a %}\n = {50%} % "\n, b = "5%"}', 'misc', 'k', { A: '50%', B: '5%' }],
    [
      'a field several times',
      '@misc{k, a = 1, b = 2, A = 3, a = x # 1, a = {}, a = 1, a-2 = 4, a-2 = 5, a = 3}',
      'misc',
      'k',
      { A: '3', B: '2', 'A-2': '5', 'A-3': '1', 'A-4': [macroNode('x'), numberNode('1')], 'A-5': '4' },
    ],
    ['a quote in its key', '@misc{O"Brien, title = "A"}', 'misc', 'O"Brien', { Title: 'A' }],
    ['names that objects have', '@constructor{__proto__, tostring = 1}', 'constructor', '__proto__', { Tostring: '1' }],
    ['old line ends', '@misc{k,\r\n a = {x\r\ny},\r b = {z\r}}', 'misc', 'k', { A: 'x\ny', B: 'z\n' }],
    [
      'entries in a value',
      '@misc{k, a = {See @book{b, c = {d}}\n@book{f, g = {h}}\n}, e = 1}',
      'misc',
      'k',
      { A: 'See @book{b, c = {d}}\n@book{f, g = {h}}\n', E: '1' },
    ],
    [
      'code in a value',
      '@misc{k, a = {x, y = "z"\n@b(c)\n@d.e("f", g = 1)\n@h{i}}, e = 1}',
      'misc',
      'k',
      { A: 'x, y = "z"\n@b(c)\n@d.e("f", g = 1)\n@h{i}', E: '1' },
    ],
  ])('may have %s', (_, text, type, citeKey, fields) => {
    expect(entries(text)).toEqual([[type, citeKey, fields]])
  })

  it('keeps concatenations, and lone pieces as plain text', () => {
    const [item] = parse('@misc{k, a = {x} # jan # "y" 12, b = jan, c = 007, d = }').items
    expect(item?.rawValueOfField('a')).toEqual([stringNode('x'), macroNode('jan'), stringNode('y'), numberNode('12')])
    // A lone macro stays a node, since as a plain string it could not be told from the text "jan".
    expect(item?.rawValueOfField('b')).toEqual([macroNode('jan')])
    // A lone number becomes its digits as written, so the leading zeros survive.
    expect(item?.rawValueOfField('c')).toBe('007')
    expect(item?.rawValueOfField('d')).toBe('')
  })
})

describe('damaged text', () => {
  // Starts on a line of its own and has a key and a field, which is the shape `WHOLE_ENTRY_START`
  // looks for when a body before it lacks its end.
  const next = '\n@book{next, year = 2}'
  it.each([
    ['the last "}" missing', `@misc{k, a = {x}, b = 1\n${next}`, { A: 'x', B: '1' }],
    ['the "}" of a value missing', `@misc{k, a = {x, b = {1}\n}\n${next}`, { A: 'x, b = {1}\n' }],
    ['both missing, and one too many later', `@misc{k, a = {x,\n b = {1}\n${next}}\n}`, { A: 'x,\n b = {1}' }],
    ['a "{" before the key', `@misc{{k, a = {x}}\n${next}`, { A: 'x' }],
    ['a quote missing', `@misc{k, a = "x, b = {1}}\n${next}`, { A: 'x, b = {1}' }],
    ['a "}" too many', `@misc{k, a = {x}}, b = {1}}\n${next}`, { A: 'x' }],
    [
      'a comma missing',
      `@misc{k, a = {x} b = {1}}\n${next}`,
      { A: [stringNode('x'), macroNode('b'), macroNode('='), stringNode('1')] },
    ],
    [
      'a comma missing before a field without blanks',
      `@misc{k, a = {x} b={y {z}} c="1 2"}\n${next}`,
      { A: [stringNode('x'), macroNode('b={y {z}}'), macroNode('c="1 2"')] },
    ],
  ])('with %s loses no entry', (_, text, fields) => {
    expect(entries(text)).toEqual([
      ['misc', 'k', fields],
      ['book', 'next', { Year: '2' }],
    ])
  })

  it('keeps what is no field as a comment', () => {
    const { items, preambles } = parse('@string{a {x}}@misc{j}@misc{k, year = 1, note {See\n p. 3}, title, = {Home}}')
    expect(preambles).toEqual(['% a {x}'])
    expect(items[1]).toMatchObject({ citeKey: 'k', comment: '% note {See\n% p. 3}\n% title\n% = {Home}\n' })
  })

  it('keeps a heading apart from the comments in the entry below it', () =>
    expect(parse('@misc{j}% Biology\n\n@misc{k, % x\n year = 1}').items[1]?.comment).toBe('% Biology\n\n% x\n'))

  it.each(['{<array>}</array>}', '{<array><dict>\n@misc{a, b = {c}}\n}}'])(
    'keeps broken groups as text: %s',
    groups => {
      const { items, preambles, groups: read } = parse(`@comment{Tomarel Static Groups${groups}\n@misc{k, year = 1}`)
      expect([items.at(-1)?.citeKey, read, preambles.length]).toEqual(['k', [], 1])
    },
  )

  it('is read in time that grows with its length', () => {
    const started = performance.now()
    // Each piece leaves something open. A search to the end of the text from each of the 20,000
    // openings would be quadratic, so `scanBlocks` stops such searches once they have cost
    // `VAIN_SEARCHES` lengths of the text.
    for (const text of ['@a{b, c = {d\n', '@a(b, c = "d {\n', '@comment{ {\n', '{\n@a{b, %}}\n', '@a{{b']) {
      parse(text.repeat(20_000) + '}'.repeat(1000))
    }
    // Each macro rests on the one before it. The second chain defines them all again, and
    // `handleString` compares the expanded texts each time. Walking down the whole chain for each
    // macro would take some 78 million steps.
    const chain = Array.from({ length: 12_500 }, (_, i) => `@string{m${i + 1} = m${i} # "x"}`).join('\n')
    parse(`${chain}\n${chain}`)
    // "\r" begins a new line for `^` but is white space as well. A pattern that let its leading
    // blanks run across line ends would go through the rest of the text from each of them.
    isBibText('\r'.repeat(500_000))
    // A second or so. What is quadratic here takes minutes.
    expect(performance.now() - started).toBeLessThan(20_000)
  })
})

describe('the other blocks', () => {
  it('define macros', () => {
    // Names match whatever their case, so the last block redefines `a`. `B` was written before
    // that and keeps the old text, hence "xy" and not "zy".
    const { macroResolver } = parse('@string{a = "x"}@STRING(B = a # {y}, c = 1)@string{A = {z}}')
    expect(macroResolver.parent?.localMacroNames()).toEqual(['A', 'B', 'c'])
    expect(['a', 'b', 'c'].map(name => macroResolver.resolve(name))).toEqual(['z', 'xy', '1'])
    expect(parse('@string{a = {x\n@b(c)}}').macroResolver.resolve('a')).toBe('x\n@b(c)')
    // A first definition has no older text to put in the place of its own name, unlike `ACM = acm
    // # " Books"` in the test below, so the cycle reaches `define`.
    expect(() => parse('@string{jan = jan}')).toThrow('Defining macro "jan" would create a cycle')
    expect(() => parse('@string{a = b}@string{b = a}')).toThrow('Defining macro "b" would create a cycle')
  })

  it('define a macro anew for what follows', () => {
    const library = parse(`@string{acm = "ACM", press = acm # " Press"} @preamble{"% " # acm}
      @misc{a, publisher = acm, note = press, month = jan}
      @string{ACM = acm # " Books"} @misc{b, publisher = {The } # acm, note = press}
      @string{press = {ACM} # { Press}} @misc{c, publisher = acm, note = press}`)
    const texts = library.items.map(item => ['publisher', 'note'].map(field => item.stringValueOfField(field)))
    expect(texts).toEqual([
      ['ACM', 'ACM Press'],
      ['The ACM Books', 'ACM Press'],
      ['ACM Books', 'ACM Press'],
    ])
    // The second `press` expands to "ACM Press", as the first does, so the old definition stays
    // and the notes go on referring to the macro.
    expect(library.items.map(item => item.rawValueOfField('note'))).toEqual(Array(3).fill([macroNode('press')]))
    expect(library.preambles).toEqual(['@preamble{{% } # {ACM}}'])
  })

  it('keep preambles and comments as text', () => {
    const text = '@preamble( "\\x" # "%" )@comment{ a "b {c%} @misc{d, e = {1}}\n@misc{f, g = 2}}@comment(h } i)'
    expect(parse(text)).toMatchObject({
      items: [],
      preambles: [
        '@preamble{"\\x" # "%"}',
        '@comment{ a "b {c%} @misc{d, e = {1}}\n@misc{f, g = 2}}',
        // A brace on its own would end the comment in the next file.
        '@comment{h {\\textbraceright} i}',
      ],
    })
  })

  it('hold groups', () => {
    const list = '<array><dict><key>group name</key><string>a%7Bb</string></dict></array>'
    const { groups, preambles } = parse(`@comment{ Tomarel Static Groups{${list}}}@comment{Tomarel Smart Groups}`)
    expect(groups).toEqual([{ kind: 'static', data: [{ 'group name': 'a{b' }] }])
    expect(preambles).toEqual(['@comment{Tomarel Smart Groups}'])
    // With both braces in place the record is parsed, and damage inside it throws. Groups that
    // break off are kept as text instead.
    expect(() => parse('@comment{Tomarel URL Groups{<dict><string/></dict>}}')).toThrow('Expected <key> in <dict>')
  })

  it('hold information on the document, the last block all of it', () => {
    // The second block replaces what the first one set, so `a` is gone. Keys stay as written,
    // unlike the names of fields.
    const { documentInfo } = parse('@tomarel_info{x, a = 1}@tomarel_info{document_info, My Key = {b}, c = jan}')
    expect(documentInfo).toEqual([
      { key: 'My Key', value: 'b' },
      { key: 'c', value: [macroNode('jan')] },
    ])
  })
})

it('keeps two header lines, in which an address begins no entry', () => {
  const { header, items } = parse(
    '%% x\n%% Created for me@home (work) \n\n%%Saved with string encoding UTF-8 \n@misc{k}',
  )
  expect(header).toEqual({ createdFor: 'me@home (work) ', savedEncoding: 'UTF-8 ' })
  expect(items.map(item => item.citeKey)).toEqual(['k'])
})

it('tells a library from other text', () => {
  expect(['', '% made by hand\n\n %%\n', 'x\n@misc{k}'].filter(text => !isBibText(text))).toEqual([])
  expect(['Groceries', '% a\nTY  - JOUR\n', 'me@home.org'].filter(isBibText)).toEqual([])
})

it.each([
  ['tmrl-url-1', 'Tmrl-Url-1'],
  ['JOURNAL title', 'Journal Title'],
  ['cited-by', 'Cited-By'],
  ['ßa', 'ßa'],
])('names the field %s %s', (written, name) => expect(canonicalFieldName(written)).toBe(name))
