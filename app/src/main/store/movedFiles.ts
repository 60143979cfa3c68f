/**
 * The files that filing moves. Until the library is saved, each stands in its old place as well as in the new one, so
 * that no link breaks, whatever becomes of the changes and of the program. Then it leaves the places that no library
 * links, neither as it is open nor as it was saved.
 */
import { existsSync, linkSync, mkdirSync, readFileSync, realpathSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import type { BibItem } from '#core/model/item.ts'
import { parse } from '#core/bibtex/read.ts'
import { copyWithAttributes } from '../disk/bookmarks.ts'
import { sameFile } from '../disk/sameFile.ts'
import { decodeBib } from './encodings.ts'
import { documentFolder, itemFilePaths, linkedPath, relinkFiles } from './entryFiles.ts'
import type { DocumentState, StoreContext } from './state.ts'

export interface MovedFile {
  /** Where it stood before. */
  old: string[]
  /** Where it was put since the library was read or saved. */
  new: string[]
}

/** The places that files left since the program was started, in this order, and where each still stood. */
const departures: { from: string; to: string }[] = []

/** Whoever keeps links keeps this number too: with both, `followMovedFiles` finds the files later. */
export const departuresSoFar = (): number => departures.length

/** Whether a file that was moved stands at both paths. */
export function isMovedFile({ movedFiles }: DocumentState, a: string, b: string): boolean {
  const places = movedFiles.map(file => [...file.old, ...file.new])
  return places.some(each => each.includes(a) && each.includes(b)) && isUnchangedCopy(a, b)
}

/** Lets the file stand in another place too, which is free or holds the same file already. */
export function moveFile({ movedFiles }: DocumentState, from: string, to: string): void {
  const isThere = existsSync(to)
  if (!isThere) duplicate(from, to)
  let file = movedFiles.find(each => each.old.includes(from) || each.new.includes(from))
  if (!file) movedFiles.push((file = { old: [from], new: [] }))
  if (!file.old.includes(to) && !file.new.includes(to)) (isThere ? file.old : file.new).push(to)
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

/** After the library was saved: takes the files from where no library looks for them any more. */
export function settleMovedFiles(state: DocumentState, context: StoreContext): void {
  if (!state.movedFiles.length) return
  const linked = linkedPaths(state)
  leavePlaces(state, context, file => {
    const staying = [...file.old, ...file.new].filter(path => linked.has(path))
    return staying.length ? staying : file.old
  })
}

/** After unsaved changes were given up: takes the files from their new places. */
export function giveUpMovedFiles(state: DocumentState, context: StoreContext): void {
  if (state.movedFiles.length) leavePlaces(state, context, file => file.old)
}

function leavePlaces(state: DocumentState, { docs }: StoreContext, stayingOf: (file: MovedFile) => string[]): void {
  const others = [...docs.values()].filter(other => other !== state)
  const saved = new Set([...state.closedMeanwhile, ...others.filter(({ dirty }) => dirty).map(({ path }) => path)])
  const linkedByOthers = [...others.map(linkedPaths), ...Array.from(saved, linkedPathsOfFile)]
  for (const file of state.movedFiles) {
    const staying = stayingOf(file)
    for (const path of [...file.old, ...file.new]) {
      if (staying.includes(path) || linkedByOthers.some(linked => linked.has(path))) continue
      try {
        const other = staying.find(each => isLinkedTwice(path, each) || isUnchangedCopy(path, each))
        if (!other) continue
        rmSync(path)
        departures.push({ from: path, to: other })
      } catch {
        // What may be read but not removed stays there too.
      }
    }
  }
  state.movedFiles = []
  state.closedMeanwhile = []
}

/** To be called when a library's file is no longer that of an open library: it still links what it links. */
export function noteClosedFile({ docs }: StoreContext, path: string): void {
  for (const { movedFiles, closedMeanwhile } of docs.values()) if (movedFiles.length) closedMeanwhile.push(path)
}

/**
 * After undo: lets entries open the files that they opened at the earlier moment, when the library was the file at `path`.
 * A file comes back to the place that it left, unless another one stands there by now.
 */
export function followMovedFiles(
  state: DocumentState,
  leftAlone: readonly (BibItem | undefined)[],
  path: string,
  moment: number,
): void {
  const placesNow = new Map<string, string>()
  for (const { from, to } of departures.slice(moment).reverse()) placesNow.set(from, placesNow.get(to) ?? to)
  if (!placesNow.size) return
  const stoodAt = (place: string) => placesNow.has(place) || existsSync(place)
  for (const item of new Set(state.library.items).difference(new Set(leftAlone))) {
    relinkFiles({ library: state.library, path }, item, path, link => {
      const old = linkedPath(documentFolder(path), link, stoodAt)
      const now = placesNow.get(old)
      if (!now || sameFile(old, now)) return undefined
      if (existsSync(old)) return now
      try {
        moveFile(state, now, old)
        return undefined
      } catch {
        return now
      }
    })
  }
}

function linkedPaths({ library, path }: Pick<DocumentState, 'library' | 'path'>): Set<string> {
  return new Set(library.items.flatMap(item => itemFilePaths(item, library, path)))
}

function linkedPathsOfFile(path: string): Set<string> {
  try {
    return linkedPaths({ library: parse(decodeBib(readFileSync(path)).text), path })
  } catch {
    return new Set() // never saved, or gone
  }
}

/** Whether two paths are places of one file, and not two names of one place, as on a disk that ignores letter case. */
export function isLinkedTwice(a: string, b: string): boolean {
  return sameFile(a, b) && realpathSync.native(a) !== realpathSync.native(b)
}

/** Whether one is the copy of the other that `moveFile` made. Whoever wrote to one since has made them two files. */
function isUnchangedCopy(a: string, b: string): boolean {
  const [one, other] = [a, b].map(path => statSync(path, { throwIfNoEntry: false }))
  if (!one || !other || sameFile(a, b)) return false
  // Some disks keep times to two seconds.
  return one.size === other.size && Math.abs(one.mtimeMs - other.mtimeMs) < 2000
}
