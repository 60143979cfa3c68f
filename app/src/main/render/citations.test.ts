/*
 * Checks how entries written in BibTeX come out as citations and reference lists: as HTML for
 * notes, as plain text and as RTF. Most cases take the same path: BibTeX text is parsed, turned
 * into CSL items, rendered in a named style and compared word for word, often after the markup is
 * taken off. Some use the shared works at the top, others parse an entry made for one rule. Small
 * styles are registered along the way for layouts that the built-in ones don't have, and they must
 * be registered before the cases that name them run.
 */
import { expect, test } from 'vitest'
import { parse } from '#core/bibtex/read.ts'
import { toCslItem } from '../store/cslItem.ts'
import { formatReferences } from '../services/citation.ts'
import {
  authorNames,
  cslBibliography,
  cslCitation,
  formatCitation,
  htmlToPlain,
  renderBibliography,
  renderCite,
} from './citations.ts'
import type { CslItem } from './csl.ts'
import { addStyle } from './cslProcessor.ts'
import { renderNotes } from './notes.ts'
import { htmlToRtf, wrapRtf } from './rtf.ts'

/**
 * Goes through the real parser, so the tests cover the reading of TeX as well as the rendering.
 * The map keeps the order of the text, which lets a test take the first item from `values()`. A
 * repeated cite key would replace the earlier entry.
 */
const library = (text: string) => new Map(parse(text).items.map(item => [item.citeKey, toCslItem(item)]))
/**
 * Many tests below quote these works literally, so changing a field breaks them. Besides two
 * ordinary works there are a key, an author and a title full of markup characters, a year that is
 * no number, an article without an author, and a name with a particle.
 */
const works = library(`
@article{a, author={Smith, John and Doe, Ann}, year=2020, title={On things}, journal={Journal of Things}, volume=12, number=3, pages={1--5}}
@book{b, author={M{\\"u}ller, H.}, year=2019, title={Book title}, volume=2, url={https://x.org/?a=1&b=2/}}
@misc{x"y"<z, author={{W<b>HO}}, title={Raw <u>&</u> co}}
@article{p, author={Brown, Bob}, title={Soon}, journal={J}, year={in press}}
@article{t, title={Unsigned}, journal={J}, year=2001}
@book{v, author={von Neumann, John}, year=1958, title={Brains}}
`)
/**
 * Answers undefined for an unknown key, which is what makes a citation come out as missing.
 */
const resolve = (key: string): CslItem | undefined => works.get(key)

// The plain case with every usual field. The double hyphen of the pages becomes an en dash, and
// the number stands in brackets after the volume.
test('an article in APA', () => {
  expect(htmlToPlain(formatCitation(works.get('a')!, 'apa'))).toBe(
    'Smith, J., & Doe, A. (2020). On things. Journal of Things, 12(3), 1–5.',
  )
})

/**
 * The span that a note holds around a citation. The keys in `data-cite` stand as the command gave
 * them, joined by commas.
 */
const cited = (html: string, key = 'a') => `<span class="tq-icite" data-cite="${key}">${html}</span>`
/**
 * The key must be passed in escaped, as the last case below does, because it is put into the HTML
 * as it is.
 */
const missing = (key: string) =>
  `<span class="tq-icite tq-icite--missing" title="No entry for this cite key">?${key}</span>`

// A known and an unknown key in one command part ways: the known one is rendered with the notes
// before and after it, the unknown one follows as a span of its own. For `\citet{a,b}` the text
// has Müller before Smith, while `data-cite` keeps the order a,b.
test.each([
  ['\\citep[see][p. 4]{b,zz}', `${cited('(see Müller, 2019, p. 4)', 'b')} ${missing('zz')}`],
  ['\\citet[pp.~4--5]{a}', cited('Smith &amp; Doe (2020, pp. 4–5)')],
  ['\\citet{a,b}', cited('Müller (2019); Smith &amp; Doe (2020)', 'a,b')],
  ['\\citeauthor{a}', cited('Smith and Doe')],
  ['\\nocite{a}', ''],
  ['\\fullcite{zz}', missing('zz')],
  ['\\cite{}', missing('')],
  ['\\citep{y"<}', missing('y&quot;&lt;')],
])('%s', (command, html) => expect(renderCite(command, resolve, 'apa')).toBe(html))

