// The files opened last, newest first, kept in the profile folder.
import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

const MOST = 12

export interface RecentFiles {
  /** Some may be gone: looking for them would keep the whole program waiting for a disk that doesn't answer. */
  list: () => string[]
  add(path: string): void
  remove(path: string): void
  clear(): void
}

export function recentFiles(profile: string): RecentFiles {
  const file = join(profile, 'recent.json')
  // A second window or a damaged file may have changed it: it is short, and read anew each time.
  const read = (): string[] => {
    try {
      const stored: unknown = JSON.parse(readFileSync(file, 'utf8'))
      return Array.isArray(stored) ? stored.filter(path => typeof path === 'string') : []
    } catch {
      return []
    }
  }
  const write = (paths: string[]) => {
    try {
      // A program that ends meanwhile leaves the old list or the new one.
      writeFileSync(`${file}.new`, JSON.stringify(paths, null, 2))
      renameSync(`${file}.new`, file)
    } catch (error) {
      // No reason not to open a file.
      console.error(`The list of recent files could not be written: ${(error as Error).message}`)
    }
  }
  return {
    list: read,
    add(path) {
      const added = resolve(path)
      write([added, ...read().filter(each => each !== added)].slice(0, MOST))
    },
    remove: path => write(read().filter(each => each !== path)),
    clear: () => write([]),
  }
}
