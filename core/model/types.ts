// What the program knows about entry types and fields: which fields a type has, and which fields hold people, links,
// ratings and so on. The user may change both; each process asks its one `sharedTypeManager`. Letter case never counts.

export interface TypeInfo {
  readonly required: readonly string[]
  readonly optional: readonly string[]
}

const words = (text: string): string[] => text.split(' ').filter(Boolean)
const fields = (required: string, optional: string): TypeInfo => ({
  required: words(required),
  optional: words(optional),
})

const PAPER = fields(
  'Author Title Booktitle Year',
  'Editor Volume Pages Number Organization Series Publisher Address Month',
)
const THESIS = fields('Author Title School Year', 'Address Month Type')

/** The built-in types in the order in which they are offered, each with its fields in the order of the entry editor. */
const FieldsForTypes: ReadonlyMap<string, TypeInfo> = new Map([
  ['article', fields('Author Title Journal Year', 'Volume Number Pages Month')],
  ['book', fields('Title Publisher Year', 'Author Editor Volume Number Series Address Edition Month')],
  ['booklet', fields('Title', 'Author Howpublished Address Month Year')],
  ['commented', fields('Author Title Publisher Year', 'Volumetitle Editor')],
  ['conference', PAPER],
  ['glossdef', fields('Word Definition', 'Sort-Word Short Group')],
  [
    'inbook',
    fields('Title Publisher Year', 'Editor Author Chapter Number Volume Type Series Month Address Edition Pages'),
  ],
  [
    'incollection',
    fields(
      'Author Title Booktitle Publisher Year',
      'Editor Volume Number Series Type Chapter Pages Address Edition Month',
    ),
  ],
  ['inproceedings', PAPER],
  ['jurthesis', THESIS],
  ['manual', fields('Title', 'Author Organization Address Edition Month Year')],
  ['mastersthesis', THESIS],
  ['misc', fields('', 'Title Howpublished Author Month Year')],
  ['periodical', fields('Author Title Journal', 'Year Volume Pages')],
  ['phdthesis', THESIS],
  ['proceedings', fields('Title Year', 'Editor Number Publisher Organization Address Month Volume')],
  ['techreport', fields('Author Title Institution Year', 'Type Number Address Month')],
  ['unpublished', fields('Author Note Title', 'Month Year')],
  ['url', fields('', 'Urldate Author Title Lastchecked')],
  ['electronic', fields('', 'Urldate Author Title')],
  ['webpage', fields('Url', 'Lastchecked Year Month')],
])

/** Built-in types that are BibTeX's own or as good as: the user's types never replace them. */
const customizableTypes = new Set(['commented', 'electronic', 'glossdef', 'periodical', 'url', 'webpage'])

const typesForBibTeX: readonly string[] = Object.freeze([...FieldsForTypes.keys()])
export const standardTypes: readonly string[] = Object.freeze(
  typesForBibTeX.filter(type => !customizableTypes.has(type)),
)
const standardTypeLookup = new Set(standardTypes)

function requiredFieldsFor(type: string): string[] {
  return [...(FieldsForTypes.get(type.toLowerCase())?.required ?? [])]
}

function optionalFieldsFor(type: string): string[] {
  return [...(FieldsForTypes.get(type.toLowerCase())?.optional ?? [])]
}

export function isStandardType(type: string): boolean {
  return standardTypeLookup.has(type.toLowerCase())
}

export function isKnownType(type: string): boolean {
  return FieldsForTypes.has(type.toLowerCase())
}

const fieldKeys = new Map<string, string>()

/** The lower-cased name, by which a field is known. Few names come again and again, so it is made once for each. */
export function fieldKey(name: string): string {
  let key = fieldKeys.get(name)
  if (key === undefined) {
    key = name.toLowerCase()
    if (fieldKeys.size < 10_000) fieldKeys.set(name, key)
  }
  return key
}

