/*
 * Runs the system layer against small shell scripts in a temporary folder that comes first on
 * PATH, then checks what each call answered and what the scripts noted. All scripts append to one
 * `calls` file, which is not emptied between tests. The first test compares that whole file, so it
 * has to run before the others that start commands; those look only for parts of it.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import fs from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { recentFiles } from './recent.ts'
import { openPath, openUrl, registerScheme, secrets } from './system.ts'
import { codeFolder } from './userFolders.ts'

// Stand-ins for the system's commands, first on the search path; each notes its arguments.
const folder = mkdtempSync(join(tmpdir(), 'system-'))
const before = { ...process.env }
const calls = () => (existsSync(join(folder, 'calls')) ? readFileSync(join(folder, 'calls'), 'utf8') : '')

function command(name: string, body: string) {
  // `printf` repeats its format for each argument, so `xdg-open 'a b'` is noted as `[xdg-open][a
  // b]` and a split argument would show.
  writeFileSync(join(folder, name), `#!/bin/sh\nprintf '[%s]' ${name} "$@" >> '${folder}/calls'\n${body}\n`)
  chmodSync(join(folder, name), 0o755)
}

beforeAll(() => {
  process.env.PATH = `${folder}:${before.PATH}`
  process.env.XDG_DATA_HOME = join(folder, 'data')
  process.env.XDG_CACHE_HOME = join(folder, 'cache')
  // With a profile set, `registerScheme` returns at once and its test would wait in vain.
  delete process.env.QUIREWORKS_PROFILE
  command('xdg-open', '')
  command('xdg-mime', '')
  // Before the first `store` there is no key file, so `lookup` fails and `secretKey` makes a key.
  command('secret-tool', `case $1 in store) cat > '${folder}/key';; lookup) cat '${folder}/key';; esac`)
})
afterAll(() => {
  process.env = before
  rmSync(folder, { recursive: true })
})

test.runIf(process.platform === 'linux')('only web and mail links are opened, and a path is one argument', async () => {
  await expect(openUrl('file:///etc/passwd')).rejects.toThrow('file:')
  await openUrl('https://example.org/?q=$(id)')
  const path = join(folder, 'a; b $(id).pdf')
  // The file doesn't exist yet: the answer names it and no command runs, so the log below holds
  // this path once.
  expect(await openPath(path)).toContain(path)
  writeFileSync(path, '')
  expect(await openPath(path)).toBe('')
  expect(calls()).toBe(`[xdg-open][https://example.org/?q=$(id)][xdg-open][${path}]`)
  command('xdg-open', 'echo no program >&2; exit 3')
  expect(await openPath(path)).not.toBe('')
})

test('a file whose disk does not answer holds nobody', async () => {
  vi.spyOn(fs, 'stat').mockReturnValue(new Promise(() => {}))
  // `system.ts` imports `stat` by name, and that binding follows the spy only after this call; the
  // same holds for undoing it.
  syncBuiltinESMExports()
  onTestFinished(() => {
    vi.restoreAllMocks()
    syncBuiltinESMExports()
  })
  expect(await Promise.race([openPath(join(folder, 'silent.pdf')), sleep(100, 'waits')])).toBe('waits')
})

test.runIf(process.platform === 'linux')('a secret comes back, and nothing of it is in an argument', async () => {
  expect(await secrets.available()).toBe(true)
  const hidden = await secrets.encrypt('sk-äöü')
  expect(Buffer.from(hidden).includes('sk-')).toBe(false)
  expect(await secrets.decrypt(hidden)).toBe('sk-äöü')
  expect(calls()).not.toContain(readFileSync(join(folder, 'key'), 'utf8'))
})

test.runIf(process.platform === 'linux')(
  'a scheme is registered with the command that starts this program',
  async () => {
    const name = 'chrome-_text_html,_title_Quireworks__title_-Default.desktop' // panels look for it
    registerScheme('x-test', '/icon.svg')
    // Registration goes on in the background. `xdg-mime` runs after the entry is written, so once
    // its call is noted the file can be read.
    await expect.poll(calls).toContain(`[xdg-mime][default][${name}][x-scheme-handler/x-test]`)
    const entry = readFileSync(join(folder, 'data/applications', name), 'utf8')
    // Paths with a blank or an accent stand in quotation marks.
    expect(entry.replaceAll('"', '')).toContain(`Exec=${process.execPath} ${process.argv[1]} %u\n`)
  },
)

test.runIf(process.platform === 'linux')('nobody else can lay compiled code where the program takes it from', () => {
  // With no mask, the 0o700 below can come only from the mode that `codeFolder` asks for.
  const mask = process.umask(0)
  const made = codeFolder('Test')
  process.umask(mask)
  expect(made.startsWith(join(folder, 'cache'))).toBe(true)
  expect(statSync(made).mode & 0o777).toBe(0o700)
})

test('a list of recent files that cannot be written keeps no file from opening', () => {
  const recent = recentFiles(folder)
  const [first, second] = ['a.bib', 'b.bib'].map(name => join(folder, name)) as [string, string]
  for (const path of [first, second, first]) {
    writeFileSync(path, '')
    recent.add(path)
  }
  expect(recent.list()).toEqual([first, second])
  rmSync(join(folder, 'recent.json'))
  // A folder in the file's place makes reading and writing fail, yet `add` must not throw.
  mkdirSync(join(folder, 'recent.json'))
  recent.add(second)
  expect(recent.list()).toEqual([])
})
