// What the desktop layer draws in every window: the menu bar, message boxes, the file dialog, and the guards that keep
// keys, links and dropped files from the browser. The layer strips the types and runs this before any page
// script, so it imports nothing. It lives in an open shadow root before <body>, apart from the page's styles.
import type {
  Ask,
  DialogTexts,
  Drawn,
  DrawnMenu,
  DrawnMenuItem,
  DrawnOptions,
  FolderListing,
  KeyPress,
  Place,
} from '../drawing.ts'

type Command = Extract<DrawnMenuItem, { id: number }>
type Attributes = Record<string, string>
type Child = Node | string | false | undefined

const ENGLISH: DialogTexts = {
  open: 'Open',
  choose: 'Choose',
  save: 'Save',
  cancel: 'Cancel',
  close: 'Close',
  folder: 'Folder',
  newFolder: 'New Folder',
  fileName: 'File name',
  fileType: 'Type',
  exists: '“{name}” already exists. Do you want to replace it?',
  replace: 'Replace',
}

// Outlines on a grid of 24.
const RING = 'M2 12a10 10 0 1 0 20 0a10 10 0 1 0-20 0'
const GLYPHS = {
  check: 'M20 6 9 17l-5-5',
  chevron: 'm9 18 6-6-6-6',
  close: 'M18 6 6 18M6 6l12 12',
  plus: 'M5 12h14M12 5v14',
  up: 'm5 12 7-7 7 7M12 19V5',
  file: 'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5',
  folder:
    'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z',
  home: 'M15 21v-8a1 1 0 0 0-1-1h-4a1 1 0 0 0-1 1v8M3 10a2 2 0 0 1 .709-1.528l7-6a2 2 0 0 1 2.582 0l7 6A2 2 0 0 1 21 10v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z',
  recent: `${RING}M12 6v6l4 2`,
  info: `${RING}M12 16v-4M12 8h.01`,
  question: `${RING}M9.09 9a3 3 0 0 1 5.83 1c0 2-3 3-3 3M12 17h.01`,
  warning: 'm21.73 18-8-14a2 2 0 0 0-3.48 0l-8 14A2 2 0 0 0 4 21h16a2 2 0 0 0 1.73-3M12 9v4M12 17h.01',
  error: `${RING}M15 9l-6 6M9 9l6 6`,
  dot: RING,
}

export function drawDesktop(ask: Ask, options: DrawnOptions): Drawn {
  const mac = options.platform === 'darwin'
  const host = document.createElement('div')
  const root = host.attachShadow({ mode: 'open' })
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(options.styles)
  root.adoptedStyleSheets = [sheet]
  // What is typed into a box is none of the page's business.
  for (const type of ['keydown', 'keyup', 'copy', 'cut', 'paste']) root.addEventListener(type, e => e.stopPropagation())
  whenRooted(html => html.insertBefore(host, document.body))
  document.addEventListener('DOMContentLoaded', () => {
    const href = `data:image/svg+xml,${encodeURIComponent(options.icon)}`
    document.head.append(element('link', { rel: 'icon', href }))
  })

  const modals = modalStack(root)
  const message: Drawn['message'] = box => showMessage(modals, box)
  const keys = heldKeys()
  const menu = menuBar(root, mac, id => keys.after(ask('menu', { id })))
  guardKeys(menu, modals, keys, mac)
  guardLinks(ask)
  guardDrops()
  // Every page objects to being left: the layer decides.
  window.addEventListener('beforeunload', event => event.preventDefault())
  window.addEventListener('focus', () => void ask('focus', null))
  let resized: ReturnType<typeof setTimeout> | undefined
  window.addEventListener('resize', () => {
    clearTimeout(resized)
    resized = setTimeout(() => void ask('resize', null), 300) // the user has let go of the border
  })

  return {
    ...keys.forOthers,
    setMenu: bar => menu.set(bar),
    message,
    async openDialog({ title, filters = [], multiple = false, folder = false, texts }) {
      return (await chooseFiles({ kind: folder ? 'folder' : 'open', title, filters, multiple }, texts)) ?? []
    },
    async saveDialog({ title, filters, defaultPath, texts }) {
      return (await chooseFiles({ kind: 'save', title, filters, defaultPath, multiple: false }, texts))?.[0] ?? null
    },
  }

  function chooseFiles(wish: FileWish, texts?: Partial<DialogTexts>) {
    return showFileDialog(wish, { ask, modals, message, texts: { ...ENGLISH, ...texts } })
  }
}

/** Runs `f` as soon as the document has its <html>; this script may run before. */
function whenRooted(f: (html: HTMLElement) => void) {
  if (document.documentElement) return f(document.documentElement)
  const observer = new MutationObserver(() => {
    if (!document.documentElement) return
    observer.disconnect()
    f(document.documentElement)
  })
  observer.observe(document, { childList: true })
}

function element<K extends keyof HTMLElementTagNameMap>(tag: K, attributes: Attributes, ...children: Child[]) {
  const made = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value)
  made.append(...children.filter(child => child !== undefined && child !== false))
  return made
}

function glyph(name: keyof typeof GLYPHS) {
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path')
  const look = { class: 'tq-fa', viewBox: '0 0 24 24', fill: 'none', stroke: 'currentColor', 'stroke-width': '1.75' }
  const ends = { 'stroke-linecap': 'round', 'stroke-linejoin': 'round', 'aria-hidden': 'true' }
  for (const [key, value] of Object.entries({ ...look, ...ends })) svg.setAttribute(key, value)
  path.setAttribute('d', GLYPHS[name])
  svg.append(path)
  return svg
}

function colorDot(color: string) {
  const dot = glyph('dot')
  dot.setAttribute('stroke', 'none')
  dot.setAttribute('fill', color)
  return dot
}

function button(className: string, press: () => void, ...children: Child[]) {
  const made = element('button', { type: 'button', class: className }, ...children)
  made.addEventListener('click', press)
  return made
}

