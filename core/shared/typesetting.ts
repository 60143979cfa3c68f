// How formulas are set, in windows and on paper. It is large: load it with the first formula.

import { MathJaxNewcmFont } from '@mathjax/mathjax-newcm-font/js/svg.js'
import type { MmlNode } from '@mathjax/src/js/core/MmlTree/MmlNode.js'
import { TeX } from '@mathjax/src/js/input/tex.js'
import '@mathjax/src/js/input/tex/ams/AmsConfiguration.js'
import '@mathjax/src/js/input/tex/base/BaseConfiguration.js'
import '@mathjax/src/js/input/tex/configmacros/ConfigMacrosConfiguration.js'
import '@mathjax/src/js/input/tex/newcommand/NewcommandConfiguration.js'
import '@mathjax/src/js/input/tex/noerrors/NoErrorsConfiguration.js'
import '@mathjax/src/js/input/tex/noundefined/NoUndefinedConfiguration.js'
import { SVG } from '@mathjax/src/js/output/svg.js'

/** Making its font takes longer than a hundred formulas. */
export const makeOutput = <N, T, D>() =>
  new SVG<N, T, D>({ fontCache: 'none', fontData: MathJaxNewcmFont, linebreaks: { inline: false } })

/** `\mmlToken` takes them from the text, which may come from anywhere: with them a title could cover the whole window. */
const NOT_FOR_TEXTS = ['class', 'href', 'id', 'style']

/** Databases have these in formulas: `$L\sp p$`, `$B\ensuremath{\rightarrow}K$`. */
const MACROS = { sp: ['^{#1}', 1], sb: ['_{#1}', 1], ensuremath: ['#1', 1] }

/** Reads formulas. What one of them defines, all that it reads later can use. */
export function makeTex<N, T, D>(delimiters: object = {}) {
  const tex = new TeX<N, T, D>({
    // Without the packages that make links or load others: the text may come from anywhere.
    packages: ['base', 'ams', 'newcommand', 'configmacros', 'noundefined', 'noerrors'],
    macros: MACROS,
    ...delimiters,
  })
  tex.postFilters.add(parsed => {
    const { root } = (parsed as { data: { root: MmlNode } }).data
    root.walkTree(({ attributes }) => NOT_FOR_TEXTS.forEach(name => attributes?.unset(name)))
  })
  return tex
}
