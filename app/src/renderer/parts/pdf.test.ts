/*
 * Checks how drawPage sizes its canvas, using a plain object for the document and a hand-made
 * page, so neither a browser nor the PDF library has to run.
 */
import type { PDFPageProxy } from 'pdfjs-dist'
import { afterEach, expect, test, vi } from 'vitest'
import { drawPage } from './pdf.ts'

afterEach(() => void vi.unstubAllGlobals())

test('a page is drawn at the resolution of the screen and shown at its own size', async () => {
  vi.stubGlobal('devicePixelRatio', 2)
  vi.stubGlobal('document', { createElement: () => ({ style: {} }) })
  const page = {
    getViewport: ({ scale }: { scale: number }) => ({ width: 612 * scale, height: 792 * scale }),
    render: () => ({ promise: Promise.resolve() }),
  }
  // 612 × 1.3 × 2 = 1591.2, rounded up to 1592 pixels; halved before rounding, 795.6 gives 796px.
  expect(await drawPage(page as unknown as PDFPageProxy, 1.3)).toEqual({
    width: 1592,
    height: 2060,
    style: { width: '796px', height: '1030px' },
  })
})
