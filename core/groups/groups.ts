// The groups of a library: those that are stored in its file, and the ones that its authors and keywords make.

import type { BibLibrary } from '../bibtex/read.ts'
import { isPlistInteger } from '../bibtex/plist.ts'
import type { GroupDict, GroupKind, PlistValue } from '../bibtex/plist.ts'
import type { BibItem } from '../model/item.ts'
import { splitList } from '../model/lists.ts'
import { makeAuthor } from '../names/person.ts'
import type { PersonName } from '../names/person.ts'
import type { ConditionSpec, GroupNode } from '../shared/contract.ts'
import { toDisplay } from '../tex/display.ts'
import { Condition, Conjunction, Filter } from './conditions.ts'
import type { EvalOptions } from './conditions.ts'

export interface Group {
  readonly name: string
  containsItem(item: BibItem, options?: EvalOptions): boolean
}

/** Holds the entries with the cite keys that it lists, letter case aside. */
export class StaticGroup implements Group {
  readonly name: string
  /** In lower case. */
  readonly keys: ReadonlySet<string>

  constructor(name: string, keys: readonly string[]) {
    this.name = name
    this.keys = new Set(keys.map(key => key.toLowerCase()))
  }

  containsItem(item: BibItem): boolean {
    return this.keys.has(item.citeKey.toLowerCase())
  }
}

export class SmartGroup implements Group {
  readonly name: string
  readonly filter: Filter

  constructor(name: string, filter: Filter) {
    this.name = name
    this.filter = filter
  }

  containsItem(item: BibItem, options?: EvalOptions): boolean {
    return this.filter.evaluate(item, options)
  }
}

/** None for groups of an address or a script: the file keeps them for other programs. */
export function buildGroupFromDict(kind: GroupKind, dict: GroupDict): Group | undefined {
  if (kind === 'static') return new StaticGroup(nameOfDict(dict), keysOfDict(dict))
  if (kind === 'smart') return new SmartGroup(nameOfDict(dict), filterFromDecoded(dict))
  return undefined
}

/** A smart group without conditions holds every entry. */
function filterFromDecoded(dict: GroupDict): Filter {
  const conditions = conditionsOfDict(dict).map(condition => new Condition(condition))
  return new Filter(conditions, conjunctionOfDict(dict))
}

// Stored values come from many programs and years: what has another type than expected counts as missing.

export function nameOfDict(dict: GroupDict): string {
  return textOf(dict['group name'])
}

/** The cite keys of a static group in their stored order. */
export function keysOfDict(dict: GroupDict): string[] {
  return textOf(dict['keys'])
    .split(',')
    .map(key => key.trim())
    .filter(Boolean)
}

export function conditionsOfDict(dict: GroupDict): ConditionSpec[] {
  const stored = dict['conditions']
  return (Array.isArray(stored) ? dictsOf(stored) : []).map(({ key, comparison, value }) => ({
    key: textOf(key),
    comparison: toInt(comparison),
    value: textOf(value),
  }))
}

export function conjunctionOfDict(dict: GroupDict): 0 | 1 {
  return toInt(dict['conjunction']) === Conjunction.Or ? Conjunction.Or : Conjunction.And
}

function textOf(value: PlistValue | undefined): string {
  return typeof value === 'string' ? value : ''
}

function toInt(value: PlistValue | undefined): number {
  if (typeof value === 'number') return value
  const text = isPlistInteger(value) ? value.text : textOf(value)
  return Number.parseInt(text, 10) || 0
}

/** The groups of a record, which holds a list of them or a single one. */
export function dictsOf(data: PlistValue | undefined): GroupDict[] {
  if (Array.isArray(data)) return data as GroupDict[]
  return typeof data === 'object' && !isPlistInteger(data) ? [data] : []
}

// Categories

export interface CategoryGroups {
  /** The section of the authors and its groups, then the section of the keywords and its groups. */
  nodes: GroupNode[]
  /** By the id of a node, the item ids of the entries in it. */
  members: { get(nodeId: string): ReadonlySet<string> | undefined }
}

