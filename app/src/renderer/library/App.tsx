// The library window: its panes, what it imports by dropping and pasting, saving by itself, and the main process's
// notices.

import { messageOf } from '#core/shared/messageOf.ts'
import { useEffect, type DragEvent } from 'react'
import { Dialogs } from '../dialogs/index.tsx'
import { JournalCoverScan } from '../dialogs/JournalCoverScan.tsx'
import { ErrorBoundary } from '../parts/ErrorBoundary.tsx'
import { blurFocused, focusTable } from '../parts/focus.ts'
import { useHeldOver } from '../parts/heldOver.ts'
import { autosave } from '../state/autosave.ts'
import { changing } from '../state/changing.ts'
import { useStore, useStoreApi, useT, type Store } from '../state/store.ts'
import { BatchBar } from './BatchBar.tsx'
import { BottomPanel } from './BottomPanel.tsx'
import { buildColumns, leastWidth } from './columns.tsx'
import { Footer } from './Footer.tsx'
import { GroupsSidebar } from './GroupsSidebar.tsx'
import { Header } from './Header.tsx'
import { followMenu } from './menuCommands.ts'
import { PublicationsTable } from './PublicationsTable.tsx'
import { RightPane } from './RightPane.tsx'
import { IndexingPanel, OaPdfLocator, OcrPanel } from './runPanels.tsx'
import { Splitter, useSplitter } from './Splitter.tsx'
import { Toolbar } from './Toolbar.tsx'
import { Welcome } from './Welcome.tsx'

const MULTI_PANEL_MS = 150
const BIBTEX_RE = /@\w+\s*\{/

/** Subscribes to what the main process tells a library window; answers how to end it. */
export function subscribe(store: Store): () => void {
  const { tomarel: bridge } = globalThis
  const state = () => store.getState()
  const ends = [
    bridge.onDocumentOpened(document => void state().onDocumentOpened(document)),
    followMenu(store),
    bridge.onShowPreferences(() => {
      if (state().dialog) return
      state().showDialog({ name: 'preferences' })
      void state().loadSettings()
    }),
    bridge.onMenuToggleColumn(key => void state().toggleColumn(key)),
    bridge.onDocumentChanged(({ documentId, dirty }) => {
      if (documentId === state().documentId) void state().reloadAfterExternalChange(dirty)
    }),
    bridge.onIndexProgress(progress => state().applyIndexProgress(progress)),
  ]
  return () => ends.forEach(end => end())
}

/** Loads the panel of several selected entries once the selection has settled. */
function followSelection(store: Store): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  return store.subscribe(({ selectedIds, loadMultiPanel }, before) => {
    if (selectedIds === before.selectedIds) return
    clearTimeout(timer)
    if (selectedIds.length > 1) timer = setTimeout(() => void loadMultiPanel(), MULTI_PANEL_MS)
  })
}

function pasteBibtex(store: Store): () => void {
  const onPaste = (event: ClipboardEvent) => {
    // Inside a component of its own the event's target is the component; the path begins at the control.
    if (isTextField(event.composedPath()[0])) return
    const text = event.clipboardData?.getData('text/plain') ?? ''
    if (!BIBTEX_RE.test(text)) return
    event.preventDefault()
    void store.getState().pasteEntries(text)
  }
  addEventListener('paste', onPaste)
  return () => removeEventListener('paste', onPaste)
}

const isTextField = (target: EventTarget | undefined) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'))

/**
 * Keys that belong to the library wherever they are pressed, and the focus that would be nowhere: what had it was
 * removed or hidden, or the user pressed on plain text.
 */
function ownKeys(store: Store): () => void {
  const isCovered = () => document.querySelector('[aria-modal="true"]') !== null
  const onKeyDown = (event: KeyboardEvent) => {
    const isSelectAll = (event.ctrlKey || event.metaKey) && !event.altKey && event.key.toLowerCase() === 'a'
    if (!isSelectAll || isCovered() || isTextField(event.composedPath()[0])) return
    event.preventDefault()
    store.getState().selectAll()
  }
  const settle = async () => {
    // Whoever removes an element may give the focus to another one as soon as it is drawn.
    await new Promise(done => requestAnimationFrame(() => setTimeout(done)))
    if (document.activeElement === document.body && !isCovered()) focusTable()
  }
  const onFocusOut = (event: FocusEvent) => {
    if (!event.relatedTarget) void changing(settle) // a key pressed meanwhile would reach nothing
  }
  addEventListener('keydown', onKeyDown)
  addEventListener('focusout', onFocusOut)
  return () => {
    removeEventListener('keydown', onKeyDown)
    removeEventListener('focusout', onFocusOut)
  }
}

