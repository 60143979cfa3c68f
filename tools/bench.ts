// Measures the program on a library of 20,000 entries. Each time is also given as a multiple of one plain pass over the
// library's text on the same machine, which no reader can beat.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startProgram } from '../app/test/program.ts'
import { executeAgentTool } from '../app/src/main/assistant/agentTools.ts'
import { DocumentStore } from '../app/src/main/store/documentStore.ts'
import { StringComparison } from '#core/groups/conditions.ts'
import { parse } from '#core/bibtex/read.ts'
import { serialize } from '#core/bibtex/write.ts'
import { makeLibrary } from './library.ts'
import { measurePdfSearch, measureWaits } from './pdfs.ts'

const ENTRIES = 20_000
const folder = mkdtempSync(join(tmpdir(), 'quireworks-bench-'))
const path = join(folder, 'reference.bib')
const text = makeLibrary(ENTRIES)
writeFileSync(path, text)

/** The middle one of several runs, in milliseconds. */
function median(runs: number, body: (run: number) => unknown): number {
  // The body gets the number of its run, so that it can do other work each time. What it returns
  // is dropped.
  const times = Array.from({ length: runs }, (_, run) => {
    const start = performance.now()
    body(run)
    return performance.now() - start
  })
  // With an even number of runs this is the upper of the two middle times: of 50, the one at index
  // 25.
  return times.sort((a, b) => a - b)[runs >> 1]!
}

/**
 * This has to come before the first `row` in milliseconds, which divides by it.
 */
const floor = median(5, () => {
  let braces = 0
  for (let i = 0; i < text.length; i++) if (text.charCodeAt(i) === 123) braces++
  return braces
})

const rows: { work: string; measured: string; reach: string; 'times the floor': string }[] = []
/**
 * The `reach` is only printed beside the time: a slower result stops nothing. Below 10 there is
 * one decimal, so 7.26 becomes "7.3 ms" and 412.6 becomes "413 ms". Other units, such as MB, get
 * no ratio, because the floor is a time.
 */
function row(work: string, value: number, reach: number, unit = 'ms'): void {
  const measured = `${value < 10 ? value.toFixed(1) : Math.round(value)} ${unit}`
  const ratio = unit === 'ms' ? (value / floor).toFixed(1) : ''
  rows.push({ work, measured, reach: `${reach} ${unit}`, 'times the floor': ratio })
}

// The first reading is the one that users wait for, so it is measured cold.
row(
  'read the file into records',
  median(1, () => parse(text)),
  500,
)
/**
 * Parsed once more, outside the clock, because `median` keeps only times.
 */
const library = parse(text)
row(
  'write it back',
  median(1, () => serialize(library)),
  400,
)

/** One edit after the other, each with its undo step and its row in the search index. */
function editTime(entries: number): { time: number; store: DocumentStore; documentId: string } {
  const store = new DocumentStore()
  const { documentId } = store.openText(entries === ENTRIES ? text : makeLibrary(entries), path)
  const items = store.itemsOf(documentId)
  // Comes before the edits, so that they are timed on a document that has been searched already.
  store.ftsSearch(documentId, 'network', false)
  // The step of 97 spreads the edits: among 1,000 items, run 10 takes index 970 and run 11 takes
  // 67. The number in the value makes each edit a real change.
  const edit = (run: number) =>
    store.applyEdit({
      documentId,
      command: { kind: 'setField', itemId: items[(run * 97) % items.length]!.id, field: 'Note', value: `Edit ${run}` },
    })
  // A first edit outside the clock. The timed ones count from 1, so none repeats its value.
  edit(0)
  return { time: median(50, run => edit(run + 1)), store, documentId }
}

const small = editTime(1000)
const { time, store, documentId } = editTime(ENTRIES)
row('one edit', time, 5)
// Twice the time is held against the same 5 ms, so a single edit in the small library has 2.5 ms.
row('one edit among 1,000 entries, doubled', small.time * 2, 5)

const query = { documentId, offset: 0, limit: -1 }
const list = (keys: string[]) =>
  store.listPublications({ ...query, sort: keys.map(key => ({ key, direction: 'asc' as const })) })
row(
  'first list of all rows',
  median(1, () => list(['citeKey'])),
  500,
)
// The two pairs of keys take turns, so no run asks for the order that the run before it has just
// made.
row(
  'list all rows by two keys',
  median(5, run => list(run % 2 ? ['year', 'authors'] : ['type', 'title'])),
  100,
)
// The word grows by a letter with each run, from "pe" to "percolatio".
row(
  'a search as typed',
  median(9, run => store.ftsSearch(documentId, 'percolation'.slice(0, run + 2), false)),
  20,
)
row(
  'the assistant’s list of all entries',
  median(5, () => executeAgentTool(store, documentId, 'list_entries', {})),
  200,
)