/** The sets of fields that the user may change, and what they hold at first. */
export const fieldTypeSets = {
  'Local File Fields': ['Local-Url'],
  'Remote URL Fields': ['Url', 'Doi', 'Citeseerurl'],
  'Rating fields': ['Rating'],
  'Boolean fields': ['Read'],
  'Three state fields': [],
  'Citation fields': ['Cited-By', 'Cites'],
  'Person fields': ['Author', 'Editor'],
  'Default Fields': ['Keywords'],
} as const satisfies Record<string, readonly string[]>

export type FieldTypeSet = keyof typeof fieldTypeSets

const fieldTypeSetKeys = Object.keys(fieldTypeSets) as FieldTypeSet[]

const noteFields = lowerCased(['Annote', 'Abstract', 'Rss-Description'])
const numericFields = lowerCased(['Year', 'Volume', 'Number', 'Pages'])
const titleFields = lowerCased(['Title', 'Chapter', 'Pages', 'BibTeX Type'])
const containerFields = lowerCased(['Title', 'Booktitle', 'Journal', 'Volume', 'Series', 'BibTeX Type'])
/** Other programs, and this one, seek their text letter by letter: cite keys, files, identifiers, groups, dates. */
const literalFields = lowerCased([
  ...words('Crossref Xref Xdata Entryset Related Ids File Local-File Pdf Bibsource Eprint Slaccitation Options Groups'),
  ...words('Date Eventdate Origdate Urldate'),
])

/** No use for groups: nearly every entry has its own value. */
const ungroupedFields =
  'Date-Modified,Date-Added,Date,Title,Container,Chapter,Volume,Number,Pages,Item Number,Abstract,Annote,Rss-Description'
/** Their whole value is one group, commas and all. */
const singleValuedFields =
  'BibTeX Type,Type,Crossref,Journal,Booktitle,Volumetitle,Series,Year,Month,Publisher,Address,Institution,School,' +
  'Organization,Location,Tmrl-Color'

export class TypeManager {
  /** The members of each set, in the casing in which they were given. */
  readonly #members = new Map<string, readonly string[]>(Object.entries(fieldTypeSets))
  #typeOverlay = new Map<string, TypeInfo>()

  // Made anew from the members after each change, so that a question is one look into a set.
  #localFile = new Set<string>()
  #remoteURL = new Set<string>()
  #rating = new Set<string>()
  #boolean = new Set<string>()
  #triState = new Set<string>()
  #citation = new Set<string>()
  #person = new Set<string>()
  #default = new Set<string>()
  #url = new Set<string>()
  #integer = new Set<string>()
  #invalidGroup = new Set<string>()
  #singleValuedGroup = new Set<string>()

  constructor() {
    this.#recomputeDerived()
  }

  /** Replaces the sets that are given, also by an empty list; the others stay. */
  setFieldTypeOverrides(overrides: { readonly [key in FieldTypeSet]?: readonly string[] | null }): void {
    for (const key of fieldTypeSetKeys) {
      const members = overrides[key]
      if (members) this.#members.set(key, [...members])
    }
    this.#recomputeDerived()
  }

  resetFieldTypeOverrides(): void {
    this.setFieldTypeOverrides(fieldTypeSets)
  }

  fieldArray(key: FieldTypeSet): string[] {
    const members = this.#members.get(key)
    if (!members) throw new Error(`There is no set of fields named "${key}"`)
    return [...members]
  }

