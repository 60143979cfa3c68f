// Unsaved libraries outlast a program that is ended from outside: they are written to the user's data folder some seconds
// after a change and when the end is near, and the next start opens them as they were.

import { mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { OpenedDocument } from '#core/shared/contract.ts'
import type { DesktopWindow } from '../desktop/desktop.ts'
import { diskAnswers } from './disk/diskAnswers.ts'
import { freePath } from './disk/freePath.ts'
import { report, reportFailure, type Shell } from './shell.ts'
import { t } from './texts.ts'

const folderOf = ({ desktop }: Shell) => join(desktop.paths.userData, 'unsaved')
/** The end of the name of a copy that could not be read. */
const DAMAGED = '.damaged'

function madeFolder(shell: Shell): string {
  mkdirSync(folderOf(shell), { recursive: true, mode: 0o700 })
  return folderOf(shell)
}

/** Writes every library that has a window and unsaved changes. */
export function keepUnsaved(shell: Shell): void {
  const { store, windows } = shell
  for (const documentId of windows.documents()) {
    try {
      store.keepUnsaved(documentId, madeFolder(shell))
    } catch (failure) {
      console.error(failure) // the others may still be written
    }
  }
}

const AFTER_CHANGE_MS = 3000
/** The copy of a large library takes the disk a while: for so many times as long it is left alone. */
const REST = 20

/** The documents whose changes are being kept, and whether one came since the last copy was begun. */
const keeping = new Map<string, { changed: boolean }>()

/** To be called after a change: writes the library if it still has unsaved changes a little later. */
export function keepUnsavedSoon(shell: Shell, documentId: string): void {
  const under = keeping.get(documentId)
  if (under) under.changed = true
  else void keep(shell, documentId).finally(() => keeping.delete(documentId))
}

async function keep(shell: Shell, documentId: string): Promise<void> {
  const { store } = shell
  const state = { changed: true }
  keeping.set(documentId, state)
  const pause = (ms: number) => sleep(ms, undefined, { ref: false })
  await pause(AFTER_CHANGE_MS)
  while (state.changed && store.has(documentId)) {
    state.changed = false
    const begin = performance.now()
    try {
      await store.keepUnsavedAhead(documentId, madeFolder(shell))
    } catch (failure) {
      console.error('[unsaved]', failure) // the next change tries again
    }
    await pause(Math.max(AFTER_CHANGE_MS, REST * (performance.now() - begin)))
  }
}

/** Opens what was kept, the first library in the given window. Answers whether there was any. */
export function openUnsaved(shell: Shell, first: DesktopWindow): boolean {
  const { store, windows } = shell
  let target: DesktopWindow | undefined = first
  for (const path of filesIn(folderOf(shell))) {
    if (path.endsWith(DAMAGED)) continue
    try {
      if (path.endsWith('.json')) {
        const opened = store.openUnsaved(path)
        const window = target ?? windows.createWindow()
        windows.show(opened, window)
        target = undefined
        void tellOfNewerFile(shell, opened, window)
      } else rmSync(path) // the program was killed while it wrote this file
    } catch (failure) {
      reportFailure(shell, t('dialog.couldNotOpen', { path: setAside(path) }), failure, first)
    }
  }
  return !target
}

/** The copy stands in the window where the user may expect what somebody else has saved since. */
async function tellOfNewerFile(shell: Shell, opened: OpenedDocument, parent: DesktopWindow): Promise<void> {
  const { documentId, path, displayName: name } = opened
  await diskAnswers(path)
  if (!shell.store.diskChangedSinceLoad(documentId)) return
  report(shell, 'warning', {
    message: t('save.conflictTitle'),
    detail: t('save.conflictDetailStart', { name }),
    parent,
  })
}

/** Gives a copy that can't be read a name under which the next start leaves it alone. */
function setAside(path: string): string {
  const aside = freePath(path + DAMAGED)
  try {
    renameSync(path, aside)
    return aside
  } catch {
    return path
  }
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder).map(name => join(folder, name))
  } catch {
    return []
  }
}