const replaceA = { documentId, find: 'a', replace: 'b', regex: false, caseSensitive: false, apply: false }
row(
  'preview of replacing “a” in all fields',
  median(3, () => store.findReplace(replaceA)),
  1000,
)
row(
  'first search for duplicates',
  median(1, () => store.findDuplicates(documentId)),
  500,
)
const unnamed = store.openText(text.replace(/^(@\w+\{)k\d+,/gm, '$1key,'), path)
const unnamedIds = store.itemsOf(unnamed.documentId).map(item => item.id)
row(
  'cite keys for all entries, which share one',
  median(1, () => store.batchEdit(unnamed.documentId, unnamedIds, { kind: 'generateCiteKey' })),
  600,
)
store.closeDocument(unnamed)
const lost = text.replace(/^(@\w+\{(k\d+),)/gm, '$1\n\tlocal-url = {/elsewhere/papers/$2.pdf},')
const moved = store.openText(lost, path)
row(
  'find 20,000 broken links',
  median(3, () => store.findBrokenLinks(moved.documentId)),
  1000,
)
store.closeDocument(moved)

/** What is in use once nothing unneeded is left. */
function memory(): number {
  // Node has `gc` only when started with `--expose-gc`. Otherwise the call is skipped, and garbage
  // counts as memory in use.
  globalThis.gc?.()
  return process.memoryUsage().heapUsed / 2 ** 20
}
const undone = new DocumentStore()
const edited = undone.openText(text, path)
undone.ftsSearch(edited.documentId, 'network', false)
/**
 * Taken after opening and searching, so that the difference below leaves out the library itself
 * and what the search needs.
 */
const before = memory()
for (const [step, { id: itemId }] of undone.itemsOf(edited.documentId).slice(0, 100).entries())
  undone.applyEdit({ ...edited, command: { kind: 'setField', itemId, field: 'Note', value: `${step}` } })
row('memory of 100 undo steps', memory() - before, 50, 'MB')

/** Starts the program with a library: when its first rows and its groups are on screen, from the command line on. */
async function opening(file: string) {
  // `Date.now()` on both sides, because `performance.now()` counts from another beginning in the
  // page than in Node.
  const started = Date.now()
  const program = await startProgram({ args: [file] })
  const [rows, groups] = await program.page.evaluate(async () => {
    const shown = async (what: string) => {
      while (!document.querySelector(what)) await new Promise(requestAnimationFrame)
      return Date.now()
    }
    // The groups are looked for only once the rows are there, so their time is never before that
    // of the rows, even if they were drawn first.
    return [await shown('.tq-tr'), await shown('.tq-group')] as const
  })
  return { program, rows: rows - started, groups: groups - started }
}

const { program, rows: firstRows } = await opening(path)
const { page } = program
row('command line to first rows', firstRows, 2000)

// A colour label shows in the row itself.
const edits: number[] = []
// Each colour differs from the one before it. The same one twice would leave the shadow as it is,
// and the loop below would wait forever.
for (const color of ['Red', 'Green', 'Blue', 'Yellow', 'Purple']) {
  await page.locator('.tq-tr').first().click({ button: 'right' })
  // Playwright waits for the swatch before it runs this function, so opening the menu isn't timed.
  const time = await page.locator(`.tq-swatch[title="${color}"]`).evaluate(async swatch => {
    const row = document.querySelector<HTMLElement>('.tq-tr')!
    const before = row.style.boxShadow
    const start = performance.now()
    ;(swatch as HTMLElement).click()
    // The row is looked up again in each frame, since the element from before may have been
    // replaced.
    while (document.querySelector<HTMLElement>('.tq-tr')!.style.boxShadow === before)
      await new Promise(requestAnimationFrame)
    return performance.now() - start
  })
  edits.push(time)
}
row('edit in a page to the new row', edits.sort((a, b) => a - b)[2]!, 150)

// The first opening loads the dialog's code too.
const opened = page.evaluate(async () => {
  while (!document.querySelector('.tq-prefs')) await new Promise(requestAnimationFrame)
  return Date.now()
})
const pressed = Date.now()
await page.keyboard.press('Control+,')
row('Preferences on screen', (await opened) - pressed, 100)
await page.keyboard.press('Escape')
/** Presses a key in the table or clicks on an element, and answers when the window has so many rows. */
const timeTo = (rows: number, act: { key: string; ctrlKey?: boolean } | { click: string }) =>
  page.evaluate(
    async ({ rows, act }) => {
      const start = performance.now()
      if ('click' in act) document.querySelector<HTMLElement>(act.click)!.click()
      else document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { ...act, bubbles: true }))
      // The `\b` keeps 1000 from being found in "21000 rows". The footer has to show the number
      // without a separator: "19,000 rows" would never match.
      const count = new RegExp(`\\b${rows} rows`)
      while (!count.test(document.querySelector('.tq-footer')!.textContent)) await new Promise(requestAnimationFrame)
      return performance.now() - start
    },
    { rows, act },
  )
