// The code editor is large and few need it at once: it loads while the window has nothing else to do, at the latest when
// the first one opens.

import { lazy } from './lazy.tsx'

export const CodeEditor = lazy(async () => (await import('./codeEditor.tsx')).CodeEditor)

/** Call it where an editor may be opened: then it takes the first key that follows. */
export const getEditorReady = (): void => void requestIdleCallback(() => void CodeEditor.getReady())
