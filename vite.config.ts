/*
 * Builds the pages into dist/page and then copies the PDF library's asset folders beside them.
 */
import { cpSync } from 'node:fs'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { OLDEST_BROWSER } from './app/src/desktop/browser.ts'

// The PDF library loads these at run time, by address.
const pdfAssets = {
  name: 'pdf-assets',
  // Runs after the bundle is written, so emptyOutDir has already cleared the folder and can't
  // remove the copies.
  closeBundle() {
    for (const folder of ['cmaps', 'iccs', 'standard_fonts', 'wasm'])
      cpSync(`node_modules/pdfjs-dist/${folder}`, `dist/page/pdfjs/${folder}`, { recursive: true })
  },
}

export default defineConfig({
  root: 'app/src/renderer',
  base: './',
  plugins: [react(), pdfAssets],
  build: {
    outDir: '../../../dist/page',
    emptyOutDir: true,
    target: `chrome${OLDEST_BROWSER}`,
    chunkSizeWarningLimit: 4000,
  },
})
