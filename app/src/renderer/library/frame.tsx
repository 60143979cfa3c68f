// What frames the library window's panes: header with search and theme switch, toolbar, splitters, panes' bars,
// batch bar, footer; and the screen of a window without a library.

import { useEffect, useRef, useState, type PointerEvent } from 'react'
import type { LayoutSettings } from '#core/shared/settings.ts'
import type { MenuCommand } from '#core/shared/commands.ts'
import type { TextKey } from '#core/shared/i18n.ts'
import { IconButton } from '../parts/IconButton.tsx'
import { Icon, type IconName } from '../parts/icons.tsx'
import { isEnter } from '../parts/isEnter.ts'
import { AssistantPanel } from './AssistantPanel.tsx'
import { runCommand } from './menuCommands.ts'
import { AnnotationBody, ViewPane } from '../entry/panes.tsx'
import { TexPreviewPane } from '../entry/TexPreview.tsx'
import { useStore, useStoreApi, useT } from '../state/store.ts'
import { shownThemeIsDark } from '../state/theme.ts'
import { visibleRows } from '../state/listing.ts'

/**
 * Where `low` exceeds `high`, `high` wins: clamp(250, 300, 200) gives 200. BatchBar gets such
 * limits when the window is narrower than the bar and its margins.
 */
const clamp = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high)
/**
 * Does nothing while no table body is in the document. `preventScroll` keeps the view where it is,
 * since focusing would otherwise scroll the element into sight.
 */
export const focusTable = () => document.querySelector<HTMLElement>('.tq-table__body')?.focus({ preventScroll: true })

export function Welcome() {
  const t = useT()
  return (
    <main className="tq-welcome">
      <Icon name="emblem" className="tq-welcome__emblem" />
      <h1>Quireworks</h1>
      <p>{t('welcome.tagline')}</p>
      <div className="tq-welcome__actions">
        <button className="tq-btn tq-btn--primary" onClick={() => void globalThis.tomarel.openDialog()}>
          {t('welcome.open')}
        </button>
        <button className="tq-btn" onClick={() => void globalThis.tomarel.newDocument()}>
          {t('welcome.new')}
        </button>
      </div>
      <p>{t('welcome.hint')}</p>
    </main>
  )
}

/**
 * A missing `displayName` stands for having no library to name: the product name takes its place,
 * and the count and the save mark are left out. Saving goes before unsaved, so while both flags
 * are set the saving text is shown and not the dot.
 */
export function Header() {
  const t = useT()
  const name = useStore(state => state.displayName)
  const count = useStore(state => state.itemCount)
  const warnings = useStore(state => state.warnings)
  const saving = useStore(state => state.saving)
  const dirty = useStore(state => state.dirty)
  return (
    <header className="tq-header">
      <span className="tq-header__name">
        {name ?? 'Quireworks'}
        {name && (saving || dirty) && (
          <span title={t(saving ? 'header.saving' : 'header.unsaved')}>{saving ? t('header.savingInline') : ' •'}</span>
        )}
      </span>
      {name && (
        <span className="tq-header__count">
          {t(count === 1 ? 'header.publication' : 'header.publications', { count })}
        </span>
      )}
      <span className="tq-gap" />
      {warnings > 0 && (
        <span className="tq-header__warnings">
          <Icon name="warning" />{' '}
          {t(warnings === 1 ? 'header.parseWarning' : 'header.parseWarnings', { count: warnings })}
        </span>
      )}
      <SearchBox />
      <ThemeToggle />
    </header>
  )
}

/**
 * The input draws the store's `query`, so a query that is changed elsewhere shows up here too. The
 * button flips the `fullTextSearch` setting, and the placeholder and the tooltip follow from it.
 */
