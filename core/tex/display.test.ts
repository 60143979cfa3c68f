/*
 * Pins down how stored TeX reads to people, by exact comparison of strings. Three readers are told
 * apart. `toDisplay` gives what TeX would print, so braces and commands for looks go.
 * `toDisplayMarkdown` does so for text that is read as Markdown afterwards and must keep that
 * language's escapes. `detexify` turns only letters and signs into characters and leaves other
 * commands with their braces.
 */
import { describe, expect, test } from 'vitest'
import { detexify, toDisplay, toDisplayMarkdown } from './display.ts'

// In `$\{a\}$ {B}` the formula is taken whole, so its escaped braces stay while those of `{B}` go.
// `\item` stays because the name has to end after `\it` to count as a change of looks. `\TUB{}`
// keeps its name and loses only the empty braces.
test.each([
  ['{T}he {Q}uick {\\"O}l', 'The Quick Öl'],
  ['\\{x\\}', '{x}'],
  ['$\\{a\\}$ {B}', '$\\{a\\}$ B'],
  ['$$x_{12}$$ $a^{2}$$b^{2}$ {C}', '$$x_{12}$$ $a^{2}$$b^{2}$ C'],
  ['A \\$100 {L}aptop for $x_{12}$', 'A $100 Laptop for $x_{12}$'],
  ['a {\\textbraceleft} {B}', 'a { B'],
  ["\\mkbibquote{A {B}} by \\TUB{} \\foreignlanguage{polish}{W{\\'o}j}", 'A B by \\TUB Wój'],
  ["{Ly\\ensuremath{\\alpha}}, ?`Qu{\\'e}?", 'Ly$\\alpha$, ¿Qué?'],
  ['at http://x.org/~a--b, pp.~1--2', 'at http://x.org/~a--b, pp. 1–2'],
  ['The \\emph{Homo sapiens} of {\\it Sch{\\"o}nau} \\item', 'The Homo sapiens of Schönau \\item'],
  ["``Addison--Wesley'' --- Newton's~`law' $f''(x)--y$", "“Addison–Wesley” — Newton's ‘law’ $f''(x)--y$"],
  ["`it's l\\'a', the boys' `Gro{\\ss}e', al-`Azm's 5' wide", "‘it's lá’, the boys' ‘Große’, al-`Azm's 5' wide"],
  ["{\\`A} l'{\\'e}poque, `la vie de l'{\\'e}poque', `odd'", "À l'époque, ‘la vie de l'époque’, ‘odd’"],
  ['{\\textcopyright} {\\glqq}A{\\grqq}, Ca\\textsuperscript{2+}', '© „A“, Ca²⁺'],
  ['Perel{\\cprime}man, Gel\\cprime fand', "Perel'man, Gel'fand"],
  ['\\url{http://x/~a--b\\_c} \\href{http://y}{{T}ext} \\cite{a--b}', 'http://x/~a--b_c Text \\cite{a--b}'],
  ['C:\\textbackslash{}x, ~10\\% in Fig.~3 (~5), p\\hyphen value', 'C:\\x, ~10% in Fig. 3 (~5), p-value'],
  ['$\\mbox{a}$ {B}', '$\\mbox{a}$ B'],
  ['\\[a_{1}$\\] {B} \\(c^{2}\\) {D}', '\\[a_{1}$\\] B \\(c^{2}\\) D'],
])('%s is shown as %s', (stored, shown) => expect(toDisplay(stored)).toBe(shown))

// A backslash with "`" is an accent or Markdown's escape, and what follows decides. Behind `a` in
// the first row the next such pair stands before `{`, so it closes no code and `à` is read. Behind
// `eval(x` it stands before a blank, so both stay as they are.
test.each([
  ['\\" {o} \\"o \\`a la m\\`{e}re, \\`\\i{} Se\\~nor \\=o \\.zona', 'ö ö à la mère, ì Señor ō żona'],
  ['Run \\`eval(x)\\` \\~5 \\~\\~x\\~\\~ a \\= b asp\\.net', 'Run \\`eval(x)\\` \\~5 \\~\\~x\\~\\~ a \\= b asp\\.net'],
])('in Markdown %s is shown as %s', (stored, shown) => expect(toDisplayMarkdown(stored)).toBe(shown))

describe('detexify', () => {
  test.each([
    ['accents by letters need a blank or a dotless letter', '{\\v z} {\\vz} {\\u\\i} {\\c c} {\\cc}', 'ž {\\vz} ĭ ç ç'],
    [
      'accents in every spelling',
      `M{\\"u}ller M\\"uller M\\"{u}ller M{\\"{u}}ller Jos\\'e Garc{\\'{\\i}}a Garc\\'\\i{}a Gr{\\" u}n Erd\\H{o}s Fran\\c cois Th{\\'{\\^e}}`,
      'Müller Müller Müller Müller José García García Grün Erdős François Thế',
    ],
    [
      'letters in every spelling',
      '\\O{}rsted \\O rsted {\\O}rsted Stra\\ss e {\\aa}\\aa',
      'Ørsted Ørsted Ørsted Straße åå',
    ],
    ['braces of other commands stay', '\\emph{\\"u}\\textbf{\\O} \\foo{\\"{u}}', '\\emph{ü}\\textbf{Ø} \\foo{ü}'],
    ['accents without a letter', "\\'{} \\'1 \\~{}a \\c", "\\'{} \\'1 ~a \\c"],
    ['signs and words', '{\\TeX} \\LaTeX\\ 1\\textendash 2 N\\textsuperscript{o}~3 ty\\-pe', 'TeX LaTeX 1–2 Nº~3 type'],
    [
      'maths, addresses and keys stay',
      '$\\c x\\_\\$\\% {\\"u}$ \\(\\o\\) \\url{a\\~b\\_c} \\cite{\\"u} $5 \\"u',
      '$\\c x\\_\\$\\% ü$ \\(\\o\\) \\url{a\\~b_c} \\cite{\\"u} $5 ü',
    ],
    ['raised numbers', '10\\textsuperscript{--3}, 10\\textsuperscript{-3}', '10⁻³, 10⁻³'],
    ['a plain i under an accent', "{\\'i}{\\`I}{!'}", 'íÌ¡'],
    ['accents within other commands', '{\\it Gr{\\"o}{\\ss}e} {\\foo', '{\\it Größe} {\\foo'],
    ['literal braces do not join what follows', '{\\textbraceleft}\\foo}', '{\\foo}'],
    ['reserved characters', '\\& \\% \\# \\_ \\$ \\{ \\emph \\\\', '& % # _ $ \\{ \\emph \\\\'],
  ])('%s', (_, tex, text) => expect(detexify(tex)).toBe(text))

  // Each accent here could have the next one as its argument, 300,000 deep. `readCommand` gives up
  // after three, so every opening costs about the same and the stack stays shallow.
  test('thousands of unclosed commands do not hold it up', { timeout: 5000 }, () => {
    const tex = `${'{\\'.repeat(300_000)}}`
    // Each opening brace is replaced by itself alone, and the scan goes on at the backslash behind
    // it, so nothing is lost.
    expect(detexify(tex)).toBe(tex)
  })
})
