/*
 * Exercises the group commands of a document on libraries parsed from short BibTeX texts. Tests
 * build a state with `open`, send commands through `run` and often read the outcome back with
 * `tree`. The commands share one mutable state, so their order matters: ids such as `g#0#0` and
 * `fld-1` follow from what was created before. Where the tree can't show a difference, the stored
 * groups, the folders or the dirty flag are compared instead.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { parse } from '#core/bibtex/read.ts'
import type { GroupCommand } from '#core/shared/contract.ts'
import { readFolders } from './folders.ts'
import { groupMembers } from './groupMembers.ts'
import { folderExportPlan, groupConditions, groupEdit, listGroups, resolveParsedGroup } from './groups.ts'
import { serializeDocument } from './saving.ts'
import { createState, removeItems } from './state.ts'
import type { DocumentState } from './state.ts'
import { undo, undoState } from './undo.ts'

const open = (text = '@misc{a1, title = {X}} @misc{b2, title = {Y}}', path = '') =>
  createState(parse(text), 'doc-1', path)

/**
 * Each command is an undo step of its own. The ids come back in the order of the commands,
 * undefined where nothing was changed or the changed thing is gone.
 */
function run(state: DocumentState, ...commands: GroupCommand[]) {
  return commands.map(command => groupEdit(state, command).groupId)
}

/** Each node below the library as `parent/name count`. */
function tree(state: DocumentState): string[] {
  const { groups } = listGroups(state)
  const nameOf = (id?: string) => (id ? `${groups.find(group => group.id === id)?.name}/` : '')
  return groups.slice(1).map(({ name, count, parentId }) => `${nameOf(parentId)}${name} ${count}`)
}

const createStatic = (name: string, ...citeKeys: string[]): GroupCommand => ({ kind: 'createStatic', name, citeKeys })
const createFolder = (name: string, parentId?: string): GroupCommand => ({
  kind: 'createFolder',
  name,
  ...(parentId && { parentId }),
})
const place = (groupId: string, folderId?: string): GroupCommand => ({
  kind: 'setGroupFolder',
  groupId,
  ...(folderId && { folderId }),
})

test('groups and folders are made, saved and undone', () => {
  const state = open()
  expect(listGroups(state).groups).toEqual([{ id: 'doc-1:library', kind: 'library', name: 'Library', count: 2 }])
  const conditions = [{ key: 'Title', comparison: 4, value: 'y' }]
  // The keys of One are trimmed, blanks dropped and duplicates merged, which stores `A1,gone`. It
  // counts 1: `A1` finds a1 despite its case, and `gone` has no entry.
  const ids = run(
    state,
    createStatic('One', 'A1', ' A1 ', '', 'gone'),
    { kind: 'createSmart', name: 'Üb{er} @', conjunction: 0, conditions },
    createStatic('Two'),
    createFolder('F'),
    createFolder('Inner', 'fld-1'),
    place('g#0#0', 'fld-2'),
  )
  // Static groups share record 0, so Two becomes `g#0#1` although the smart group in record 1 was
  // made before it.
  expect(ids).toEqual(['g#0#0', 'g#1#0', 'g#0#1', 'fld-1', 'fld-2', 'g#0#0'])
  const expected = ['F 0', 'F/Inner 1', 'Inner/One 1', 'Two 0', 'Üb{er} @ 1']
  expect(tree(state)).toEqual(expected)
  expect(tree(open(serializeDocument(state)))).toEqual(expected)
  expect(groupMembers(state, resolveParsedGroup(state, 'g#1#0')!).map(item => item.citeKey)).toEqual(['b2'])

  expect(undoState(state).undoLabel).toBe('Edit')
  // Takes back only the last of the seven commands, so One leaves Inner and stands at the top,
  // after the folders.
  undo(state)
  expect(tree(state)).toEqual(['F 0', 'F/Inner 0', 'One 1', 'Two 0', 'Üb{er} @ 1'])
})

test('a smart group notices changes of its entries', () => {
  const state = open()
  const conditions = [{ key: 'Title', comparison: 4, value: 'x' }]
  run(state, { kind: 'createSmart', name: 'S', conjunction: 0, conditions })
  expect(tree(state)).toEqual(['S 1'])
  state.library.items[1]!.setField('Title', 'X')
  expect(tree(state)).toEqual(['S 2'])
})

