/*
 * Checks that findReplace finds text as people read it, whatever TeX spells it, and that what it
 * writes back is right in the stored field. Each test parses a small library into a fresh state,
 * sends requests to it and compares the raw field, so the exact TeX spelling counts and not only
 * how it looks. Applying changes the state itself, so where a test sends several requests each one
 * works on what the last one left, and their order matters.
 */
import { expect, test } from 'vitest'
import { encodeTmrlFile } from '#core/bibtex/attachment.ts'
import { parse } from '#core/bibtex/read.ts'
import type { FindReplaceRequest } from '#core/shared/contract.ts'
import { findReplace } from './findReplace.ts'
import { encodeCompressed, readAbstract, readAnnotation } from './noteFields.ts'
import { serializeDocument } from './saving.ts'
import { createState } from './state.ts'
import type { DocumentState } from './state.ts'
import { undo, undoState } from './undo.ts'

const open = (text: string) => createState(parse(text), 'doc-0', '/lib/a.bib')

/**
 * The request is spread last, so a test names only what differs from a plain preview that ignores
 * letter case. Without a find the search returns at once.
 */
const search = (state: DocumentState, request: Partial<FindReplaceRequest>) =>
  findReplace(state, { find: '', replace: '', regex: false, caseSensitive: false, apply: false, ...request })

test('a preview shows what applying then does, as one step', () => {
  const state = open('@misc{a, pages = {10--20}} @misc{b, pages = {7}, note = {1--2, 3--4}}')
  // The dash here is the shown one, not two hyphens, so the pattern runs over the shown text,
  // where the stored 10--20 reads 10–20.
  const request = { find: String.raw`(\d+)–(?<end>\d+)`, replace: '$1-$<end>', regex: true }
  const preview = search(state, request)
  expect(preview).toMatchObject({ total: 3, applied: false, dirty: false })
  // Both sides are in the shown form. The pages of b hold no range and are not listed, while its
  // note has two in one field: three matches in two fields.
  expect(preview.matches.map(({ field, before, after, count }) => [field, before, after, count])).toEqual([
    ['Pages', '10–20', '10-20', 1],
    ['Note', '1–2, 3–4', '1-2, 3-4', 2],
  ])
  // Only a request with apply takes a snapshot, so a preview must leave no undo step behind.
  expect(undoState(state).canUndo).toBe(false)
  expect(search(state, { ...request, apply: true })).toEqual({ ...preview, applied: true, dirty: true })
  expect(state.library.items[0]!.stringValueOfField('pages')).toBe('10-20')
  undo(state)
  // One undo reaches both entries, and the two hyphens return as they were stored, not as the dash
  // that the search showed.
  expect(state.library.items[1]!.stringValueOfField('note')).toBe('1--2, 3--4')
})

// Plain text is taken literally on both sides, so the dot finds no "x" and dollar signs go in as
// typed. In a pattern they have their usual meaning: on "axb", $1 is "x", $$ is one dollar, the
// text before and after the match is empty, and $& is "axb". The needless escape \- is refused
// under the "u" flag and must work without it. An empty match steps over the emoji as one
// character, giving three dots and not four.
test.each<[string, Partial<FindReplaceRequest>, string]>([
  ['Alpha ALPHA', { find: 'alpha', replace: 'b' }, 'b b'],
  ['Alpha alpha', { find: 'alpha', replace: 'b', caseSensitive: true }, 'Alpha b'],
  ['axb a.b', { find: 'a.b', replace: '$& $$' }, 'axb $& $$'],
  ['axb', { find: 'a(.)b', replace: "$1$$[$`|$'|$&]", regex: true }, 'x$[||axb]'],
  ['a-b', { find: String.raw`\-`, replace: '+', regex: true }, 'a+b'],
  ['😀a', { find: 'x*', replace: '.', regex: true }, '.😀.a.'],
])('in "%s" %o gives "%s"', (note, request, expected) => {
  const state = open(`@misc{a, note = {${note}}}`)
  search(state, { ...request, apply: true })
  expect(state.library.items[0]!.stringValueOfField('note')).toBe(expected)
})

