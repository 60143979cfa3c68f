import { existsSync } from 'node:fs'
import { join, parse } from 'node:path'

/** The path itself, or the first numbered one, that isn't taken: at which nothing exists yet. */
export function freePath(path: string, isTaken: (path: string) => boolean = existsSync): string {
  const { dir, name, ext } = parse(path)
  let free = path
  for (let number = 1; isTaken(free); number++) free = join(dir, `${name}-${number}${ext}`)
  return free
}