test('the groups of authors and keywords notice what changes them', () => {
  const state = open('@misc{a, author = {Zed}, keywords = {red}} @misc{b}')
  const [a, b] = state.library.items
  // The steps build on each other. The third gives b the same author, so Zed keeps one entry once
  // a is removed, while the keyword groups vanish with their last member.
  const steps: [change: () => void, groups: string[]][] = [
    [() => a!.setField('Title', 'X'), ['Authors 1', 'Authors/Zed 1', 'Keywords 1', 'Keywords/red 1']],
    [() => a!.setField('Keywords', 'Red'), ['Authors 1', 'Authors/Zed 1', 'Keywords 1', 'Keywords/Red 1']],
    [() => b!.setField('Author', 'Zed'), ['Authors 2', 'Authors/Zed 2', 'Keywords 1', 'Keywords/Red 1']],
    [() => removeItems(state, [a!]), ['Authors 1', 'Authors/Zed 1']],
  ]
  for (const [change, groups] of steps) {
    change()
    expect(tree(state)).toEqual(groups)
  }
})

test('members are added and removed by their exact key', () => {
  const state = open()
  const change = (add: boolean, ...citeKeys: string[]): GroupCommand => {
    return { kind: 'setMembers', groupId: 'g#0#0', citeKeys, add }
  }
  // The keys go from `a1` to `a1,b2` and back. Removing `A1` does nothing, because its case
  // differs from the stored key.
  run(state, createStatic('G', 'a1'), change(true, 'b2', 'a1'), change(false, 'A1', 'b2'))
  expect(state.library.groups).toEqual([{ kind: 'static', data: [{ 'group name': 'G', keys: 'a1' }] }])
})

test('groups keep their folder when renamed and leave it when deleted, but for a namesake', () => {
  const state = open()
  // Folders refer to groups by name and ignore case, so F lists only `A` but holds both A and a.
  run(state, createFolder('F'), createStatic('A'), createStatic('a'), createStatic('B'), place('g#0#0', 'fld-1'))
  const placed = () => readFolders(state.library)[0]?.groups
  // A still answers to the old name, so C is added beside it instead of taking its place.
  run(state, { kind: 'rename', groupId: 'g#0#1', name: 'C' })
  expect(placed()).toEqual(['A', 'C'])
  run(state, { kind: 'rename', groupId: 'g#0#0', name: 'D' })
  expect(placed()).toEqual(['D', 'C'])
  run(state, { kind: 'delete', groupId: 'g#0#0' })
  expect(placed()).toEqual(['C'])
  expect(tree(state)).toEqual(['F 1', 'F/C 0', 'B 0'])
  // A deletion shifts the later ids down, so the same id means C first and then B. The emptied
  // record goes too.
  run(state, { kind: 'delete', groupId: 'g#0#0' }, { kind: 'delete', groupId: 'g#0#0' })
  expect(state.library.groups).toEqual([])
  run(state, { kind: 'deleteFolder', folderId: 'fld-1' })
  expect(state.library.preambles).toEqual([])
})

test('what leaves the groups as they are leaves nothing to save', () => {
  const state = open()
  run(state, createFolder('F'), createStatic('G', 'a1'))
  state.dirty = false
  const members: GroupCommand = { kind: 'setMembers', groupId: 'g#0#0', citeKeys: ['a1'], add: true }
  // These write what is already there: F has no parent, G no folder, and a1 is a member. A command
  // that ran without changing the document must not mark it dirty.
  run(state, { kind: 'moveFolder', folderId: 'fld-1' }, place('g#0#0'), members)
  expect(state.dirty).toBe(false)
  run(state, place('g#0#0', 'fld-1'))
  expect(state.dirty).toBe(true)
})

test('folders never come to lie in themselves', () => {
  const state = open()
  run(state, createFolder('A'), createFolder('B', 'fld-1'), createFolder('C', 'fld-2'), createStatic('G'))
  run(state, place('g#0#0', 'fld-2'))
  state.dirty = false
  expect(groupEdit(state, { kind: 'moveFolder', folderId: 'fld-1', parentId: 'fld-3' })).toEqual({ dirty: false })
  // C moves up to A, the parent of B, whereas G goes to the top and not into A.
  expect(groupEdit(state, { kind: 'deleteFolder', folderId: 'fld-2' })).toEqual({ dirty: true })
  expect(tree(state)).toEqual(['A 0', 'A/C 0', 'G 0'])
  run(state, { kind: 'moveFolder', folderId: 'fld-3' })
  expect(tree(state)).toEqual(['A 0', 'C 0', 'G 0'])
})

