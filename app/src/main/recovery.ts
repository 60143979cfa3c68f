// Unsaved libraries outlast a program that is ended from outside: they are written to the user's data folder when that may
// happen, and the next start opens them as they were.

import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { DesktopWindow } from '../desktop/desktop.ts'
import { reportFailure, type Shell } from './shell.ts'
import { t } from './texts.ts'

const folderOf = ({ desktop }: Shell) => join(desktop.paths.userData, 'unsaved')

/** Writes every library that has a window and unsaved changes. */
export function keepUnsaved(shell: Shell): void {
  const { store, windows } = shell
  for (const documentId of windows.documents()) {
    try {
      mkdirSync(folderOf(shell), { recursive: true, mode: 0o700 })
      store.keepUnsaved(documentId, folderOf(shell))
    } catch (failure) {
      console.error(failure) // the others may still be written
    }
  }
}

/** Opens what was kept, the first library in the given window. Answers whether there was any. */
export function openUnsaved(shell: Shell, first: DesktopWindow): boolean {
  const { store, windows } = shell
  let target: DesktopWindow | undefined = first
  for (const name of filesIn(folderOf(shell))) {
    const path = join(folderOf(shell), name)
    try {
      if (name.endsWith('.json')) {
        const opened = store.openUnsaved(path)
        windows.show(opened, target ?? windows.createWindow())
        target = undefined
      } else rmSync(path) // the program was killed while it wrote this file
    } catch (failure) {
      reportFailure(shell, t('dialog.couldNotOpen', { path }), failure, first)
    }
  }
  return !target
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}
