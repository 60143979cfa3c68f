// On macOS a file is found by its bookmark after it was moved. Only native code makes bookmarks and copies all attributes
// of a file: an add-on, where it is installed.

import { cpSync, existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'

interface Addon {
  create(path: string): Uint8Array | null | undefined
  /** Answers what went wrong. */
  copyFile(from: string, to: string): string | null
}

const FILE = 'quirewright_bookmark.node'

let addon: Addon | undefined

/** Loads the add-on from the program's own folders. Without it there are no bookmarks, and copies are plain ones. */
export function initBookmarks(platform: string, folders: { app: string; resources: string }): void {
  addon = undefined
  if (platform !== 'darwin') return
  const places = [join(folders.app, 'native/bookmark/build/Release', FILE), join(folders.resources, FILE)]
  const file = places.find(place => existsSync(place))
  if (!file) return
  try {
    addon = createRequire(import.meta.url)(file) as Addon
  } catch (failure) {
    console.warn('[bookmarks] The add-on could not be loaded:', failure)
  }
}

/** Nothing when none can be made. */
export function bookmarkOf(path: string): Buffer | undefined {
  try {
    const bookmark = addon?.create(path)
    return bookmark ? Buffer.from(bookmark) : undefined
  } catch {
    return undefined
  }
}

/** Copies a file with its attributes to a place where nothing is yet. */
export function copyWithAttributes(from: string, to: string): void {
  if (!addon) {
    return cpSync(from, to, { dereference: true, errorOnExist: true, force: false, preserveTimestamps: true })
  }
  const problem = addon.copyFile(from, to)
  if (problem) throw new Error(`${problem} (copying ${from})`)
}
