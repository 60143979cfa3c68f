import { existsSync } from 'node:fs'
import { join, parse } from 'node:path'

/** The path itself, or the first numbered one, at which nothing exists yet. */
export function freePath(path: string): string {
  const { dir, name, ext } = parse(path)
  let free = path
  for (let number = 1; existsSync(free); number++) free = join(dir, `${name}-${number}${ext}`)
  return free
}
