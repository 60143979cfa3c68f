// The selected entries as a reference list that the user's own LaTeX sets.

import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { messageOf } from '#core/shared/messageOf.ts'
import { readDrawing } from '../parts/drawing.ts'
import { showPdf } from '../parts/pdf.ts'
import { useStore, useStoreApi, useT } from '../state/store.ts'

/**
 * The wait after a change of the selection. Stepping through three entries faster than this sets
 * only the last.
 */
const REFRESH_DEBOUNCE_MS = 350

/**
 * The effect only asks the store for a preview. The result comes back through `texPreviewState`,
 * which the returns below show.
 */
export function TexPreviewPane() {
  const t = useT()
  const store = useStoreApi()
  const documentId = useStore(state => state.documentId)
  // Joined to one string, so a new array with the same ids doesn't start another run, and no
  // selection is simply empty.
  const selection = useStore(state => state.selectedIds).join(' ')
  const { loading, error, kind, svgs, pdfBytes } = useStore(state => state.texPreviewState)
  // True until the first run is planned, which then goes without the wait, even if the pane opened
  // with nothing selected.
  const opened = useRef(true)

  useEffect(() => {
    if (!documentId || !selection) return undefined
    const timer = setTimeout(() => void store.getState().texPreview(), opened.current ? 0 : REFRESH_DEBOUNCE_MS)
    opened.current = false
    // Drops a run that is still waiting; one that has begun goes on.
    return () => clearTimeout(timer)
  }, [store, documentId, selection])

  // The selection is checked first, because the store may still hold the result of an earlier one.
  // The last return covers the time before there is any result.
  if (!selection) return <Message text={t('panel.texPreviewHint')} />
  if (loading) return <Message text={t('panel.texPreviewLoading')} />
  if (error) return <Failure text={error} />
  if (kind === 'svg' && svgs?.length) return <Drawings svgs={svgs} />
  if (kind === 'pdf' && pdfBytes) return <Pages bytes={pdfBytes} />
  return <Message text={t('panel.texPreviewLoading')} />
}

const Message = ({ text }: { text: string }) => (
  <div className="tq-bottompanel__body">
    <p className="tq-hint">{text}</p>
  </div>
)

const Failure = ({ text }: { text: string }) => (
  <div className="tq-bottompanel__body">
    <pre className="tq-error">{text}</pre>
  </div>
)

function Drawings({ svgs }: { svgs: string[] }) {
  const host = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    // Each page gets its own prefix, the first "page1-", and one that can't be read is left out.
    // React renders no children into this box, so replacing them by hand doesn't clash with it.
    host.current!.replaceChildren(...svgs.flatMap((svg, page) => readDrawing(svg, `page${page + 1}-`) ?? []))
  }, [svgs])
  return <div ref={host} className="tq-bottompanel__body" />
}

function Pages({ bytes }: { bytes: Uint8Array }) {
  const host = useRef<HTMLDivElement>(null)
  const [error, setError] = useState<string>()
  useEffect(() => {
    // Each set of bytes has its own controller, so the drawing of old pages ends when new ones
    // come or the pane closes. A failure after that is ignored.
    const shown = new AbortController()
    showPdf(host.current!, bytes, shown).catch((failure: unknown) => {
      if (!shown.signal.aborted) setError(messageOf(failure))
    })
    return () => shown.abort()
  }, [bytes])
  return error ? <Failure text={error} /> : <div ref={host} className="tq-pages" />
}
