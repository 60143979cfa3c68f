// What the file dialog asks: the content of folders, where to start, and what a typed path stands for.
import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Place, Questions } from './drawing.ts'

/** How long a disk may say nothing: one that was looked at in passing, and one that the user has chosen and that may sleep. */
const PASSING_MS = 500
const CHOSEN_MS = 3000

/** Paths with a call that has not come back in time. Each keeps one of the program's threads for file calls. */
const silent = new Set<string>()

/**
 * Asks the disks, and answers what they say. A network folder may never answer: what is still missing when nothing has
 * come for that long is left out, and not asked again before it does answer.
 */
async function ask<T>(paths: string[], call: (path: string) => Promise<T>, limitMs: number): Promise<Map<string, T>> {
  const answers = new Map<string, T>()
  const asked = paths.filter(path => !silent.has(path) && !silent.has(dirname(path)))
  const all = Promise.all(
    asked.map(async path => {
      try {
        answers.set(path, await call(path))
      } finally {
        silent.delete(path)
      }
    }),
  )
  for (let before = -1; before < answers.size;) {
    before = answers.size
    await Promise.race([all, sleep(limitMs, undefined, { ref: false })])
  }
  for (const path of asked) if (!answers.has(path)) silent.add(path)
  return answers
}

/** What stands there, if anything does. */
const look = (path: string) => stat(path).catch(() => undefined)

function answerOf<T>(answers: Map<string, T>, path: string): T {
  if (!answers.has(path)) throw new Error(`The disk or server of “${path}” does not answer.`)
  return answers.get(path)!
}

/** Whether there is such a file or folder; fails when its disk does not answer. */
export async function isThere(path: string): Promise<boolean> {
  return !!answerOf(await ask([path], look, CHOSEN_MS), path)
}

type Answers = { [K in keyof Questions]: (question: Questions[K][0]) => Promise<Questions[K][1]> }

/** Answers the file dialogs of one run of the program; each starts in the folder that the last one showed. */
export function folderAnswers(
  recentFiles: () => string[],
): Omit<Answers, 'menu' | 'tab' | 'focus' | 'resize' | 'link'> {
  let last: string | undefined

  return {
    async listFolder({ folder }) {
      const path = resolve(folder)
      const names = answerOf(await ask([path], folder => readdir(folder), CHOSEN_MS), path)
      const shown = names.filter(name => !name.startsWith('.')).map(name => join(path, name))
      const entries = [...(await ask(shown, look, PASSING_MS))].map(
        ([path, info]) =>
          // There is nothing at the end of some links.
          info && {
            name: basename(path),
            path,
            folder: info.isDirectory(),
            size: info.size,
            modified: info.mtimeMs,
          },
      )
      last = path
      const byName = new Intl.Collator(undefined, { numeric: true })
      return {
        path,
        parent: dirname(path) === path ? null : dirname(path),
        entries: entries
          .filter(entry => entry !== undefined)
          .toSorted((a, b) => Number(b.folder) - Number(a.folder) || byName.compare(a.name, b.name)),
      }
    },

    async createFolder({ folder, name }) {
      const path = resolve(folder, name)
      await mkdir(path)
      return path
    },

    async recentFolders() {
      const home = homedir()
      const places = [home, join(home, 'Documents'), join(home, 'Downloads')]
      const recent = [...new Set(recentFiles().map(file => dirname(file)))].filter(folder => !places.includes(folder))
      const [before, shown, known] = await Promise.all([last ? [last] : [], places, recent.slice(0, 8)].map(existing))
      return { start: [...before!, ...known!, ...shown!.slice(1)][0]?.path ?? home, places: shown!, recent: known! }
    },

    async locate({ folder, name }) {
      const path = resolve(
        folder,
        name.replace(/^~(?=$|[\\/])/, () => homedir()),
      )
      const answers = await ask([path], look, CHOSEN_MS)
      const info = answers.get(path)
      // As a folder, one that doesn't answer is looked into next, which tells the user; no file is replaced unasked.
      const kind = !answers.has(path) || info?.isDirectory() ? 'folder' : info ? 'file' : 'none'
      return { path, folder: dirname(path), name: basename(path), kind }
    },
  }
}

async function existing(folders: string[]): Promise<Place[]> {
  const found = await ask(folders, look, PASSING_MS)
  return folders.filter(path => found.get(path)?.isDirectory()).map(path => ({ name: basename(path) || path, path }))
}
