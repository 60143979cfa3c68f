// Help > Quireworks Help: the chapters of docs/help as one page in a window of its own. It is built anew at each
// opening, so an edited chapter shows up the next time.

import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import hljs from 'highlight.js/lib/core'
import bash from 'highlight.js/lib/languages/bash'
import css from 'highlight.js/lib/languages/css'
import javascript from 'highlight.js/lib/languages/javascript'
import json from 'highlight.js/lib/languages/json'
import typescript from 'highlight.js/lib/languages/typescript'
import xml from 'highlight.js/lib/languages/xml'
import { Marked } from 'marked'
import sanitizeHtml from 'sanitize-html'
import type { DesktopWindow } from '../desktop/desktop.ts'
import { secondaryWindowCsp } from './render/contentRules.ts'
import { t } from './texts.ts'
import { report, reportFailure, type Shell } from './shell.ts'
import { escapeHtml } from './render/html.ts'

// The core of highlight.js comes without languages. Code blocks in a language not registered here,
// such as tex, are shown as plain escaped text.
for (const [name, language] of Object.entries({ bash, css, javascript, json, typescript, xml }))
  hljs.registerLanguage(name, language)

// ------------------------------------------------------------------ window

let helpWindow: DesktopWindow | undefined

/** Opens the manual, or brings it forward. */
export function openHelp(shell: Shell): void {
  const { desktop } = shell
  // There is at most one help window. While it is open, it is brought forward with the page it
  // already has; the chapters are read again only after it was closed.
  if (helpWindow && !helpWindow.destroyed) return helpWindow.bringForward()
  const folder = findHelpDir(desktop.paths.app)
  if (!folder) return report(shell, 'info', { message: t('dialog.helpUnavailable') })
  try {
    const file = writePrivately(desktop.paths.temp, buildHelpHtml(folder))
    const window = desktop.openWindow({ width: 940, height: 820, title: t('window.help'), page: { file } })
    helpWindow = window
    window.onClosed(() => {
      // Compares first, so that the late closing of an earlier window does not forget a newer one.
      if (helpWindow === window) helpWindow = undefined
    })
  } catch (failure) {
    reportFailure(shell, t('dialog.helpUnavailable'), failure)
  }
}

function findHelpDir(app: string): string | undefined {
  // The first folder that exists wins: beside the app's folder, then inside it, then two levels
  // above it.
  return ['..', '.', '../..'].map(up => resolve(app, up, 'docs/help')).find(folder => existsSync(folder))
}

/** Others can write to the temporary folder too: never follow or fill a file that one of them has laid there. */
export function writePrivately(folder: string, html: string): string {
  const usual = join(folder, 'tomarel-help.html')
  const write = (file: string) => {
    // The flag “wx” makes the write fail if anything, even a link, already has that name, and the
    // mode lets only the owner read and write the file.
    writeFileSync(file, html, { flag: 'wx', mode: 0o600 })
    return file
  }
  try {
    // Removing a link leaves its target alone, and `force` accepts that there is nothing to
    // remove.
    rmSync(usual, { force: true })
    return write(usual)
  } catch {
    // Reached when the usual name cannot be cleared or is taken again before the write. A failure
    // here goes to the caller, and `openHelp` reports it.
    return write(join(folder, `tomarel-help-${crypto.randomUUID()}.html`))
  }
}

// ---------------------------------------------------------------- chapters

const TAGS = `p br hr em strong b i code pre kbd samp ul ol li blockquote h1 h2 h3 h4 h5 h6 a sup sub del span img
  table thead tbody tr th td section figure figcaption`

/**
 * Must let through what the renderer below produces: the classes of highlighted code and the `id`
 * and `tabindex` of headings. Without the ids the links within the page would lead nowhere, and
 * without the scheme “file” the images would be lost.
 */