/** The element that has the keyboard, looked up through open shadow roots. */
function focusedElement() {
  let at = document.activeElement
  while (at?.shadowRoot?.activeElement) at = at.shadowRoot.activeElement
  return at instanceof HTMLElement && at !== document.body ? at : undefined
}

const isEditor = (target: unknown) => target instanceof HTMLElement && target.isContentEditable

function isTextField(target: unknown) {
  if (target instanceof HTMLTextAreaElement) return !target.readOnly
  if (target instanceof HTMLInputElement)
    return !target.readOnly && !/^(button|checkbox|color|file|image|radio|range|reset|submit)$/.test(target.type)
  return isEditor(target)
}

// ------------------------------------------------------------------ keys

const MODIFIERS = ['Mod', 'Ctrl', 'Alt', 'Shift', 'Meta']
const MAC_SIGNS: Record<string, string> = { Mod: '⌘', Ctrl: '⌃', Alt: '⌥', Shift: '⇧' }

/** `Mod+Shift+S` in its parts; the key itself may be a plus. */
const shortcutParts = (shortcut: string) => shortcut.split(/\+(?!$)/)

function shortcutLabel(shortcut: string, mac: boolean) {
  if (!mac) return shortcut.replace('Mod', 'Ctrl')
  const parts = shortcutParts(shortcut)
  return (
    ['Ctrl', 'Alt', 'Shift', 'Mod']
      .filter(m => parts.includes(m))
      .map(m => MAC_SIGNS[m])
      .join('') + parts.at(-1)
  )
}

/** One spelling for every way to write or press the same keys. */
function chord(modifiers: string[], key: string) {
  const sign = key.length === 1 && !/[\p{L}\d]/u.test(key)
  // Where a sign stands decides whether it takes Shift; plus and equals share a key on most keyboards.
  const held = MODIFIERS.filter(m => modifiers.includes(m) && !(sign && m === 'Shift'))
  return [...held, key === '=' ? '+' : key.length === 1 ? key.toUpperCase() : key].join('+')
}

/** The chords that a key press can stand for: what the key types, else what is printed there on a Latin keyboard. */
function pressedChords(event: KeyboardEvent, mac: boolean) {
  const held = [
    (mac ? event.metaKey : event.ctrlKey) && 'Mod',
    mac && event.ctrlKey && 'Ctrl',
    event.altKey && 'Alt',
    event.shiftKey && 'Shift',
    !mac && event.metaKey && 'Meta',
  ].filter(m => m !== false)
  const chords = [chord(held, event.key)]
  const place = /^(?:Key([A-Z])|Digit(\d))$/.exec(event.code)
  if (place && !/^[a-z\d]$/i.test(event.key)) chords.push(chord(held, (place[1] ?? place[2])!))
  return chords
}

// Undo and redo of a text belong to its field, search in a long one to its editor; the menu's act on the document.
const FIELD_KEYS = /^Mod\+(Shift\+)?[ZY]$/
const EDITOR_KEYS = /^Mod\+((Shift\+)?[ZY]|F)$/
// The browser's own keys for windows, tabs, pages and history, which no editor uses. Shift+F10 asks for a context menu.
const BROWSER_KEYS =
  /^(?!Shift\+F10$)(Mod\+(Shift\+)?([NTWOPSRHJQ1-9]|Tab|PageUp|PageDown|F4|F5)|(Mod\+)?(Shift\+)?F([1-35-79]|1[0-2])|Alt\+([DEF]|Home|Arrow(Left|Right))|Shift\+Escape)$/
// What remains with Mod is the browser's too, unless the page took it; these edit or select text.
const TEXT_KEYS = /^Mod\+((Shift\+)?([ACXVZY]|Arrow\w+|Home|End|Backspace)|Delete|Insert|Enter)$/

/** Whether the item acts on what lies under a dialog of the page. */
const isCovered = (item: Command | DrawnMenu) =>
  'offInDialogs' in item && !!item.offInDialogs && !!document.querySelector('[aria-modal="true"]')

/** Whether the item can be chosen now. */
const isOn = (item: Command | DrawnMenu) => item.enabled !== false && !isCovered(item)

interface HeldKeys {
  /** Holds back the keys that follow until this has settled. */
  after(work: Promise<unknown>): void
  /** Whether the key must wait. Then it comes again, in its turn. */
  hold(event: KeyboardEvent): boolean
  /** Whether the key would change a text before others that wait for it. */
  overtakes(event: KeyboardEvent): boolean
  /** Whether the key is meant for another window, which is about to take the keyboard. */
  leaves(event: KeyboardEvent): boolean
  /** The layer hands keys from one window to another. */
  forOthers: Pick<Drawn, 'setKeysAside' | 'keysAside' | 'press' | 'focused'>
}

/**
 * A key may mean something else once what the user did before it is done: the next Delete another entry, Undo another
 * step. So keys wait while a command is on its way, while the page loads, and while it changes something (`data-busy` on
 * its root). Those of a key held down are dropped instead, for they would go on after it was let go.
 */
