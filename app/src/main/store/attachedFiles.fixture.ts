// Libraries with attached files, for tests: in a folder of their own for each test.

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach } from 'vitest'
import { DEFAULT_SETTINGS, type Settings } from '#core/shared/settings.ts'
import { DocumentStore } from './documentStore.ts'

export let folder: string
export let store: DocumentStore
export let settings: Settings

/** To be called once in each file of tests. */
export function useFolder(): void {
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'attached-files-'))
    settings = { ...DEFAULT_SETTINGS, rezazuFolder: join(folder, 'filed') }
    restart()
  })
  afterEach(() => rmSync(folder, { recursive: true }))
}

/** As after a start of the program: no library is open. */
export function restart(): void {
  store = new DocumentStore(() => settings)
}

/** Makes a file that contains its own name, unless told otherwise. */
export function file(name: string, content = name): string {
  const path = join(folder, name)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, content)
  return path
}

export function open(text: string, path = join(folder, 'a.bib')) {
  const { documentId } = store.openText(text, path)
  return { documentId, ids: store.itemsOf(documentId).map(item => item.id) as [string, ...string[]] }
}

export const pathsOf = (documentId: string, itemId: string) =>
  store.getItemDetail({ documentId, itemId }).files.map(({ url }) => url)
