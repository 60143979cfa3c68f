// Where the system keeps what belongs to one user and program.
import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

export function settingsFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support')
  if (process.platform === 'win32') return process.env.APPDATA ?? homedir()
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

function cacheFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Caches')
  if (process.platform === 'win32') return process.env.LOCALAPPDATA ?? homedir()
  return process.env.XDG_CACHE_HOME || join(homedir(), '.cache')
}

/** The folder for the program's compiled code. It is run as it lies there, so only its user may write it. */
export function codeFolder(name: string): string {
  const folder = join(cacheFolder(), name, 'code')
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
  } catch {
    // Then nothing is kept there, and a start takes a little longer.
  }
  return folder
}