// Each row is a find, a replacement, the stored title and the title afterwards. A blank in the
// find also matches a line break or a tie, and an accented letter matches each TeX or Unicode
// spelling of it. The reverse must not happen: "u" is not found inside an encoded "ü" or a command
// name. Where a replacement would run into a command before it, a {} keeps them apart, as in
// \o{}s. A find with a brace or backslash is compared with the stored text instead.
test.each([
  [
    'Müller',
    'Maier',
    String.raw`M{\"u}ller, M\"uller, M{\"{u}}ller, MÜLLER, Mu` + '\u0308ller',
    'Maier, '.repeat(4) + 'Maier',
  ],
  ['of the Art', 'of Art', 'State of\n\t the~Art of {t}he {A}rt', 'State of Art of Art'],
  ['E. Knuth', 'K.', 'Donald~E.~Knuth', 'Donald~K.'],
  ['&', 'and', 'Science {\\&} Technology & \\& more', 'Science and Technology and and more'],
  ['EUR', '$$5$ $&', 'EUR 3', '$$5$ $& 3'],
  ['u', 'ue', 'M{\\"u}ller, {\\em u}', 'M{\\"u}ller, {\\em ue}'],
  ['s', 'z', 'Stra{\\ss}e', 'ztra{\\ss}e'],
  ['don’t', 'do', "I don't", 'I do'],
  ["`so'", 'so', "``or `so' ''", "``or so ''"],
  ['1--2', '3', '1--2, 1–2', '3, 3'],
  ['±', '+', '1 $\\pm$ 2', '1 + 2'],
  ['\u00ad', '', 'well-known', 'well-known'],
  // Groups and commands around what is found, or half in it, stay whole.
  ['Same', 'Other', '{S}ame {{Same}} \\emph{Same} \\textbf{Sa}me', '{Other} {{Other}} \\emph{Other} \\textbf{Other}'],
  ['a b', 'x', 'a {b} {\\em c a} b a \\emph{b c}', 'x {\\em c x} x\\emph{ c}'],
  ['tex', 'x', '\\LaTeX{} and \\TeX', 'Lax and x'],
  ['/', 's', 'K\\o/l, \\o/', 'K\\o{}sl, \\o{}s'],
  ['-', ' ', '\\LaTeX-based', '\\LaTeX{} based'],
  ['~10', 'about 10', 'In 10 of ~10', 'In 10 of about 10'],
  ['http:', 'https:', '\\url{http://x.org/a\\_b}', '\\url{https://x.org/a\\_b}'],
  // TeX is found as it is stored.
  ['\\"u', 'ü', 'M{\\"u}ller', 'M{ü}ller'],
  ['{A}', 'A', '{A} B', 'A B'],
])('finds "%s" however it is written', (find, replace, title, expected) => {
  const state = open(`@misc{a, title = {${title}}}`)
  search(state, { find, replace, apply: true })
  expect(state.library.items[0]!.stringValueOfField('title')).toBe(expected)
})

// Keys that lead to an entry stay while the text around them changes, even in the optional
// argument of the same command. [[Mueller99]] may change because no entry has that key. A citation
// gives way only when it is sought itself and the new one leads somewhere: [[other]] is accepted,
// [[Müller]] is not. Putting in "[[" before a citation would swallow it, so that change is dropped
// as well. The field "related" holds keys and changes only when it is chosen by name.
test.each<[string, string, Partial<FindReplaceRequest>, string]>([
  ['annote', 'Mueller, [[Mueller]], [[Mueller99]]', {}, 'Müller, [[Mueller]], [[Müller99]]'],
  [
    'note',
    String.raw`Mueller \textcite[Mueller][]{x, Mueller}`,
    {},
    String.raw`Müller \textcite[Müller][]{x, Mueller}`,
  ],
  ['note', String.raw`\cite{Mueller}`, { find: 'cite', replace: 'mention' }, String.raw`\cite{Mueller}`],
  ['note', String.raw`\cite{Mueller}`, { replace: 'mueller' }, String.raw`\cite{Mueller}`],
  ['annote', '[[Mueller]] Mueller', { replace: 'other' }, '[[Mueller]] other'],
  ['annote', '[[Mueller]] Mueller', { find: '[[Mueller]]', replace: '[[other]]' }, '[[other]] Mueller'],
  ['annote', '[[Mueller]]', { find: '[[Mueller]]', replace: '[[Müller]]' }, '[[Mueller]]'],
  ['annote', 'Ms [[Mueller]]', { find: 'Ms', replace: '[[' }, 'Ms [[Mueller]]'],
  ['note', String.raw`Mueller \Citet{Mueller}`, {}, String.raw`Müller \Citet{Mueller}`],
  [
    'note',
    String.raw`Text \textcite{Mueller} \textcite{gone}`,
    { find: 'text', replace: 'Paper' },
    String.raw`Paper \textcite{Mueller} \textcite{gone}`,
  ],
  [
    'note',
    String.raw`\cite{Mueller}`,
    { find: String.raw`\\cite\{.*?\}`, replace: String.raw`\cite{other}`, regex: true },
    String.raw`\cite{other}`,
  ],
  ['related', 'Mueller', {}, 'Mueller'],
  ['related', 'Mueller', { field: 'Related', replace: 'other' }, 'other'],
])('the %s “%s” goes on citing an entry after %o', (field, text, request, expected) => {
  const state = open(`@misc{Mueller} @misc{other} @misc{a, ${field} = {${text}}}`)
  const all = { find: 'Mueller', replace: 'Müller', ...request }
  const { total } = search(state, all)
  // The preview has to come first, since applying changes the text. Both totals agree only if the
  // preview also leaves out the changes that would break a citation.
  expect(search(state, { ...all, apply: true }).total).toBe(total)
  expect(state.library.items[2]!.stringValueOfField(field)).toBe(expected)
})

