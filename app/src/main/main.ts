// The program: the desktop of this machine, and its start over that.

import { readFileSync } from 'node:fs'
import { enableCompileCache } from 'node:module'
import { setImmediate } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { codeFolder } from '../desktop/userFolders.ts'

enableCompileCache(codeFolder('Quireworks'))
const { createDesktop } = await import('../desktop/layer.ts')
const { contentRules } = await import('./render/contentRules.ts')

const folder = (path: string) => fileURLToPath(new URL(`../../../${path}`, import.meta.url))
const text = (path: string) => readFileSync(folder(path), 'utf8')

const { version } = JSON.parse(text('package.json')) as { version: string }
// The menus, boxes and the file dialog look like the pages.
const styles = ['base', 'controls', 'dialogs'].map(name => text(`app/src/renderer/styles/${name}.css`)).join('\n')

const desktop = createDesktop({
  name: 'Quireworks',
  version,
  app: folder(''),
  resources: folder('resources'),
  pages: folder('dist/page'),
  rules: contentRules,
  styles,
  icon: folder('app/src/renderer/icon.svg'),
  texts: async () => (await import('./fileDialogTexts.ts')).fileDialogTexts(),
})

// The browser takes its time to start: the rest of the program is loaded meanwhile. Where the program runs already, that
// one has been told what this one was to open.
const isFirst = await desktop.lock()
const drawing = isFirst && desktop.ready()
await setImmediate() // so that the browser goes first
const { notOpened, start } = await import('./start.ts')
for (const line of notOpened(desktop.args)) console.error(line)
if (isFirst) await start(desktop)
await drawing

// One request that fails in an unforeseen way must not take the open libraries with it.
process.on('uncaughtException', error => console.error(error))
