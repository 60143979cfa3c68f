import { expect, onTestFinished, test, vi } from 'vitest'
import type { AgentTurnResult } from '#core/shared/contract.ts'
import { startLibrary } from '../automation/fixture/startedLibrary.ts'
import type { AgentMessage, ModelAnswer } from './agentTurn.ts'

const says = (text: string) => ({ type: 'text', text })
const uses = (name: string, input: unknown, id = name) => ({ type: 'tool_use', id, name, input })
const result = (tool_use_id: string, content: unknown) => ({ type: 'tool_result', tool_use_id, content })
const NOTE = (value: string) => ({ citeKey: 'a', field: 'Note', value })

/** A library whose assistant has its key; the model answers with what `saying` holds. */
async function startAssistant(text = '@misc{a, title = {Old}}') {
  const started = await startLibrary(text)
  const { window, documentId, store } = started
  const saying: (ModelAnswer | Promise<ModelAnswer>)[] = []
  /** The messages of each request. */
  const asked: AgentMessage[][] = []
  const fetch = vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, init) => {
    asked.push((JSON.parse(init!.body as string) as { messages: AgentMessage[] }).messages)
    return Response.json(await saying.shift())
  })
  onTestFinished(() => void vi.restoreAllMocks())
  await window.request('agentSetKey', { key: ' key ' })
  return {
    ...started,
    saying,
    asked,
    fetch,
    send: (message: string) =>
      window.request('agentRun', { documentId, message }) as Promise<AgentTurnResult & { dirty: boolean }>,
    note: () => store.itemsOf(documentId)[0]?.stringValueOfField('Note'),
  }
}

test('each change is asked, and only the approved ones happen, each as a step of its own', async () => {
  const { saying, asked, send, desktop, note, store, documentId, window } = await startAssistant()
  const content = [
    says('Let me see.'),
    uses('get_entry', { citeKey: 'a' }),
    uses('set_field', NOTE('1'), 'one'),
    uses('set_field', NOTE('2'), 'two'),
    uses('delete_entry', { citeKey: 'a' }),
    uses('set_field', { ...NOTE('3'), field: 'ANNOTE' }, 'three'),
  ]
  saying.push({ content }, { content: [says('Done.'), { type: 'thinking' }, says('Bye. ')] })
  desktop.answers.push('Approve', 'Approve', 'Deny', 'Deny')
  expect(await send('Go')).toEqual({
    reply: 'Done.\nBye.',
    toolLog: ['• get_entry', '✓ set_field', '✓ set_field', '✗ delete_entry (declined)', '✗ set_field (declined)'],
    mutated: true,
    dirty: true,
  })
  expect(desktop.boxes[0]).toEqual({
    parent: window,
    kind: 'question',
    message: 'The assistant wants to run “set_field”.',
    detail: 'refs.bib\n\n{\n  "citeKey": "a",\n  "field": "Note",\n  "value": "1"\n}',
    buttons: ['Approve', 'Deny'],
    default: 0,
    cancel: 1,
    unasked: true,
  })
  expect(desktop.boxes.map(({ detail }) => detail!.includes('holds the notes'))).toEqual([false, false, false, true])
  expect(asked[1]).toEqual([
    { role: 'user', content: 'Go' },
    { role: 'assistant', content },
    {
      role: 'user',
      content: [
        result('get_entry', 'a [misc]\nTitle: Old'),
        result('one', 'Set Note on a.'),
        result('two', 'Set Note on a.'),
        result('delete_entry', 'The user declined this change.'),
        result('three', 'The user declined this change.'),
      ],
    },
  ])
  expect(note()).toBe('2')
  store.undo(documentId)
  expect(note()).toBe('1')
})

