// The left pane: the library, its folders, stored groups, authors and keywords as one tree. The tree comes from the
// main process; here lives only which rows are open, renamed or asked about.

import { useVirtualizer, defaultRangeExtractor, type Range } from '@tanstack/react-virtual'
import {
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
} from 'react'
import type { GroupCommand, GroupNode } from '#core/shared/contract.ts'
import { ContextMenu, type ContextMenuItem, type MenuPoint } from '../parts/ContextMenu.tsx'
import { isAsked } from '../parts/draft.ts'
import { IconButton } from '../parts/IconButton.tsx'
import { Icon, type IconName } from '../parts/icons.tsx'
import { oneClick } from '../parts/oneClick.ts'
import { changing } from '../state/changing.ts'
import { useStore, useStoreApi, useT } from '../state/store.ts'
import { usePaneWidth } from './Splitter.tsx'

/** Drag data: a sidebar row as its kind, ":" and its id; entries as their cite keys joined by ",". */
const GROUPREF = 'application/x-tomarel-groupref'
export const CITEKEYS = 'application/x-tomarel-citekeys'

type Kind = GroupNode['kind']
interface KindRules {
  icon: IconName
  renamable?: true
  deletable?: true
  movable?: true
}

/** What a row offers, by its kind. */
const KINDS: Record<Kind, KindRules> = {
  library: { icon: 'library' },
  folder: { icon: 'folder', renamable: true, deletable: true, movable: true },
  static: { icon: 'staticGroup', renamable: true, deletable: true, movable: true },
  smart: { icon: 'smartGroup', renamable: true, deletable: true, movable: true },
  url: { icon: 'urlGroup', movable: true },
  script: { icon: 'scriptGroup', movable: true },
  category: { icon: 'categoryGroup' },
  author: { icon: 'authorGroup', renamable: true },
}

interface TreeRow {
  group: GroupNode
  depth: number
  /** Absent when the row has no children. */
  open: boolean | undefined
}

/** The rows on show, top to bottom. Folders start open, the author and keyword sections closed. */
function treeRows(groups: GroupNode[], states: ReadonlyMap<string, boolean>): TreeRow[] {
  const children = Map.groupBy(groups, group => group.parentId)
  const rows: TreeRow[] = []
  const walk = (parentId: string | undefined, depth: number) => {
    for (const group of children.get(parentId) ?? []) {
      const open = children.has(group.id) ? (states.get(group.id) ?? group.kind !== 'category') : undefined
      rows.push({ group, depth, open })
      if (open) walk(group.id, depth + 1)
    }
  }
  walk(undefined, 0)
  return rows
}

const ROW_HEIGHT = 28

