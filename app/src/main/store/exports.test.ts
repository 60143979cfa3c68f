/*
 * Pins down the text that a library becomes in the export formats and in a user's template. BibTeX
 * source runs through `parse` and `createState`, then through `exportText`, `entryText` or
 * `templateContext`, and the result is compared as a whole or searched for fragments. Some RIS
 * tests go on through `parseRis`, so they check what survives the way out and back. The tests
 * share the source `TEXT` but no state, since each builds its own document.
 */
import { expect, test } from 'vitest'
import { parse } from '#core/bibtex/read.ts'
import { texify } from '#core/tex/texify.ts'
import { compileTemplate } from '../render/panels.ts'
import { entryText, exportRis, exportText, templateContext } from './exports.ts'
import { parseRis } from './importReaders.ts'
import { createState } from './state.ts'

/**
 * `b` has only a crossref and its pages, so whatever else shows up for it is inherited from `a`.
 * The braces around `Bosch and Co` keep its "and" from splitting the name in two, and `%25` in the
 * abstract has to come out as `%`.
 */
const TEXT = `@string{things = {Things}} @string{jt = {Journal of } # things} @string{other = {O}}
@article{a, author={M{\\"u}ller, H. and {Bosch and Co}}, title={\\emph{A}, "b"}, journal=jt, pages={12 -- 34},
  keywords={x, y; z}, rating={3}, doi={10.1/x},
  abstract={Half (50%25) of A}}
@misc{b, crossref={a}, pages={e1234}}
`
/**
 * The suffix is in upper case on purpose: titles made from this path are expected to be `Thesis`,
 * so `.bib` must be cut off whatever its case.
 */
const state = () => createState(parse(TEXT), 'doc-1', '/l/Thesis.BIB')
const ids = (document: ReturnType<typeof state>) => document.library.items.map(item => item.id)

test('RIS', () => {
  // `12 -- 34` is split into SP and EP, while `e1234` is no range and stays whole in SP. The comma
  // after `Bosch and Co` is part of the expected name. The `ER  - ` lines end in a space, which
  // trimming this source would remove and so break the comparison.
  expect(exportText(state(), 'ris')).toBe(
    `TY  - JOUR
AU  - Müller, H.
AU  - Bosch and Co,
TI  - A, "b"
T2  - Journal of Things
SP  - 12
EP  - 34
DO  - 10.1/x
AB  - Half (50%) of A
KW  - x
KW  - y
KW  - z
ID  - a
ER  - 

TY  - GEN
AU  - Müller, H.
AU  - Bosch and Co,
TI  - A, "b"
T2  - Journal of Things
SP  - e1234
DO  - 10.1/x
AB  - Half (50%) of A
KW  - x
KW  - y
KW  - z
ID  - b
ER  - 
`,
  )
})

test('what RIS has other names for comes back', () => {
  const text = `@phdthesis{a, title={A}, school={S}} @techreport{b, title={B}, institution={I}, publisher={P}}
    @book{c, title={C}, series={Row}, edition={2}, publisher={P}} @incollection{d, title={D}, booktitle={C}, series={Row}}
    @constructor{e, title={E}, publisher={P}} @thesis{f, title={F}, institution={I}, type={phdthesis}}
    @report{g, title={G}, institution={I}, publisher={P}} @phdthesis{h, title={H}, institution={I}}`
  const { library } = createState(parse(text), 'doc-1')
  expect(parseRis(exportRis(library.items)).map(({ fields }) => Object.entries(fields).join(' '))).toEqual([
    'Title,A School,S',
    'Title,B Institution,I',
    'Title,C Series,Row Edition,2 Publisher,P',
    'Title,D Booktitle,C Series,Row',
    'Title,E Publisher,P',
    'Title,F School,I',
    'Title,G Institution,I',
    'Title,H School,I',
  ])
})

// Only a range of two plain numbers is split over SP and EP, which is why `12 -- 34` returns
// without its spaces. `12:1--12:14` and `1, 14` travel whole in SP, and a number of the article is
// used only when there are no pages.
test.each([
  ['pages = {12 -- 34}', '12--34'],
  ['pages = {1, 14}', '1, 14'],
  ['pages = {12:1--12:14}', '12:1--12:14'],
  ['pages = {3}, eid = {2019-12}', '3'],
  ['eid = {2019-12}', '2019-12'],
  ['articleno = {7}', '7'],
  ['article-number = {7}', '7'],
  ['art_number = {7}', '7'],
])('%s comes back from RIS as the pages %s', (fields, pages) => {
  const { library } = createState(parse(`@article{a, ${fields}}`), 'doc-1')
  expect(parseRis(exportRis(library.items))[0]!.fields).toEqual({ Pages: pages })
})

