import { existsSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openLibrary } from './libraries.ts'
import { standInForNetwork, type Network } from './network.ts'
import { pdfOf } from './pdfs.ts'
import { startProgram, type Program } from './program.ts'

let network: Network
let program: Program

/** By the DOI of the work, where its copy lies. */
const COPIES: Record<string, string> = {
  '10.1000/free': 'https://archive.example/free.pdf',
  '10.1000/login': 'https://archive.example/login',
  '10.1000/inside': 'https://archive.example/inside',
  '10.1000/other': 'https://archive.example/other.pdf',
}

beforeAll(async () => {
  const pdf = await pdfOf('About whales', 'And seals')
  network = await standInForNetwork(url => {
    if (url.host === 'api.unpaywall.org') {
      const copy = COPIES[url.pathname.slice('/v2/'.length)]
      if (!copy) return JSON.stringify({ is_oa: false, best_oa_location: null, oa_locations: [] })
      return JSON.stringify({
        is_oa: true,
        best_oa_location: { url_for_pdf: null },
        oa_locations: [{ url_for_pdf: copy }],
      })
    }
    if (url.host === 'api.crossref.org') {
      const found = { DOI: '10.1000/other', title: ['How whales sleep'], author: [{ family: 'Roe' }], issued: null }
      return JSON.stringify({ message: { items: [found] } })
    }
    if (url.pathname === '/login') return '<!DOCTYPE html><title>Log in</title>'
    if (url.pathname === '/inside') return { location: 'https://192.168.0.1/router.pdf' }
    return pdf
  })
  program = await startProgram({ env: network.env })
})
afterAll(async () => {
  await program.stop()
  network.stop()
})

test('copies found for certain are attached while the user goes on, possible ones after a look', async () => {
  const { page, path } = await openLibrary(
    program,
    `@misc{free, title = {Free}, doi = {10.1000/free}}
    @misc{login, title = {Login}, doi = {10.1000/login}}
    @misc{inside, title = {Inside}, url = {https://doi.org/10.1000/inside}}
    @misc{none, title = {None}, doi = {10.1000/none}}
    @misc{sleep, title = {How whales sleep}, author = {Doe, Jo}}
    @misc{has, title = {Has}, file = {has.pdf}}`,
  )
  const panel = page.getByRole('dialog', { name: 'Find Open-Access PDFs' })
  const find = async () => {
    await page.locator('.tq-tr').first().click()
    await page.keyboard.press('Control+a')
    await page.locator('.tq-tr').first().click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Find Open-Access PDF…' }).click()
  }
  await find()
  await page.getByText('Set a contact email in Preferences').waitFor()
  expect(network.asked).toEqual([])

  await page.evaluate(() => globalThis.tomarel.updateSettings({ patch: { contactEmail: 'a@b.org' } }))
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await expect
    .poll(async () => {
      if (!(await panel.count())) await find()
      return panel.locator('.tq-oa__count').textContent()
    })
    .toBe('— 1 of 6 attached')
  const told = await panel.locator('li').evaluateAll(rows => rows.map(row => row.textContent).sort())
  expect(told).toEqual([
    'Attachedfree' + 'Attached (matched by DOI).',
    'Errorinside' + 'The open-access link did not return a PDF.',
    'Errorlogin' + 'The open-access link did not return a PDF.',
    'No OA copynone' + 'No open-access copy is available for this DOI.',
    'Possible matchsleep' + 'Possible match — “How whales sleep”. Not attached.' + 'Review…',
    'Skippedhas' + 'Already has a file attachment.',
  ])
  expect(network.asked.filter(url => url.includes('192.168'))).toEqual([])
  expect(readdirSync(dirname(path)).filter(name => name.endsWith('.pdf'))).toEqual(['free.pdf'])

  await panel.getByRole('button', { name: 'Review…' }).click()
  const review = page.getByRole('dialog', { name: 'Review open-access PDF' })
  await review.locator('canvas').first().waitFor()
  await review.getByRole('button', { name: 'Attach' }).click()
  await review.waitFor({ state: 'detached' })
  await expect.poll(() => panel.locator('.tq-oa__count').textContent()).toBe('— 2 of 6 attached')
  expect(existsSync(join(dirname(path), 'sleep.pdf'))).toBe(true)
})
