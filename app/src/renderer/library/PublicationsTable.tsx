// The list of publications. Only the lines near the viewport exist in the page; rows arrive sorted from the main process.

import { useVirtualizer } from '@tanstack/react-virtual'
import {
  memo,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
} from 'react'
import { LABEL_COLORS } from '#core/model/colors.ts'
import type { PublicationRow } from '#core/shared/contract.ts'
import { formatCiteCommand } from './citeCommand.ts'
import {
  buildColumns,
  columnWidths,
  nextTypeMatch,
  reorderColumns,
  rowColorStyle,
  rowNeedsScroll,
  type Column,
} from './columns.tsx'
import { FloatingMenu, type MenuPoint } from '../parts/ContextMenu.tsx'
import { CITEKEYS } from './GroupsSidebar.tsx'
import { focusTable } from '../parts/focus.ts'
import { Icon } from '../parts/icons.tsx'
import { runCommand } from './menuCommands.ts'
import { useStore, useStoreApi, useT } from '../state/store.ts'
import { findDefaultGroupId, placeLeft, visibleRows } from '../state/listing.ts'

/**
 * Marks a drag as that of a column header. Headers take a drop only when this type is present, so
 * a publication dragged across them is ignored.
 */
const COL_DND = 'application/x-tomarel-col'
/**
 * Used as the virtualizer's row size and in the scroll arithmetic below. Nothing measures the
 * drawn lines, so their styled height has to agree with it: row n reaches from n * 28 to (n + 1) *
 * 28 pixels.
 */
const ROW_HEIGHT = 28
const MIN_COL_WIDTH = 24
const TYPE_AHEAD_RESET_MS = 700
const OVERSCAN = 12
/** What the batch bar covers at the lower end. */
const BATCH_BAR_PX = 56

/**
 * An index into shown is the common coordinate here: the virtualizer, the primary entry and the
 * keys all count in it. The focus stays on the body while aria-activedescendant points to the
 * primary line, so a line can leave the page on scrolling without taking the focus along.
 */
