import { spawnSync } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

/** A project with these files, and those of ours that `copied` names. */
function projectWith(files: Record<string, string>, ...copied: string[]): string {
  const folder = mkdtempSync(join(tmpdir(), 'install-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const place = (path: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    return join(folder, path)
  }
  // The mode makes the npm script executable; the other files don't need it.
  for (const [path, text] of Object.entries(files)) writeFileSync(place(path), text, { mode: 0o755 })
  for (const path of copied) copyFileSync(path, place(path))
  return folder
}

const { platform, arch } = process
const ours = { optional: true, os: [platform], cpu: [arch] }
/**
 * Of these four only node-ours may be reported: node-other names another system, musl is bound to
 * a C library, and the npm script creates there. The first gives os and cpu as plain strings, the
 * others mostly as lists, so both forms are met.
 */
const LOCK = {
  packages: {
    'node_modules/node-ours': { ...ours, os: platform, cpu: arch },
    'node_modules/node-other': { ...ours, os: 'other' },
    'node_modules/musl': { ...ours, libc: ['musl'] },
    'node_modules/there': ours,
  },
}

test.runIf(platform !== 'win32').each([
  [
    'npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device, write',
    'The packages could not be written (ENOSPC: no space left on device, write). They need 1.5 GB of room.\n',
  ],
  [
    'npm warn tar TAR_ENTRY_ERROR ENOENT: no such file or directory, lstat',
    'The packages could not be written (ENOENT: no such file or directory, lstat). Start again, unless another start is under way.\n',
  ],
  ['', 'These packages could not be fetched: node-ours. Start again when the network is well.\n'],
])('packages that are incomplete are not taken for whole: %s', (complaint, said) => {
  // As npm does, it succeeds.
  const npm = `#!/bin/sh
mkdir -p node_modules/there
echo 'npm warn deprecated x@1.0.0: Use y.' >&2
echo '${complaint}' >&2
`
  const json = {
    'package.json': '{ "type": "module", "optionalDependencies": {} }',
    'package-lock.json': JSON.stringify(LOCK),
  }
  const folder = projectWith({ ...json, npm, 'npm.js': '' }, 'tools/install.js')
  // With the folder first, a bare npm resolves to the script above. npm_execpath is replaced too,
  // since a test run started through npm inherits the real one.
  const env = { ...process.env, PATH: `${folder}:${process.env.PATH}`, npm_execpath: join(folder, 'npm.js') }
  const { status, stderr } = spawnSync(process.execPath, ['tools/install.js'], { cwd: folder, env, encoding: 'utf8' })
  // The whole of stderr is compared, so the deprecation warning must not show through.
  expect(stderr.trimStart()).toBe(said)
  expect(status).toBe(1)
  expect(existsSync(join(folder, 'node_modules/.installed'))).toBe(false)
  // After a write error node_modules must be gone; after a failed fetch, the case with the empty
  // complaint, it stays.
  expect(existsSync(join(folder, 'node_modules'))).toBe(!complaint)
})

test('pages whose building was cut short are built again', () => {
  const vite = `import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
export function build() {
  const isFirst = !existsSync('dist')
  mkdirSync('dist/page', { recursive: true })
  writeFileSync('dist/page/index.html', '')
  if (isFirst) process.exit(1)
}`
  const sources = [
    'app/src/renderer/a',
    'app/src/bridge/a',
    'core/a',
    'vite.config.ts',
    'node_modules/.package-lock.json',
  ]
  const folder = projectWith(
    {
      ...Object.fromEntries(sources.map(path => [path, ''])),
      'package.json': '{ "type": "module" }',
      'node_modules/vite/package.json': '{ "type": "module", "exports": "./index.js" }',
      'node_modules/vite/index.js': vite,
    },
    'tools/prepare.ts',
    'app/src/desktop/browser.ts',
  )
  const start = () => spawnSync(process.execPath, ['tools/prepare.ts'], { cwd: folder, encoding: 'utf8' }).stdout
  // The three runs share one folder, so their order matters: the first dies before the marker is
  // written, the second builds again and finishes, the third finds the marker and prints nothing.
  expect([start(), start(), start()]).toEqual(['Building the pages …\n', 'Building the pages …\n', ''])
})
