/*
 * Checks the way from text to TeX and back. `texify` takes text that may hold TeX already and
 * escapes only what is not TeX yet, while `plainAsTex` takes every sign literally. `escapePrices`
 * and `balanceBraces` mend single dollars and braces. Many rows are run twice or read back with
 * `detexify`, since a result has to survive being converted again.
 */
import { describe, expect, test } from 'vitest'
import { detexify } from './display.ts'
import { balanceBraces, escapePrices, plainAsTex, texify } from './tex.ts'

test('a finished reference is TeX that prints it', () => {
  // Even `{a_b}`, `~` and `\o` are printed as typed here. The empty braces in `\textbackslash{}o`
  // end the command, or the `o` would become part of its name.
  expect(plainAsTex('R&D for $5 {a_b} ~x^2 “Größe” 100% C#, \\o')).toBe(
    "R\\&D for \\$5 \\{a\\_b\\} \\textasciitilde{}x\\textasciicircum{}2 ``Gr{\\\"o}{\\ss}e'' 100\\% C\\#, \\textbackslash{}o",
  )
})

describe('texify', () => {
  // Rows are a title, the text and its TeX. A `~` between a blank and a digit, as in `at ~10%`,
  // means "about" and becomes a command, but in `Fig.~3` it is a tie and stays.
  test.each([
    [
      'reserved characters, accents and typography',
      'R&D 5% #1 a_b $x_1$ \\& “Größe” – naïve ǎ ż',
      'R\\&D 5\\% \\#1 a\\_b $x_1$ \\& ``Gr{\\"o}{\\ss}e\'\' -- na{\\"i}ve {\\v a} {\\.z}',
    ],
    ['decomposed letters', 'e\u0301 A\u030a', "{\\'e} {\\AA}"],
    ['dots of i and j', 'íīĵį', "{\\'i}{\\=\\i}{\\^\\j}{\\k i}"],
    ['an i that Biber can read', 'Garc{\\\'\\i}a na{\\"\\i}ve {\\=\\i}', 'Garc{\\\'i}a na{\\"i}ve {\\=\\i}'],
    [
      'signs that mean something else in TeX',
      '10^5 at ~10% (~3 km), Fig.~3, \\ce{^{14}C}, C:\\é\\ ',
      "10{\\textasciicircum}5 at {\\textasciitilde}10\\% ({\\textasciitilde}3 km), Fig.~3, \\ce{^{14}C}, C:{\\textbackslash}{\\'e}{\\textbackslash} ",
    ],
    ['what TeX has no short form for', 'ấ ơ 日本 😀 \u0301', 'ấ ơ 日本 😀 \u0301'],
    ['an unpaired dollar sign is text', '$x_1$ $100 & 5%', '$x_1$ \\$100 \\& 5\\%'],
    ['an escaped dollar sign is no maths', '\\$5 a_b', '\\$5 a\\_b'],
    ['signs in and outside maths', '±2 $x±y$ $3° ± 1$', '$\\pm$2 $x\\pm y$ $3\\,^{\\circ} \\pm 1$'],
    ['display maths and formulas side by side', '$$a_b$$ c_d $e_f$$g_h$ i_j', '$$a_b$$ c\\_d $e_f$$g_h$ i\\_j'],
    ['maths in LaTeX brackets', '\\(a_b\\) c_d \\[e_f\\] g_h', '\\(a_b\\) c\\_d \\[e_f\\] g\\_h'],
    ['maths by command', 'CO\\ensuremath{_2} a_b', 'CO\\ensuremath{_2} a\\_b'],
    [
      'addresses and keys',
      '\\url{http://x/{a}_b%20ö} & \\href{a_b}{c_d}, \\textcite[p. 3]{e_f}',
      '\\url{http://x/{a}_b%20ö} \\& \\href{a_b}{c\\_d}, \\textcite[p. 3]{e_f}',
    ],
    ['a letter or sign behind a backslash is no accent', 'C:\\Übung', 'C:{\\textbackslash}{\\"U}bung'],
    ['an address without end', '50% \\url{a_b', '50\\% \\url{a_b'],
  ])('%s', (_, text, tex) => {
    expect(texify(text)).toBe(tex)
    // The result must be a fixed point: `\&` may not gain another backslash, nor `{\"o}` more
    // braces.
    expect(texify(tex), 'a second time').toBe(tex)
  })

  test('every letter that it converts reads back', () => {
    let converted = 0
    // These codes all lie below the surrogates, so each one makes a whole character.
    for (let code = 0xa1; code < 0x2100; code++) {
      const character = String.fromCharCode(code)
      const tex = texify(character)
      // Only the forms in braces are promised to read back. `±` becomes maths, which `detexify`
      // leaves alone, and `–` becomes `--`, which it does not join again.
      if (!tex.startsWith('{')) continue
      converted++
      expect(detexify(tex)).toBe(character)
    }
    // Without a count the loop would pass even if `texify` converted nothing. The number is a
    // floor, so new letters don't break it.
    expect(converted).toBeGreaterThan(250)
  })
})

