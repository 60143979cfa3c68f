/*
 * Checks what windows get of an entry (its row, its detail and its preview card) on small BibTeX
 * texts that a real store reads. The cases for author lines, rows and cards take entries out of
 * the store and call the view functions themselves. Those for the detail ask the store by document
 * and item id, so that crossrefs, the index of cite keys and an edit take part. No store is shared
 * between tests.
 */
import { expect, test } from 'vitest'
import { DocumentStore } from './documentStore.ts'
import { encodeCompressed } from './noteFields.ts'
import { buildPreviewHtml, formatAuthorsDisplay, toPublicationRow } from './views.ts'

const read = (text: string) => createItems(text)[0]!
/**
 * Gives the entries in the order of the text, on which the destructuring in the tests relies.
 */
function createItems(text: string) {
  const store = new DocumentStore()
  return store.itemsOf(store.openText(text, '').documentId)
}

// An `others` is no name but becomes "et al.". An author field that holds nothing else counts as
// missing, so the editor stands in and the "et al." of the authors is dropped with them. Braces
// keep `Johnson \& Sons` one name.
test.each([
  ['author = {Ada Lovelace}', 'Ada Lovelace'],
  ['author = {A and B}', 'A and B'],
  [
    'author = {M{\\"u}ller, {\\O}le and {Johnson \\& Sons} and C and others}',
    'Øle Müller, Johnson & Sons and C et al.',
  ],
  ['author = {}, editor = {E and others}', 'E et al.'],
  ['author = {others}, editor = {E}', 'E'],
  ['editor = {others}', 'et al.'],
  ['title = {T}', ''],
])('the author line of %s', (fields, line) => {
  expect(formatAuthorsDisplay(read(`@misc{a, ${fields}}`))).toBe(line)
})

test('a row shows inherited texts, and only marks of its own', () => {
  // The crossref `P` finds the entry `p`, so case does not matter there. The child has keywords, a
  // note and files to inherit, which its marks must leave out.
  const [child, parent] = createItems(`
    @inbook{c, crossref = {P}, rating = {3.9}, read = {On}, tmrl-file-1 = {x}, local-url = {/a.pdf}}
    @book{p, title = {{T}he\n      $x_{1}$}, year = 1999, keywords = {k}, annote = {n}, rating = 7, read = {maybe}, file = {:a.pdf:PDF;:b.pdf:PDF}}`)
  // Braces go and the line break becomes one space, but the formula keeps its braces.
  const shared = { title: 'The $x_{1}$', year: '1999', authorsDisplay: '' }
  // The two attachments are `tmrl-file-1` and `local-url`; the rating 3.9 is cut to 3.
  const childMarks = { hasKeywords: false, hasAnnotation: false, attachmentCount: 2, read: 1, rating: 3 }
  // The rating 7 is held to 5, and `maybe` counts as unread.
  const parentMarks = { hasKeywords: true, hasAnnotation: true, attachmentCount: 2, read: -1, rating: 5 }
  expect(toPublicationRow(child!)).toEqual({ id: child!.id, citeKey: 'c', type: 'inbook', ...shared, ...childMarks })
  expect(toPublicationRow(parent!)).toEqual({ id: parent!.id, citeKey: 'p', type: 'book', ...shared, ...parentMarks })
})

test('the detail lists own fields in the order of the type, then inherited ones, and the abstract once', () => {
  const store = new DocumentStore()
  const { documentId } = store.openText(
    `@article{c, crossref = {p}, month = jan, journal = {}, url = {http://x/{a}_b}, annote = {See [[P]] and [[q]]},
      tmrl-abstract = {${encodeCompressed('Own *words*')}}, abstract = {old}}
    @book{p, title = {{T}}, journal = {J}, annote = {n}, tmrl-color = {1}, tmrl-file-1 = {x}, abstract = {theirs}}
    @misc{d, crossref = {p}}`,
    '/x/a.bib',
  )
  const [child, , other] = store.itemsOf(documentId).map(({ id }) => store.getItemDetail({ documentId, itemId: id }))
  const lines = child!.fields.map(({ name, value, rawValue, isInherited, kind, required }) =>
    [name, value, rawValue, kind, isInherited ? 'inherited' : 'own', required ? 'required' : ''].join('|'),
  )
  // The empty own journal keeps out the parent's `J`. Title is required too but comes last, being
  // inherited. The compressed abstract wins over `old`, and neither the note, the colour nor the
  // file gets a line.
  expect(lines).toEqual([
    'Journal|||plain|own|required',
    'Month|January|jan|plain|own|',
    'Crossref|p|p|plain|own|',
    'Url|http://x/{a}_b|http://x/{a}_b|url|own|',
    'Abstract|Own *words*|Own *words*|plain|own|',
    'Title|T|{T}|plain|inherited|required',
  ])
  expect(child).toMatchObject({ notesRaw: 'See [[P]] and [[q]]', abstractHtml: '<p>Own <em>words</em></p>\n' })
  expect(child!.notesHtml).toContain('<a class="tq-citelink" data-cite="P">P</a>')
  expect(child!.notesHtml).toContain('tq-citelink--missing" data-cite="q"')
  // This entry has no abstract of its own, so here the parent's is listed.
  expect(other!.fields.map(field => field.name)).toEqual(['Crossref', 'Title', 'Journal', 'Abstract'])
  expect(() => store.getItemDetail({ documentId, itemId: 'gone' })).toThrow('Unknown itemId: gone')
})

