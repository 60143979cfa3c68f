// Draws the pages of a PDF. The library is loaded when the first one is drawn and parses in a worker of its own.

import type { PDFDocumentLoadingTask, PDFPageProxy } from 'pdfjs-dist'
import { messageOf } from '#core/shared/messageOf.ts'

let library: Promise<typeof import('pdfjs-dist')> | undefined

function load() {
  library ??= Promise.all([import('pdfjs-dist'), import('pdfjs-dist/build/pdf.worker.min.mjs?url')]).then(
    ([pdfjs, worker]) => {
      pdfjs.GlobalWorkerOptions.workerSrc = worker.default
      return pdfjs
    },
  )
  return library
}

async function openPdf(bytes: Uint8Array): Promise<PDFDocumentLoadingTask> {
  const { getDocument } = await load()
  const asset = (folder: string) => new URL(`pdfjs/${folder}/`, document.baseURI).href
  return getDocument({
    data: bytes.slice(), // the library takes over the buffer that it is given
    wasmUrl: asset('wasm'),
    cMapUrl: asset('cmaps'),
    standardFontDataUrl: asset('standard_fonts'),
    iccUrl: asset('iccs'),
  })
}

/** Drawn at the screen's own resolution, shown at CSS size. */
export async function drawPage(page: PDFPageProxy, scale: number): Promise<HTMLCanvasElement> {
  const ratio = devicePixelRatio || 1
  const viewport = page.getViewport({ scale: scale * ratio })
  const canvas = document.createElement('canvas')
  canvas.width = Math.ceil(viewport.width)
  canvas.height = Math.ceil(viewport.height)
  canvas.style.width = `${Math.ceil(viewport.width / ratio)}px`
  canvas.style.height = `${Math.ceil(viewport.height / ratio)}px`
  await page.render({ canvas, viewport }).promise
  return canvas
}

/**
 * Shows the pages below each other in the host, which scrolls, until the signal ends it. Only those near the view are
 * drawn: there may be thousands. Resolves when every page has its place; rejects when the bytes are no sound PDF.
 */
export async function showPdf(
  host: HTMLElement,
  bytes: Uint8Array,
  { signal, scale = 1.3 }: { signal: AbortSignal; scale?: number },
): Promise<void> {
  const task = await openPdf(bytes)
  const end = () => void task.destroy()
  signal.addEventListener('abort', end)
  if (signal.aborted) end()
  const pdf = await task.promise
  const { width, height } = (await pdf.getPage(1)).getViewport({ scale })
  signal.throwIfAborted()

  // Until a page is drawn it is taken to be as large as the first.
  const places = Array.from({ length: pdf.numPages }, (): HTMLElement => {
    const place = document.createElement('div')
    Object.assign(place.style, { width: `${width}px`, aspectRatio: `${width} / ${height}` })
    return place
  })
  const near = new Set<HTMLElement>()
  let drawing = false
  async function drawNear() {
    if (drawing) return
    drawing = true
    for (const place of near) if (!place.firstChild) await draw(place)
    drawing = false
  }
  async function draw(place: HTMLElement) {
    try {
      const canvas = await drawPage(await pdf.getPage(places.indexOf(place) + 1), scale)
      Object.assign(place.style, { width: canvas.style.width, aspectRatio: `${canvas.width} / ${canvas.height}` })
      if (near.has(place)) place.replaceChildren(canvas)
    } catch (failure) {
      if (!signal.aborted) place.replaceChildren(messageOf(failure))
    }
  }
  const observer = new IntersectionObserver(
    changes => {
      for (const { target, isIntersecting } of changes) {
        if (isIntersecting) near.add(target as HTMLElement)
        else if (near.delete(target as HTMLElement)) target.replaceChildren()
      }
      void drawNear()
    },
    { root: host, rootMargin: '100%' },
  )
  signal.addEventListener('abort', () => observer.disconnect())
  host.replaceChildren(...places)
  for (const place of places) observer.observe(place)
}

/** The first page, `width` CSS pixels wide; nothing for a document without pages. */
export async function renderPdfThumbnail(bytes: Uint8Array, width = 320): Promise<HTMLCanvasElement | undefined> {
  const task = await openPdf(bytes)
  try {
    const pdf = await task.promise
    if (!pdf.numPages) return undefined
    const page = await pdf.getPage(1)
    return await drawPage(page, width / page.getViewport({ scale: 1 }).width)
  } finally {
    await task.destroy()
  }
}
