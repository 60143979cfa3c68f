/*
 * Pins down the text the writer produces and checks that it is stable: whole-file cases parse
 * BibTeX, serialize the library and compare, and several send the output through again to show
 * that a second pass changes nothing. They go through `rewritten`, which drops the template's two
 * lines. Other cases change an item directly and call `serializeEntry`, whose map of attachment
 * records stays empty unless the record matters.
 */
import { describe, expect, it, test } from 'vitest'
import { complexValue, macroNode, numberNode, stringNode } from '../model/values.ts'
import { decodeTmrlFile, encodeTmrlFile, tmrlFileKey } from './attachment.ts'
import { plistInteger } from './plist.ts'
import { parse } from './read.ts'
import { caseInsensitiveNumericCompare, serialize, serializeEntry } from './write.ts'

const FILE = encodeTmrlFile({ relativePath: 'a.pdf' })

/** What is written for the text, without the two lines that begin every file. */
const rewritten = (text: string) => serialize(parse(text)).split('\n').slice(2).join('\n')

describe('a file', () => {
  it('keeps everything, in its order', () => {
    // The order is shuffled on purpose. `c` uses `a`, which uses `B`, so the macros must come out
    // as B, a, c. `tmrl-file-2` goes before `tmrl-file-10` because digits compare as numbers.
    // `empty` vanishes, as the entry has no Crossref whose value it would have to keep out.
    const text = `%% Saved with string encoding UTF-8
%% Created for me
@misc{b, Tmrl-File-10 = {${FILE}}, tmrl-file-2 = {${FILE}}, tmrl-url-1 = {x}, YEAR = 1999, author = "R&D {\\'e}", empty = {}}
text @comment{Tomarel Static Groups{<array><dict><key>keys</key><string>b</string></dict></array>}}
@string{c = a # b}
@comment{Tomarel Smart Groups{}}
@article{a}
@tomarel_info{document_info, k = {50%}}
@string{B = "x"}
@string{a = B}
@preamble{ "p" }
`
    const written = rewritten(text)
    expect(written).toBe(`
%% Created for me


%% Saved with string encoding UTF-8

text
@preamble{"p"}

@tomarel_info{document_info,
	k = {50%}
}

@string{B = {x}}

@string{a = B}

@string{c = a # b}


@misc{b,
	author = {R\\&D {\\'e}},
	year = {1999},
	tmrl-file-2 = {${FILE}},
	tmrl-file-10 = {${FILE}},
	tmrl-url-1 = {x}}

@article{a}

@comment{Tomarel Static Groups{
<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<array>
	<dict>
		<key>keys</key>
		<string>b</string>
	</dict>
</array>
</plist>
}}
`)
    expect(rewritten(written)).toBe(written)
  })

  it('keeps what people wrote between its blocks', () => {
    const text = `% My library, me@home (work)

%% Created for me
@string{a = {A}} % journals
@misc{first}
% == Physics ==

% @misc{old,
%   title = {Old}}
@misc{second, % checked
  title = {T}}, loose
@comment{c}
% Local Variables:
% End:
`
    const written = rewritten(text)
    expect(written).toBe(`
%% Created for me

% My library, me@home (work)
@comment{c}


@string{a = {A}}


 % journals
@misc{first}

% == Physics ==

% @misc{old,
%   title = {Old}}
% checked
@misc{second,
	title = {T}}

, loose
% Local Variables:
% End:
`)
    expect(rewritten(written)).toBe(written)
  })

  it('defines a macro before the preamble that uses it', () => {
    const text = '@preamble{"1"}\n@string{a = "A"}\n@preamble{"2" # a}\n% Mine\n@preamble{"3"}\n@comment{c}\n@misc{k}'
    const written = rewritten(text)
    expect(written).toBe(`@preamble{"1"}
% Mine
@comment{c}


@string{a = {A}}

@preamble{"2" # a}

@preamble{"3"}


@misc{k}
`)
    expect(rewritten(written)).toBe(written)
  })

  // Front matter ends with its own blank line, so an entry right after it gets no further
  // separator; without front matter the head supplies one. The preamble alone ends in three line
  // breaks: two of its own and one from the tail.
  it.each([
    ['nothing', '', ''],
    ['a preamble', '@preamble{"p"}', '@preamble{"p"}\n\n\n'],
    ['a preamble and an entry', '@preamble{"p"}@misc{a}', '@preamble{"p"}\n\n@misc{a}\n'],
    ['entries', '@misc{a}@misc{b}', '\n\n@misc{a}\n\n@misc{b}\n'],
  ])('with %s has these blank lines', (_, text, written) => expect(rewritten(text)).toBe(written))
})

it('writes a value that holds code and entries so that it is read whole', () => {
  const value = 'x, y = "z"\n@misc{d, e = {f}}'
  const library = parse('@misc{k, title = {T}}@misc{l}')
  library.items[0]!.setField('abstract', value)
  const [item] = parse(serialize(library)).items
  expect([item!.rawValueOfField('abstract'), item!.rawValueOfField('title')]).toEqual([value, 'T'])
})

// What the parser makes of broken input is left open here; only the second writing has to equal
// the first.
it.each([
  '@misc{k, @e(= 1}',
  '@misc{k, a = x{ ,%',
  '@string{@a{=} = 1}',
  '@comment{Tomarel Static Groups{<array><dict>',
])('writes what it made of %j so that it stays the same', text => {
  const written = rewritten(text)
  expect(rewritten(written)).toBe(written)
})