function heldKeys(): HeldKeys {
  let waiting: KeyboardEvent[] = []
  let aside: KeyboardEvent[] | undefined // only while another window is about to take the keyboard
  let commands = 0
  let loading = true
  const busy = () => loading || commands > 0 || document.documentElement?.dataset.busy !== undefined
  // By the next frame another change may have followed, and what this one shows has taken the focus.
  const goOn = () => void requestAnimationFrame(() => setTimeout(release))

  /** One key at a time: the page draws what it changed before the next, which else would find the old selection. */
  function release() {
    if (!waiting.length || busy()) return
    pressAgain(waiting.shift()!)
    setTimeout(release)
  }

  /** Commands are carried out in any case. Other keys were typed for what the window showed while it had the keyboard. */
  function takePlain() {
    const plain = waiting.filter(isPlain)
    waiting = waiting.filter(event => !isPlain(event))
    return plain
  }

  whenRooted(html => new MutationObserver(goOn).observe(html, { attributeFilter: ['data-busy'] }))
  document.addEventListener('DOMContentLoaded', () => {
    loading = false
    goOn()
  })
  window.addEventListener('blur', event => {
    takePlain()
    // A window hears nothing while it opens: a word that is still being typed would lose its middle there.
    if (aside?.length && event.timeStamp - aside.at(-1)!.timeStamp < STILL_TYPING_MS) aside = []
  })
  return {
    after(work) {
      commands++
      const end = () => {
        commands--
        goOn()
      }
      work.then(end, end)
    },
    hold(event) {
      if (!busy() && !(waiting.length && event.isTrusted)) return false
      if (!event.repeat) waiting.push(event)
      return true
    },
    overtakes: event => waiting.length > 0 && event.isTrusted && isTyped(event),
    leaves(event) {
      if (!aside || !isPlain(event) || isAlone(event)) return false
      if (!event.repeat) aside.push(event)
      return true
    },
    forOthers: {
      setKeysAside: () => void (aside = [...(aside ?? []), ...takePlain()]),
      keysAside() {
        const keys = (aside ?? []).map(({ key, code, shiftKey }) => ({ key, code, shiftKey }))
        aside = undefined
        return keys
      },
      press(keys) {
        const event = (key: KeyPress) => new KeyboardEvent('keydown', { ...key, ...LIKE_TYPED })
        waiting.unshift(...keys.map(event))
        goOn()
      },
      focused: () =>
        new Promise(done => {
          if (document.hasFocus()) done()
          else window.addEventListener('focus', () => done(), { once: true })
        }),
    },
  }
}

/** Who has pressed a key so lately goes on typing. */
const STILL_TYPING_MS = 400
const LIKE_TYPED = { bubbles: true, cancelable: true, composed: true }

const isPlain = ({ ctrlKey, metaKey, altKey }: KeyboardEvent) => !ctrlKey && !metaKey && !altKey
const isCharacter = (event: KeyboardEvent) => event.key.length === 1 && isPlain(event)
const isTyped = (event: KeyboardEvent) =>
  isCharacter(event) || (isPlain(event) && /^(Enter|Backspace|Delete)$/.test(event.key))
/** Whether the key moves the focus, or does nothing alone. */
const isAlone = ({ key }: KeyboardEvent) => /^(Tab|Control|Shift|Alt|Meta|CapsLock)$/.test(key)

/** A made event only tells the page of a key: what the browser would do then is done here. */
function pressAgain(event: KeyboardEvent) {
  const target = focusedElement() ?? document.body
  if (!target.dispatchEvent(new KeyboardEvent(event.type, event))) return
  const erases = { Backspace: 'delete', Delete: 'forwardDelete' }[event.key]
  if (isTextField(target) && isCharacter(event)) document.execCommand('insertText', false, event.key)
  else if (isTextField(target) && erases && isPlain(event)) document.execCommand(erases)
  else if (target instanceof HTMLTextAreaElement && event.key === 'Enter')
    document.execCommand('insertText', false, '\n')
  else if (/^(Enter| )$/.test(event.key) && target.matches('button, a, [type=checkbox]')) target.click()
}

/** Keys that never wait: those that edit a text, move the focus, do nothing alone or carry out a command of the menu. */
function isImmediate(event: KeyboardEvent) {
  const [target] = event.composedPath()
  // The menu's Paste, Zoom In and their like press a key themselves, one without a place on the keyboard.
  const isMenus = !event.code
  return isAlone(event) || isMenus || isTextField(target) || target instanceof HTMLSelectElement
}

function guardKeys(menu: MenuBar, modals: Modals, keys: HeldKeys, mac: boolean) {
  let altAlone = false

  function onKey(event: KeyboardEvent) {
    altAlone = false
    // AltGraph types letters and signs in many languages.
    if (event.isComposing || event.getModifierState('AltGraph')) return
    if (modals.open()) return keepFromBrowser(event, each => isBrowserKey(each) || isUnused(each))
    const items = itemsFor(event)
    const waits = () => (items.length > 0 || !isImmediate(event) || keys.overtakes(event)) && keys.hold(event)
    if (menu.takesKey(event) || keys.leaves(event) || waits() || runs(items, event)) {
      event.preventDefault()
      event.stopImmediatePropagation()
      return
    }
    altAlone = !mac && event.key === 'Alt' && !event.repeat && !event.ctrlKey && !event.shiftKey && !event.metaKey
    keepFromBrowser(event, isBrowserKey)
  }

  function itemsOn(chords: string[]): Command[] {
    return menu.commands().filter(item => item.shortcut && chords.includes(spelled(item.shortcut)))
  }

  /** The menu's items on that key, unless it edits the text that has the keyboard. */
  function itemsFor(event: KeyboardEvent): Command[] {
    const chords = pressedChords(event, mac)
    const items = itemsOn(chords)
    const target = event.composedPath()[0]
    const itsKeys = isEditor(target) ? EDITOR_KEYS : FIELD_KEYS
    if (isTextField(target) && (items.some(item => item.text) || itsKeys.test(chords[0]!))) return []
    return items.filter(item => !item.text)
  }

  /**
   * Whether the key is the menu's, for the browser would do something else. The menu shown may lag behind the last change,
   * so the main process is told of the keys of items that are off too, and decides.
   */
  function runs(items: Command[], event: KeyboardEvent) {
    if (!mac && pressedChords(event, mac)[0] === 'F10') return menu.focus()
    const item = items.find(isOn) ?? items.find(each => !isCovered(each))
    if (item) menu.choose(item)
    return items.length > 0
  }

  const isBrowserKey = (pressed: string) => BROWSER_KEYS.test(pressed)
  const isLeftToBrowser = (pressed: string) =>
    menu.commands().some(item => item.text && item.shortcut && spelled(item.shortcut) === pressed)
  const isUnused = (pressed: string) =>
    pressed.startsWith('Mod+') && !TEXT_KEYS.test(pressed) && !isLeftToBrowser(pressed)
  // Outside text the browser would undo what was typed last, wherever that was, and select the whole page.
  const isAstray = (event: KeyboardEvent, pressed: string) =>
    location.protocol !== 'file:' && /^Mod\+(A|(Shift\+)?[ZY])$/.test(pressed) && !isTextField(event.composedPath()[0])
  function keepFromBrowser(event: KeyboardEvent, its: (pressed: string) => boolean) {
    if (!event.getModifierState('AltGraph') && pressedChords(event, mac).some(its)) event.preventDefault()
  }

  window.addEventListener('keydown', onKey, true)
  window.addEventListener('keydown', event => {
    keepFromBrowser(event, each => isUnused(each) || isAstray(event, each))
    // The browser pastes and zooms at the user's own key only. For one that had to wait, the menu's item does it.
    const item =
      !event.isTrusted && !event.defaultPrevented && itemsOn(pressedChords(event, mac)).find(each => each.text)
    if (item) menu.choose(item)
  })
  window.addEventListener(
    'keyup',
    event => {
      if (event.key === 'Alt' && altAlone && !modals.open()) {
        event.preventDefault()
        menu.focus()
      }
      altAlone = false
    },
    true,
  )
  window.addEventListener('pointerdown', () => (altAlone = false), true)
  window.addEventListener('blur', () => (altAlone = false))
  // A mouse's back and forward buttons would leave the page; the browser's own menu is of use in text only.
  window.addEventListener('mouseup', event => event.button > 2 && event.preventDefault(), true)
  window.addEventListener('contextmenu', event => {
    if (!isTextField(event.composedPath()[0]) && getSelection()?.isCollapsed !== false) event.preventDefault()
  })
}

