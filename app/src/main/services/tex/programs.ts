// The programs of the user's own TeX: where they are, and how they run.

import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { basename, delimiter, resolve } from 'node:path'

const COMMON_TEX_DIRS = [
  '/Library/TeX/texbin',
  '/usr/local/texlive/2025/bin/universal-darwin',
  '/usr/local/texlive/2024/bin/universal-darwin',
  '/usr/local/bin',
  '/opt/homebrew/bin',
  '/usr/bin',
  'C:\\texlive\\2025\\bin\\windows',
  'C:\\texlive\\2024\\bin\\windows',
  'C:\\Program Files\\MiKTeX\\miktex\\bin\\x64',
]

const windows = process.platform === 'win32'

/** The program's path, looked for in the configured folder first. */
export function findTexBin(name: string, configuredDir: string): string | undefined {
  const file = windows ? `${name}.exe` : name
  const searched = (process.env.PATH ?? '').split(delimiter)
  return [configuredDir, ...COMMON_TEX_DIRS, ...searched]
    .filter(Boolean)
    .map(dir => resolve(dir, file))
    .find(path => existsSync(path))
}

const LIMIT_MS = 60_000
const OUTPUT_LIMIT = 8 * 2 ** 20

export interface TexRun {
  /** The working folder. */
  cwd: string
  binDir: string
  signal: AbortSignal
}

/**
 * Runs a program to its end. Whether it did its work, only its files tell: TeX's programs also fail for mere warnings.
 * Rejects when the program can't be started or had to be ended.
 */
export async function runTex(program: string, args: string[], { cwd, binDir, signal }: TexRun): Promise<void> {
  signal.throwIfAborted()
  const { promise, resolve: done, reject } = Promise.withResolvers<void>()
  const child = spawn(program, args, {
    cwd,
    env: {
      ...process.env,
      ...(binDir && { PATH: `${binDir}${delimiter}${process.env.PATH ?? ''}` }),
      // The library may be a stranger's, and TeX carries out what stands in it: it starts nothing, and reads and writes
      // only here.
      shell_escape: 'f',
      openin_any: 'p',
      openout_any: 'p',
      TMPDIR: cwd, // ended while it makes a font, it leaves what it has
    },
    stdio: ['ignore', 'pipe', 'ignore'],
    detached: !windows, // in a process group of its own, which can be ended as a whole
    windowsHide: true,
  })
  let ended: Error | undefined
  const end = (reason: Error) => {
    if (ended || !child.pid) return
    ended = reason
    endWithChildren(child.pid)
  }
  const abort = () => end(signal.reason as Error)
  const stop = (why: string) => end(new Error(`The LaTeX preview was stopped: ${basename(program)} ${why}.`))
  const timer = setTimeout(() => stop(`took longer than ${LIMIT_MS / 1000} seconds`), LIMIT_MS)
  let written = 0
  child.stdout.on('data', (data: Buffer) => {
    written += data.length
    if (written > OUTPUT_LIMIT) stop('wrote messages without end')
  })
  signal.addEventListener('abort', abort)
  process.prependListener('exit', abort) // before its folder is removed
  child.on('error', reject).on('exit', () => (ended ? reject(ended) : done()))
  try {
    await promise
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', abort)
    process.off('exit', abort)
  }
}

function endWithChildren(pid: number): void {
  if (windows) {
    spawn('taskkill', ['/pid', String(pid), '/t', '/f'], { stdio: 'ignore', windowsHide: true }).on('error', () => {})
    return
  }
  try {
    process.kill(-pid, 'SIGKILL')
  } catch {
    // It has just ended by itself.
  }
}
