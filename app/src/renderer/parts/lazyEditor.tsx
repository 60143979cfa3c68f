// The code editor is large and few need it at once: it loads when the first one opens.

import { lazy, Suspense, type ComponentProps } from 'react'

const Loaded = lazy(async () => ({ default: (await import('./codeEditor.tsx')).CodeEditor }))

export const CodeEditor = (props: ComponentProps<typeof Loaded>) => (
  <Suspense>
    <Loaded {...props} />
  </Suspense>
)