/** Styles of the shapes that have no brackets around a citation. */
const styleOf = (styleClass: string, layout: string) =>
  `<style xmlns="http://purl.org/net/xbiblio/csl" version="1.0" class="${styleClass}"><info/><citation>${layout}</citation></style>`
// Numbers set as superscripts, with nothing around them that could take in a note such as "see".
addStyle(
  'raised',
  styleOf('in-text', '<layout vertical-align="sup" delimiter=","><text variable="citation-number"/></layout>'),
)
// The brackets belong to each number and not to the whole citation, so two works give "[1], [2]".
addStyle(
  'bracketed',
  styleOf('in-text', '<layout delimiter=", "><text variable="citation-number" prefix="[" suffix="]"/></layout>'),
)
// Has the year of the first publication in square brackets inside the round ones, for the case
// with an `origdate` further down.
addStyle(
  'first year in brackets',
  styleOf(
    'in-text',
    `<layout prefix="(" suffix=")"><names variable="author"><name form="short"/></names>
    <date variable="original-date" prefix=" [" suffix="]"><date-part name="year"/></date>
    <date variable="issued" prefix=" "><date-part name="year"/></date></layout>`,
  ),
)
// A style of the class "note", in which a citation is a full sentence ending in a full stop.
addStyle(
  'footnotes',
  styleOf(
    'note',
    `<layout suffix="." delimiter="; "><names variable="author"/><text variable="title" prefix=", "/>
    <date variable="issued" prefix=" (" suffix=")"><date-part name="year"/></date></layout>`,
  ),
)

// Where the words before and after a citation go. A single bracketed number takes them in, "[see
// 1, p. 4]", but two numbers leave them outside. A footnote puts the page before its closing full
// stop. With several authors in the text, the page goes to the last work: only the second one gets
// "p. 4".
test.each([
  ['raised', '\\citep[see][p. 4]{b}', 'see 1, p. 4'],
  ['raised', '\\citet[p. 4]{b,a}', '1,2, p. 4'],
  ['bracketed', '\\citep[see][p. 4]{b}', '[see 1, p. 4]'],
  ['bracketed', '\\citep[see][p. 4]{b,a}', 'see [1], [2], p. 4'],
  ['footnotes', '\\citep[see][p. 4]{v}', 'see John von Neumann, Brains (1958), p. 4.'],
  ['footnotes', '\\citet[p. 4]{v}', 'John von Neumann, Brains (1958), p. 4.'],
  ['apa', '\\citet[p. 4]{a,x"y"<z}', 'Smith & Doe (2020); W<b>HO (n.d., p. 4)'],
  ['apa', '\\citet[see][]{p,t}', 'see Brown (in press); “Unsigned” (2001)'],
  ['apa', '\\citet{v}', 'von Neumann (1958)'],
  ['apa', '\\citeauthor{v}', 'von Neumann'],
])('notes in the style %s: %s', (style, command, text) =>
  expect(htmlToPlain(renderCite(command, resolve, style))).toBe(text),
)

// Library text reaches the page as HTML, so a key, name or title with angle brackets or quotes
// must stay text.
test('what a library holds never becomes a tag or an attribute', () => {
  // Both ways of rendering go through the check, in two styles, since each puts the fields
  // together by its own layout.
  const html = formatCitation(works.get('x"y"<z')!, 'apa') + renderBibliography(['x"y"<z'], resolve, 'vancouver')
  // Looks for the raw pieces of the key, the author and the title. Italics aren't in the pattern,
  // because a style may add those itself.
  expect(html).not.toMatch(/<z|"y"|<b>|<u>/)
})

test('names in et al. and in full', () => {
  // The cast stands in for a full item: the names are all that this function is given to work on.
  const item = { author: ['A', 'B', 'C'].map(family => ({ family })) } as CslItem
  // Three authors are shortened to the first unless all are asked for, and then a comma stands
  // before the "and".
  expect([authorNames(item, false), authorNames(item, true)]).toEqual(['A et al.', 'A, B, and C'])
})

