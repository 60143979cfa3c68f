// Formulas as plain characters, for references that leave the program: many titles have a letter, a number or a chemical
// sign as maths, and what one pastes them into can't set it.

import { LOWERED, RAISED, TEX_OF_CHARACTER } from './characters.ts'
import { rewriteFormulas } from './maths.ts'

/** Commands, each before its character. */
const SIGNS = pairs(`
  alpha α beta β gamma γ delta δ epsilon ε varepsilon ε zeta ζ eta η theta θ vartheta ϑ iota ι kappa κ lambda λ mu μ nu ν
  xi ξ omicron ο pi π varpi ϖ rho ρ varrho ϱ sigma σ varsigma ς tau τ upsilon υ phi φ varphi φ chi χ psi ψ omega ω
  Gamma Γ Delta Δ Theta Θ Lambda Λ Xi Ξ Pi Π Sigma Σ Upsilon Υ Phi Φ Psi Ψ Omega Ω
  pm ± mp ∓ times × div ÷ cdot · ast * star ⋆ bullet • oplus ⊕ otimes ⊗ wedge ∧ vee ∨ cup ∪ cap ∩ setminus ∖
  le ≤ leq ≤ leqslant ≤ ge ≥ geq ≥ geqslant ≥ lt < gt > ll ≪ gg ≫ ne ≠ neq ≠ approx ≈ sim ∼ simeq ≃ cong ≅ equiv ≡
  propto ∝ lesssim ≲ gtrsim ≳ in ∈ notin ∉ subset ⊂ subseteq ⊆ mid | parallel ∥ perp ⊥ to → rightarrow → leftarrow ←
  leftrightarrow ↔ longrightarrow ⟶ Rightarrow ⇒ mapsto ↦ infty ∞ partial ∂ nabla ∇ ell ℓ hbar ℏ emptyset ∅ prime ′
  circ ° degree ° dagger † ldots … dots … cdots ⋯ forall ∀ exists ∃ sum ∑ prod ∏ int ∫ langle ⟨ rangle ⟩ odot ⊙
  flat ♭ natural ♮ sharp ♯`)

const DOUBLE_STRUCK = pairs('C ℂ H ℍ N ℕ P ℙ Q ℚ R ℝ Z ℤ')

function pairs(text: string): Map<string, string> {
  const words = text.trim().split(/\s+/)
  return new Map(words.flatMap((word, index) => (index % 2 ? [] : [[word, words[index + 1]!] as const])))
}

/** Functions are printed by their names. */
const FUNCTION = /^(?:arg|cosh?|cot|det|dim|exp|gcd|inf|ker|lim|ln|log|max|min|sinh?|sup|tanh?)$/

/** They only change how letters look, or how large a bracket is. */
const LOOKS =
  /^(?:ensuremath|rm|it|bf|sf|left|right|(?:math|text)(?:rm|it|bf|sf|normal)|text|mbox|boldsymbol|bm|operatorname)$/

/** Formulas that are written for one character, such as `$\pm$`. */
const CHARACTER_OF_FORMULA = new Map(
  [...TEX_OF_CHARACTER].filter(([, tex]) => tex.startsWith('$')).map(([character, tex]) => [tex, character]),
)

/** `$k$-core of CO$_2$ at $10^{5}$ K` → `k-core of CO₂ at 10⁵ K`. Formulas that take more than characters stay. */
export const formulasAsText = (text: string): string =>
  /\$|\\[([]/.test(text)
    ? rewriteFormulas(text, formula => CHARACTER_OF_FORMULA.get(formula) ?? mathsAsText(formula) ?? formula)
    : text

/** The same for those formulas alone as which the program saves a character. */
export const charactersInFormulas = (text: string): string =>
  text.replace(/\$[^$\s]+\$/g, formula => CHARACTER_OF_FORMULA.get(formula) ?? formula)

/** Marks what has no character. */
const MISSING = '\ufffd'

function mathsAsText(formula: string): string | undefined {
  const text = formula
    .replace(/^(?:\$\$?|\\.)|(?:\$\$?|\\.)$/g, '')
    .replace(/\\s([pb])(?![a-z]) */gi, (_, place: string) => (place === 'p' ? '^' : '_')) // as older records have them
    .replace(/\\mathbb\s*(?:\{(.)\}|(.))/g, (_, braced: string, bare) => DOUBLE_STRUCK.get(braced ?? bare) ?? MISSING)
    .replace(/\\sqrt *\{([a-z]|\d+)\}/gi, '√$1')
    .replace(/\\([a-z]+) */gi, printedCommand)
    .replace(/\\[,:; ]|~/g, ' ')
    .replace(/-/g, '−')
    .replace(/'/g, '′')
    .replace(/(?<![\\^_] *)\{([^{}\\]*)\}/g, '$1')
    .replace(/([\^_]) *(?:\{([^{}]*)\}|(.))/gu, (_, mark, group: string, one) =>
      moved((group ?? one).trim(), mark === '^' ? RAISED : LOWERED),
    )
    .replace(/\\([%&$#{}])|[{}]/g, '$1')
  return /[\\^_\ufffd]|−−/.test(text) ? undefined : text.trim()
}

/** A blank between a command and a letter only ends the command, unless there is one before it too. */
function printedCommand(command: string, name: string, start: number, maths: string): string {
  const before = maths[start - 1] ?? ''
  const after = maths[start + command.length] ?? ''
  if (LOOKS.test(name)) return ''
  if (FUNCTION.test(name)) return (/[\w)]/.test(before) ? ' ' : '') + name + (/[\w\\]/.test(after) ? ' ' : '')
  const sign = SIGNS.get(name)
  return sign ? sign + (command.endsWith(' ') && (before === ' ' || !/\w/.test(after)) ? ' ' : '') : MISSING
}

/** Above or below the line. */
const moved = (text: string, places: ReadonlyMap<string, string>): string =>
  Array.from(text, character => places.get(character) ?? MISSING).join('')
