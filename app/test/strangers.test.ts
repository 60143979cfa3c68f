// A library may come from anybody: what its texts can't do in the windows that show them.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary } from './libraries.ts'
import { startProgram, type Program } from './program.ts'

let program: Program
beforeAll(async () => {
  program = await startProgram()
})
afterAll(() => program?.stop())

test('a formula stays in its place, and leads nowhere', async () => {
  // Three things a text might smuggle in: a link, a class of the program's own, and a style that
  // would cover the whole window.
  const look = 'href="https://example.org/" class="tq-modal" style="position: fixed; inset: 0"'
  const { page } = await openLibrary(program, `@misc{a, title = {$\\mmlToken{mtext}[${look}]{Your password?}$}}`)
  const formula = page.locator('.tq-tr mjx-container')
  // Without this wait, the count below would be 0 simply because no formula was there yet.
  await formula.waitFor()
  expect(await formula.locator('a, .tq-modal, [style*=fixed]').count()).toBe(0)
})

test('a page framed in a note can ask for neither camera, microphone nor place in the name of the program', async () => {
  const features = ['camera', 'microphone', 'geolocation', 'display-capture']
  const frame = `<iframe src="https://frame.test/" allow="${features.join('; ')}"></iframe>`
  const { page, row } = await openLibrary(program, `@misc{a, title = {A}, annote = {${frame}}}`)
  // Set before the row is selected, so that the frame's request is answered here and never reaches
  // the network.
  await page
    .context()
    .route('https://frame.test/', route => route.fulfill({ contentType: 'text/html', body: 'Framed' }))
  await row('a').click()
  await page.frameLocator('iframe').getByText('Framed').waitFor()
  // Runs inside the framed document, as the policy has to be asked of the page that would use the
  // features.
  const allowed = await page.frame({ url: 'https://frame.test/' })!.evaluate(
    // @ts-expect-error The browser's own name for it is not among the types.
    names => names.filter(name => document.featurePolicy.allowsFeature(name)),
    features,
  )
  expect(allowed).toEqual([])
})