export function GroupsSidebar() {
  const t = useT()
  const store = useStoreApi()
  const size = usePaneWidth('leftPaneWidth')
  const groups = useStore(state => state.groups)
  const selectedGroupId = useStore(state => state.selectedGroupId)
  const selectedFolderId = useStore(state => state.selectedFolderId)
  const [states, setStates] = useState<ReadonlyMap<string, boolean>>(new Map())
  const [renaming, setRenaming] = useState<string>()
  const [focusedId, setFocusedId] = useState<string>()
  const [menu, setMenu] = useState<MenuPoint & { group: GroupNode }>()
  const deleting = useRef(false)
  const list = useRef<HTMLDivElement>(null)
  const focused = useRef(false)
  const newButtons = useRef<HTMLDivElement>(null)

  // When one of the labels doesn't fit, all give way to their icons.
  useLayoutEffect(() => {
    const bar = newButtons.current!
    const observer = new ResizeObserver(() => {
      bar.classList.remove('tq-panebar--icons')
      bar.classList.toggle('tq-panebar--icons', bar.scrollWidth > bar.clientWidth)
    })
    observer.observe(bar)
    return () => observer.disconnect()
  }, [t])

  const rows = useMemo(() => treeRows(groups, states), [groups, states])
  const isSelected = ({ kind, id }: GroupNode) => id === (kind === 'folder' ? selectedFolderId : selectedGroupId)
  // The one row that Tab reaches: the selected one, when that which had the focus is gone.
  const focusedIndex = rows.findIndex(({ group }) => group.id === focusedId)
  const selectedIndex = rows.findIndex(({ group }) => isSelected(group))
  const current = Math.max(0, focusedIndex < 0 ? selectedIndex : focusedIndex)
  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => list.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 8,
    // The row with the focus stays in the page when it is scrolled away, or the focus would be lost.
    rangeExtractor: (range: Range) =>
      [...new Set([...defaultRangeExtractor(range), ...(rows[current] ? [current] : [])])].sort((a, b) => a - b),
  })

  const setOpen = (id: string, open: boolean) => setStates(before => new Map(before).set(id, open))

  const send = (command: GroupCommand) => store.getState().groupEdit(command)

  async function newStatic() {
    const folderId = store.getState().selectedFolderId
    const groupId = await send({ kind: 'createStatic', name: t('sidebar.newGroupName') })
    if (!groupId) return
    if (folderId) {
      await send({ kind: 'setGroupFolder', groupId, folderId })
      setOpen(folderId, true)
    }
    startRename(groupId)
  }

  async function newFolder() {
    const parentId = store.getState().selectedFolderId
    const name = t('sidebar.newFolderName')
    const folderId = await send({ kind: 'createFolder', name, ...(parentId === undefined ? {} : { parentId }) })
    if (!folderId) return
    if (parentId) setOpen(parentId, true)
    startRename(folderId)
  }

  function startRename(id: string) {
    setRenaming(id)
    setFocusedId(id)
  }

  // While the tree has the focus, it is on the row that the keys mean. One that is deleted, renamed or loaded anew takes it
  // along, and tells nobody.
  useEffect(() => {
    const { activeElement, body } = document
    const row = list.current!.querySelector<HTMLElement>('[role="treeitem"][tabindex="0"]')
    const isHere = list.current!.contains(activeElement) || (focused.current && activeElement === body)
    if (isHere && !row?.contains(activeElement)) row?.focus({ preventScroll: true })
  })

  // A new row may lie below what the list shows.
  useEffect(() => {
    if (renaming !== undefined) virtual.scrollToIndex(current)
  }, [renaming, current, virtual])

  function commitRename({ id, kind, name: shownName, storedName: oldName = shownName }: GroupNode, text: string) {
    // Half a name would go into all entries of the author, and the row would be another one.
    if (isAsked() && kind === 'author') return
    if (!isAsked()) setRenaming(undefined)
    const name = text.trim()
    if (!name || name === oldName || !store.getState().groups.some(group => group.id === id)) return
    if (kind === 'author') void store.getState().renameAuthor(oldName, name)
    else if (kind === 'folder') void send({ kind: 'renameFolder', folderId: id, name })
    else void send({ kind: 'rename', groupId: id, name })
  }

  /** The next key is for the selected row, or for the one that comes to stand at `place`. */
  function remove({ id, kind }: GroupNode, place?: string) {
    // Group ids are positions: after a deletion, and until the tree is loaded again, this one may name the next group.
    if (deleting.current) return
    deleting.current = true
    void changing(async () => {
      await send(kind === 'folder' ? { kind: 'deleteFolder', folderId: id } : { kind: 'delete', groupId: id })
      deleting.current = false
      setFocusedId(place)
    })
  }

  const select = ({ id, kind }: GroupNode) => {
    setFocusedId(id)
    void (kind === 'folder' ? store.getState().selectFolder(id) : store.getState().selectGroup(id))
  }

  function drop(target: GroupNode, data: DataTransfer) {
    if (target.kind === 'static') {
      const citeKeys = data
        .getData(CITEKEYS)
        .split(',')
        .map(key => key.trim())
        .filter(Boolean)
      if (citeKeys.length) void send({ kind: 'setMembers', groupId: target.id, citeKeys, add: true })
      return
    }
    const [, kind, id] = /^([^:]+):(.+)$/s.exec(data.getData(GROUPREF)) ?? []
    if (!kind || !id || id === target.id) return
    const folder = target.kind === 'folder' ? target.id : undefined
    if (kind === 'folder') void send({ kind: 'moveFolder', folderId: id, ...(folder && { parentId: folder }) })
    else void send({ kind: 'setGroupFolder', groupId: id, ...(folder && { folderId: folder }) })
  }

  function focusRow(index: number) {
    const row = rows[Math.max(0, Math.min(index, rows.length - 1))]
    if (!row) return
    setFocusedId(row.group.id)
    virtual.scrollToIndex(rows.indexOf(row))
  }

  function onKeyDown(event: KeyboardEvent) {
    const row = rows[current]
    if (!row || (event.target as HTMLElement).role !== 'treeitem' || event.ctrlKey || event.metaKey || event.altKey)
      return
    const { group, open, depth } = row
    const keys: Record<string, () => void> = {
      ArrowDown: () => focusRow(current + 1),
      ArrowUp: () => focusRow(current - 1),
      Home: () => focusRow(0),
      End: () => focusRow(rows.length - 1),
      ArrowRight: () => (open === false ? setOpen(group.id, true) : open && focusRow(current + 1)),
      ArrowLeft: () =>
        open
          ? setOpen(group.id, false)
          : depth && focusRow(rows.findIndex(({ group: { id } }) => id === group.parentId)),
      Enter: () => select(group),
      ' ': () => select(group),
      F2: () => KINDS[group.kind].renamable && startRename(group.id),
      Delete: () => KINDS[group.kind].deletable && !event.repeat && remove(group, group.id),
    }
    const action = keys[event.key]
    if (!action) return
    event.preventDefault()
    event.stopPropagation()
    action()
  }

  const menuItems = (group: GroupNode): ContextMenuItem[] => [
    ...(KINDS[group.kind].renamable ? [{ label: t('sidebar.rename'), action: () => startRename(group.id) }] : []),
    ...(KINDS[group.kind].deletable ? [{ label: t('sidebar.delete'), danger: true, action: () => remove(group) }] : []),
  ]

  const actions = (group: GroupNode): RowAction[] => [
    ...(group.kind === 'smart'
      ? [
          {
            icon: 'edit' as const,
            title: t('sidebar.editConditions', { name: group.name }),
            run: () => store.getState().showDialog({ name: 'smartGroup', groupId: group.id }),
          },
        ]
      : []),
    ...(group.kind === 'folder'
      ? [
          {
            icon: 'exportFolder' as const,
            title: t('sidebar.exportFolder', { name: group.name }),
            run: () => void store.getState().exportFolderTree(group.id),
          },
        ]
      : []),
    ...(KINDS[group.kind].deletable
      ? [{ icon: 'close' as const, title: t('sidebar.deleteGroup', { name: group.name }), run: () => remove(group) }]
      : []),
  ]

  return (
    <nav className="tq-sidebar" aria-label={t('sidebar.groups')} style={size}>
      <div className="tq-panebar" ref={newButtons}>
        <NewButton
          icon="plus"
          title={t('sidebar.newStaticGroup')}
          label={t('sidebar.group')}
          onClick={oneClick(() => changing(newStatic))}
        />
        <NewButton
          icon="smartGroup"
          title={t('sidebar.newSmartGroup')}
          label={t('sidebar.smart')}
          onClick={() => store.getState().showDialog({ name: 'smartGroup' })}
        />
        <NewButton
          icon="folder"
          title={t('sidebar.newFolder')}
          label={t('sidebar.folder')}
          onClick={oneClick(() => changing(newFolder))}
        />
      </div>
      <div
        className="tq-sidebar__list"
        role="tree"
        aria-label={t('sidebar.groups')}
        ref={list}
        onKeyDown={onKeyDown}
        onFocus={() => {
          focused.current = true
        }}
        onBlur={() => {
          focused.current = false
        }}
      >
        <div style={{ position: 'relative', height: virtual.getTotalSize() }}>
          {virtual.getVirtualItems().map(({ index, start }) => {
            const row = rows[index]
            if (!row) return null
            const { group, depth, open } = row
            return (
              <GroupRow
                key={group.id}
                group={group}
                depth={depth}
                open={open}
                top={start}
                selected={isSelected(group)}
                reachable={index === current}
                renaming={group.id === renaming}
                actions={actions(group)}
                onSelect={() => select(group)}
                onPress={() => setFocusedId(group.id)}
                onToggle={() => setOpen(group.id, !open)}
                onStartRename={() => startRename(group.id)}
                onCommitRename={text => commitRename(group, text)}
                onDrop={data => drop(group, data)}
                onMenu={point => setMenu({ ...point, group })}
              />
            )
          })}
        </div>
      </div>
      {menu && <ContextMenu {...menu} items={menuItems(menu.group)} onClose={() => setMenu(undefined)} />}
    </nav>
  )
}

