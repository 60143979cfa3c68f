// Runs before every npm script, on whatever Node is there: installs the packages when they are missing or older than
// the lock file, then hands over to prepare.ts on the Node that came with them.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createHash } from 'node:crypto'

const run = (command, ...args) => {
  const { status, error } = spawnSync(command, args, { stdio: 'inherit', shell: process.platform === 'win32' })
  if (error) console.error(`${command} could not be started: ${error.message}`)
  if (status !== 0) process.exit(status ?? 1)
}

const installed = 'node_modules/.installed'
const lock = createHash('sha256').update(readFileSync('package-lock.json')).digest('hex')
if (!existsSync(installed) || readFileSync(installed, 'utf8') !== lock) {
  console.log('Installing packages …')
  // The pages are built here, also where NODE_ENV asks for less.
  run('npm', 'ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error')
  writeFileSync(installed, lock)
}
if (process.argv[2] !== '--packages') run('node', 'tools/prepare.ts')
