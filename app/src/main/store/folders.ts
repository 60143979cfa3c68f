/**
 * The folders of the groups sidebar. The library keeps them all in one comment of its file; a group lies in the folder
 * that lists its name, letter case aside.
 */
import type { BibLibrary } from '#core/bibtex/read.ts'
import type { FolderRecord } from '#core/shared/contract.ts'

/**
 * Matches a whole block, so callers trim it first. A block with other characters in its payload
 * does not match and is kept by writeFolders like any foreign preamble.
 */
const FOLDERS_RE = /^@comment\{Tomarel-Kestrel Folders\{([A-Za-z0-9+/=]*)\}\}$/

type Front = Pick<BibLibrary, 'preambles'>

/** The list is the caller's own. Folders that can't be read count as none. */
export function readFolders({ preambles }: Front): FolderRecord[] {
  const block = preambles.find(isFoldersBlock)
  if (block === undefined) return []
  try {
    // An empty payload makes JSON.parse throw, which ends in an empty list like any other damage.
    const payload = FOLDERS_RE.exec(block.trim())?.[1] ?? ''
    const folders: unknown = JSON.parse(Buffer.from(payload, 'base64').toString())
    return Array.isArray(folders) ? folders.map(normalizeFolder).filter(folder => folder !== undefined) : []
  } catch {
    return []
  }
}

/**
 * Drops every folders block before adding one at the end, so there is at most one afterwards, and
 * none when the list is empty.
 */
export function writeFolders(library: Front, folders: readonly FolderRecord[]): void {
  library.preambles = library.preambles.filter(block => !isFoldersBlock(block))
  if (!folders.length) return
  const stored = folders.map(({ id, name, parentId, groups }) => ({ id, name, parentId, groups }))
  const payload = Buffer.from(JSON.stringify(stored)).toString('base64')
  library.preambles.push(`@comment{Tomarel-Kestrel Folders{${payload}}}`)
}

function isFoldersBlock(block: string): boolean {
  return FOLDERS_RE.test(block.trim())
}

function normalizeFolder(folder: unknown): FolderRecord | undefined {
  const { id, name, parentId, groups } = (folder ?? {}) as Record<keyof FolderRecord, unknown>
  // A folder without a usable id or name is dropped; a bad parent becomes null, and bad group
  // names are left out.
  if (typeof id !== 'string' || typeof name !== 'string') return undefined
  return {
    id,
    name,
    parentId: typeof parentId === 'string' ? parentId : null,
    groups: Array.isArray(groups) ? groups.filter(group => typeof group === 'string') : [],
  }
}

export function nextFolderId(folders: readonly FolderRecord[]): string {
  // Ids of another shape count as 0, so fld-2 and fld-7 give fld-8, and an empty list gives fld-1.
  const numbers = folders.map(folder => Number(/^fld-(\d+)$/.exec(folder.id)?.[1] ?? 0))
  return `fld-${Math.max(0, ...numbers) + 1}`
}

/** Whether a folder would come to lie inside itself. */
export function isSelfOrDescendant(folders: readonly FolderRecord[], folderId: string, newParentId: string): boolean {
  // Parents come from the file and may form a loop; remembering the ids passed ends the climb
  // there.
  const seen = new Set<string>()
  let id: string | null | undefined = newParentId
  while (id && !seen.has(id)) {
    if (id === folderId) return true
    seen.add(id)
    id = folders.find(folder => folder.id === id)?.parentId
  }
  return false
}

export function listsGroup(folder: FolderRecord, name: string): boolean {
  return folder.groups.some(group => sameName(group, name))
}

/**
 * Changes the given folders in place; the library has the result only after writeFolders.
 */
export function takeOut(folders: readonly FolderRecord[], name: string): void {
  for (const folder of folders) folder.groups = folder.groups.filter(group => !sameName(group, name))
}

export function sameName(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}
