/*
 * Checks which ids a typed query brings back and which text of a BibTeX entry gets into the index.
 * Tests of searching fill a fresh in-memory `FtsIndex` with `rebuild`, so no rows pass from one
 * test to another, and compare what `search` returns. Two tests start from parsed BibTeX and go
 * through `itemSearchText`; the last looks at its pieces directly, without an index.
 */
import { expect, test } from 'vitest'
import { parse } from '#core/bibtex/read.ts'
import { encodeCompressed } from './noteFields.ts'
import { FtsIndex, itemSearchText } from './search.ts'

test('words match as beginnings, phrases as they stand, and all are required', () => {
  const index = new FtsIndex()
  index.rebuild([
    { id: 'a', text: 'Graphical methods for neural network theory' },
    { id: 'b', text: 'A graph: the network, neural or not' },
    { id: 'c', text: 'Graphs. Graphs! And Müller on graphs' },
  ])
  // A query and the ids it finds, joined; an empty string means no hit. Within quotes words count
  // whole, so `"graph"` misses `Graphical` in a, yet finds `Graphs` in c through the table of
  // stems.
  const cases: [string, string][] = [
    ['GRAPH', 'abc'],
    ['"graph"', 'bc'],
    ['"neural network"', 'a'],
    ['"neural net', ''],
    ['neural net', 'ab'],
    ['(graph*) mull', 'c'],
    ['graph zebra', ''],
    ['*()', ''],
    ["o'brien AND NOT ^x:y - ;", ''],
  ]
  for (const [query, ids] of cases) expect(index.search(query).sort().join(''), query).toBe(ids)
  // c has three words that begin with `graph`, the others one each, so it ranks first.
  expect(index.search('graph')[0]).toBe('c')

  index.upsert('b', 'zebra')
  index.remove('c')
  // An id without a row is passed over.
  index.remove('never there')
  expect([index.search('graph'), index.search('zebra')]).toEqual([['a'], ['b']])
  index.rebuild([{ id: 'b', text: 'new' }])
  expect([index.search('zebra'), index.search('new')]).toEqual([[], ['b']])

  // Closing empties the list of statements, so later calls do nothing and find nothing instead of
  // throwing.
  index.close()
  index.upsert('a', 'new')
  expect(index.search('new')).toEqual([])
})

test('a word is found from its first letter to its last, and in its other forms', () => {
  const index = new FtsIndex()
  const words = ['optimization', 'polymers', 'analysis', 'university', 'relational']
  index.rebuild(words.map(word => ({ id: word, text: `On ${word}` })))
  for (const word of words)
    for (let end = 1; end <= word.length; end++)
      expect(index.search(word.slice(0, end)), word.slice(0, end)).toContain(word)
  // All words are required, and no entry here has more than one of the two.
  expect(index.search('polymeric optimizing')).toEqual([])
  // `optimizing` begins no word here; only the shared stem `optim` leads to the entry.
  expect(index.search('optimizing')).toEqual(['optimization'])
})

test('a DOI is found with its brackets, and a title without blanks by any of its words', () => {
  const index = new FtsIndex()
  index.rebuild([
    { id: 'doi', text: '10.1016/S0140-6736(97)11096-0' },
    { id: 'other', text: '11096-0 and 10.1016/S0140-6736(98)1' },
    { id: 'zh', text: '基于深度学习的图像识别研究' },
    { id: 'ja', text: 'AIとコンピューターの歴史' },
    { id: 'th', text: 'การเรียนรู้ของเครื่อง' },
  ])
  // `other` has every piece of the DOI but 97. `像图` has characters of the Chinese title in the
  // wrong order, so it must find nothing.
  const cases: [string, string][] = [
    ['10.1016/S0140-6736(97)11096-0', 'doi'],
    ['S0140-6736(97)11', 'doi'],
    ['图像识别', 'zh'],
    ['识别 "深度学习"', 'zh'],
    ['像图', ''],
    ['コンピュ', 'ja'],
    ['aiと', 'ja'],
    ['เครื่อง', 'th'],
  ]
  for (const [query, ids] of cases) expect(index.search(query).join(' '), query).toBe(ids)
})