/** A link to somewhere else opens outside: no window leaves its page. */
function guardLinks(ask: Ask) {
  function onClick(event: MouseEvent) {
    const link = event.composedPath().find(at => at instanceof HTMLAnchorElement)
    if (!link?.href || event.defaultPrevented) return
    if (link.href.split('#')[0] === location.href.split('#')[0]) return
    event.preventDefault()
    void ask('link', link.href)
  }
  window.addEventListener('click', onClick)
  window.addEventListener('auxclick', onClick)
}

/** A file or link dropped where the page takes none would open in a window of its own. */
function guardDrops() {
  function refuse(event: DragEvent) {
    const { dataTransfer } = event
    const isText = isTextField(event.composedPath()[0]) && !dataTransfer?.types.includes('Files')
    if (event.defaultPrevented || isText) return
    event.preventDefault()
    if (dataTransfer) dataTransfer.dropEffect = 'none'
  }
  // Added anew each time, it hears the event after all the page's own listeners.
  window.addEventListener('dragover', () => window.addEventListener('dragover', refuse, { once: true }), true)
}

function spelled(shortcut: string) {
  const parts = shortcutParts(shortcut)
  return chord(parts.slice(0, -1), parts.at(-1)!)
}

// -------------------------------------------------------------- menu bar

interface MenuBar {
  set(bar: DrawnMenu[]): void
  commands(): Command[]
  choose(item: Command): void
  /** Gives the keyboard to the bar. */
  focus(): boolean
  /** Moves through the open menu; false when the key is not the menu's. */
  takesKey(event: KeyboardEvent): boolean
}

