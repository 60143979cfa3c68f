import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { scriptedDesktop, type ScriptedDesktop } from '../../desktop/testDesktop.ts'
import { startForTest } from './fixture/startedLibrary.ts'
import { listScriptFiles, newScriptFile } from './savedScripts.ts'

let folder: string
let desktop: ScriptedDesktop
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'saved-scripts-'))
  writeFileSync(join(folder, 'library.bib'), '@misc{a}')
  const paths = { userData: folder, temp: folder, app: folder, resources: folder }
  desktop = scriptedDesktop({ args: [join(folder, 'library.bib')], paths })
  await startForTest(desktop)
  return () => rmSync(folder, { recursive: true })
})

const script = (name: string, code: string) => writeFileSync(join(folder, 'scripts', name), code)

/** Runs the script from the menu, with these answers to its questions, and answers the boxes that it showed. */
async function run(name: string, ...answers: string[]) {
  desktop.boxes.length = 0
  desktop.answers.push(...answers)
  desktop.choose('Tools', 'Scripts', name)
  await vi.waitFor(() => expect(desktop.boxes).toHaveLength(answers.length), 10_000)
  return desktop.boxes.map(({ message, detail }) => [message, detail])
}

test('a new script is listed at once, and asks when it is new or has changed', async () => {
  desktop.choose('Tools', 'Scripts', 'New Script…')
  const path = join(folder, 'scripts/untitled.js')
  await vi.waitFor(() => expect(desktop.opened).toEqual([path]))
  const question = ['Run “untitled.js”?', expect.stringContaining('Only run scripts you trust.')]

  expect(await run('untitled', 'Cancel')).toEqual([question])
  const ran = ['Ran “untitled.js”', '1 entries']
  expect(await run('untitled', 'Run', 'OK')).toEqual([question, ran])
  expect(await run('untitled', 'OK')).toEqual([ran])
  script('untitled.js', `${readFileSync(path, 'utf8')};`)
  expect(await run('untitled', 'Run', 'OK')).toEqual([question, ran])
})

test('what came of a script', async () => {
  newScriptFile(folder)
  writeFileSync(join(folder, 'scripts-trust.json'), '[1]')
  for (const [code, message, detail] of [
    ['console.log(1); return { a: [2] }', 'Ran “untitled.js”', '1\n⇒ {"a":[2]}'],
    ['return () => 1', 'Ran “untitled.js”', 'Script ran (no output).'],
    ['console.log("x".repeat(5000))', 'Ran “untitled.js”', 'x'.repeat(4000)],
    ['\n\nnull.x', '“untitled.js” failed', "Line 3: Cannot read properties of null (reading 'x')"],
  ]) {
    script('untitled.js', code!)
    desktop.windows()[0]!.focus() // builds the menu
    expect((await run('untitled', 'Run', 'OK'))[1]).toEqual([message, detail])
  }
  rmSync(join(folder, 'scripts/untitled.js'))
  expect(await run('untitled', 'OK')).toEqual([['Could not read “untitled.js”', expect.stringContaining('ENOENT')]])
})

test('the scripts of the folder by name', () => {
  for (const name of ['b.JS', 'É.js', 'a.txt', 'untitled.js']) script(name, '')
  expect(listScriptFiles(folder).map(({ name }) => name)).toEqual(['b', 'É', 'untitled'])
  expect(newScriptFile(folder)).toBe(join(folder, 'scripts/untitled-2.js'))
  expect(listScriptFiles(join(folder, 'nowhere'))).toEqual([])
})
