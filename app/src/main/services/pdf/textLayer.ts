// Lays what was recognised on the pictures of a scanned PDF over its pages, as text that is found and selected but not
// seen. The pages themselves stay as they are, with their links and bookmarks.

import {
  concatTransformationMatrix,
  drawObject,
  PDFDict,
  PDFDocument,
  PDFName,
  type PDFPage,
  popGraphicsState,
  pushGraphicsState,
} from '@cantoo/pdf-lib'
import { createCanvas } from '@napi-rs/canvas'
import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { stringsOf, withPdf } from './pages.ts'

export const DPI = 200
const POINTS_PER_INCH = 72
/** A page with fewer characters than this is a picture. */
const LEAST_TEXT = 50
const SAMPLED_PAGES = 5

/** Makes of a picture a PDF of one page that holds nothing but its words, unseen; nothing when there are none. */
export type Recognise = (png: Uint8Array) => Promise<Uint8Array | undefined>

const lengthOfText = async (page: PDFPageProxy): Promise<number> => (await stringsOf(page)).join('').length

async function renderPageToPng(page: PDFPageProxy, dpi: number): Promise<Uint8Array> {
  const viewport = page.getViewport({ scale: dpi / POINTS_PER_INCH })
  const canvas = createCanvas(Math.ceil(viewport.width), Math.ceil(viewport.height))
  await page.render({
    canvas: canvas as unknown as HTMLCanvasElement,
    canvasContext: canvas.getContext('2d') as unknown as CanvasRenderingContext2D,
    viewport,
  }).promise
  return canvas.encode('png')
}

/** The matrix that brings text from the page it was recognised on, as it is seen, to the place in the PDF's own page. */
function toPage(page: PDFPageProxy, height: number): Parameters<typeof concatTransformationMatrix> {
  // From the PDF's page, which may be turned and cropped, to the page as seen, which is measured from its top.
  const [a = 1, b = 0, c = 0, d = 1, e = 0, f = 0] = page.getViewport({ scale: 1 }).transform as number[]
  const area = a * d - b * c
  const back = (x: number, y: number) => [(d * x - c * y) / area, (a * y - b * x) / area] as const
  const origin = back(-e, height - f)
  return [...back(1, 0), ...back(0, -1), ...origin]
}

/** Begins the name of the text among the objects of a page. */
const LAYER = 'RecognisedText'

const hasLayer = ({ node }: PDFPage): boolean =>
  node
    .Resources()
    ?.lookupMaybe(PDFName.of('XObject'), PDFDict)
    ?.keys()
    .some(name => name.decodeText().startsWith(LAYER)) ?? false

/**
 * The PDF with text over each page that is a picture; nothing when it isn't a scan. Fails when it can't be read, or when
 * no words were found.
 */
export async function addTextLayer(
  bytes: Uint8Array,
  recognise: Recognise,
  onPage: (page: number, pages: number) => void,
): Promise<Uint8Array | undefined> {
  return withPdf(Uint8Array.from(bytes), async pdf => {
    const sampled = Math.min(SAMPLED_PAGES, pdf.numPages)
    let length = 0
    for (let number = 1; number <= sampled; number++) length += await lengthOfText(await pdf.getPage(number))
    if (length >= LEAST_TEXT * sampled) return undefined

    // Without a password it also opens what is protected against changes only.
    const copy = await PDFDocument.load(bytes, { password: '', updateMetadata: false })
    const pages = copy.getPages()
    if (pages.length !== pdf.numPages) throw new Error('The PDF is damaged.')
    if (pages.some(hasLayer)) return undefined // there was little to read on its pages
    onPage(0, pdf.numPages)
    let found = false
    for (const [index, target] of pages.entries()) {
      const page = await pdf.getPage(index + 1)
      const text = (await lengthOfText(page)) < LEAST_TEXT && (await recognise(await renderPageToPng(page, DPI)))
      if (text) {
        found = true
        const [layer] = await copy.embedPdf(text)
        target.pushOperators(
          pushGraphicsState(),
          concatTransformationMatrix(...toPage(page, layer!.height)),
          drawObject(target.node.newXObject(LAYER, layer!.ref)),
          popGraphicsState(),
        )
      }
      page.cleanup()
      onPage(index + 1, pdf.numPages)
    }
    if (!found) throw new Error('No text was recognised.')
    return copy.save({ updateFieldAppearances: false })
  })
}
