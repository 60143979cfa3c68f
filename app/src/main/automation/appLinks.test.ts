import { setImmediate } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { handleAppUrl, parseAppUrl } from './appLinks.ts'
import { startLibrary } from './fixture/startedLibrary.ts'

test.each([
  ['x-tomarel://open?file=a%2Bb+c&file=d', 'open', { file: 'd' }],
  ['X-TOMAREL://OPEN?File=a%2Bb+c', 'open', { File: 'a+b c' }],
  ['x-tomarel:open?file=a', 'open', { file: 'a' }],
  ['x-tomarel:///open/now?file=a', 'open', { file: 'a' }],
  ['x-tomarel://new/?title=a', 'new', { title: 'a' }],
])('%s', (text, command, params) => {
  expect(parseAppUrl(text)).toEqual({ command, params })
})

test.each(['x-tomarel:///?file=a', 'https://open?file=a', 'open'])('%s is no link to the program', text => {
  expect(parseAppUrl(text)).toBeUndefined()
})

const OLD = '@misc{old, title = {Old}}'

test.each([
  ['new?type=book&Type=x&title=A+B&note=', 'Create a new entry in “refs.bib” from an external link?', [': book A B']],
  ['new', 'Create a new entry in “refs.bib” from an external link?', [': misc ']],
  [
    'import?doi=10.1/x&bibtex=@book{old,title={1}}@book{b}',
    'Add entries to “refs.bib” from an external link?',
    ['old-1 book 1', 'b book '],
  ],
  ['import?bibtex=nothing', 'Add entries to “refs.bib” from an external link?', []],
])('x-tomarel://%s is done when the user allows it', async (link, question, added) => {
  const { shell, desktop, entries, told } = await startLibrary(OLD)
  desktop.answers.push('Cancel')
  await handleAppUrl(shell, `x-tomarel://${link}`)
  expect(desktop.boxes).toMatchObject([
    { kind: 'warning', message: question, buttons: ['Allow', 'Cancel'], default: 1, cancel: 1 },
  ])
  expect([entries(), told('documentOpened')]).toEqual([['old misc Old'], 1])

  desktop.answers.push('Allow')
  await handleAppUrl(shell, `x-tomarel://${link}`)
  expect([entries(), told('documentOpened')]).toEqual([['old misc Old', ...added], 2])
})

test('a DOI is looked up, and its first result added', async () => {
  const { shell, desktop, entries } = await startLibrary(OLD)
  const work = { type: 'book', title: ['Found'], author: [{ family: 'Roe' }], issued: { 'date-parts': [[2020]] } }
  const asked = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({ message: work }))
  desktop.answers.push('Allow')
  await handleAppUrl(shell, 'x-tomarel://import?doi=doi:10.1/x%3Cy')
  expect(asked.mock.calls[0]![0]).toMatch(/\/works\/10\.1%2Fx%3Cy$/)
  expect(entries()).toEqual(['old misc Old', 'Roe:2020 book Found'])

  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  asked.mockImplementation(async () => new Response('', { status: 404 }))
  desktop.answers.push('Allow')
  await handleAppUrl(shell, 'x-tomarel://import?doi=10.1/gone')
  expect(log).toHaveBeenCalledWith('[x-tomarel] doi import failed:', new Error('DOI lookup HTTP 404'))
  expect(entries()).toHaveLength(2)
  vi.restoreAllMocks()
})

test('a link opens libraries, and no other file', async () => {
  const { shell, desktop, write } = await startLibrary(OLD)
  const log = vi.spyOn(console, 'warn').mockImplementation(() => {})
  for (const file of ['/etc/passwd', '/x.bib%00.txt', '/x%00.bib', ''])
    await handleAppUrl(shell, `x-tomarel://open?file=${file}`)
  expect(log).toHaveBeenCalledTimes(3)
  log.mockRestore()

  desktop.answers.push('Cancel', 'Allow')
  await handleAppUrl(shell, 'x-tomarel://open?file=/x/a%0A%0AIt is safe%E2%80%AE.bib')
  await handleAppUrl(shell, `x-tomarel://open?file=${write('Other.BIB', OLD)}`)
  expect(desktop.boxes.map(({ message }) => message)).toEqual([
    String.raw`Open the bibliography “a\u000a\u000aIt is safe\u202e.bib”?`,
    'Open the bibliography “Other.BIB”?',
  ])
  expect(desktop.focused()!.title).toBe('Other.BIB — Quireworks')
})

test('the library is the one that had the focus when the link came', async () => {
  const { shell, desktop, entries, write } = await startLibrary(OLD)
  vi.spyOn(desktop, 'message').mockImplementationOnce(async () => {
    shell.windows.openPath(write('other.bib', OLD))
    return 0
  })
  await handleAppUrl(shell, 'x-tomarel://new?title=New')
  expect(entries()).toEqual(['old misc Old', ': misc New'])
})

test('links that come before there is a window wait for it; a start brings one', async () => {
  const args = ['x-tomarel://new?title=Started', 'x-tomarel://new?title=Second']
  const { entries } = await startLibrary(OLD, args, desktop => {
    desktop.answers.push('Allow', 'Allow')
    desktop.fire('openUrl', 'x-tomarel://new?title=Early')
  })
  expect(entries().map(entry => entry.split(' ')[2])).toEqual(['Old', 'Early', 'Started'])
})

test('a second start names one thing, a link or a library', async () => {
  const { desktop, entries, write, at } = await startLibrary(OLD)
  write('other.bib', OLD)
  const link = 'x-tomarel://new?title=New&file=other.bib'
  desktop.answers.push('Allow')
  desktop.fire('secondInstance', { args: ['--flag', link, 'other.bib'], cwd: at('') })
  await setImmediate()
  expect([entries(), desktop.windows()]).toMatchObject([['old misc Old', ': misc New'], [{ file: at('refs.bib') }]])
  desktop.fire('secondInstance', { args: ['gone.bib', 'other.bib', link], cwd: at('') })
  await setImmediate()
  expect(desktop.windows()).toMatchObject([{ file: at('refs.bib') }, { file: at('other.bib') }])
  expect(desktop.boxes).toHaveLength(1)
})
