import { statSync } from 'node:fs'
import { resolve } from 'node:path'

/** Whether two paths lead to one file, by links or by letter case on a disk that ignores it. */
export function sameFile(a: string, b: string): boolean {
  if (!a || !b) return false
  if (resolve(a) === resolve(b)) return true
  const [one, other] = [a, b].map(path => statSync(path, { throwIfNoEntry: false }))
  return !!one && !!other && one.dev === other.dev && one.ino === other.ino
}