test('RIS and CSV have characters for what is saved as formulas, and other formulas as they are', () => {
  // `texify` supplies the stored form, so the test holds for whatever it writes for `°` and `±`.
  // The subscript was a formula from the start and has to stay one.
  const title = texify('1.5°C ± $x_{12}$')
  const document = createState(parse(`@misc{a, title = {${title}}, keywords = {${texify('20°C')}, b}}`), 'doc-1')
  expect(exportText(document, 'ris')).toContain('TI  - 1.5°C ± $x_{12}$\nKW  - 20°C\nKW  - b\n')
  expect(exportText(document, 'csv')).toContain('\na,misc,,1.5°C ± $x_{12}$,')
})

test('what the file wraps is one line, and addresses and formulas stay whole', () => {
  // The address holds `~`, `\_` and `--` together: the escape of the underscore must go, while the
  // other two must not turn into a space and a dash.
  const text = `@misc{a, title={Long $x_{12}$\n\t{T}itle}, url={http://x.org/~a\\_b--c}, abstract={One\n\nTwo}}`
  const document = createState(parse(text), 'doc-1')
  const lines = ['TI  - Long $x_{12}$ Title', 'UR  - http://x.org/~a_b--c', 'AB  - One Two']
  expect(exportText(document, 'ris').split('\n')).toEqual(expect.arrayContaining(lines))
  // The abstract keeps its blank line here though RIS makes it one line, since `templateEntry`
  // doesn't collapse fields that have a second form.
  const body = '{{#each entries}}{{title}}|{{field "abstract"}}{{/each}}'
  expect(compileTemplate(body)(templateContext(document))).toBe('Long $x_{12}$ Title|One\n\nTwo')
})

test('CSV quotes what would break a row', () => {
  const [header, first] = exportText(state(), 'csv').split('\n')
  expect(header).toBe('Cite Key,Type,Authors,Title,Year,Journal,Volume,Pages,Publisher,DOI')
  // `A, "b"` has a comma and quotes, so it is wrapped and each quote doubled: `"A, ""b"""`. The
  // missing year and volume still take up their cells, or the later columns would shift.
  expect(first).toBe('a,article,"Müller, H.; Bosch and Co","A, ""b""",,Journal of Things,,12 -- 34,,10.1/x')
})

test('BibTeX of chosen entries, whole and without the marks of their owner', () => {
  const document = state()
  const [a] = ids(document)
  // The text runs straight on into the entry, so this also shows that the unused macro `other`
  // stays behind, while `things` comes along because `jt` is built from it.
  const macros = '@string{things = {Things}}\n@string{jt = {Journal of } # things}\n\n@article{a,'
  // An id that no entry has is passed over without an error.
  expect(exportText(document, 'bibtex', [a!, 'gone']).startsWith(macros)).toBe(true)
  // An empty list of ids chooses nothing; only a list left out stands for the whole document.
  expect(exportText(document, 'bibtex', [])).toBe('')
  const minimal = exportText(document, 'bibtex-minimal', [a!])
  expect(minimal.startsWith(macros)).toBe(true)
  expect(minimal).toContain('keywords')
  expect(minimal).not.toContain('rating')
})

