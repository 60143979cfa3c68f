/*
 * Covers field values made of text, number and macro nodes, the tiers of `MacroResolver` that give
 * macros their meaning, and the `Emitter` that calls listeners. Values are built from nodes,
 * defined in a tier, then expanded or listed in the order in which they can be written. A tier
 * asks its parent for what it does not define itself, so the tests differ in which tier they
 * define in and which one they ask.
 */
import { describe, expect, test, vi } from 'vitest'
import {
  complexValue,
  complexValueToBibTeX,
  Emitter,
  type FieldValue,
  type MacroChange,
  macroNode,
  MacroResolver,
  normalizeValue,
  numberNode,
  stringNode,
  valuesEqual,
} from './values.ts'

const macro = (...names: string[]): FieldValue => complexValue(names.map(macroNode))

/**
 * The stack is handed out by its innermost tier, the document; its parent is the file's tier. The
 * months are found through both, but belong to neither.
 */
function fileTier() {
  const document = MacroResolver.createStandardStack()
  return { document, file: document.parent! }
}

describe('values', () => {
  test('a lone text or number becomes plain text, a lone macro stays', () => {
    expect(normalizeValue(complexValue([numberNode('12')]))).toBe('12')
    expect(normalizeValue(complexValue([stringNode('a {B}')]))).toBe('a {B}')
    expect(normalizeValue(macro('jan'))).toEqual(macro('jan'))
  })

  test('source', () => {
    expect(complexValueToBibTeX('a {B}')).toBe('{a {B}}')
    expect(complexValueToBibTeX(complexValue([stringNode('1~'), macroNode('Jan'), numberNode('7')]))).toBe(
      '{1~} # Jan # 7',
    )
  })

  test('a reference does not equal its own letters', () => {
    expect(valuesEqual(macro('jan'), 'jan')).toBe(false)
    // The second nodes have the same letters but differ in kind, and that alone makes the values
    // unequal.
    expect(valuesEqual(macro('a', 'b'), complexValue([macroNode('a'), stringNode('b')]))).toBe(false)
    expect(valuesEqual(macro('a', 'b'), macro('a', 'b'))).toBe(true)
    expect(valuesEqual(macro('a', 'b'), macro('a'))).toBe(false)
  })
})

describe('expanding', () => {
  test('the document tier hides what the file and the months define, also within definitions', () => {
    const { document, file } = fileTier()
    // Macros are found in any letter case, but one without a definition is left in the text as it
    // was spelled here.
    file.define('spring', complexValue([macroNode('MAR'), stringNode(' to '), macroNode('unKnown')]))
    expect(document.expand(macro('Spring'))).toBe('March to unKnown')
    file.define('mar', 'März')
    expect(document.resolve('spring')).toBe('März to unKnown')
    // Names inside `spring` are looked up from the tier that was asked, not from the one that
    // defines `spring`. The file therefore still answers with its own `mar`.
    document.define('mar', 'mars')
    expect(document.resolve('spring')).toBe('mars to unKnown')
    expect(file.resolve('spring')).toBe('März to unKnown')
    // `resolve` tells an undefined macro apart by undefined, where `expand` would give back the
    // name.
    expect(document.resolve('unknown')).toBeUndefined()
  })

  test('256 levels deep', () => {
    const tier = new MacroResolver()
    // Each macro stands for the next, so 256 replacements lead from `m1` to `m257`, whose name is
    // left although it has a definition.
    for (let i = 1; i <= 300; i++) tier.define(`m${i}`, macro(`m${i + 1}`))
    expect(tier.expand(macro('m1'))).toBe('m257')
  })

  test('a cycle ends at the name that closes it', () => {
    const tier = new MacroResolver()
    // `setAll` accepts the cycle that `define` refuses, so expanding has to end by itself: `a`
    // gives 1, `b` gives 2, and `A` is `a` again and stays a name.
    tier.setAll([
      ['a', complexValue([stringNode('1'), macroNode('b')])],
      ['b', complexValue([stringNode('2'), macroNode('A')])],
    ])
    expect(tier.expand(macro('a'))).toBe('12A')
    expect(tier.orderedLocalDefinitions().map(({ name }) => name)).toEqual(['b', 'a'])
  })

  test.each(['x', ''])('definitions that double each other end, from "%s"', start => {
    const tier = new MacroResolver()
    tier.define('m0', start)
    // Each step doubles the text, so `m60` would hold 2^60 copies of the start. With an empty
    // start the length stays 0, and a limit on length alone would never end the work. `m10` needs
    // 1024 copies and must come out whole.
    for (let i = 1; i <= 60; i++) tier.define(`m${i}`, macro(`m${i - 1}`, `m${i - 1}`))
    expect(tier.expand(macro('m60')).length).toBeLessThan(2_000_000)
    expect(tier.expand(macro('m10'))).toBe(start.repeat(1024))
  })
})