// "and others" must come out as "et al." and not as a person called Others. The author list has
// one name before it and the editor list two, as styles punctuate the two differently.
test.each([
  ['apa', 'Smith, J. et al. (2020). T. In A. Doe, B. Roe, et al. (Eds.), B.', '(Smith et al., 2020)'],
  ['vancouver', '1. Smith J et al. T. In: Doe A, Roe B, et al., editors. B. 2020.', '(1)'],
  ['harvard1', 'Smith, J. et al. (2020) “T,” in A. Doe, B. Roe, et al. (eds.) B.', '(Smith et al., 2020)'],
])('unnamed others in %s', (style, reference, cited) => {
  // The entry is left open here on purpose: the next line adds the remaining fields and the
  // closing brace.
  const entry = '@incollection{o, author={Smith, John and others}, editor={Doe, A. and Roe, B. and others}'
  const items = [...library(`${entry}, title={T}, booktitle={B}, year=2020}`).values()]
  expect([cslBibliography(items, style).trim(), cslCitation(items, style)]).toEqual([reference, cited])
  // In this mode the names stand alone, without year or number, so the result is the same for all
  // three styles.
  expect(cslCitation(items, style, { mode: 'author' })).toBe('Smith et al.')
})

// The letters after a year follow the sorted list: "Apes" comes before "Zebras", so the work cited
// first reads 2020b. In a numeric style the order of citing counts instead, and Zebras is 1.
test.each([
  ['apa', '(Doe, 2020b) (Doe, 2020a) Doe, A. (2020a). Apes.', 'Doe, A. (2020a). Apes. Doe, A. (2020b). Zebras.'],
  ['vancouver', '(1) (2) 2. Doe A. Apes. 2020.', '1. Doe A. Zebras. 2020. 2. Doe A. Apes. 2020.'],
])('citations of a note agree with its list in %s', (style, citations, list) => {
  const cited = library(`
    @book{z, author={Doe, Ann}, title={Zebras}, year=2020}
    @book{a, author={Doe, Ann}, title={Apes}, year=2020}`)
  // The callback for a citation is handed all the keys of the note and passes them on to
  // renderCite. Without them a citation would know just its own works and could not agree with the
  // list on letters or numbers.
  const html = renderNotes(
    '\\citep{z} \\citep{a} \\fullcite{a}\n\n@references',
    key => cited.has(key),
    (command, keys) => renderCite(command, key => cited.get(key), style, false, keys),
    keys => renderBibliography(keys, key => cited.get(key), style),
  )
  expect(htmlToPlain(html)).toBe(`${citations} ${list}`)
})

// An entry with no more than a journal gives an empty string and not a stray full stop or "n.d.".
test('an entry that says nothing yet has no reference', async () => {
  const [empty] = library('@article{new, journal={J}}').values()
  expect(formatCitation(empty!, 'apa')).toBe('')
  // It is also dropped from a list, and the count doesn't skip for it: two items go in, one comes
  // out, and that one is number 1.
  expect(await formatReferences([empty!, works.get('a')!], 'vancouver')).toEqual([expect.stringContaining('1. Smith')])
})

test.each([
  ['apa', 'new | new | new | new | (Smith & Doe, 2020) | Smith, J., & Doe, A. (2020).'],
  ['vancouver', 'new | new | new | new | (1) | 1. Smith J, Doe A.'],
])('a note calls it by its key, and it takes no number in %s', (style, start) => {
  // The empty entry is put first, so it would take number 1 if it were counted. The expected "(1)"
  // for the article shows that it isn't.
  const cited = new Map([...library('@article{new, journal={J}}'), ...works])
  const html = renderNotes(
    '\\citep[see][p. 4]{new} | \\citet{new} | \\citeauthor[see]{new} | \\fullcite{new} | \\citep{new,a} | @references',
    key => cited.has(key),
    (command, keys) => renderCite(command, key => cited.get(key), style, false, keys),
    keys => renderBibliography(keys, key => cited.get(key), style),
  )
  // Compares the beginning alone, because the reference list goes on with the title and the rest.
  expect(htmlToPlain(html).slice(0, start.length)).toBe(start)
})

test('a numeric style counts through the list, however long', async () => {
  // A reference standing alone is numbered from 1, and the number follows directly on the opening
  // tag.
  expect(renderCite('\\fullcite{a}', resolve, 'vancouver')).toContain('>1. Smith J, Doe A. On things.')
  // The copies make 120 separate objects out of two works, b at even places and a at odd ones.
  // Repeated works must not be merged, or the count would stop early.
  const items = Array.from({ length: 120 }, (_, i) => ({ ...works.get(i % 2 ? 'a' : 'b')! }))
  // parseInt reads the digits at the start and stops at the full stop: "12. Smith" gives 12.
  const numbers = (await formatReferences(items, 'vancouver')).map(html => Number.parseInt(htmlToPlain(html), 10))
  expect(numbers).toEqual(items.map((_, i) => i + 1))
})