test('the detail says whether another entry has just the same cite key', () => {
  const store = new DocumentStore()
  const { documentId } = store.openText('@misc{a} @misc{a} @misc{A} @misc{b}', '')
  // The flag is left out when the key is free, hence the `false`.
  const taken = () =>
    store.itemsOf(documentId).map(({ id }) => store.getItemDetail({ documentId, itemId: id }).citeKeyTaken ?? false)
  // Case counts here: `A` does not take `a`.
  expect(taken()).toEqual([true, true, false, false])
  const itemId = store.itemsOf(documentId)[0]!.id
  store.applyEdit({ documentId, command: { kind: 'setCiteKey', itemId, citeKey: 'b' } })
  // Renaming the first entry frees the second and makes the last one clash, so the index has to
  // follow edits.
  expect(taken()).toEqual([true, false, false, true])
})

test('the preview card escapes what it shows and has only the parts that there is something for', () => {
  const card = buildPreviewHtml(
    read(`@article{k<1, title = {A <b> & "c"}, author = {A}, journal = {J}, volume = 3, pages = {1--2}, year = 1999,
      doi = { 10.1/x"y }, url = {http://x/}, keywords = {a; b, {C}}, abstract = {*So*}}`),
    2,
  )
  // The icon is replaced so that its drawing does not matter. The text is cut before each part; `p
  // ` with its space leaves the plain `<p>` of the abstract uncut.
  expect(card!.replace(/<svg.*?<\/svg>/, 'CLIP').split(/(?<=>)(?=<(?:div|h1|p |button|\/article))/)).toEqual([
    '<article class="tq-card" data-type="article">',
    '<div class="tq-card__type">article</div>',
    '<h1 class="tq-card__title">A &lt;b&gt; &amp; &quot;c&quot;</h1>',
    '<p class="tq-card__authors">A</p>',
    '<p class="tq-card__venue"><span class="tq-card__journal">J</span><span class="tq-card__sep">·</span>' +
      '<span>vol.&nbsp;3</span><span class="tq-card__sep">·</span><span>pp.&nbsp;1–2</span>' +
      '<span class="tq-card__sep">·</span><span class="tq-card__year">1999</span></p>',
    '<div class="tq-card__chips">',
    '<button type="button" class="tq-chip tq-chip--doi" data-open-url="10.1/x&quot;y">DOI 10.1/x&quot;y</button>',
    '<button type="button" class="tq-chip tq-chip--url" data-open-url="http://x/">URL</button>',
    '<button type="button" class="tq-chip tq-chip--files" data-open-files="1">CLIP 2 files</button></div>',
    '<div class="tq-card__tags"><span class="tq-tag">a</span><span class="tq-tag">b</span><span class="tq-tag">C</span></div>',
    '<div class="tq-card__abstract"><p><em>So</em></p>\n</div>',
    '<p class="tq-card__citekey">k&lt;1</p>',
    '</article>',
  ])
  expect(buildPreviewHtml(read('@misc{a, year = 1999}'), 0)).toBe(
    '<article class="tq-card" data-type="misc"><div class="tq-card__type">misc</div><p class="tq-card__venue">' +
      '<span class="tq-card__year">1999</span></p><p class="tq-card__citekey">a</p></article>',
  )
  // A link and a file alone make no card.
  expect(buildPreviewHtml(read('@misc{a, url = {http://x/}}'), 1)).toBeUndefined()
})
