// What the file dialog asks: the content of folders, where to start, and what a typed path stands for.
import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import type { Place, Questions } from './drawing.ts'

type Answers = { [K in keyof Questions]: (question: Questions[K][0]) => Promise<Questions[K][1]> }

/** Answers the file dialogs of one run of the program; each starts in the folder that the last one showed. */
export function folderAnswers(recentFiles: () => string[]): Omit<Answers, 'menu' | 'focus' | 'resize' | 'link'> {
  let last: string | undefined

  return {
    async listFolder({ folder }) {
      const path = resolve(folder)
      const names = (await readdir(path)).filter(name => !name.startsWith('.'))
      const entries = await Promise.all(
        names.map(async name => {
          const info = await stat(join(path, name)).catch(() => undefined) // a link to nothing
          return (
            info && {
              name,
              path: join(path, name),
              folder: info.isDirectory(),
              size: info.size,
              modified: info.mtimeMs,
            }
          )
        }),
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
      const [shown, known] = await Promise.all([existing(places), existing(recent.slice(0, 8))])
      return { start: last ?? known[0]?.path ?? shown[1]?.path ?? home, places: shown, recent: known }
    },

    async locate({ folder, name }) {
      const path = resolve(
        folder,
        name.replace(/^~(?=$|[\\/])/, () => homedir()),
      )
      const info = await stat(path).catch(() => undefined)
      const kind = info ? (info.isDirectory() ? 'folder' : 'file') : 'none'
      return { path, folder: dirname(path), name: basename(path), kind }
    },
  }
}

async function existing(folders: string[]): Promise<Place[]> {
  const found = await Promise.all(
    folders.map(path =>
      stat(path).then(
        info => info.isDirectory(),
        () => false,
      ),
    ),
  )
  return folders.filter((_, index) => found[index]).map(path => ({ name: basename(path) || path, path }))
}
