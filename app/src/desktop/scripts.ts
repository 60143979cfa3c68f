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

/** A function of a source file as an expression for the page. Each file that it needs keeps its names to itself. */
export function sourceOf(file: string, name: string): string {
  const records = new Map<string, string>()
  const lines: string[] = []

  /** The name of the record with what a file exports; its line comes after those of the files that it imports. */
  function recordOf(url: URL): string {
    const known = records.get(url.href)
    if (known) return known
    const source = stripTypes(readFileSync(url, 'utf8'))
    const exported = [...source.matchAll(/^export (?:async )?(?:function|const|class) (\w+)/gm)].map(([, each]) => each)
    const body = source
      .replace(
        /^import \{(.*?)\} from '(.*?)'/gms,
        (_, names, from) => `const {${names}} = ${recordOf(new URL(from, url))}`,
      )
      .replace(/^export /gm, '')
    const record = `file${records.size}`
    records.set(url.href, record)
    lines.push(`const ${record} = (() => { ${body}\nreturn { ${exported.join()} } })()`)
    return record
  }

  const record = recordOf(new URL(file, import.meta.url))
  return `(() => { ${lines.join('\n')}\nreturn ${record}.${name} })()`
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
