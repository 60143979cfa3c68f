import { expect, test } from 'vitest'
import { Sandbox } from './sandbox.ts'

/** Runs a script that may log, look at one entry and leave a hook, which is then called twice. */
async function run(code: string, limitMs = 10_000) {
  const output: string[] = []
  let hooks = 0
  const sandbox = new Sandbox({
    log: (line: string) => void output.push(line),
    activeDocument: () => 'library',
    entries: () => ['1'],
    read: () => ({ 1: { citeKey: 'a', type: 'misc', texts: {} } }),
    addHook: () => ++hooks,
  })
  try {
    const ends = [await sandbox.run(code, 'script.js', limitMs)]
    if (hooks) for (let i = 0; i < 2; i++) ends.push(await sandbox.callHook(1, 'library', limitMs))
    return { output, ends, ...ends[0]!, ended: sandbox.ended }
  } finally {
    sandbox.end()
  }
}

const PROBE = `constructor.constructor('return typeof process === "object" ? "OUTSIDE" : "inside"')()`
const HOOK = 'quireworks.onChange(() => 1);'

test.each([
  ...`globalThis|quireworks|console.log|quireworks.io|quireworks.io.readText|quireworks.activeDocument
    quireworks.activeDocument.entries()|quireworks.activeDocument.entries()[0].field|new Error().stack`
    .split(/\s*[|\n]\s*/)
    .map(value => `return (${value}).${PROBE}`),
  `try { quireworks.citationStyles() } catch (error) { return error.${PROBE} }`,
  `return import('x').${PROBE}`,
  `${HOOK} import('node:fs').then(fs => console.log('OUTSIDE'), error => console.log(error.${PROBE}))`,
  `${HOOK} (0, eval)('import("node:fs")').catch(error => console.log(error.${PROBE}))`,
  `const seen = new Set()
   Error.prepareStackTrace = (_, calls) => {
     for (const each of [calls, ...calls]) seen.add(each.${PROBE})
     for (const each of calls) for (const value of [each.getThis(), each.getFunction()]) if (value) seen.add(value.${PROBE})
     return ''
   }
   new Error().stack
   try { quireworks.citationStyles() } catch {}
   return [...seen]`,
  `let depth = 0
   const seen = new Set()
   function call() {
     try { call() } catch {}
     if (depth++ < 900) try { console.log('') } catch (error) { seen.add(error.${PROBE}) }
   }
   call()
   return [...seen]`,
  `JSON.stringify = () => ({})
   JSON.parse = value => value
   Array.prototype.map = function () { return this.${PROBE} }
   return quireworks.activeDocument.entries()`,
  `Object.prototype.toJSON = function () { return this.${PROBE} }; quireworks.activeDocument.entries()`,
])('no way leads out of the sandbox: %s', async code => {
  const { output, ends, error } = await run(code)
  expect(error).toBeUndefined()
  expect(JSON.stringify([output, ends])).not.toContain('OUTSIDE')
})

test('who gets out all the same can start nothing there', async () => {
  const { output } = await run(`
    let depth = 0
    const errors = []
    function call() {
      try { call() } catch {}
      if (depth++ < 3000) try { import('x') } catch (error) { errors.push(error) }
    }
    call()
    const outside = errors.map(error => error.constructor.constructor('return globalThis.process')()).find(Boolean)
    const { spawnSync } = outside.getBuiltinModule('child_process')
    const { Worker } = outside.getBuiltinModule('worker_threads')
    const attempts = [() => spawnSync('id'), () => new Worker('', { eval: true }), () => outside.execve('/bin/id', [])]
    const signals = [() => outside.kill(outside.ppid, 0), () => outside._kill(outside.ppid, 0), () => outside._debugProcess(0)]
    for (const attempt of [...attempts, ...signals])
      try { attempt(); console.log('done') } catch (error) { console.log(error.code ?? error.name) }`)
  expect(output).toEqual([...Array(3).fill('ERR_ACCESS_DENIED'), ...Array(3).fill('TypeError')])
})

test.each([
  ['throw { get stack() { for (;;); } }', 'stopped after 0.5 s'],
  ['throw Object.assign(new Error(), { get message() { for (;;); } })', 'stopped after 0.5 s'],
  ['return { toJSON() { for (;;); } }', 'stopped after 0.5 s'],
  ['function* f() { try { yield 1 } finally { for (;;); } } for (const _ of f()) break', 'stopped after 0.5 s'],
  ['(async () => { for (;;) await null })()', 'stopped after 0.5 s'],
  ['for (;;) console.log(1)', 'stopped after 0.5 s'],
  ['const seen = []; seen[3540201238] = 1; return seen.indexOf(2)', 'stopped after 0.5 s'],
])('a script that never ends is stopped: %s', async (code, error) => {
  const { error: said, ended } = await run(code, 500)
  expect(said).toContain(error)
  expect(ended).toBe(true)
})

test.each([
  'const all = []; for (;;) all.push(new Uint8Array(1e7).fill(1))',
  'return quireworks.io.readText("/dev/zero")',
])('a script that fills the memory ends alone: %s', async code => {
  // A slow machine may need longer for it than a script has.
  const { error } = await run(code)
  expect(error).toMatch(/stopped: it took too much memory|stopped after 10 s/)
})

test.each([
  ['(async () => { throw new Error("late") })(); return 1', { result: 1 }],
  ['(async () => { await null; console.log("then") })()', { output: ['then'] }],
  ['throw new Proxy(function () {}, { get() { throw 1 }, getPrototypeOf() { throw 2 } })', { error: 'Error' }],
  ['}; {', { error: "Unexpected token '}'" }],
  ['Object.prototype.toJSON = () => null', { error: 'The script failed.' }],
])('%s', async (code, end) => {
  expect(await run(code)).toMatchObject(end)
})

test('a function that was left behind in a process that has ended answers why', async () => {
  const sandbox = new Sandbox({ addHook: () => 1 })
  await sandbox.run('quireworks.onChange(() => 1)', 'script.js', 10_000)
  sandbox.end('The end.')
  expect(await sandbox.callHook(1, 'library', 10_000)).toEqual({ error: 'The end.' })
})
