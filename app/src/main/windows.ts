// The windows of the program: which library each shows, which one a command means, opening files into them, telling them
// of changes, and the question before one with unsaved changes closes.

import type { NoticeName, Notices, OpenedDocument } from '#core/shared/contract.ts'
import type { DesktopWindow } from '../desktop/desktop.ts'
import { saveWithEncodingGuard } from './saveGuard.ts'
import { t } from './texts.ts'
import { ask, reportFailure, type Shell } from './shell.ts'
import { sameFile } from './disk/sameFile.ts'

const ENTRY_WINDOWS = {
  editor: { width: 880, height: 720, least: { width: 420, height: 360 }, title: 'editor.docTitleEmpty' },
  annotation: { width: 640, height: 780, least: { width: 460, height: 420 }, title: 'annotation.windowTitleEmpty' },
} as const

interface EntryWindow {
  documentId: string
  itemId: string
  window: DesktopWindow
  /** Its last edit failed, so what was typed is in this window only. The user learns of it at the first try to close. */
  unsaved?: 'unseen' | 'seen'
}

export class Windows {
  readonly #shell: Shell
  /** The windows that show a library, by its document's id, in the order in which the documents came. */
  readonly #libraries = new Map<string, DesktopWindow>()
  /** Editor and annotation windows, by their page's fragment. They outlive the window of their library. */
  readonly #entries = new Map<string, EntryWindow>()
  readonly #asking = new Set<DesktopWindow>()
  #lastFocused: string | undefined

  constructor(shell: Shell) {
    this.#shell = shell
  }

  // Which window, which document

