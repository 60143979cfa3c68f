// Elements that panel templates may place and that fetch their own content.

import { hasMath, typesetMath } from '../parts/math.tsx'
import { refreshCovers, TqJournalCover } from './journalCover.ts'
import { showHtml } from './sections.tsx'
import { citeStyleLabel, getStore, tNow } from '../state/store.ts'

/** `<tq-citation doc-id item-id cite-style>`: the entry as a reference of its style. */
class TqCitation extends HTMLElement {
  static observedAttributes = ['doc-id', 'item-id', 'cite-style']
  /**
   * The attributes last rendered, as JSON: it skips repeated calls and tells a late answer from a
   * current one.
   */
  #shown = ''

  connectedCallback(): void {
    void this.#render()
  }
  attributeChangedCallback(): void {
    // A detached element waits for connectedCallback; setting its attributes one by one would
    // otherwise request a citation for each.
    if (this.isConnected) void this.#render()
  }

  async #render(): Promise<void> {
    const documentId = this.getAttribute('doc-id')
    const itemId = this.getAttribute('item-id')
    const styleId = this.getAttribute('cite-style') || 'apa'
    const wanted = JSON.stringify([documentId, itemId, styleId])
    if (wanted === this.#shown) return
    // Set before the await: if the style changes from apa to another during the request, the newer
    // call replaces this key and the older answer is dropped below.
    this.#shown = wanted

    const element = (name: string, className: string, ...content: (string | Node)[]) => {
      const made = Object.assign(document.createElement(name), { className })
      made.append(...content)
      return made
    }
    const style = element('span', 'tq-cite__style', citeStyleLabel(getStore().getState().citationStyles, styleId))
    style.title = tNow('detail.citationStyleTitle')
    const block = element('div', 'tq-cite', element('div', 'tq-cite__head', tNow('detail.citation'), style))
    this.replaceChildren(block)
    // The heading with the style's label stays alone when an id is missing, and likewise when the
    // request fails.
    if (!documentId || !itemId) return
    const answer = await globalThis.tomarel.formatCitation({ documentId, itemId, styleId }).catch(() => undefined)
    if (!answer?.html || this.#shown !== wanted) return
    const body = element('div', 'tq-cite__body')
    showHtml(body, answer.html)
    block.append(body)
    if (hasMath(answer.html)) void typesetMath(body)
  }
}

export function defineElements(): void {
  // Defining a name twice throws, and a second run would also subscribe refreshCovers again.
  if (customElements.get('tq-citation')) return
  customElements.define('tq-citation', TqCitation)
  customElements.define('tq-journal-cover', TqJournalCover)
  globalThis.tomarel.onDocumentChanged(refreshCovers)
}
