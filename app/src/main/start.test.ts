/*
 * Runs the real start on a test desktop and checks which window a second start brings to the
 * front.
 */
import { expect, test } from 'vitest'
import { startLibrary } from './automation/fixture/startedLibrary.ts'

test('a second start brings forward a window to work in, and makes one when only the manual is open', async () => {
  const { desktop, window } = await startLibrary('')
  desktop.openWindow({ width: 940, height: 820, title: 'Help', page: { file: '/help.html' } })
  await window.tryClose()
  const [manual] = desktop.windows()
  // Only the manual is left here, so a window has to be made; the next start must find that one
  // again.
  desktop.fire('secondInstance', { args: [], cwd: '/' })
  const [, welcome] = desktop.windows()
  expect(desktop.focused()).toBe(welcome)
  manual!.focus()
  desktop.fire('secondInstance', { args: [], cwd: '/' })
  expect(desktop.focused()).toBe(welcome)
  expect(desktop.windows()).toEqual([manual, welcome])
})