test('a printed list tells apart the works of one author and year, in the order given', async () => {
  // Two works that differ in nothing but the title, given in reverse alphabetical order.
  const list = ['Zoo', 'Ape'].map(title => ({ ...works.get('b')!, title }))
  const texts = (await formatReferences(list, 'apa')).map(html => htmlToPlain(html).slice(0, 24))
  // The letters follow the titles, so Ape is 2019a, yet Zoo still stands first as it was given.
  // The first 24 characters reach just past the title's three letters.
  expect(texts).toEqual(['Müller, H. (2019b). Zoo ', 'Müller, H. (2019a). Ape '])
})

test('a style that is registered anew is used from then on', () => {
  const style = (word: string) =>
    `<style xmlns="http://purl.org/net/xbiblio/csl" version="1.0" class="in-text"><info/><citation><layout><text value="${word}"/></layout></citation></style>`
  // The style is used between the two registrations, so a processor kept from the first one would
  // still print "old" in the second round.
  for (const word of ['old', 'new']) {
    addStyle('own', style(word))
    expect(cslCitation([works.get('a')!], 'own')).toBe(word)
  }
  // A name that was never registered doesn't fail: the citation comes out in the form that APA
  // gives it.
  expect(cslCitation([works.get('a')!], 'gone')).toBe('(Smith & Doe, 2020)')
})

// With the resolver's address, with a prefix, and bare with a TeX escape: all three forms must
// lead to one address. The "<" after it in the check makes sure that nothing is left hanging at
// its end.
test.each(['https://doi.org/10.1/x_y', 'doi:10.1/x_y', '10.1/x\\_y'])('the DOI %s makes an address that works', DOI => {
  expect(formatCitation({ ...works.get('a')!, DOI }, 'apa')).toContain(' https://doi.org/10.1/x_y<')
})

test('what TeX writes in plain characters is printed as TeX would', () => {
  // In running text `~` is a blank, `---` an em dash and doubled marks are quotes. Inside the
  // formula `$f--g$` the hyphens must stay, and `{\textasciitilde}` is a real tilde.
  const [item] = library(
    "@article{t, author={Knuth, D.~E.}, title={On ``old'' things---$f--g$}, year=1999, journal={J.~{\\textasciitilde}ACM}, number={3--4}}",
  ).values()
  expect(cslBibliography([item!], 'apa').trim()).toBe('Knuth, D. E. (1999). On “old” things—$f--g$. J. ~ACM, (3–4).')
})

// A mark that opens a name, as in al-‘Azm, is told apart from an apostrophe, as in ’t Hooft and
// ’n’. The German quotes stay as typed, and the full stop goes inside the closing English ones.
test("quotes and apostrophes are those of the text's language", () => {
  const [item] = library(
    "@article{q, author={al-`Azm, S. and 't Hooft, G.}, title={Rock 'n' Roll: „Guten Tag“ and ``don't''}, journal={J}, year=1999}",
  ).values()
  expect(cslBibliography([item!], 'apa').trim()).toBe(
    'al-‘Azm, S., & ’t Hooft, G. (1999). Rock ’n’ Roll: „Guten Tag“ and “don’t.” J.',
  )
})

// Given names in Latin letters shrink to an initial, which keeps its diacritic or the sign before
// it. In the Devanagari, Armenian and Georgian cases the given name stays whole, and the Chinese
// and Korean names are written together without a comma.
test.each([
  ['Țiriac, Ștefan', 'Țiriac, Ș.'],
  ['Ḥasan, ʿAlī', 'Ḥasan, ʿA.'],
  ['Nguyễn, Ưu', 'Nguyễn, Ư.'],
  ['Abd al-Malik, Ann', 'Abd al-Malik, A.'],
  ['प्रेमचंद, मुंशी', 'प्रेमचंद, मुंशी.'],
  ['Թումանյան, Հովհաննես', 'Թումանյան, Հովհաննես.'],
  ['რუსთაველი, შოთა', 'რუსთაველი, შოთა.'],
  ['毛, 泽东', '毛泽东.'],
  ['김, 철수', '김철수.'],
])('the name %s is printed as is usual where it comes from', (author, text) => {
  // The braces around the name are those of the field, so the comma inside still divides family
  // name and given name.
  const [item] = library(`@book{n, author = {${author}}, title = {T}, year = 2020}`).values()
  expect(cslBibliography([item!], 'apa').trim()).toBe(`${text} (2020). T.`)
})

