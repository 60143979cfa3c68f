// Which names a `.bib` file can hold. A cite key with a comma or a stray brace would lose the entry's fields at the next
// reading, so names that come from outside are tested before they are taken.

import { canBeType } from '../shared/entryTypes.ts'
import { parseEntry, scanBlocks } from './syntax.ts'

export type NameKind = 'citeKey' | 'type' | 'field' | 'macro'

/** What the names of real libraries are made of. All others are put to the test. */
const PLAIN_NAME = /^(?!\d+$)[\p{L}\p{M}\p{N}_:.;/+*&'?!|~^-]+$/u

const INTACT = 'intact'

/** Whether the name is the same when it is written with a field after it and read again, and so is that field. */
export function readsBack(kind: NameKind, name: string): boolean {
  if (kind === 'type') return canBeType(name)
  if (PLAIN_NAME.test(name)) return true
  if (name.includes('\r')) return false

  const entry = {
    citeKey: `${name},\n\tnote = {${INTACT}}`,
    field: `key,\n\t${name} = {${INTACT}},\n\tnote = {${INTACT}}`,
    macro: `key,\n\t${name} = ${name},\n\tnote = {${INTACT}}`,
  }[kind]
  const [block, ...others] = scanBlocks(`@misc{${entry}}`)
  if (!block || others.length) return false
  const { citeKey, fields } = parseEntry(block.segments)
  const [lastName, lastValue] = fields.pop() ?? []
  if (lastName !== 'note' || lastValue !== INTACT) return false
  if (kind === 'citeKey') return !fields.length && citeKey === name

  const [[readName, value] = [], ...more] = fields
  if (readName !== name || more.length) return false
  if (kind === 'field') return true
  return typeof value === 'object' && value.length === 1 && value[0]?.type === 'macro' && value[0].value === name
}
