/*
 * Compares the HTML made of short Markdown texts with the exact string expected, or searches it
 * for what must or must not be there. Abstracts go through renderMarkdown, which resolves TeX
 * commands; notes go through renderNotes, which leaves them as typed and adds links to entries,
 * plus citations and a bibliography when callbacks are passed. The later tests feed hostile markup
 * and very long or deeply nested texts, where it matters that something readable comes back in
 * time.
 */
import { expect, test } from 'vitest'
import { parseCite, renderMarkdown, renderNotes } from './notes.ts'

// A lone bracket is the postnote; only with two does the first become the prenote. Blank keys are
// dropped, so "a, b," gives "a,b".
test.each([
  ['\\cite{a, b,}', 'textual', '', '', 'a,b'],
  ['\\citep[see][p. 4]{a}', 'parenthetical', 'see', 'p. 4', 'a'],
  ['\\citet[p. 4]{a}', 'textual', '', 'p. 4', 'a'],
  ['\\nocite{a}', 'nocite', '', '', 'a'],
  ['\\fullcite{a}', 'full', '', '', 'a'],
  ['\\citeauthor*{a}', 'author', '', '', 'a'],
])('%s', (text, kind, prenote, postnote, keyString) =>
  expect(parseCite(text)).toMatchObject({ kind, prenote, postnote, keyString }),
)

const known = (key: string) => key === 'k1'

test('links to entries and math, which the Markdown converter leaves alone', () => {
  expect(renderNotes('See [[k1]] and [[ nope ]]. $a_b<c$ $m[[i]]$', known)).toBe(
    '<p>See <a class="tq-citelink" data-cite="k1">k1</a> and <a class="tq-citelink tq-citelink--missing" data-cite="nope">nope</a>. $a_b&lt;c$ $m[[i]]$</p>\n',
  )
  // Within a tag a placeholder gives back the typed source, or an anchor would land inside the
  // attribute.
  expect(renderNotes('[x](http://a/[[k1]]) [y](http://a/$b$c)', known)).toBe(
    '<p><a class="tq-mdlink" data-open-url="http://a/[[k1]]" title="http://a/[[k1]]">x</a> <a class="tq-mdlink" data-open-url="http://a/$b$c" title="http://a/$b$c">y</a></p>\n',
  )
})

test('TeX for letters and quotation marks, beside the escapes of Markdown', () => {
  const text = 'M{\\"u}ller \\"u Jos\\\'{e} \\_a\\_ 5\\% 1\\. $\\\'e$'
  expect(renderNotes(text, known)).toBe("<p>Müller ü José _a_ 5% 1. $\\'e$</p>\n")
  expect(renderMarkdown("``a'' and ``b--c'' --- http://x/a--b\n\n---\n")).toBe(
    '<p>“a” and “b–c” — <a class="tq-mdlink" data-open-url="http://x/a--b" title="http://x/a--b">http://x/a--b</a></p>\n<hr />\n',
  )
})

test('an abstract is shown as TeX prints it, and notes as they were typed', () => {
  const text = 'Seen \\textit{in {V}ivo}, {\\em also} in {DNA} \\{a\\}, *b* and $\\mbox{c}$ at \\url{http://x/a_b}'
  expect(renderMarkdown(text).replace(/<a .*<.a>/, 'http://x/a_b')).toBe(
    '<p>Seen in Vivo, also in DNA {a}, <em>b</em> and $\\mbox{c}$ at http://x/a_b</p>\n',
  )
  // A tie counts only between characters that are neither blanks nor tildes, so "~~b~~" still
  // strikes out.
  expect(renderMarkdown('Fig.~1 and 10~K at http://x/~a, ~~b~~')).toMatch(
    /^<p>Fig. 1 and 10 K at .*x\/~a.*<del>b<\/del>/,
  )
  expect(renderMarkdown('\\$12,000 (95\\% CI: \\$8,000) for $a\\$$')).toBe(
    '<p>$12,000 (95% CI: $8,000) for $a\\$$</p>\n',
  )
  // Left as far in as this, both paragraphs would become code blocks.
  expect(renderMarkdown('\n    One\n    goes on.\n\n\tTwo')).toBe('<p>One\ngoes on.</p>\n<p>Two</p>\n')
  expect(renderNotes('\\emph{x} {y}', known)).toBe('<p>\\emph{x} {y}</p>\n')
})

