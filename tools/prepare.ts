// What a start needs beside the packages: a browser that draws the windows, and the built pages.
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { findBrowser } from '../app/src/desktop/browser.ts'

/** The time of the last change below `path`. */
function changed(path: string): number {
  const { mtimeMs } = statSync(path)
  if (!statSync(path).isDirectory()) return mtimeMs
  return Math.max(mtimeMs, ...readdirSync(path).map(name => changed(`${path}/${name}`)))
}

if (!findBrowser() && existsSync('/usr/bin/apt-get') && process.getuid?.() === 0) {
  console.log('Installing Chromium …')
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const apt = (...args: string[]) =>
    spawnSync('apt-get', ['-qq', ...args], { env, stdio: ['ignore', 'ignore', 'inherit'] })
  apt('update')
  apt('install', '-y', 'chromium', 'chromium-sandbox') // without the second, only root can start the first in a container
}

const sources = ['app/src/renderer', 'app/src/bridge', 'core', 'vite.config.ts', 'node_modules/.package-lock.json']
const built = 'dist/page/.built' // written last: a building that was cut short leaves none
if (!existsSync(built) || statSync(built).mtimeMs < Math.max(...sources.map(changed))) {
  console.log('Building the pages …')
  const { build } = await import('vite')
  await build({ logLevel: 'warn' })
  writeFileSync(built, '')
}
