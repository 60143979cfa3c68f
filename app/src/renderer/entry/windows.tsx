// The two windows that work on one entry: its editor, and its notes beside a small card.

import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react'
import { FAILURES } from '#core/shared/failures.ts'
import { CodeEditor } from '../parts/lazyEditor.tsx'
import { UNSENT_MS } from '../parts/draft.ts'
import { blurFocused } from '../parts/focus.ts'
import { DetailPane, JournalCover } from './panes.tsx'
import { PreviewCard } from './sections.tsx'
import { followMenu } from '../library/menuCommands.ts'
import { changing } from '../state/changing.ts'
import { useStore, useStoreApi, useT } from '../state/store.ts'

interface Target {
  documentId: string
  itemId: string
}

/** Loads the entry, follows its document and the menu, and commits what is being typed before the page goes. */
function useEntry({ documentId, itemId }: Target, withLists: boolean): void {
  const store = useStoreApi()
  useEffect(() => {
    const { initEditor, loadEntryTypes, loadCitationStyles } = store.getState()
    const lists = withLists ? [loadEntryTypes(), loadCitationStyles()] : []
    // What is typed at once waits for the field that it is meant for.
    void changing(() => Promise.all([initEditor(documentId, itemId), ...lists]))
    const unsubscribe = globalThis.tomarel.onDocumentChanged(changed => {
      if (changed.documentId === documentId) void store.getState().reloadAfterExternalChange()
    })
    const unfollow = followMenu(store)
    const onFocus = () => void store.getState().loadSettings() // the theme, say, may have changed meanwhile
    addEventListener('focus', onFocus)
    addEventListener('beforeunload', blurFocused)
    return () => {
      removeEventListener('focus', onFocus)
      removeEventListener('beforeunload', blurFocused)
      unsubscribe()
      unfollow()
      blurFocused()
    }
  }, [store, documentId, itemId, withLists])
}

export function EditorWindow(target: Target) {
  const t = useT()
  useEntry(target, true)
  const key = useStore(state => state.detail?.citeKey)
  useEffect(() => {
    document.title = key ? t('editor.docTitle', { key }) : t('editor.docTitleEmpty')
  }, [t, key])
  return (
    <div className="tq-app tq-editorwin">
      <Top>
        <span>
          {t('editor.editing')} · <code className="tq-header__name">{key ?? '…'}</code>
        </span>
      </Top>
      <div className="tq-editorwin__body tq-editorwin__body--split">
        <DetailPane />
      </div>
    </div>
  )
}

/** How the main process refuses what it no longer has, and what the user is told instead. */
const GONE = [
  [FAILURES.noDocument, 'editor.libraryClosed'],
  [FAILURES.noEntry, 'editor.entryGone'],
] as const

/** What stands above the entry: `children` name it, and a failure is told below them. */
function Top({ children }: { children: ReactNode }) {
  const t = useT()
  const error = useStore(state => state.error)
  const gone = GONE.find(([start]) => error?.startsWith(start))
  return (
    <>
      <header className="tq-header">
        {children}
        <span className="tq-gap" />
        <button
          className="tq-btn tq-btn--small"
          onClick={() => {
            blurFocused()
            close()
          }}
        >
          {t('common.close')}
        </button>
      </header>
      {error && (
        <div className="tq-error" role="alert">
          {gone ? t(gone[1]) : error}
        </div>
      )}
    </>
  )
}

const SAVE_DEBOUNCE_MS = 1000

export function AnnotationWindow(target: Target) {
  const t = useT()
  const { documentId, itemId } = target
  const store = useStoreApi()
  useEntry(target, false)
  const loaded = useStore(state => state.detail)
  const detail = loaded?.id === itemId ? loaded : undefined

  /** What the editor shows; none until the entry has loaded. */
  const [shown, setShown] = useState<string>()
  const [status, setStatus] = useState<'idle' | 'saving' | 'saved'>('idle')
  // As last typed, and as last sent or loaded.
  const draft = useRef<string>(undefined)
  const saved = useRef<string>(undefined)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const saving = useRef(0)
  /** When the first letter was typed that hasn't been sent. */
  const unsentSince = useRef<number>(undefined)

  const notes = detail?.notesRaw
  useEffect(() => {
    // While a save is under way, the answer to an earlier one may still come in. `status` changes when it has ended.
    if (notes === undefined || saving.current || draft.current !== saved.current) return
    draft.current = saved.current = notes
    setShown(notes)
  }, [notes, status])

  async function save(): Promise<void> {
    clearTimeout(timer.current)
    unsentSince.current = undefined
    const text = draft.current
    const before = saved.current
    if (text === undefined || text === before) return
    saved.current = text
    setStatus('saving')
    saving.current++
    await store.getState().edit({ kind: 'setField', itemId, field: 'Annote', value: text })
    saving.current--
    if (!store.getState().error) {
      if (draft.current === text) setStatus('saved') // what was typed meanwhile is not
      return
    }
    // Not saved after all: unless a later save is under way, the text counts as unsaved again.
    if (saved.current === text) saved.current = before
    setStatus('idle')
  }
  const saveNow = useEffectEvent(() => void save())

  useEffect(() => {
    addEventListener('beforeunload', saveNow)
    return () => {
      removeEventListener('beforeunload', saveNow)
      saveNow()
    }
  }, [])

  useEffect(() => {
    document.title = detail ? t('annotation.windowTitle', { key: detail.citeKey }) : t('annotation.windowTitleEmpty')
  }, [t, detail])

  return (
    <div className="tq-app tq-annowin">
      <Top>
        <span>
          {t('annotation.editing')} · <code className="tq-header__name">{detail?.citeKey ?? '…'}</code>
        </span>
        <span className="tq-header__count" role="status">
          {status !== 'idle' && t(status === 'saving' ? 'annotation.saving' : 'annotation.saved')}
        </span>
      </Top>
      <div className="tq-annowin__body">
        {detail && shown !== undefined ? (
          <>
            <div className="tq-annowin__card" role="region" aria-label={detail.citeKey} tabIndex={0}>
              <JournalCover detail={detail} />
              {detail.previewHtml ? (
                <PreviewCard detail={detail} />
              ) : (
                <div className="tq-preview tq-mono">{detail.citeKey}</div>
              )}
            </div>
            <CodeEditor
              key={documentId + itemId}
              label={t('panel.annotation')}
              value={shown}
              onChange={text => {
                draft.current = text
                setShown(text)
                setStatus('idle')
                clearTimeout(timer.current)
                const left = (unsentSince.current ??= Date.now()) + UNSENT_MS - Date.now()
                timer.current = setTimeout(() => void save(), Math.min(SAVE_DEBOUNCE_MS, left))
              }}
              onBlur={() => void save()}
              placeholder={t('detail.notesPlaceholder')}
              minHeight="220px"
              autoFocus
            />
          </>
        ) : (
          <p className="tq-hint">{t('common.loading')}</p>
        )}
      </div>
    </div>
  )
}
