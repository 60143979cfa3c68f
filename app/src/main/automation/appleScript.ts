// AppleScript on macOS. The system's scripting comes in through a native add-on, which turns what a script says into
// requests as JSON text. They are about an application with documents, which have publications and groups; a publication
// has fields, authors and editors.

import { existsSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { textInEither } from '#core/model/biblatex.ts'
import type { BibItem } from '#core/model/item.ts'
import type { PersonName } from '#core/names/person.ts'
import type { EditCommand, ExportFormat, GroupKind, GroupNode, OpenedDocument } from '#core/shared/contract.ts'
import { FAILURES } from '#core/shared/failures.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import type { Desktop } from '../../desktop/desktop.ts'
import { afterChange } from '../changes.ts'
import type { Shell } from '../shell.ts'
import { checkName } from '../store/edits.ts'
import {
  ABSTRACT_FIELD,
  ANNOTATION_FIELD,
  fieldText,
  isCompressedField,
  readAbstract,
  readAnnotation,
} from '../store/noteFields.ts'
import { saveLibrary } from './entries.ts'

/** Names an object for one request: it is looked up anew each time. */
export type ElementRef =
  | { kind: 'application' }
  | { kind: 'document'; documentId: string }
  | { kind: 'publication'; documentId: string; itemId: string }
  | { kind: 'group'; documentId: string; groupId: string }
  | { kind: 'field'; documentId: string; itemId: string; name: string }
  /** `index` counts the people of the field. */
  | { kind: 'author'; documentId: string; itemId: string; field: 'Author' | 'Editor'; index: number }

/**
 * The two ids by which `#item` finds an entry. References to publications, fields and people all
 * have them.
 */
type EntryRef = { documentId: string; itemId: string }

/**
 * `dispatch` only casts the parsed text to this shape and checks nothing. `#answer` fills in a
 * missing `element`, `name` or `params` and refuses an unknown `op`.
 */
export interface ScriptingRequest {
  op: 'elements' | 'count' | 'getProperty' | 'setProperty' | 'command'
  /** What the request is about. Only a command may have none. */
  ref: ElementRef
  /** The class of the wanted elements. */
  element?: string
  /** A property, or the command's verb. */
  name?: string
  /**
   * Any JSON value for `setProperty`; it is written as text, 7 as `7` and null as empty text.
   */
  value?: unknown
  /**
   * The keys depend on the verb: `withProperties` or `properties` for make, `in` for save, `for`
   * for search, and `as`, `for` and `to` for export.
   */
  params?: Record<string, unknown>
}

/**
 * Exactly one of `value` and `error` is there, told apart by `ok`.
 */
export type ScriptingReply = { ok: true; value: unknown } | { ok: false; error: string }

/**
 * Null says that the property exists but has nothing to give. A property that doesn't exist is
 * undefined instead, and `getProperty` refuses it.
 */
type Value = string | number | boolean | null

// ---- What there is to read and write

const readers = <T>(table: Record<string, (of: T) => Value>) => new Map(Object.entries(table))

/**
 * Also finds what the entry gets through its crossref: a part without a year answers 1999 from a
 * book dated `1999-05`.
 */
const inherited = (field: string) => (item: BibItem) => textInEither(item, field, true)
/**
 * Turns the empty text of a missing date into null, so that a script doesn't get a blank in place
 * of a date.
 */
const date = (field: string) => (item: BibItem) => inherited(field)(item) || null

/** All that the entry says, notes as they were written. */
function allTexts(item: BibItem): string[] {
  // Compressed fields hold encoded text, in which a search would miss words or hit by accident.
  // The annotation and the abstract are added below in readable form.
  const fields = item.fieldNames().filter(name => !isCompressedField(name))
  return [
    item.citeKey,
    item.type,
    readAnnotation(item),
    readAbstract(item, false),
    ...fields.map(name => fieldText(item, name)),
  ]
}

/**
 * What can be read of each kind of object. The keys are in lower case because `getProperty` lowers
 * the name that it looks up; a key with a capital would never be found.
 */
const PROPERTIES = {
  application: readers<Desktop>({
    name: ({ name }) => name,
    version: ({ version }) => version,
  }),
  document: readers<OpenedDocument>({
    name: ({ displayName }) => displayName,
    // A document without a file has an empty path, which scripts see as null.
    path: ({ path }) => path || null,
    file: ({ path }) => path || null,
    modified: ({ dirty }) => !!dirty,
  }),
  group: readers<GroupNode>({
    name: ({ name }) => name,
    id: ({ id }) => id,
  }),
  publication: readers<BibItem>({
    id: item => item.id,
    'cite key': item => item.citeKey,
    type: item => item.type,
    title: inherited('Title'),
    // Includes an inherited abstract, unlike `allTexts`, which passes false to leave it out so
    // that a search finds only the entry that has the text.
    abstract: item => readAbstract(item),
    keywords: inherited('Keywords'),
    'publication year': inherited('Year'),
    'publication month': inherited('Month'),
    'added date': date('Date-Added'),
    'modified date': date('Date-Modified'),
    'local file': inherited('Local-Url'),
    url: inherited('Url'),
    rating: item => item.ratingValueOfField('Rating'),
    note: readAnnotation,
  }),
  field: readers<{ item: BibItem; name: string }>({
    name: ({ name }) => name,
    // The field's own text only. For an inherited field this is empty while `inherited` is true.
    value: ({ item, name }) => fieldText(item, name),
    inherited: ({ item, name }) => item.isFieldInherited(name),
  }),
  author: readers<PersonName>({
    name: person => person.normalizedName,
    'full name': person => person.name,
    'first name': person => person.first,
    'last name': person => person.last,
    'von name part': person => person.von,
    'jr part': person => person.jr,
  }),
}

/** The properties of a publication that write a field. */
const PUBLICATION_WRITABLE_FIELDS = new Map([
  ['title', 'Title'],
  ['abstract', ABSTRACT_FIELD],
  ['keywords', 'Keywords'],
  ['publication year', 'Year'],
  ['publication month', 'Month'],
  ['rating', 'Rating'],
  ['note', ANNOTATION_FIELD],
])

/**
 * From the class of the wanted elements to the field that holds the people. Both classes give
 * references of kind `author`, and their `field` tells which list is meant.
 */
const PERSON_FIELDS = new Map<string, 'Author' | 'Editor'>([
  ['author', 'Author'],
  ['editor', 'Editor'],
])

/**
 * Keys are singular and in lower case, as `elements` prepares them. One class may cover several
 * kinds: `field group` stands for `category` and `author`, and `group` for all the kinds. A new
 * kind has to be added to `group` too, or scripts won't see it there.
 */
const GROUP_CLASSES = new Map<string, GroupKind[]>([
  ['group', ['library', 'folder', 'static', 'smart', 'url', 'script', 'category', 'author']],
  ['library group', ['library']],
  ['static group', ['static']],
  ['smart group', ['smart']],
  ['field group', ['category', 'author']],
  ['external file group', ['url']],
  ['script group', ['script']],
  ['folder group', ['folder']],
])

/**
 * Names that `#export` passes on as they are; others become BibTeX. Being listed doesn't mean that
 * the store can write the format: it refuses `rtf` with an error.
 */
const EXPORT_FORMATS = ['bibtex', 'bibtex-minimal', 'ris', 'csv', 'html', 'rtf']

/**
 * Null and undefined become empty text, which removes a field or counts as a missing parameter. A
 * list is joined with commas: `['a', 'b']` gives `a,b`.
 */
const textOf = (value: unknown): string => String((value ?? '') as string | string[])

const publications = (documentId: string, entries: readonly { id: string }[]): ElementRef[] =>
  entries.map(({ id }) => ({ kind: 'publication', documentId, itemId: id }))

/**
 * An expression that never returns, so it can stand after `??` or in a conditional and leaves the
 * type of the rest intact.
 */
const fail = (message: string): never => {
  throw new Error(message)
}

// ---- The service

export class ScriptingService {
  readonly #shell: Shell
  readonly #onMutate: (documentId: string) => void

  /** `onMutate` hears of each change that a request makes. */
  constructor(shell: Shell, onMutate: (documentId: string) => void) {
    this.#shell = shell
    this.#onMutate = onMutate
  }

  /** Answers the text of a `ScriptingRequest` with that of a `ScriptingReply`; never fails. */
  dispatch(request: string): string {
    let reply: ScriptingReply
    try {
      // Setters give undefined, and JSON would leave such a `value` out of the reply; null keeps
      // it there.
      reply = { ok: true, value: this.#answer(JSON.parse(request) as ScriptingRequest) ?? null }
    } catch (failure) {
      reply = { ok: false, error: messageOf(failure) }
    }
    // Outside the `try`, so whatever `#answer` returns has to be plain data that JSON can hold.
    return JSON.stringify(reply)
  }

  /**
   * `ref` gets no default: a command may come without one, and `documentIdOf` then picks the
   * document.
   */
  #answer({ op, ref, element = '', name = '', value, params = {} }: ScriptingRequest): unknown {
    switch (op) {
      case 'elements':
        return this.elements(ref, element)
      case 'count':
        return this.elements(ref, element).length
      case 'getProperty':
        return this.getProperty(ref, name)
      case 'setProperty':
        return this.setProperty(ref, name, value)
      case 'command':
        return this.command(name, ref, params)
      default:
        return fail('Unknown op')
    }
  }

  // What a reference leads to

  /** Drafts that wait for review are documents too, but nobody sees them: only those with a window count. */
  #isOpen(documentId: string): boolean {
    return this.#shell.windows.windowForDoc(documentId) !== undefined
  }

  /**
   * Gives the id back, so that it can wrap an id right where the store is asked.
   */
  #openDocument(documentId: string): string {
    return this.#isOpen(documentId) ? documentId : fail(`${FAILURES.noDocument}: ${documentId}`)
  }

  #item({ documentId, itemId }: EntryRef): BibItem {
    // An entry in a document without a window is treated like one that doesn't exist, with the
    // same refusal.
    const item = this.#isOpen(documentId) ? this.#shell.store.itemById(documentId, itemId) : undefined
    return item ?? fail('No such publication')
  }

  #groups(documentId: string): GroupNode[] {
    return this.#shell.store.listGroups({ documentId: this.#openDocument(documentId) }).groups
  }

  #group({ documentId, groupId }: { documentId: string; groupId: string }): GroupNode {
    return this.#groups(documentId).find(({ id }) => id === groupId) ?? fail('No such group')
  }

  /** The document that a command is for: that of its object, else the one that was opened first. */
  documentIdOf(ref?: ElementRef): string {
    // A reference to a closed document fails here. Falling back to another document would run the
    // command on the wrong library.
    if (ref && 'documentId' in ref) return this.#openDocument(ref.documentId)
    return this.#shell.windows.documents()[0] ?? fail('No open document')
  }

  // Elements

  elements(ref: ElementRef, element: string): ElementRef[] {
    // One final `s` is dropped, so `Library Groups` becomes `library group`. The refusal repeats
    // the word as it was asked.
    const wanted = element.toLowerCase().replace(/s$/, '')
    return this.#elements(ref, wanted) ?? fail(`${ref.kind} has no ${element}`)
  }

  /**
   * Undefined means that this kind of object has no such class, and `elements` refuses it. An
   * empty list means that the class is right but there are none.
   */
  #elements(ref: ElementRef, wanted: string): ElementRef[] | undefined {
    const { store, windows } = this.#shell
    if (ref.kind === 'application' && wanted === 'document')
      return windows.documents().map(documentId => ({ kind: 'document', documentId }))
    if (ref.kind === 'document' && wanted === 'publication') {
      // A document without a window has no publications, which is no error here; asking for its
      // groups fails in `#openDocument`.
      const items = this.#isOpen(ref.documentId) ? store.itemsOf(ref.documentId) : []
      return publications(ref.documentId, items)
    }
    if (ref.kind === 'group' && wanted === 'publication') {
      const { documentId } = ref
      // Looks the group up first, so that an unknown group or a closed document is refused before
      // any rows are listed.
      const { id: groupId } = this.#group(ref)
      return publications(documentId, store.listPublications({ documentId, groupId, offset: 0, limit: -1 }).rows)
    }
    if (ref.kind === 'document') {
      const { documentId } = ref
      const kinds = GROUP_CLASSES.get(wanted)
      // An unknown class leaves `kinds` undefined, and with it the result, so the request is
      // refused and not answered with an empty list.
      const groups = kinds && this.#groups(documentId).filter(({ kind }) => kinds.includes(kind))
      return groups?.map(({ id }) => ({ kind: 'group', documentId, groupId: id }))
    }
    if (ref.kind === 'publication') {
      const { documentId, itemId } = ref
      // Comes before the class is looked at: for an entry that is gone the reply is `No such
      // publication`, whatever was wanted of it.
      const item = this.#item(ref)
      if (wanted === 'field') return item.fieldNames().map(name => ({ kind: 'field', documentId, itemId, name }))
      const field = PERSON_FIELDS.get(wanted)
      if (!field) return undefined
      // Such a reference holds a place in the list, not a name. After the field is edited the same
      // index can mean another person.
      return item.peopleForField(field).map((_, index) => ({ kind: 'author', documentId, itemId, field, index }))
    }
    return undefined
  }

  // Properties

  getProperty(ref: ElementRef, name: string): Value {
    const value = this.#property(ref, name.toLowerCase())
    // Compared with undefined because null, 0, false and empty text are proper answers.
    if (value !== undefined) return value
    return fail(`Can't get ${ref.kind === 'publication' ? name.toLowerCase() : name} of ${ref.kind}`)
  }

  #property(ref: ElementRef, name: string): Value | undefined {
    const { desktop, store } = this.#shell
    // With `?.` the argument is evaluated only when there is a reader for the name. An unknown
    // property is therefore reported as such even if the object itself can't be found.
    switch (ref.kind) {
      case 'application':
        return PROPERTIES.application.get(name)?.(desktop)
      case 'document':
        return PROPERTIES.document.get(name)?.(store.summarize(this.#openDocument(ref.documentId)))
      case 'group':
        return PROPERTIES.group.get(name)?.(this.#group(ref))
      case 'publication':
        return PROPERTIES.publication.get(name)?.(this.#item(ref))
      case 'field':
        return PROPERTIES.field.get(name)?.({ item: this.#item(ref), name: ref.name })
      case 'author': {
        // An index past the end gives undefined, which becomes `No such author` or `No such
        // editor` once a known property is read.
        const person = this.#item(ref).peopleForField(ref.field)[ref.index]
        return PROPERTIES.author.get(name)?.(person ?? fail(`No such ${ref.field.toLowerCase()}`))
      }
      default:
        return undefined
    }
  }

  setProperty(ref: ElementRef, name: string, value: unknown): void {
    // Works out the edit before the entry is looked up, so a property that can't be set is refused
    // first.
    const edit = editOf(ref, name.toLowerCase(), textOf(value)) ?? fail(`Can't set ${name} of ${ref.kind}`)
    // The cast holds because `editOf` gives an edit only for publications and fields, and both
    // have the two ids.
    this.#edit(ref as EntryRef, edit)
  }

  /** Answers the item id of the entry that was changed or made. */
  #edit(ref: EntryRef, command: EditCommand): string | undefined {
    // Called for its refusal alone: it keeps an edit away from drafts and missing entries before
    // the store is touched.
    this.#item(ref)
    const { affectedItemId } = this.#shell.store.applyEdit({ documentId: ref.documentId, command })
    // Reached only when the store took the edit; one that throws is not reported.
    this.#onMutate(ref.documentId)
    return affectedItemId
  }

  // Commands

  command(verb: string, ref: ElementRef | undefined, params: Record<string, unknown>): unknown {
    // Narrows the reference for the verbs that need a publication. A missing reference is refused
    // in the same words as one of the wrong kind.
    const publication = (refusal: string) => (ref?.kind === 'publication' ? ref : fail(refusal))
    switch (verb.toLowerCase()) {
      case 'make':
        // `Object` turns missing properties into an empty object, so a bare `make` creates an
        // entry of type `misc`.
        return this.#make(this.documentIdOf(ref), Object(params.withProperties ?? params.properties))
      case 'delete': {
        const entry = publication('Can only delete a publication')
        this.#edit(entry, { kind: 'deleteEntry', itemId: entry.itemId })
        return null
      }
      case 'duplicate': {
        const entry = publication('Can only duplicate a publication')
        const itemId = this.#edit(entry, { kind: 'duplicateEntry', itemId: entry.itemId })
        // The copy is in the same document, so only the item id of the reference changes.
        return { ...entry, itemId: itemId ?? fail('Could not duplicate publication') }
      }
      case 'generate cite key': {
        const entry = publication('generate cite key needs a publication')
        this.#edit(entry, { kind: 'generateCiteKey', itemId: entry.itemId })
        // Looks the entry up again after the edit to answer the key it has now.
        return this.#item(entry).citeKey
      }
      case 'save': {
        const documentId = this.documentIdOf(ref)
        // Without `in` the path is empty, and the library is saved where it already is. A refused
        // save throws, so nothing is reported.
        saveLibrary(this.#shell, documentId, textOf(params.in))
        this.#onMutate(documentId) // Its window still shows unsaved changes.
        return null
      }
      case 'search':
        // `#search` compares with lowered texts, so what it is given must be in lower case
        // already.
        return this.#search(this.documentIdOf(ref), textOf(params.for).toLowerCase())
      case 'export':
        return this.#export(this.documentIdOf(ref), params)
      default:
        return fail(`Unknown command "${verb}"`)
    }
  }

  #make(documentId: string, properties: Record<string, unknown>): ElementRef {
    const { store } = this.#shell
    const citeKey = textOf(properties['cite key'])
    if (citeKey) checkName('citeKey', citeKey) // before there is an entry
    // Keeps the writable fields and drops the rest: of `{ type: 'book', Title: 'X', color: 'red'
    // }` only `Title` remains. The type and the cite key are no fields and are handled on their
    // own.
    const fields = Object.entries(properties).flatMap(([name, value]) => {
      const field = PUBLICATION_WRITABLE_FIELDS.get(name.toLowerCase())
      return field ? [[field, textOf(value)]] : []
    })
    const type = textOf(properties.type) || 'misc'
    const { affectedItemId } = store.importEntry(documentId, type, Object.fromEntries(fields))
    const itemId = affectedItemId ?? fail('Could not create publication')
    // The import gives the entry a key itself; this replaces it only if the script asked for one.
    if (citeKey) store.applyEdit({ documentId, command: { kind: 'setCiteKey', itemId, citeKey } })
    // One report after both writes, so listeners never hear of an entry that still lacks the
    // wanted key.
    this.#onMutate(documentId)
    return { kind: 'publication', documentId, itemId }
  }

  /** The cite keys of the entries that have the text anywhere. */
  #search(documentId: string, text: string): string[] {
    // Empty text is contained in every text and would match all entries.
    if (!text) return []
    return this.#shell.store
      .itemsOf(documentId)
      .filter(item => allTexts(item).some(each => each.toLowerCase().includes(text)))
      .map(({ citeKey }) => citeKey)
  }

  #export(documentId: string, { as, for: wanted, to }: Record<string, unknown>): string {
    const { store, windows } = this.#shell
    const asked = textOf(as).toLowerCase()
    const format = (EXPORT_FORMATS.includes(asked) ? asked : 'bibtex') as ExportFormat
    // Without a list, `itemIds` is undefined and everything is exported. A list, even one that
    // names no publication, limits the export: `[document]` gives no entries.
    const itemIds = Array.isArray(wanted)
      ? (wanted as ElementRef[]).flatMap(ref => (ref?.kind === 'publication' ? ref.itemId : []))
      : undefined
    // Made before the path is looked at, so a refused format leaves no file behind.
    const text = store.exportText(documentId, format, itemIds)
    const path = textOf(to)
    if (!path) return text
    // Has to come before the write, which would replace the file of an open library without
    // asking.
    windows.refuseOpenFile(path)
    writeFileSync(path, text)
    return path
  }
}

/** What setting the property does to the entry; nothing for one that can't be set. */
function editOf(ref: ElementRef, name: string, value: string): EditCommand | undefined {
  if (ref.kind === 'field' && name !== 'name' && name !== 'inherited')
    return { kind: 'setField', itemId: ref.itemId, field: ref.name, value }
  if (ref.kind !== 'publication') return undefined
  const { itemId } = ref
  if (name === 'cite key') return { kind: 'setCiteKey', itemId, citeKey: value }
  if (name === 'type') return { kind: 'setType', itemId, entryType: value }
  // Properties that are read but not listed there, such as `url` or `id`, give undefined, and
  // `setProperty` refuses them.
  const field = PUBLICATION_WRITABLE_FIELDS.get(name)
  return field ? { kind: 'setField', itemId, field, value } : undefined
}

// ---- The add-on

const ADDON = 'quirewright_scripting.node'

/** Has the system's scripting answered from now on, where there is one and its add-on is installed. */
export function initScripting(shell: Shell): void {
  const { platform, paths } = shell.desktop
  if (platform !== 'darwin') return
  const built = join('native/scripting/build/Release', ADDON)
  // The first path that exists wins: a build inside the app's folder, then one beside it, then the
  // copy in the resources.
  const addon = [join(paths.app, built), join(paths.app, '..', built), join(paths.resources, ADDON)].find(path =>
    existsSync(path),
  )
  if (!addon) return console.log('[scripting] native addon not built; AppleScript disabled')
  try {
    // An ES module has no `require` of its own, and native add-ons are loaded through one. A file
    // that can't be loaded throws here and ends in the warning below.
    const { setDispatch } = createRequire(import.meta.url)(addon) as {
      setDispatch: (dispatch: (request: string) => string) => void
    }
    const service = new ScriptingService(
      shell,
      documentId => setImmediate(afterChange, shell, documentId), // The reply goes back first.
    )
    // The arrow function keeps `this`; handed over bare, `dispatch` would lose the service and its
    // private fields.
    setDispatch(request => service.dispatch(request))
    console.log(`[scripting] AppleScript bridge ready (${addon})`)
  } catch (failure) {
    // Scripting is then missing, but the start of the program goes on.
    console.warn('[scripting] AppleScript bridge unavailable:', messageOf(failure))
  }
}
