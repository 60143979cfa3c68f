// The menu bar as it is drawn: numbers in place of click functions, and the standard items with what they do.
import type { MenuItem, Role } from './desktop.ts'
import type { DrawnMenu, DrawnMenuItem } from './drawing.ts'
import type { LayerWindow } from './windows.ts'

export interface MenuActions {
  focused(): LayerWindow | undefined
  windows(): LayerWindow[]
  about(): void
  quit(): void
  recentFiles(): string[]
  clearRecent(): void
  openRecent(path: string): unknown
}

interface Standard {
  label: string
  shortcut?: string
  /** The key stays with the page, and what the page doesn't take the browser does by itself. */
  text?: boolean
  act: (window: LayerWindow | undefined) => unknown
}

const mac = process.platform === 'darwin'

const edits = (command: string) => (window?: LayerWindow) => window?.press({ commands: [command] })
const pressed = (key: string, code: number) => ({ key, windowsVirtualKeyCode: code, nativeVirtualKeyCode: code })
const held = { modifiers: mac ? 4 : 2 }
const presses = (key: string, code: number) => (window?: LayerWindow) =>
  window?.press({ ...pressed(key, code), ...held })

/** Hiding a program and its services menu belong to macOS's own menu bar: here they are left out. */
const standardItems = (actions: MenuActions): Partial<Record<Role, Standard>> => ({
  about: { label: 'About', act: () => actions.about() },
  quit: { label: 'Quit', shortcut: 'Mod+Q', act: () => actions.quit() },
  close: { label: 'Close', shortcut: 'Mod+W', act: window => window?.close() },
  cut: { label: 'Cut', shortcut: 'Mod+X', text: true, act: edits('cut') },
  copy: { label: 'Copy', shortcut: 'Mod+C', text: true, act: edits('copy') },
  paste: { label: 'Paste', shortcut: 'Mod+V', text: true, act: edits('paste') },
  pastePlain: { label: 'Paste and Match Style', text: true, act: edits('pasteAndMatchStyle') },
  // Outside text these two mean what the page takes their keys for.
  delete: {
    label: 'Delete',
    text: true,
    act: window => window?.press({ ...pressed('Delete', 46), commands: ['delete'] }),
  },
  selectAll: {
    label: 'Select All',
    shortcut: 'Mod+A',
    text: true,
    act: window => window?.press({ ...pressed('a', 65), ...held, commands: ['selectAll'] }),
  },
  zoomReset: { label: 'Actual Size', shortcut: 'Mod+0', text: true, act: presses('0', 48) },
  zoomIn: { label: 'Zoom In', shortcut: 'Mod++', text: true, act: presses('+', 187) },
  zoomOut: { label: 'Zoom Out', shortcut: 'Mod+-', text: true, act: presses('-', 189) },
  fullScreen: {
    label: 'Toggle Full Screen',
    shortcut: mac ? 'Ctrl+Mod+F' : 'F11',
    act: window => void window?.toggleState('fullscreen'),
  },
  reload: { label: 'Reload', shortcut: 'Mod+R', act: window => void window?.reload() },
  inspector: {
    label: 'Toggle Developer Tools',
    shortcut: mac ? 'Alt+Mod+I' : 'F12',
    act: window => void window?.toggleInspector().catch(() => {}),
  },
  minimize: { label: 'Minimize', shortcut: 'Mod+M', act: window => void window?.setState('minimized') },
  zoom: { label: 'Zoom', act: window => void window?.toggleState('maximized') },
  front: { label: 'Bring All to Front', act: () => actions.windows().forEach(window => window.bringForward()) },
})

interface Chosen {
  shortcut?: string
  enabled?: boolean
  click: () => unknown
}

/**
 * What the items do, by numbers that go on from menu to menu. Every change makes a new menu, and the user may choose from
 * one that is just being replaced: those of the last while keep their meaning.
 */
const chosen = new Map<number, Chosen>()
const KEPT = 10_000
let last = 0

export function drawnMenu(bar: MenuItem[], actions: MenuActions): { bar: DrawnMenu[]; choose(id: number): unknown } {
  for (const id of chosen.keys()) if (id <= last - KEPT) chosen.delete(id)
  const before = last
  const standard = standardItems(actions)

  function command(item: Omit<Extract<DrawnMenuItem, { id: number }>, 'id'>, click: () => unknown): DrawnMenuItem {
    chosen.set(++last, { ...item, click })
    return { ...item, id: last }
  }

  function recent(title: string): DrawnMenu {
    const files = actions.recentFiles()
    // A longer path would lie over the menu that it opens from, and the file's name beyond the window.
    const label = (path: string) => (path.length > 60 ? `${path.slice(0, 15)}…${path.slice(-44)}` : path)
    const names = files.map(path => command({ label: label(path) }, () => actions.openRecent(path)))
    const clear = command({ label: 'Clear Menu', enabled: files.length > 0 }, () => actions.clearRecent())
    return { label: title, items: [...names, ...(files.length ? [{ separator: true } as const] : []), clear] }
  }

  function draw(item: MenuItem): DrawnMenuItem[] {
    if ('separator' in item) return [item]
    if ('items' in item) return [{ label: item.label, enabled: item.enabled, items: item.items.flatMap(draw) }]
    if ('click' in item) {
      const { click, ...rest } = item
      return [command(rest, click)]
    }
    if (item.role === 'recent') return [recent(item.label ?? 'Open Recent')]
    const found = standard[item.role]
    if (!found) return []
    const { act, ...rest } = found
    return [command({ ...rest, label: item.label ?? rest.label }, () => act(actions.focused()))]
  }

  const menus = bar.flatMap(draw).filter(item => 'items' in item)
  const ofThisMenu = [...chosen].filter(([id]) => id > before).map(([, item]) => item)
  return {
    bar: menus,
    choose(id) {
      const item = chosen.get(id)
      // The key of an item that was off in the menu shown; by now it may be on.
      const now =
        item?.enabled === false
          ? ofThisMenu.find(({ shortcut, enabled }) => shortcut === item.shortcut && enabled !== false)
          : item
      return now?.click()
    },
  }
}
