// What the dialogs share that look through the whole library for something to mend.

import { useEffect, useRef, useState } from 'react'
import { Icon } from '../parts/icons.tsx'
import { oneClick } from '../parts/oneClick.ts'

/** Searches when the dialog opens and after each repair. `found` is undefined until then, and when the search failed. */
export function useSearch<T>(search: () => Promise<T | undefined>) {
  const [answer, setAnswer] = useState<{ found: T | undefined }>()
  const repairing = useRef(false)
  useEffect(() => void search().then(found => setAnswer({ found })), [search])

  /** What a click on a repair does. There is one at a time. */
  const repair = (act: () => Promise<void>) =>
    oneClick(async () => {
      if (repairing.current) return
      repairing.current = true
      await act()
      setAnswer({ found: await search() })
      repairing.current = false
    })
  return { found: answer?.found, searching: !answer, repair }
}

/** The good news that there is nothing. Its 🎉 comes from the icon set, since not every system has a font with emoji. */
export const NothingFound = ({ text }: { text: string }) => (
  <p className="tq-modal__empty">
    {text.replace('🎉', '')}
    <span className="tq-emoji">
      🎉
      <Icon name="celebrate" />
    </span>
  </p>
)