function SearchBox() {
  const t = useT()
  const query = useStore(state => state.query)
  const setQuery = useStore(state => state.setQuery)
  const fullText = useStore(state => state.settings.fullTextSearch)
  const setFullTextSearch = useStore(state => state.setFullTextSearch)
  return (
    <div className="tq-input tq-search">
      <button
        className={`tq-btn tq-btn--quiet tq-btn--small tq-btn--icon tq-search__pdf${fullText ? ' tq-search__pdf--on' : ''}`}
        aria-pressed={fullText}
        aria-label={t('search.pdfToggle')}
        title={t(fullText ? 'search.pdfOn' : 'search.pdfOff')}
        onClick={() => void setFullTextSearch(!fullText)}
      >
        <Icon name="pdf" />
      </button>
      <input
        className="tq-search__input"
        type="text"
        value={query}
        placeholder={t(fullText ? 'search.placeholderFull' : 'search.placeholder')}
        aria-label={t('search.filter')}
        spellCheck={false}
        onChange={event => void setQuery(event.target.value)}
        onKeyDown={event => {
          // Down leads from the search to its hits.
          if (event.key === 'ArrowDown') focusTable()
        }}
      />
    </div>
  )
}

function ThemeToggle() {
  const t = useT()
  const store = useStoreApi()
  // The tooltip and the icon stand for the theme that a click leads to: while the dark one is
  // shown, they offer the light one.
  const dark = shownThemeIsDark(useStore(state => state.settings.theme))
  return (
    <button
      className="tq-btn tq-btn--quiet tq-btn--icon"
      aria-label={t('theme.toggle')}
      title={t(dark ? 'theme.switchLight' : 'theme.switchDark')}
      onClick={() => void runCommand('toggleTheme', store)}
    >
      <Icon name={dark ? 'themeLight' : 'themeDark'} />
    </button>
  )
}

export function Toolbar() {
  const store = useStoreApi()
  // Without a selected entry, Duplicate and Delete are disabled. The delete handler tests the id
  // again, which also narrows its type for the edit.
  const itemId = useStore(state => state.selectedItemId)
  /** The keys that follow belong to the table. */
  const press = (act: () => unknown) => () => {
    // Comes before the action, so that focus which the action sets itself is not taken away again.
    focusTable()
    void act()
  }
  // For New and Duplicate. Online and Macros call `runCommand` directly and do not send the focus
  // to the table.
  const run = (command: MenuCommand) => press(() => runCommand(command, store))
  return (
    <div className="tq-toolbar" role="toolbar">
      <Tool icon="plus" label="toolbar.new" onClick={run('newPublication')} />
      <Tool icon="duplicate" label="toolbar.duplicate" disabled={!itemId} onClick={run('duplicate')} />
      <Tool
        icon="trash"
        label="toolbar.delete"
        disabled={!itemId}
        // The primary entry alone; the menu's Delete takes the whole selection.
        onClick={press(() => itemId && store.getState().edit({ kind: 'deleteEntry', itemId }))}
      />
      <span className="tq-gap" />
      <Tool icon="online" label="toolbar.online" onClick={() => void runCommand('online', store)} />
      <Tool label="toolbar.macros" onClick={() => void runCommand('editMacros', store)} />
    </div>
  )
}

/**
 * `disabled` and `onClick` are collected in `button` and spread onto the element; the prop type
 * lets nothing else through that could replace the class.
 */
function Tool({
  icon,
  label,
  ...button
}: {
  icon?: IconName
  label: TextKey
  disabled?: boolean
  onClick: () => void
}) {
  const t = useT()
  return (
    <button className="tq-btn tq-btn--quiet" {...button}>
      {icon && <Icon name={icon} />}
      {t(label)}
    </button>
  )
}

