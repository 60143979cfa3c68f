/*
 * Fills a temporary folder with old, new and linked items and checks which of them
 * `removeLeftovers` deletes.
 */
import { lutimesSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTexFolder, removeLeftovers } from './leftovers.ts'

test('only what this user’s program left behind more than a day ago is removed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'leftovers-'))
  vi.stubEnv('TMPDIR', folder)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    rmSync(folder, { recursive: true })
  })
  const at = (name: string) => join(folder, name)
  // `of-mine` has seven characters, one of them a hyphen, so it doesn't fit the six word
  // characters of the pattern and must stay however old it is.
  mkdirSync(at('tomarel-tex-of-mine'))
  writeFileSync(at('tomarel-tex-of-mine/library.bib'), '')
  const left = await makeTexFolder()
  writeFileSync(join(left, 'preview.bib'), '')
  for (const link of [join(left, 'link'), at('tomarel-tex-linked')]) symlinkSync(at('tomarel-tex-of-mine'), link)
  writeFileSync(at('tomarel-print-0123456789ab.html'), '')
  // `lutimesSync` dates a link itself and not what it names. The folder made after this loop keeps
  // its fresh time.
  for (const name of readdirSync(folder)) lutimesSync(at(name), 0, 0)
  const inUse = basename(await makeTexFolder())

  // With another user id all five items seem to belong to someone else, so none may go.
  const user = vi.spyOn(process, 'getuid').mockReturnValue(12345)
  await removeLeftovers()
  expect(readdirSync(folder)).toHaveLength(5)
  user.mockRestore()
  await removeLeftovers()
  expect(readdirSync(folder).toSorted()).toEqual([inUse, 'tomarel-tex-of-mine'].toSorted())
  expect(readdirSync(at('tomarel-tex-of-mine'))).toEqual(['library.bib'])
})
