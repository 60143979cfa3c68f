// Writing a file so that there is always a whole one.

import {
  closeSync,
  constants,
  copyFileSync,
  fchmodSync,
  fsyncSync,
  openSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, resolve } from 'node:path'

/**
 * Puts new content in the place of a file. Whatever happens on the way, there is the old file or the new one, whole. A
 * link stays a link: the file that it names is replaced. The backup lies beside the path given.
 */
export function replaceFile(path: string, bytes: Uint8Array, { backup = false } = {}): void {
  try {
    const target = linkedFile(path)
    const old = statSync(target, { throwIfNoEntry: false })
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

/** Lets `write` fill a temporary file beside the target, then renames it over the target. */
function writeThrough(target: string, write: (temporary: string) => void): void {
  const temporary = `${target}.tmp.${process.pid}.${temporaryFiles++}`
  try {
    write(temporary)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
  renameSync(temporary, target)
}

let temporaryFiles = 0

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
