// The Markdown of notes and abstracts as HTML. TeX math passes through untouched for the page's typesetter; cite commands,
// links to other entries and the bibliography are put in after sanitizing.

import { Marked } from 'marked'
import sanitizeHtml, { type IOptions } from 'sanitize-html'
import { detexifyMarkdown, toDisplayMarkdown } from '#core/tex/display.ts'
import { mathsIn } from '#core/tex/maths.ts'
import { rewrite } from '#core/tex/syntax.ts'
import { escapeHtml } from './html.ts'
import { inTime } from './inTime.ts'

// ---- Cite commands

export interface CiteCommand {
  kind: 'nocite' | 'full' | 'author' | 'parenthetical' | 'textual'
  /** The starred form. */
  allAuthors: boolean
  prenote: string
  postnote: string
  keys: string[]
  /** The keys joined by ",". */
  keyString: string
}

/** Notes have an end and keys no backslash, or thousands of open commands would each be read through all the others. */
const CITE_RE = /\\(full)?(no)?cite(author)?([tp])?(\*)?(?:\[([^\]]{0,2000})\])?(?:\[([^\]]{0,2000})\])?\{([^}\\]*)\}/i

/** A link to another entry. */
export const CITE_LINK_RE = /\[\[(?!\[)([^\]]{1,500})\]\]/g

/** Looks at the beginning only: in a long text full of them, the search for the next would be made for every letter. */
const CITE_HERE_RE = new RegExp(`^${CITE_RE.source}`, 'i')

/** The first LaTeX cite command of the text. */
export function parseCite(text: string): CiteCommand | undefined {
  const match = CITE_RE.exec(text)
  if (!match) return undefined
  const [, full, no, author, letter, star, first, second, list = ''] = match
  const keys = list
    .split(',')
    .map(key => key.trim())
    .filter(Boolean)
  const [prenote = '', postnote = ''] = second === undefined ? ['', first] : [first, second]
  return {
    kind: no ? 'nocite' : full ? 'full' : author ? 'author' : letter === 'p' ? 'parenthetical' : 'textual',
    allAuthors: star !== undefined,
    prenote: prenote.trim(),
    postnote: postnote.trim(),
    keys,
    keyString: keys.join(','),
  }
}

// ---- Rendering

/** Is told the keys of all the works that the same notes cite. */
type CiteRenderer = (command: string, cited: readonly string[]) => string

/** The cite commands of the notes being rendered; none while anything else is. */
let citing: { render: CiteRenderer; commands: string[]; keys: string[] } | undefined

const markdown = new Marked({
  extensions: [
    {
      name: 'cite',
      level: 'inline',
      tokenizer: source => {
        const match = citing && CITE_HERE_RE.exec(source)
        return match ? { type: 'cite', raw: match[0] } : undefined
      },
      renderer: ({ raw }) => {
        citing!.keys.push(...parseCite(raw)!.keys)
        return `@@XCITE${citing!.commands.push(raw) - 1}@@`
      },
    },
  ],
})

/** Where a line opens so many lists and quotations within each other that the converter would take minutes, or fail. */
const TOO_DEEP_RE = /^([ \t]*)(?=(?:(?:>|(?:[-+*]|\d{1,9}[.)])[ \t])[ \t]*){50})/gm

/** Each level of a list costs the converter once more all that stands in it. */
const TOO_FAR_IN_RE = /^([ \t]{100})[ \t]+/gm

/** A shorter text is done in time whatever it holds, and the watch takes a millisecond. */
const WATCHED_FROM = 10_000

function toHtml(source: string, options: IOptions): string {
  const within = source.replace(TOO_FAR_IN_RE, '$1').replace(TOO_DEEP_RE, '$1\\')
  const convert = () => sanitizeHtml(markdown.parse(within, { async: false }), options)
  try {
    if (source.length < WATCHED_FROM) return convert()
    return inTime(convert, Math.round(1000 + source.length / 500), 'The text takes too long.')
  } catch {
    // A paragraph of many millions of letters is too much for the converter, and thousands of asterisks or tags that close
    // nothing would keep it for hours. As text it can be read and mended.
    return `<p>${escapeHtml(source).replace(/\n{2,}/g, '</p>\n<p>')}</p>\n`
  }
}

const BASE_TAGS = `p br em strong b i code pre ul ol li blockquote h1 h2 h3 h4 h5 h6 a sup sub hr del span
  table thead tbody tr th td`.split(/\s+/)

/** A link keeps its address for the program to open; nothing can navigate the pane it stands in. */
const LINK_TRANSFORM: IOptions['transformTags'] = {
  a: (_, { href = '' }) => ({ tagName: 'a', attribs: { class: 'tq-mdlink', 'data-open-url': href, title: href } }),
}

const STRICT_OPTS: IOptions = {
  allowedTags: BASE_TAGS,
  allowedAttributes: { a: ['class', 'data-open-url', 'data-cite', 'title'], th: ['align'], td: ['align'] },
  // With the program's own classes a text could draw a false message box.
  allowedClasses: { span: [/^(?!tq-)/] },
  transformTags: LINK_TRANSFORM,
}

/** An embedded page runs, but it can't leave its frame, open windows or dialogs, or save files. */
const FRAME_SANDBOX = 'allow-scripts allow-same-origin allow-forms allow-presentation'

