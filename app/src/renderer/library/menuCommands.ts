// What a window does for each command of the menu, the toolbar and its keys. Those that open a dialog need no line here.
// The window of an entry has a store like the library's, with this entry selected, and does what concerns it alone.

import { opensDialog, type DialogCommand, type MenuCommand } from '#core/shared/commands.ts'
import { plainAsTex } from '#core/tex/texify.ts'
import { focusTable } from '../parts/focus.ts'
import { withClipboard, type Tomarel } from '../../bridge/bridge.ts'
import { formatCiteCommand } from './citeCommand.ts'
import { changing } from '../state/changing.ts'
import { isGone } from '../state/libraryActions.ts'
import { getStore, tNow, type Store, type StoreRecord } from '../state/store.ts'
import { shownThemeIsDark } from '../state/theme.ts'

/**
 * The detail can still belong to the entry selected before, so its key counts only when the ids
 * match. Otherwise the key comes from the table's row, and is undefined when nothing is selected
 * or no row has that id.
 */
function selectedCiteKey({ detail, rows, selectedItemId }: StoreRecord): string | undefined {
  if (!selectedItemId) return undefined
  return detail?.id === selectedItemId ? detail.citeKey : rows.find(row => row.id === selectedItemId)?.citeKey
}

interface CommandContext {
  state: StoreRecord
  bridge: Tomarel
  /** The primary entry. */
  primary: string | undefined
}

/**
 * An empty or missing text leaves the clipboard as it was. The promise goes back to the caller, so
 * that a refused write reaches the catch in runCommand.
 */
const copy = (text: string | undefined) => (text ? withClipboard(clipboard => clipboard.writeText(text)) : undefined)

async function copyExport(
  { state, bridge }: CommandContext,
  format: 'bibtex' | 'bibtex-minimal' | 'ris',
  itemIds: string[],
) {
  // Without an open document or with no ids nothing is asked for. The export is awaited before the
  // clipboard is touched, so a failed one leaves the clipboard's content alone.
  const { documentId } = state
  if (documentId && itemIds.length) await copy((await bridge.exportText({ documentId, format, itemIds })).text)
}

/**
 * Turns an error in the answer into a throw, which runCommand reports. The documentId is asserted,
 * not checked: callers have to make sure of it first, as copyCitation and copyBibitem do.
 */
async function citationText({ state, bridge }: CommandContext, itemId: string): Promise<string> {
  const { text, error } = await bridge.formatCitation({
    documentId: state.documentId!,
    itemId,
    styleId: state.settings.defaultCiteStyle,
  })
  if (error) throw new Error(error)
  return text
}

const showTexPreview = ({ setLayout }: StoreRecord) =>
  setLayout({ bottomPanelVisible: true, bottomPaneContent: 'texPreview' })

/**
 * runCommand awaits the result and drops its value, so a deed may return undefined or an empty key
 * when there is nothing to act on.
 */
type Deed = (context: CommandContext) => unknown

const showAssistant: Deed = ({ state }) => {
  state.setLayout({ rightPaneVisible: true, rightPaneContent: 'assistant' })
  // The field may not be in the page until the new layout is drawn, so the search for it waits for
  // a later turn. If it is missing then, the focus stays where it is.
  setTimeout(() => document.querySelector<HTMLElement>('.tq-assistant :is(textarea, input)')?.focus())
}

/**
 * The type demands a deed for each command that opens no dialog: a new one without an entry here
 * fails the type check, and runCommand can look it up without a test.
 */