// No entry has most of these keys, yet a chance match inside one must not alter it: "it" leaves
// smith alone, and "tw" changes tw1 but not tws. A replacement that is empty or brings in a blank
// leaves the key as it is, unless the find includes the braces or the whole command. The comma
// between two keys is no text either, while the one after the citation is.
test.each([
  ['it', 'IT', String.raw`it \cite{parent, smith}`, String.raw`IT \cite{parent, smith}`],
  ['parent', 'child', String.raw`\cite{a, parent2}`, String.raw`\cite{a, child2}`],
  ['tw', 'two', String.raw`\cite{tw1} \cite{tws}`, String.raw`\cite{two1} \cite{tws}`],
  ['n', 'nn', String.raw`\cite{An}`, String.raw`\cite{Ann}`],
  ['gone', '', String.raw`\cite{gone}`, String.raw`\cite{gone}`],
  ['gone', 'long gone', String.raw`gone, \cite{gone1968}`, String.raw`long gone, \cite{gone1968}`],
  ['{gone', '{long gone', String.raw`{gone} \cite{gone}`, String.raw`{long gone} \cite{gone}`],
  ['Life', 'My life', String.raw`\APACcitebtitle{Life, and so on}`, String.raw`\APACcitebtitle{My life, and so on}`],
  [String.raw`\cite{gone}`, '', String.raw`See \cite{gone}`, 'See '],
  ['{gone}', '{lost}', String.raw`\cite{gone}`, String.raw`\cite{lost}`],
  ['gone, lost', 'Ann', String.raw`\cite{gone, lost}`, String.raw`\cite{Ann}`],
  [', ', ' and ', String.raw`\cite{gone, lost}, \cite{Ann}`, String.raw`\cite{gone, lost} and \cite{Ann}`],
])('“%s” becomes “%s” in a citation that leads nowhere only when it is sought', (find, replace, note, expected) => {
  const state = open(`@misc{Ann} @misc{a, note = {${note}}}`)
  search(state, { find, replace, apply: true })
  expect(state.library.items[1]!.stringValueOfField('note')).toBe(expected)
})

// The first pattern matches the whole note, citations included, and is allowed because the same
// keys are cited afterwards.
test('what changes around a citation may be matched with it', () => {
  const state = open(String.raw`@misc{a, note = {See \cite[p. 3]{a} and \cite{gone}}}`)
  search(state, { find: '^(.+)$', replace: '$1.', regex: true, apply: true })
  search(state, { find: 'p. 3', replace: 'p. 4', apply: true })
  expect(state.library.items[0]!.stringValueOfField('note')).toBe(String.raw`See \cite[p. 4]{a} and \cite{gone}.`)
})

// The nested repetition can split twenty words without a colon in a vast number of ways. The first
// entry does match, but fields are written only after the whole search has ended, so it keeps its
// "x:".
test('a pattern without end is given up, and nothing has changed', () => {
  const state = open(`@misc{a, note = {x:}} @misc{b, note = {${'word '.repeat(20)}}}`)
  const result = search(state, { find: String.raw`(\w+\s?)+:`, regex: true, apply: true })
  expect(result).toMatchObject({ matches: [], applied: false, dirty: false })
  expect(result.error).toContain('too long')
  expect(state.library.items[0]!.stringValueOfField('note')).toBe('x:')
})

test('of many matches the first are listed and all are counted', () => {
  const state = open(Array.from({ length: 45 }, (_, n) => `@misc{k${n}, note = {a a}}`).join('\n'))
  const { matches, fields, total } = search(state, { find: 'a', apply: true })
  // The list ends at 40 entries, k0 to k39, but the counts cover all 45 with two matches each. The
  // search after it finds none, so the unlisted entries were replaced too.
  expect([matches.length, matches[39]!.citeKey, fields, total]).toEqual([40, 'k39', 45, 90])
  expect(search(state, { find: 'a' }).total).toBe(0)
})

