/*
 * Checks that braces without a partner become commands while pairs stay, for BibTeX alone and for
 * TeX as well.
 */
import { expect, test } from 'vitest'
import { balanceBraces } from './braces.ts'
import { detexify } from './display.ts'

test.each([
  ['{a{b}}', '{a{b}}'],
  ['a}b{c}{', 'a{\\textbraceright}b{c}{\\textbraceleft}'],
  ['{a{b}', '{\\textbraceleft}a{b}'],
])('balanceBraces(%s)', (text, balanced) => {
  expect(balanceBraces(text)).toBe(balanced)
  expect(detexify(balanced)).toBe(text)
})

// A lone `\{` becomes `\lbrace ` inside a formula and `{\textbraceleft}` outside, where its
// backslash goes with it.
test.each([
  ['$f = \\left\\{a_{1}\\\\b\\right.$ {', '$f = \\left\\lbrace a_{1}\\\\b\\right.$ {\\textbraceleft}'],
  ['from \\{1 to $\\{2\\}$', 'from {\\textbraceleft}1 to $\\{2\\}$'],
  ['to 1\\} or 2', 'to 1{\\textbraceright} or 2'],
])('a lone brace that was escaped already stays one brace: %s', (text, balanced) => {
  expect(balanceBraces(text)).toBe(balanced)
})

// With `true`, escaped and bare braces pair up separately: the two in `\{a}` differ in kind, so
// both are replaced.
test.each([
  ['\\{a\\} {b}', '\\{a\\} {b}'],
  ['\\{a}', '{\\textbraceleft}a{\\textbraceright}'],
  ['\\{a\\} \\}', '\\{a\\} {\\textbraceright}'],
  ['{a \\} b} \\\\{', '{a {\\textbraceright} b} \\\\{\\textbraceleft}'],
])('in %s TeX and BibTeX find the same pairs of braces', (text, balanced) => {
  expect(balanceBraces(text, true)).toBe(balanced)
})
