// The code editor is large and few need it at once: it loads while the window has nothing else to do, at the latest when
// the first one opens.

import { useEffect, useState, type ComponentProps } from 'react'
import type { CodeEditor as Editor } from './codeEditor.tsx'

let Loaded: typeof Editor | undefined

async function load(): Promise<void> {
  Loaded = (await import('./codeEditor.tsx')).CodeEditor
}

/** Call it where an editor may be opened: then it takes the first key that follows. */
export const getEditorReady = (): void => void requestIdleCallback(() => void load())

export function CodeEditor(props: ComponentProps<typeof Editor>) {
  const [, setReady] = useState(Loaded !== undefined)
  useEffect(() => {
    if (!Loaded) void load().then(() => setReady(true))
  }, [])
  return Loaded && <Loaded {...props} />
}