const HELP_SANITIZE: sanitizeHtml.IOptions = {
  allowedTags: TAGS.split(/\s+/),
  allowedAttributes: {
    a: ['href', 'title'],
    img: ['src', 'alt', 'title'],
    ...attributes(['align'], ['th', 'td']),
    ...attributes(['class'], ['code', 'span', 'pre']),
    ...attributes(['id', 'tabindex'], ['h1', 'h2', 'h3', 'h4', 'h5', 'h6']),
  },
  allowedSchemes: ['http', 'https', 'file', 'data', 'mailto'],
}

/**
 * Gives each tag the same list of names: “align” for th and td becomes one entry for th and one
 * for td.
 */
function attributes(names: string[], tags: string[]) {
  return Object.fromEntries(tags.map(tag => [tag, names]))
}

/**
 * Each blank becomes a dash of its own, and runs are not joined: “Groups & <Folders>” loses its
 * signs, keeps two blanks and ends as “groups--folders”. Letters outside a to z are dropped, so
 * links to such headings must be written without them.
 */
const slugifyHeading = (text: string): string =>
  text
    .replaceAll('`', '')
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_\s-]/g, '')
    .replace(/\s/g, '-')

/** Converts the Markdown of one chapter; `used` counts its headings by slug. */
function chapterMarked(chapter: string, used: Map<string, number>): Marked {
  return new Marked({
    renderer: {
      code({ text, lang = '' }) {
        // This check also guards the class attribute below: `lang` is put into the markup only if
        // it names a registered language.
        if (!hljs.getLanguage(lang)) return `<pre><code>${escapeHtml(text)}</code></pre>\n`
        const { value } = hljs.highlight(text, { language: lang })
        return `<pre><code class="hljs language-${lang}">${value}</code></pre>\n`
      },
      heading({ text, tokens, depth }) {
        const slug = slugifyHeading(text)
        // The first heading with a slug gets no number, and later ones count from 1: two
        // “Overview” headings in 10-groups become “10-groups-overview” and “10-groups-overview-1”.
        const before = used.get(slug) ?? 0
        used.set(slug, before + 1)
        const id = [chapter, slug, ...(before ? [before] : [])].join('-')
        return `<h${depth} id="${id}" tabindex="-1">${this.parser.parseInline(tokens)}</h${depth}>\n`
      },
    },
  })
}