function menuBar(root: ShadowRoot, mac: boolean, run: (id: number) => void): MenuBar {
  const bar = element('div', { class: 'tq-menubar', role: 'menubar' })
  // Open menus from the bar outwards, each with the button it belongs to.
  const open: { owner: HTMLElement; menu: HTMLElement }[] = []
  const submenus = new WeakMap<HTMLElement, DrawnMenu>()
  let commands: Command[] = []
  let before: HTMLElement | undefined
  let waiting: ReturnType<typeof setTimeout> | undefined

  root.append(bar)
  // The mouse leaves the keyboard where it is, so that Cut and Paste find their text.
  root.addEventListener('mousedown', event => {
    if (event.composedPath().some(at => at === bar || open.some(({ menu }) => menu === at))) event.preventDefault()
  })
  window.addEventListener(
    'pointerdown',
    event => event.composedPath().some(at => open.some(({ menu }) => menu === at) || isTitle(at)) || close(),
    true,
  )
  window.addEventListener('blur', close)
  window.addEventListener('resize', close)

  const isTitle = (at: EventTarget) => at instanceof HTMLElement && at.parentElement === bar
  const focused = () => (root.activeElement instanceof HTMLElement ? root.activeElement : undefined)
  const enabledButtons = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>(':scope > button:enabled')]

  function title(menu: DrawnMenu) {
    const made = element(
      'button',
      { class: 'tq-menubar__title', role: 'menuitem', tabindex: '-1', 'aria-haspopup': 'menu' },
      menu.label,
    )
    made.disabled = menu.enabled === false
    submenus.set(made, menu)
    made.addEventListener('mousedown', () => (open[0]?.owner === made ? close() : show(made, 0)))
    made.addEventListener('pointerenter', () => open[0] && open[0].owner !== made && show(made, 0))
    // A click without a mouse comes from an assistive program.
    made.addEventListener('click', event => event.detail || show(made, 0))
    return made
  }

  /** Opens the menu of `owner` at `level`, in place of what was open there. */
  function show(owner: HTMLElement, level: number) {
    clearTimeout(waiting)
    if (open[level]?.owner === owner) return
    closeFrom(level)
    const content = submenus.get(owner)
    if (!content || owner.matches(':disabled')) return
    const marks = content.items.some(item => 'mark' in item && item.mark)
    const menu = element('div', { class: 'tq-menu', role: 'menu', 'aria-label': content.label })
    menu.append(...content.items.map(item => row(item, marks, level)))
    root.append(menu)
    open.push({ owner, menu })
    owner.setAttribute('aria-expanded', 'true')
    const from = owner.getBoundingClientRect()
    // Never over the bar: the button pressed there would choose the item that it is released on.
    const highest = bar.getBoundingClientRect().bottom
    menu.style.maxHeight = `${innerHeight - highest}px`
    const [x, y] = level ? [from.right - 5, from.top] : [from.left, highest]
    const size = menu.getBoundingClientRect()
    const left = x + size.width > innerWidth && level ? from.left - size.width + 5 : x
    menu.style.left = `${Math.max(0, Math.min(left, innerWidth - size.width))}px`
    menu.style.top = `${Math.min(y, innerHeight - size.height)}px`
  }

  function row(item: DrawnMenuItem, marks: boolean, level: number) {
    if ('separator' in item) return element('div', { class: 'tq-menu__sep', role: 'separator' })
    const command = 'id' in item ? item : undefined
    const mark = command?.mark
    const role = mark === 'radio' ? 'menuitemradio' : mark ? 'menuitemcheckbox' : 'menuitem'
    const key = command?.shortcut ? shortcutLabel(command.shortcut, mac) : !command && glyph('chevron')
    const made = element(
      'button',
      { class: 'tq-menu__item', role, tabindex: '-1', ...(mark && { 'aria-checked': `${!!command.on}` }) },
      marks && element('span', { class: 'tq-menu__mark' }, command?.on && glyph('check')),
      command?.color !== undefined && colorDot(command.color),
      item.label,
      key && element('span', { class: 'tq-menu__key' }, key),
    )
    made.disabled = !isOn(item)
    if ('items' in item) {
      submenus.set(made, item)
      made.setAttribute('aria-haspopup', 'menu')
    }
    const press = () => (command ? choose(command) : show(made, level + 1))
    // Released over an item: pressed there, or on the bar and dragged here.
    made.addEventListener('mouseup', event => event.button === 0 && press())
    made.addEventListener('click', event => event.detail || press())
    // A short wait lets the pointer cross other items on its way into a submenu.
    made.addEventListener('pointerenter', () => {
      clearTimeout(waiting)
      waiting = setTimeout(() => (command ? closeFrom(level + 1) : show(made, level + 1)), 120)
    })
    return made
  }

  function closeFrom(level: number) {
    for (const { owner, menu } of open.splice(level)) {
      owner.removeAttribute('aria-expanded')
      menu.remove()
    }
  }

  function close() {
    clearTimeout(waiting)
    closeFrom(0)
    if (focused() && bar.contains(focused()!)) focused()!.blur()
    before?.focus({ preventScroll: true })
    before = undefined
  }

  function choose(item: Command) {
    close()
    run(item.id)
  }

  function give(to: HTMLElement | undefined) {
    if (!focused()) before = focusedElement()
    to?.focus()
  }

  function step(list: HTMLElement, by: number) {
    const buttons = enabledButtons(list)
    const at = buttons.indexOf(focused()!)
    give(buttons[at < 0 ? (by < 0 ? buttons.length - 1 : 0) : (at + by + buttons.length) % buttons.length])
  }

  /** To the next title of the bar, with its menu when one is open. */
  function turn(by: number) {
    const titles = enabledButtons(bar)
    const at = titles.indexOf(open[0]?.owner ?? focused()!)
    const next = titles[(at + by + titles.length) % titles.length]!
    if (!open.length) return give(next)
    show(next, 0)
    step(open[0]!.menu, 1)
  }

  function takesKey(event: KeyboardEvent) {
    const last = open.at(-1)
    if (!last && !bar.contains(focused() ?? null)) return false
    if (event.ctrlKey || event.metaKey || event.altKey) {
      close()
      return event.key === 'Alt'
    }
    const at = focused()
    const enter = () => {
      if (at && submenus.has(at)) {
        show(at, bar.contains(at) ? 0 : open.length)
        if (open.at(-1)?.owner === at) step(open.at(-1)!.menu, 1)
      } else at?.click()
    }
    const keys: Record<string, () => void> = {
      ArrowDown: () => (last ? step(last.menu, 1) : enter()),
      ArrowUp: () => (last ? step(last.menu, -1) : enter()),
      ArrowRight: () => (last && at && submenus.has(at) && !bar.contains(at) ? enter() : turn(1)),
      ArrowLeft: () => (open.length > 1 ? back() : turn(-1)),
      Home: () => give(enabledButtons(last?.menu ?? bar)[0]),
      End: () => give(enabledButtons(last?.menu ?? bar).at(-1)),
      Enter: enter,
      ' ': enter,
      Escape: () => (open.length > 1 ? back() : close()),
      Tab: close,
      F10: close,
    }
    if (keys[event.key]) keys[event.key]!()
    else if (event.key.length === 1) {
      const list = enabledButtons(last?.menu ?? bar)
      const rest = [...list.slice(list.indexOf(at!) + 1), ...list]
      give(rest.find(each => each.textContent.toLowerCase().startsWith(event.key.toLowerCase())) ?? at)
    }
    return true
  }

  function back() {
    const { owner } = open.at(-1)!
    closeFrom(open.length - 1)
    give(owner)
  }

  function set(menus: DrawnMenu[]) {
    const place = (of: HTMLElement) => [...of.parentElement!.children].indexOf(of)
    const path = open.map(({ owner }) => place(owner))
    const at = focused()
    const kept = at?.matches('[role^=menuitem]')
      ? { level: open.findIndex(({ menu }) => menu.contains(at)), place: place(at) }
      : undefined
    closeFrom(0)
    bar.replaceChildren(...menus.map(title))
    const all = (items: DrawnMenuItem[]): Command[] =>
      items.flatMap(item => ('id' in item ? [item] : 'items' in item ? all(item.items) : []))
    commands = all(menus)
    // A menu that the user has open stays open with its new content.
    path.forEach((index, level) => {
      const owner = (level ? open[level - 1]?.menu : bar)?.children[index]
      if (owner instanceof HTMLElement) show(owner, level)
    })
    const again = kept && (kept.level < 0 ? bar : open[kept.level]?.menu)?.children[kept.place]
    if (again instanceof HTMLElement) again.focus()
  }

  const focus = () => {
    give(enabledButtons(bar)[0])
    return true
  }
  return { set, commands: () => commands, choose, focus, takesKey }
}

