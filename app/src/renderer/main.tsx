// Starts a page: the location's fragment says whether it is a library, an entry editor or an annotation window.

import '../bridge/bridge.ts'
import './styles/index.css'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { App } from './library/App.tsx'
import { defineElements } from './entry/elements.ts'
import { AnnotationWindow, EditorWindow } from './entry/windows.tsx'
import { ErrorBoundary } from './parts/ErrorBoundary.tsx'
import { getStore } from './state/store.ts'
import { shownLocale } from './state/translate.ts'

/** The entry that a fragment like `#editor=doc-1::item` names. */
function windowTarget(kind: 'editor' | 'annotation'): { documentId: string; itemId: string } | undefined {
  const [, documentId, itemId] = new RegExp(`^#${kind}=([^:]+)::(.+)$`).exec(location.hash) ?? []
  if (!documentId || !itemId) return undefined
  return { documentId: decodeURIComponent(documentId), itemId: decodeURIComponent(itemId) }
}

// Screen readers speak a page in the language that it names.
getStore().subscribe(({ settings: { locale } }, before) => {
  if (locale !== before.settings.locale || !document.documentElement.lang)
    document.documentElement.lang = shownLocale(locale)
})

defineElements()
const root = document.getElementById('root')
if (!root) throw new Error('#root element not found')
const editor = windowTarget('editor')
const annotation = windowTarget('annotation')
// At once, so that keys typed early wait for what the page loads.
flushSync(() =>
  createRoot(root).render(
    <ErrorBoundary>
      {editor ? <EditorWindow {...editor} /> : annotation ? <AnnotationWindow {...annotation} /> : <App />}
    </ErrorBoundary>,
  ),
)