const DEEDS: Record<Exclude<MenuCommand, DialogCommand>, Deed> = {
  newPublication: ({ state }) => {
    focusTable() // what is typed until the new window has the keyboard is no search
    return state.edit({ kind: 'addEntry', entryType: state.settings.defaultEntryType })
  },
  pastePublication: ({ state }) =>
    changing(async () => state.pasteEntries(await withClipboard(clipboard => clipboard.readText()).catch(() => ''))),
  importFile: ({ state }) => state.importFromDialog(),
  editEntry: ({ state, primary }) => primary && state.openEditor(primary),
  duplicate: ({ state, primary }) => primary && state.edit({ kind: 'duplicateEntry', itemId: primary }),
  // The error is read afresh after the deletion, because `state` is a snapshot from before it.
  // runCommand has cleared the old error, so one found here was set since. An editor window closes
  // if there is none, or if the error says that the entry is gone already.
  delete: async ({ state }) => {
    await state.deleteSelection()
    if (!state.editorMode) return
    const { error } = getStore().getState()
    if (!error || isGone(error)) close()
  },
  // Several selected entries go through one batch edit; otherwise only the primary entry gets a
  // new key.
  generateCiteKey: ({ state, primary }) =>
    state.selectedIds.length > 1
      ? state.batchEdit({ kind: 'generateCiteKey' })
      : primary && state.edit({ kind: 'generateCiteKey', itemId: primary }),
  addAttachment: ({ state, primary }) => primary && state.addAttachment(primary),
  autoFile: ({ state }) => state.autoFile(state.selectedIds),
  consolidate: ({ state }) => state.consolidateLinkedFiles(),
  findOpenAccessPdf: ({ state }) => state.startOaLookup(state.selectedIds),
  ocrScannedPdfs: ({ state }) => state.startOcr(state.selectedIds),
  scanJournalCovers: ({ state }) => state.showCoverScan(true),
  selectFromAux: ({ state }) => state.selectFromAux(),
  selectIncomplete: ({ state }) => state.selectIncomplete(),
  save: ({ state }) => state.save(),
  print: ({ state }) => state.print(),
  exportSelected: ({ state }) => state.exportSelection(),
  find: () => {
    const field = document.querySelector<HTMLInputElement>('.tq-search__input')
    field?.focus()
    field?.select()
  },
  assistant: showAssistant,
  toggleSidePanel: ({ state }) => state.setLayout({ rightPaneVisible: !state.settings.layout.rightPaneVisible }),
  toggleBottomPanel: ({ state }) => state.setLayout({ bottomPanelVisible: !state.settings.layout.bottomPanelVisible }),
  sidePaneDetails: ({ state }) => state.setLayout({ rightPaneVisible: true, rightPaneContent: 'details' }),
  sidePaneAssistant: showAssistant,
  bottomPaneAnnotation: ({ state }) => state.setLayout({ bottomPanelVisible: true, bottomPaneContent: 'annotation' }),
  bottomPaneTabbed: ({ state }) => state.setLayout({ bottomPanelVisible: true, bottomPaneContent: 'tabbed' }),
  texPreview: ({ state }) => showTexPreview(state),
  bottomPaneTexPreview: ({ state }) => showTexPreview(state),
  // What is on view decides, not the name of the setting: a theme shown dark is saved as 'light',
  // any other as 'dark'.
  toggleTheme: ({ state }) => state.saveSettings({ theme: shownThemeIsDark(state.settings.theme) ? 'light' : 'dark' }),
  copyCiteKey: ({ state }) => copy(selectedCiteKey(state)),
  copyCite: ({ state }) => {
    const key = selectedCiteKey(state)
    return key && copy(formatCiteCommand(state.settings.citeCommandTemplate, [key]))
  },
  // Takes the primary entry alone, while copyRis and copyMinimalBibtex take the whole selection.
  copyBibtex: context => context.primary && copyExport(context, 'bibtex', [context.primary]),
  copyCitation: async context => {
    if (!context.state.documentId || !context.primary) return
    const text = await citationText(context, context.primary)
    // `copy` passes over an empty text without a word, so the empty citation has to be thrown to
    // be told.
    if (!text) throw new Error(tNow('citation.nothingToCite'))
    await copy(text)
  },
  copyRtf: async ({ state, bridge, primary }) => {
    const { documentId, settings } = state
    if (!documentId || !primary) return
    const { ok, error } = await bridge.copyRtf({ documentId, itemId: primary, styleId: settings.defaultCiteStyle })
    // A refusal comes as an answer, not as a rejected promise, and must be thrown to reach
    // tellFailure.
    if (!ok) throw new Error(error)
  },
  copyRis: context => copyExport(context, 'ris', context.state.selectedIds),
  copyMinimalBibtex: context => copyExport(context, 'bibtex-minimal', context.state.selectedIds),
  copyBibitem: async context => {
    const { selectedIds, rows, detail, documentId } = context.state
    if (!documentId || !selectedIds.length) return
    // The detail comes last and so wins over a row with the same id: with key 'a' in the row and
    // 'b' in the detail, the map holds 'b'. An id found in neither stands in for its own key
    // below.
    const keyOf = new Map([...rows, ...(detail ? [detail] : [])].map(({ id, citeKey }) => [id, citeKey]))
    const lines: string[] = []
    // One citation is awaited after the other, which keeps the lines in the order of the
    // selection. A failure at any of them ends the deed before the clipboard is written. The trim
    // drops the space that an empty citation leaves after the brace.
    for (const id of selectedIds)
      lines.push(`\\bibitem{${keyOf.get(id) ?? id}} ${plainAsTex(await citationText(context, id))}`.trim())
    await copy(lines.join('\n'))
  },
  newWithCrossref: ({ state }) => {
    const crossref = selectedCiteKey(state)
    return crossref && state.edit({ kind: 'addEntry', entryType: state.settings.defaultEntryType, crossref })
  },
  // The loaded detail is used if it is the primary entry's, and otherwise fetched. The field's
  // name is compared without regard to case, and a blank value selects nothing.
  selectParent: async ({ state, bridge, primary }) => {
    const { documentId, detail } = state
    if (!documentId || !primary) return
    const { fields } = detail?.id === primary ? detail : await bridge.getItemDetail({ documentId, itemId: primary })
    const parent = fields.find(field => field.name.toLowerCase() === 'crossref')?.rawValue.trim()
    return parent && state.selectByCiteKey(parent)
  },
}