test('the editor of a smart group gets its conditions and changes only what was edited', () => {
  const stored = [
    { key: 'Date-Added', comparison: 0, value: '' },
    { key: 'Title', comparison: 3, value: 'x' },
  ]
  const state = open()
  run(state, { kind: 'createSmart', name: 'S', conjunction: 1, conditions: stored })
  const shown = groupConditions(state, 'g#0#0')
  expect(shown).toEqual({ name: 'S', conjunction: 1, conditions: [{ ...stored[0], comparison: 2 }, stored[1]] })

  const before = JSON.stringify(state.library.groups)
  // The shown comparison 2 is matched with the stored condition it came from, so the stored 0
  // survives the round trip.
  run(state, { kind: 'editSmart', groupId: 'g#0#0', ...shown })
  expect(JSON.stringify(state.library.groups)).toBe(before)
  run(state, { kind: 'editSmart', groupId: 'g#0#0', ...shown, conditions: [{ ...stored[1]!, value: 'y' }] })
  expect(groupConditions(state, 'g#0#0').conditions).toEqual([{ ...stored[1], value: 'y' }])
})

test('commands say which group they miss', () => {
  const state = open()
  run(state, createStatic('G'))
  const edit = { name: '', conjunction: 0, conditions: [] } as const
  expect(() => run(state, { kind: 'rename', groupId: 'g#0#7', name: '' })).toThrow('Unknown group: g#0#7')
  // `x` doesn't have the form of a group id, so no record is found and the check of its kind
  // fails.
  expect(() => run(state, { kind: 'setMembers', groupId: 'x', citeKeys: [], add: true })).toThrow('Not a static group')
  expect(() => run(state, { kind: 'editSmart', groupId: 'g#0#0', ...edit, conditions: [] })).toThrow(
    'Not a smart group',
  )
  expect(() => groupConditions(state, 'g#0#0')).toThrow('Not a smart group')
})

test('a folder is exported as folders of files, inside the chosen one', () => {
  const folder = mkdtempSync(join(tmpdir(), 'groups-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'my paper.pdf'), '')
  const url = `file://${folder}/my%20paper.pdf`
  // a1 and b2 reach the same file, one by a URL with an encoded space, the other by a path
  // relative to the library; the file of c3 doesn't exist.
  const state = open(
    `@misc{a1, local-url = {${url}}} @misc{b2, file = {my paper.pdf}} @misc{c3, file = {gone.pdf}}`,
    join(folder, 'a.bib'),
  )
  run(
    state,
    createFolder('..'),
    createFolder(' ', 'fld-1'),
    createStatic('a/b', 'a1', 'b2', 'c3'),
    place('g#0#0', 'fld-2'),
    createStatic('A/B'),
  )
  const paper = join(folder, 'my paper.pdf')
  // `..` becomes `__`, a blank name `untitled`, and the slash an underscore, so the path stays
  // inside the chosen folder. The paper is listed once per entry, and the empty namesake `A/B`
  // adds nothing.
  expect(folderExportPlan(state, 'fld-1')).toEqual([{ dir: '__/untitled/a_b', files: [paper, paper] }])

  // X and Y are each other's parent. The walk ends because a folder already visited gives no more
  // steps when Y leads back to X.
  const loop = [
    { id: 'x', name: 'X', parentId: 'y', groups: ['G'] },
    { id: 'y', name: 'Y', parentId: 'x', groups: [] },
  ]
  const payload = Buffer.from(JSON.stringify(loop)).toString('base64')
  const damaged = open(`@comment{Tomarel-Kestrel Folders{${payload}}}`)
  expect(folderExportPlan(damaged, 'x')).toEqual([{ dir: 'X/G', files: [] }])
  // Y would inherit the parent of X, which is Y itself, so it moves to the top instead.
  run(damaged, { kind: 'deleteFolder', folderId: 'x' })
  expect(tree(damaged)).toEqual(['Y 0'])
})
