// Ends the process of a script when the program has ended, or when the script takes too much memory. It is a thread of its
// own, for the script may keep the process busy for good.

import { Socket } from 'node:net'

const MOST_MEMORY = 2 ** 30
const LOOK_EVERY_MS = 50

const end = () => process.kill(process.pid, 'SIGKILL')

// The program holds the other end, and never says anything.
new Socket({ fd: 0 }).on('error', end).on('close', end).resume()

setInterval(() => {
  if (process.memoryUsage.rss() > MOST_MEMORY) end()
}, LOOK_EVERY_MS)