export function PublicationsTable() {
  const t = useT()
  const store = useStoreApi()
  const shown = useStore(visibleRows)
  const query = useStore(state => state.searched)
  const ftsIds = useStore(state => state.ftsIds)
  const groupId = useStore(state => state.selectedGroupId ?? findDefaultGroupId(state.groups))
  const groupName = useStore(state => state.groups.find(({ id }) => id === groupId)?.name)
  const selectedItemId = useStore(state => state.selectedItemId)
  const selectedIds = useStore(state => state.selectedIds)
  const loading = useStore(state => state.loading)
  const columnKeys = useStore(state => state.settings.columns)
  const stored = useStore(state => state.settings.columnWidths)

  // Holds the width under the pointer while a header is being dragged wider or narrower, and until
  // that width has been saved.
  const [resizing, setResizing] = useState<{ key: string; width: number }>()
  const [viewport, setViewport] = useState(0)
  const [menu, setMenu] = useState<MenuPoint & { row: PublicationRow; count: number }>()
  const body = useRef<HTMLDivElement>(null)
  const head = useRef<HTMLDivElement>(null)
  // Kept in a ref because typed letters change nothing that is drawn.
  const typed = useRef({ text: '', at: 0 })

  const selected = useMemo(() => new Set(selectedIds), [selectedIds])
  const columns = useMemo(() => buildColumns(columnKeys, t), [columnKeys, t])
  const widths = useMemo(() => columnWidths(columns, stored, viewport, resizing), [columns, stored, viewport, resizing])
  const total = widths.reduce((sum, width) => sum + width, 0)
  // -1 when nothing is selected or the search or group leaves the primary entry out; the code
  // below relies on that.
  const primaryIndex = useMemo(() => shown.findIndex(row => row.id === selectedItemId), [shown, selectedItemId])

  // With more than one entry selected, 56 pixels at the lower end count as covered, so
  // scrollToIndex doesn't leave its row beneath the batch bar.
  const virtual = useVirtualizer({
    count: shown.length,
    getScrollElement: () => body.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: OVERSCAN,
    scrollPaddingEnd: selectedIds.length > 1 ? BATCH_BAR_PX : 0,
  })

  // The observer below is set up once and would otherwise go on using the index from the first
  // render.
  const primary = useRef(primaryIndex)
  primary.current = primaryIndex

  useLayoutEffect(() => {
    const element = body.current!
    // The height before the change. It tells a shrinking body from a growing one and whether the
    // primary row was in view until then.
    let height = element.clientHeight
    const measure = () => {
      setViewport(element.clientWidth)
      // A panel that opens below doesn't push the primary entry out of view.
      const { scrollTop, clientHeight } = element
      // Scrolls just far enough for the row's lower edge. With row 20, scrollTop 100 and a height
      // that falls from 500 to 300, the edge is at 21 * 28 = 588, so scrollTop becomes 288.
      // Math.max keeps the position when the row still fits, and a row that was already out of
      // view isn't fetched.
      if (clientHeight < height && !rowNeedsScroll(primary.current, scrollTop, height, ROW_HEIGHT))
        element.scrollTop = Math.max(scrollTop, (primary.current + 1) * ROW_HEIGHT - clientHeight)
      height = clientHeight
    }
    // The first width is taken before the browser paints. The heights are equal on this call, so
    // it doesn't scroll.
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    // Whoever opens a library by keyboard goes on from its rows.
    element.focus()
    return () => observer.disconnect()
  }, [])

  /** Where the primary entry stood last. Once it was deleted, the keys go on from the place that it has left. */
  const stood = useRef<{ rows: PublicationRow[]; index: number; left?: number | undefined }>(undefined)

  // Another search or group is read from its top, where the best hits are, unless it holds the primary entry.
  const view = [query, ftsIds, groupId]
  // The view as it was when the rows last changed. The effect depends on shown alone, so a new
  // query or group counts only once its rows differ.
  const lastView = useRef(view)
  useEffect(() => {
    // The groups of a library that was just opened come after its rows.
    const isOther = view.some((part, i) => lastView.current[i] !== undefined && part !== lastView.current[i])
    // This effect has to stand before the next one: placeLeft needs the old rows and index, which
    // the next effect replaces if the primary entry is still listed. The ??= keeps the first place
    // found while later changes to the rows come in.
    lastView.current = view
    if (isOther) stood.current = undefined
    else if (stood.current) stood.current.left ??= placeLeft(stood.current.rows, stood.current.index, shown)
    // With the primary entry in the new rows, the scroll position is left to the effect that
    // brings that entry into view.
    if (isOther && primaryIndex < 0) body.current!.scrollTop = 0
  }, [shown])
  // Writes a new record without left, so a remembered gap is forgotten as soon as a primary entry
  // is listed again.
  useEffect(() => {
    if (primaryIndex >= 0) stood.current = { rows: shown, index: primaryIndex }
  }, [shown, primaryIndex])

  // The primary entry stays in view when another window, a search or a sort moved it.
  useEffect(() => {
    // A row that is in view stays where it is; one that isn't is centred, so that its neighbours
    // show as well.
    const element = body.current!
    if (rowNeedsScroll(primaryIndex, element.scrollTop, element.clientHeight, ROW_HEIGHT))
      virtual.scrollToIndex(primaryIndex, { align: 'center' })
  }, [selectedItemId, primaryIndex, virtual])

  // A column that was just switched on is in sight.
  const lastKeys = useRef(columnKeys)
  useEffect(() => {
    // From a, b to a, c, b this gives 1, which is then used as a position among the header cells,
    // so those must stand in the order of columnKeys. Removing or moving a column gives -1, which
    // matches no cell, and nothing scrolls.
    const added = columnKeys.findIndex(key => !lastKeys.current.includes(key))
    lastKeys.current = columnKeys
    if (shown.length) head.current!.querySelectorAll('.tq-th')[added]?.scrollIntoView({ inline: 'nearest' })
  }, [columnKeys])

  // The index must lie within shown; both callers see to that. Extending keeps a range going,
  // otherwise the entry becomes the selection. Align 'auto' scrolls no further than needed.
  function goTo(index: number, extend = false) {
    const id = shown[index]!.id
    const { selectItem, extendSelectionTo } = store.getState()
    if (extend) extendSelectionTo(id)
    else void selectItem(id)
    virtual.scrollToIndex(index, { align: 'auto' })
  }

  function onKeyDown(event: KeyboardEvent) {
    const last = shown.length - 1
    // Past this point there is at least one row, which the clamping below needs for a valid index.
    if (last < 0) return
    const state = store.getState()
    const { key } = event
    // Stands before the test for modifiers, so Delete and Backspace also work with Ctrl, Alt or
    // Meta held.
    if (key === 'Delete' || key === 'Backspace') {
      if (!selectedItemId) return
      event.preventDefault()
      return void state.deleteSelection()
    }
    // Leaves such combinations to other handlers and the browser. Shift isn't among them, because
    // it extends the selection further down.
    if (event.ctrlKey || event.metaKey || event.altKey) return
    if (key === 'Enter') {
      if (!selectedItemId) return
      event.preventDefault()
      return state.openEditor(selectedItemId)
    }
    const at = primaryIndex
    // One row less than fits, so a row of the old page stays in sight. At 600 pixels, 21 rows fit
    // and a page is 20. A height of 0 or a missing body counts as ten rows, and a page is never
    // less than one.
    const page = Math.max(1, Math.floor((body.current?.clientHeight || 10 * ROW_HEIGHT) / ROW_HEIGHT) - 1)
    // Without a primary entry the arrows start from the gap it left. With left at 5, ArrowDown
    // goes to 5, the row that moved up into the gap, and ArrowUp to 4. Without a gap they start at
    // the first and the last row.
    const left = stood.current?.left
    const below = left ?? 0
    const above = (left ?? shown.length) - 1
    // The targets may lie outside the list. Any other key yields undefined and goes on to the
    // type-ahead.
    const target = {
      ArrowDown: at < 0 ? below : at + 1,
      ArrowUp: at < 0 ? above : at - 1,
      Home: 0,
      End: last,
      PageDown: at < 0 ? below : at + page,
      PageUp: at < 0 ? above : at - page,
    }[key]
    if (target !== undefined) {
      event.preventDefault()
      // ArrowUp on row 0 asks for -1 and stays at 0; a page beyond the end stops at the last row.
      return goTo(Math.max(0, Math.min(target, last)), event.shiftKey)
    }
    // Named keys such as Tab or F2 have more than one character and are passed over. A key held
    // down doesn't repeat its letter.
    if (key.length === 1 && !event.repeat) typeAhead(event)
  }

  function typeAhead(event: KeyboardEvent) {
    const now = Date.now()
    // The pause is counted from the previous letter, not from the first. "m" and then "a" within
    // 700 ms search for "ma"; after a longer pause "a" starts a new text.
    const text = now - typed.current.at > TYPE_AHEAD_RESET_MS ? event.key : typed.current.text + event.key
    typed.current = { text, at: now }
    // A growing text may stay on its entry; the same letter after a pause moves on.
    const start = text.length > 1 ? Math.max(primaryIndex, 0) : primaryIndex + 1
    // The search goes by the first sort key, the column that orders the list. A single letter
    // typed on the last row makes start equal to shown.length, so nextTypeMatch has to accept a
    // start past the end.
    const match = nextTypeMatch(shown, start, text.toLowerCase(), store.getState().sort[0]?.key)
    if (match < 0) return
    event.preventDefault()
    goTo(match)
  }

  // The lines are drawn again only when their own content changes, so these handlers keep their identity.
  const onRowClick = useCallback(
    (row: PublicationRow, event: MouseEvent) => {
      // The actions are read from the store at the time of the click, so the callback needs no
      // dependency that changes with the selection. Ctrl or Meta wins over Shift when both are
      // held.
      const { toggleSelect, rangeSelectTo, selectItem } = store.getState()
      if (event.ctrlKey || event.metaKey) toggleSelect(row.id)
      else if (event.shiftKey) rangeSelectTo(row.id)
      else void selectItem(row.id)
    },
    [store],
  )
  const openMenu = useCallback(
    (row: PublicationRow, { x, y }: MenuPoint) => {
      // A click inside the selection keeps it, and the menu counts all its entries. A click
      // elsewhere selects that row first and counts 1. The ids are read before selectItem, so the
      // count doesn't depend on when that finishes.
      const { selectedIds: ids, selectItem } = store.getState()
      const inside = ids.includes(row.id)
      if (!inside) void selectItem(row.id)
      setMenu({ x, y, row, count: inside ? ids.length : 1 })
    },
    [store],
  )
  const onRowDrag = useCallback(
    (row: PublicationRow, event: DragEvent) => {
      const state = store.getState()
      const ids = new Set(state.selectedIds)
      // Filtering the visible rows puts the keys in the order of the list, not in that of
      // selecting, and drops selected entries that aren't listed. A row outside the selection is
      // dragged alone and the selection stays as it is.
      const dragged = ids.has(row.id) ? visibleRows(state).filter(({ id }) => ids.has(id)) : [row]
      const keys = dragged.map(({ citeKey }) => citeKey)
      // The same keys travel in two forms: as a finished cite command for whatever accepts plain
      // text, and joined by commas under CITEKEYS.
      event.dataTransfer.setData('text/plain', formatCiteCommand(state.settings.citeCommandTemplate, keys))
      event.dataTransfer.setData(CITEKEYS, keys.join(','))
      event.dataTransfer.effectAllowed = 'copy'
    },
    [store],
  )
  const onRowOpen = useCallback((row: PublicationRow) => store.getState().openEditor(row.id), [store])

  function openMenuByKey(event: MouseEvent) {
    const row = shown[primaryIndex]
    // A right-click on a line bubbles up to here too, but its target lies within the line, so the
    // menu that the line has opened isn't replaced. The menu key fires on the focused body itself.
    if (event.target !== body.current || !row) return
    event.preventDefault()
    const box = body.current.getBoundingClientRect()
    // The point lies at the lower edge of the primary row. For index 3, a body at 100 and
    // scrollTop 28 it is 100 + 4 * 28 - 28 = 184.
    openMenu(row, { x: box.left + 24, y: box.top + (primaryIndex + 1) * ROW_HEIGHT - body.current.scrollTop })
  }

  // Also decides on aria-activedescendant, which may name only a line that exists in the page.
  const lines = virtual.getVirtualItems()
  return (
    <div className="tq-table">
      <div
        className="tq-table__head"
        ref={head}
        // A header that gets the focus comes into view.
        onScroll={event => {
          // Head and body pass their horizontal position to each other. This doesn't go round in
          // circles, since setting scrollLeft to the value it already has causes no further scroll
          // event.
          body.current!.scrollLeft = event.currentTarget.scrollLeft
        }}
      >
        <div id="table-head" className="tq-table__headrow" role="row" aria-rowindex={1} style={{ width: total }}>
          {columns.map((column, i) => (
            <Header key={column.key} column={column} width={widths[i]!} reachable={i === 0} onResize={setResizing} />
          ))}
        </div>
      </div>
      <div
        className="tq-table__body"
        ref={body}
        tabIndex={0}
        // The header stands outside of what scrolls, yet is the first row.
        role="grid"
        aria-owns={shown.length ? 'table-head table-lines' : 'table-head'}
        aria-label={groupName}
        aria-rowcount={shown.length + 1}
        aria-multiselectable
        aria-activedescendant={lines.some(({ index }) => index === primaryIndex) ? `row-${selectedItemId}` : undefined}
        onKeyDown={onKeyDown}
        onContextMenu={openMenuByKey}
        onScroll={event => {
          head.current!.scrollLeft = event.currentTarget.scrollLeft
        }}
      >
        {shown.length ? (
          <div
            id="table-lines"
            className="tq-table__sizer"
            role="rowgroup"
            style={{ height: virtual.getTotalSize(), width: total }}
          >
            {lines.map(({ index, start }) => {
              // An index that has no row draws nothing. The key is the entry's id and not the
              // index, so a line keeps its element when a sort moves it.
              const row = shown[index]
              return (
                row && (
                  <Line
                    key={row.id}
                    row={row}
                    index={index}
                    top={start}
                    columns={columns}
                    widths={widths}
                    primary={row.id === selectedItemId}
                    selected={selected.has(row.id)}
                    onClick={onRowClick}
                    onOpen={onRowOpen}
                    onMenu={openMenu}
                    onDrag={onRowDrag}
                  />
                )
              )
            })}
          </div>
        ) : (
          <div className="tq-table__empty">{t(loading ? 'common.loading' : 'table.empty')}</div>
        )}
      </div>
      {menu && <ColorContextMenu {...menu} onClose={() => setMenu(undefined)} />}
    </div>
  )
}

