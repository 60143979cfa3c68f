/*
 * Tests the help page on real files. A small manual written to a temporary folder shows how
 * chapters turn into anchors, links, images and highlighted code, and the project's own manual is
 * checked for links without a target. The last test covers how the finished page is written to
 * disk.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { beforeEach, expect, test } from 'vitest'
import { buildHelpHtml, writePrivately } from './help.ts'

let folder: string
// Vitest runs the returned function after each test, so every test starts with an empty folder of
// its own.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'help-'))
  return () => rmSync(folder, { recursive: true })
})

test('chapters become one page whose anchors, links and images lead somewhere', () => {
  // The blank in the folder's name makes the image's address depend on proper encoding as a file
  // URL.
  const help = join(folder, 'docs of mine/help')
  mkdirSync(help, { recursive: true })
  writeFileSync(join(help, 'README.md'), '# Not a chapter')
  // Without a heading the chapter takes its title from the file name, hence “2-intro” in the
  // contents below.
  writeFileSync(join(help, '2-intro.md'), 'No title. [up](#top) <script>alert(1)</script>')
  writeFileSync(
    join(help, '10-groups.md'),
    `# Groups & <Folders>
## Overview
## Overview
[smart](2-intro.md#smart-groups) [all](2-intro.md) ![x](../../images/side.png)
\`\`\`js
const a = '<b>'
\`\`\`
\`\`\`tex
a < b
\`\`\``,
  )
  const html = buildHelpHtml(help)
  const contents = html.slice(html.indexOf('<nav>'), html.indexOf('</nav>'))
  expect(contents).toContain('<a href="#10-groups">Groups &amp; &lt;Folders&gt;</a>\n<a href="#2-intro">2-intro</a>')
  for (const part of [
    'id="10-groups-groups--folders"',
    'id="10-groups-overview"',
    'id="10-groups-overview-1"',
    'href="#2-intro-smart-groups"',
    'href="#2-intro"',
    'href="#2-intro-top"',
    `src="${pathToFileURL(join(folder, 'docs of mine/images/side.png')).href}"`,
    '<code class="hljs language-js"><span class="hljs-keyword">const</span>',
    '<code>a &lt; b</code>',
  ])
    expect(html).toContain(part)
  expect(html).not.toContain('<script')
  expect(html).not.toContain('Not a chapter')
})

test('every link within the manual has its target', () => {
  const html = buildHelpHtml(join(import.meta.dirname, '../../../docs/help'))
  const ids = new Set([...html.matchAll(/ id="([^"]*)"/g)].map(([, id]) => id))
  const targets = [...html.matchAll(/href="#([^"]*)"/g)].map(([, target]) => target)
  // Without this, a page in which no link was found would pass the next check with an empty list.
  expect(targets.length).toBeGreaterThan(0)
  expect(targets.filter(target => !ids.has(target))).toEqual([])
})

test('the page never goes through a link that somebody laid in the temporary folder', () => {
  const victim = join(folder, 'victim')
  writeFileSync(victim, 'untouched')
  // The link lies at the very name that the page usually gets, so writing through it would change
  // the victim.
  symlinkSync(victim, join(folder, 'tomarel-help.html'))
  expect(readFileSync(writePrivately(folder, 'page'), 'utf8')).toBe('page')
  expect(readFileSync(victim, 'utf8')).toBe('untouched')
})
