/**
 * The PDFs that the entries of a library link, and the run that takes their text into the index of PDFs, which the search
 * reads.
 */
import type { BibItem } from '#core/model/item.ts'
import { diskAnswers } from '../disk/diskAnswers.ts'
import { itemPdfPaths } from './entryFiles.ts'
import { perEntry } from './state.ts'
import type { DocumentState, PdfIndex } from './state.ts'

/** By the library's path, which relative ones start from. */
const keptPdfPaths = perEntry(() => new Map<string, string[]>())

/** Absolute paths of the entry's PDFs. */
export function pdfPathsOfItem(state: DocumentState, item: BibItem): string[] {
  const kept = keptPdfPaths(state, item)
  let paths = kept.get(state.path)
  if (!paths) kept.set(state.path, (paths = itemPdfPaths(item, state.library, state.path)))
  return paths
}

/** The ids of the entries that link each PDF, by its absolute path. */
export function pdfPathsOf(state: DocumentState): Map<string, string[]> {
  if (state.pdfPathItems) return state.pdfPathItems
  const paths = new Map<string, string[]>()
  for (const item of state.library.items)
    for (const path of pdfPathsOfItem(state, item)) paths.set(path, [...(paths.get(path) ?? []), item.id])
  return (state.pdfPathItems = paths)
}

/** Gives the program a turn before each file, so that nothing waits for the extraction of a whole library. */
const nextTurn = () => new Promise(resolve => setImmediate(resolve))

/** Linked PDFs that no run has seen to since the document was opened. */
async function newPdfs(state: DocumentState): Promise<string[]> {
  await diskAnswers(state.path)
  for (const [index, item] of state.library.items.entries()) {
    pdfPathsOfItem(state, item)
    if (index % 200 === 199) await nextTurn()
  }
  return [...pdfPathsOf(state).keys()].filter(path => !state.indexedPdfs.has(path))
}

/**
 * Takes the text of attached PDFs into the shared index, each once after the document was opened. A run goes on until
 * nothing is left, whatever changes meanwhile; while there is one, there is no second. It fails when the index can't be
 * written.
 */
export async function indexAttachments(
  state: DocumentState,
  pdfIndex: PdfIndex | undefined,
  extract: (path: string) => Promise<string>,
  onProgress: (done: number, total: number) => void = () => {},
  pageLimit = 40,
): Promise<void> {
  if (state.indexingRun || !pdfIndex?.available) return
  const run = (state.indexingRun = {})
  const stopped = () => state.closed || state.indexingRun !== run
  try {
    let paths = await newPdfs(state)
    do {
      if (stopped()) return
      for (const path of paths) state.indexedPdfs.add(path)
      const outdated = await pdfIndex.outdated(paths, pageLimit)
      if (stopped()) return
      onProgress(0, outdated.length)
      for (const [index, path] of outdated.entries()) {
        await nextTurn()
        if (stopped()) return
        const text = await extract(path).catch(() => '') // An unreadable PDF is one that can't be searched.
        if (text.trim()) await pdfIndex.put(path, text, pageLimit)
        if (stopped()) return
        onProgress(index + 1, outdated.length)
      }
      paths = await newPdfs(state)
    } while (paths.length)
  } finally {
    if (state.indexingRun === run) delete state.indexingRun
  }
}
