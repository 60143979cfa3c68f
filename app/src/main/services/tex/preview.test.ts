/*
 * Tests the preview of a bibliography with shell scripts in place of TeX's programs, so that no
 * TeX is needed. A test puts its scripts into a fresh folder, runs the preview on them and
 * compares the answer or the error, at times also the calls that the scripts noted. The last tests
 * look at the TeX source alone.
 */
import fs, { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { previewTex, texPreview } from './preview.ts'

let folder: string
let bin: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tex-preview-'))
  bin = join(folder, 'bin')
  mkdirSync(bin)
  vi.stubEnv('TMPDIR', folder)
  // The machine may have a TeX of its own.
  const { existsSync } = fs
  // The real function was taken out beforehand, or the mock would call itself.
  vi.spyOn(fs, 'existsSync').mockImplementation(path => String(path).startsWith(folder) && existsSync(path))
  // Passes the mock on to modules that import existsSync by name.
  syncBuiltinESMExports()
})
afterEach(() => {
  vi.restoreAllMocks()
  syncBuiltinESMExports()
  vi.unstubAllEnvs()
  vi.useRealTimers()
  // Whether it succeeds or fails, the preview must have removed its working folder, which TMPDIR
  // brought in here.
  expect(readdirSync(folder).filter(name => name.startsWith('tomarel-tex-'))).toEqual([])
  rmSync(folder, { recursive: true })
})

/** Puts stand-ins for TeX's programs in place; each notes how it was called. */
function provide(scripts: Record<string, string>) {
  // The note comes first, so that a failing program is on record too. Its path leads out of the
  // preview's working folder.
  for (const [name, script] of Object.entries(scripts))
    writeFileSync(join(bin, name), `#!/bin/sh\necho "${name} $*" >> ../calls\n${script}\n`, { mode: 0o755 })
}
const calls = () => readFileSync(join(folder, 'calls'), 'utf8').trim().split('\n')

const preview = (citeKeys: string[]) =>
  texPreview({ bibText: '@misc{a}', citeKeys, bstStyle: '', binDir: bin, signal: new AbortController().signal })
const SET = '-interaction=nonstopmode -halt-on-error preview.tex'

test('twenty entries come as drawings, page by page, and more as a PDF', async () => {
  // pdflatex hands back its source, to be compared with previewTex. Pages 9 and 10 would change
  // places if their names were sorted as text.
  provide({
    latex: 'touch preview.dvi',
    pdflatex: 'cp preview.tex preview.pdf',
    bibtex: 'echo "$shell_escape $openin_any $openout_any ${PATH%%:*}" >> ../calls',
    dvisvgm: 'for page in 9 10; do echo $page > preview-$page.svg; done',
  })
  const keys = Array.from({ length: 21 }, (_, n) => `k${n}`)
  expect(await preview(keys.slice(1))).toEqual({ ok: true, kind: 'svg', svgs: ['9\n', '10\n'] })
  // BibTeX needs the keys that the first run of latex notes; the second run takes in the list, and
  // the third settles the citations.
  expect(calls()).toEqual([
    `latex ${SET}`,
    'bibtex preview',
    `f p p ${bin}`,
    `latex ${SET}`,
    `latex ${SET}`,
    'dvisvgm --no-specials --no-fonts --currentcolor --page=1- --output=%f-%p.svg preview.dvi',
  ])
  const pdfs = [await preview(keys), await preview([])].map(reply => 'pdfBytes' in reply && String(reply.pdfBytes))
  expect(pdfs).toEqual([previewTex(keys, 'plain'), previewTex([], 'plain')])
})

test('a dvisvgm that knows no --currentcolor draws without it', async () => {
  provide({
    latex: 'touch preview.dvi',
    bibtex: '',
    dvisvgm: 'case "$*" in *currentcolor*) exit 1; esac; printf old > preview-1.svg',
  })
  expect(await preview(['a'])).toMatchObject({ svgs: ['old'] })
})

/**
 * The script itself ends without failure, so the log alone has to tell of the error, even where a
 * DVI file exists.
 */
const UNDEFINED = String.raw`printf '! Undefined control sequence.\nl.200   \\undefinedword\n' > preview.log`

test.each([
  ['no program', {}, 'No LaTeX installation found.'],
  ['no bibtex', { latex: '', dvisvgm: '' }, 'No latex + dvisvgm toolchain found'],
  ['an error', { latex: UNDEFINED }, 'LaTeX compile failed:\n! Undefined control sequence.'],
  ['an error on a later page', { latex: `touch preview.dvi; ${UNDEFINED}` }, 'LaTeX compile failed:\n! Undef'],
  ['no word of an error', { latex: '' }, 'LaTeX compile failed. Check that the chosen .bst style exists.'],
  ['no drawing', { latex: 'touch preview.dvi' }, 'dvisvgm produced no SVG output.'],
  ['endless messages', { latex: 'yes' }, 'latex wrote messages without end.'],
])('%s is told', async (_, scripts, message) => {
  // Adds the other two programs where a case is about latex alone; the first two cases keep their
  // gaps.
  provide('latex' in scripts && !('dvisvgm' in scripts) ? { bibtex: '', dvisvgm: '', ...scripts } : scripts)
  await expect(preview(['a'])).rejects.toThrow(message)
})

test('a program that takes a minute is ended with its children, and so is the preview', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  // The loop runs in a child that would live on if only pdflatex itself were ended.
  provide({ pdflatex: '(while sleep 0.02; do echo >> ../alive; done) & wait', bibtex: '' })
  // Attached before the clock moves, so that the rejection finds a handler.
  const failure = expect(preview([])).rejects.toThrow('pdflatex took longer than 60 seconds.')
  const signsOfLife = () => statSync(join(folder, 'alive'), { throwIfNoEntry: false })?.size ?? 0
  await expect.poll(signsOfLife).toBeGreaterThan(0)
  vi.advanceTimersByTime(60_000)
  await failure
  vi.useRealTimers()
  const last = signsOfLife()
  // Time for up to ten more signs, if the child still lived.
  await sleep(200)
  expect(signsOfLife()).toBe(last)
  expect(calls()).toHaveLength(1)
})

test.each([
  ['ieeetr', 'ieeetr'],
  ['my style!', 'mystyle'],
  ['!!!', 'plain'],
])('the style %s is named %s', (typed, named) => {
  expect(previewTex([], typed)).toContain(`\n\\nocite{*}\n\\bibliographystyle{${named}}\n`)
})

test('many keys stand in lines that TeX can read', () => {
  const keys = Array.from({ length: 2001 }, (_, n) => `k${n}`)
  const cited = [...previewTex(keys, 'plain').matchAll(/^\\nocite\{(.*)\}$/gm)].map(line => line[1]!.split(','))
  // 2001 keys fill two lines of 1000 and leave one key for a third.
  expect(cited.map(({ length }) => length)).toEqual([1000, 1000, 1])
  expect(cited.flat()).toEqual(keys)
})
