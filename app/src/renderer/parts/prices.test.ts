/*
 * Checks which dollar signs escapePrices escapes as prices and which it leaves to open a formula.
 */
import { expect, test } from 'vitest'
import { escapePrices } from './prices.ts'

// The last row holds formulas that begin with a digit.
test.each([
  ['From $5 to $10', 'From \\$5 to $10'],
  ['$1.90 a day, $2–$3 a week for $n$', '\\$1.90 a day, \\$2–\\$3 a week for $n$'],
  ['a $5$-approximation in $2 n$ steps, $3 \\times 3$', 'a $5$-approximation in $2 n$ steps, $3 \\times 3$'],
])('prices in "%s" open no formula', (text, escaped) => expect(escapePrices(text)).toBe(escaped))
