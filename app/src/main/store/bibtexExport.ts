// Some entries of a library as BibTeX that stands for itself, with all that they need to be printed as they are there.

import { TMRL_FILE_RE, tmrlFileKey } from '#core/bibtex/attachment.ts'
import { preambleValue } from '#core/bibtex/syntax.ts'
import { ENTRY_SEPARATOR, serializeEntry, serializeMacro } from '#core/bibtex/write.ts'
import { BibItem } from '#core/model/item.ts'
import { splitList } from '#core/model/lists.ts'
import { sharedTypeManager } from '#core/model/types.ts'
import { macrosIn, type MacroDefinition } from '#core/model/values.ts'
import { documentFolder, rebasedAttachments, rebasedLinks } from './entryFiles.ts'
import { BIBLATEX_KEY_FIELDS } from './keysInFields.ts'
import { fileTier, itemForCiteKey, type DocumentState } from './state.ts'

export const exportBibtex = (state: DocumentState, items: readonly BibItem[]): string =>
  withPreambles(state, asBibtex(state, withNeeded(state, items)))

/** The same with what a publisher needs: without the marks and files of the entries' owner. */
export const exportMinimalBibtex = (state: DocumentState, items: readonly BibItem[]): string =>
  withPreambles(state, asBibtex(state, withNeeded(state, items).map(minimalEntry)))

/** With all entries that they need to be printed as in their library. */
function withNeeded(state: DocumentState, items: readonly BibItem[]): BibItem[] {
  const named = new Set(items)
  const searched = new Set(items)
  for (const item of searched) {
    for (const key of BIBLATEX_KEY_FIELDS.flatMap(field => splitList(item.stringValueOfField(field)))) {
      const other = itemForCiteKey(state, key)
      if (!other) continue
      named.add(other)
      searched.add(other)
    }
    const parent = item.crossrefParent()
    if (parent) searched.add(parent)
  }
  return withParents([...named])
}

/** With all parents, each once and behind its children: BibTeX takes a chapter's book from what follows it. */
function withParents(items: readonly BibItem[]): BibItem[] {
  const parentsFirst = new Set<BibItem>()
  for (const item of items.toReversed()) {
    const line = new Set<BibItem>()
    let next: BibItem | undefined = item
    for (; next && !parentsFirst.has(next) && !line.has(next); next = next.crossrefParent()) line.add(next)
    for (const member of [...line].reverse()) parentsFirst.add(member)
  }
  return [...parentsFirst].reverse()
}

/**
 * The entries as a text that stands for itself: the macros that they use come first, and files have absolute paths.
 * Relative ones would lead to other files from elsewhere, or to none.
 */
export function asBibtex(state: DocumentState, items: readonly BibItem[]): string {
  const from = documentFolder(state.path)
  const chosenOnes = { ...state.library, items: [...items] }
  const moved = rebasedAttachments(chosenOnes, from, undefined)
  const records = new Map(moved.map(({ item, field, record }) => [tmrlFileKey(item.id, field), record]))
  const links = Map.groupBy(rebasedLinks(chosenOnes, from, undefined), ({ item }) => item)
  const entries = items.map(item => {
    const changed = links.get(item)
    const copy = changed ? copyOf(item) : item
    for (const { field, value } of changed ?? []) copy.setField(field, value)
    return serializeEntry(copy, records)
  })
  const macros = usedMacros(state, items).map(serializeMacro).join('\n')
  return entries.length ? `${[...(macros ? [macros] : []), ...entries].join(ENTRY_SEPARATOR)}\n` : ''
}

const DEFINITION = /\\(?:(?:new|renew|provide)command|DeclareRobustCommand|def)\*?\s*\{?\s*\\([a-zA-Z]+)/g

/** With the preambles that define its commands, such as `\noopsort`: LaTeX stops at one that it doesn't know. */
function withPreambles({ library }: DocumentState, bibtex: string): string {
  const commands = new Set(bibtex.match(/(?<=\\)[a-zA-Z]+/g))
  const texts = library.preambles
    .map(block => library.macroResolver.expand(preambleValue(block)))
    .filter(text => Array.from(text.matchAll(DEFINITION), ([, name]) => name!).some(name => commands.has(name)))
  return [...texts.map(text => `@preamble{{${text}}}`), bibtex].join(ENTRY_SEPARATOR)
}

/** Each after those that it uses itself. */
function usedMacros(state: DocumentState, items: readonly BibItem[]): MacroDefinition[] {
  const used = new Set(items.flatMap(item => item.fieldNames().flatMap(name => macrosIn(item.rawValueOfField(name)!))))
  const users = fileTier(state).orderedLocalDefinitions().reverse()
  return users
    .filter(({ name, value }) => {
      const isUsed = used.has(name.toLowerCase())
      if (isUsed) for (const other of macrosIn(value)) used.add(other)
      return isUsed
    })
    .reverse()
}

const LEFT_OUT_OF_MINIMAL = new Set(['date-added', 'date-modified', 'rating', 'read', 'local-url'])

/** The entry with what a publisher needs: without the marks and files of its owner. */
const minimalEntry = (item: BibItem): BibItem =>
  copyOf(
    item,
    item.fieldNames().filter(name => !LEFT_OUT_OF_MINIMAL.has(name.toLowerCase()) && !TMRL_FILE_RE.test(name)),
  )

function copyOf(item: BibItem, names = item.fieldNames()): BibItem {
  const fields = names.map(name => [name, item.rawValueOfField(name)!] as const)
  const { id, type, citeKey, macroResolver } = item
  const copy = new BibItem({ id, type, citeKey, fields, macroResolver }, sharedTypeManager)
  // A new paper without a booktitle is given one, but none with a Crossref: an empty one keeps out that of its book.
  if (!item.crossrefKey() && !item.rawValueOfField('Booktitle')) copy.removeField('Booktitle')
  return copy
}
