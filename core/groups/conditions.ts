// The conditions of smart groups: which entries of a library a group holds.
// The numbers below stand in `.bib` files, in each condition's "comparison" and value; they never change.

import { textInEither } from '../model/biblatex.ts'
import type { BibItem, LinkedFile } from '../model/item.ts'
import { GROUP_SEPARATOR, splitList } from '../model/lists.ts'
import type { TypeManager } from '../model/types.ts'
import { authorsEquivalent, makeAuthor } from '../names/person.ts'
import { asReopened, toDisplay } from '../tex/display.ts'
import { collapseWhitespace } from '../tex/whitespace.ts'

export const StringComparison = {
  GroupContain: 0,
  GroupNotContain: 1,
  Contain: 2,
  NotContain: 3,
  Equal: 4,
  NotEqual: 5,
  StartWith: 6,
  EndWith: 7,
  Smaller: 8,
  Larger: 9,
} as const

export const AttachmentComparison = {
  CountEqual: 0,
  CountNotEqual: 1,
  CountLarger: 2,
  CountSmaller: 3,
  Contain: 4,
  NotContain: 5,
  StartWith: 6,
  EndWith: 7,
} as const

/** With the value that belongs to each, n and m counting periods p: `2 3` is two months. */
export const DateComparison = {
  Today: 0,
  Yesterday: 1,
  ThisWeek: 2,
  LastWeek: 3,
  /** n p */
  Exactly: 4,
  /** n p */
  InLast: 5,
  /** n p */
  NotInLast: 6,
  /** n m p */
  Between: 7,
  Date: 8,
  AfterDate: 9,
  BeforeDate: 10,
  /** Two dates joined by " to ". */
  InDateRange: 11,
  ThisSession: 12,
} as const

const Period = { Day: 1, Week: 2, Month: 3, Year: 4 } as const

export const Conjunction = { And: 0, Or: 1 } as const

/** Keys that are more than the name of a field. Only this exact spelling counts. */
const ALL_FIELDS_KEY = 'Any Field'
const DATE_ADDED_KEY = 'Date-Added'
const DATE_MODIFIED_KEY = 'Date-Modified'
const LOCAL_FILE_KEY = 'Local File'
const REMOTE_URL_KEY = 'Remote URL'
const COLOR_KEY = 'Tmrl-Color'
const COLOR_LABEL_KEY = 'Color Label'

export type ConditionKeyType = 'date' | 'attachment' | 'string' | 'boolean' | 'tristate' | 'rating' | 'color'

export function keyTypeForKey(key: string, typeManager: TypeManager): ConditionKeyType {
  if (key === DATE_ADDED_KEY || key === DATE_MODIFIED_KEY) return 'date'
  if (key === LOCAL_FILE_KEY || key === REMOTE_URL_KEY) return 'attachment'
  if (typeManager.isBooleanField(key)) return 'boolean'
  if (typeManager.isTriStateField(key)) return 'tristate'
  if (typeManager.isRatingField(key)) return 'rating'
  if (key === COLOR_KEY || key === COLOR_LABEL_KEY) return 'color'
  return 'string'
}

/** What conditions ask for beyond the entry. Instants are milliseconds, as `Date.now()` gives them. */
export interface EvalOptions {
  now?: number
  /** 0 is Sunday. */
  firstWeekday?: number
  /** When the document was opened. */
  sessionStart?: number
  /** The files and links of an entry, wherever its document keeps them; else those on the record itself. */
  filesOf?: (item: BibItem) => readonly LinkedFile[]
  /** Hand the same to all conditions that are asked about one entry: they read the same fields. */
  texts?: EntryTexts
}

export class Filter {
  readonly conditions: readonly Condition[]
  readonly conjunction: number

  constructor(conditions: readonly Condition[], conjunction: number = Conjunction.And) {
    this.conditions = conditions
    this.conjunction = conjunction
  }

  evaluate(item: BibItem, options: EvalOptions = {}): boolean {
    const holds = (condition: Condition) => condition.evaluate(item, options)
    if (!this.conditions.length) return true
    return this.conjunction === Conjunction.Or ? this.conditions.some(holds) : this.conditions.every(holds)
  }
}

