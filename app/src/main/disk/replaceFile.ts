// Writing a file so that there is always a whole one.

import {
  accessSync,
  closeSync,
  constants,
  copyFileSync,
  fchmodSync,
  fsyncSync,
  openSync,
  readdirSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'

/**
 * Puts new content in the place of a file. Whatever happens on the way, there is the old file or the new one, whole. A
 * link stays a link: the file that it names is replaced. The backup lies beside the path given.
 */
export function replaceFile(path: string, bytes: Uint8Array, { backup = false } = {}): void {
  try {
    const target = linkedFile(path)
    const old = statSync(target, { throwIfNoEntry: false })
    if (isWriteProtected(target)) throw new Error('it is write-protected')
    if (backup && old) {
      writeThrough(`${path}.bak`, temporary => copyFileSync(target, temporary, constants.COPYFILE_FICLONE))
    }
    writeThrough(target, temporary => {
      const file = openSync(temporary, 'w')
      try {
        writeFileSync(file, bytes)
        if (old) fchmodSync(file, old.mode & 0o7777)
        fsyncSync(file)
      } finally {
        closeSync(file)
      }
    })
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

/** Lets `write` fill a temporary file beside the target, then renames it over the target. */
function writeThrough(target: string, write: (temporary: string) => void): void {
  removeLeftovers(target)
  const temporary = `${target}.tmp.${process.pid}.${temporaryFiles++}`
  try {
    write(temporary)
    renameSync(temporary, target)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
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
