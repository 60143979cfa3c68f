// Runs before every npm script, on whatever Node is there: installs the packages when they are missing or older than
// the lock file, then hands over to prepare.ts on the Node that came with them.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createHash } from 'node:crypto'

/** With `hear`, that gets what the command complains of. */
function run(command, args, hear) {
  const shell = process.platform === 'win32'
  const quoted = shell ? args.map(arg => `"${arg}"`) : args
  const stdio = ['inherit', 'inherit', hear ? 'pipe' : 'inherit']
  const { status, error, stderr } = spawnSync(command, quoted, { stdio, shell, encoding: 'utf8', maxBuffer: Infinity })
  if (error) console.error(`${command} could not be started: ${error.message}`)
  hear?.(stderr ?? '')
  if (status !== 0) process.exit(status ?? 1)
}

/** When the disk gets full, npm leaves files empty, warns of it and succeeds. Its other warnings stay unsaid. */
function hearNpm(complaints) {
  process.stderr.write(complaints.replace(/^npm warn .*\n/gim, ''))
  const [, why] = /TAR_ENTRY_ERROR (.*)/.exec(complaints) ?? []
  if (!why) return
  rmSync('node_modules', { recursive: true, force: true })
  const isFull = /ENOSPC|EDQUOT/.test(why)
  const advice = isFull ? 'They need 1.5 GB of room.' : 'Start again, unless another start is under way.'
  console.error(`The packages could not be written (${why}). ${advice}`)
  process.exit(1)
}

/** What this system needs of its own, our Node too, is optional: when the network fails, npm leaves it out without a word. */
function requireOptional() {
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'))
  const missing = Object.keys(packages).filter(path => {
    const { optional, os, cpu, libc } = packages[path]
    const isOurs = [os].flat().includes(process.platform) && [cpu].flat().includes(process.arch)
    return optional && isOurs && ![libc].flat().includes('musl') && !existsSync(path)
  })
  if (!missing.length) return
  const names = missing.map(path => path.replace('node_modules/', '')).join(', ')
  console.error(`These packages could not be fetched: ${names}. Start again when the network is well.`)
  process.exit(1)
}

/** Of the Node packages, one for each system, npm before 11.6.2 leaves ours, but takes the command away with the others. */
function bringNode() {
  const { optionalDependencies } = JSON.parse(readFileSync('package.json', 'utf8'))
  const ours = Object.keys(optionalDependencies).find(name => existsSync(`node_modules/${name}`))
  if (!ours || existsSync('node_modules/.bin/node')) return false
  run('npm', ['rebuild', ours, '--ignore-scripts', '--silent'])
  return true
}

const installed = 'node_modules/.installed'
// What an earlier version of this file has installed may lack something.
const asked = ['package-lock.json', 'tools/install.js'].map(path => readFileSync(path))
const version = createHash('sha256').update(Buffer.concat(asked)).digest('hex')
const isCurrent = existsSync(installed) && readFileSync(installed, 'utf8') === version
// The pages are built here, also where NODE_ENV or npm's settings ask for less. No package needs a script of its own.
const options = '--include=dev --include=optional --ignore-scripts --no-audit --no-fund --loglevel=warn'.split(' ')
if (!isCurrent) {
  console.log('Installing packages …')
  run('npm', ['ci', ...options], hearNpm)
}
if (bringNode() || !isCurrent) {
  // An older Node makes npm leave out packages that ask for a newer one: on ours it adds them.
  run('node', ['--no-deprecation', process.env.npm_execpath, 'install', '--no-save', ...options], hearNpm)
  bringNode()
  requireOptional()
  writeFileSync(installed, version)
}
if (process.argv[2] !== '--packages') run('node', ['tools/prepare.ts'])