function NewButton({
  icon,
  title,
  label,
  onClick,
}: {
  icon: IconName
  title: string
  label: string
  onClick: (event: MouseEvent) => void
}) {
  return (
    <button className="tq-btn tq-btn--quiet tq-btn--small" title={title} aria-label={label} onClick={onClick}>
      <Icon name={icon} />
      <span>{label}</span>
    </button>
  )
}

interface RowAction {
  icon: IconName
  title: string
  run: () => void
}

function GroupRow(props: {
  group: GroupNode
  depth: number
  open: boolean | undefined
  top: number
  selected: boolean
  reachable: boolean
  renaming: boolean
  actions: RowAction[]
  onSelect: () => void
  /** One of its buttons was pressed. */
  onPress: () => void
  onToggle: () => void
  onStartRename: () => void
  onCommitRename: (text: string) => void
  onDrop: (data: DataTransfer) => void
  onMenu: (point: MenuPoint) => void
}) {
  const t = useT()
  const { group, open, selected, renaming } = props
  const { kind, name } = group
  const rules = KINDS[kind]
  const [over, setOver] = useState(false)
  const accepted = kind === 'static' ? CITEKEYS : kind === 'library' || kind === 'folder' ? GROUPREF : undefined
  const accepts = (event: DragEvent) => accepted !== undefined && event.dataTransfer.types.includes(accepted)

  /** A pressed button leaves the keyboard to its row: the next Enter would press it once more. */
  function onMouseDown(event: MouseEvent<HTMLElement>) {
    if (!(event.target as Element).closest('button')) return
    event.preventDefault()
    if (event.detail > 1) return // another row may have taken the place by now
    props.onPress()
    event.currentTarget.focus()
  }

  return (
    <div
      className={`tq-group${selected ? ' tq-group--selected' : ''}${over ? ' tq-group--drop' : ''}`}
      role="treeitem"
      tabIndex={props.reachable ? 0 : -1}
      aria-label={name}
      aria-current={selected || undefined}
      aria-selected={selected}
      aria-expanded={open}
      aria-level={props.depth + 1}
      style={{ position: 'absolute', top: props.top, ['--depth' as string]: props.depth }}
      draggable={rules.movable === true && !renaming}
      onMouseDown={onMouseDown}
      onClick={() => renaming || props.onSelect()}
      onDoubleClick={() => rules.renamable && !renaming && props.onStartRename()}
      onContextMenu={event => {
        if (!rules.renamable && !rules.deletable) return
        event.preventDefault()
        props.onMenu({ x: event.clientX, y: event.clientY })
      }}
      onDragStart={event => {
        event.dataTransfer.setData(GROUPREF, `${kind}:${group.id}`)
        event.dataTransfer.effectAllowed = 'move'
      }}
      onDragOver={event => {
        if (!accepts(event)) return
        event.preventDefault()
        setOver(true)
      }}
      onDragLeave={() => setOver(false)}
      onDrop={event => {
        if (!accepts(event)) return
        event.preventDefault()
        event.stopPropagation()
        setOver(false)
        props.onDrop(event.dataTransfer)
      }}
    >
      {open === undefined ? (
        <span className="tq-group__toggle" />
      ) : (
        <button
          className="tq-group__toggle"
          tabIndex={-1}
          aria-expanded={open}
          aria-label={t(open ? 'sidebar.collapse' : 'sidebar.expand')}
          onClick={stopping(props.onToggle)}
          onDoubleClick={event => event.stopPropagation()}
        >
          <Icon name={open ? 'chevronDown' : 'chevronRight'} />
        </button>
      )}
      <Icon name={rules.icon} />
      {renaming ? (
        <RenameBox name={group.storedName ?? name} onCommit={props.onCommitRename} />
      ) : (
        <span className="tq-group__name" title={name}>
          {name}
        </span>
      )}
      {kind !== 'folder' && <span className="tq-group__count">{group.count}</span>}
      {!renaming && props.actions.length > 0 && (
        <span className="tq-group__actions">
          {props.actions.map(({ icon, title, run }) => (
            <IconButton
              icon={icon}
              label={title}
              className="tq-btn--quiet tq-btn--small"
              key={icon}
              tabIndex={props.reachable ? 0 : -1}
              onClick={stopping(oneClick(run))}
              onDoubleClick={event => event.stopPropagation()}
            />
          ))}
        </span>
      )}
    </div>
  )
}

/** The row under a button is neither selected nor renamed by pressing it. */
const stopping = (run: (event: MouseEvent) => void) => (event: MouseEvent) => {
  event.stopPropagation()
  run(event)
}

function RenameBox({ name, onCommit }: { name: string; onCommit: (text: string) => void }) {
  const t = useT()
  const finished = useRef(false)
  // Removing the focused box blurs it once more.
  const finish = (text: string) => {
    if (finished.current) return
    finished.current = !isAsked()
    onCommit(text)
  }
  return (
    <input
      className="tq-input tq-group__rename"
      aria-label={t('sidebar.rename')}
      defaultValue={name}
      autoFocus
      onFocus={event => isAsked() || event.target.select()}
      onClick={event => event.stopPropagation()}
      onBlur={event => finish(event.target.value)}
      onKeyDown={event => {
        event.stopPropagation()
        if (event.nativeEvent.isComposing) return
        if (event.key === 'Enter') finish(event.currentTarget.value)
        if (event.key === 'Escape') finish(name)
      }}
    />
  )
}