// ----------------------------------------------------------------- boxes

interface Modals {
  open(): boolean
  /** Shows a dialog above all else and gives `first` the keyboard; the answer takes it away again. */
  show(dialog: HTMLElement, first: HTMLElement, cancel: () => void): () => void
}

function modalStack(root: ShadowRoot): Modals {
  const stack: HTMLElement[] = []
  const blockRest = () => {
    const below = [document.body, root.querySelector<HTMLElement>('.tq-menubar'), ...stack.slice(0, -1)]
    for (const each of below) if (each) each.inert = stack.length > 0
    const top = stack.at(-1)
    if (top) top.inert = false
  }
  return {
    open: () => stack.length > 0,
    show(dialog, first, cancel) {
      const before = focusedElement()
      const backdrop = element('div', { class: 'tq-backdrop' }, dialog)
      backdrop.addEventListener('keydown', event => {
        if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return
        event.preventDefault()
        cancel()
      })
      dialog.tabIndex = -1 // a click on its text leaves the keyboard here
      // What else takes the keyboard away: a click beside the dialog, and the page when it is asked to close.
      backdrop.addEventListener('focusout', ({ target, relatedTarget }) => {
        if (relatedTarget || stack.at(-1) !== backdrop) return
        if (target instanceof HTMLElement) target.focus()
        if (!root.activeElement) first.focus() // a button that is disabled now
      })
      stack.push(backdrop)
      root.append(backdrop)
      first.focus() // before the rest is blocked: what had the keyboard must hear that it left
      blockRest()
      return () => {
        stack.splice(stack.indexOf(backdrop), 1)
        backdrop.remove()
        blockRest()
        before?.focus({ preventScroll: true })
      }
    },
  }
}

/** How long a box that comes by itself takes no key: what is typed just then was meant for something else. */
const UNASKED_MS = 500

/** Keeps from a box what was meant for something else: keys until the typing ends, one held down, a second click. */
function ignoreStray(dialog: HTMLElement): void {
  let typed = performance.now()
  const ignore = (event: Event) => {
    event.preventDefault()
    event.stopPropagation()
  }
  const capture = { capture: true }
  dialog.addEventListener(
    'keydown',
    event => {
      const presses = event.key === 'Enter' || event.key === ' '
      const stray = event.timeStamp < typed + UNASKED_MS || (presses && event.repeat)
      if (stray || (event.key.length === 1 && !presses)) typed = event.timeStamp
      if (stray) ignore(event)
    },
    capture,
  )
  dialog.addEventListener('click', event => event.detail > 1 && ignore(event), capture)
}

function showMessage(modals: Modals, box: Parameters<Drawn['message']>[0]) {
  return new Promise<number>(resolve => {
    const answer = (index: number) => {
      hide()
      resolve(index)
    }
    const buttons = box.buttons.map((label, index) =>
      button(index === box.default ? 'tq-btn tq-btn--primary' : 'tq-btn', () => answer(index), label),
    )
    const dialog = element(
      'div',
      { class: 'tq-modal tq-box', role: 'alertdialog', 'aria-modal': 'true', 'aria-label': box.message },
      element('span', { class: `tq-box__icon tq-box__icon--${box.kind}` }, glyph(box.kind)),
      element('div', { class: 'tq-box__message' }, box.message),
      element('div', { class: 'tq-box__detail' }, box.detail),
      element('div', { class: 'tq-box__buttons' }, ...buttons),
    )
    dialog.addEventListener('keydown', event => {
      const at = buttons.findIndex(each => each.matches(':focus'))
      const by = { ArrowRight: 1, ArrowLeft: -1 }[event.key]
      if (by && at >= 0) buttons[(at + by + buttons.length) % buttons.length]!.focus()
      if (event.key === 'Enter' && at < 0) answer(box.default)
    })
    if (box.unasked) ignoreStray(dialog)
    const hide = modals.show(dialog, buttons[box.default] ?? buttons[0]!, () => answer(box.cancel))
  })
}

// ----------------------------------------------------------- file dialog

interface FileWish {
  kind: 'open' | 'folder' | 'save'
  title: string
  filters: { name: string; extensions: string[] }[]
  multiple: boolean
  defaultPath?: string
}
interface FileTools {
  ask: Ask
  modals: Modals
  message: Drawn['message']
  texts: DialogTexts
}

