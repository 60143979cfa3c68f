// Small PDFs for tests: with text, and scanned.
import { writeFileSync } from 'node:fs'
import { degrees, PDFDocument, StandardFonts } from '@cantoo/pdf-lib'
import { createCanvas } from '@napi-rs/canvas'

/** A page for each text. */
export async function pdfOf(...pages: string[]): Promise<Uint8Array> {
  const pdf = await PDFDocument.create()
  const font = await pdf.embedFont(StandardFonts.Helvetica)
  for (const text of pages) pdf.addPage([600, 200]).drawText(text, { x: 20, y: 150, size: 12, font })
  return pdf.save()
}

export async function writePdf(path: string, ...pages: string[]): Promise<string> {
  writeFileSync(path, await pdfOf(...pages))
  return path
}

/** Pages that are pictures of a text, each turned by so many degrees and put upright again by the page's own turn. */
export async function scanOf(text: string, turns: (0 | 90 | 180 | 270)[] = [0]): Promise<PDFDocument> {
  const [width, height] = [1000, 300]
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  context.fillStyle = 'white'
  context.fillRect(0, 0, width, height)
  context.fillStyle = 'black'
  context.font = '48px sans-serif'
  context.fillText(text, 100, 200)

  const pdf = await PDFDocument.create()
  const picture = await pdf.embedJpg(canvas.toBuffer('image/jpeg'))
  const [w, h] = [width * 0.24, height * 0.24] // 300 dpi
  for (const turn of turns) {
    const page = pdf.addPage(turn % 180 ? [h, w] : [w, h])
    page.setRotation(degrees(turn))
    const corner = { 0: { x: 0, y: 0 }, 90: { x: h, y: 0 }, 180: { x: w, y: h }, 270: { x: 0, y: w } }[turn]
    page.drawImage(picture, { ...corner, width: w, height: h, rotate: degrees(turn) })
  }
  return pdf
}
