/*
 * Checks the owner, the group and the rights that `replaceFile` leaves on a file and its backup,
 * and those of its temporary files just before they are filled. The work runs in a child process,
 * because the umask and a changed user would otherwise stay with the test's own process.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, chownSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'replace-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

/** Replaces the file in a process of its own, which tells the rights of each file that it begins to write. */
function replace(path: string, first = ''): string[] {
  // `first` runs after the import, so the module is still loaded with the rights of the starting
  // user. The synced exports let its named `writeFileSync` reach the wrapper.
  const program = `
    import fs from 'node:fs'
    import { syncBuiltinESMExports } from 'node:module'
    const { replaceFile } = await import(${JSON.stringify(join(import.meta.dirname, 'replaceFile.ts'))})
    process.umask(0o022)
    ${first}
    const write = fs.writeFileSync
    fs.writeFileSync = (file, bytes) => {
      console.log((fs.fstatSync(file).mode & 0o777).toString(8))
      write(file, bytes)
    }
    syncBuiltinESMExports()
    replaceFile(${JSON.stringify(path)}, Buffer.from('new'), { backup: true })`
  const { stdout, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', program], { encoding: 'utf8' })
  // Without output the error text is returned, so that a failed comparison shows why.
  return stdout ? stdout.trim().split('\n') : [stderr]
}

const rightsOf = (path: string) => (statSync(path).mode & 0o777).toString(8)

test.runIf(process.platform !== 'win32')('a file keeps its rights, and nobody else can read it meanwhile', () => {
  const path = join(folder, 'a.bib')
  // A new file has no backup, hence one write: 666 less the umask 022 is 644.
  expect([replace(path), rightsOf(path)]).toEqual([['644'], '644'])
  chmodSync(path, 0o660)
  // The backup and the new content are both filled at 600, and get 660 only afterwards.
  expect(replace(path)).toEqual(['600', '600'])
  expect([path, `${path}.bak`].map(rightsOf)).toEqual(['660', '660'])
})

// Only root may give files away. In the second case the group can't be kept, so its bits become
// those of everybody else: 660 turns into 600.
test.runIf(process.getuid?.() === 0).each([
  ['a member keeps the group', 'process.setgroups([4321]); process.setgid(1234); process.setuid(1234)', 4321, '660'],
  [
    'who is none gives its own group nothing',
    'process.setgroups([]); process.setgid(1234); process.setuid(1234)',
    1234,
    '600',
  ],
  ['an administrator leaves owner and group', '', 4321, '660'],
])('a library that is shared with a group: %s', (_, first, group, rights) => {
  const path = join(folder, 'a.bib')
  writeFileSync(path, 'old')
  // After `setuid` the child must still be able to create its temporary file in here.
  chownSync(folder, 1234, 1234)
  chownSync(path, 1234, 4321)
  chmodSync(path, 0o660)
  replace(path, first)
  for (const file of [path, `${path}.bak`]) expect(statSync(file)).toMatchObject({ uid: 1234, gid: group })
  expect([path, `${path}.bak`].map(rightsOf)).toEqual([rights, rights])
})