test('BibTeX of entries has their parents, each once and after its children, and what else they name', () => {
  // `P` and `p` name the same parent, `m` and `n` are each other's parent and must not lead into
  // an endless loop, and `gone` names an entry that doesn't exist.
  const text = `@misc{x} @book{p, rating = {3}} @inbook{a, crossref = {P}} @inbook{b, crossref = {p}} @misc{y}
    @misc{m, crossref = {n}} @misc{n, crossref = {m}}
    @xdata{d} @book{q, xdata = {d, gone}} @inbook{c, crossref = {q}, related = {x}}`
  const document = createState(parse(text), 'doc-1')
  const idOf = new Map(document.library.items.map(item => [item.citeKey, item.id]))
  // Reads the cite keys back from the exported text in their order. The pattern takes one
  // character after the brace, so the keys in this test have to be single letters.
  const exported = (format: 'bibtex' | 'bibtex-minimal', keys: string) =>
    Array.from(
      exportText(
        document,
        format,
        keys.split(' ').map(key => idOf.get(key)!),
      ).matchAll(/^@\w+\{(\w)/gm),
    )
      .map(match => match[1])
      .join(' ')
  expect(exported('bibtex', 'a')).toBe('a p')
  // `p` is asked for first but moves behind `a`, the last of its children.
  expect(exported('bibtex-minimal', 'p x b y a')).toBe('x b y a p')
  expect(exported('bibtex', 'm x')).toBe('m n x')
  // The parent `q` follows its child at once, whereas `x` and `d`, which are only named by
  // `related` and `xdata`, wait until after the chosen `y`.
  expect(exported('bibtex', 'c y')).toBe('c q y x d')
  expect(entryText(document, idOf.get('a')!)).not.toContain('@book')
  expect(entryText(document, 'gone')).toBe('')
})

test('BibTeX of entries has the preambles that define their commands', () => {
  // The first preamble is put together from pieces and a macro, and its command can be recognised
  // only once they are joined: `\new` + `command` + `{\noopsort}[1]{}`.
  const text = `@string{c = "command"} @preamble{"\\new" # c # "{\\noopsort}[1]{}"} @preamble{"\\newcommand{\\x}{}"}
    @misc{a, year = {{\\noopsort{2}}2001}} @misc{b}`
  const document = createState(parse(text), 'doc-1')
  const [a, b] = ids(document)
  // The entry follows directly, so neither the preamble of the unused `\x` nor the macro `c` may
  // come along.
  const preamble = '@preamble{{\\newcommand{\\noopsort}[1]{}}}\n\n@misc{a,'
  expect(exportText(document, 'bibtex', [a!]).startsWith(preamble)).toBe(true)
  expect(exportText(document, 'bibtex-minimal', [a!]).startsWith(preamble)).toBe(true)
  expect(exportText(document, 'bibtex', [b!])).toBe('@misc{b}\n')
})

test('an empty booktitle goes along, for it keeps that of the book out', () => {
  const text = '@incollection{c, booktitle = {}, title = {C}, crossref = {p}} @book{p, booktitle = {P}}'
  const document = createState(parse(text), 'doc-1')
  const [c] = ids(document)
  expect(exportText(document, 'bibtex-minimal', [c!])).toContain('@incollection{c,\n\tbooktitle = {},\n')
})

test('a chapter names its book, and a whole book no other', () => {
  const text = `@inbook{b, title = {B}} @incollection{c, title = {C}, crossref = {p}}
    @article{a, title = {A}, crossref = {p}} @book{p, title = {P}}`
  // The slice drops the header and the empty string after the final line break.
  const rows = exportText(createState(parse(text), 'doc-1'), 'csv')
    .split('\n')
    .slice(1, 5)
  // Cell 5 is the Journal column. Splitting at commas works only because no value in this test
  // contains one.
  expect(rows.map(row => row.split(',')[5])).toEqual(['', 'P', '', ''])
})

test('titles have their subtitles everywhere', () => {
  const text = `@inbook{c, title = {C}, subtitle = {On c}, crossref = {b}} @book{b, title = {B}, subtitle = {On b}}
    @incollection{d, title = {D}, booktitle = {B}, booksubtitle = {On b}}`
  const document = createState(parse(text), 'doc-1')
  for (const format of ['ris', 'csv', 'html'] as const) {
    // In order, these are the chapter's title, its book's title as venue, the book's own title,
    // and the venue of `d`, whose own title has no subtitle and doesn't match.
    const titles = exportText(document, format).match(/\b\w: On \w/g)
    expect(titles, format).toEqual(['C: On c', 'B: On b', 'B: On b', 'B: On b'])
  }
})

test('a page has proceedings as a book, and articles by their numbers', () => {
  const text = `@proceedings{p, title = {Proceedings of T}, booktitle = {T 7}}
    @article{a, title = {A}, journal = {J}, volume = 3, articleno = 12}`
  const html = exportText(createState(parse(text), 'doc-1'), 'html')
  expect(html).not.toContain('T 7')
  // There are no pages, so the article number 12 takes their place after volume 3.
  expect(html).toContain('J</span>, 3, 12. ')
})

test('people who are not named are "et al." for readers and nobody for programs', () => {
  const document = createState(parse('@misc{a, author = {Smith, John and others}}'), 'doc-1')
  expect(exportText(document, 'html')).toContain('>Smith, John, et al.<')
  expect(exportText(document, 'ris')).not.toMatch(/others|et al/)
  expect(exportText(document, 'csv')).toContain('a,misc,"Smith, John",')
})

test('a template sees every entry, escaped', () => {
  // Inside `each`, `title` is that of the entry and no longer that of the document. `RATING` is
  // spelled unlike the field to show that `field` ignores case.
  const body =
    '{{title}} {{count}}:{{#each entries}} {{citeKey}} {{title}} {{field "RATING"}} {{join authors "/"}};{{/each}}'
  // The count is 1 although the document has two entries, because the limit applies before
  // counting.
  expect(compileTemplate(body)(templateContext(state(), { limit: 1 }))).toBe(
    'Thesis 1: a A, &quot;b&quot; 3 Müller, H./Bosch and Co;',
  )
  expect(exportText(state(), 'html')).toContain('<h1>Thesis <span class="count">(2)</span></h1>')
})

test('a page has characters in the place of formulas', () => {
  // The escaped dollars are money: once unescaped, they must not be taken for the two ends of a
  // formula.
  const document = createState(parse('@misc{a, title = {The $k$-core of CO$_2$, \\$5 to \\$10}}'), 'doc-1')
  expect(exportText(document, 'html')).toContain('The k-core of CO₂, $5 to $10<')
})

// However the DOI is stored, its resolver or prefix is taken off before the template puts one in
// front, so it never appears twice.
test.each(['10.1/x', 'https://doi.org/10.1/x', 'http://dx.doi.org/10.1/x', 'doi:10.1/x'])('a page links %s', doi => {
  const html = exportText(createState(parse(`@misc{a, doi = {${doi}}}`), 'doc-1'), 'html')
  expect(html).toContain('<a href="https://doi.org/10.1/x">https://doi.org/10.1/x</a>')
})