export function Footer() {
  const t = useT()
  // Only the row count depends on an open document; the loading, importing and error texts can
  // appear without one.
  const open = useStore(state => state.documentId !== undefined)
  const rows = useStore(state => state.rows)
  const total = useStore(state => state.total)
  // The count goes by `searched`, not by the `query` that the search box edits.
  const query = useStore(state => state.searched)
  const ftsIds = useStore(state => state.ftsIds)
  const groups = useStore(state => state.groups)
  const selectedGroupId = useStore(state => state.selectedGroupId)
  const loading = useStore(state => state.loading)
  const importing = useStore(state => state.importing)
  const summary = useStore(state => state.importSummary)
  const error = useStore(state => state.error)

  // Undefined if no group has the selected id; the count then stands without a prefix.
  const group = groups.find(({ id }) => id === selectedGroupId)?.name
  // A blank query filters nothing, so the rows are not gone through and the total is taken as it
  // is.
  const shown = query.trim() ? visibleRows(rows, query, ftsIds).length : total
  // With 3 hits among 40 rows the text gives both numbers. A query that all 40 match reads like no
  // query at all, because only the numbers are compared.
  const count =
    shown === total
      ? t(total === 1 ? 'footer.row' : 'footer.rows', { count: total })
      : t('footer.rowsOf', { filtered: shown, total })
  // Parts with a zero are dropped: 3 created, 0 linked and 1 for review give two parts, joined by
  // a comma. If nothing is left, the footer shows no import message. `as const` keeps the keys as
  // literal types, which `t` needs to accept them.
  const imported = summary
    ? (
        [
          ['footer.importCreated', summary.created],
          ['footer.importLinked', summary.linked],
          ['footer.importReview', summary.review],
        ] as const
      )
        .filter(([, number]) => number > 0)
        .map(([key, number]) => t(key, { count: number }))
    : []
  return (
    <footer className="tq-footer">
      {open && (
        <span>
          {group ? `${group}: ` : ''}
          {count}
        </span>
      )}
      {loading && <span>{t('common.loading')}</span>}
      {importing && <span>{t('footer.importing')}</span>}
      {!importing && imported.length > 0 && <span>{t('footer.imported', { parts: imported.join(', ') })}</span>}
      {error && (
        <span className="tq-footer__error" role="alert">
          {t('footer.error', { error })}
        </span>
      )}
    </footer>
  )
}

/** Reports the pointer's way while it is dragged; the arrow keys move it too. Each drag or key begins and ends with a call. */
export function Splitter({
  orientation,
  label,
  value,
  low,
  high,
  onStart,
  onDrag,
  onCommit,
}: {
  orientation: 'vertical' | 'horizontal'
  label: string
  /** The size that it sets, between the least and the greatest. */
  value: number
  /**
   * The limits are only announced to assistive technology here. The splitter does not hold to
   * them, so whoever handles `onDrag` must clamp.
   */
  low: number
  high: number
  /**
   * Comes before the first `onDrag` of a drag and before that of each arrow key, so the receiver
   * can settle the size from which it counts.
   */
  onStart: () => void
  /**
   * The way in pixels since the previous call, not since the drag began; the receiver adds the
   * steps up. Positive is to the right or down.
   */
  onDrag: (delta: number) => void
  onCommit: () => void
}) {
  const vertical = orientation === 'vertical'
  // The pointer's last position, or undefined while no drag is on. Zero is a real position, so the
  // checks compare with undefined. Nothing drawn depends on it, so a ref spares a render for each
  // move.
  const from = useRef<number>(undefined)
  const at = (event: PointerEvent) => (vertical ? event.clientX : event.clientY)
  // Serves both the release and the cancelling of the pointer. The guard lets `onCommit` run once
  // for a drag and not at all for a release without one.
  const end = () => {
    if (from.current === undefined) return
    from.current = undefined
    document.body.classList.remove('tq-resizing')
    onCommit()
  }
  return (
    <div
      className={`tq-splitter${vertical ? '' : ' tq-splitter--horizontal'}`}
      role="separator"
      tabIndex={0}
      aria-orientation={orientation}
      aria-label={label}
      aria-valuenow={value}
      aria-valuemin={low}
      aria-valuemax={high}
      onPointerDown={event => {
        // Captured, the pointer is followed over frames and out of the window.
        event.currentTarget.setPointerCapture(event.pointerId)
        from.current = at(event)
        // Marks the whole page as resizing for as long as the drag lasts; `end` takes the class
        // off again.
        document.body.classList.add('tq-resizing')
        onStart()
      }}
      onPointerMove={event => {
        // Moves also arrive when the pointer merely passes over the splitter.
        if (from.current === undefined) return
        onDrag(at(event) - from.current)
        // Makes the next step relative to this one: pressed at 300 and moved to 310 and then 305,
        // the splitter reports 10 and -5.
        from.current = at(event)
      }}
      onPointerUp={end}
      onPointerCancel={end}
      onKeyDown={event => {
        const [back, on] = vertical ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']
        // An arrow key moves by 16 pixels. Any other key, such as Tab or an arrow across the
        // splitter's direction, gives 0 and keeps its usual effect, because the return comes
        // before `preventDefault`.
        const step = event.key === back ? -16 : event.key === on ? 16 : 0
        if (!step) return
        event.preventDefault()
        // One key press is a whole drag in itself: start, a single step, commit. A key held down
        // therefore commits at each repeat.
        onStart()
        onDrag(step)
        onCommit()
      }}
    />
  )
}