/** The paths chosen; undefined when the dialog was cancelled. */
function showFileDialog(wish: FileWish, { ask, modals, message, texts }: FileTools) {
  const { kind, filters } = wish
  const { promise, resolve } = Promise.withResolvers<string[] | undefined>()
  let listing: FolderListing = { path: '', parent: null, entries: [] }
  let shown: FolderListing['entries'] = []
  let chosen = new Set<number>()
  let cursor = -1
  let anchor = 0
  let asked = 0
  let typed = { text: '', at: 0 }
  let nameFolder: (() => void) | undefined // while a new folder is being named

  const up = iconButton('up', '..', () => listing.parent !== null && void go(listing.parent))
  const path = element('input', { class: 'tq-input tq-mono', spellcheck: 'false', 'aria-label': texts.folder })
  const rail = element('nav', { class: 'tq-rail' })
  const list = element('ul', { class: 'tq-chooser__list', role: 'listbox', tabindex: '0', 'aria-label': wish.title })
  if (wish.multiple) list.setAttribute('aria-multiselectable', 'true')
  const name = element('input', {
    class: 'tq-input tq-chooser__file',
    spellcheck: 'false',
    'aria-label': texts.fileName,
  })
  const filter = element(
    'select',
    { class: 'tq-input', 'aria-label': texts.fileType },
    ...filters.map(each => element('option', {}, filterLabel(each))),
  )
  const accept = button(
    'tq-btn tq-btn--primary',
    () => void take(),
    { open: texts.open, folder: texts.choose, save: texts.save }[kind],
  )
  const dialog = element(
    'div',
    { class: 'tq-modal tq-modal--wide tq-chooser', role: 'dialog', 'aria-modal': 'true', 'aria-label': wish.title },
    element(
      'div',
      { class: 'tq-modal__header' },
      wish.title,
      element('span', { class: 'tq-gap' }),
      iconButton('close', texts.close, () => finish()),
    ),
    element('div', { class: 'tq-modal__bar' }, up, path, button('tq-btn', addFolder, glyph('plus'), texts.newFolder)),
    element('div', { class: 'tq-modal__columns' }, rail, list),
    element(
      'div',
      { class: 'tq-modal__footer' },
      ...(kind === 'save' ? [element('label', {}, texts.fileName), name] : []),
      filters.length > 0 && filter,
      kind !== 'save' && element('span', { class: 'tq-gap' }),
      button('tq-btn', () => finish(), texts.cancel),
      accept,
    ),
  )

  path.addEventListener('input', update)
  onEnter(path, () => void takePath())
  onEnter(name, () => void take())
  name.addEventListener('input', update)
  name.addEventListener('focus', () => choose([])) // a folder selected before would be opened in place of saving
  filter.addEventListener('change', fill)
  list.addEventListener('keydown', onListKey)
  const hide = modals.show(dialog, kind === 'save' ? name : list, () => finish())
  const started = start()
  return promise

  function finish(paths?: string[]) {
    hide()
    resolve(paths)
  }

  async function start() {
    const { start: folder, places, recent } = await ask('recentFolders', null)
    const place = (icon: keyof typeof GLYPHS) => (to: Place) => {
      const made = button('tq-row', () => void go(to.path), glyph(icon), element('span', { class: 'tq-cut' }, to.name))
      made.title = to.path
      return made
    }
    rail.append(
      ...places.map((to, index) => place(index ? 'folder' : 'home')(to)),
      recent.length ? element('div', { class: 'tq-menu__sep' }) : '',
      ...recent.map(place('recent')),
    )
    const proposed = wish.defaultPath ? await ask('locate', { folder, name: wish.defaultPath }) : undefined
    if (proposed && !name.value) {
      name.value = proposed.name
      const dot = name.value.lastIndexOf('.')
      name.setSelectionRange(0, dot > 0 ? dot : name.value.length)
    }
    if (!(await go(proposed?.folder ?? folder, '')) && proposed && asked === 1) await go(folder, '')
  }

  /** Shows a folder; false, and its error in the list, when that fails. A path that is no longer `before` is being typed. */
  async function go(folder: string, before = path.value) {
    const mine = ++asked
    try {
      const next = await ask('listFolder', { folder })
      if (mine !== asked) return false // another folder was asked for meanwhile
      listing = next
      if (path.value === before) {
        path.value = next.path
        if (path.matches(':focus')) path.select() // what the user types next replaces it
      }
      fill()
      return true
    } catch (error) {
      if (mine !== asked) return false
      shown = []
      choose([])
      path.value ||= folder
      list.replaceChildren(
        element(
          'li',
          { class: 'tq-modal__empty tq-error', role: 'alert' },
          String(error instanceof Error ? error.message : error),
        ),
      )
      return false
    }
  }

  function fill() {
    const wanted = filters[filter.selectedIndex]?.extensions ?? ['*']
    shown = listing.entries.filter(entry => entry.folder || (kind !== 'folder' && hasExtension(entry.name, wanted)))
    nameFolder = undefined
    list.replaceChildren(...shown.map(line))
    list.scrollTop = 0
    up.disabled = listing.parent === null
    for (const each of rail.querySelectorAll('button')) each.removeAttribute('aria-current')
    const here = [...rail.querySelectorAll('button')].find(each => each.title === listing.path)
    here?.setAttribute('aria-current', 'true')
    cursor = -1
    choose([])
  }

  function line(entry: FolderListing['entries'][number], index: number) {
    const made = element(
      'li',
      { class: 'tq-row', role: 'option', id: `entry-${index}` },
      glyph(entry.folder ? 'folder' : 'file'),
      element('span', { class: 'tq-chooser__name tq-cut', title: entry.name }, entry.name),
      element('span', { class: 'tq-chooser__size' }, !entry.folder && sizeLabel(entry.size)),
      element('span', { class: 'tq-chooser__date' }, dateLabel(entry.modified)),
    )
    made.addEventListener('click', event => {
      if (wish.multiple && (event.ctrlKey || event.metaKey)) {
        cursor = anchor = index
        choose(chosen.has(index) ? [...chosen].filter(each => each !== index) : [...chosen, index])
      } else move(index, event.shiftKey)
    })
    made.addEventListener('dblclick', () => void enter())
    return made
  }

  /** Moves the cursor; with `extend`, selects from where the selection began. */
  function move(to: number, extend: boolean) {
    if (!shown.length) return
    cursor = Math.max(0, Math.min(to, shown.length - 1))
    if (!wish.multiple || !extend) anchor = cursor
    const from = Math.min(anchor, cursor)
    choose(Array.from({ length: Math.abs(anchor - cursor) + 1 }, (_, index) => from + index))
    list.children[cursor]?.scrollIntoView({ block: 'nearest' })
  }

  function choose(indexes: number[]) {
    for (const index of chosen) list.children[index]?.removeAttribute('aria-selected')
    chosen = new Set(indexes)
    for (const index of chosen) list.children[index]?.setAttribute('aria-selected', 'true')
    list.setAttribute('aria-activedescendant', cursor < 0 ? '' : `entry-${cursor}`)
    const only = shown[indexes[0] ?? -1]
    if (kind === 'save' && only && !only.folder) name.value = only.name
    update()
  }

  function update() {
    const ready = { open: chosen.size > 0, folder: true, save: name.value.trim() !== '' || chosen.size > 0 }[kind]
    accept.disabled = !ready && path.value === listing.path
  }

  function onListKey(event: KeyboardEvent) {
    if (event.target !== list || event.ctrlKey || event.metaKey || event.altKey) return
    const page = Math.floor(list.clientHeight / 28) - 1
    const to = {
      ArrowDown: cursor + 1,
      ArrowUp: cursor - 1,
      Home: 0,
      End: Infinity,
      PageDown: cursor + page,
      PageUp: cursor - page,
    }[event.key]
    if (to !== undefined) move(to, event.shiftKey)
    else if (event.key === 'Enter') void enter()
    else if (event.key === 'Backspace') up.click()
    else if (event.key.length === 1) {
      // Letters typed quickly make one beginning.
      typed = {
        text: (event.timeStamp - typed.at < 900 ? typed.text : '') + event.key.toLowerCase(),
        at: event.timeStamp,
      }
      const found = shown.findIndex(entry => entry.name.toLowerCase().startsWith(typed.text))
      if (found >= 0) move(found, false)
    } else return
    event.preventDefault()
  }

  /** Enter or a double click: into a folder, or the file is the answer. */
  async function enter() {
    const entry = shown[cursor]
    if (entry?.folder) {
      // A file selected in the new folder would replace the name to save under.
      if ((await go(entry.path)) && kind !== 'save') move(0, false)
    } else await take()
  }

  async function take() {
    await started // a quick user answers before the dialog knows its folder
    if (nameFolder) return nameFolder()
    if (path.value !== listing.path) return takePath()
    const entries = [...chosen].sort((a, b) => a - b).map(index => shown[index]!)
    if (kind === 'folder') return finish([entries[0]?.path ?? listing.path])
    if (entries.length === 1 && entries[0]!.folder) return void go(entries[0]!.path)
    if (kind === 'save') return takeName(name.value.trim())
    const files = entries.filter(entry => !entry.folder)
    if (files.length) finish(files.map(file => file.path))
  }

  /** What was typed into the path field: a folder to show, or a file. */
  async function takePath() {
    await started
    const found = await ask('locate', { folder: listing.path, name: path.value })
    if (found.kind === 'file' && kind === 'open') return finish([found.path])
    const asFile = kind === 'save' && found.kind !== 'folder'
    if (!(await go(asFile ? found.folder : found.path))) return
    if (asFile) name.value = found.name
    ;(kind === 'save' ? name : list).focus()
  }

  async function takeName(text: string) {
    if (!text) return
    let found = await ask('locate', { folder: listing.path, name: text })
    const wanted = filters[filter.selectedIndex]?.extensions ?? ['*']
    if (found.kind !== 'folder' && !hasExtension(text, wanted))
      found = await ask('locate', { folder: listing.path, name: `${text}.${wanted[0]}` })
    if (found.kind === 'folder') {
      name.value = ''
      return void go(found.path)
    }
    if (found.folder !== listing.path && !(await go(found.folder))) return
    if (found.kind === 'file') {
      const question = texts.exists.replace('{name}', () => found.name)
      const buttons = [texts.replace, texts.cancel]
      if ((await message({ kind: 'warning', message: question, buttons, default: 1, cancel: 1 })) === 1) return
    }
    finish([found.path])
  }

  /** A line on top of the list that takes the new folder's name. */
  function addFolder() {
    if (nameFolder) return
    const input = element('input', {
      class: 'tq-input tq-chooser__name',
      spellcheck: 'false',
      'aria-label': texts.newFolder,
    })
    const row = element('li', { class: 'tq-row' }, glyph('folder'), input)
    const leave = () => {
      nameFolder = undefined
      row.remove()
      list.focus()
    }
    nameFolder = async () => {
      const wanted = input.value.trim()
      if (!wanted) return leave()
      try {
        const made = await ask('createFolder', { folder: listing.path, name: wanted })
        if (await go(made)) (kind === 'save' ? name : list).focus()
      } catch (error) {
        input.classList.add('tq-input--warn')
        input.title = String(error instanceof Error ? error.message : error)
      }
    }
    choose([])
    cursor = -1
    input.value = texts.newFolder
    input.addEventListener('keydown', event => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      leave()
    })
    onEnter(input, () => nameFolder?.())
    list.append(row)
    row.scrollIntoView({ block: 'nearest' })
    input.select()
    accept.disabled = false
  }
}

