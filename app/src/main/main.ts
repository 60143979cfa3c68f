// The program: its start over the desktop of this machine.

import { readFileSync } from 'node:fs'
import { enableCompileCache } from 'node:module'
import { fileURLToPath } from 'node:url'
import { codeFolder } from '../desktop/userFolders.ts'

enableCompileCache(codeFolder('Quireworks'))
const { createDesktop } = await import('../desktop/layer.ts')
const { contentRules } = await import('./render/contentRules.ts')
const { t } = await import('./texts.ts')
const { start } = await import('./start.ts')

const folder = (path: string) => fileURLToPath(new URL(`../../../${path}`, import.meta.url))
const text = (path: string) => readFileSync(folder(path), 'utf8')

/** The menu's dots say that a dialog follows. */
const withoutDots = (label: string) => label.replace(/…$/, '')

const { version } = JSON.parse(text('package.json')) as { version: string }
// The menus, boxes and the file dialog look like the pages.
const styles = ['base', 'controls', 'dialogs'].map(name => text(`app/src/renderer/styles/${name}.css`)).join('\n')

await start(
  createDesktop({
    name: 'Quireworks',
    version,
    app: folder(''),
    resources: folder('resources'),
    pages: folder('dist/page'),
    rules: contentRules,
    styles,
    icon: text('app/src/renderer/icon.svg'),
    texts: () => ({
      open: withoutDots(t('menu.file.open')),
      choose: withoutDots(t('prefs.choose')),
      save: t('common.save'),
      cancel: t('common.cancel'),
      close: t('common.close'),
      folder: t('sidebar.folder'),
      newFolder: t('sidebar.newFolderName'),
      fileName: t('prefs.fileName'),
      fileType: t('column.type'),
      exists: t('dialog.fileExists'),
      replace: t('dialog.replaceFile'),
    }),
  }),
)

// One request that fails in an unforeseen way must not take the open libraries with it.
process.on('uncaughtException', error => console.error(error))