/**
 * memo compares each prop by identity. The columns and widths arrays therefore come from useMemo
 * and the handlers from useCallback; a fresh array or function on each render would redraw every
 * line on each scroll. Dragging a column's edge does make new widths and redraws them.
 */
const Line = memo(function Line(props: {
  row: PublicationRow
  /**
   * Counts from 0, while aria-rowindex counts from 1 and gives 1 to the header, so the first line
   * is announced as row 2.
   */
  index: number
  top: number
  columns: Column[]
  widths: number[]
  /**
   * Can be true for one line at most; the other selected lines get the 'multi' class.
   */
  primary: boolean
  selected: boolean
  onClick: (row: PublicationRow, event: MouseEvent) => void
  onOpen: (row: PublicationRow) => void
  onMenu: (row: PublicationRow, point: MenuPoint) => void
  onDrag: (row: PublicationRow, event: DragEvent) => void
}) {
  const { row, selected, primary } = props
  const style: CSSProperties = { top: props.top, ...rowColorStyle(row.color, selected) }
  return (
    <div
      id={`row-${row.id}`}
      className={`tq-tr${selected ? ' tq-tr--selected' : ''}${selected && !primary ? ' tq-tr--multi' : ''}`}
      role="row"
      aria-rowindex={props.index + 2}
      aria-selected={selected}
      aria-description={LABEL_COLORS.find(({ hex }) => hex === row.color)?.name}
      style={style}
      draggable
      onClick={event => props.onClick(row, event)}
      onDoubleClick={() => props.onOpen(row)}
      onContextMenu={event => {
        // Keeps the browser's own menu from opening on top of this one.
        event.preventDefault()
        props.onMenu(row, { x: event.clientX, y: event.clientY })
      }}
      onDragStart={event => props.onDrag(row, event)}
    >
      {props.columns.map((column, i) => (
        <div
          key={column.key}
          role="gridcell"
          className={column.className ? `tq-td ${column.className}` : 'tq-td'}
          style={{ width: props.widths[i] }}
        >
          {column.cell(row)}
        </div>
      ))}
    </div>
  )
})

