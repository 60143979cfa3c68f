// The formulas of printed references, set as windows set them.

import { decodeHTML } from 'entities'
import { rewriteFormulas } from '#core/tex/maths.ts'

async function load() {
  const [{ makeOutput, makeTex }, { liteAdaptor }, { RegisterHTMLHandler }, { mathjax }] = await Promise.all([
    import('#core/shared/typesetting.ts'),
    import('@mathjax/src/js/adaptors/liteAdaptor.js'),
    import('@mathjax/src/js/handlers/html.js'),
    import('@mathjax/src/js/mathjax.js'),
    import('@mathjax/src/js/util/asyncLoad/esm.js'),
  ])
  const adaptor = liteAdaptor()
  RegisterHTMLHandler(adaptor)
  const output = makeOutput()
  const setFormula = (tex: string): string => {
    // A reader for each: what one title defines does not reach the next one.
    const page = mathjax.document('', { InputJax: makeTex(), OutputJax: output })
    return adaptor.innerHTML(page.convert(tex, { display: false }))
  }
  return { mathjax, setFormula }
}

let loaded: ReturnType<typeof load> | undefined

/** The HTML of a reference with pictures in the place of its formulas. */
export async function withFormulasSet(html: string): Promise<string> {
  if (!/\$|\\[([]/.test(html)) return html
  const { mathjax, setFormula } = await (loaded ??= load())
  const setIn = (text: string): string =>
    rewriteFormulas(text, formula => setFormula(decodeHTML(formula.replace(/^(?:\$\$?|\\.)|(?:\$\$?|\\.)$/g, ''))))
  // It is done again from the start when some glyphs had to be loaded first.
  return mathjax.handleRetriesFor(() => html.replace(/<[^>]*>|[^<]+/g, part => (part[0] === '<' ? part : setIn(part))))
}
