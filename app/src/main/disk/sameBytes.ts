import { readFileSync, statSync } from 'node:fs'

/** Whether both files are there and hold the same. */
export function sameBytes(a: string, b: string): boolean {
  const [one, other] = [a, b].map(path => statSync(path, { throwIfNoEntry: false }))
  if (!one?.isFile() || !other?.isFile() || one.size !== other.size) return false
  return readFileSync(a).equals(readFileSync(b))
}