test('a name is found in every spelling', () => {
  const index = new FtsIndex()
  // Positions 0 to 4 spell Müller, 5 and 6 Erdős, 7 to 9 Ørsted. They serve as ids, since all
  // entries share the cite key `k`.
  const names = String.raw`M\"uller|M\"{u}ller|M{\"u}ller|M{\"{u}}ller|Müller|Erd\H{o}s|Erd{\H o}s|\O{}rsted|{\O}rsted|\O rsted`
  const { items } = parse(
    names
      .split('|')
      .map(name => `@misc{k, author = {${name}, Paul}}`)
      .join('\n'),
  )
  index.rebuild(items.map((item, i) => ({ id: String(i), text: itemSearchText(item) })))
  const found = ['müller', 'erdős', 'ørsted'].map(name => index.search(name).sort().join(''))
  expect(found).toEqual(['01234', '56', '789'])
})

test('a word is found without its accents, and with them where they were left out', () => {
  const words = [
    ['Nguyễn', 'nguyen'],
    ['Ørsted', 'orsted'],
    ['Łukasz', 'lukasz'],
    ['Đorđević', 'dordevic'],
    ['Þórðarson', 'thordarson'],
    ['Weiß', 'weiss'],
    ['Æsop', 'aesop'],
    ['Œuvre', 'oeuvre'],
    ['Yıldız', 'yildiz'],
    ['İzmir', 'izmir'],
    ['Ħamrun', 'hamrun'],
    ['Taʾrīkh', 'tarikh'],
    ['Καζαντζάκης', 'καζαντζακης'],
    ['Ἰλιάς', 'ιλιασ'],
    ['ещё', 'еще'],
    ['Чайковский', 'чаиковскии'],
    ['الكِتَابُ', 'الكتاب'],
    ['שָׁלוֹם', 'שלום'],
    ['फ़ारसी', 'फारसी'],
    ['葛\u{E0100}城', '葛城'],
  ] as const
  for (const [accented, plain] of words) {
    const index = new FtsIndex()
    // Upper case can change the letters themselves: `Weiß` becomes `WEISS`. Each form has to find
    // all four.
    const forms = [accented, accented.toUpperCase(), accented.normalize('NFD'), plain]
    index.rebuild(forms.map((form, i) => ({ id: String(i), text: `On ${form}, again` })))
    for (const form of [...forms, plain.slice(0, -1), `"${accented}, again"`])
      expect(index.search(form).sort().join(''), form).toBe('0123')
  }
})

test('marks that make another letter stay', () => {
  const index = new FtsIndex()
  const words = ['か', 'が', 'の', 'की', 'कि', 'ที่', 'ทั่', 'أب', 'اب']
  index.rebuild(words.map(word => ({ id: word, text: word })))
  // NFD splits `が` into `か` and a mark that `LEFT_OUT` doesn't cover, so NFC joins them again and
  // `か` stays a different word.
  for (const word of words) expect(index.search(word.normalize('NFD')), word).toEqual([word])
})

test('an entry is found by what its fields, notes and abstract say, not by how they are stored', () => {
  const { items } = parse(`@string{acm = "Association"}
    @misc{Key1, title = {{\\"O}sterreich {B}ayes \\emph{net}}, publisher = acm, crossref = {p}, tmrl-file-1 = {YnBsaXN0},
      tmrl-annotation = {${encodeCompressed('a note')}}, abstract = {50%25 of it}}
    @misc{p, note = {inherited}}`)
  const pieces = itemSearchText(items[0]!).split(' \n ')
  expect(pieces.slice(0, 2)).toEqual(['Key1', 'misc'])
  expect(pieces.slice(-2)).toEqual(['a note', '50% of it'])
  // Neither the attached file nor the parent's note is among them. Sorting makes the order of
  // fields irrelevant and goes by code unit, which puts `Ö` after `p`.
  expect(pieces.slice(2, -2).sort()).toEqual(['Association', 'p', 'Österreich Bayes net'])
})