/**
 * `sign` turns the pointer's way into growth. The left pane grows as the pointer goes right; the
 * right and bottom panes lie beyond their splitters and shrink as it goes right or down. `pane`
 * must match the class that the pane draws, or `onStart` finds nothing to measure.
 */
const PANES = {
  leftPaneWidth: { pane: '.tq-sidebar', extent: 'offsetWidth', low: 150, high: 500, sign: 1 },
  rightPaneWidth: { pane: '.tq-rightpane', extent: 'offsetWidth', low: 240, high: 800, sign: -1 },
  bottomPanelHeight: { pane: '.tq-bottompanel', extent: 'offsetHeight', low: 80, high: 600, sign: -1 },
} as const
type PaneSize = keyof typeof PANES

/** What a splitter of this size calls: the layout follows the drag and is written once, at its end. */
export function useSplitter(size: PaneSize) {
  const store = useStoreApi()
  const { low, high, sign } = PANES[size]
  const value = useStore(state => state.settings.layout[size])
  return {
    value,
    low,
    high,
    // In a small window the panes may be smaller than the layout has them.
    onStart: () => {
      // All the panes present are measured, not just the dragged one, so the layout agrees with
      // the screen before the first step is added. A pane that is not in the document is left out
      // and keeps its stored size.
      const shown: Partial<LayoutSettings> = {}
      for (const [name, { pane, extent }] of Object.entries(PANES) as [PaneSize, (typeof PANES)[PaneSize]][]) {
        const element = document.querySelector<HTMLElement>(pane)
        if (element) shown[name] = element[extent]
      }
      // With `false` the layout changes in the store without being written yet; the same holds for
      // each step of the drag.
      store.getState().setLayout(shown, false)
    },
    onDrag: (delta: number) => {
      // Read afresh at each call: several moves may come before the next render, and each has to
      // build on the one before.
      const { settings, setLayout } = store.getState()
      // For a right pane of 400, a step of 10 to the right gives 400 - 10 = 390. At 800 a step of
      // -5 would give 805 and is held at 800.
      const value = clamp(settings.layout[size] + sign * delta, low, high)
      setLayout({ [size]: value } as Partial<LayoutSettings>, false)
    },
    // The sizes are in the store already, so the change is empty; leaving out `false` is what gets
    // them written.
    onCommit: () => store.getState().setLayout({}),
  }
}

/**
 * The type parameter ties the options, the current value and the callback to one set of names. A
 * value that is not among the options leaves every button unchecked, which RightPane relies on
 * while the assistant is shown.
 */
function PaneSwitch<Value extends string>({
  label,
  value,
  options,
  onChange,
}: {
  label: string
  value: Value
  /**
   * Pairs of a value and its text, already translated.
   */
  options: [Value, string][]
  onChange: (value: Value) => void
}) {
  return (
    <div className="tq-switch" role="radiogroup" aria-label={label}>
      {options.map(([option, text]) => (
        <button
          key={option}
          className={`tq-rptab${option === value ? ' tq-rptab--on' : ''}`}
          role="radio"
          aria-checked={option === value}
          onClick={() => onChange(option)}
        >
          {text}
        </button>
      ))}
    </div>
  )
}

