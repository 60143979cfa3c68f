// The start over a desktop that draws already: the settings, the store, the handlers, the menu, the doors for other
// programs, the first window, what an earlier run left unsaved, and the file or link it was given.

import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { Desktop, DesktopWindow } from '../desktop/desktop.ts'
import { APP_SCHEME, handleAppUrl, isAppUrl } from './automation/appLinks.ts'
import { startBridge } from './automation/httpBridge.ts'
import { initScripting } from './automation/appleScript.ts'
import { ensureScriptsDir } from './automation/savedScripts.ts'
import { ScriptRuns } from './automation/scriptRuns.ts'
import { initBookmarks } from './disk/bookmarks.ts'
import { removeLeftovers } from './disk/leftovers.ts'
import { menuBar } from './menu.ts'
import { keepUnsaved, openUnsaved } from './recovery.ts'
import { registerIpc } from './requests.ts'
import { loadUserStyles } from './services/userStyles.ts'
import { PdfIndexing } from './services/pdf/indexing.ts'
import { getSettings, loadSettings, onSettings } from './settings.ts'
import { setMainLocale } from './texts.ts'
import type { Shell } from './shell.ts'
import { DocumentStore } from './store/documentStore.ts'
import { Windows } from './windows.ts'

const isLibrary = (path: string): boolean => /\.bib$/i.test(path)

/** The first `.bib` file among the arguments, as typed in the folder. */
const libraryAmong = (args: string[], folder: string): string | undefined =>
  args
    .filter(isLibrary)
    .map(path => resolve(folder, path))
    .find(path => existsSync(path))

/** What to tell of each argument that is no option and will not be opened. */
export function notOpened(args: string[]): string[] {
  const opened = libraryAmong(args, process.cwd())
  return args
    .filter(arg => !arg.startsWith('-') && !isAppUrl(arg) && resolve(arg) !== opened)
    .map(arg => {
      if (!existsSync(arg)) return `${arg} was not opened: there is no such file.`
      if (!isLibrary(arg)) return `${arg} was not opened: only .bib files are.`
      return `${arg} was not opened: a start opens one library.`
    })
}

/** The library to open at start: that of the environment, else the first argument that is one. */
function startupOpenPath(args: string[], env: NodeJS.ProcessEnv = process.env): string | undefined {
  const wanted = env.TOMAREL_OPEN && resolve(env.TOMAREL_OPEN)
  return wanted && existsSync(wanted) ? wanted : libraryAmong(args, process.cwd())
}

/** By then the first window is in use, and nothing that can wait is in its way. */
const AT_WORK_MS = 10_000

export async function start(desktop: Desktop): Promise<Shell> {
  const shell: Shell = {
    desktop,
    store: new DocumentStore(getSettings),
    get windows() {
      return windows
    },
    get indexing() {
      return indexing
    },
    get scripts() {
      return scripts
    },
    buildMenu: () => desktop.setMenu(menuBar(shell)),
  }
  const windows = new Windows(shell)
  const indexing = new PdfIndexing(shell)
  const scripts = new ScriptRuns(shell)

  desktop.on('allClosed', () => {
    if (desktop.platform !== 'darwin') desktop.quit()
  })
  desktop.on('willQuit', () => indexing.end())
  desktop.on('endangered', () => keepUnsaved(shell))

  desktop.registerScheme(APP_SCHEME)
  onSettings(['locale'], ({ locale }) => setMainLocale(locale, desktop.locale()))
  onSettings(['locale', 'columns', 'exportTemplates'], shell.buildMenu)
  loadSettings(desktop.paths.userData)
  loadUserStyles(desktop.paths.userData)
  registerIpc(shell)
  try {
    ensureScriptsDir(desktop.paths.userData)
  } catch (failure) {
    console.error('[scripts] There is no folder for saved scripts:', failure)
  }
  initBookmarks(desktop.platform, desktop.paths)
  startBridge(shell)
  initScripting(shell)
  const first = windows.createWindow()
  const recovered = openUnsaved(shell, first)
  const path = startupOpenPath(desktop.args)
  if (path && recovered) windows.openOrReport(path)
  else if (path) await openFirst(shell, path, first)

  const openFile = (file: string) => windows.openOrReport(file)
  const followLink = (link: string) => void handleAppUrl(shell, link)
  // Chosen from File > Open Recent, so it was opened before, whatever its name. Files from the system come as arguments.
  desktop.on('openFile', openFile)
  desktop.on('openUrl', followLink)
  desktop.on('secondInstance', ({ args, cwd }) => {
    const window = windows.focusedWindow() ?? desktop.windows().find(each => windows.isEmpty(each))
    if (window) window.bringForward()
    else windows.createWindow() // the manual alone is nothing to work in
    // One thing at a time, as the system hands over links and files.
    const wanted = args.find(each => isAppUrl(each) || libraryAmong([each], cwd))
    if (!wanted) return
    if (isAppUrl(wanted)) followLink(wanted)
    else openFile(resolve(cwd, wanted))
  })
  desktop.on('activate', () => {
    if (!desktop.windows().length) windows.createWindow()
  })
  const link = desktop.args.find(isAppUrl)
  if (link) followLink(link)
  setTimeout(() => void removeLeftovers(), AT_WORK_MS).unref()
  return shell
}

/**
 * Opens the library in the first window. The browser needs answers while it loads the page there, so the reading pauses
 * for it. Then the page waits for the library alone.
 */
async function openFirst({ store, windows }: Shell, path: string, window: DesktopWindow): Promise<void> {
  let loaded = false
  window.onLoad(() => (loaded = true))
  try {
    const opening = store.openFileInSteps(path)
    for (let step = opening.next(); !window.destroyed; step = opening.next()) {
      if (step.done) return void windows.show(step.value, window)
      if (!loaded) await setImmediate()
    }
  } catch {
    windows.openOrReport(path, window) // it fails once more, and says why
  }
}