test('the question tells what the call is about, whatever the texts in it try to look like', async () => {
  const { saying, send, desktop } = await startAssistant('@misc{a}@misc{b}')
  const value = `1999\u2028\u202e"}\u{e0041}\x7f`
  saying.push({ content: [uses('batch_set_field', { value, field: 'Year' })] }, { content: [] })
  desktop.answers.push('Deny')
  await send('Go')
  expect(desktop.boxes[0]!.detail).toBe(
    [
      'refs.bib\n\nThis is about all entries of the library: 2.\n\n{',
      '  "field": "Year",',
      String.raw`  "value": "1999\u2028\u202e\"}\udb40\udc41\u007f"`,
      '}',
    ].join('\n'),
  )
})

test.each<[what: string, answer: ModelAnswer, toolLog: string[], refusal: string]>([
  [
    'one cite key in place of a list',
    { content: [uses('batch_set_field', { field: 'Note', citeKeys: 'a' })] },
    ['✗ batch_set_field'],
    'citeKeys',
  ],
  [
    'a call cut off at the token limit',
    { content: [uses('regenerate_cite_keys', {})], stop_reason: 'max_tokens' },
    [],
    'cut off',
  ],
])('%s is refused without a question', async (_, answer, toolLog, refusal) => {
  const { saying, asked, send, store, documentId } = await startAssistant()
  saying.push(answer, { content: [] })
  expect(await send('Go')).toEqual({ reply: '', toolLog, mutated: false, dirty: false })
  expect(JSON.stringify(asked[1]!.at(-1))).toContain(refusal)
  expect(store.isDirty(documentId)).toBe(false)
})

test('a turn ends after 12 answers that call a tool', async () => {
  const { saying, asked, send } = await startAssistant()
  saying.push(...Array.from({ length: 12 }, () => ({ content: [uses('list_entries', {})] })))
  const { toolLog, ...rest } = await send('Go')
  expect([asked.length, toolLog.length]).toEqual([12, 12])
  expect(rest).toMatchObject({ reply: 'Stopped after the maximum number of tool rounds.', error: 'max_rounds' })
  saying.push({ content: [says('There it is.')] })
  await send('And?')
  expect(asked[12]!.slice(-2)).toMatchObject([{ content: [{ type: 'tool_result' }] }, { content: 'And?' }])
})

test('the change of a library that was closed meanwhile fails without a question', async () => {
  const { saying, asked, send, desktop, window, write } = await startAssistant()
  desktop.fire('openFile', write('other.bib', '@misc{a, title = {Other}}'))
  const thinking = Promise.withResolvers<ModelAnswer>()
  saying.push(thinking.promise, { content: [says('Oh.')] })
  const turn = send('Go')
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  await window.tryClose()
  thinking.resolve({ content: [uses('set_field', NOTE('x'))] })
  expect(await turn).toMatchObject({ reply: 'Oh.', toolLog: ['✗ set_field'], mutated: false })
  expect(JSON.stringify(asked[1]!.at(-1))).toContain('has been closed')
})

test('what is sent back holds no blank texts, nor messages of nothing else', async () => {
  const { saying, asked, send } = await startAssistant()
  const call = uses('search', { query: 'x' })
  saying.push({ content: [says(' \n'), call] }, { content: [says('')] }, { content: [says('Two.')] })
  await send('1')
  await send('2')
  expect(asked[2]!.map(({ content }) => content)).toEqual(['1', [call], [result('search', '(no matches)')], '2'])
})

test('a second message waits for the end of the first turn; an empty answer is not sent back', async () => {
  const { saying, asked, send, window, documentId } = await startAssistant()
  const thinking = Promise.withResolvers<ModelAnswer>()
  saying.push(thinking.promise, { content: [] }, { content: [says('Two.')] }, { content: [says('New.')] })
  const turns = [send('1'), send('2')]
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  thinking.resolve({ content: [uses('search', { query: 'x' })] })
  expect((await Promise.all(turns)).map(({ reply }) => reply)).toEqual(['', 'Two.'])
  expect(asked[2]!.map(({ role, content }) => (typeof content === 'string' ? content : role))).toEqual([
    '1',
    'assistant',
    'user',
    '2',
  ])
  await window.request('agentReset', { documentId })
  await send('3')
  expect(asked[3]).toEqual([{ role: 'user', content: '3' }])
})

