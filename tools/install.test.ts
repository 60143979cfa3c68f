import { spawnSync } from 'node:child_process'
import { chmodSync, copyFileSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

test.runIf(process.platform !== 'win32')('packages that a full disk left empty are taken away again', () => {
  const folder = mkdtempSync(join(tmpdir(), 'install-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'tools'))
  copyFileSync('tools/install.js', join(folder, 'tools/install.js'))
  for (const name of ['package.json', 'package-lock.json']) writeFileSync(join(folder, name), '{ "type": "module" }')
  // As npm does, it succeeds.
  const npm = `#!/bin/sh
mkdir node_modules
echo 'npm warn deprecated x@1.0.0: Use y.' >&2
echo 'npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device, write' >&2
`
  writeFileSync(join(folder, 'npm'), npm)
  chmodSync(join(folder, 'npm'), 0o755)
  const env = { ...process.env, PATH: `${folder}:${process.env.PATH}` }
  const { status, stderr } = spawnSync(process.execPath, ['tools/install.js'], { cwd: folder, env, encoding: 'utf8' })
  expect(stderr).toBe(
    'The packages could not be written (ENOSPC: no space left on device, write). They need 1.5 GB of room.\n',
  )
  expect(status).toBe(1)
  expect(existsSync(join(folder, 'node_modules'))).toBe(false)
})