// `$\beta $1` looks like a price at its end, with a blank before `$1`, but what begins with a
// command is a formula. `$2–$3` is two prices because a dash and another amount follow the first.
test.each([
  ['Living on $5 to $10 a day', 'Living on \\$5 to \\$10 a day'],
  ['US$5 and US$10, or ($5) or ($6)', 'US\\$5 and US\\$10, or (\\$5) or (\\$6)'],
  ['From US$ 5 to $10, or \\$5, for $n$', 'From US\\$ 5 to \\$10, or \\$5, for $n$'],
  ['$1.90 a day, $2–$3 a week for $n$', '\\$1.90 a day, \\$2–\\$3 a week for $n$'],
  ['The $100 laptop for $x^2$', 'The \\$100 laptop for $x^2$'],
  ['TGF-$\\beta$1, TGF-$\\beta $1, $ \\alpha $ and $x $', 'TGF-$\\beta$1, TGF-$\\beta $1, $ \\alpha $ and $x $'],
  ['a $5$-approximation in $2 n$ steps, $3 \\times 3$', 'a $5$-approximation in $2 n$ steps, $3 \\times 3$'],
  ['$$5 x$$ \\($\\) costs $5', '$$5 x$$ \\($\\) costs \\$5'],
])('the prices in "%s" open no formula', (text, escaped) => {
  expect(escapePrices(text)).toBe(escaped)
  expect(escapePrices(escaped), 'a second time').toBe(escaped)
  // `texify` has to come to the same prices as `escapePrices`, or the two could drift apart.
  expect(texify(text.replace('–', '--'))).toBe(escaped.replace('–', '--'))
})

test('thousands of open commands do not hold texify up', { timeout: 5000 }, () => {
  // Neither the note of `\cite[` nor the maths of `\[` ever ends, so each of 100,000 beginnings
  // could be read to the end of the text. The limit on notes in `literalArgument` and the
  // remembered missing ends in `mathsIn` are there for such text.
  const tex = '\\cite[\\['.repeat(100_000)
  // The `&` in front shows that the text was really converted. Comparing to a boolean keeps a
  // failure from printing 800,000 characters.
  expect(texify(`&${tex}`) === `\\&${tex}`).toBe(true)
})

describe('detexify', () => {
  // Accents nest: in `{\'{\^e}}` the inner one gives `ê`, which the outer one turns into `ế`. A
  // replacement is not read again, so the `{` from `{\textbraceleft}` does not join the `\foo}`
  // behind it.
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
    ['a plain i under an accent', "{\\'i}{\\`I}{!'}", 'íÌ¡'],
    ['accents within other commands', '{\\it Gr{\\"o}{\\ss}e} {\\foo', '{\\it Größe} {\\foo'],
    ['literal braces do not join what follows', '{\\textbraceleft}\\foo}', '{\\foo}'],
    ['reserved characters', '\\& \\% \\# \\_ \\$ \\{ \\emph \\\\', '& % # _ $ \\{ \\emph \\\\'],
  ])('%s', (_, tex, text) => expect(detexify(tex)).toBe(text))

  test('thousands of unclosed commands do not hold it up', { timeout: 5000 }, () => {
    const tex = `${'{\\'.repeat(300_000)}}`
    expect(detexify(tex)).toBe(tex)
  })
})

// Braces that pair stay, and a lone one becomes a command. In `{a{b}` the closing brace belongs to
// the nearest opening one, so the first is the lone one.
test.each([
  ['{a{b}}', '{a{b}}'],
  ['a}b{c}{', 'a{\\textbraceright}b{c}{\\textbraceleft}'],
  ['{a{b}', '{\\textbraceleft}a{b}'],
])('balanceBraces(%s)', (text, balanced) => {
  expect(balanceBraces(text)).toBe(balanced)
  expect(detexify(balanced)).toBe(text)
})

// In maths a lone `\{` becomes `\lbrace` with a blank, which keeps the `a` behind it out of the
// name. In text it becomes `{\textbraceleft}`.
test.each([
  ['$f = \\left\\{a_{1}\\\\b\\right.$ {', '$f = \\left\\lbrace a_{1}\\\\b\\right.$ {\\textbraceleft}'],
  ['from \\{1 to $\\{2\\}$', 'from {\\textbraceleft}1 to $\\{2\\}$'],
  ['to 1\\} or 2', 'to 1{\\textbraceright} or 2'],
])('a lone brace that was escaped already stays one brace: %s', (text, balanced) => {
  // Reading back is not checked here: `\{` and a bare `{` end as the same command, so the
  // backslash can't return.
  expect(balanceBraces(text)).toBe(balanced)
})

// BibTeX counts `\{` as a brace and TeX does not. In `\{a}` only BibTeX sees a pair, so both
// braces become commands. In `\\{` the backslashes escape each other, and the brace is a bare one.
test.each([
  ['\\{a\\} {b}', '\\{a\\} {b}'],
  ['\\{a}', '{\\textbraceleft}a{\\textbraceright}'],
  ['\\{a\\} \\}', '\\{a\\} {\\textbraceright}'],
  ['{a \\} b} \\\\{', '{a {\\textbraceright} b} \\\\{\\textbraceleft}'],
])('in %s TeX and BibTeX find the same pairs of braces', (text, balanced) => {
  expect(balanceBraces(text, true)).toBe(balanced)
})