/**
 * Caps the pane's minimum width. A pane set narrower than this takes its own width as the minimum:
 * min(240, 260) = 240.
 */
const LEAST_SIDE_PANE = 260

export function RightPane() {
  const t = useT()
  const setLayout = useStore(state => state.setLayout)
  const width = useStore(state => state.settings.layout.rightPaneWidth)
  const content = useStore(state => state.settings.layout.rightPaneContent)
  // Serves as the assistant's key, so changing the document mounts a fresh panel instead of
  // reusing the old one with its state.
  const documentId = useStore(state => state.documentId)
  const assistant = content === 'assistant'
  // Three controls share this: the details option, a second click on the assistant button, and the
  // assistant's own close button.
  const showDetails = () => setLayout({ rightPaneContent: 'details' })
  return (
    <aside className="tq-rightpane" style={{ width, minWidth: Math.min(width, LEAST_SIDE_PANE) }}>
      <div className="tq-panebar">
        <PaneSwitch
          label={t('panel.content')}
          value={content}
          options={[['details', t('panel.details')]]}
          onChange={showDetails}
        />
        <button
          className={`tq-rptab${assistant ? ' tq-rptab--on' : ''}`}
          aria-pressed={assistant}
          onClick={() => (assistant ? showDetails() : setLayout({ rightPaneContent: 'assistant' }))}
        >
          <Icon name="assistant" />
          {t('panel.claude')}
        </button>
        <span className="tq-gap" />
        <HideButton label={t('panel.hide')} onClick={() => setLayout({ rightPaneVisible: false })} />
      </div>
      {assistant ? (
        <AssistantPanel key={documentId} closeButton={<HideButton label={t('common.close')} onClick={showDetails} />} />
      ) : (
        <ViewPane />
      )}
    </aside>
  )
}

/**
 * Two of the three contents are the same component with a different `tabbed`, so React keeps it
 * mounted when the user switches between them. Going to or from the TeX preview mounts anew.
 */
export function BottomPanel() {
  const t = useT()
  const setLayout = useStore(state => state.setLayout)
  const height = useStore(state => state.settings.layout.bottomPanelHeight)
  const content = useStore(state => state.settings.layout.bottomPaneContent)
  return (
    <section className="tq-bottompanel" style={{ height }}>
      <div className="tq-panebar">
        <PaneSwitch
          label={t('panel.content')}
          value={content}
          options={[
            ['annotation', t('panel.annotation')],
            ['tabbed', t('panel.tabbed')],
            ['texPreview', t('panel.texPreview')],
          ]}
          onChange={bottomPaneContent => setLayout({ bottomPaneContent })}
        />
        <span className="tq-gap" />
        <HideButton label={t('panel.hideBottom')} onClick={() => setLayout({ bottomPanelVisible: false })} />
      </div>
      {content === 'texPreview' ? <TexPreviewPane /> : <AnnotationBody tabbed={content === 'tabbed'} />}
    </section>
  )
}

/**
 * Only draws the cross; the caller decides whether it hides a pane or merely changes what the pane
 * shows.
 */
const HideButton = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <IconButton icon="close" label={label} className="tq-btn--quiet tq-btn--small" onClick={onClick} />
)

/** The gap between the batch bar and a bottom panel below it. */
const PANEL_GAP_PX = 12

