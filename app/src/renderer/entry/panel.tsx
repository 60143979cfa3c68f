// Gives life to the HTML that the main process renders: which marks in it a click acts on, tabs, thumbnails, the menu of
// an entry's files.

import { createRoot } from 'react-dom/client'
import type { FileRef, ItemDetail } from '#core/shared/contract.ts'
import { FloatingMenu } from '../parts/ContextMenu.tsx'
import { Icon } from '../parts/icons.tsx'
import { hasMath, typesetMath } from '../parts/math.tsx'
import { oneClick } from '../parts/oneClick.ts'
import { renderPdfThumbnail } from '../parts/pdf.ts'
import { getStore, tNow } from '../state/store.ts'

/** Asks the system to open a link or a file. The footer tells of a file that is gone; refused links show no effect. */
export function openExternal(target: string, kind: 'url' | 'file'): void {
  globalThis.tomarel.openExternal({ target, kind }).then(
    answer => {
      if (kind === 'file') getStore().setState({ error: answer.ok ? undefined : answer.error })
    },
    () => {},
  )
}

export const attachedFiles = ({ files }: ItemDetail): FileRef[] => files.filter(file => file.kind === 'file')

export const openFile = ({ url, kind }: FileRef): void => openExternal(url, kind)

/** Opens the only file, or a menu of several below the anchor. */
export function openFilesMenu(anchor: Element, files: FileRef[]): void {
  const [only] = files
  if (!only) return
  if (files.length === 1) return openFile(only)
  const { left, bottom } = anchor.getBoundingClientRect()
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  const close = () => {
    root.unmount()
    host.remove()
  }
  root.render(
    <FloatingMenu x={left} y={bottom + 2} className="tq-filemenu" onClose={close}>
      {files.map(file => (
        <button
          key={file.url}
          role="menuitem"
          className="tq-filemenu__item"
          onClick={() => {
            close()
            openFile(file)
          }}
        >
          <Icon name="file" />
          {file.displayName}
        </button>
      ))}
    </FloatingMenu>,
  )
}

/** The attached files of the entry that the element's card shows: in a panel of several entries, not the primary one. */
async function filesAt(element: Element): Promise<FileRef[]> {
  const { detail, documentId } = getStore().getState()
  const itemId = element.closest<HTMLElement>('[data-item]')?.dataset.item ?? detail?.id
  if (!documentId || !itemId) return []
  const shown = detail?.id === itemId ? detail : await globalThis.tomarel.getItemDetail({ documentId, itemId })
  return attachedFiles(shown)
}

type Mark = 'remove-thumb' | 'open-url' | 'open-file' | 'cite' | 'open-files' | 'tab' | 'action'

const ACTIONS: Record<Mark, (value: string, element: HTMLElement) => void> = {
  'remove-thumb': field => {
    const { detail, removeAttachment } = getStore().getState()
    if (detail) void removeAttachment(detail.id, field)
  },
  'open-url': url => openExternal(url, 'url'),
  'open-file': path => openExternal(path, 'file'),
  cite: value => void getStore().getState().selectByCiteKeys(value.split(',')),
  'open-files': (_, element) => void filesAt(element).then(files => openFilesMenu(element, files)),
  tab: (key, element) => {
    const block = element.closest('.tq-tabs')
    if (block) activateTab(block, key)
  },
  action: value => {
    const { detail, openEditor } = getStore().getState()
    if (value === 'edit' && detail) openEditor(detail.id)
  },
}

const PANEL_MARKS: Mark[] = ['remove-thumb', 'open-url', 'open-file', 'cite', 'open-files', 'tab', 'action']

/** Acts on the first of the marks that the clicked element or one around it carries. */
export function clickMarked(event: MouseEvent, marks: Mark[] = PANEL_MARKS): void {
  if (!(event.target instanceof Element)) return
  for (const mark of marks) {
    const element = event.target.closest<HTMLElement>(`[data-${mark}]`)
    const value = element?.getAttribute(`data-${mark}`)
    if (!element || (!value && mark !== 'open-files')) continue
    if (mark === 'tab' && !element.matches('.tq-tabs .tq-tab')) continue
    event.preventDefault()
    if (mark !== 'remove-thumb') return ACTIONS[mark](value ?? '', element)
    event.stopPropagation()
    return oneClick(() => ACTIONS[mark](value ?? '', element))(event)
  }
}

