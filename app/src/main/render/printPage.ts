// A page of references to print.

import { secondaryWindowCsp } from './contentRules.ts'
import { escapeHtml } from './html.ts'

// The page's number replaces the browser's own footer, which names the temporary file. Long addresses break anywhere: the
// browser would shrink all pages to fit one in.
const STYLES = `
@page { margin: 2cm; @bottom-center { content: counter(page) } }
* { print-color-adjust: exact }
body { margin: 0; padding: 1.5em; color: #000; font: 12pt/1.5 "Times New Roman", Georgia, serif; overflow-wrap: anywhere }
h1 { margin: 0 0 1em; font: 16pt system-ui, Helvetica, Arial, sans-serif }
.ref { margin-bottom: 0.7em; padding-left: 2.2em; text-indent: -2.2em; orphans: 3; widows: 3; break-inside: avoid }
.ref div { display: inline; text-indent: 0 }
.empty { color: #666; font-style: italic }
`

/** `entries` are references as HTML, in their order. */
export function buildPrintHtml(entries: string[], title: string): string {
  const heading = escapeHtml(title.trim())
  const list = entries.map(entry => `<div class="ref">${entry}</div>`).join('\n')
  return `<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${escapeHtml(secondaryWindowCsp())}">
<title>${heading || 'Bibliography'}</title>
<style>${STYLES}</style>
</head>
<body>
${heading && `<h1>${heading}</h1>`}
${list || '<p class="empty">No publications to print.</p>'}
</body>
</html>
`
}
