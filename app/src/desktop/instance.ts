// One running program per profile: a second start hands its arguments to the first and ends.
import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

export interface Start {
  args: string[]
  cwd: string
}

/** Where the running program listens: in its private folder, so that only its user can reach it. */
function meetingPoint(profile: string) {
  if (process.platform !== 'win32') return join(profile, 'running.sock')
  return `\\\\.\\pipe\\quireworks-${createHash('sha256').update(profile).digest('hex').slice(0, 16)}`
}

/** True when this is the first start of the profile: `onStart` then hears of the later ones. */
export async function takeLock(profile: string, start: Start, onStart: (start: Start) => void): Promise<boolean> {
  const place = meetingPoint(profile)
  for (let attempt = 0; attempt < 20; attempt++) {
    if (await listen(place, onStart)) return true
    const answer = await handOver(place, start)
    if (answer === 'taken') return false
    if (answer === 'busy') break
    // Nobody listens there any more.
    if (answer === 'ECONNREFUSED' && process.platform !== 'win32') rmSync(place, { force: true })
    await sleep(5 + Math.random() * 20)
  }
  throw new Error(`The running program does not answer at ${place}.`)
}

function listen(place: string, onStart: (start: Start) => void): Promise<boolean> {
  const { promise, resolve, reject } = Promise.withResolvers<boolean>()
  const server = createServer(socket => {
    let text = ''
    socket.setEncoding('utf8').on('error', () => {})
    socket.on('data', data => {
      text += data
      if (!text.endsWith('\n')) return
      socket.end('taken')
      onStart(JSON.parse(text) as Start)
    })
  })
  server.on('error', (error: NodeJS.ErrnoException) => (error.code === 'EADDRINUSE' ? resolve(false) : reject(error)))
  server.listen(place, () => resolve(true))
  return promise
}

/** How long the running program may be busy. It hears of the start then: asking again would tell it twice. */
const PATIENCE_MS = 60_000

/** 'taken', or why the running program could not be told. */
function handOver(place: string, start: Start): Promise<string | undefined> {
  const { promise, resolve } = Promise.withResolvers<string | undefined>()
  const socket = connect(place, () => socket.write(`${JSON.stringify(start)}\n`))
  socket.setTimeout(PATIENCE_MS, () => {
    resolve('busy')
    socket.destroy()
  })
  socket.once('data', () => {
    socket.end()
    resolve('taken')
  })
  socket.on('error', (error: NodeJS.ErrnoException) => resolve(error.code))
  socket.on('close', () => resolve(undefined))
  return promise
}
