// What a window shows of one entry or of several: the editable pane of the editor window, the panels beside and below
// the table.

import { Fragment, useLayoutEffect, useRef, type DragEvent } from 'react'
import type { ItemDetail } from '#core/shared/contract.ts'
import { useHeldOver } from '../parts/heldOver.ts'
import { Icon } from '../parts/icons.tsx'
import { MathText } from '../parts/math.tsx'
import { journalNamed } from './journalCover.ts'
import { hydratePanel } from './panel.tsx'
import {
  Attachments,
  CitationBlock,
  Fields,
  Identity,
  NotesSection,
  PreviewCard,
  pressLink,
  showHtml,
} from './sections.tsx'
import { useStore, useStoreApi, useT } from '../state/store.ts'

/** The loaded detail, when it is that of the primary entry. */
function useDetail(): { detail: ItemDetail | undefined; selected: boolean; loading: boolean } {
  const detail = useStore(state => state.detail)
  const itemId = useStore(state => state.selectedItemId)
  const loading = useStore(state => state.detailLoading)
  // An entry that is selected but not loaded yet gives `selected` true and no detail, so callers
  // can tell it from no selection at all. The detail of the entry selected before is withheld, not
  // shown under the new selection.
  return { detail: detail && detail.id === itemId ? detail : undefined, selected: itemId !== undefined, loading }
}

export function DetailPane() {
  const t = useT()
  const { detail, selected, loading } = useDetail()
  if (!selected) return <p className="tq-detail tq-hint">{t('detail.emptyEdit')}</p>
  // Without a detail the hint says that it is loading, or stays an empty paragraph when nothing is
  // being loaded.
  if (!detail) return <p className="tq-detail tq-hint">{loading && t('common.loading')}</p>
  // `Identity` alone is keyed here, so its half-typed cite key ends with the entry. `Fields` and
  // `NotesSection` tie their state to the entry id themselves.
  return (
    <div className="tq-entry">
      <div className="tq-entry__preview">
        <JournalCover detail={detail} />
        <PreviewCard detail={detail} />
        <CitationBlock detail={detail} />
      </div>
      <div className="tq-entry__form">
        <div className="tq-form">
          <Identity key={detail.id} detail={detail} />
          <Fields detail={detail} />
          <NotesSection detail={detail} />
          <Attachments detail={detail} />
        </div>
      </div>
    </div>
  )
}

/**
 * Tells TypeScript that JSX may hold this custom element, and that both ids must be given as
 * attributes.
 */
declare module 'react' {
  namespace JSX {
    interface IntrinsicElements {
      'tq-journal-cover': Attributes & { 'doc-id': string; 'item-id': string }
    }
  }
}

/** A new element takes its place when the entry names another journal. */
export function JournalCover({ detail }: { detail: ItemDetail }) {
  const documentId = useStore(state => state.documentId)
  // Between two entries of the same journal the key is equal, so React keeps the element and only
  // changes `item-id`. Nothing is drawn while no document is open.
  return documentId && <tq-journal-cover key={journalNamed(detail)} doc-id={documentId} item-id={detail.id} />
}

/** A panel that the main process rendered, made live again whenever it changes. */
function Panel({ html }: { html: string }) {
  const host = useRef<HTMLDivElement>(null)
  // A layout effect runs before the browser paints, so neither the emptied panel nor a wrong tab
  // shows for a moment.
  useLayoutEffect(() => {
    const element = host.current!
    // Must be read before `showHtml`, which throws away the old tabs together with the mark of the
    // active one.
    const tab = element.querySelector<HTMLElement>('.tq-tab--active')?.dataset.tab
    showHtml(element, html)
    const end = hydratePanel(element)
    // An edit of the entry leaves its tab open.
    if (tab) element.querySelector<HTMLElement>(`.tq-tab[data-tab="${CSS.escape(tab)}"]`)?.click()
    // React calls this before the next HTML is put in and when the panel goes, so each
    // `hydratePanel` is ended before another begins.
    return end
  }, [html])
  // The div has no children as far as React knows, so a new render leaves alone what the effect
  // put into it.
  return <div ref={host} onKeyDown={pressLink} />
}

