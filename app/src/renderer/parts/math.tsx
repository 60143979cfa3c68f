// TeX math in shown text. The typesetter is large: it loads for the first formula, once the page has nothing else to
// do, and without it every text stays as it was typed.

import { useEffect, useState } from 'react'

/** A cheap test before typesetting, not a parser. */
export const hasMath = (text: string): boolean => /\$[^$]+\$|\\\(|\\\[/.test(text)

let typesetter: Promise<typeof import('./typesetter.ts')> | undefined
const load = () =>
  (typesetter ??= new Promise(idle => requestIdleCallback(idle, { timeout: 1000 })).then(
    () => import('./typesetter.ts'),
  ))

/** Typesets the element's content in place; a formula that fails keeps its source. Never fails. */
export async function typesetMath(element: HTMLElement): Promise<void> {
  try {
    await (await load()).typeset(element)
  } catch {
    // The TeX source stays on show.
  }
}

const waiting: (() => Promise<void>)[] = []
let working = false

/** Typesets while the page has nothing else to do, what was asked for last first: it is on show while one scrolls. */
async function work(): Promise<void> {
  working = true
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    await new Promise(idle => requestIdleCallback(idle, { timeout: 1000 }))
    await next()
  }
  working = false
}

/** What the stylesheet allows a formula in a line of text. */
const MOST_EM = 1.5

/** A formula that is made smaller for its line reaches less far below it too. */
function fitIntoLine(formula: SVGElement): void {
  const below = Number.parseFloat(formula.style.verticalAlign) || 0
  const share = below / Number.parseFloat(formula.getAttribute('height') ?? '')
  if (share) formula.style.verticalAlign = `max(${below}ex, ${share * MOST_EM}em)`
}

function renderMathToHtml(text: string): Promise<string | undefined> {
  return new Promise(resolve => {
    waiting.push(async () => {
      const element = document.createElement('span')
      element.textContent = text
      element.style.cssText = 'position: absolute; left: -9999px; visibility: hidden'
      document.body.append(element)
      try {
        await (await load()).typeset(element, true)
        element.querySelectorAll('svg').forEach(fitIntoLine)
        resolve(element.innerHTML)
      } catch {
        resolve(undefined)
      } finally {
        element.remove()
      }
    })
    if (!working) void work()
  })
}

const rendered = new Map<string, string>()

export function MathText({ text }: { text: string }) {
  const [, setShown] = useState('')
  const math = hasMath(text)
  const html = math ? rendered.get(text) : undefined
  useEffect(() => {
    if (!math || rendered.has(text)) return
    let shown = true
    void renderMathToHtml(text).then(result => {
      if (result === undefined) return
      rendered.set(text, result)
      if (shown) setShown(text)
    })
    return () => {
      shown = false
    }
  }, [text, math])
  return html === undefined ? text : <span className="tq-math" dangerouslySetInnerHTML={{ __html: html }} />
}
