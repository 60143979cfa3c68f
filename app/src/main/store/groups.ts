/**
 * The groups sidebar of a document: its tree, and the commands that change it. Who is in a group: groupMembers.ts.
 *
 * Stored groups have no id of their own. `g#1#0` is the first group of the library's second group record, which holds
 * until a group is deleted or a step is undone.
 */
import { existsSync } from 'node:fs'
import { StringComparison } from '#core/groups/conditions.ts'
import {
  buildGroupFromDict,
  conditionsOfDict,
  conjunctionOfDict,
  dictsOf,
  keysOfDict,
  nameOfDict,
} from '#core/groups/groups.ts'
import type { Group } from '#core/groups/groups.ts'
import { plistInteger } from '#core/bibtex/plist.ts'
import type { GroupDict, GroupKind, GroupRecord } from '#core/bibtex/plist.ts'
import type {
  ConditionSpec,
  FolderRecord,
  GroupCommand,
  GroupEditOutcome,
  GroupNode,
  SmartGroupDefinition,
} from '#core/shared/contract.ts'
import { itemFilePaths } from './entryFiles.ts'
import {
  isSelfOrDescendant,
  listsGroup,
  nextFolderId,
  readFolders,
  sameName,
  takeOut,
  writeFolders,
} from './folders.ts'
import { categoriesOf, findMembers, groupMembers } from './groupMembers.ts'
import type { DocumentState } from './state.ts'
import { watchText } from './text.ts'
import { snapshot } from './undo.ts'

export function libraryGroupId(state: DocumentState): string {
  return `${state.documentId}:library`
}

/** Siblings stand in the order in which they are shown. */
export function listGroups(state: DocumentState): { groups: GroupNode[] } {
  const { items } = state.library
  const folders = readFolders(state.library)
  const library: GroupNode = { id: libraryGroupId(state), kind: 'library', name: 'Library', count: items.length }
  const folderNodes = folders.map(({ id, name, parentId, groups }): GroupNode => {
    return { id, kind: 'folder', name, count: groups.length, ...(parentId && { parentId }) }
  })
  const stored = parsedGroupNodes(state)
  const counts = stored.map(() => 0)
  findMembers(
    state,
    stored.map(({ group }) => group),
    i => counts[i]!++,
  )
  const storedNodes = stored.map(({ id, kind, name }, i): GroupNode => {
    const parentId = folders.findLast(folder => listsGroup(folder, name))?.id
    return { id, kind, name, count: counts[i]!, ...(parentId && { parentId }) }
  })
  return { groups: [library, ...folderNodes, ...storedNodes, ...categoriesOf(state).nodes] }
}

// Stored groups

export interface StoredGroup {
  id: string
  kind: GroupKind
  name: string
  /** None for a group of an address or a script. */
  group: Group | undefined
}

function parsedGroupNodes(state: DocumentState): StoredGroup[] {
  return state.library.groups.flatMap(({ kind, data }, recordIndex) =>
    dictsOf(data).map((dict, dictIndex) => ({
      id: storedGroupId(recordIndex, dictIndex),
      kind,
      name: nameOfDict(dict),
      group: buildGroupFromDict(kind, dict),
    })),
  )
}

function storedGroupId(recordIndex: number, dictIndex: number): string {
  return `g#${recordIndex}#${dictIndex}`
}

interface Place {
  record: GroupRecord
  recordIndex: number
  dictIndex: number
  dict: GroupDict
}