/**
 * Carries the command out, for the given entry or else for what is selected. While a dialog is open nothing is done to the
 * library behind it, except to save it: an entry's window may ask for that.
 */
export async function runCommand(command: MenuCommand, store: Store, itemId?: string): Promise<void> {
  // Stands before the test for dialogs, so that a command can't replace the open dialog with
  // another.
  if (store.getState().dialog && command !== 'save') return
  if (opensDialog(command)) return store.getState().showDialog({ name: command })
  // An error found after this belongs to the present command; `delete` relies on that.
  store.setState({ error: undefined })
  if (itemId !== undefined) {
    focusTable() // Undo would else be for the text of the search
    await store.getState().revealItem(itemId)
  }
  // Taken only after revealItem, which can change the selection: an earlier snapshot would still
  // hold the old selectedItemId, and the deed would get the wrong primary entry.
  const state = store.getState()
  if (itemId !== undefined && state.selectedItemId !== itemId) return // it is gone
  try {
    // The await has to be inside the try, or the rejection of an asynchronous deed would pass the
    // catch by.
    await DEEDS[command]({ state, bridge: globalThis.tomarel, primary: state.selectedItemId })
  } catch (failure) {
    // The clipboard or a direct request: the store's actions keep their failures to themselves.
    await state.tellFailure(failure)
  }
}

/** Does what the menu asks of this window; answers how to end it. */
export function followMenu(store: Store): () => void {
  const { tomarel: bridge } = globalThis
  const state = () => store.getState()
  // Each subscription answers with the function that ends it, and the handlers stay until the
  // returned function calls all three. A bare string is a command for the selection, an object may
  // name its entry. Colour index 0 is passed on as null.
  const ends = [
    bridge.onMenuCommand(asked =>
      typeof asked === 'string' ? runCommand(asked, store) : runCommand(asked.command, store, asked.itemId),
    ),
    bridge.onMenuExportTemplate(({ templateName, scope }) => void state().exportTemplate(templateName, scope)),
    bridge.onMenuSetColor(index => void state().setColor(index || null)),
  ]
  return () => ends.forEach(end => end())
}
