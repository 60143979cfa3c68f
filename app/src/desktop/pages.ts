// What the windows load: the program's pages at an address of their own, which no network request ever leaves for,
// and pages written to files (help, print). Everything else stays out, so no window leaves its page.
import { readFile } from 'node:fs/promises'
import { extname, join, normalize } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Session } from './browser.ts'
import type { WindowOptions } from './desktop.ts'

export const ORIGIN = 'https://app.quireworks.invalid'
/** The ground on which a window waits for its file, or shows a box only. */
const EMPTY_PAGE = `${ORIGIN}/empty.html`

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
}

/** Where a window belongs, and where it may be opened: a page cannot open a file. */
export function addressesOf(page: WindowOptions['page'] | 'empty', id: number): { address: string; opening: string } {
  const empty = `${EMPTY_PAGE}?${id}`
  if (page === 'empty') return { address: empty, opening: empty }
  if ('file' in page) return { address: pathToFileURL(page.file).href, opening: empty }
  const { href } = new URL(`${ORIGIN}/index.html?${id}${page.fragment ? `#${page.fragment}` : ''}`)
  return { address: href, opening: href }
}

/** Without it a frame in a page may read the clipboard, and ask for the camera in the program's name. */
const PERMISSIONS = [
  'clipboard-read=(self)',
  'clipboard-write=(self)',
  ...['camera', 'microphone', 'geolocation', 'display-capture'].map(name => `${name}=()`),
].join(', ')

export interface PausedRequest {
  requestId: string
  request: { url: string }
  resourceType: string
  frameId?: string
}

/** What the answers depend on in the window that asks. */
export interface Asker {
  readonly title: string
  /** Where the window belongs. */
  readonly address: string
  followLink(url: string): void
}

/** Whether an address leads to the page that is shown: only the query and the fragment may differ. */
export function isSamePage(target: string, shown: string): boolean {
  const [to, from] = [URL.parse(target), URL.parse(shown)]
  return !!to && !!from && to.protocol === from.protocol && to.host === from.host && to.pathname === from.pathname
}

/** Answers the requests of all windows and workers. `asker` is missing when a frame within a page asks. */
export function pageServer(folder: string, rules: string) {
  return async function serve(browser: Session, paused: PausedRequest, asker: Asker | undefined): Promise<void> {
    const { url } = paused.request
    const to = (action: string, parameters = {}) =>
      browser.send(`Fetch.${action}`, { requestId: paused.requestId, ...parameters })
    const refuse = () => to('failRequest', { errorReason: 'BlockedByClient' })

    async function answer() {
      if (!asker) return url.startsWith(ORIGIN) ? refuse() : to('continueRequest')
      if (paused.resourceType === 'Document' && !isSamePage(url, asker.address) && !isSamePage(url, EMPTY_PAGE)) {
        asker.followLink(url)
        return to('fulfillRequest', { responseCode: 204 }) // the window keeps its page
      }
      if (url.startsWith(`${ORIGIN}/`)) return to('fulfillRequest', await page(new URL(url).pathname, asker.title))
      const inFile = asker.address.startsWith('file:') && /^(Document|Image|Font)$/.test(paused.resourceType)
      return inFile ? to('continueRequest') : refuse()
    }
    await answer().catch(() => {}) // the page did not wait for it
  }

  async function page(path: string, title: string) {
    const name = normalize(decodeURIComponent(path))
    const content =
      path === new URL(EMPTY_PAGE).pathname
        ? '<!doctype html><title></title><body>'
        : await readFile(join(folder, name)).catch(() => undefined)
    if (!content) return { responseCode: path === '/favicon.ico' ? 204 : 404 }
    const type = TYPES[extname(name)] ?? 'application/octet-stream'
    const body = type.startsWith('text/html')
      ? content.toString().replace(/<title>.*?<\/title>/s, () => `<title>${escapeText(title)}</title>`)
      : content
    const headers = {
      'content-type': type,
      'content-security-policy': rules,
      'permissions-policy': PERMISSIONS,
      'cache-control': 'no-store',
    }
    return {
      responseCode: 200,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: Buffer.from(body).toString('base64'),
    }
  }
}

const escapeText = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
