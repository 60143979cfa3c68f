// What the rest of the main process sees of the desktop: life cycle, windows, boxes, menus, clipboard, secrets.
// The layer behind it drives a Chromium-family browser; `testDesktop.ts` is a stand-in for tests without one.

type Off = () => void

export interface Desktop {
  name: string
  readonly version: string
  readonly platform: 'darwin' | 'win32' | 'linux'
  readonly args: string[]
  readonly paths: { userData: string; temp: string; app: string; resources: string }
  locale(): string
  /** False when the program runs already: the running one has got {args, cwd}, and this one ends. */
  lock(): Promise<boolean>
  ready(): Promise<void>
  registerScheme(scheme: string): void
  addRecent(path: string): void
  /** Fires beforeQuit, closes all windows, fires willQuit and ends; a window that stays stops it. */
  quit(): void
  on<K extends keyof AppEvents>(event: K, listener: (e: AppEvents[K]) => void): Off

  openWindow(options: WindowOptions): DesktopWindow
  windows(): DesktopWindow[]
  /** The window used last. */
  focused(): DesktopWindow | undefined
  handle(operation: string, answer: (request: unknown, from: DesktopWindow) => unknown): void

  /** The index of the button pressed; closing the box is its cancel button. */
  message(box: MessageBox): Promise<number>
  openDialog(o: {
    parent?: DesktopWindow | undefined
    title: string
    filters?: Filter[]
    multiple?: boolean
    folder?: boolean
  }): Promise<string[]>
  saveDialog(o: {
    parent?: DesktopWindow | undefined
    title: string
    defaultPath?: string
    filters: Filter[]
  }): Promise<string | undefined>
  setMenu(bar: MenuItem[]): void

  copy(content: RichText): Promise<void>
  /** For http, https and mailto only. */
  openUrl(url: string): Promise<void>
  /** Empty, or the error's text. `asText` opens a script to be changed where the system would run it. */
  openPath(path: string, asText?: boolean): Promise<string>
  reveal(path: string): void
  secrets: {
    available(): Promise<boolean>
    encrypt(text: string): Promise<Uint8Array>
    decrypt(bytes: Uint8Array): Promise<string>
  }
}

export interface AppEvents {
  // These three wait for their first listener.
  openFile: string
  openUrl: string
  secondInstance: { args: string[]; cwd: string }

  activate: void
  allClosed: void
  /** The program may end at any moment. What must outlast it is written before the listener returns. */
  endangered: void
  beforeQuit: void
  willQuit: void
}
export interface Size {
  width: number
  height: number
}
export interface WindowOptions extends Size {
  /** The user makes it no smaller. */
  least?: Size
  title: string
  /** A page of the program, or one from a file (help, print), which cannot reach the main process. */
  page: { app: true; fragment?: string } | { file: string }
}
export interface DesktopWindow {
  readonly id: number
  readonly destroyed: boolean
  /** It shows a page from a file. */
  readonly isPlain: boolean
  /** What is typed in the window that had the keyboard, while a command there does this, goes to this one. */
  bringForward(): void
  setTitle(text: string): void
  setFile(path: string): void
  /** A notice waits until the page listens for its name. */
  notify(name: string, payload?: unknown): void
  /** Takes the focus off the edited control for a moment and awaits what it sends, for 5 s at most. */
  commitEdits(): Promise<void>
  print(): Promise<{ ok: boolean; reason?: string }>
  close(): void
  /** Also when the page is loaded anew: by Reload, or after the browser had to be started again. */
  onLoad(f: () => void): Off
  onFocus(f: () => void): Off
  onClosed(f: () => void): Off
  /** Asked before the window closes; false keeps it. */
  onClosing(f: () => Promise<boolean>): Off
}
export interface MessageBox {
  parent?: DesktopWindow | undefined
  kind: 'info' | 'warning' | 'error' | 'question'
  message: string
  detail?: string
  buttons: string[]
  default: number
  cancel: number
  /** It comes by itself, perhaps while somebody types: for its first half second it takes no key. */
  unasked?: boolean
}
/** The same text for programs of every kind. */
export interface RichText {
  text: string
  html: string
  rtf: string
}
export interface Filter {
  name: string
  extensions: string[]
}
/** Shortcuts are written `Mod+Shift+S`; Mod is Command on macOS, else Control. */
export type MenuItem =
  | { separator: true }
  | { role: Role; label?: string }
  | { label: string; items: MenuItem[]; role?: 'window' | 'help'; enabled?: boolean }
  | {
      label: string
      shortcut?: string
      enabled?: boolean
      /** It acts on what the page shows, so it is off while a dialog of the page (`aria-modal`) stands over that. */
      offInDialogs?: boolean
      /** It gives the keyboard to something else, a window or a dialog: text typed at once is meant for that. */
      leads?: boolean | 'fileDialog'
      mark?: 'check' | 'radio'
      on?: boolean
      /** A dot of this colour stands before the label. */
      color?: string
      /** The user's keys wait for the promise that it may answer. */
      click: () => unknown
    }
export type Role =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'showAll'
  | 'quit'
  | 'close'
  | 'recent'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pastePlain'
  | 'delete'
  | 'selectAll'
  | 'zoomReset'
  | 'zoomIn'
  | 'zoomOut'
  | 'fullScreen'
  | 'reload'
  | 'inspector'
  | 'minimize'
  | 'zoom'
  | 'front'