const NOTES_OPTS: IOptions = {
  ...STRICT_OPTS,
  allowedTags: [...BASE_TAGS, 'iframe'],
  allowedAttributes: {
    ...(STRICT_OPTS.allowedAttributes as Record<string, string[]>),
    iframe: 'src width height frameborder allow allowfullscreen loading title sandbox'.split(' '),
  },
  transformTags: {
    ...LINK_TRANSFORM,
    iframe: (tagName, attribs) => ({ tagName, attribs: { ...attribs, sandbox: FRAME_SANDBOX } }),
  },
  allowedSchemesByTag: { iframe: ['http', 'https'] },
  allowIframeRelativeUrls: false,
}

/** Formulas between dollar signs, and the beginnings of others. An escaped `$` neither begins nor ends one. */
const MATH_RE = /\$\$[\s\S]+?\$\$|\$(?:\\.|[^$\n\\]|\n(?![ \t]*\n))+?\$|\\[^]/g
const PLACEHOLDER_RE = /@@(MATH|CITE|XCITE)(\d+)@@/g

/** What stands in the Markdown for something that the converter must not see: its source, and its HTML. */
interface Kept {
  source: string
  html: string
}

const keep = (list: Kept[], name: string, source: string, html: string): string =>
  `@@${name}${list.push({ source, html }) - 1}@@`

function render(text: string, options: IOptions, isCiteKey?: (key: string) => boolean): string {
  const math: Kept[] = []
  const links: Kept[] = []
  const endOfMaths = mathsIn(text)
  const withoutMath = rewrite(text, MATH_RE, (token, start) => {
    const end = token[0] === '$' ? start + token.length : endOfMaths(start)
    const formula = text.slice(start, end)
    return end ? { text: keep(math, 'MATH', formula, escapeHtml(formula)), end } : undefined
  })
  let source = isCiteKey ? detexifyMarkdown(withoutMath) : toDisplayMarkdown(withoutMath)
  if (isCiteKey)
    source = source.replace(CITE_LINK_RE, (link, inner: string) => {
      const key = inner.trim()
      const missing = isCiteKey(key) ? '' : ' tq-citelink--missing'
      const html = `<a class="tq-citelink${missing}" data-cite="${escapeHtml(key)}">${escapeHtml(key)}</a>`
      return keep(links, 'CITE', link, html)
    })
  const keptAs = (name: string, index: string) => (name === 'MATH' ? math : links)[Number(index)]
  /** A citation may have a formula in its notes. */
  const asTyped = (command: string) =>
    command.replace(PLACEHOLDER_RE, (_, name: string, index: string) => keptAs(name, index)?.source ?? '')
  const html = toHtml(source, options)
  // Inside a tag stands an attribute, which takes what was typed; elsewhere stands what was made of it.
  return html.replace(/<[^>]*>|[^<]+/g, part =>
    part.replace(PLACEHOLDER_RE, (_, name: string, index: string) => {
      if (name === 'XCITE') {
        const command = citing?.commands[Number(index)]
        return command && part[0] !== '<' ? citing!.render(asTyped(command), citing!.keys) : ''
      }
      const kept = keptAs(name, index)
      if (!kept) return ''
      return part[0] === '<' ? escapeHtml(kept.source) : kept.html
    }),
  )
}

const TYPOGRAPHY: Record<string, string> = { '--': '–', '---': '—', '~': ' ' }

/**
 * Abstracts written for TeX have its quotation marks, dashes and ties, and paragraphs as far in as the file's fields;
 * Markdown would take the marks and the paragraphs for code, and strike out what stands between two ties.
 */
const withTypography = (text: string): string =>
  text
    .trim()
    .replace(/\n\s*\n\s*/g, '\n\n')
    .replace(/``([^`]+?)''/g, '“$1”')
    .replace(/https?:\S+|(?<=[^\s|:-] ?)---?(?= ?[^\s|:-])|(?<=[^\s~\\])~(?=[^\s~])/g, mark => TYPOGRAPHY[mark] ?? mark)

/** Markdown of an abstract: no frames, no citations. */
export const renderMarkdown = (text: string): string => (text.trim() ? render(withTypography(text), STRICT_OPTS) : '')

const REFERENCES_RE = /(^|[^\w@])@references(?!\w)/gi

export function renderNotes(
  text: string,
  isCiteKey: (key: string) => boolean,
  renderCite?: CiteRenderer,
  renderBibliography?: (keys: string[]) => string,
): string {
  if (!text.trim()) return ''
  citing = renderCite && { render: renderCite, commands: [], keys: [] }
  try {
    if (!renderBibliography) return render(text, NOTES_OPTS, isCiteKey)
    const html = render(text.replace(REFERENCES_RE, '$1@@REFS@@'), NOTES_OPTS, isCiteKey)
    const references = html.includes('@@REFS@@') ? renderBibliography(citing?.keys ?? []) : ''
    return html
      .replace(/<[^>]*>/g, tag => tag.replaceAll('@@REFS@@', '@references'))
      .replace(/<p>\s*@@REFS@@\s*<\/p>|@@REFS@@/g, () => references)
  } finally {
    citing = undefined
  }
}
