import { realpathSync, statSync, type Stats } from 'node:fs'
import { resolve } from 'node:path'

/** The disk that each library was last found on; none for one that was not looked for yet. */
const disks = new Map<string, number | undefined>()

/** To be called when a library was looked for, or is open without that. */
export function noteDisk(library: string, found?: Stats): void {
  disks.set(library, found?.dev)
}

/**
 * Whether two paths lead to one file, by links or by letter case on a disk that ignores it. When the first is a library,
 * its disk is asked only if the other file lies there too: it may be one that no longer answers.
 */
export function sameFile(a: string, b: string): boolean {
  if (!a || !b) return false
  if (resolve(a) === resolve(b)) return true
  const other = statSync(b, { throwIfNoEntry: false })
  if (!other) return false
  const disk = disks.has(a) ? disks.get(a) : other.dev
  if (disk === undefined) return realpathSync.native(b) === resolve(a)
  if (disk !== other.dev) return false
  const one = statSync(a, { throwIfNoEntry: false })
  return !!one && one.dev === other.dev && one.ino === other.ino
}
