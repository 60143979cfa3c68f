// Libraries for the tests of the whole program: each in a file and a window of its own.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import type { Program } from './program.ts'

export interface Library {
  page: Page
  path: string
  /** The file as it is now on the disk. */
  text: () => string
  /** The line with a cell of just this text. */
  row: (cell: string) => Locator
}

let opened = 0

export async function openLibrary(
  program: Program,
  text: string | Buffer,
  name = `library${++opened}.bib`,
): Promise<Library> {
  const path = join(program.profile, name)
  writeFileSync(path, text)
  const [first] = program.pages()
  const open = () => first!.evaluate(path => void globalThis.tomarel.openDocument(path), path)
  // An empty window takes the library.
  const empty = await first!.locator('.tq-welcome').count()
  const page = empty ? first! : await program.nextPage(open)
  if (empty) await open()
  await page.locator('.tq-tr').first().waitFor()
  return {
    page,
    path,
    text: () => readFileSync(path, 'utf8'),
    row: cell => page.locator('.tq-tr').filter({ has: page.getByText(cell, { exact: true }) }),
  }
}