/**
 * One cell takes three gestures: a click or key on the label sorts, dragging the label moves the
 * column, and dragging the edge resizes it. The label and the edge are siblings, so pulling the
 * edge doesn't start a column drag.
 */
function Header({
  column: { key, header, className },
  width,
  reachable,
  onResize,
}: {
  column: Column
  width: number
  /** Tab leads to one header, the arrow keys to the others. */
  reachable: boolean
  /**
   * Called with undefined when the resizing is over and the stored width counts again.
   */
  onResize: (live: { key: string; width: number } | undefined) => void
}) {
  const t = useT()
  const store = useStoreApi()
  const sort = useStore(state => state.sort)
  const [over, setOver] = useState(false)
  const [dragging, setDragging] = useState(false)
  const cell = useRef<HTMLDivElement>(null)
  // -1 for a column that isn't sorted by; sort[-1] is undefined, and so is the direction.
  // Otherwise order + 1 is the number shown beside the arrow, though only when several columns
  // sort.
  const order = sort.findIndex(spec => spec.key === key)
  const direction = sort[order]?.direction

  function startResize(event: MouseEvent) {
    event.preventDefault()
    event.stopPropagation()
    const startX = event.clientX
    // Starts from the width on screen, which needn't be the stored one. The 120 steps in when
    // there is no cell or its width is 0.
    const startWidth = cell.current?.getBoundingClientRect().width || 120
    let live = startWidth
    onResize({ key, width: live })
    const move = (moved: globalThis.MouseEvent) => {
      // From a width of 120 gripped at x = 300, moving to 250 gives 70. Moving to 180 would give 0
      // and is held at 24.
      live = Math.max(MIN_COL_WIDTH, startWidth + moved.clientX - startX)
      onResize({ key, width: live })
    }
    const up = () => {
      // The listeners sit on the window, so the drag goes on when the pointer leaves the narrow
      // edge. Both have to go on release, or the column would keep following the mouse.
      removeEventListener('mousemove', move)
      removeEventListener('mouseup', up)
      const { settings, saveSettings } = store.getState()
      // The settings are read at release, and spreading them keeps the widths of the other
      // columns. The live width is cleared only after saving, otherwise the column could jump back
      // to its old width for a moment.
      void saveSettings({ columnWidths: { ...settings.columnWidths, [key]: Math.round(live) } }).then(() =>
        onResize(undefined),
      )
    }
    addEventListener('mousemove', move)
    addEventListener('mouseup', up)
  }

  function onKeyDown(event: KeyboardEvent) {
    // The label is a div, so the browser makes no click out of these keys; preventDefault also
    // stops Space from scrolling. The focus stays on the header, whereas a mouse click hands it to
    // the table.
    if (event.key === 'Enter' || event.key === ' ') {
      event.preventDefault()
      return void store.getState().setSort(key, event.shiftKey)
    }
    // Leads to the label in the neighbouring cell, which takes the focus by script even with
    // tabIndex -1. At either end the sibling is null, and for other keys the lookup gives
    // undefined; nothing happens in both cases.
    const next = { ArrowLeft: cell.current!.previousElementSibling, ArrowRight: cell.current!.nextElementSibling }
    next[event.key as keyof typeof next]?.querySelector<HTMLElement>('.tq-th__label')?.focus()
  }

  function drop(event: DragEvent) {
    event.preventDefault()
    event.stopPropagation()
    // A drop isn't followed by a dragleave, so the mark has to be taken off here.
    setOver(false)
    const { settings, saveSettings } = store.getState()
    const columns = reorderColumns(settings.columns, event.dataTransfer.getData(COL_DND), key)
    // An order that comes back unchanged isn't saved.
    if (columns.join() !== settings.columns.join()) void saveSettings({ columns })
  }

  return (
    <div
      ref={cell}
      className={`tq-th${className === 'tq-td--icon' ? ' tq-th--icon' : ''}${over ? ' tq-th--drop' : ''}${dragging ? ' tq-th--dragging' : ''}`}
      role="columnheader"
      aria-labelledby={`column-${key}`}
      aria-sort={direction ? (direction === 'asc' ? 'ascending' : 'descending') : 'none'}
      style={{ width }}
      onDragOver={event => {
        // During dragover the browser reveals the types but not the data, so the type has to do.
        // Without preventDefault the cell wouldn't count as a place to drop.
        if (!event.dataTransfer.types.includes(COL_DND)) return
        event.preventDefault()
        setOver(true)
      }}
      onDragLeave={() => setOver(false)}
      onDrop={event => event.dataTransfer.types.includes(COL_DND) && drop(event)}
    >
      <div
        id={`column-${key}`}
        className="tq-th__label"
        role="button"
        draggable
        tabIndex={reachable ? 0 : -1}
        title={t('table.sortHint')}
        onClick={event => {
          void store.getState().setSort(key, event.shiftKey)
          focusTable()
        }}
        onKeyDown={onKeyDown}
        onDragStart={event => {
          event.dataTransfer.setData(COL_DND, key)
          event.dataTransfer.effectAllowed = 'move'
          setDragging(true)
        }}
        onDragEnd={() => {
          // dragend also fires when a drag is cancelled, so the mark goes away in that case too.
          setDragging(false)
          focusTable()
        }}
      >
        <span className="tq-cut">{header}</span>
        {direction && <Icon name={direction === 'asc' ? 'sortAsc' : 'sortDesc'} />}
        {direction && sort.length > 1 && <span className="tq-th__order">{order + 1}</span>}
      </div>
      <div
        className="tq-th__resize"
        role="separator"
        aria-orientation="vertical"
        aria-label={t('table.resizeColumn')}
        onMouseDown={startResize}
      />
    </div>
  )
}