/**
 * The authors and keywords of the library, each with its entries, under ids that come from their names: a window that
 * shows one goes on showing it, whatever comes and goes beside it. A caller that asks after every change may keep what
 * `categoriesOfItem` answers.
 */
export function buildCategoryGroups(
  { items }: Pick<BibLibrary, 'items'>,
  documentId: string,
  categoriesOf: (item: BibItem) => Categories = categoriesOfItem,
): CategoryGroups {
  const named = items.map(item => ({ id: item.id, ...categoriesOf(item) }))
  const sections = [
    ...section(authorsId(documentId), 'Authors', 'author', named, item => item.authors),
    ...section(`${documentId}:cat:keywords`, 'Keywords', 'category', named, item => item.keywords),
  ]
  const idsOf = new Map(sections.map(({ node, itemIds }) => [node.id, itemIds]))
  return {
    nodes: sections.map(({ node }) => node),
    members: {
      get(nodeId) {
        const itemIds = idsOf.get(nodeId)
        return itemIds && new Set(itemIds)
      },
    },
  }
}

const authorsId = (documentId: string) => `${documentId}:cat:authors`

/** The id of the group that an author has or would have, whatever form the name is written in. */
export const authorGroupId = (documentId: string, name: string): string =>
  `${authorsId(documentId)}:${categoryOfPerson(makeAuthor(name)).key}`

interface Categories {
  authors: Category[]
  keywords: Category[]
}

/** What puts an entry into a group. The key is the same for all ways to write the name. */
interface Category {
  key: string
  name: string
  storedName?: string
}

/** Whether the same groups follow from both. */
export function sameCategories(a: Categories, b: Categories): boolean {
  const isSame = (some: Category[], others: Category[]) =>
    some.length === others.length &&
    some.every((one, i) => {
      const { key, name, storedName } = others[i]!
      return one === others[i] || (one.key === key && one.name === name && one.storedName === storedName)
    })
  return a === b || (isSame(a.authors, b.authors) && isSame(a.keywords, b.keywords))
}

export function categoriesOfItem(item: BibItem): Categories {
  const authors = item.authors().map(categoryOfPerson)
  const keywords = splitKeywords(item.stringValueOfField('Keywords', true))
  return {
    authors: authors.filter(author => author.key),
    keywords: keywords.map(name => ({ key: name.toLowerCase(), name })),
  }
}

/** By person, since a library names the same ones over and over. */
const categoriesOfPeople = new WeakMap<PersonName, Category>()

function categoryOfPerson(person: PersonName): Category {
  let category = categoriesOfPeople.get(person)
  if (!category) {
    const { displayName: name, typedName } = person
    category = { key: name.normalize(), name, ...(typedName !== name && { storedName: typedName }) }
    categoriesOfPeople.set(person, category)
  }
  return category
}

/** The keywords as people read them. */
export function splitKeywords(text: string): string[] {
  return splitList(text)
    .map(keyword => toDisplay(keyword).trim())
    .filter(Boolean)
}

const collator = new Intl.Collator()

function section(
  id: string,
  title: string,
  kind: 'author' | 'category',
  items: readonly (Categories & { id: string })[],
  categoriesOf: (item: Categories) => Category[],
): { node: GroupNode; itemIds: string[] }[] {
  const groups = new Map<string, Omit<Category, 'key'> & { itemIds: string[] }>()
  const all: string[] = []
  for (const item of items) {
    const categories = categoriesOf(item)
    if (categories.length) all.push(item.id)
    for (const { key, ...names } of categories) {
      const group = groups.get(key)
      if (!group) groups.set(key, { ...names, itemIds: [item.id] })
      else if (group.itemIds.at(-1) !== item.id) group.itemIds.push(item.id)
    }
  }
  if (!all.length) return []
  const sorted = [...groups].sort(([, a], [, b]) => collator.compare(a.name, b.name))
  return [
    { node: { id, kind: 'category', name: title, count: all.length }, itemIds: all },
    ...sorted.map(([key, { itemIds, ...names }]) => ({
      node: { id: `${id}:${key}`, kind, ...names, count: itemIds.length, parentId: id },
      itemIds,
    })),
  ]
}
