/*
 * Drives the tools through `executeAgentTool`, which also checks the inputs and turns failures
 * into answers, on a real `DocumentStore` held in memory. The tables compare the exported BibTeX
 * before and after a call: a reading tool and a refused input must leave it as it was, and a
 * change must vanish with a single undo. The last test uses far larger texts to reach the length
 * limits.
 */
import { expect, test } from 'vitest'
import { DocumentStore } from '../store/documentStore.ts'
import { executeAgentTool } from './agentTools.ts'

/**
 * `b` has no title of its own and takes one from `TeX` through its crossref, while `c` has no
 * fields at all and stands for an untitled entry.
 */
const LIBRARY = `@book{TeX, author = {Knuth, Donald E.}, title = {The {\\TeX}book}, year = {1984}, annote = {Mine}}
@misc{b, crossref = {TeX}, note = {x}}
@misc{c}`

function open(text = LIBRARY) {
  const store = new DocumentStore()
  const { documentId } = store.openText(text, '/refs.bib')
  return {
    store,
    run: (name: string, input: unknown = {}) => executeAgentTool(store, documentId, name, input),
    text: () => store.exportText(documentId, 'bibtex'),
    undo: () => store.undo(documentId),
    close: () => store.closeDocument({ documentId }),
  }
}

// An empty `citeKeys` list must export none of the entries, not the whole library. The `s` flag
// lets that row's lookahead search every line for Knuth. The `rtf` row passes the input check and
// is refused later.
test.each<[name: string, input: object, answer: string | RegExp]>([
  ['list_entries', {}, 'b — The TeXbook (misc, 1984)\nc — (untitled) (misc)\nTeX — The TeXbook (book, 1984)'],
  ['get_entry', { citeKey: ' tex' }, /^TeX \[book\]\nTitle: .*\nYear: 1984\nAuthor: Knuth, Donald E\.$/],
  ['get_entry', { citeKey: 'Nobody ' }, 'No entry with cite key "Nobody ".'],
  ['search', { query: 'KNUTH' }, /^b — .*\nTeX — The TeXbook$/],
  ['search', { query: 'nothing' }, '(no matches)'],
  ['find_duplicates', {}, 'No duplicates found.'],
  ['export', { format: 'bibtex-minimal', citeKeys: ['C', 'Nobody'] }, /^@misc\{c,?\s*\}\s*$/],
  ['export', { format: 'ris', citeKeys: ['Nobody'] }, '(no entries)'],
  ['export', { format: 'csv', citeKeys: [] }, /^(?!.*Knuth)/s],
  ['export', { format: 'rtf' }, 'Export format "rtf" is not supported yet.'],
  ['read_file', { path: '/etc/passwd' }, 'Unknown tool: read_file'],
])('%s %j reads', (name, input, answer) => {
  const { run, text } = open()
  const before = text()
  if (typeof answer === 'string') expect(run(name, input)).toBe(answer)
  else expect(run(name, input)).toMatch(answer)
  expect(text()).toBe(before)
})

// Unknown keys in a list are skipped: of `tex` and `x` only one is counted. Renaming `TeX` must
// also repoint the crossref of `b`.
test.each<[name: string, input: object, answer: string, change: string]>([
  ['set_field', { citeKey: 'C', field: 'Note', value: 'New' }, 'Set Note on C.', 'note = {New}'],
  ['add_entry', { type: 'book', fields: { Title: 'Emma', Year: '1815' } }, 'Added entry :1815.', 'title = {Emma}'],
  ['generate_cite_key', { citeKey: 'tex' }, 'Cite key is now Knuth:1984.', 'crossref = {Knuth:1984}'],
  [
    'regenerate_cite_keys',
    { citeKeys: ['tex', 'x'] },
    'Regenerated 1 cite key(s):\nTeX → Knuth:1984\nRepointed 1 crossref reference(s) to the renamed entries.',
    '@book{Knuth:1984,',
  ],
  ['batch_set_field', { field: 'Note', value: 'y', citeKeys: ['c', 'x'] }, 'Set Note on 1 entry.', 'note = {y}'],
  ['batch_set_field', { field: 'Note', value: 'y' }, 'Set Note on 3 entries.', 'note = {y}'],
])('%s %j changes the library in one step', (name, input, answer, change) => {
  const { run, text, undo } = open()
  const before = text()
  expect(run(name, input)).toBe(answer)
  // Lower case on both sides keeps a row independent of how the export writes field names: `Note`
  // goes in, `note = {` is looked for.
  expect(text().toLowerCase()).toContain(change.toLowerCase())
  // One undo has to suffice even where three entries changed, or a key and the crossref to it.
  undo()
  expect(text()).toBe(before)
})

// `constructor` is there because every plain object inherits a member of that name. The last two
// rows pass the check of kinds and fail only once the tool runs.
test.each<[name: string, input: unknown, reason: string]>([
  ['batch_set_field', { field: 'Note', citeKeys: 'c' }, '“citeKeys”'],
  ['batch_set_field', { field: 'Note', citeKeys: null }, '“citeKeys”'],
  ['batch_set_field', { field: 'Note', citeKeys: ['c', 1] }, '“citeKeys”'],
  ['batch_set_field', { field: 'Note', keys: ['c'] }, '“keys”'],
  ['regenerate_cite_keys', ['c'], 'object'],
  ['regenerate_cite_keys', { constructor: 'x' }, '“constructor”'],
  ['add_entry', { type: 'misc', fields: { Year: 1815 } }, '“fields”'],
  ['batch_set_field', { value: '' }, 'needs a name'],
  ['set_field', { citeKey: 'c', field: 'a=b', value: 'x' }, 'a=b'],
])('%s %j is refused and changes nothing', (name, input, reason) => {
  const { run, text } = open()
  const before = text()
  expect(run(name, input)).toContain(reason)
  expect(text()).toBe(before)
})

test('long answers are cut where the service can still read them', () => {
  const title = 'An ordinary title of some length'
  // A line such as that of `k1000` takes 47 characters and a line break, so 5000 entries need
  // about 239,000, well over the limit of 100,000.
  const { run, close } = open(Array.from({ length: 5000 }, (_, i) => `@misc{k${i}, title = {${title}}}`).join('\n'))
  const lines = run('list_entries').split('\n')
  const left = Number(/^…\((\d+) more entries left out\)$/.exec(lines.pop()!)![1])
  expect(lines.length + left).toBe(5000)
  expect(lines.join('\n').length).toBeLessThanOrEqual(100_000)
  // One heading and 25 renamed keys make 26 lines. Without crossrefs in this library, only the
  // ellipsis may follow.
  expect(run('regenerate_cite_keys').split('\n').slice(26)).toEqual(['…'])
  close()
  expect(run('list_entries')).toContain('documentId')

  // One of the two is cut within a sign.
  for (const start of ['', 'a']) {
    // Each 📚 takes two UTF-16 units, so the extra `a` moves the cut from one half of a pair to the
    // other. The length stays the same in both runs, as a lone half is replaced by a single unit.
    const text = open(`@misc{a, note = {${start}${'📚'.repeat(20_000)}}}`).run('export', { format: 'bibtex-minimal' })
    expect([text.length, text.isWellFormed()]).toEqual([20_000 + '\n…(truncated)'.length, true])
  }
})
