// Links to the program, such as `x-tomarel://new?type=book&title=Emma`. Any program and any web page can send one, so
// nothing happens before the user has allowed it.

import { basename } from 'node:path'
import { refreshDocument } from '../changes.ts'
import { searchDoi } from '../services/lookup/sources.ts'
import { ask, legible, type Shell } from '../shell.ts'
import { t } from '../texts.ts'
import { addEntry, addFromParams } from './entries.ts'

export const APP_SCHEME = 'x-tomarel'

export const isAppUrl = (argument: string): boolean => argument.startsWith(`${APP_SCHEME}://`)

type Params = Record<string, string>

export interface AppUrlAction {
  command: string
  /** A name given twice has its last value. */
  params: Params
}

/** Nothing when the text is no link to the program. */
export function parseAppUrl(text: string): AppUrlAction | undefined {
  const url = URL.parse(text)
  if (url?.protocol !== `${APP_SCHEME}:`) return undefined
  const [firstSegment = ''] = url.pathname.replace(/^\/+/, '').split('/')
  const command = (url.host || firstSegment).toLowerCase()
  return command ? { command, params: Object.fromEntries(url.searchParams) } : undefined
}

/** Does what the link says, if the user agrees. */
export async function handleAppUrl(shell: Shell, text: string): Promise<void> {
  const action = parseAppUrl(text)
  try {
    if (action) await COMMANDS.get(action.command)?.(shell, action.params)
  } catch (failure) {
    console.error('[x-tomarel] failed:', failure)
  }
}

const COMMANDS = new Map([
  ['open', openLibrary],
  ['import', importEntries],
  ['new', newEntry],
])

async function openLibrary(shell: Shell, { file }: Params): Promise<void> {
  if (!file) return
  if (!isOpenableBibPath(file)) return console.warn('[x-tomarel] refused open of a non-.bib path:', file)
  if (await confirmAppUrlAction(shell, t('dialog.urlOpenConfirm', { name: legible(basename(file)) })))
    shell.windows.openOrReport(file)
}

const isOpenableBibPath = (path: string): boolean => !path.includes('\0') && /\.bib$/i.test(path.trim())

async function importEntries(shell: Shell, { bibtex, doi }: Params): Promise<void> {
  const { store } = shell
  const documentId = bibtex || doi ? await libraryToChange(shell, 'dialog.urlImportConfirm') : undefined
  if (!documentId) return
  if (bibtex) {
    store.importBibtexText(documentId, bibtex)
  } else {
    const [found] = await searchDoi(doi!).catch((failure: unknown) => {
      console.error('[x-tomarel] doi import failed:', failure)
      return []
    })
    if (!found) return
    await shell.scripts.idle(documentId)
    addEntry(store, documentId, found.entryType, found.fields)
  }
  refreshDocument(shell, documentId)
}

async function newEntry(shell: Shell, params: Params): Promise<void> {
  const documentId = await libraryToChange(shell, 'dialog.urlNewConfirm')
  if (!documentId) return
  addFromParams(shell.store, documentId, params)
  refreshDocument(shell, documentId)
}

/** The library that had the focus when the link came, if the user lets the link change it. */
async function libraryToChange(
  shell: Shell,
  question: 'dialog.urlImportConfirm' | 'dialog.urlNewConfirm',
): Promise<string | undefined> {
  const documentId = shell.windows.focusedDocId()
  if (!documentId) return undefined
  const name = legible(shell.store.summarize(documentId).displayName)
  if (!(await confirmAppUrlAction(shell, t(question, { name })))) return undefined
  await shell.scripts.idle(documentId)
  return documentId
}

async function confirmAppUrlAction(shell: Shell, message: string): Promise<boolean> {
  const answer = await ask(shell, {
    parent: shell.windows.dialogParent(),
    message,
    detail: t('dialog.urlActionDetail'),
    buttons: [t('dialog.allow'), t('common.cancel')],
    default: 1,
    cancel: 1,
  })
  return answer === 0
}
