/*
 * Checks which dollar signs are prices, to be escaped, and which open a formula.
 */
import { expect, test } from 'vitest'
import { escapePrices } from './maths.ts'
import { texify } from './texify.ts'

// `$5/day for $n$` is tested up to `$5/day for $n`: words after the number make the first sign a
// price. In `$1/f$` none follow, so it stays maths.
test.each([
  ['Living on $5 to $10 a day', 'Living on \\$5 to \\$10 a day'],
  ['US$5 and US$10, or ($5) or ($6)', 'US\\$5 and US\\$10, or (\\$5) or (\\$6)'],
  ['From US$ 5 to $10, or \\$5, for $n$', 'From US\\$ 5 to \\$10, or \\$5, for $n$'],
  ['$10,000/QALY threshold ($5,000–$20,000)', '\\$10,000/QALY threshold (\\$5,000–\\$20,000)'],
  ['US$5–US$10 (CI: US$4), $5/day for $n$', 'US\\$5–US\\$10 (CI: US\\$4), \\$5/day for $n$'],
  ['$1/f$ at $3/2$ or $1/kT$ ($1/e$)', '$1/f$ at $3/2$ or $1/kT$ ($1/e$)'],
  ['$1.90 a day, $2–$3 a week for $n$', '\\$1.90 a day, \\$2–\\$3 a week for $n$'],
  ['The $100 laptop for $x^2$', 'The \\$100 laptop for $x^2$'],
  ['TGF-$\\beta$1, TGF-$\\beta $1, $ \\alpha $ and $x $', 'TGF-$\\beta$1, TGF-$\\beta $1, $ \\alpha $ and $x $'],
  ['a $5$-approximation in $2 n$ steps, $3 \\times 3$', 'a $5$-approximation in $2 n$ steps, $3 \\times 3$'],
  ['$$5 x$$ \\($\\) costs $5', '$$5 x$$ \\($\\) costs \\$5'],
])('the prices in "%s" open no formula', (text, escaped) => {
  expect(escapePrices(text)).toBe(escaped)
  // An escaped sign is found together with its backslash, so it gains no second one.
  expect(escapePrices(escaped), 'a second time').toBe(escaped)
  // Both sides get `--` first, as `texify` writes the dash so. A string pattern replaces only the
  // first dash; no row has more.
  expect(texify(text.replace('–', '--'))).toBe(escaped.replace('–', '--'))
})