export function ViewPane() {
  const t = useT()
  const store = useStoreApi()
  const several = useStore(state => state.selectedIds.length > 1)
  const multiHtml = useStore(state => state.multiPanel?.detailsHtml)
  const { detail, selected, loading } = useDetail()
  const { over, enter, leave, end } = useHeldOver()

  // Several selected entries take precedence over a loaded detail. This return has to stay below
  // the hooks, which must run in the same order at each render, and it comes before the drag
  // handlers: files can be dropped on one entry only.
  if (several)
    return (
      <div className="tq-detail" role="region" aria-label={t('panel.details')} tabIndex={0}>
        {multiHtml ? <Panel html={multiHtml} /> : <p className="tq-hint">{t('common.loading')}</p>}
      </div>
    )

  /** Handles the drag here, not in the window around the pane. */
  const files = (event: DragEvent) => {
    // While a drag is under way the browser reveals only the types of what is dragged, not the
    // files themselves. Dragged text or rows give false and pass on to the window untouched.
    if (!event.dataTransfer.types.includes('Files')) return false
    // Without this the browser would refuse the drop, or open the dropped file in place of the
    // page.
    event.preventDefault()
    event.stopPropagation()
    return true
  }
  // `detail` is that of the render in which the drop came, so the files go to that entry even if
  // another is selected while their paths are awaited.
  async function attach(dropped: File[]) {
    if (!detail) return
    const paths = await Promise.all(dropped.map(file => globalThis.tomarel.pathForFile(file)))
    // A file without a path is left out. If three are dropped and one has none, two are attached;
    // if none has a path, the store isn't called.
    const found = paths.filter(Boolean)
    if (found.length) await store.getState().addAttachment(detail.id, found)
  }
  return (
    <div
      className={`tq-detail${over ? ' tq-detail--dropping' : ''}`}
      onDragEnter={event => {
        if (files(event)) enter(true)
      }}
      onDragOver={event => {
        if (files(event)) event.dataTransfer.dropEffect = 'copy'
      }}
      onDragLeave={event => {
        if (files(event)) leave()
      }}
      onDrop={event => {
        if (!files(event)) return
        // A drop is not followed by a dragleave, so the highlight has to be ended here.
        end()
        void attach([...event.dataTransfer.files])
      }}
    >
      {detail ? (
        detail.detailsPanelHtml ? (
          <Panel html={detail.detailsPanelHtml} />
        ) : (
          <PlainView detail={detail} />
        )
      ) : (
        <p className="tq-hint">{selected ? loading && t('common.loading') : t('detail.empty.select')}</p>
      )}
    </div>
  )
}

/** Stands in when the user's panel template fails. */
function PlainView({ detail }: { detail: ItemDetail }) {
  // Uses the same blocks as the editable pane, but with notes and attachments read-only. Editing
  // goes through `openEditor` instead.
  const t = useT()
  const openEditor = useStore(state => state.openEditor)
  return (
    <div>
      <div className="tq-view__actions">
        <button
          className="tq-btn tq-btn--small tq-btn--primary"
          title={t('view.editTitle')}
          onClick={() => openEditor(detail.id)}
        >
          <Icon name="edit" />
          {t('view.edit')}
        </button>
      </div>
      <JournalCover detail={detail} />
      <PreviewCard detail={detail} />
      <CitationBlock detail={detail} />
      <ReadOnlyFields detail={detail} />
      <NotesSection detail={detail} readOnly />
      <Attachments detail={detail} readOnly />
    </div>
  )
}

/**
 * Cite key and type come first because they are not among `detail.fields`. Values pass through
 * `MathText`, and an inherited one gets a badge beside its name.
 */
function ReadOnlyFields({ detail }: { detail: ItemDetail }) {
  const t = useT()
  return (
    <>
      <h3 className="tq-detail__section">{t('view.fields')}</h3>
      <dl className="tq-viewfields">
        <dt>{t('column.citeKey')}</dt>
        <dd className="tq-viewfields__mono">{detail.citeKey}</dd>
        <dt>{t('column.type')}</dt>
        <dd>{detail.type}</dd>
        {detail.fields.map(({ name, value, isInherited }) => (
          <Fragment key={name}>
            <dt>
              {name}
              {isInherited && <span className="tq-field__badge"> {t('view.inherited')}</span>}
            </dt>
            <dd>
              <MathText text={value} />
            </dd>
          </Fragment>
        ))}
      </dl>
    </>
  )
}

/** The body of the bottom panel. */
export function AnnotationBody({ tabbed }: { tabbed: boolean }) {
  const t = useT()
  const several = useStore(state => state.selectedIds.length > 1)
  const multiHtml = useStore(state => state.multiPanel?.bottomHtml)
  const { detail, selected } = useDetail()
  // With several entries `tabbed` makes no difference. With one, it picks between two renderings
  // of the same detail, and the result is undefined until that detail is there.
  const html = several ? multiHtml : tabbed ? detail?.bottomPanelTabbedHtml : detail?.bottomPanelHtml
  // Missing HTML means loading for several entries. For a single selected entry the hint stays
  // empty, and only without a selection does it ask for one.
  return (
    <div className={`tq-bottompanel__body${several ? ' tq-bottompanel__body--multi' : ''}`}>
      {html ? (
        <Panel html={html} />
      ) : (
        <p className="tq-hint">{several ? t('common.loading') : !selected && t('panel.selectAnnotation')}</p>
      )}
    </div>
  )
}
