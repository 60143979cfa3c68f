/*
 * Runs createBridge over a fake desktop layer: a mock takes the calls and a list holds the
 * subscriptions, so a test can look at what goes out and send notices in by name.
 */
import { expect, test, vi } from 'vitest'
import { createBridge, type DesktopBridge } from './bridge.ts'

function rawBridge() {
  const listeners: [string, (payload: unknown) => void][] = []
  const call = vi.fn(() => Promise.resolve({}))
  const desktop: DesktopBridge = {
    call,
    onNotice(name, listener) {
      const entry: (typeof listeners)[number] = [name, listener]
      listeners.push(entry)
      // The entry is looked up, not the listener, so the same function subscribed twice stays two
      // subscriptions.
      return () => void listeners.splice(listeners.indexOf(entry), 1)
    },
    pathForFile: file => Promise.resolve(`/dropped/${file.name}`),
  }
  const send = (name: string, payload?: unknown) =>
    [...listeners].filter(([of]) => of === name).forEach(([, listener]) => listener(payload))
  return { bridge: createBridge(desktop), call, send }
}

test('the page has a method for every operation and notice, and nothing else', () => {
  const { bridge } = rawBridge()
  // Methods written out by hand replace those of the same name made from the tables, so they don't
  // count twice. A new operation or notice changes the number.
  expect(Object.keys(bridge)).toHaveLength(81)
  expect(Object.isFrozen(bridge)).toBe(true)
})

test('requests go out as they are, except those that take a path or nothing', async () => {
  const { bridge, call } = rawBridge()
  await bridge.getItemDetail({ documentId: 'doc-1', itemId: 'i1' })
  await bridge.openDocument('/a/refs.bib')
  // The cast gets an argument past the types; the bridge drops it and sends an empty request.
  await (bridge.listEntryTypes as (extra: string) => Promise<unknown>)('x')
  expect(call.mock.calls).toEqual([
    ['getItemDetail', { documentId: 'doc-1', itemId: 'i1' }],
    ['openDocument', { path: '/a/refs.bib' }],
    ['listEntryTypes', {}],
  ])
})

test('every subscription hears its notice until it ends', () => {
  const { bridge, send } = rawBridge()
  const [first, second, preferences] = [vi.fn(), vi.fn(), vi.fn()]
  const end = bridge.onMenuCommand(first)
  bridge.onMenuCommand(second)
  bridge.onShowPreferences(preferences)
  send('menuCommand', 'save')
  end()
  send('menuCommand', 'print')
  // The null isn't passed on: the listener is called once without arguments, hence the one empty
  // list.
  send('showPreferences', null)
  expect(first.mock.calls).toEqual([['save']])
  expect(second.mock.calls).toEqual([['save'], ['print']])
  expect(preferences.mock.calls).toEqual([[]])
})
