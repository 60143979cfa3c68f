// The names of people and organizations as other programs and services write them, and as BibTeX does.

import { makeAuthor, OTHERS, splitNameList } from '#core/names/person.ts'
import { toDisplay } from '#core/tex/display.ts'

/** The name of an organization. Without braces its last word would be a surname. */
export const wholeName = (name: string): string => (/[\s,]/.test(name) ? `{${name}}` : name)

/** Nobody's surname. */
const ORGANIZATION = /^[^,]+\s(?:association|collaboration|committee|consortium|group|organi[sz]ation|society)$/i

/** RIS and EndNote close the name of an organization with a comma, or double the first one that belongs to it. */
const COMMA_OF_ORGANIZATION = /(?<=^[^,]+),(?=,|$)/

/** `Smith, John A., Jr.`: BibTeX has the last part in the middle. */
const WITH_SUFFIX = /^([^,]+), *([^,]+), *([js]r\.?|II|III|IV)$/i

function storedName(name: string): string {
  const organization = name.replace(COMMA_OF_ORGANIZATION, '')
  if (organization !== name || ORGANIZATION.test(name)) return wholeName(organization)
  return name.replace(WITH_SUFFIX, '$1, $3, $2')
}

/** As a BibTeX field has them. */
export const joinNames = (names: string[]): string =>
  names
    .flatMap(name => {
      const parts = splitNameList(
        name.replace(/(^|,?(?<!\s)\s+)et al\.?,?$/i, (_, more) => (more ? ' and ' : '') + OTHERS),
      )
      const people = parts.filter(part => part !== OTHERS)
      // Some programs write `Doe, A. and Roe, B.` where one name belongs; an organization may hold an "and" itself.
      const isList = people.length < 2 || people.every(person => person.includes(','))
      return isList ? parts.map(storedName) : wholeName(name.replace(/,$/, ''))
    })
    .join(' and ')

/** A name of a BibTeX field as RIS has it. */
export function risName(stored: string): string {
  const { first, von, last, jr } = makeAuthor(stored)
  if (jr) return toDisplay(`${von} ${last}, ${first}, ${jr}`).trim()
  const name = toDisplay(stored)
  const isOrganization = last === stored && /^\{.*\}$/.test(stored) && /\s/.test(stored)
  return isOrganization ? name.replace(/,|$/, found => `${found},`) : name
}