test('works by people whose given name is only a mark are told apart', () => {
  // Given name, family name and year are the same, and there is no title, so nothing but the
  // letters can tell the two works apart.
  const items = [...library('@book{c, author={Doe, .}, year=2020}\n@book{d, author={Doe, .}, year=2020}').values()]
  expect(cslCitation(items, 'apa')).toBe('(Doe, 2020a, 2020b)')
})

// A hyphen becomes a dash where the number is a range, such as 3-4, but not in 2019-07, 754-2019
// or B12-1. A short last page is filled up, 207--9 to 207–209. The comma in 10,123 belongs to the
// number, while the one in 105,207 parts two ranges.
test.each([
  ['apa', 'techreport', 'number = {2019-07}', '(1922–1931). T (Technical Report No. 2019-07).'],
  ['apa', 'techreport', 'number = {hep-th/9401001}', '(1922–1931). T (Technical Report hep-th/9401001).'],
  ['apa', 'misc', 'number = {754-2019}', '(1922–1931). T (No. 754-2019).'],
  ['apa', 'article', 'journal = {J}, volume = 3, number = {3-4}, langid = {magyar}', '(1922–1931). T. J, 3(3–4).'],
  [
    'harvard1',
    'article',
    'journal = {J}, volume = 3, number = {2019-07}, pages = {12:1--12:15}',
    '(1922–1931) “T,” J, 3(2019-07), pp. 12:1–12:15.',
  ],
  [
    'harvard1',
    'article',
    'journal = {J}, volume = 3, pages = {B12-1--B12-9}',
    '(1922–1931) “T,” J, 3, pp. B12-1–B12-9.',
  ],
  ['apa', 'article', 'journal = {J}, volume = 3, pages = {101--105,207--9}', '(1922–1931). T. J, 3, 101–105, 207–209.'],
  ['apa', 'article', 'journal = {J}, volume = 3, pages = {10,123--10,135}', '(1922–1931). T. J, 3, 10,123–10,135.'],
  ['harvard1', 'article', 'journal = {J}, volume = 3, pages = {12:1}', '(1922–1931) “T,” J, 3, p. 12:1.'],
])('numbers and years in %s: @%s with %s', (style, type, fields, text) => {
  // Every case has the same author, title and span of years, so the expected texts differ just in
  // what follows from the added fields.
  const [item] = library(`@${type}{n, author = {Nagy, Anna}, title = {T}, date = {1922/1931}, ${fields}}`).values()
  expect(cslBibliography([item!], style).trim()).toBe(`Nagy, A. ${text}`)
  expect(cslCitation([item!], style, { mode: 'textual' })).toBe('Nagy (1922–1931)')
})

// Prints nothing but the title, in the capitals that the style asks for, so the cases below
// compare the title without any punctuation around it.
addStyle(
  'capitals',
  `<style xmlns="http://purl.org/net/xbiblio/csl" version="1.0" class="in-text"><info/><citation><layout/></citation>
  <bibliography><layout><text variable="title" text-case="title"/></layout></bibliography></style>`,
)
// Words in inner braces keep their letters, but braces around the whole title protect nothing.
// Accents written in TeX must not split a word, or "na\" {i}ve" would get a capital in its middle.
// A German title is left as it is, an English one isn't.
test.each([
  [
    '{p53} in {\\em Zea mays}: the $n$th {m}RNA of na{\\"i}ve {{\\sl lme4}} cells',
    'p53 in Zea mays: The nth mRNA of Naïve lme4 Cells',
  ],
  ['{the growth of {p53} cells}', 'The Growth of p53 Cells'],
  ['a schr\\"{o}dinger, na\\" {i}ve gar\\c {c}on, 50\\% {mRNA}', 'A Schrödinger, Naïve Garçon, 50% mRNA'],
  ['from US\\$5 to $n$', 'From US$5 to n'],
  ['Das gro{\\ss}e {Haus}}, langid = {ngerman', 'Das große Haus'],
  ['Das gro{\\ss}e {Haus}}, language = {German', 'Das große Haus'],
  ['on big houses}, language = {eng', 'On Big Houses'],
])('a style that writes capitals: %s', (title, text) => {
  // Some cases close the title's brace themselves and open another field. The two braces added
  // here then end that field and the entry.
  const [item] = library(`@book{t, title = {${title}}}`).values()
  // The two functions must agree on the capitals, one giving HTML that is stripped here and the
  // other plain text.
  expect(htmlToPlain(formatCitation(item!, 'capitals'))).toBe(text)
  expect(cslBibliography([item!], 'capitals').trim()).toBe(text)
})

