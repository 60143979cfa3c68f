/*
 * Checks that formulas become plain characters where these suffice and otherwise come back whole,
 * dollars included.
 */
import { expect, test } from 'vitest'
import { formulasAsText } from './formulas.ts'

// `\foo` has no character, so it is marked as missing and `$\foo$` stays. One such mark keeps the
// whole formula, never half of it.
test.each([
  ['$k$-core, CO$_2$ at $10^{5}$ K', 'k-core, CO₂ at 10⁵ K'],
  ['TGF-$\\beta$1, Ca$^{2+}$ and PM$_{2.5}$ at 30$\\,^{\\circ}$C $\\pm$2', 'TGF-β1, Ca²⁺ and PM₂.₅ at 30°C ±2'],
  ['$\\mathrm{H_2O}$ $x_{ij}^{-1}$ \\(\\alpha x\\) $$\\lambda \\to 0$$', 'H₂O xᵢⱼ⁻¹ αx λ → 0'],
  [
    "An $O(n\\log n)$ proof that $f'\\leq 3 \\times 10^{\\mathrm{6}}$ in $\\mathbb{R}^n$",
    'An O(n log n) proof that f′≤3 × 10⁶ in ℝⁿ',
  ],
  ['$\\frac{a}{b}$ $x^{A_i}$ $T_{\\rm eff}$ $\\foo$', '$\\frac{a}{b}$ $x^{A_i}$ $T_{\\rm eff}$ $\\foo$'],
  ['$C\\sp *$ $l\\sb{2}$ A$\\flat$ M$_\\odot$', 'C* l₂ A♭ M⊙'],
  ['$B\\ensuremath{\\rightarrow}{K}^{\\ensuremath{-}1}{\\ensuremath{\\mu}}^{+}$', 'B→K⁻¹μ⁺'],
  ['From $5 to $10 or \\$5', 'From $5 to $10 or \\$5'],
])('%s', (tex, text) => expect(formulasAsText(tex)).toBe(text))
