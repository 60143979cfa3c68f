// What the program lays in the system's temporary folder for a moment holds parts of libraries. It removes that itself;
// where it was killed meanwhile, a later start does.

import { lstat, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Folders for TeX and for large answers to the pages, and the page that is being printed. */
const OURS = /^tomarel-((tex|answer)-\w{6}|print-[\da-f]{12}\.html)$/

export const makeTexFolder = (): Promise<string> => mkdtemp(join(tmpdir(), 'tomarel-tex-'))

/** Another run of the program may still be at work with what is younger. */
const DAY_MS = 24 * 60 * 60 * 1000

export async function removeLeftovers(): Promise<void> {
  const names = await readdir(tmpdir()).catch(() => [])
  for (const name of names.filter(each => OURS.test(each)))
    await removeOld(join(tmpdir(), name)).catch((failure: unknown) => console.error('[leftovers]', failure))
}

/** Others may write to the temporary folder too: theirs stays, and of a link only itself is looked at and removed. */
async function removeOld(path: string): Promise<void> {
  const { uid, mtimeMs } = await lstat(path)
  const isOthers = process.getuid !== undefined && process.getuid() !== uid
  if (!isOthers && Date.now() - mtimeMs > DAY_MS) await rm(path, { recursive: true, force: true })
}