// English journal names get capitals and those in other languages keep their own, though the entry
// names no language. "npj" keeps its small letters. The unpaired quotes of "Jahrb"ucher" stay,
// while a proper pair around words is made curly.
test.each([
  ['The New England journal of medicine', 'The New England Journal of Medicine'],
  ['Journal of the American chemical society', 'Journal of the American Chemical Society'],
  ['Archiv f{\\"u}r neue geschichte', 'Archiv für neue geschichte'],
  ["Revue d'histoire moderne", 'Revue d’histoire moderne'],
  ['Revista de historia social', 'Revista de historia social'],
  ['Вопросы истории', 'Вопросы истории'],
  ['npj Quantum Information', 'npj Quantum Information'],
  ['Jahrb"ucher f"ur Statistik und "Okonomie', 'Jahrb"ucher f"ur Statistik und "Okonomie'],
  ['Revue "Le Monde" et la vie', 'Revue “Le Monde” et la vie'],
])('a style that writes capitals: the journal %s', (journal, text) => {
  const [item] = library(`@article{t, title = {T}, journal = {${journal}}}`).values()
  expect(cslBibliography([item!], 'apa').trim()).toBe(`T. (n.d.). ${text}.`)
})

// Asks for both the number and the pages, which would show an article number twice if it were
// handed over as both. It sorts by title, so Yak comes before Zoo.
addStyle(
  'number and pages',
  `<style xmlns="http://purl.org/net/xbiblio/csl" version="1.0" class="in-text"><info/><citation><layout/></citation>
  <bibliography><sort><key variable="title"/></sort><layout suffix=".">
  <group delimiter=", "><text variable="title"/><text variable="number"/><text variable="page" prefix="p. "/></group>
  </layout></bibliography></style>`,
)
// With pages present, the article number A7 stands as the number and the pages as pages. Without
// them, A6 takes the place of the page in the first style. In APA both read "Article".
test.each([
  ['number and pages', 'Yak, A7, p. 1–9. Zoo, p. A6.'],
  ['apa', 'Yak. (n.d.). J, Article A7. Zoo. (n.d.). J, Article A6.'],
])('the number of an article stands once in the style %s', (style, text) => {
  const articles = library(`
    @article{z, title={Zoo}, journal={J}, eid={A6}}
    @article{y, title={Yak}, journal={J}, eid={A7}, pages={1--9}}`)
  expect(htmlToPlain(cslBibliography([...articles.values()], style, 'html'))).toBe(text)
})

// Years before the common era are counted with a year 0, so -0043 is 44 BC, the same as writing it
// out. Of the original date 1919-05 the year alone is printed.
test.each([
  ['apa', 'year=97', 'Doe (97 C.E.)'],
  ['harvard1', 'date={-0043}', 'Doe (44 BC)'],
  ['apa', 'year={44 BC}', 'Doe (44 BC)'],
  ['apa', 'year=1996, origdate={1919-05}', 'Doe (1919/1996)'],
  ['first year in brackets', 'year=1996, origdate=1919', 'Doe ([1919] 1996)'],
])('a date in the text in %s: %s', (style, fields, text) => {
  const [item] = library(`@book{d, author={Doe, Ann}, title={T}, ${fields}}`).values()
  expect(cslCitation([item!], style, { mode: 'textual' })).toBe(text)
})