  #recomputeDerived(): void {
    const lookup = (key: FieldTypeSet) => lowerCased(this.fieldArray(key))
    this.#localFile = lookup('Local File Fields')
    this.#remoteURL = lookup('Remote URL Fields')
    this.#rating = lookup('Rating fields')
    this.#boolean = lookup('Boolean fields')
    this.#triState = lookup('Three state fields')
    this.#citation = lookup('Citation fields')
    this.#person = lookup('Person fields')
    this.#default = lookup('Default Fields')
    this.#url = new Set([...this.#localFile, ...this.#remoteURL])
    this.#integer = new Set([...this.#rating, ...this.#triState, ...this.#boolean])
    this.#invalidGroup = lowerCased([...ungroupedFields.split(','), ...this.#url])
    this.#singleValuedGroup = lowerCased([...singleValuedFields.split(','), ...this.#integer])
  }

  isPersonField(field: string): boolean {
    return this.#person.has(fieldKey(field))
  }

  isRatingField(field: string): boolean {
    return this.#rating.has(fieldKey(field))
  }

  isBooleanField(field: string): boolean {
    return this.#boolean.has(fieldKey(field))
  }

  isTriStateField(field: string): boolean {
    return this.#triState.has(fieldKey(field))
  }

  /** Fields that name other entries. An entry never takes them from its crossref parent. */
  isCitationField(field: string): boolean {
    return this.#citation.has(fieldKey(field))
  }

  isLocalFileField(field: string): boolean {
    return this.#localFile.has(fieldKey(field))
  }

  isRemoteURLField(field: string): boolean {
    return this.#remoteURL.has(fieldKey(field))
  }

  isDefaultField(field: string): boolean {
    return this.#default.has(fieldKey(field))
  }

  isURLField(field: string): boolean {
    return this.#url.has(fieldKey(field))
  }

  /** Ratings, booleans and three-state fields: small numbers held as text. */
  isIntegerField(field: string): boolean {
    return this.#integer.has(fieldKey(field))
  }

  isNoteField(field: string): boolean {
    return noteFields.has(fieldKey(field))
  }

  isNumericField(field: string): boolean {
    return numericFields.has(fieldKey(field))
  }

  isTitleField(field: string): boolean {
    return titleFields.has(fieldKey(field))
  }

  isContainerField(field: string): boolean {
    return containerFields.has(fieldKey(field))
  }

  isInvalidGroupField(field: string): boolean {
    return this.#invalidGroup.has(fieldKey(field))
  }

  isSingleValuedGroupField(field: string): boolean {
    return this.#singleValuedGroup.has(fieldKey(field))
  }

  /** Is the field's text TeX in the file? Links, cite keys, file names and notes are written as they are. */
  shouldTeXifyField(field: string): boolean {
    const key = fieldKey(field)
    const isLink = key.endsWith('url') || this.#url.has(key)
    return !(isLink || this.#citation.has(key) || noteFields.has(key) || literalFields.has(key))
  }

  /** The user's own entry types, in place of those given before. */
  setTypeInfoOverlay(overlay: Readonly<Record<string, TypeInfo>>): void {
    this.#typeOverlay = new Map()
    for (const [type, { required, optional }] of Object.entries(overlay)) {
      if (!isStandardType(type)) {
        this.#typeOverlay.set(type.toLowerCase(), { required: [...required], optional: [...optional] })
      }
    }
  }

  clearTypeInfoOverlay(): void {
    this.#typeOverlay = new Map()
  }

  requiredFieldsForType(type: string): string[] {
    return [...(this.#typeOverlay.get(type.toLowerCase())?.required ?? requiredFieldsFor(type))]
  }

  optionalFieldsForType(type: string): string[] {
    return [...(this.#typeOverlay.get(type.toLowerCase())?.optional ?? optionalFieldsFor(type))]
  }

  /** Required and optional fields, each once. */
  regularFieldsForType(type: string): string[] {
    const byKey = new Map<string, string>()
    for (const field of [...this.requiredFieldsForType(type), ...this.optionalFieldsForType(type)]) {
      const key = fieldKey(field)
      if (!byKey.has(key)) byKey.set(key, field)
    }
    return [...byKey.values()]
  }

  isStandardType(type: string): boolean {
    return isStandardType(type)
  }

  isKnownType(type: string): boolean {
    return isKnownType(type) || this.#typeOverlay.has(type.toLowerCase())
  }

  /** The fields that every type is offered besides its own. */
  userDefaultFields(): string[] {
    return this.fieldArray('Default Fields')
  }

  /** The built-in types; the user's own are not among them. */
  bundledTypes(): string[] {
    return [...typesForBibTeX]
  }
}

function lowerCased(names: readonly string[]): Set<string> {
  return new Set(names.map(name => name.toLowerCase()))
}

export const sharedTypeManager = new TypeManager()
