// A message box in a process of its own, for the main process that stands still until it is answered.
import { text } from 'node:stream/consumers'
import type { MessageBox } from './desktop.ts'
import { createDesktop, type DesktopOptions } from './layer.ts'

const { options, box } = JSON.parse(await text(process.stdin)) as { options: DesktopOptions; box: MessageBox }
const desktop = createDesktop(options)
process.stdout.write(String(await desktop.message(box)))
desktop.quit()
