/*
 * Checks that `texify` gives the expected TeX and leaves its own result alone, that converted
 * characters come back through `detexify`, that unclosed commands cost little time, and that
 * `plainAsTex` escapes even the signs that `texify` would take for TeX. Each row of the table
 * pairs a typed text with its TeX, and one body runs for each pair.
 */
import { describe, expect, test } from 'vitest'
import { detexify } from './display.ts'
import { plainAsTex, texify } from './texify.ts'

describe('texify', () => {
  test.each([
    [
      'reserved characters, accents and typography',
      'R&D 5% #1 a_b $x_1$ \\& “Größe” – naïve ǎ ż',
      'R\\&D 5\\% \\#1 a\\_b $x_1$ \\& ``Gr{\\"o}{\\ss}e\'\' -- na{\\"i}ve {\\v a} {\\.z}',
    ],
    ['a sign that pdfLaTeX may lack', '¡Vivan!', '{\\textexclamdown}Vivan!'],
    ['decomposed letters', 'e\u0301 A\u030a', "{\\'e} {\\AA}"],
    ['dots of i and j, but for those that Biber can’t read', 'íįĩīĭǐĵǰ', "{\\'i}{\\k i}ĩīĭǐĵǰ"],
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
    // What is TeX already has to stay: in `R\&D`, the pattern finds `\&` as one token, so its `&`
    // gets no second backslash.
    expect(texify(tex), 'a second time').toBe(tex)
  })

  test('every letter that it converts reads back', () => {
    let converted = 0
    for (let code = 0xa1; code < 0x2100; code++) {
      const character = String.fromCharCode(code)
      const tex = texify(character)
      // Characters without TeX come back bare, and some become no braced command, as `±` does with
      // `$\pm$`. These are skipped.
      if (!tex.startsWith('{')) continue
      converted++
      expect(detexify(tex)).toBe(character)
    }
    // Without this bound, the test would also pass if nothing were converted.
    expect(converted).toBeGreaterThan(250)
  })
})

test('thousands of open commands do not hold texify up', { timeout: 5000 }, () => {
  // No `]` or `\]` ever follows, so seeking the end anew from each beginning would read up to
  // 800,000 characters each time. The `&` in front matters: without it, `texify` returns before it
  // looks at any command.
  const tex = '\\cite[\\['.repeat(100_000)
  expect(texify(`&${tex}`) === `\\&${tex}`).toBe(true)
})

test('a finished reference is TeX that prints it', () => {
  expect(plainAsTex('R&D for $5 {a_b} ~x^2 “Größe” 100% C#, \\o')).toBe(
    "R\\&D for \\$5 \\{a\\_b\\} \\textasciitilde{}x\\textasciicircum{}2 ``Gr{\\\"o}{\\ss}e'' 100\\% C\\#, \\textbackslash{}o",
  )
})
