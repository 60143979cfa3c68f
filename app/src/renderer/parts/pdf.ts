// Draws the pages of a PDF. The library is loaded when the first one is drawn and parses in a worker of its own.

import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist'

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

/** Opens the document for as long as `use` runs. */
async function withPdf<T>(bytes: Uint8Array, use: (pdf: PDFDocumentProxy) => Promise<T>): Promise<T> {
  const { getDocument } = await load()
  const asset = (folder: string) => new URL(`pdfjs/${folder}/`, document.baseURI).href
  const task = getDocument({
    data: bytes.slice(), // the library takes over the buffer that it is given
    wasmUrl: asset('wasm'),
    cMapUrl: asset('cmaps'),
    standardFontDataUrl: asset('standard_fonts'),
    iccUrl: asset('iccs'),
  })
  try {
    return await use(await task.promise)
  } finally {
    await task.destroy()
  }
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

export const renderPdfToCanvases = (bytes: Uint8Array, { scale = 1.3 } = {}): Promise<HTMLCanvasElement[]> =>
  withPdf(bytes, async pdf => {
    const canvases: HTMLCanvasElement[] = []
    for (let number = 1; number <= pdf.numPages; number++)
      canvases.push(await drawPage(await pdf.getPage(number), scale))
    return canvases
  })

/** The first page, `width` CSS pixels wide; nothing for a document without pages. */
export const renderPdfThumbnail = (bytes: Uint8Array, width = 320): Promise<HTMLCanvasElement | undefined> =>
  withPdf(bytes, async pdf => {
    if (!pdf.numPages) return undefined
    const page = await pdf.getPage(1)
    return drawPage(page, width / page.getViewport({ scale: 1 }).width)
  })
