// Writing a file so that there is always a whole one.

import {
  accessSync,
  closeSync,
  constants,
  fchmodSync,
  fchownSync,
  fstatSync,
  fsyncSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  type Stats,
} from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'

/**
 * Puts new content in the place of a file. Whatever happens on the way, there is the old file or the new one, whole, and
 * nobody may read or write more than before. A link stays a link: the file that it names is replaced. The backup lies
 * beside the path given. `lastLook` comes right before the file is replaced, and may throw to leave the old one.
 */
export function replaceFile(
  path: string,
  bytes: Uint8Array,
  { backup = false, lastLook }: { backup?: boolean; lastLook?: () => void } = {},
): void {
  try {
    const target = linkedFile(path)
    const old = statSync(target, { throwIfNoEntry: false })
    if (isWriteProtected(target)) throw new Error('it is write-protected')
    // A save would take twice as long if the disk had to be waited for here too.
    if (backup && old) writeThrough(`${path}.bak`, readFileSync(target), old, false)
    writeThrough(target, bytes, old, true, lastLook)
  } catch (error) {
    throw new Error(`"${path}" could not be saved: ${(error as Error).message}`, { cause: error })
  }
}

/** Whether the file must stay as it is, though its folder would let us put another in its place. */
export function isWriteProtected(path: string): boolean {
  const file = statSync(path, { throwIfNoEntry: false })
  if (!file) return false
  try {
    accessSync(path, constants.W_OK)
  } catch {
    return true
  }
  return !(file.mode & 0o222) // nothing is forbidden to an administrator
}

/** Fills a temporary file beside the target, then renames it over the target. It gets the rights of `old`, if there is one. */
function writeThrough(
  target: string,
  bytes: Uint8Array,
  old: Stats | undefined,
  sync: boolean,
  lastLook?: () => void,
): void {
  removeLeftovers(target)
  const temporary = `${target}.tmp.${process.pid}.${temporaryFiles++}`
  const file = openSync(temporary, 'wx', old ? 0o600 : 0o666)
  try {
    try {
      writeFileSync(file, bytes)
      if (old) takeRights(file, old)
      if (sync) fsyncSync(file)
    } finally {
      closeSync(file)
    }
    lastLook?.()
    renameSync(temporary, target)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** Gives a file the owner, the group and the rights of another, as far as we may. */
function takeRights(file: number, { uid, gid, mode }: Stats): void {
  let rights = mode & 0o7777
  const ours = fstatSync(file)
  if (ours.uid !== uid || ours.gid !== gid) {
    try {
      fchownSync(file, uid, gid)
    } catch {
      try {
        fchownSync(file, ours.uid, gid)
      } catch {
        // Our own group gets no rights that were meant for another: just those that everybody has.
        rights = (rights & ~0o2070) | ((rights & 0o007) << 3)
      }
    }
  }
  fchmodSync(file, rights)
}

let temporaryFiles = 0

/** Removes the temporary files of processes that were killed while they wrote the target. */
function removeLeftovers(target: string): void {
  const folder = dirname(target)
  const start = `${basename(target)}.tmp.`
  try {
    for (const name of readdirSync(folder)) {
      const [, pid] = (name.startsWith(start) && /^(\d+)\.\d+$/.exec(name.slice(start.length))) || []
      if (pid && hasEnded(Number(pid))) rmSync(join(folder, name))
    }
  } catch {
    // They cost room only: the save goes on.
  }
}

function hasEnded(pid: number): boolean {
  if (pid === process.pid) return true // an earlier process with our number: we write one file at a time
  try {
    return !process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH'
  }
}

/** The file at the end of a chain of links, also when it doesn't exist. */
function linkedFile(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    try {
      return linkedFile(resolve(dirname(path), readlinkSync(path)))
    } catch {
      return path
    }
  }
}