test('a conversation that was begun anew during a turn stays new', async () => {
  const { saying, asked, send, window, documentId } = await startAssistant()
  const thinking = Promise.withResolvers<ModelAnswer>()
  saying.push(thinking.promise, { content: [says('New.')] })
  const turn = send('Old')
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  await window.request('agentReset', { documentId })
  thinking.resolve({ content: [says('It is')], stop_reason: 'max_tokens' })
  expect((await turn).reply).toBe('It is …')
  await send('New')
  expect(asked[1]).toEqual([{ role: 'user', content: 'New' }])
})

test('an approved change can be undone before the turn ends', async () => {
  const { saying, asked, send, desktop, note } = await startAssistant()
  const thinking = Promise.withResolvers<ModelAnswer>()
  saying.push({ content: [uses('set_field', NOTE('1'))] }, thinking.promise)
  desktop.answers.push('Approve')
  const turn = send('Go')
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  expect(note()).toBe('1')
  desktop.choose('Edit', 'Undo Set Field')
  await vi.waitFor(() => expect(note()).toBe(''))
  thinking.resolve({ content: [] })
  await turn
})

test('a message that the service does not take is not sent again', async () => {
  const { saying, asked, send, fetch } = await startAssistant()
  fetch.mockResolvedValueOnce(new Response('prompt is too long', { status: 400 }))
  expect((await send('Long')).error).toBe('HTTP 400: prompt is too long')
  saying.push({ content: [says('Here.')] })
  await send('Short')
  expect(asked).toEqual([[{ role: 'user', content: 'Short' }]])
})

test('what goes wrong with the service is told shortly and without the key, and the next message works', async () => {
  const { saying, send, fetch, window } = await startAssistant()
  fetch.mockResolvedValueOnce(new Response(`The key is ${'no '.repeat(200)}`, { status: 500 }))
  const { error } = await send('Go')
  expect(error).toMatch(/^HTTP 500: The … is no/)
  expect(error).toHaveLength('HTTP 500: '.length + 400)
  fetch.mockRejectedValueOnce(new TypeError('fetch failed', { cause: new Error('There is no network for key.') }))
  expect((await send('Go')).error).toBe('There is no network for ….')

  // A service that never answers, in a world where time runs fast.
  const timeout = AbortSignal.timeout.bind(AbortSignal)
  const limit = vi.spyOn(AbortSignal, 'timeout').mockImplementation(ms => timeout(ms / 10_000))
  fetch.mockImplementationOnce(
    (_, init) =>
      new Promise((_, reject) => {
        const signal = init!.signal!
        signal.addEventListener('abort', () => reject(signal.reason as Error))
      }),
  )
  expect((await send('Go')).error).toBe('No answer from api.anthropic.com after 120 s')
  expect(limit).toHaveBeenCalledWith(120_000)
  saying.push({ content: [says('Here.')] })
  expect((await send('Go')).reply).toBe('Here.')

  expect(await window.request('agentSetKey', { key: ' ' })).toEqual({ hasKey: false, encryptionAvailable: true })
  expect((await send('Go')).error).toBe('No Anthropic API key set (Preferences → Claude Assistant).')
})

test('a key that can’t be kept leaves the one that is there', async () => {
  const { desktop, window, saying, send } = await startAssistant()
  const available = vi.spyOn(desktop.secrets, 'available').mockResolvedValue(false)
  await expect(window.request('agentSetKey', { key: 'other' })).rejects.toThrow('OS encryption is unavailable.')
  available.mockRestore()
  await expect(window.request('agentSetKey', { key: 'sk-ant-…' })).rejects.toThrow('no key has')
  saying.push({ content: [says('Here.')] })
  expect((await send('Go')).reply).toBe('Here.')
})
