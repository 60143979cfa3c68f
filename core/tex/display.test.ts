import { expect, test } from 'vitest'
import { toDisplay } from './display.ts'

test.each([
  ['{T}he {Q}uick {\\"O}l', 'The Quick Öl'],
  ['\\{x\\}', '{x}'],
  ['$\\{a\\}$ {B}', '$\\{a\\}$ B'],
  ['$$x_{12}$$ $a^{2}$$b^{2}$ {C}', '$$x_{12}$$ $a^{2}$$b^{2}$ C'],
  ['only \\$ {X}', 'only $ {X}'],
])('%s is shown as %s', (stored, shown) => expect(toDisplay(stored)).toBe(shown))