// A title in the author's place may itself hold a year or semicolons. Neither may be mistaken for
// the date or for the border between two works.
test.each([
  ['Data Protection Act 2018', 'Data Protection Act 2018 (2018)'],
  ['Arms; Acts; Aims', 'Arms; Acts; Aims (2018)'],
])('the title %s stands for an author', (title, text) => {
  const [act] = library(`@misc{a, title={${title}}, year=2018}`).values()
  expect(cslCitation([act!], 'apa', { mode: 'textual' })).toBe(text)
})

test('an escaped character does not part a name', () => {
  // In HTML the name becomes "R&#38;D", whose semicolon looks like the one between two works. The
  // name must still come out whole.
  const item = { ...works.get('a')!, author: [{ family: 'R&D' }] }
  expect(cslCitation([item], 'apa', { mode: 'textual', format: 'html' })).toBe('R&#38;D (2020)')
})

test('formulas leave as characters, and are pictures on paper when there are none for them', async () => {
  // Mixes formulas that have characters of their own, CO₂ and 10⁵, with a fraction that has none,
  // and with escaped dollars that are money and start no formula.
  const [item] = library(
    '@book{f, title={The $k$-core of CO$_2$ at $10^{5}$ K for $\\frac{1}{2}$ of \\$5 to \\$10}, year=2020}',
  ).values()
  const html = formatCitation(item!, 'apa')
  expect(htmlToPlain(html)).toBe('The k-core of CO₂ at 10⁵ K for $\\frac{1}{2}$ of $5 to $10. (2020).')
  // RTF writes the small digits as numbered characters: ₂ is U+2082, which is 8322, and ⁵ is
  // U+2075, which is 8309. The "?" is for readers that can't show them.
  expect(htmlToRtf(html)).toContain('CO\\u8322? at 10\\u8309? K')
  // On paper the fraction is drawn as an SVG instead of being left as TeX. The formulas that
  // became characters stay text there too.
  const [printed] = await formatReferences([item!], 'apa', { forPaper: true })
  expect(printed).toMatch(/CO₂ at 10⁵ K for <svg .*<path .*<\/svg> of \$5 to \$10/)
})

test('addresses become links, escaped once', () => {
  // The third argument asks for links. The "&" of the address must read "&amp;" in all three
  // places; escaped twice it would lead elsewhere.
  const html = formatCitation(works.get('b')!, 'apa', true)
  expect(html).toContain(
    '<a class="tq-mdlink" data-open-url="https://x.org/?a=1&amp;b=2/" title="https://x.org/?a=1&amp;b=2/">https://x.org/?a=1&amp;b=2/</a>',
  )
})

test('rich text keeps italics, blanks and letters', () => {
  // The address is emptied so that the expected text has just the styled part, with its italics
  // and the letter ü as character 252.
  const rtf = htmlToRtf(formatCitation({ ...works.get('b')!, URL: '' }, 'apa'))
  expect(rtf).toBe('M\\u252?ller, H. (2019). \\i Book title\\i0  (Vol. 2).\\par')
  // Braces and backslashes are syntax in RTF and need a backslash before them. The line breaks and
  // indents around the text in the HTML must not get into the result.
  expect(htmlToRtf('<div>\n  A{b}\\c&#233; <b>Work</b>.\n</div>')).toBe('A\\{b\\}\\\\c\\u233? \\b Work\\b0 .\\par')
  const species = { ...works.get('b')!, title: 'On <i>Zea</i>, H<sub>2</sub>O', volume: '', URL: '' }
  // The title is set in italics, so a part that is italic by itself turns upright: "\i0 Zea\i".
  // The end of the subscript is written out, or what follows would stay lowered.
  expect(htmlToRtf(formatCitation(species, 'apa'))).toContain('\\i On \\i0 Zea\\i , H\\sub 2\\nosupersub O\\i0 .')
  // RTF counts in signed 16-bit units, so the emoji leaves as its two surrogates: 0xD83D is 55357,
  // less 65536 gives -10179, and 0xDE00 gives -8704. The unfinished tag at the end is dropped.
  expect(htmlToRtf('😀<b>x<y')).toBe('\\u-10179?\\u-8704?\\b x')
  // Paragraphs are parted by "\par", with none after the last. The size "\fs24" is in half points,
  // which makes 12 points.
  expect(wrapRtf(['a', 'b'])).toBe('{\\rtf1\\ansi\\deff0{\\fonttbl{\\f0 Helvetica;}}\\fs24\na\\par\nb\n}')
})