function iconButton(icon: keyof typeof GLYPHS, label: string, press: () => void) {
  const made = button('tq-btn tq-btn--quiet tq-btn--icon', press, glyph(icon))
  made.title = label
  made.setAttribute('aria-label', label)
  return made
}

function onEnter(input: HTMLInputElement, f: () => void) {
  input.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    f()
  })
}

const hasExtension = (name: string, extensions: string[]) =>
  extensions.some(each => each === '*' || name.toLowerCase().endsWith(`.${each.toLowerCase()}`))

const filterLabel = ({ name, extensions }: { name: string; extensions: string[] }) =>
  extensions.includes('*') ? name : `${name} (${extensions.map(each => `*.${each}`).join(', ')})`

function sizeLabel(bytes: number) {
  const [unit, by] = bytes < 1e6 ? ['kilobyte', 1e3] : bytes < 1e9 ? ['megabyte', 1e6] : ['gigabyte', 1e9]
  const value = bytes < 1e6 ? Math.ceil(bytes / by) : bytes / by
  return value.toLocaleString(undefined, { style: 'unit', unit, maximumFractionDigits: value < 10 ? 1 : 0 })
}

/** The time today, "Yesterday", else the day. */
function dateLabel(time: number) {
  const day = (of: number) => new Date(of).setHours(0, 0, 0, 0)
  const ago = Math.round((day(Date.now()) - day(time)) / 864e5)
  if (ago === 0) return new Date(time).toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' })
  if (ago !== 1) return new Date(time).toLocaleDateString(undefined, { dateStyle: 'medium' })
  const word = new Intl.RelativeTimeFormat(undefined, { numeric: 'auto' }).format(-1, 'day')
  return word.charAt(0).toUpperCase() + word.slice(1)
}
