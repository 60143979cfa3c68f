// The reference list as the user's own TeX sets it: a few entries as drawings, one for each page, more of them as a PDF.

import { existsSync, rmSync } from 'node:fs'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Bytes, TexPreviewReply } from '#core/shared/contract.ts'
import { makeTexFolder } from '../../disk/leftovers.ts'
import { findTexBin, runTex } from './programs.ts'

export interface TexPreviewInput {
  /** The whole library. */
  bibText: string
  /** The entries to set; without any, all. */
  citeKeys: string[]
  bstStyle: string
  /** Where the programs are looked for first; may be empty. */
  binDir: string
  signal: AbortSignal
}

const SVG_MAX_KEYS = 20

export async function texPreview(input: TexPreviewInput): Promise<TexPreviewReply> {
  const { citeKeys, binDir } = input
  const few = citeKeys.length > 0 && citeKeys.length <= SVG_MAX_KEYS
  return few && findTexBin('dvisvgm', binDir) && findTexBin('latex', binDir)
    ? { ok: true, kind: 'svg', svgs: await renderTexPreviewSvg(input) }
    : { ok: true, kind: 'pdf', pdfBytes: await renderTexPreview(input) }
}

async function renderTexPreview(input: TexPreviewInput): Promise<Bytes> {
  const programs = [findTexBin('pdflatex', input.binDir), findTexBin('bibtex', input.binDir)]
  if (!areFound(programs))
    throw new Error(
      'No LaTeX installation found. Install MacTeX / TeX Live / MiKTeX, or set the TeX bin directory in Preferences → Citation.',
    )
  return inWorkingFolder(input, async (folder, run) => {
    await setList(programs, run)
    const pdf = join(folder, 'preview.pdf')
    if (!existsSync(pdf)) throw new Error(firstTexErrors(await readLog(folder)))
    return (await readFile(pdf)) as Bytes
  })
}

/** The pages in their order. */
async function renderTexPreviewSvg(input: TexPreviewInput): Promise<string[]> {
  const programs = [findTexBin('latex', input.binDir), findTexBin('bibtex', input.binDir)]
  const dvisvgm = findTexBin('dvisvgm', input.binDir)
  if (!areFound(programs) || !dvisvgm) throw new Error('No latex + dvisvgm toolchain found for SVG preview.')
  return inWorkingFolder(input, async (folder, run) => {
    await setList(programs, run)
    const log = await readLog(folder)
    // After an error on a later page, the pages before it are there.
    if (!existsSync(join(folder, 'preview.dvi')) || TEX_ERROR.test(log)) throw new Error(firstTexErrors(log))

    const draw = async (...colour: string[]) => {
      // Specials could bring markup of their own, and PostScript that writes files.
      const options = ['--no-specials', '--no-fonts', ...colour, '--page=1-', '--output=%f-%p.svg']
      await run(dvisvgm, [...options, 'preview.dvi'])
      return (await readdir(folder)).filter(name => /^preview-\d+\.svg$/.test(name))
    }
    let pages = await draw('--currentcolor')
    if (!pages.length) pages = await draw() // older versions don't know the option
    if (!pages.length) throw new Error('dvisvgm produced no SVG output.')
    const number = (name: string) => Number(/\d+/.exec(name))
    pages.sort((a, b) => number(a) - number(b))
    return Promise.all(pages.map(name => readFile(join(folder, name), 'utf8')))
  })
}

const areFound = (paths: (string | undefined)[]): paths is string[] => !paths.includes(undefined)

type Run = (program: string, args: string[]) => Promise<void>

/** Writes the files that TeX reads, and removes the folder with all that came of them when `body` has ended. */
async function inWorkingFolder<T>(
  { bibText, citeKeys, bstStyle, binDir, signal }: TexPreviewInput,
  body: (folder: string, run: Run) => Promise<T>,
): Promise<T> {
  const folder = await makeTexFolder()
  // It holds the whole library, so it doesn't stay when the program ends meanwhile either.
  const remove = () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  process.on('exit', remove)
  try {
    await writeFile(join(folder, 'preview.bib'), bibText)
    await writeFile(join(folder, 'preview.tex'), previewTex(citeKeys, bstStyle))
    return await body(folder, (program, args) => runTex(program, args, { cwd: folder, binDir, signal }))
  } finally {
    remove()
    process.off('exit', remove)
  }
}

async function setList([latex, bibtex]: string[], run: Run): Promise<void> {
  const set = () => run(latex!, ['-interaction=nonstopmode', '-halt-on-error', 'preview.tex'])
  await set()
  await run(bibtex!, ['preview'])
  await set()
  await set()
}

/** TeX can't read a line of any length. */
const KEYS_A_LINE = 1000

export function previewTex(citeKeys: string[], bstStyle: string): string {
  const cited: string[] = []
  for (let at = 0; at < citeKeys.length; at += KEYS_A_LINE) cited.push(citeKeys.slice(at, at + KEYS_A_LINE).join(','))
  return [
    '\\documentclass[12pt]{article}',
    '\\usepackage[margin=1in]{geometry}',
    '\\usepackage[T1]{fontenc}',
    '\\usepackage{url}',
    '\\begin{document}',
    '\\pagestyle{empty}',
    ...(cited.length ? cited : ['*']).map(keys => `\\nocite{${keys}}`),
    `\\bibliographystyle{${bstStyle.replace(/[^\w.-]/g, '') || 'plain'}}`,
    '\\bibliography{preview}',
    '\\end{document}',
    '',
  ].join('\n')
}

const readLog = (folder: string): Promise<string> => readFile(join(folder, 'preview.log'), 'utf8').catch(() => '')

/** TeX's message, and then the line that it stopped at. */
const TEX_ERROR = /^!(?:.*\n)+?l\.\d+ /m

const ERRORS_SHOWN = 6

function firstTexErrors(log: string): string {
  const errors = log.split('\n').filter(line => line.startsWith('!'))
  return errors.length
    ? ['LaTeX compile failed:', ...errors.slice(0, ERRORS_SHOWN)].join('\n')
    : 'LaTeX compile failed. Check that the chosen .bst style exists.'
}