/**
 * Only the annotation command gets the row's id. Colour, deletion and the PDF search are called
 * without a row, so openMenu has to see to the selection before this menu shows.
 */
function ColorContextMenu({
  x,
  y,
  row,
  count,
  onClose,
}: MenuPoint & { row: PublicationRow; count: number; onClose: () => void }) {
  const t = useT()
  const store = useStoreApi()
  // Wraps each action so that the menu is closed first and doesn't wait for the action to finish.
  // Colours are passed by position from 1, so the first swatch calls setColor(1), and null takes
  // the colour off.
  const choose = (action: () => void) => () => {
    onClose()
    action()
  }
  const { openAnnotation, setColor, deleteSelection } = store.getState()
  return (
    <FloatingMenu x={x} y={y} onClose={onClose}>
      <button role="menuitem" className="tq-menu__item" onClick={choose(() => openAnnotation(row.id))}>
        <Icon name="annotation" />
        {t('context.editAnnotation')}
      </button>
      <button
        role="menuitem"
        className="tq-menu__item"
        onClick={choose(() => void runCommand('findOpenAccessPdf', store))}
      >
        <Icon name="pdf" />
        {t('context.findOaPdf')}
      </button>
      <div className="tq-menu__sep" role="separator" />
      <div className="tq-menu__colors" role="group" aria-label={t('menu.publication.colorLabel')}>
        {LABEL_COLORS.map(({ name, hex }, index) => (
          <button
            key={hex}
            role="menuitemradio"
            className="tq-swatch"
            style={{ background: hex }}
            title={name}
            aria-label={name}
            aria-checked={row.color === hex}
            onClick={choose(() => void setColor(index + 1))}
          />
        ))}
        <button
          role="menuitemradio"
          className="tq-swatch"
          title={t('color.none')}
          aria-label={t('color.none')}
          aria-checked={!row.color}
          onClick={choose(() => void setColor(null))}
        >
          <Icon name="close" />
        </button>
      </div>
      <div className="tq-menu__sep" role="separator" />
      <button
        role="menuitem"
        className="tq-menu__item tq-menu__item--danger"
        onClick={choose(() => void deleteSelection())}
      >
        <Icon name="trash" />
        {count > 1 ? t('context.deleteEntries', { count }) : t('context.delete')}
      </button>
    </FloatingMenu>
  )
}
