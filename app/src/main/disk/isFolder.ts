import { statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'

export const isFolder = (path: string): boolean => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false

/** For whoever attaches, files or copies what should be a file. */
export function refuseFolder(path: string): void {
  if (isFolder(path)) throw new Error('this is a folder, and only files can be attached')
  refuseDevice(path)
}

/** For whoever reads a whole file: a device or a pipe may have no end. */
export function refuseDevice(path: string): void {
  const found = statSync(path, { throwIfNoEntry: false })
  if (found && !found.isFile() && !found.isDirectory()) throw new Error(`"${path}" is a device or a pipe, and no file`)
}

export async function readWholeFile(path: string): Promise<Buffer> {
  refuseDevice(path)
  return readFile(path)
}
