/*
 * Checks which ids and labels style files get, whether installed or put in the folder by hand, and
 * that a file which can't set references is refused with a reason. Each test loads a new temporary
 * data folder, which empties the module's list of user styles, so the ids start afresh. `install`
 * writes its file beside `csl-styles`, not in it; `own` then shows what is listed and `installed`
 * what lies on the disk.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { formatCitation } from '../render/citations.ts'
import { formatReferences } from './citation.ts'
import { installCslFile, listStyles, loadUserStyles, removeCslStyle } from './userStyles.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'styles-'))
  loadUserStyles(folder)
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * Throws while `csl-styles` doesn't exist: a refused file must not even leave the folder behind.
 */
const installed = () => readdirSync(join(folder, 'csl-styles'))
const own = () => listStyles().slice(3)

/** A style whose references are the given word. */
const style = (title: string, word: string) =>
  `<style xmlns="http://purl.org/net/xbiblio/csl" version="1.0" class="in-text"><info>${title}</info>
  <citation><layout><text value="${word}"/></layout></citation>
  <bibliography><layout><text value="${word}"/></layout></bibliography></style>`

function install(text: string, name = 'style.csl') {
  writeFileSync(join(folder, name), text)
  return installCslFile(join(folder, name))
}

// In an id, each run of anything but a–z and 0–9 becomes one hyphen, and a hyphen at either end
// goes, like that of the closing bracket after “modified”. Nothing is left of the Cyrillic title,
// hence `style`. A blank title gives way to the file's name without its ending.
test.each([
  ['<title>APA 7th edition (modified)</title>', 'user-apa-7th-edition-modified', 'APA 7th edition (modified)'],
  ['<title-short>No</title-short><title>\n  Smith &amp;\n Sons </title>', 'user-smith-sons', 'Smith & Sons'],
  ['<title>Стиль</title>', 'user-style', 'Стиль'],
  ['<title> </title>', 'user-my-style', 'My Style'],
])('the id of a style with %s is %s', async (title, id, label) => {
  const text = style(title, 'x')
  expect(await install(text, 'My Style.CSL')).toEqual({ id, label, custom: true })
  expect((await install(text, 'My Style.CSL')).id).toBe(`${id}-2`)
  expect((await install(text, 'My Style.CSL')).id).toBe(`${id}-3`)
  loadUserStyles(folder)
  // The files are sorted by their names without the ending. With it, the plain id would come last,
  // since a hyphen sorts before a dot.
  expect(listStyles().map(each => each.id)).toEqual(['apa', 'vancouver', 'harvard1', id, `${id}-2`, `${id}-3`])
})

test('what makes no references is not installed, and the corrected file of the same title is', async () => {
  const sound = style('<title>T</title>', 'sound')
  const empty = `${sound.slice(0, sound.indexOf('<citation>'))}</style>`
  const link = '<link href="http://styles.example/nature" rel="independent-parent"/>'
  for (const [text, message] of [
    ['<style><title>T</title></style>', 'Not a CSL style file'],
    [sound.slice(0, -20), 'Invalid CSL style: its XML is damaged.'],
    [empty, 'Invalid CSL style: it makes no bibliography.'],
    [empty.replace('</info>', `${link}</info>`), 'it only refers to another style: install “nature” instead.'],
    [sound.replaceAll('text value', 'text macro'), /^Invalid CSL style: ./],
  ] as const)
    await expect(install(text)).rejects.toThrow(message)
  expect(own()).toEqual([])
  expect(installed).toThrow()
  // The refused files took no id, or this would be `user-t-2`.
  expect((await install(sound)).id).toBe('user-t')
  const book = { id: '', type: 'book', title: 'T' }
  expect([formatCitation(book, 'user-t'), ...(await formatReferences([book], 'user-t'))].join()).toMatch(
    /sound.*sound/s,
  )
})

test('a style that never gets to its end is given up, and nothing waits for it', async () => {
  // Each macro above `m0` calls the one below it twice, so `m40` comes to 2^40 calls of `m0`.
  const twice = (depth: number): string =>
    depth ? `<macro name="m${depth}">${`<text macro="m${depth - 1}"/>`.repeat(2)}</macro>${twice(depth - 1)}` : ''
  const macros = `${twice(40)}<macro name="m0"><text variable="title"/></macro>`
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  try {
    const installing = install(
      style('<title>T</title>', 'x')
        .replace('<citation>', `${macros}<citation>`)
        .replaceAll('text value="x"', 'text macro="m40"'),
    )
    // Attached before the clock moves, so that the rejection finds a handler when it comes.
    const refused = expect(installing).rejects.toThrow('Invalid CSL style: No answer')
    await vi.advanceTimersByTimeAsync(20_000)
    await refused
  } finally {
    vi.useRealTimers()
  }
})

test('a style may fail over works that nobody wrote', async () => {
  const names = `<names variable="author"><name/><substitute><names variable="editor"><substitute>
    <names variable="translator"/></substitute></names></substitute></names>`
  const text = style('<title>T</title>', 'x').replaceAll('<text value="x"/>', names)
  expect((await install(text)).id).toBe('user-t')
})

test('files in the folder are styles by their names; a removed one works until the next start', () => {
  // Reading a folder as a file fails, and that must not keep the styles after it from being
  // loaded.
  mkdirSync(join(folder, 'csl-styles', 'folder.csl'), { recursive: true })
  writeFileSync(join(folder, 'csl-styles', 'Mine.CSL'), style('<title>My own</title>', 'mine'))
  writeFileSync(join(folder, 'csl-styles', 'other.csl'), '')
  writeFileSync(join(folder, 'csl-styles', 'notes.txt'), '')
  loadUserStyles(folder)
  const other = { id: 'other', label: 'other', custom: true }
  expect(own()).toEqual([{ id: 'Mine', label: 'My own', custom: true }, other])
  expect(removeCslStyle('apa')).toBe(false)
  expect(removeCslStyle('Mine')).toBe(true)
  expect(own()).toEqual([other])
  expect(installed()).not.toContain('Mine.CSL')
  // Removing takes the style off the list and the disk, but the processor keeps what loading had
  // added to it.
  expect(formatCitation({ id: '', type: 'book', title: 'T' }, 'Mine')).toContain('mine')
})