export function BatchBar() {
  const t = useT()
  const count = useStore(state => state.selectedIds.length)
  const batchEdit = useStore(state => state.batchEdit)
  const panel = useStore(state => state.settings.layout.bottomPanelVisible)
  const [field, setField] = useState('')
  const [value, setValue] = useState('')
  const [keyword, setKeyword] = useState('')
  // Undefined until the first measurement. It is applied only while the bottom panel is visible;
  // otherwise the bar gets no inline position.
  const [place, setPlace] = useState<{ left: number; bottom: number }>()
  const bar = useRef<HTMLDivElement>(null)
  // One selected entry is not a batch; the bar needs at least two.
  const shown = count > 1

  // Keeps the bar above the bottom panel and centred on the middle pane. Effects run after the bar
  // is in the document, so `bar.current` is set by the time `measure` reads it. With no bar, no
  // panel, or either element missing, there is nothing to follow.
  useEffect(() => {
    const centre = document.querySelector('.tq-centre')
    const below = document.querySelector('.tq-bottompanel')
    if (!shown || !panel || !centre || !below) return undefined
    const measure = () => {
      const { left, width } = centre.getBoundingClientRect()
      // Half the bar plus a margin of 8 pixels, since `left` is the bar's middle. A bar of 700
      // gives 358; in a window of 900 a middle of 600 is then held at 900 - 358 = 542.
      const half = bar.current!.offsetWidth / 2 + 8
      setPlace({
        left: clamp(left + width / 2, half, innerWidth - half),
        bottom: innerHeight - below.getBoundingClientRect().top + PANEL_GAP_PX,
      })
    }
    // An observer reports once as soon as it starts observing, which makes the first measurement.
    // Later it catches changes that leave the window's size alone, such as a dragged splitter.
    const observer = new ResizeObserver(measure)
    observer.observe(centre)
    observer.observe(below)
    addEventListener('resize', measure)
    return () => {
      observer.disconnect()
      removeEventListener('resize', measure)
    }
  }, [shown, panel])

  // Must stay below the hooks, which React needs in the same order at each render. The component
  // itself stays mounted, so half-typed input survives while the bar is away.
  if (!shown) return null
  const set = () => {
    // Enter in the value box gets here even while the button is disabled. The field name is
    // trimmed, but the value goes on as typed and may be empty.
    if (!field.trim()) return
    focusTable()
    void batchEdit({ kind: 'setField', field: field.trim(), value })
    // Cleared at once, without waiting for the edit to finish.
    setField('')
    setValue('')
  }
  // Shared by both keyword buttons; Enter in the keyword box adds. A blank keyword is ignored here
  // too, because Enter does not pass through the disabled button.
  const changeKeyword = (kind: 'addKeyword' | 'removeKeyword') => {
    if (!keyword.trim()) return
    focusTable()
    void batchEdit({ kind, keyword: keyword.trim() })
    setKeyword('')
  }
  return (
    <div
      ref={bar}
      className="tq-batchbar"
      role="toolbar"
      aria-label={t('batch.actions')}
      style={panel ? place : undefined}
    >
      <span className="tq-batchbar__count">{t('common.itemsSelected', { count })}</span>
      <input
        className="tq-input"
        placeholder={t('batch.field')}
        aria-label={t('batch.field')}
        value={field}
        onChange={event => setField(event.target.value)}
      />
      <input
        className="tq-input"
        placeholder={t('batch.value')}
        aria-label={t('batch.value')}
        value={value}
        onChange={event => setValue(event.target.value)}
        onKeyDown={event => isEnter(event) && set()}
      />
      <button className="tq-btn" disabled={!field.trim()} onClick={set}>
        {t('batch.set')}
      </button>
      <input
        className="tq-input"
        style={{ marginLeft: 12 }}
        placeholder={t('batch.keyword')}
        aria-label={t('batch.keyword')}
        value={keyword}
        onChange={event => setKeyword(event.target.value)}
        onKeyDown={event => isEnter(event) && changeKeyword('addKeyword')}
      />
      <button className="tq-btn" disabled={!keyword.trim()} onClick={() => changeKeyword('addKeyword')}>
        <Icon name="plus" />
        {t('batch.addKeyword')}
      </button>
      <button className="tq-btn" disabled={!keyword.trim()} onClick={() => changeKeyword('removeKeyword')}>
        <Icon name="removeMinus" />
        {t('batch.removeKeyword')}
      </button>
    </div>
  )
}