test('tables, with formulas and links in their cells', () => {
  // The bars of the formula would split its cell if a placeholder did not hide them from the
  // converter.
  const text = '| a | b |\n|---|--:|\n| $|x|$ | [[k1]] |'
  expect(renderNotes(text, known).replaceAll('\n', '')).toBe(
    '<table><thead><tr><th>a</th><th align="right">b</th></tr></thead><tbody><tr><td>$|x|$</td><td align="right"><a class="tq-citelink" data-cite="k1">k1</a></td></tr></tbody></table>',
  )
})

test('cite commands and the bibliography', () => {
  const cite = (command: string) => `<i>${parseCite(command)?.keyString}</i>`
  // Only the first command is collected: code and formulas are taken out before the cite tokenizer
  // could see theirs, so the bibliography gets "a" alone.
  const text = '\\cite{a} and `\\cite{b}` and $\\cite{c}$\n\n@references'
  expect(renderNotes(text, known, cite, keys => `<ul>${keys.join()}</ul>`)).toBe(
    '<p><i>a</i> and <code>\\cite{b}</code> and $\\cite{c}$</p>\n<ul>a</ul>\n',
  )
  expect(renderNotes('\\citep[for $n_1$]{a}', known, command => command)).toBe('<p>\\citep[for $n_1$]{a}</p>\n')
  // The callback runs after the conversion, outside the catch that falls back to plain text, so
  // its error reaches the caller. The abstract below then shows that the citing state was cleared
  // all the same.
  const failing = () => {
    throw new Error('no style')
  }
  expect(() => renderNotes('\\cite{a}', known, failing)).toThrow('no style')
  expect(renderMarkdown('\\cite{a}')).toBe('<p>\\cite{a}</p>\n')
})

test('what could run or navigate is taken out', () => {
  const html =
    '<script>x</script><img src=x onerror=y><a href="javascript:z" onclick=y>l</a><iframe src="https://v/1" sandbox="allow-popups"></iframe>'
  expect(renderMarkdown(html)).not.toMatch(/script>|<img|onclick|href|iframe/)
  // The sandbox that the text asks for is overwritten, not merged.
  expect(renderNotes(html, known)).toContain(
    '<iframe src="https://v/1" sandbox="allow-scripts allow-same-origin allow-forms allow-presentation"></iframe>',
  )
})

test('a text cannot look like a part of the program', () => {
  const html = '<span class="mine tq-modal\ntq-btn">x</span><span class="tq-modal">y</span>'
  for (const render of [renderMarkdown, (text: string) => renderNotes(text, known)])
    expect(render(html)).toBe('<p><span class="mine">x</span><span>y</span></p>\n')
})

test.each(['> ', '- ', '1. ', '\\cite{', '\\cite['])('a text that begins with “%s” ten thousand times shows', start => {
  const text = `${start.repeat(10_000)}end`
  for (const render of [renderMarkdown, (text: string) => renderNotes(text, known, command => command)])
    expect(render(text)).toContain('end')
})

test('lists within lists take no longer than others, and a paragraph without end is shown as text', () => {
  // Line n is indented by 2n blanks, and indents are cut to 100, so depths 0 to 50 remain: 51
  // lists.
  const stairs = Array.from({ length: 1000 }, (_, depth) => `${'  '.repeat(depth)}- x`)
  expect(renderNotes(stairs.join('\n'), known).match(/<ul>/g)!.length).toBeLessThanOrEqual(51)
  // Ten million letters in one paragraph end in the fallback, which escapes the source.
  expect(renderNotes(`${'word '.repeat(2_000_000)}<end>`, known)).toMatch(/^<p>word word .*&lt;end&gt;<.p>\n$/)
})

test.each(['[', '\\[', '\\\\[[', '\\cite[a]{', '*1/', '<i>x</b>'])(
  'the time for a text of “%s” alone grows with its length',
  { timeout: 10_000 },
  start => {
    // The converter is stopped after about 1.4 seconds at this length, but the passes before and
    // after it have no such watch; a quadratic pattern there would show here.
    const text = `${start.repeat(200_000 / start.length)}end`
    expect(renderNotes(text, known, command => command)).toContain('end')
  },
)