function resolveGroupDict(state: DocumentState, groupId: string): Place | undefined {
  const [, recordIndex, dictIndex] = (/^g#(\d+)#(\d+)$/.exec(groupId) ?? []).map(Number)
  const record = state.library.groups[recordIndex ?? NaN]
  const dict = dictsOf(record?.data)[dictIndex ?? NaN]
  return record && dict && { record, recordIndex: recordIndex!, dictIndex: dictIndex!, dict }
}

/** The stored group with this id, if it is one that has entries. */
export function resolveParsedGroup(state: DocumentState, groupId: string): Group | undefined {
  const place = resolveGroupDict(state, groupId)
  return place && buildGroupFromDict(place.record.kind, place.dict)
}

// Commands

/** Each command is an undo step. One that finds nothing to change leaves the document as it is. */
export function groupEdit(state: DocumentState, command: GroupCommand): GroupEditOutcome {
  snapshot(state)
  const hasChanged = watchText(state)
  const done = carryOut(state, command)
  if (hasChanged()) state.dirty = true
  return { dirty: state.dirty, ...done }
}

/** The id of what a command made or changed, if that is still there. */
type Done = Pick<GroupEditOutcome, 'groupId'>

/** Answers nothing when there was nothing to do. */
function carryOut(state: DocumentState, command: GroupCommand): Done | undefined {
  switch (command.kind) {
    case 'createStatic': {
      const keys = new Set(command.citeKeys?.map(key => key.trim()).filter(Boolean))
      return addGroup(state, 'static', { 'group name': command.name, keys: [...keys].join(',') })
    }
    case 'createSmart':
      return addGroup(state, 'smart', { 'group name': command.name, ...smartEntries(command) })
    case 'editSmart': {
      const { groupId, name } = command
      const { dict } = smartGroupAt(state, groupId)
      Object.assign(dict, smartEntries(command, dict))
      renameGroup(state, dict, name)
      return { groupId }
    }
    case 'rename': {
      const { groupId, name } = command
      const place = resolveGroupDict(state, groupId)
      if (!place) throw new Error(`Unknown group: ${groupId}`)
      renameGroup(state, place.dict, name)
      return { groupId }
    }
    case 'delete': {
      const place = resolveGroupDict(state, command.groupId)
      return place && deleteGroup(state, place)
    }
    case 'setMembers': {
      const { groupId, citeKeys, add } = command
      const place = resolveGroupDict(state, groupId)
      if (place?.record.kind !== 'static') throw new Error('Not a static group')
      const keys = new Set(keysOfDict(place.dict))
      for (const key of citeKeys) {
        if (add) keys.add(key)
        else keys.delete(key)
      }
      place.dict['keys'] = [...keys].join(',')
      return { groupId }
    }
    case 'createFolder': {
      const folders = readFolders(state.library)
      const groupId = nextFolderId(folders)
      const { name, parentId = null } = command
      writeFolders(state.library, [...folders, { id: groupId, name, parentId, groups: [] }])
      return { groupId }
    }
    case 'renameFolder':
      return changeFolder(state, command.folderId, folder => {
        folder.name = command.name
      })
    case 'moveFolder': {
      const { folderId, parentId = null } = command
      if (parentId !== null && isSelfOrDescendant(readFolders(state.library), folderId, parentId)) return undefined
      return changeFolder(state, folderId, folder => {
        folder.parentId = parentId
      })
    }
    case 'deleteFolder':
      return deleteFolder(state, command.folderId)
    case 'setGroupFolder': {
      const { groupId, folderId } = command
      const place = resolveGroupDict(state, groupId)
      if (!place) return undefined
      const name = nameOfDict(place.dict)
      const folders = readFolders(state.library)
      takeOut(folders, name)
      folders.find(folder => folder.id === folderId)?.groups.push(name)
      writeFolders(state.library, folders)
      return { groupId }
    }
    default:
      return undefined
  }
}

function addGroup(state: DocumentState, kind: 'static' | 'smart', dict: GroupDict): Done {
  const { recordIndex, dicts } = ensureGroupRecord(state, kind)
  dicts.push(dict)
  return { groupId: storedGroupId(recordIndex, dicts.length - 1) }
}

/** The record that takes new groups of a kind. One that holds a single group gets a list. */
function ensureGroupRecord(state: DocumentState, kind: GroupKind): { recordIndex: number; dicts: GroupDict[] } {
  const { groups } = state.library
  const found = groups.findIndex(({ kind: its, data }) => its === kind && (Array.isArray(data) || dictsOf(data).length))
  const recordIndex = found < 0 ? groups.length : found
  const dicts = dictsOf(groups[recordIndex]?.data)
  groups[recordIndex] = { kind, data: dicts }
  return { recordIndex, dicts }
}

/** Lists other cite keys in the place of each, in every static group. */
export function replaceMembers({ library }: DocumentState, newKeysOf: (key: string) => readonly string[]): void {
  for (const dict of library.groups.flatMap(({ kind, data }) => (kind === 'static' ? dictsOf(data) : []))) {
    const listed = keysOfDict(dict)
    const keys = listed.flatMap(newKeysOf)
    if (keys.length !== listed.length || keys.some((key, i) => key !== listed[i]))
      dict['keys'] = [...new Set(keys)].join(',')
  }
}

/** The group keeps its folder, and so does another one with its old name. */
function renameGroup(state: DocumentState, dict: GroupDict, name: string): void {
  const oldName = nameOfDict(dict)
  dict['group name'] = name
  const folders = readFolders(state.library)
  const holding = folders.filter(folder => listsGroup(folder, oldName))
  if (!holding.length || sameName(oldName, name)) return
  const namesake = hasGroupNamed(state, oldName)
  for (const folder of holding) {
    if (namesake) folder.groups.push(name)
    else folder.groups = folder.groups.map(group => (sameName(group, oldName) ? name : group))
  }
  writeFolders(state.library, folders)
}

function deleteGroup(state: DocumentState, { record, recordIndex, dictIndex, dict }: Place): Done {
  const dicts = dictsOf(record.data).toSpliced(dictIndex, 1)
  record.data = dicts
  if (!dicts.length) state.library.groups.splice(recordIndex, 1)
  const name = nameOfDict(dict)
  const folders = readFolders(state.library)
  if (folders.some(folder => listsGroup(folder, name)) && !hasGroupNamed(state, name)) {
    takeOut(folders, name)
    writeFolders(state.library, folders)
  }
  return {}
}

function hasGroupNamed(state: DocumentState, name: string): boolean {
  return state.library.groups.some(({ data }) => dictsOf(data).some(dict => sameName(nameOfDict(dict), name)))
}

function changeFolder(
  state: DocumentState,
  folderId: string,
  change: (folder: FolderRecord) => void,
): Done | undefined {
  const folders = readFolders(state.library)
  const named = folders.filter(folder => folder.id === folderId)
  if (!named.length) return undefined
  named.forEach(change)
  writeFolders(state.library, folders)
  return { groupId: folderId }
}

/** What the folder held moves out of it: folders to the folder around it, groups to the top. */
function deleteFolder(state: DocumentState, folderId: string): Done | undefined {
  const folders = readFolders(state.library)
  const deleted = folders.filter(folder => folder.id === folderId)
  const [first] = deleted
  if (!first) return undefined
  const staying = folders.filter(folder => folder.id !== folderId)
  for (const folder of staying) {
    // Damaged files hold folders that lie in each other.
    if (folder.parentId === folderId) folder.parentId = first.parentId === folder.id ? null : first.parentId
  }
  for (const name of deleted.flatMap(folder => folder.groups)) takeOut(staying, name)
  writeFolders(state.library, staying)
  return {}
}

// Smart groups

export function groupConditions(state: DocumentState, groupId: string): SmartGroupDefinition {
  const { dict } = smartGroupAt(state, groupId)
  return {
    name: nameOfDict(dict),
    conjunction: conjunctionOfDict(dict),
    conditions: conditionsOfDict(dict).map(shownCondition),
  }
}

function smartGroupAt(state: DocumentState, groupId: string): Place {
  const place = resolveGroupDict(state, groupId)
  if (place?.record.kind !== 'smart') throw new Error('Not a smart group')
  return place
}

/** The editor of smart groups has no name for the comparison 0 and shows it as "contains". */
function shownCondition(condition: ConditionSpec): ConditionSpec {
  return { ...condition, comparison: condition.comparison || StringComparison.Contain }
}

/**
 * The conditions of a group as the file stores them. One that comes back as it was shown stays as it was stored, so that
 * renaming a group made elsewhere doesn't turn its "added today" into another condition.
 */
function smartEntries({ conjunction, conditions }: SmartGroupDefinition, old: GroupDict = {}): GroupDict {
  const stored = conditionsOfDict(old).map((condition, i) => ({
    shown: shownCondition(condition),
    dict: dictsOf(old['conditions'])[i]!,
  }))
  return {
    conjunction: plistInteger(String(conjunction)),
    conditions: conditions.map(({ key, comparison, value }) => {
      const unchanged = stored.findIndex(
        ({ shown }) => shown.key === key && shown.comparison === comparison && shown.value === value,
      )
      const [kept] = unchanged < 0 ? [] : stored.splice(unchanged, 1)
      return kept?.dict ?? { key, value, comparison: plistInteger(String(comparison)), version: plistInteger('1') }
    }),
  }
}

// Export

export interface FolderExportStep {
  /** With "/" between its parts; relative to the folder that the user chooses. */
  dir: string
  /** The files to copy there. */
  files: string[]
}

/** A folder of the sidebar as folders on disk: one for each group, with the files of its entries. */
export function folderExportPlan(state: DocumentState, folderId: string): FolderExportStep[] {
  const folders = readFolders(state.library)
  const groups = Map.groupBy(parsedGroupNodes(state), ({ name }) => name.toLowerCase())
  const visited = new Set<FolderRecord>()
  const plan = (folder: FolderRecord | undefined, parent: string): FolderExportStep[] => {
    if (!folder || visited.has(folder)) return []
    visited.add(folder)
    const dir = parent + sanitizeSegment(folder.name)
    const steps = folder.groups.map(name => {
      const namesakes = groups.get(name.toLowerCase()) ?? []
      const files = namesakes.flatMap(({ group }) => (group ? memberFiles(state, group) : []))
      return { dir: `${dir}/${sanitizeSegment(name)}`, files }
    })
    const inside = folders.filter(({ parentId }) => parentId === folder.id)
    return [...steps, ...inside.flatMap(child => plan(child, `${dir}/`))]
  }
  return plan(
    folders.find(({ id }) => id === folderId),
    '',
  )
}

/** Absolute paths of the local files that exist, entry by entry. */
function memberFiles(state: DocumentState, group: Group): string[] {
  return groupMembers(state, group)
    .flatMap(item => itemFilePaths(item, state.library, state.path))
    .filter(path => existsSync(path))
}

/** The name of a folder on disk that no name in the library can lead out of the chosen one. */
function sanitizeSegment(name: string): string {
  const segment = name.replace(/[/\\:*?"<>|]/g, '_').trim()
  return /^\.\.?$/.test(segment) ? segment.replaceAll('.', '_') : segment || 'untitled'
}
