// The menu bar and the menus that open from it, by mouse and by keyboard.
import type { DrawnMenu, DrawnMenuItem } from '../drawing.ts'
import { colorDot, element, focusedElement, glyph } from './elements.ts'
import { shortcutLabel } from './shortcuts.ts'

export type Command = Extract<DrawnMenuItem, { id: number }>

/** Whether the item acts on what lies under a dialog of the page. */
export const isCovered = (item: Command | DrawnMenu) =>
  'offInDialogs' in item && !!item.offInDialogs && !!document.querySelector('[aria-modal="true"]')

/** Whether the item can be chosen now. */
export const isOn = (item: Command | DrawnMenu) => item.enabled !== false && !isCovered(item)

export interface MenuBar {
  set(bar: DrawnMenu[]): void
  commands(): Command[]
  choose(item: Command): void
  /** Gives the keyboard to the bar. */
  focus(): boolean
  /** Moves through the open menu; false when the key is not the menu's. */
  takesKey(event: KeyboardEvent): boolean
}

export function menuBar(root: ShadowRoot, mac: boolean, run: (item: Command) => void): MenuBar {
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
    run(item)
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
