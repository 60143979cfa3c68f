// The dialog that chooses files to open, a folder, or where to save.
import type { Ask, DialogTexts, Drawn, FolderListing, Place } from '../drawing.ts'
import type { Modals } from './boxes.ts'
import { button, element, glyph, type Glyph } from './elements.ts'

const ENGLISH: DialogTexts = {
  up: 'Parent Folder',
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

export interface FileWish {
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
  texts?: Partial<DialogTexts>
}

/** The paths chosen; undefined when the dialog was cancelled. */
export function showFileDialog(wish: FileWish, { ask, modals, message, texts: given }: FileTools) {
  const texts = { ...ENGLISH, ...given }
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

  const up = iconButton('up', texts.up, () => listing.parent !== null && void go(listing.parent))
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
    const place = (icon: Glyph) => (to: Place) => {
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
      list.replaceChildren(element('li', { class: 'tq-modal__empty tq-error', role: 'alert' }, reasonOf(error)))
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
      {
        class: 'tq-row',
        role: 'option',
        id: `entry-${index}`,
        ...(entry.folder && { 'aria-description': texts.folder }),
      },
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

  /** A line at the end of the list that takes the new folder's name. */
  function addFolder() {
    if (nameFolder) return
    const input = element('input', {
      class: 'tq-input tq-chooser__name',
      spellcheck: 'false',
      'aria-label': texts.newFolder,
    })
    const row = element('li', { class: 'tq-row' }, glyph('folder'), input)
    let reason: HTMLElement | undefined
    const leave = () => {
      nameFolder = undefined
      row.remove()
      reason?.remove()
      list.focus()
    }
    nameFolder = async () => {
      const wanted = input.value.trim()
      if (!wanted) return leave()
      try {
        const made = await ask('createFolder', { folder: listing.path, name: wanted })
        if (await go(made)) (kind === 'save' ? name : list).focus()
      } catch (error) {
        reason?.remove()
        reason = element('li', { class: 'tq-chooser__reason tq-error', role: 'alert' }, reasonOf(error))
        row.after(reason)
        reason.scrollIntoView({ block: 'nearest' })
        input.classList.add('tq-input--warn')
        input.ariaInvalid = 'true'
        input.ariaDescribedByElements = [reason]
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

function iconButton(icon: Glyph, label: string, press: () => void) {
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

const reasonOf = (error: unknown) => String(error instanceof Error ? error.message : error)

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