function renderChapter(folder: string, file: string): { id: string; title: string; html: string } {
  const text = readFileSync(join(folder, file), 'utf8')
  const id = file.replace(/\.md$/, '')
  // Takes the first line that starts with a single “#”; if there is none, or it is blank, the file
  // name without its ending serves as title.
  const title = /^#\s+(.*)$/m.exec(text)?.[1]?.trim() || id
  // The order of the replacements matters. Plain anchors get this chapter's id first; only then do
  // links to other chapters become anchors. The other way round, “2-intro.md#smart-groups” in
  // 10-groups would end as “#10-groups-2-intro-smart-groups”. Image paths lose their leading “../”
  // steps and are looked up beside the help folder.
  const html = chapterMarked(id, new Map())
    .parse(text, { async: false })
    .replace(
      /(?:\.\.\/)+([^"'()\s]+\.(?:png|jpe?g|gif|svg|webp))/gi,
      (_, image: string) => pathToFileURL(join(dirname(folder), image)).href,
    )
    // All chapters share one page: their anchors carry the chapter's id.
    .replace(/(<a\b[^>]*\bhref=")#/g, `$1#${id}-`)
    .replace(
      /(<a\b[^>]*\bhref=")(\d[\da-z-]*)\.md(?:#([^"]*))?"/gi,
      (_, start: string, chapter: string, anchor?: string) => `${start}#${chapter}${anchor ? `-${anchor}` : ''}"`,
    )
  // Sanitizing comes last, so it also covers what the renderer and the replacements have put in.
  return { id, title, html: sanitizeHtml(html, HELP_SANITIZE) }
}

/** A link's target takes the focus, so that the keys scroll on from there. */
export function buildHelpHtml(folder: string): string {
  // Only names that start with a digit and end in “.md” are chapters, which leaves out a README.
  const files = readdirSync(folder).filter(name => /^\d.*\.md$/.test(name))
  // Sorts as text, not by number: “10-groups” comes before “2-intro”. Numbers of equal width keep
  // chapters in numeric order.
  const chapters = files.toSorted().map(file => renderChapter(folder, file))
  // Titles come from the raw Markdown and have not been sanitized, so they are escaped here.
  const contents = chapters.map(({ id, title }) => `<a href="#${id}">${escapeHtml(title)}</a>`).join('\n')
  // The sections are added after sanitizing, which would strip their `id` and `tabindex`. The
  // contents and links to a whole chapter lead to these ids.
  const body = chapters.map(({ id, html }) => `<section id="${id}" tabindex="-1">\n${html}</section>`).join('\n<hr>\n')
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${secondaryWindowCsp()}">
<title>Quireworks Help</title>
<style>${HELP_CSS}</style>
</head>
<body>
<nav>
<h2>Quireworks Help</h2>
${contents}
</nav>
<main tabindex="-1" autofocus>
${body}
</main>
</body>
</html>
`
}

// The menu bar stands before the body, so both share the height of the window.
const HELP_CSS = `
:root {
  color-scheme: light dark;
  --surface: light-dark(#ffffff, #1c1f20);
  --frame: light-dark(#f3f5f5, #26292a);
  --border: light-dark(#d9dede, #393f40);
  --text: light-dark(#1a1f20, #e3e7e7);
  --faint: light-dark(#5a6364, #a1abac);
  --accent: light-dark(#0a6a71, #68c6cd);
}
* { box-sizing: border-box; }
html { display: flex; flex-direction: column; height: 100%; }
body {
  display: flex; flex: 1; min-height: 0; margin: 0;
  background: var(--surface); color: var(--text);
  font: 14px / 1.6 -apple-system, BlinkMacSystemFont, "Segoe UI", Roboto, Helvetica, Arial, sans-serif;
}
nav { flex: none; width: 248px; padding: 16px 0; overflow: auto; background: var(--frame); font-size: 13px; }
nav h2 { margin: 0 16px 8px; font-size: 13px; }
nav a { display: block; padding: 4px 16px; color: inherit; text-decoration: none; }
nav a:hover { background: var(--border); }
main { flex: 1; overflow: auto; padding: 8px 40px 64px; scroll-padding-top: 16px; }
section, main > hr { max-width: 52rem; }
a { color: var(--accent); }
a:focus-visible { outline: 2px solid var(--accent); outline-offset: -2px; }
[tabindex]:focus { outline: 0; }
h1, h2, h3 { line-height: 1.3; }
h1 { font-size: 24px; }
h2 { margin-top: 32px; font-size: 18px; }
h3 { margin-top: 24px; font-size: 15px; }
hr { margin: 40px 0; border: 0; border-top: 1px solid var(--border); }
img { max-width: 100%; }
table { border-collapse: collapse; }
th, td { padding: 4px 16px 4px 0; border-bottom: 1px solid var(--border); text-align: left; vertical-align: top; }
code, kbd, samp { font: 12.5px ui-monospace, "SF Mono", Menlo, Consolas, "Liberation Mono", monospace; }
kbd { padding: 1px 5px; border: 1px solid var(--border); border-radius: 4px; background: var(--frame); white-space: nowrap; }
pre { padding: 12px; border-radius: 5px; background: var(--frame); overflow: auto; line-height: 1.5; }
blockquote { margin: 16px 0; padding-left: 16px; border-left: 3px solid var(--border); color: var(--faint); }
.hljs-comment { color: var(--faint); }
.hljs-keyword, .hljs-meta { color: light-dark(#8a3b9c, #d7a1e6); }
.hljs-string { color: light-dark(#1c6b34, #8fd3a2); }
.hljs-number, .hljs-type, .hljs-literal { color: light-dark(#8a4b00, #e3b463); }
.hljs-title, .hljs-attr, .hljs-attribute, .hljs-name { color: var(--accent); }
`