/**
 * Rows are found by their place, at 28 pixels each: index 999 is at 27,972.
 */
const line = (index: number) => page.locator(`.tq-tr[style*="top: ${index * 28}px"]`)
await line(0).click()
// Removes one entry outside the clock, so that the undo has something to bring back and the footer
// a count to change.
await timeTo(ENTRIES - 1, { key: 'Delete' })
row('first undo to the new rows', await timeTo(ENTRIES, { key: 'z', ctrlKey: true }), 100)
await line(0).click()
// Brings the last row of the range into view, so that it can be clicked with Shift. Indexes 0 to
// 999 make 1,000 entries.
await page.locator('.tq-table__body').evaluate(body => body.scrollTo(0, 999 * 28))
await line(999).click({ modifiers: ['Shift'] })
row('delete 1,000 entries to the new rows', await timeTo(ENTRIES - 1000, { key: 'Delete' }), 100)
await page.getByRole('treeitem', { name: 'Keywords' }).getByRole('button').click()
await page.getByRole('treeitem', { name: 'adaptive' }).click()
// The group has to be on screen first. Otherwise the footer could still show the count of the
// whole library, and the wait for it would end at once.
await page.getByText('adaptive: ').waitFor()
row('back to Library', await timeTo(ENTRIES - 1000, { click: '[role=treeitem]' }), 100)
const code = `for (const entry of quireworks.activeDocument.entries().slice(0, 10_000))
  entry.setField('Note', ['Author', 'Title', 'Year'].map(name => entry.field(name)).join())`
const scripted = await page.evaluate(
  async ([path, code]) => {
    const { documentId } = await globalThis.tomarel.openDocument(path!)
    const start = performance.now()
    const { error } = await globalThis.tomarel.runScript({ documentId, code: code! })
    // A script's failure comes back as a value. Unless thrown, it would pass for a very fast run.
    if (error) throw new Error(error)
    return performance.now() - start
  },
  [path, code],
)
row('a script that changes 10,000 entries', scripted, 2000)
await program.stop()
measurePdfSearch(folder, text, row, median)
await measureWaits(row)

const large = join(folder, 'large.bib')
writeFileSync(large, makeLibrary(100_000))
const ofLarge = await opening(large)
await ofLarge.program.stop()
row('first rows of 100,000 entries', ofLarge.rows, 2500)

const grouping = new DocumentStore()
const grouped = grouping.openText(text, join(folder, 'grouped.bib'))
for (const [i, item] of grouping.itemsOf(grouped.documentId).slice(0, 100).entries()) {
  // The four keys take turns, so each serves 25 of the 100 groups.
  const key = ['Title', 'Abstract', 'Keywords', 'Any Field'][i % 4]!
  const [value = ''] = item.stringValueOfField('Title').split(' ')
  const conditions = [{ key, value, comparison: StringComparison.Contain }]
  grouping.groupEdit({ ...grouped, command: { kind: 'createSmart', name: value, conjunction: 0, conditions } })
}
const { id: itemId } = grouping.itemsOf(grouped.documentId)[0]!
const editAndList = (run: number) => {
  grouping.edit(grouped.documentId, { kind: 'setField', itemId, field: 'Note', value: `Edit ${run}` })
  return grouping.listGroups(grouped)
}
// The first round stays outside the clock, and the timed ones go on from 1.
editAndList(0)
row(
  'one edit and the groups after it, with 100 smart groups',
  median(9, run => editAndList(run + 1)),
  6,
)
// Until now this library was only text in memory. Saving writes the file, with its groups, that
// the program opens next.
grouping.saveDocument(grouped.documentId)
const ofGrouped = await opening(grouped.path)
await ofGrouped.program.stop()
// Only what the groups take beyond the rows, as starting the program is in both times.
row('first rows to 100 smart groups', ofGrouped.groups - ofGrouped.rows, 1000)

// Comes last, because the programs started above read their libraries from this folder.
rmSync(folder, { recursive: true })

console.table(rows)
