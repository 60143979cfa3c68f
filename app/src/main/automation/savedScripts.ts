// Scripts that users keep as files and run from Tools > Scripts. One that is new or has changed asks before it runs.

import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { messageOf } from '#core/shared/messageOf.ts'
import { afterChange } from '../changes.ts'
import { ask, report, reportFailure, type Shell } from '../shell.ts'
import { t } from '../texts.ts'
import type { ScriptRunResult } from './scriptRuns.ts'

export interface ScriptFile {
  /** The file's name without its extension. */
  name: string
  path: string
}

const STARTER = `// Quireworks script — runs against the open library via the global \`quireworks\`.
// Saved scripts appear in Tools ▸ Scripts; the Script Console runs code interactively.
const doc = quireworks.activeDocument
console.log(doc.count() + ' entries')
`

const scriptsFolder = (userData: string): string => join(userData, 'scripts')

export function ensureScriptsDir(userData: string): string {
  const folder = scriptsFolder(userData)
  mkdirSync(folder, { recursive: true })
  return folder
}

/**
 * Sorted with localeCompare. A folder that can't be read, for instance because it was never made,
 * counts as one without scripts, and listing doesn't create it.
 */
export function listScriptFiles(userData: string): ScriptFile[] {
  const folder = scriptsFolder(userData)
  try {
    // The extension is matched in any case, so `Sort.JS` is listed too, and cutting three
    // characters gives `Sort`.
    return readdirSync(folder, { withFileTypes: true })
      .filter(file => /\.js$/i.test(file.name) && !file.isDirectory())
      .map(({ name }) => name)
      .sort((a, b) => a.localeCompare(b))
      .map(name => ({ name: name.slice(0, -3), path: join(folder, name) }))
  } catch {
    return []
  }
}

export function newScriptFile(userData: string): string {
  const folder = ensureScriptsDir(userData)
  let path = join(folder, 'untitled.js')
  // Stops at the first name that isn't taken: with `untitled.js` and `untitled-2.js` there, the
  // new file is `untitled-3.js`. An existing script is thus not written over.
  for (let number = 2; existsSync(path); number++) path = join(folder, `untitled-${number}.js`)
  writeFileSync(path, STARTER)
  return path
}

/** Fails with the system's reason when it can't open the file. */
async function open({ desktop }: Shell, path: string, asText: boolean): Promise<void> {
  const failure = await desktop.openPath(path, asText)
  if (failure) throw new Error(failure)
}

export async function openNewScript(shell: Shell): Promise<void> {
  const path = newScriptFile(shell.desktop.paths.userData)
  shell.buildMenu() // lists it
  await open(shell, path, true)
}

export const openScriptsFolder = (shell: Shell): Promise<void> =>
  open(shell, ensureScriptsDir(shell.desktop.paths.userData), false)

// What the user has agreed to run: the digest of each script's text by the script's path.

const trustFile = (userData: string): string => join(userData, 'scripts-trust.json')
const hashCode = (text: string): string => createHash('sha256').update(text).digest('hex')

/**
 * A file that is missing, broken or not a JSON object counts as no agreement at all: scripts then
 * ask again instead of failing.
 */
function readTrust(userData: string): Record<string, unknown> {
  try {
    const trust: unknown = JSON.parse(readFileSync(trustFile(userData), 'utf8'))
    return typeof trust === 'object' && trust !== null && !Array.isArray(trust) ? { ...trust } : {}
  } catch {
    return {}
  }
}

/**
 * Both path and text count. A path without a record gives undefined, which equals no digest, and
 * one changed character gives another digest. A renamed script is looked up by its new path.
 */
const isScriptTrusted = (userData: string, path: string, text: string): boolean =>
  readTrust(userData)[path] === hashCode(text)

/**
 * Reads the records again so that those of other scripts survive the write; the new digest takes
 * the place of the older one for this path.
 */
function recordScriptTrust(userData: string, path: string, text: string): void {
  const trust = { ...readTrust(userData), [path]: hashCode(text) }
  try {
    writeFileSync(trustFile(userData), JSON.stringify(trust, null, 2))
  } catch (failure) {
    console.error(`[scripts] The script will ask again: ${messageOf(failure)}`)
  }
}

const OUTPUT_SHOWN = 4000

/** Runs a saved script on the focused document and tells in a box what came of it. */
export async function runSavedScript(shell: Shell, path: string): Promise<void> {
  const { desktop, scripts, store, windows } = shell
  const { userData } = desktop.paths
  const documentId = windows.focusedDocId()
  if (!documentId) return
  const parent = windows.windowForDoc(documentId)
  const name = basename(path)
  let code: string
  try {
    // Read once: this text is compared, recorded and run, so a change to the file while the
    // question is open has no effect on this run.
    code = readFileSync(path, 'utf8')
  } catch (failure) {
    return reportFailure(shell, t('script.readFailed', { name }), failure, parent)
  }
  if (!isScriptTrusted(userData, path, code)) {
    const answer = await ask(shell, {
      parent,
      message: t('script.trustTitle', { name }),
      detail: t('script.trustDetail'),
      buttons: [t('script.runButton'), t('common.cancel')],
      default: 0,
      cancel: 1,
    })
    if (answer !== 0) return
    recordScriptTrust(userData, path, code)
  }
  // The library may close during this wait or during the run, hence the check of its id after
  // each.
  await windows.commitEdits(documentId)
  if (!store.has(documentId)) return
  const run = await scripts.run(documentId, code, name)
  if (!store.has(documentId)) return
  // Comes before the look at `error`, since a script can change entries and then fail.
  afterChange(shell, documentId)
  const { error } = run
  if (error) {
    const detail = error.line ? `Line ${error.line}: ${error.message}` : error.message
    report(shell, 'error', { parent, message: t('script.failed', { name }), detail })
  } else {
    report(shell, 'info', { parent, message: t('script.ran', { name }), detail: told(run) })
  }
}

/**
 * Output first, then the result behind an arrow: output `a` with result [1, 2] gives `a` and `⇒
 * [1,2]`. Texts go without quotes. An undefined result adds no line, and if there is no output
 * either, the box says so.
 */
function told({ output, result }: ScriptRunResult): string {
  const text = typeof result === 'string' ? result : JSON.stringify(result)
  const lines = [...output, ...(text === undefined ? [] : [`⇒ ${text}`])]
  return lines.join('\n').slice(0, OUTPUT_SHOWN) || t('scripting.ranNoOutput')
}