test('an invalid pattern is told, and nothing to find is no work', () => {
  const state = open('@misc{a, note = {(}}')
  const result = search(state, { find: '(', regex: true, apply: true })
  expect(result).toMatchObject({ matches: [], total: 0, applied: false, dirty: false })
  expect(result.error).toContain('(')
  expect(search(state, { apply: true })).toEqual({ matches: [], fields: 0, total: 0, applied: false, dirty: false })
})

// A title built from a macro is searched by its expanded value, "Ada 1". A field asked for by name
// is reported in the spelling of the request, and an unknown id or group adds no entries.
test('searches the chosen entries and field, macros included; Crossref only when chosen, and never encoded data', () => {
  const blob = encodeTmrlFile({ relativePath: 'x.pdf' })
  const state =
    open(`@string{m = {Ada}} @misc{a, title = m # { 1}, note = {Ada}} @misc{b, title = {Ada}, crossref = {a}}
    @misc{c, tmrl-file-1 = {${blob}}, tmrl-annotation = {${encodeCompressed('Ada')}}}`)
  const ids = state.library.items.map(item => item.id)
  const found = (request: Partial<FindReplaceRequest>) =>
    search(state, { find: 'a', ...request }).matches.map(({ citeKey, field }) => `${citeKey} ${field}`)
  expect(found({})).toEqual(['a Title', 'a Note', 'b Title'])
  expect(found({ field: 'title', itemIds: [ids[0]!, 'gone'] })).toEqual(['a title'])
  expect(found({ field: 'Crossref' })).toEqual(['b Crossref'])
  expect(found({ field: 'Tmrl-File-1' })).toEqual([])
  expect(found({ groupId: 'g#0#0' })).toEqual([])
})

test('patterns see what is shown; with a brace, a backslash or two hyphens in them, what is stored', () => {
  // In a raw string \n is a backslash and a letter, so the replace turns it into a real line
  // break, which the shown text must then read as a blank.
  const state = open(String.raw`@misc{a, title = {The {\"O}rsted\n  \emph{B}ook}}`.replace('\\n', '\n'))
  const replaced = (find: string, replace: string) => {
    const { matches } = search(state, { find, replace, regex: true, apply: true })
    return [matches[0]!.before, state.library.items[0]!.stringValueOfField('title')]
  }
  // \S does not make this a search of stored TeX: in a pattern only an escaped brace or backslash
  // does, or two hyphens.
  expect(replaced('^The (\\S+) (.*)$', '$2: $1')).toEqual(['The Örsted Book', 'Book: Örsted'])
  expect(replaced('(B)ook', '\\emph{$1}ook')).toEqual(['Book: Örsted', '\\emph{B}ook: Örsted'])
  expect(replaced('\\\\emph\\{(.)\\}', '$1')).toEqual(['\\emph{B}ook: Örsted', 'Book: Örsted'])
  const ranges = open('@misc{a, pages = {10--20}}')
  search(ranges, { find: String.raw`(\d+)--(\d+)`, replace: '$2--$1', regex: true, apply: true })
  expect(ranges.library.items[0]!.stringValueOfField('pages')).toBe('20--10')
})

// A percent sign in a note is stored as %25, so in "50%25 of 25" only the last 25 may be found. An
// abstract has no such escape, and a typed %25 must read back unchanged.
test.each([
  ['annote', '50%25 of 25', '25', '30', '50% of 30'],
  ['annote', '50%25', '%', '{', '50{'],
  ['abstract', '{\\"U}ber 5% x', 'x', 'y', '{\\"U}ber 5% y'],
  ['abstract', 'plain', 'plain', '%25', '%25'],
  ['annote', '\\cite{a}', 'cite', 'citet', '\\citet{a}'],
  ['annote', 'One ~~M{\\"u}ller~~\n\n- Two', 'müller~~ - two', 'x', 'One ~~x'],
])('replaces in the %s "%s" as it is read', (field, stored, find, replace, expected) => {
  const state = open(`@misc{a, ${field} = {${stored}}}`)
  search(state, { find, replace, apply: true })
  // Saving and parsing again shows that the result survives in the file: a lone brace, as in
  // "50{", would upset the entry if it were written bare.
  const [item] = open(serializeDocument(state)).library.items
  expect((field === 'annote' ? readAnnotation : readAbstract)(item!)).toBe(expected)
})
