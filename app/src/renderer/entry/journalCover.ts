// `<tq-journal-cover doc-id item-id>`: the cover of the journal in which an entry appeared. A picture dropped onto it
// becomes the cover of that journal; without any, a tile with the journal's initials stands there.

import type { Bytes, ItemDetail } from '#core/shared/contract.ts'
import { getStore, tNow } from '../state/store.ts'

/** What an entry says of its journal: without any of it, it has no cover. */
export const journalNamed = ({ fields }: ItemDetail): string =>
  fields.map(({ name, value }) => (/^(journal|booktitle|issn)$/i.test(name) ? value : '')).join('')

const MAX_SIDE = 512
const DRAGS = ['dragenter', 'dragover', 'dragleave', 'drop'] as const

export class TqJournalCover extends HTMLElement {
  static observedAttributes = ['doc-id', 'item-id']
  #shown = ''
  /** Numbers the requests: only the answer to the newest counts. */
  #asked = 0

  connectedCallback(): void {
    for (const type of DRAGS) this.addEventListener(type, this.#onDrag)
    this.#follow()
  }
  disconnectedCallback(): void {
    for (const type of DRAGS) this.removeEventListener(type, this.#onDrag)
  }
  attributeChangedCallback(): void {
    if (this.isConnected) this.#follow()
  }

  get #item() {
    const [documentId, itemId] = [this.getAttribute('doc-id'), this.getAttribute('item-id')]
    return documentId && itemId ? { documentId, itemId } : undefined
  }

  /** A new element is told of each attribute, and that it is connected. */
  #follow(): void {
    const wanted = JSON.stringify(this.#item)
    if (wanted === this.#shown) return
    this.#shown = wanted
    void this.refresh()
  }

  async refresh(): Promise<void> {
    const asked = ++this.#asked
    const item = this.#item
    if (!item) return this.replaceChildren()
    const { detail } = getStore().getState()
    // The text beside the cover would move when it comes.
    if (!this.firstChild && detail?.id === item.itemId && journalNamed(detail)) this.append(frame('div'))
    const answer = await globalThis.tomarel.journalCover(item).catch(() => undefined)
    if (!answer) return
    const { data, journal } = answer
    const picture = data && (await pictureOf(data, journal).catch(() => undefined))
    const cover = picture ?? (journal && generatedCover(journal))
    if (asked === this.#asked) this.replaceChildren(...(cover ? [cover] : []))
  }

  /** Stops every drag here: the pane around would attach the file, and the window import it. */
  readonly #onDrag = (event: DragEvent): void => {
    event.stopPropagation()
    const { dataTransfer: dragged, type } = event
    if (!dragged?.types.includes('Files')) return
    event.preventDefault()
    const over = type === 'dragenter' || type === 'dragover'
    this.classList.toggle('tq-jcover-drop', over)
    if (over) dragged.dropEffect = 'copy'
    const file = type === 'drop' && [...dragged.files].find(each => each.type.startsWith('image/'))
    if (file) void this.#take(file)
  }

  async #take(file: File): Promise<void> {
    const item = this.#item
    const picture = item && (await downsizeImage(file).catch(() => undefined))
    if (!picture) return
    const answer = await globalThis.tomarel.setJournalCover({ ...item, ...picture }).catch(() => undefined)
    if (answer?.ok) refreshCovers()
  }
}

/** Call it when covers may have changed. */
export function refreshCovers(): void {
  for (const cover of document.querySelectorAll<TqJournalCover>('tq-journal-cover')) void cover.refresh()
}

const frame = <Name extends 'div' | 'img'>(name: Name): HTMLElementTagNameMap[Name] =>
  Object.assign(document.createElement(name), { className: 'tq-jcover' })

async function pictureOf(data: Bytes, journal = ''): Promise<HTMLImageElement> {
  const picture = frame('img')
  picture.title = journal
  picture.alt = journal ? tNow('detail.journalCover', { name: journal }) : tNow('detail.journalCoverGeneric')
  // Only drawings need their type to be told; they begin with a tag.
  picture.src = URL.createObjectURL(new Blob([data], data[0] === 0x3c ? { type: 'image/svg+xml' } : {}))
  await picture.decode().finally(() => URL.revokeObjectURL(picture.src))
  return picture
}

const SMALL_WORDS = new Set(['the', 'of', 'and', 'a', 'in', 'for'])

/** Each journal has its colour and its initials: The Journal of Chemical Physics → JCP */
function generatedCover(journal: string): HTMLElement {
  const characters = Array.from(journal)
  const hue = characters.reduce((sum, character) => (sum * 31 + character.charCodeAt(0)) % 360, 7)
  const initials = journal
    .split(/\s+/)
    .filter(word => /^[a-z]/i.test(word) && !SMALL_WORDS.has(word.toLowerCase()))
    .map(word => word[0])
  const tile = frame('div')
  tile.classList.add('tq-jcover--gen')
  tile.style.background = `hsl(${hue} 42% 34%)`
  tile.title = journal
  tile.textContent = (initials.slice(0, 4).join('') || characters.slice(0, 3).join('')).toUpperCase()
  return tile
}

/** Fails for a file that is no picture. */
async function downsizeImage(file: File): Promise<{ data: Bytes; ext: string }> {
  const bitmap = await createImageBitmap(file)
  const scale = Math.min(1, MAX_SIDE / Math.max(bitmap.width, bitmap.height))
  const [width, height] = [bitmap.width, bitmap.height].map(side => Math.max(1, Math.round(side * scale))) as [
    number,
    number,
  ]
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  context.fillStyle = '#fff' // a JPEG shows what is transparent in black
  context.fillRect(0, 0, width, height)
  context.drawImage(bitmap, 0, 0, width, height)
  bitmap.close()
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.85 })
  return { data: new Uint8Array(await jpeg.arrayBuffer()), ext: 'jpg' }
}