/** Stands around and between the fields of an entry when all are searched, so that their ends can be told. */
const RS = '\u001e'

/** An entry's fields as people read them. Converting their TeX takes long, so each is converted once. */
export class EntryTexts {
  readonly #item: BibItem
  readonly #fields = new Map<string, string>()
  #all: string | undefined

  constructor(item: BibItem) {
    this.#item = item
  }

  of(field: string): string {
    let text = this.#fields.get(field)
    if (text === undefined) {
      text = asReopened(textInEither(this.#item, field))
      if (text.includes('\n')) text = collapseWhitespace(text) // the file only wraps it
      this.#fields.set(field, text)
    }
    return text
  }

  /** All fields in one text, in lower case. */
  get all(): string {
    return (this.#all ??= joinFields(this.#item.fieldNames().map(field => this.of(field))))
  }
}

const joinFields = (texts: string[]): string => (RS + texts.filter(Boolean).join(RS) + RS).toLowerCase()

export class Condition {
  readonly key: string
  readonly comparison: number
  readonly value: string
  /** A value made only of TeX's own characters, such as `{`, would be found everywhere: it is sought as stored. */
  readonly #asStored: boolean
  readonly #sought: string

  constructor({ key, comparison, value }: { key: string; comparison: number; value: string }) {
    this.key = key
    this.comparison = comparison
    this.value = value
    this.#asStored = value !== '' && !toDisplay(value).trim()
    this.#sought = this.#readable(value)
  }

  #readable(text: string): string {
    return this.#asStored ? text : asReopened(text)
  }

  evaluate(item: BibItem, options: EvalOptions = {}): boolean {
    if (!this.key) return true
    const type = keyTypeForKey(this.key, item.typeManager)
    if (type === 'date') return this.#evaluateDate(item, options)
    if (type === 'attachment') return this.#evaluateAttachments(item, options)
    const { GroupContain, GroupNotContain, Equal, NotEqual, Smaller, Larger } = StringComparison
    if (this.comparison === GroupContain || this.comparison === GroupNotContain) {
      const fields = this.key === ALL_FIELDS_KEY ? item.fieldNames() : [this.key]
      return fields.some(field => this.#isInGroup(item, field)) === (this.comparison === GroupContain)
    }
    const comparison = type === 'string' ? this.comparison : coerceStringComparisonForTypedKey(this.comparison)
    const texts = options.texts ?? new EntryTexts(item)
    const text = this.#asStored ? textInEither(item, this.key) : texts.of(this.key)
    if (comparison === Smaller || comparison === Larger) {
      const order = compareValues(type, text, this.#sought)
      return comparison === Smaller ? order < 0 : order > 0
    }
    if (this.key === ALL_FIELDS_KEY) return this.#evaluateAllFields(item, texts)
    if (comparison === Equal || comparison === NotEqual) {
      const equal =
        type === 'string' ? text.toLowerCase() === this.#sought.toLowerCase() : !compareValues(type, text, this.#sought)
      return equal === (comparison === Equal)
    }
    return matchesText(text, this.#sought, comparison) === (comparison !== StringComparison.NotContain)
  }

  #evaluateAllFields(item: BibItem, texts: EntryTexts): boolean {
    const { NotContain, Equal, NotEqual, StartWith, EndWith } = StringComparison
    const all = this.#asStored ? joinFields(item.fieldNames().map(name => item.stringValueOfField(name))) : texts.all
    const whole = this.comparison === Equal || this.comparison === NotEqual
    const before = whole || this.comparison === StartWith ? RS : ''
    const after = whole || this.comparison === EndWith ? RS : ''
    const found = all.includes(before + this.#sought.toLowerCase() + after)
    return found === (this.comparison !== NotContain && this.comparison !== NotEqual)
  }

  /** Groups are fields' single values, inherited ones included, and tell capitals from small letters. */
  #isInGroup(item: BibItem, field: string): boolean {
    if (item.typeManager.isPersonField(field)) {
      const sought = makeAuthor(this.value)
      return item.peopleForField(field, true).some(person => authorsEquivalent(person, sought))
    }
    const text = textInEither(item, field, true).trim()
    const values = text && item.typeManager.isSingleValuedGroupField(field) ? [text] : splitGroupFieldValue(text)
    const sought = collapseWhitespace(this.#sought)
    return values.some(value => collapseWhitespace(this.#readable(value)) === sought)
  }

  #evaluateAttachments(item: BibItem, { filesOf }: EvalOptions): boolean {
    const kind = this.key === LOCAL_FILE_KEY ? 'file' : 'url'
    const files = (filesOf ? filesOf(item) : item.files).filter(file => file.kind === kind)
    const { CountEqual, CountNotEqual, CountLarger, CountSmaller, NotContain } = AttachmentComparison
    const count = integerValue(this.value)
    switch (this.comparison) {
      case CountEqual:
        return files.length === count
      case CountNotEqual:
        return files.length !== count
      case CountLarger:
        return files.length > count
      case CountSmaller:
        return files.length < count
    }
    return files.some(file => matchesText(file.url, this.value, this.comparison)) === (this.comparison !== NotContain)
  }

  #evaluateDate(item: BibItem, options: EvalOptions): boolean {
    const stored = this.key === DATE_ADDED_KEY ? item.dateAdded : item.dateModified
    const date = parseTomarelDate(stored || item.stringValueOfField(this.key))
    const { start, end } = resolveDateWindow(this, options)
    return (
      (start === undefined || (date !== undefined && date >= start)) &&
      (end === undefined || date === undefined || date < end)
    )
  }
}

/** Values that are more than text are equal or not; they contain nothing. */
function coerceStringComparisonForTypedKey(comparison: number): number {
  const { Contain, NotContain, Equal, NotEqual, StartWith, EndWith } = StringComparison
  if (comparison === Contain || comparison === StartWith || comparison === EndWith) return Equal
  return comparison === NotContain ? NotEqual : comparison
}

/** Attachments and text give the start and the end of a text the same numbers; all others mean anywhere in it. */
function matchesText(text: string, sought: string, comparison: number): boolean {
  const lower = text.toLowerCase()
  if (comparison === StringComparison.StartWith) return lower.startsWith(sought.toLowerCase())
  if (comparison === StringComparison.EndWith) return lower.endsWith(sought.toLowerCase())
  return lower.includes(sought.toLowerCase())
}

const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'accent' })

/** Below zero when the first value comes before the second, 0 when they are equal. */
function compareValues(type: ConditionKeyType, a: string, b: string): number {
  switch (type) {
    case 'boolean':
      return Number(booleanValue(a)) - Number(booleanValue(b))
    case 'tristate':
      return triStateValue(a) - triStateValue(b)
    case 'rating':
      return integerValue(a) - integerValue(b)
    case 'color': {
      const [colorA, colorB] = [a, b].map(color => color.toLowerCase() || 'clear') as [string, string]
      return colorA < colorB ? -1 : colorA > colorB ? 1 : 0
    }
    default:
      return collator.compare(a, b)
  }
}

function booleanValue(text: string): boolean {
  return ['yes', '1', 'true', 'y'].includes(text.trim().toLowerCase())
}

/** 1 is on, 0 mixed, -1 off; an empty text is mixed. */
function triStateValue(text: string): number {
  const state = text.trim().toLowerCase()
  if (state === '' || state === 'mixed') return 0
  if (state === 'yes' || state === 'on') return 1
  if (state === 'no' || state === 'off') return -1
  const number = Number.parseInt(state, 10)
  return number >= 2 ? 1 : number <= 0 ? -1 : 0
}

/** The whole number that the text begins with, else 0. */
function integerValue(text = ''): number {
  return Number.parseInt(text, 10) || 0
}

/** The values of a field by which entries are grouped: `a; b, c` has three, `x and y` two. */
export function splitGroupFieldValue(value: string): string[] {
  return splitList(value, GROUP_SEPARATOR.test(value) ? GROUP_SEPARATOR : /\sand\s/i)
}

/** The time from `start` up to, not including, `end`; open where there is none. */
export interface DateWindow {
  start?: number | undefined
  end?: number | undefined
}

function resolveDateWindow(
  { comparison, value }: Pick<Condition, 'comparison' | 'value'>,
  { now = Date.now(), firstWeekday = 0, sessionStart }: EvalOptions,
): DateWindow {
  const { Day, Week } = Period
  const period = (kind: number, offset: number) => startOfPeriod(now, kind, offset, firstWeekday)
  const day = (date: number | undefined, offset: number) =>
    date === undefined ? undefined : startOfPeriod(date, Day, offset)
  const [count = 0, second = 0, third = 0] = value.split(' ').map(integerValue)
  const kind = second || Day
  switch (comparison) {
    case DateComparison.Today:
      return { start: period(Day, 0) }
    case DateComparison.Yesterday:
      return { start: period(Day, -1), end: period(Day, 0) }
    case DateComparison.ThisWeek:
      return { start: period(Week, 0) }
    case DateComparison.LastWeek:
      return { start: period(Week, -1), end: period(Week, 0) }
    case DateComparison.Exactly:
      return { start: period(kind, -count), end: period(kind, 1 - count) }
    case DateComparison.InLast:
      return { start: period(kind, 1 - count) }
    case DateComparison.NotInLast:
      return { end: period(kind, 1 - count) }
    case DateComparison.Between:
      return {
        start: period(third || Day, -Math.max(count, second)),
        end: period(third || Day, 1 - Math.min(count, second)),
      }
    case DateComparison.Date: {
      const date = parseTomarelDate(value)
      return { start: day(date, 0), end: day(date, 1) }
    }
    case DateComparison.AfterDate:
      return { start: day(parseTomarelDate(value), 1) }
    case DateComparison.BeforeDate:
      return { end: day(parseTomarelDate(value), 0) }
    case DateComparison.InDateRange: {
      const [from, to] = value.split(' to ').map(parseTomarelDate)
      return { start: day(from, 0), end: day(to, 1) }
    }
    case DateComparison.ThisSession:
      return { start: sessionStart }
    default:
      return {}
  }
}

/**
 * Local midnight at which the period around an instant began, moved by `offset` periods.
 * It is found on the calendar, so days begin at midnight also when the clocks change.
 */
function startOfPeriod(instant: number, period: number, offset = 0, firstWeekday = 0): number {
  const date = new Date(instant)
  const [year, month, day] = [date.getFullYear(), date.getMonth(), date.getDate()]
  switch (period) {
    case Period.Day:
      return localTime(year, month, day + offset)
    case Period.Week:
      return localTime(year, month, day - ((date.getDay() - firstWeekday + 7) % 7) + 7 * offset)
    case Period.Month:
      return localTime(year, month + offset, 1)
    case Period.Year:
      return localTime(year + offset, 0, 1)
    default:
      return localTime(year, month, day)
  }
}

/** Months and days past the end carry over; years below 100 are what they say. */
function localTime(year: number, month: number, day: number, hours = 0, minutes = 0, seconds = 0): number {
  const date = new Date(2000, 0, 1)
  date.setFullYear(year, month, day)
  return date.setHours(hours, minutes, seconds, 0)
}

const DATE_TIME = /^(\d{4})-(\d\d)-(\d\d)[ T](\d\d):(\d\d):(\d\d)\s*(?:(Z)|([+-]\d\d):?(\d\d))?$/
const DATE_OR_YEAR = /^(\d{4})(?:-(\d\d)-(\d\d))?$/

/** `2021-03-04 10:20:30 +0100`, `2021-03-04`, `2021` or what the platform reads; local time without a zone. */
export function parseTomarelDate(text: string | undefined): number | undefined {
  const trimmed = text?.trim()
  if (!trimmed) return undefined
  const parts = DATE_TIME.exec(trimmed) ?? DATE_OR_YEAR.exec(trimmed)
  if (!parts) return instantOf(trimmed)
  const [, year = '', month = '01', day = '01', hours = '00', minutes = '00', seconds = '00', utc, zone, zoneMinutes] =
    parts
  const offset = utc ?? (zone && `${zone}:${zoneMinutes}`)
  const zoned = offset ? instantOf(`${year}-${month}-${day}T${hours}:${minutes}:${seconds}${offset}`) : undefined
  return zoned ?? localTime(+year, +month - 1, +day, +hours, +minutes, +seconds)
}

function instantOf(text: string): number | undefined {
  const instant = Date.parse(text)
  return Number.isNaN(instant) ? undefined : instant
}
