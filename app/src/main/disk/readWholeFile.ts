import { statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'

export async function readWholeFile(path: string): Promise<Buffer> {
  refuseDevice(path)
  return readFile(path)
}

/** For whoever reads a whole file: a device or a pipe may have no end. */
export function refuseDevice(path: string): void {
  const found = statSync(path, { throwIfNoEntry: false })
  if (found && !found.isFile() && !found.isDirectory()) throw new Error(`"${path}" is a device or a pipe, and no file`)
}
