// The citation styles that users add: CSL files in a folder of their own, each named by the id of its style.

import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join, parse } from 'node:path'
import { decodeXML } from 'entities'
import { XMLValidator } from 'fast-xml-parser'
import { CITATION_STYLES, type CslStyleDescriptor } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { replaceFile } from '../disk/replaceFile.ts'
import { addStyle } from '../render/cslProcessor.ts'
import { tryStyle } from './citation.ts'

let folder = ''
/** By id, in the order in which they were found or installed. */
const styles = new Map<string, { label: string; path: string }>()

/** Reads the styles in the user's data folder. They are as the user left them there; only installing checks a style. */
export function loadUserStyles(userData: string): void {
  folder = join(userData, 'csl-styles')
  styles.clear()
  let files: string[] = []
  try {
    files = readdirSync(folder)
  } catch {
    // Nothing was installed yet.
  }
  for (const { name: id, ext, base } of files.map(file => parse(file)).sort((a, b) => (a.name < b.name ? -1 : 1))) {
    if (ext.toLowerCase() !== '.csl') continue
    const path = join(folder, base)
    try {
      const text = readFileSync(path, 'utf8')
      addStyle(id, text)
      styles.set(id, { label: cslTitle(text) || id, path })
    } catch {
      // The others can still be used.
    }
  }
}

export const listStyles = (): CslStyleDescriptor[] => [
  ...CITATION_STYLES.map(style => ({ ...style })),
  ...Array.from(styles, ([id, { label }]) => ({ id, label, custom: true })),
]

export async function installCslFile(path: string): Promise<CslStyleDescriptor> {
  const text = readFileSync(path, 'utf8')
  if (!looksLikeCsl(text)) throw new Error('Not a CSL style file')
  try {
    // The processor would mend a file that is cut off, and format with what is left of the style.
    if (XMLValidator.validate(text) !== true) throw new Error('its XML is damaged.')
    const parent = parentOf(text)
    if (parent) throw new Error(`it only refers to another style: install “${parent}” instead.`)
    await tryStyle(text)
  } catch (failure) {
    throw new Error(`Invalid CSL style: ${messageOf(failure)}`, { cause: failure })
  }
  const label = cslTitle(text) || parse(path).base.replace(/\.csl$/i, '')
  const id = styleIdFor(label)
  const installed = join(folder, `${id}.csl`)
  mkdirSync(folder, { recursive: true })
  replaceFile(installed, Buffer.from(text))
  addStyle(id, text)
  styles.set(id, { label, path: installed })
  return { id, label, custom: true }
}

/** Whoever still names the style can go on using it until the program ends. */
export function removeCslStyle(id: string): boolean {
  const style = styles.get(id)
  if (!style) return false
  styles.delete(id)
  try {
    rmSync(style.path, { force: true })
  } catch {
    // It is offered again at the next start.
  }
  return true
}

const cslTitle = (xml: string): string =>
  decodeXML(/<title(?:\s[^>]*)?>(.*?)<\/title\s*>/is.exec(xml)?.[1] ?? '')
    .trim()
    .replace(/\s+/g, ' ')

/** The style that this one refers to: most journals have a file that only says whose style they use. */
function parentOf(xml: string): string | undefined {
  const links = xml.match(/<link\s[^>]*>/gi) ?? []
  const link = links.find(each => /\srel\s*=\s*["']independent-parent["']/i.test(each)) ?? ''
  return /\shref\s*=\s*["'][^"']*?([^"'/]+)\/?["']/i.exec(link)?.[1]
}

const looksLikeCsl = (xml: string): boolean => /<style[\s>]/i.test(xml) && /purl\.org\/net\/xbiblio\/csl/i.test(xml)

function styleIdFor(label: string): string {
  const slug =
    label
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '') || 'style'
  const taken = new Set(listStyles().map(({ id }) => id))
  let id = `user-${slug}`
  for (let number = 2; taken.has(id); number++) id = `user-${slug}-${number}`
  return id
}
