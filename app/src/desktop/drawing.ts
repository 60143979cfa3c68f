// What passes between the desktop layer and the menus, boxes and file dialog that it draws in each window
// (`page/drawn.ts`). Both sides import these types; nothing here exists at run time.
import type { Filter, MessageBox } from './desktop.ts'

export interface Drawn {
  setMenu(bar: DrawnMenu[]): void
  /** The index of the button pressed. */
  message(box: Omit<MessageBox, 'parent'>): Promise<number>
  openDialog(o: {
    title: string
    filters?: Filter[]
    multiple?: boolean
    folder?: boolean
    texts?: Partial<DialogTexts>
  }): Promise<string[]>
  saveDialog(o: {
    title: string
    defaultPath?: string
    filters: Filter[]
    texts?: Partial<DialogTexts>
  }): Promise<string | null>
  /** The keyboard is about to go to another window, or to come from there: until then keys wait. */
  awaitKeys(): void
  /** Takes those that wait here as soon as the keyboard has gone; none when it stays. An unseen window always has it. */
  keysLeft(unseen: boolean): Promise<KeyPress[]>
  /** Presses the keys as if they had been typed here first, once the page is ready for them. */
  press(keys: KeyPress[]): void
}

export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'shiftKey' | 'ctrlKey' | 'metaKey'>

export interface DrawnOptions {
  platform: string
  styles: string
  /** The program's, as SVG: the system shows it for each window. */
  icon: string
}

export interface DrawnMenu {
  label: string
  items: DrawnMenuItem[]
  enabled?: boolean
}

export type DrawnMenuItem =
  | { separator: true }
  | DrawnMenu
  | {
      /** Sent back with `ask('menu', { id })` when the item is chosen. */
      id: number
      label: string
      /** Modifiers, then the key: `Mod+Shift+S`, `F11`, `Mod+,`. Mod is Command on macOS, else Control. */
      shortcut?: string
      enabled?: boolean
      /** Off while the page shows a dialog of its own. */
      offInDialogs?: boolean
      /** Text typed after it waits until it is done, and until the file dialog is there that it ends in. */
      leads?: boolean | 'fileDialog'
      mark?: 'check' | 'radio'
      on?: boolean
      /** Of the dot before the label. */
      color?: string
      /** The browser does it on that key by itself (cut, copy, paste, zoom, …), so the key stays with the page. */
      text?: boolean
    }

/** What the drawn parts ask of the main process, or tell it; a failure rejects with the error's text. */
export interface Questions {
  focus: [null, void]
  resize: [null, void]
  /** A link to somewhere else was clicked. */
  link: [string, void]
  menu: [{ id: number }, void]
  /** Presses the Tab key as the user does. */
  tab: [{ shiftKey: boolean }, void]
  /** Subfolders and files, hidden ones left out. */
  listFolder: [{ folder: string }, FolderListing]
  /** Makes a folder and answers its path. */
  createFolder: [{ folder: string; name: string }, string]
  /** Where a dialog starts, and the places beside its list. */
  recentFolders: [null, { start: string; places: Place[]; recent: Place[] }]
  /** What a typed name or path stands for, seen from `folder`. */
  locate: [
    { folder: string; name: string },
    { path: string; folder: string; name: string; kind: 'file' | 'folder' | 'none' },
  ]
}
export type Ask = <K extends keyof Questions>(name: K, payload: Questions[K][0]) => Promise<Questions[K][1]>

export interface FolderListing {
  path: string
  /** The folder above; null at the top. */
  parent: string | null
  entries: { name: string; path: string; folder: boolean; size: number; modified: number }[]
}
export interface Place {
  name: string
  path: string
}

/** The file dialog's own texts. */
export interface DialogTexts {
  open: string
  choose: string
  save: string
  cancel: string
  close: string
  folder: string
  /** Names the button that leads there. */
  up: string
  newFolder: string
  fileName: string
  fileType: string
  /** Asked before a file is replaced; {name} is the file's. */
  exists: string
  replace: string
}
