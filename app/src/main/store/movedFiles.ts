/**
 * The files that filing moves. Until the library is saved, each stands in its old place as well as in the new one, so that
 * no link breaks, whatever becomes of the changes and of the program.
 */
import { existsSync, linkSync, mkdirSync, realpathSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import type { BibItem } from '#core/model/item.ts'
import { copyWithAttributes } from '../disk/bookmarks.ts'
import { sameFile } from '../disk/sameFile.ts'
import { documentFolder, itemFiles, linkedPath } from './entryFiles.ts'
import type { DocumentState, StoreContext } from './state.ts'

export interface MovedFile {
  /** Where it stood before. */
  old: string[]
  /** Where it was put since the library was read or saved. */
  new: string[]
}

/** All places in which the file stands that stands at the path. */
export function placesOf({ movedFiles }: DocumentState, path: string): string[] {
  const places = movedFiles.map(file => [...file.old, ...file.new])
  return places.find(each => each.includes(path)) ?? [path]
}

/** Lets the file stand in another place too, which is free or holds the same file already. */
export function moveFile(state: DocumentState, from: string, to: string): void {
  const isThere = existsSync(to)
  if (!isThere) duplicate(from, to)
  let file = state.movedFiles.find(each => each.old.includes(from) || each.new.includes(from))
  if (!file) state.movedFiles.push((file = { old: [from], new: [] }))
  if (!file.old.includes(to) && !file.new.includes(to)) (isThere ? file.old : file.new).push(to)
  state.leftPlaces.delete(to)
}

function duplicate(from: string, to: string): void {
  mkdirSync(dirname(to), { recursive: true })
  try {
    linkSync(realpathSync(from), to)
  } catch {
    // Another disk, or one without hard links.
    copyWithAttributes(from, to)
  }
}

/**
 * After the library was saved: takes the files from where no open library looks for them any more. With `keepOld`, a
 * file that is not open still knows the old places.
 */
export function settleMovedFiles(state: DocumentState, context: StoreContext, keepOld: boolean): void {
  if (!state.movedFiles.length) return
  const linked = linkedPaths(state, state.library.items)
  leaveMovedFiles(state, context, file => {
    const staying = [...file.old, ...file.new].filter(path => linked.has(path) || (keepOld && file.old.includes(path)))
    return staying.length ? staying : file.old
  })
}

/** After unsaved changes were given up: takes the files from their new places. */
export function giveUpMovedFiles(state: DocumentState, context: StoreContext): void {
  if (state.movedFiles.length) leaveMovedFiles(state, context, file => file.old)
}

function leaveMovedFiles(state: DocumentState, { docs }: StoreContext, stayingOf: (file: MovedFile) => string[]): void {
  const others = [...docs.values()].filter(other => other !== state)
  const leftPlaces = [state, ...others].map(each => each.leftPlaces)
  const linkedByOthers = others.map(other => linkedPaths(other, other.library.items))
  for (const file of state.movedFiles) {
    const staying = stayingOf(file)
    for (const path of staying) if (existsSync(path)) for (const left of leftPlaces) left.delete(path)
    for (const path of [...file.old, ...file.new]) {
      if (staying.includes(path) || linkedByOthers.some(linked => linked.has(path))) continue
      try {
        const other = staying.find(each => isLinkedTwice(path, each) || isUnchangedCopy(path, each))
        if (!other) continue
        rmSync(path)
        for (const left of leftPlaces) left.set(path, other)
      } catch {
        // What may be read but not removed stays there too.
      }
    }
  }
  state.movedFiles = []
}

/** After undo: entries other than those it left alone may look for files where these stood before a save. */
export function bringBackMovedFiles(state: DocumentState, leftAlone: readonly (BibItem | undefined)[]): void {
  if (!state.leftPlaces.size) return
  const unchanged = new Set(leftAlone)
  const changed = state.library.items.filter(item => !unchanged.has(item))
  for (const path of linkedPaths(state, changed)) {
    const place = placeNow(state, path)
    if (!place || existsSync(path)) continue
    try {
      moveFile(state, place, path)
    } catch {
      // The link is broken then, and shown as such.
    }
  }
}

/** Where the file is now that left a place. */
function placeNow({ leftPlaces }: DocumentState, path: string): string | undefined {
  let place = leftPlaces.get(path)
  while (place && !existsSync(place)) place = leftPlaces.get(place)
  return place
}

/** Whether undo, in whatever library, may look for a file at the path, and not for the given one. */
export function isAwaited({ docs }: StoreContext, path: string, file = path): boolean {
  return [...docs.values()].some(state => {
    const place = placeNow(state, path)
    return place !== undefined && !sameFile(place, file)
  })
}

function linkedPaths({ library, path }: DocumentState, items: readonly BibItem[]): Set<string> {
  const folder = documentFolder(path)
  const files = items.flatMap(item => itemFiles(item, library, path)).filter(({ kind }) => kind === 'file')
  return new Set(files.map(({ url }) => linkedPath(folder, url)))
}

/** Whether two paths are places of one file, and not two names of one place, as on a disk that ignores letter case. */
export function isLinkedTwice(a: string, b: string): boolean {
  return sameFile(a, b) && realpathSync.native(a) !== realpathSync.native(b)
}

/** Whoever wrote to one of them since, as PDF programs do, has made them two files. */
function isUnchangedCopy(a: string, b: string): boolean {
  const [one, other] = [a, b].map(path => statSync(path, { throwIfNoEntry: false }))
  if (!one || !other || sameFile(a, b)) return false
  // Some disks keep times to two seconds.
  return one.size === other.size && Math.abs(one.mtimeMs - other.mtimeMs) < 2000
}