  /** The document of a library window. */
  docIdForWindow(window: DesktopWindow | undefined): string | undefined {
    for (const [documentId, library] of this.#libraries) if (library === window) return documentId
    return undefined
  }

  windowForDoc(documentId: string | undefined): DesktopWindow | undefined {
    return documentId === undefined ? undefined : this.#libraries.get(documentId)
  }

  /** The documents that have a window, in the order in which they came. */
  documents(): string[] {
    return [...this.#libraries.keys()]
  }

  /**
   * The document that a menu command acts on: that of the window in front, be it a library or one entry. An entry's window
   * may have outlived its library, and then there is none. While the manual has the focus, it is the one used last.
   */
  focusedDocId(): string | undefined {
    const focused = this.#shell.desktop.focused()
    const shown = focused && this.docIdForPage(focused)
    if (shown !== undefined) return this.#libraries.has(shown) ? shown : undefined
    return this.#lastFocused ?? this.documents()[0]
  }

  focusedWindow(): DesktopWindow | undefined {
    return this.windowForDoc(this.focusedDocId())
  }

  /** The document that the window's page works on, be it a library or one entry. */
  docIdForPage(window: DesktopWindow): string | undefined {
    return this.#entryFor(window)?.documentId ?? this.docIdForWindow(window)
  }

  /** Whether it is a library window without a library. */
  isEmpty(window: DesktopWindow): boolean {
    return !window.isPlain && !this.docIdForPage(window)
  }

  /** The entry whose own window this is. */
  itemIdForWindow(window: DesktopWindow | undefined): string | undefined {
    return this.#entryFor(window)?.itemId
  }

  #entryFor(window: DesktopWindow | undefined): EntryWindow | undefined {
    return [...this.#entries.values()].find(entry => entry.window === window)
  }

  dialogParent(): DesktopWindow | undefined {
    const focused = this.#shell.desktop.focused()
    return focused && !focused.isPlain ? focused : this.focusedWindow()
  }

  /** The open document whose file this is. */
  docIdForPath(path: string): string | undefined {
    return this.documents().find(id => sameFile(this.#shell.store.documentPath(id), path))
  }

  /** Fails when the path is the file of an open library: writing there would replace it behind its window. */
  refuseOpenFile(path: string, except?: string): void {
    const documentId = this.docIdForPath(path)
    if (!documentId || documentId === except) return
    const { displayName } = this.#shell.store.summarize(documentId)
    throw new Error(`“${displayName}” is already open; choose a different file.`)
  }

  // Making windows

  createWindow(): DesktopWindow {
    const { desktop, buildMenu } = this.#shell
    const size = { width: 1100, height: 720, least: { width: 640, height: 400 } }
    const window = desktop.openWindow({ ...size, title: 'Quireworks', page: { app: true } })
    window.onFocus(() => this.#gotFocus(this.docIdForWindow(window)))
    let loadedBefore = false
    window.onLoad(() => {
      const documentId = this.docIdForWindow(window)
      // A new page gets the notices that have waited for it; one loaded anew knows nothing of its library.
      if (loadedBefore && documentId) {
        this.#shell.store.closeDrafts(documentId)
        this.notifyDocumentOpened(documentId)
      }
      loadedBefore = true
    })
    window.onClosing(() => this.#mayClose(window))
    window.onClosed(() => {
      const documentId = this.docIdForWindow(window)
      if (!documentId) return
      this.closeDocument({ documentId })
      buildMenu()
    })
    return window
  }

  #gotFocus(documentId: string | undefined): void {
    if (documentId === undefined) return
    if (this.#libraries.has(documentId)) this.#lastFocused = documentId
    this.#shell.buildMenu()
  }

  /** Opens the window of one entry, or brings it forward. */
  openEntry(kind: keyof typeof ENTRY_WINDOWS, documentId: string, itemId: string): void {
    const fragment = `${kind}=${encodeURIComponent(documentId)}::${encodeURIComponent(itemId)}`
    const open = this.#entries.get(fragment)
    if (open) return open.window.bringForward()
    const { title, ...size } = ENTRY_WINDOWS[kind]
    const window = this.#shell.desktop.openWindow({ ...size, title: t(title), page: { app: true, fragment } })
    const entry: EntryWindow = { documentId, itemId, window }
    this.#entries.set(fragment, entry)
    window.onFocus(() => this.#gotFocus(documentId))
    window.onClosing(async () => this.#noneUnseen([entry]))
    window.onClosed(() => {
      this.#entries.delete(fragment)
      this.#shell.buildMenu()
    })
  }

  /** Carries out an edit that a page sends. */
  edit<T>(from: DesktopWindow, run: () => T): T {
    const entry = this.#entryFor(from)
    try {
      const answer = run()
      if (entry) entry.unsaved = undefined
      return answer
    } catch (failure) {
      if (entry) entry.unsaved ??= 'unseen'
      throw failure
    }
  }

  /** Whether these windows may go. One whose last edit failed stays once, with what was typed and the reason. */
  #noneUnseen(entries: EntryWindow[]): boolean {
    const entry = entries.find(({ unsaved }) => unsaved === 'unseen')
    if (!entry) return true
    entry.unsaved = 'seen'
    entry.window.bringForward()
    return false
  }

  #entriesOf(documentId: string): EntryWindow[] {
    return [...this.#entries.values()].filter(entry => entry.documentId === documentId)
  }

  /** Closes the windows of the document's entries: it was read anew, and what they show is gone. */
  closeEntries(documentId: string): void {
    for (const entry of this.#entriesOf(documentId)) {
      entry.unsaved = 'seen'
      entry.window.close()
    }
  }

  // Opening files

  /** Shows the file: in the window that has it open already, else in `target`, the focused empty window or a new one. */
  openPath(path: string, target?: DesktopWindow): OpenedDocument {
    const open = this.docIdForPath(path)
    if (open) {
      this.windowForDoc(open)?.bringForward()
      return this.#shell.store.summarize(open)
    }
    return this.loadDocumentInto(target ?? this.#reusableWelcomeWindow() ?? this.createWindow(), path)
  }

  /** Opens the file and tells of a failure in a box. */
  openOrReport(path: string, target?: DesktopWindow): void {
    try {
      this.openPath(path, target)
    } catch (failure) {
      console.error('[open] failed:', failure)
      reportFailure(this.#shell, t('dialog.couldNotOpen', { path }), failure, target ?? this.focusedWindow())
    }
  }

  /** The window that has the focus, if it is a library window without a library. */
  #reusableWelcomeWindow(): DesktopWindow | undefined {
    const focused = this.#shell.desktop.focused()
    return focused && this.isEmpty(focused) ? focused : undefined
  }

  /** Reads the file into the window; a library that it showed before is closed without a question. */
  loadDocumentInto(window: DesktopWindow, path: string): OpenedDocument {
    return this.show(this.#shell.store.openFile(path), window)
  }

  /** Gives the window a document that has just been opened. */
  show(opened: OpenedDocument, window: DesktopWindow): OpenedDocument {
    const { desktop, buildMenu } = this.#shell
    desktop.addRecent(opened.path)
    const before = this.docIdForWindow(window)
    if (before) {
      this.closeEntries(before)
      this.closeDocument({ documentId: before })
    }
    this.#libraries.set(opened.documentId, window)
    this.#lastFocused = opened.documentId
    this.setWindowTitle(window, opened.displayName, opened.path)
    buildMenu()
    this.notifyDocumentOpened(opened.documentId)
    this.#shell.indexing.follow(opened.documentId)
    return opened
  }

  setWindowTitle(window: DesktopWindow, displayName: string, path: string): void {
    window.setTitle(`${displayName} — Quireworks`)
    window.setFile(path)
  }

  /** Closes the document without a question. Its window, if that stays, shows none from now on. */
  closeDocument({ documentId }: { documentId: string }): { documentId: string } {
    this.#libraries.delete(documentId)
    if (this.#lastFocused === documentId) this.#lastFocused = undefined
    this.#shell.scripts.end(documentId)
    return this.#shell.store.closeDocument({ documentId })
  }

  // Telling windows

  notify<Name extends NoticeName>(window: DesktopWindow | undefined, name: Name, payload: Notices[Name]): void {
    window?.notify(name, payload)
  }

  /** Has the document's window show it from the beginning. */
  notifyDocumentOpened(documentId: string): void {
    this.notify(this.windowForDoc(documentId), 'documentOpened', this.#shell.store.summarize(documentId))
  }

  /** Tells every page but that of `except` that the document changed; each looks whether it shows it. */
  broadcastDocumentChanged(documentId: string, except?: DesktopWindow): void {
    const { store, desktop } = this.#shell
    const clean = store.has(documentId) && !store.isDirty(documentId)
    const change = { documentId, ...(clean && { dirty: false }) }
    for (const window of desktop.windows())
      if (window !== except && !window.isPlain) this.notify(window, 'documentChanged', change)
  }

  /** Has every window of the document send what is being typed there, and waits for a script that works on it. */
  async commitEdits(documentId: string): Promise<void> {
    await Promise.all([
      this.windowForDoc(documentId)?.commitEdits(),
      ...this.#entriesOf(documentId).map(({ window }) => window.commitEdits()),
    ])
    await this.#shell.scripts.idle(documentId)
  }

  // Closing

  /** Asks about unsaved changes; a window that is asking already stays. */
  async #mayClose(window: DesktopWindow): Promise<boolean> {
    if (this.#asking.has(window)) return false
    this.#asking.add(window)
    try {
      return await this.#settleChanges(window)
    } catch (failure) {
      reportFailure(this.#shell, t('dialog.couldNotSave'), failure, window)
      return false
    } finally {
      this.#asking.delete(window)
    }
  }

  /** Asks about PDFs that are still being reviewed. */
  async #mayDropDrafts(parent: DesktopWindow, documentId: string): Promise<boolean> {
    const count = this.#shell.store.draftCount(documentId)
    if (!count) return true
    const answer = await ask(this.#shell, {
      parent,
      message: t('pdfReview.confirmDiscard', { count }),
      detail: t('pdfReview.confirmDiscardDetail'),
      buttons: [t('pdfReview.keepEditing'), t('pdfReview.discardRemaining')],
      default: 0,
      cancel: 0,
    })
    return answer === 1
  }

  async #settleChanges(window: DesktopWindow): Promise<boolean> {
    const { store } = this.#shell
    const documentId = this.docIdForWindow(window)
    if (!documentId) return true
    await this.#shell.scripts.breakOff(documentId)
    await this.commitEdits(documentId)
    if (!this.#noneUnseen(this.#entriesOf(documentId))) return false
    if (!(await this.#mayDropDrafts(window, documentId))) return false
    if (!store.has(documentId) || !store.isDirty(documentId)) return true
    const answer = await ask(this.#shell, {
      parent: window,
      message: t('dialog.saveBeforeClose', { name: store.summarize(documentId).displayName }),
      detail: t('dialog.changesLost'),
      buttons: [t('common.save'), t('dialog.dontSave'), t('common.cancel')],
      default: 0,
      cancel: 2,
    })
    if (answer === 2) return false
    if (answer === 1 || !store.has(documentId)) return true
    // The editor windows were open to the user while the question stood.
    await this.commitEdits(documentId)
    const saved = await saveWithEncodingGuard(this.#shell, documentId, undefined, window, { closing: true })
    return !saved.cancelled
  }
}
