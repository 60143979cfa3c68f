// XML from other programs and services, as plain records.

import { XMLParser, XMLValidator } from 'fast-xml-parser'

/** An element as the XML reader gives it: its text, a list when it is repeated, or its children by name. */
export type XmlNode = undefined | string | number | XmlNode[] | { [name: string]: XmlNode }

/** Begins the name of an attribute. */
export const ATTRIBUTE = '@'
const TEXT = '#text'

/**
 * Fails for text that is not well-formed, saying where. What stands in elements named as `markup` stays as written:
 * read as elements, the words around an `<i>` would lose their order.
 */
export function readXml(text: string, markup: string[] = []): XmlNode {
  const valid = XMLValidator.validate(text)
  if (valid !== true) throw new Error(`${valid.err.msg} (line ${valid.err.line})`)
  const xml = new XMLParser({
    ignoreAttributes: false,
    attributeNamePrefix: ATTRIBUTE,
    textNodeName: TEXT,
    parseTagValue: false, // an ISBN may begin with a zero
    parseAttributeValue: false,
    htmlEntities: true,
    stopNodes: markup.map(name => `..${name}`),
  })
  return xml.parse(text) as XmlNode
}

export function xmlText(node: XmlNode): string {
  if (node === undefined) return ''
  if (typeof node !== 'object') return String(node)
  if (Array.isArray(node)) return node.map(xmlText).join(' ').trim()
  if (node[TEXT] !== undefined) return xmlText(node[TEXT])
  if (node.style !== undefined) return xmlText(node.style)
  const children = Object.entries(node).filter(([name]) => !name.startsWith(ATTRIBUTE))
  return children
    .map(([, child]) => xmlText(child))
    .join(' ')
    .trim()
}

/** What may be repeated, as a list without holes. */
export const listed = (node: XmlNode): XmlNode[] => [node].flat().filter(each => each !== undefined)

/** The element at the end of a path of names. */
export function child(node: XmlNode, ...path: string[]): XmlNode {
  for (const name of path) {
    if (typeof node !== 'object' || Array.isArray(node)) return undefined
    node = Object.hasOwn(node, name) ? node[name] : undefined
  }
  return node
}