function activateTab(block: Element, key: string): void {
  for (const tab of block.querySelectorAll<HTMLElement>('.tq-tab[data-tab]')) {
    const active = tab.dataset.tab === key
    tab.classList.toggle('tq-tab--active', active)
    tab.setAttribute('aria-selected', String(active))
  }
  for (const panel of block.querySelectorAll<HTMLElement>('[data-tabpanel]'))
    panel.classList.toggle('tq-tab__panel--active', panel.dataset.tabpanel === key)
}

function initTabs(root: Element): void {
  for (const block of root.querySelectorAll('.tq-tabs')) {
    const tabs = [...block.querySelectorAll<HTMLElement>('.tq-tab[data-tab]')]
    const first = tabs.find(tab => tab.classList.contains('tq-tab--active')) ?? tabs[0]
    if (first) activateTab(block, first.dataset.tab ?? '')
  }
}

const tiles = (root: Element) => root.querySelectorAll<HTMLElement>('[data-thumb][data-file]')

/** Managed attachments of the shown entry can be removed at their tile. */
function addThumbDeleteButtons(root: Element): void {
  const files = getStore().getState().detail?.files ?? []
  const fields = new Map(files.flatMap(({ kind, url, field }) => (kind === 'file' && field ? [[url, field]] : [])))
  for (const tile of tiles(root)) {
    const field = fields.get(tile.dataset.file ?? '')
    if (!field || tile.querySelector('[data-remove-thumb]')) continue
    const button = document.createElement('button')
    button.className = 'tq-thumb__del'
    button.dataset.removeThumb = field
    button.title = button.ariaLabel = tNow('detail.removeAttachment')
    button.textContent = '×'
    tile.append(button)
  }
}

const IMAGE_MIME: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  svg: 'image/svg+xml',
  avif: 'image/avif',
}

/** The lower-case extension of a path or URL, empty without one. */
function extOf(path: string): string {
  const name = path.replace(/[?#].*$/s, '').replace(/^.*[/\\]/s, '')
  return name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : ''
}

async function thumbnail(path: string): Promise<HTMLElement | undefined> {
  const { documentId, detail } = getStore().getState()
  const extension = extOf(path)
  const type = IMAGE_MIME[extension]
  if (!documentId || !detail || (!type && extension !== 'pdf')) return undefined
  const { data } = await globalThis.tomarel.readAttachment({ documentId, itemId: detail.id, url: path })
  if (!data) return undefined
  if (!type) {
    const page = await renderPdfThumbnail(data)
    page?.removeAttribute('style') // the tile sizes it
    return page
  }
  const image = new Image()
  image.src = URL.createObjectURL(new Blob([data], { type }))
  await image.decode().finally(() => URL.revokeObjectURL(image.src))
  return image
}

/** Fills one tile after the other; one that fails, or has left the page meanwhile, keeps its icon. */
async function fillThumbnails(root: Element): Promise<void> {
  for (const tile of tiles(root)) {
    if (!tile.isConnected) return
    const picture = await thumbnail(tile.dataset.file ?? '').catch(() => undefined)
    if (!picture || !tile.isConnected) continue
    picture.classList.add('tq-thumb__pic')
    const slot = tile.querySelector('.tq-thumb__img')
    if (slot) slot.replaceChildren(picture)
    else tile.replaceChildren(picture, ...tile.querySelectorAll('[data-remove-thumb]'))
  }
}

/** Call the answer before the host's HTML is replaced or the host goes. */
export function hydratePanel(host: HTMLElement): () => void {
  const onClick = (event: MouseEvent) => clickMarked(event)
  const onDoubleClick = (event: MouseEvent) => {
    // The remove button stands in the tile and names no file.
    const nearest = (event.target as Element).closest<HTMLElement>('[data-thumb][data-file], [data-remove-thumb]')
    const path = nearest?.dataset.file
    if (!path) return
    event.preventDefault()
    openExternal(path, 'file')
  }
  host.addEventListener('click', onClick)
  host.addEventListener('dblclick', onDoubleClick)
  // The styles of one's own templates are for the panel alone.
  for (const style of host.querySelectorAll('style')) style.textContent = `@scope {${style.textContent}}`
  initTabs(host)
  addThumbDeleteButtons(host)
  void fillThumbnails(host)
  if (hasMath(host.textContent)) void typesetMath(host)
  return () => {
    host.removeEventListener('click', onClick)
    host.removeEventListener('dblclick', onDoubleClick)
  }
}