describe('a value', () => {
  // A function, because the tests change the item and each needs a fresh one.
  const item = () => parse('@misc{k, title = x}').items[0]!

  // Unpaired braces are replaced for every field, but TeX escapes are added only where the field
  // type allows them: `tmrl-url-1` gets `\_`, `url` does not. `tmrl-file-1` has no record in the
  // map, so its raw text is written with nothing but its braces balanced.
  it.each([
    ['title', 'a } {b} {', 'a {\\textbraceright} {b} {\\textbraceleft}'],
    ['title', 'Größe_1', 'Gr{\\"o}{\\ss}e\\_1'],
    ['tmrl-url-1', 'http://x/a_b', 'http://x/a\\_b'],
    ['url', 'http://x/a_b', 'http://x/a_b'],
    ['crossref', 'smith_2001', 'smith_2001'],
    ['date', '-0379%', '-0379%'],
    ['adsurl', 'http://x/2004A&A', 'http://x/2004A&A'],
    ['groups', 'R&D_1', 'R&D_1'],
    ['tmrl-file-1', 'no record } _', 'no record {\\textbraceright} _'],
  ])('of %s is written %s as %s', (field, value, written) => {
    const entry = item()
    entry.removeField('title')
    entry.setField(field, value)
    expect(serializeEntry(entry, new Map())).toBe(`@misc{k,\n\t${field} = {${written}}}`)
  })

  it('keeps its macros and numbers', () => {
    const entry = item()
    // Only the string part is converted. Its outer braces delimit the string and the inner ones
    // belong to `\"a`; the underscore of the macro's name must stay bare or the name would change.
    entry.setField('title', complexValue([stringNode('ä'), macroNode('J_1'), numberNode('12')]))
    expect(serializeEntry(entry, new Map())).toBe('@misc{k,\n\ttitle = {{\\"a}} # J_1 # 12}')
  })

  it('is the stored text when the record of a file cannot be encoded', () => {
    const entry = item()
    entry.removeField('title')
    entry.setField('Tmrl-File-1', FILE)
    // The null makes encoding throw, and the writer then falls back to the text that the field
    // still holds.
    const record = { ...decodeTmrlFile(FILE), broken: null }
    const files = new Map([[tmrlFileKey(entry.id, 'Tmrl-File-1'), record]])
    expect(serializeEntry(entry, files)).toBe(`@misc{k,\n\ttmrl-file-1 = {${FILE}}}`)
  })
})

// Braces around an escape mark it as added by the writer. A note's own `{\%}` therefore gets one
// more pair, and `{%}` gets two, so that the two remain distinct when read. A final backslash is
// spelled out, since it would otherwise escape the closing brace.
test.each([
  ['5% in C#', '5{\\%} in C{\\#}'],
  ['\\% and {\\%}', '\\% and {{\\%}}'],
  ['On C:\\', 'On C:{\\textbackslash}'],
  ['{%} \\\\% {a%}', '{{{\\%}}} \\\\{\\%} {a{\\%}}'],
])('in a note LaTeX can read “%s”, which comes back as it was', (note, written) => {
  const library = parse('@misc{k}')
  library.items[0]!.setField('Abstract', note)
  const text = serialize(library)
  expect(text).toContain(`abstract = {${written}}`)
  expect(parse(text).items[0]!.stringValueOfField('Abstract')).toBe(note)
})

it('leaves the tie between a macro and a number as it is', () => {
  // A leading "~" stays a tie only in a part after the first, as in `jan # {~1}`. At the start of
  // `title` it is an ordinary character and is escaped.
  expect(rewritten('@misc{k, month = jan # "~1", title = {~5 km}}')).toContain(
    'month = jan # {~1},\n\ttitle = {{\\textasciitilde}5 km}',
  )
})

it('refuses more fields than BibTeX can read, unless it is told not to', () => {
  // The empty `e` is never written and must not count: 97 fields plus `e` pass, 98 plus `e` throw.
  const entry = (fields: number) =>
    `@misc{big, ${Array.from({ length: fields }, (_, i) => `f${i} = 1`).join()}, e = {}}`
  expect(parse(serialize(parse(entry(97)))).items[0]?.fieldNames()).toHaveLength(97)
  const library = parse(entry(98))
  expect(() => serialize(library)).toThrow('Too many fields for item with cite key "big" (BibTeX 98-field limit)')
  expect(parse(serialize(library, Infinity)).items[0]?.fieldNames()).toHaveLength(98)
})

it('orders fields of letters and hyphens as the collator does', () => {
  // Such names are compared by character code instead of by the collator. Hyphens in the middle,
  // doubled and at the end are where the two could disagree, for example `date-added` before
  // `datea`.
  const names = ['url', 'a-b', 'ab', 'a', 'a--b', 'date-modified', 'date', 'date-added', 'datea', 'z-', 'z', 'b-a', 'b']
  const [item] = parse(`@misc{k, ${names.map(name => `${name} = 1`).join()}}`).items
  const written = [...serializeEntry(item!, new Map()).matchAll(/\t(\S+) =/g)].map(match => match[1])
  expect(written).toEqual(names.toSorted(caseInsensitiveNumericCompare))
})

it('leaves out groups without data, and writes the others by kind', () => {
  const library = parse('')
  // Pushed with script before smart, so the expected order can only come from the writer. The
  // empty static list counts as no data.
  library.groups.push(
    { kind: 'script', data: { a: plistInteger('1') } },
    { kind: 'static', data: [] },
    { kind: 'smart', data: ['x'] },
  )
  expect(serialize(library).match(/Tomarel \w+ Groups/g)).toEqual(['Tomarel Smart Groups', 'Tomarel Script Groups'])
})
