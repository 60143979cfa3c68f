// What the desktop layer draws in every window: the menu bar, message boxes, the file dialog, and the guards that keep
// keys, links and dropped files from the browser. The layer joins this file and those beside it that it imports into
// one script, strips the types and runs it before any page script. It lives in an open shadow root before <body>,
// apart from the page's styles.
import type { Ask, DialogTexts, Drawn, DrawnOptions } from '../drawing.ts'
import { modalStack, showMessage } from './boxes.ts'
import { element, isTextField, whenRooted } from './elements.ts'
import { showFileDialog, type FileWish } from './fileDialog.ts'
import { guardKeys, heldKeys } from './keys.ts'
import { menuBar } from './menuBar.ts'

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
  const keys = heldKeys(shiftKey => ask('tab', { shiftKey }))
  // What edits a text comes before the letters that follow.
  const menu = menuBar(root, mac, ({ id, leads, text }) => {
    const done = ask('menu', { id })
    keys.after(leads === 'fileDialog' ? dialogOpens(done) : done, Boolean(leads || text))
  })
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

  /** A file dialog comes a moment after the answer; none does when something is wrong. */
  function dialogOpens(answer: Promise<void>) {
    return Promise.race([modals.next(), answer.then(() => new Promise(done => setTimeout(done, 1000)))])
  }

  function chooseFiles(wish: FileWish, texts?: Partial<DialogTexts>) {
    return showFileDialog(wish, { ask, modals, message, texts })
  }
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