async function importDrop(store: Store, data: DataTransfer): Promise<void> {
  const text = data.getData('text/plain')
  const found = await Promise.all([...data.files].map(file => globalThis.tomarel.pathForFile(file)))
  const paths = found.filter(Boolean)
  const { documentId, importFiles, pasteEntries } = store.getState()
  if (!paths.length) {
    if (BIBTEX_RE.test(text)) await pasteEntries(text)
  } else if (documentId) {
    await importFiles(paths)
  } else {
    const bib = paths.find(path => path.toLowerCase().endsWith('.bib'))
    if (bib)
      globalThis.tomarel.openDocument(bib).catch((failure: unknown) => store.setState({ error: messageOf(failure) }))
  }
}

/** Drop handlers for one area, and whether files are held over it. */
function useDropImport() {
  const store = useStoreApi()
  const { over, enter, leave, end } = useHeldOver()
  return {
    over,
    handlers: {
      onDragEnter: (event: DragEvent) => enter(event.dataTransfer.types.includes('Files')),
      onDragOver: (event: DragEvent) => event.preventDefault(),
      onDragLeave: leave,
      onDrop: (event: DragEvent) => {
        event.preventDefault()
        end()
        void importDrop(store, event.dataTransfer)
      },
    },
  }
}

export function App() {
  const t = useT()
  const store = useStoreApi()
  const documentId = useStore(state => state.documentId)
  const failed = useStore(state => state.error !== undefined)
  const scanning = useStore(state => state.coverScan)
  const showCoverScan = useStore(state => state.showCoverScan)
  const { over, handlers } = useDropImport()

  useEffect(() => {
    const { loadSettings, loadEntryTypes, loadCitationStyles } = store.getState()
    void loadSettings()
    void loadEntryTypes()
    void loadCitationStyles()
    const ends = [subscribe(store), autosave(store), followSelection(store), pasteBibtex(store), ownKeys(store)]
    // Another window may have changed them.
    const onFocus = () => void loadSettings()
    addEventListener('focus', onFocus)
    addEventListener('beforeunload', blurFocused)
    return () => {
      removeEventListener('focus', onFocus)
      removeEventListener('beforeunload', blurFocused)
      ends.forEach(end => end())
    }
  }, [store])

  if (!documentId)
    return (
      <div className="tq-app" {...handlers}>
        <Welcome />
        {failed && <Footer />}
        {over && <div className="tq-dropover">{t('welcome.dropHint')}</div>}
      </div>
    )
  return (
    <div className="tq-app">
      <Header />
      <Toolbar />
      <Panes />
      <Footer />
      <BatchBar />
      <OaPdfLocator />
      <OcrPanel />
      <IndexingPanel />
      {scanning && <JournalCoverScan key={documentId} documentId={documentId} onClose={() => showCoverScan(false)} />}
      <Dialogs />
    </div>
  )
}

const SCROLLBAR_PX = 10

/** What the table asks of the panes beside it. */
function useRoomForColumns(): number {
  const t = useT()
  const keys = useStore(state => state.settings.columns)
  const stored = useStore(state => state.settings.columnWidths)
  return Math.max(440, leastWidth(buildColumns(keys, t), stored) + SCROLLBAR_PX)
}

function Panes() {
  const t = useT()
  const right = useStore(state => state.settings.layout.rightPaneVisible)
  const bottom = useStore(state => state.settings.layout.bottomPanelVisible)
  const { over, handlers } = useDropImport()
  const room = useRoomForColumns()
  const splitLeft = useSplitter('leftPaneWidth')
  const splitRight = useSplitter('rightPaneWidth')
  const splitBottom = useSplitter('bottomPanelHeight')
  return (
    <div className="tq-panes">
      <ErrorBoundary>
        <GroupsSidebar />
      </ErrorBoundary>
      <Splitter orientation="vertical" label={t('splitter.groups')} {...splitLeft} />
      <main className="tq-centre" style={{ flexBasis: room }} {...handlers}>
        <ErrorBoundary>
          <PublicationsTable />
        </ErrorBoundary>
        {bottom && <Splitter orientation="horizontal" label={t('splitter.bottom')} {...splitBottom} />}
        {bottom && (
          <ErrorBoundary>
            <BottomPanel />
          </ErrorBoundary>
        )}
        {over && <div className="tq-dropover">{t('app.dropImport')}</div>}
      </main>
      {right && <Splitter orientation="vertical" label={t('splitter.side')} {...splitRight} />}
      {right && (
        <ErrorBoundary>
          <RightPane />
        </ErrorBoundary>
      )}
    </div>
  )
}
