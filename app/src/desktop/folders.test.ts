import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderAnswers, isThere } from './folders.ts'

// Whatever lies in a folder “server”, and that itself, never answers.
vi.mock('node:fs/promises', async original => {
  const real = await original<typeof import('node:fs/promises')>()
  const orNever = (call: (path: string) => Promise<unknown>) =>
    vi.fn((path: string) => (path.includes('/server') ? new Promise(() => {}) : call(path)))
  return { ...real, stat: orNever(real.stat), readdir: orNever(path => real.readdir(path)) }
})

test('a server that does not answer is left out, and not asked again', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'folders-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const [own, server] = ['own', 'server'].map(name => join(folder, name)) as [string, string]
  for (const path of [own, server]) mkdirSync(path)
  const answers = folderAnswers(() => [join(server, 'a.bib'), join(own, 'b.bib')])

  for (const _ of ['at first', 'again']) {
    expect(await answers.recentFolders(null)).toMatchObject({ start: own, recent: [{ path: own }] })
    expect(await answers.listFolder({ folder })).toMatchObject({ entries: [{ path: own }] })
    await answers.listFolder({ folder: own }) // where the next dialog starts
  }
  const silent = 'does not answer'
  await expect(answers.listFolder({ folder: server })).rejects.toThrow(silent)
  await expect(isThere(join(server, 'a.bib'))).rejects.toThrow(silent)
  // The dialog looks into a folder next, and shows why it can't. A file that seems new would be replaced unasked.
  expect(await answers.locate({ folder, name: 'server/a.bib' })).toMatchObject({ kind: 'folder' })
  expect(vi.mocked(stat).mock.calls.filter(([path]) => String(path).startsWith(server))).toHaveLength(1)
})
