// Opens PDFs outside a page. Slow, and the files are strangers': call it in threads only.

import { createRequire } from 'node:module'
import { dirname, join, sep } from 'node:path'
import { getDocument, VerbosityLevel, type PDFDocumentProxy, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'

const library = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))
const folder = (name: string) => join(library, name) + sep

/** Opens the document for as long as `use` runs. The bytes are used up. */
export async function withPdf<T>(data: Uint8Array, use: (pdf: PDFDocumentProxy) => Promise<T>): Promise<T> {
  const task = getDocument({
    data,
    useSystemFonts: false,
    verbosity: VerbosityLevel.ERRORS,
    standardFontDataUrl: folder('standard_fonts'),
    cMapUrl: folder('cmaps'), // without them most Japanese and Chinese text reads as nothing
    wasmUrl: folder('wasm'),
    iccUrl: folder('iccs'),
  })
  try {
    return await use(await task.promise)
  } finally {
    await task.destroy()
  }
}

/** The strings of a page in the order in which they are drawn. */
export async function stringsOf(page: PDFPageProxy): Promise<string[]> {
  const { items } = await page.getTextContent()
  return items.map(item => ('str' in item ? item.str : ''))
}
