// The TeX math typesetter, loaded by `math.tsx` when the first formula is shown.

import { MathJaxNewcmFont } from '@mathjax/mathjax-newcm-font/js/svg.js'
import { browserAdaptor } from '@mathjax/src/js/adaptors/browserAdaptor.js'
import { RegisterHTMLHandler } from '@mathjax/src/js/handlers/html.js'
import type { MmlNode } from '@mathjax/src/js/core/MmlTree/MmlNode.js'
import { TeX } from '@mathjax/src/js/input/tex.js'
import '@mathjax/src/js/input/tex/ams/AmsConfiguration.js'
import '@mathjax/src/js/input/tex/base/BaseConfiguration.js'
import '@mathjax/src/js/input/tex/newcommand/NewcommandConfiguration.js'
import '@mathjax/src/js/input/tex/noerrors/NoErrorsConfiguration.js'
import '@mathjax/src/js/input/tex/noundefined/NoUndefinedConfiguration.js'
import { mathjax } from '@mathjax/src/js/mathjax.js'
import { SVG } from '@mathjax/src/js/output/svg.js'
import { escapePrices } from './prices.ts'

// Glyphs that few formulas need come in files of their own.
const glyphs = import.meta.glob('/../../../node_modules/@mathjax/mathjax-newcm-font/mjs/svg/dynamic/*.js')
mathjax.asyncLoad = (file: string) => {
  const name = `/${file.split('/').pop()?.replace(/\.js$/, '')}.js`
  const load = Object.entries(glyphs).find(([path]) => path.endsWith(name))?.[1]
  return load?.() ?? Promise.reject(new Error(`No glyph file ${file}`))
}

RegisterHTMLHandler(browserAdaptor())

// Making its font takes longer than a hundred formulas.
const output = new SVG({ fontCache: 'none', fontData: MathJaxNewcmFont, linebreaks: { inline: false } })

/** `\mmlToken` takes them from the text, which may come from anywhere: with them a title could cover the whole window. */
const NOT_FOR_TEXTS = ['class', 'href', 'id', 'style']

function makeTex(options: object) {
  const tex = new TeX<Node, Text, Document>(options)
  tex.postFilters.add(parsed => {
    const { root } = (parsed as { data: { root: MmlNode } }).data
    root.walkTree(({ attributes }) => NOT_FOR_TEXTS.forEach(name => attributes?.unset(name)))
  })
  return tex
}

type Delimiters = [string, string][]
const INLINE: Delimiters = [
  ['$', '$'],
  ['\\(', '\\)'],
]
const DISPLAY: Delimiters = [
  ['$$', '$$'],
  ['\\[', '\\]'],
]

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
  const math = mathjax.document(document, {
    InputJax: makeTex({
      // Without the packages that make links or load others: the text may come from anywhere.
      packages: ['base', 'ams', 'newcommand', 'noundefined', 'noerrors'],
      inlineMath: singleLine ? [...INLINE, ...DISPLAY] : INLINE,
      displayMath: singleLine ? [] : DISPLAY,
      processEscapes: true,
    }),
    OutputJax: output,
  })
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