describe('defining', () => {
  test('a macro within its own definition is refused', () => {
    const { file } = fileTier()
    expect(() => file.define('Jan', macro('jan'))).toThrow('Defining macro "Jan" would create a cycle')
    file.define('a', macro('b'))
    file.define('b', macro('c'))
    // `c` would lead through `A` and `b` back to `c`. The refused definition leaves nothing
    // behind, as the names below show.
    expect(() => file.define('c', macro('x', 'A'))).toThrow('cycle')
    expect(file.localMacroNames()).toEqual(['a', 'b'])
  })

  test('changes are counted and announced', () => {
    const { file } = fileTier()
    const changes: Partial<MacroChange>[] = []
    const stop = file.subscribe(({ resolver, ...change }) => {
      expect(resolver).toBe(file)
      changes.push(change)
    })
    file.define('acm', 'A')
    file.define('b', 'B')
    // The same value under another spelling still counts as a change and is announced.
    file.define('ACM', 'A')
    // The file's tier does not hold `jan` itself, so nothing is removed or announced: six calls
    // make five changes.
    file.undefine('jan')
    file.rename('acm', 'ieee')
    file.undefine('B')
    expect(changes).toEqual([
      { type: 'add', macro: 'acm', newValue: 'A' },
      { type: 'add', macro: 'b', newValue: 'B' },
      { type: 'change', macro: 'ACM', oldValue: 'A', newValue: 'A' },
      { type: 'rename', oldMacro: 'acm', newMacro: 'ieee', oldValue: 'A', newValue: 'A' },
      { type: 'remove', macro: 'b', oldValue: 'B' },
    ])
    expect(file.modification).toBe(5)
    stop()
    file.define('late', '')
    expect(changes).toHaveLength(5)
    expect(() => file.rename('late', 'IEEE')).toThrow('Macro "IEEE" already exists')
    expect(() => file.rename('none', 'x')).toThrow('Macro "none" is not defined')
    // The new name differs from the old one in letter case only, so it does not collide with
    // itself, unlike `IEEE` with `ieee` above.
    file.rename('late', 'Late')
    expect(file.localMacroNames()).toEqual(['ieee', 'Late'])
  })

  test('each macro comes after those that it uses, else by name', () => {
    const { file } = fileTier()
    file.define('c', macro('a', 'b'))
    file.define('b', 'B')
    // By name `A` would come first, but it uses `b`. `jan` is not defined in this tier and so adds
    // nothing to the list.
    file.define('A', macro('b', 'jan'))
    expect(file.orderedLocalDefinitions().map(({ name }) => name)).toEqual(['b', 'A', 'c'])
  })

  test('a chain of 50,000 macros can still be written', () => {
    const tier = new MacroResolver()
    // `m0` needs `m1` and so on down to `m49999`, which must come first. A walk with one nested
    // call for each macro could overflow the call stack here.
    tier.setAll(Array.from({ length: 50_000 }, (_, i) => [`m${i}`, macro(`m${i + 1}`)] as const))
    expect(tier.orderedLocalDefinitions()[0]?.name).toBe('m49999')
  })
})

test('a listener that fails does not keep the event from the others', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const emitter = new Emitter<number>()
  const heard: string[] = []
  const late = (event: number) => heard.push(`late ${event}`)
  const stop = emitter.subscribe(event => {
    heard.push(`first ${event}`)
    // Changes made while event 1 is going out count from event 2 on: `last` still hears 1, and
    // `late` does not.
    emitter.subscribe(late)
    // `last` is declared further down, which works because this listener first runs in `emit(1)`.
    emitter.unsubscribe(last)
    throw new Error('no')
  })
  const last = (event: number) => heard.push(`last ${event}`)
  emitter.subscribe(last)
  emitter.emit(1)
  expect(heard).toEqual(['first 1', 'last 1'])
  stop()
  emitter.emit(2)
  expect(heard).toEqual(['first 1', 'last 1', 'late 2'])
  // The error is reported once on the console and does not reach the caller of `emit`.
  expect(error).toHaveBeenCalledTimes(1)
  error.mockRestore()
})
