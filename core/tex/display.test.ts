import { expect, test } from 'vitest'
import { toDisplay } from './display.ts'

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
  ['\\url{http://x/~a--b\\_c} \\href{http://y}{{T}ext} \\cite{a--b}', 'http://x/~a--b_c Text \\cite{a--b}'],
  ['C:\\textbackslash{}x, ~10\\% in Fig.~3 (~5), p\\hyphen value', 'C:\\x, ~10% in Fig. 3 (~5), p-value'],
  ['$\\mbox{a}$ {B}', '$\\mbox{a}$ B'],
  ['\\[a_{1}$\\] {B} \\(c^{2}\\) {D}', '\\[a_{1}$\\] B \\(c^{2}\\) D'],
])('%s is shown as %s', (stored, shown) => expect(toDisplay(stored)).toBe(shown))
