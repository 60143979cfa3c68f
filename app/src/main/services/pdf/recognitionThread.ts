// Recognises the text of one scanned PDF after the other, and puts the new file in the place of the old.

import { copyFileSync, readFileSync, statSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { createWorker, OEM, type Worker as Engine } from 'tesseract.js'
import { refuseDevice } from '../../disk/readWholeFile.ts'
import { replaceFile } from '../../disk/replaceFile.ts'
import { answerQuestions, unbroken } from '../worker.ts'
import { addTextLayer, DPI, type Recognise } from './textLayer.ts'

/** Without a PDF it only starts the engine. */
export interface RecognitionTask {
  lang: string
  pdf?: { path: string; backup: string }
}
export interface RecognitionProgress {
  page: number
  pages: number
}

const languages = join(dirname(createRequire(import.meta.url).resolve('@tesseract.js-data/eng')), '4.0.0_best_int')

async function startEngine(lang: string): Promise<Recognise> {
  const engine = await new Promise<Engine>((resolve, reject) => {
    // It tells of a failed start here alone; later failures are those of a call too.
    const errorHandler = (failure: unknown) => reject(new Error(String(failure)))
    const options = { langPath: languages, gzip: true, cacheMethod: 'none', errorHandler }
    createWorker(lang, OEM.LSTM_ONLY, options).then(resolve, reject)
  })
  await engine.setParameters({ user_defined_dpi: String(DPI) })
  return async png => {
    const { data } = await engine.recognize(Buffer.from(png), { pdfTextOnly: true }, { pdf: true, text: true })
    return data.text.trim() && data.pdf ? Uint8Array.from(data.pdf) : undefined
  }
}

let engine: Promise<Recognise> | undefined

/** Answers whether the PDF was a scan. One that is not stays as it is. */
answerQuestions<RecognitionTask, boolean, RecognitionProgress>(async ({ lang, pdf }, tell) => {
  const recognise = await (engine ??= startEngine(lang))
  if (!pdf) return false
  const { path, backup } = pdf
  const before = stampOf(path)
  const checkUnchanged = () => {
    if (stampOf(path) !== before) throw new Error(`"${path}" was changed by another program.`)
  }
  refuseDevice(path)
  const bytes = readFileSync(path)
  const searchable = await addTextLayer(bytes, recognise, (page, pages) => tell({ page, pages }))
  if (!searchable) return false
  checkUnchanged()
  copyFileSync(path, backup)
  unbroken(() => {
    checkUnchanged()
    replaceFile(path, searchable)
  })
  return true
})

function stampOf(path: string): string {
  const { mtimeMs, size } = statSync(path)
  return `${mtimeMs} ${size}`
}
