import { statSync } from 'node:fs'
import { refuseDevice } from './readWholeFile.ts'

export const isFolder = (path: string): boolean => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false

/** For whoever attaches, files or copies what should be a file. */
export function refuseFolder(path: string): void {
  if (isFolder(path)) throw new Error('this is a folder, and only files can be attached')
  refuseDevice(path)
}
