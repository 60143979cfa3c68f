// The TeX math typesetter, loaded by `math.tsx` when the first formula is shown.

import { browserAdaptor } from '@mathjax/src/js/adaptors/browserAdaptor.js'
import { RegisterHTMLHandler } from '@mathjax/src/js/handlers/html.js'
import { mathjax } from '@mathjax/src/js/mathjax.js'
import { makeOutput, makeTex } from '#core/shared/typesetting.ts'
import { escapePrices } from '#core/tex/maths.ts'

// Glyphs that few formulas need come in files of their own.
const glyphs = import.meta.glob('/../../../node_modules/@mathjax/mathjax-newcm-font/mjs/svg/dynamic/*.js')
mathjax.asyncLoad = (file: string) => {
  const name = `/${file.split('/').pop()?.replace(/\.js$/, '')}.js`
  const load = Object.entries(glyphs).find(([path]) => path.endsWith(name))?.[1]
  return load?.() ?? Promise.reject(new Error(`No glyph file ${file}`))
}

RegisterHTMLHandler(browserAdaptor())

const output = makeOutput<Node, Text, Document>()

type Delimiters = [string, string][]
const INLINE: Delimiters = [
  ['$', '$'],
  ['\\(', '\\)'],
]
const DISPLAY: Delimiters = [
  ['$$', '$$'],
  ['\\[', '\\]'],
]

/** No one reads a text further than this, and to set it all could take minutes. The rest stays TeX source. */
const MOST_CHARACTERS = 50_000
const MOST_FORMULAS = 1000

/**
 * Typesets the formulas among the text of the element, in a single line also those that would have one of their own. What
 * one element defines does not reach the next one.
 */
export async function typeset(element: HTMLElement, singleLine = false): Promise<void> {
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    if (text.data.includes('$') && !text.parentElement?.closest('code, pre')) text.data = escapePrices(text.data)
  }
  const tex = makeTex<Node, Text, Document>({
    inlineMath: singleLine ? [...INLINE, ...DISPLAY] : INLINE,
    displayMath: singleLine ? [] : DISPLAY,
    processEscapes: true,
  })
  const findAll = tex.findMath.bind(tex)
  tex.findMath = all => findAll(all.map(text => text.slice(0, MOST_CHARACTERS))).slice(0, MOST_FORMULAS)
  const math = mathjax.document(document, { InputJax: tex, OutputJax: output })
  // Done again from the start when a glyph file had to be loaded first; what is done already is passed over.
  await mathjax.handleRetriesFor(() =>
    math
      .findMath({ elements: [element] })
      .compile()
      .getMetrics()
      .typeset()
      .updateDocument(),
  )
  // To those who hear it, a formula is called what was typed.
  for (const { math: tex, typesetRoot } of math.math)
    typesetRoot.querySelector('svg')?.setAttribute('aria-label', tex.trim())
}
