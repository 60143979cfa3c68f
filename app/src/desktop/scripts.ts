// The scripts that run in each page before its own: one gives the program's pages their port, the other draws the
// menu bar, boxes and file dialog in a world of its own, where the page's scripts cannot reach them.
import { readFileSync } from 'node:fs'
import { stripTypeScriptTypes } from 'node:module'
import { REACH, SEND } from './channel.ts'
import type { DrawnOptions } from './drawing.ts'
import { ORIGIN } from './pages.ts'

/** Node warns that its type stripping is new, though this very program runs by it. */
function stripTypes(source: string): string {
  const emitWarning = process.emitWarning.bind(process)
  process.emitWarning = () => {}
  try {
    return stripTypeScriptTypes(source)
  } finally {
    process.emitWarning = emitWarning
  }
}

/** A function of a source file that imports nothing, as an expression for the page. */
function sourceOf(file: string, name: string): string {
  const source = stripTypes(readFileSync(new URL(file, import.meta.url), 'utf8'))
  return `(() => { ${source.replace(/^export /gm, '')}\nreturn ${name} })()`
}

export function pageScripts(options: DrawnOptions): { page: string; drawn: string } {
  const openPort = sourceOf('port.ts', 'openPort')
  const page = `{
    const send = globalThis.${SEND}
    delete globalThis.${SEND}
    if (window === top && location.origin === '${ORIGIN}') {
      const { port, reach } = ${openPort}(send)
      Object.defineProperty(globalThis, 'desktop', { value: Object.freeze(port) })
      Object.defineProperty(globalThis, '${REACH}', { value: Object.freeze(reach) })
    }
  }`
  const drawn = `if (window === top && globalThis.${SEND}) {
    const { port, reach } = ${openPort}(globalThis.${SEND})
    globalThis.${REACH} = reach
    globalThis.drawn = ${sourceOf('page/drawn.ts', 'drawDesktop')}(port.call, ${JSON.stringify(options)})
    port.onNotice('menu', bar => drawn.setMenu(bar))
  }`
  return { page, drawn }
}
