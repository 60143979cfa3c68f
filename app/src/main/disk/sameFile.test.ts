/*
 * Compares a library with itself, a symbolic link, a hard link, another file and a missing one,
 * while `noteDisk` names the right disk, none or a wrong one.
 */
import { linkSync, mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { noteDisk, sameFile } from './sameFile.ts'

test('a library’s disk is asked only for a file that lies there too', () => {
  const folder = mkdtempSync(join(tmpdir(), 'same-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const at = (name: string) => join(folder, name)
  for (const name of ['a.bib', 'other.bib']) writeFileSync(at(name), '')
  symlinkSync(at('a.bib'), at('link.bib'))
  linkSync(at('a.bib'), at('twin.bib')) // only the disk knows that it is the same
  const found = statSync(at('a.bib'))
  const same = () => ['a', 'link', 'twin', 'other', 'new'].filter(name => sameFile(at('a.bib'), at(`${name}.bib`)))

  noteDisk(at('a.bib'), found)
  expect(same()).toEqual(['a', 'link', 'twin'])
  // Now only the other path is resolved: the symbolic link leads to the library, but the hard link
  // resolves to its own name.
  noteDisk(at('a.bib')) // opened from its unsaved copy
  expect(same()).toEqual(['a', 'link'])
  // Differing disk numbers end the comparison before the library is looked at; equal paths were
  // accepted earlier.
  noteDisk(at('a.bib'), Object.assign(found, { dev: found.dev + 1 }))
  expect(same()).toEqual(['a'])
})
