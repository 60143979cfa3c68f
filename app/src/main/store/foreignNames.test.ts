/*
 * Checks that joinNames stores names from other programs as BibTeX has them and that risName gives
 * them back in the form of RIS. The second table also sends each RIS name through both functions,
 * so a form that only one of them understands fails.
 */
import { expect, test } from 'vitest'
import { joinNames, risName } from './foreignNames.ts'

test.each([
  ['Smith, John A., Jr.', 'Smith, Jr., John A.'],
  ['van Smith, John, III', 'van Smith, III, John'],
  ['Smith, Jr., John A.', 'Smith, Jr., John A.'],
  ['World Bank,', '{World Bank}'],
  ['Food and Agriculture Organization,', '{Food and Agriculture Organization}'],
  ['Department of Health,, Ontario', '{Department of Health, Ontario}'],
  ['The ATLAS Collaboration', '{The ATLAS Collaboration}'],
  ['UNESCO,', 'UNESCO'],
  ['Ada Roe', 'Ada Roe'],
  ['Doe, A., Jr and World Bank, and others', 'Doe, Jr, A. and {World Bank} and others'],
  ['Doe, A., et al.', 'Doe, A. and others'],
  ['et al.', 'others'],
])('the name "%s" is stored as "%s"', (name, stored) => expect(joinNames([name])).toBe(stored))

test.each([
  ['van Smith, Jr., John A.', 'van Smith, John A., Jr.'],
  ['{World Bank}', 'World Bank,'],
  ['{Department of Health, Ontario}', 'Department of Health,, Ontario'],
  ['UNESCO', 'UNESCO'],
  ['M{\\"u}ller, {Ada B}', 'Müller, Ada B'],
  ['Ada Roe', 'Ada Roe'],
])('"%s" is "%s" in RIS, and back', (stored, name) => {
  expect(risName(stored)).toBe(name)
  expect(risName(joinNames([name]))).toBe(name)
})

// A pattern that tries a long run of blanks from every position takes time that grows with the
// square of its length, which the timeout would reveal.
test('no name holds others up, however long', { timeout: 5000 }, () => {
  expect(joinNames([`Ada${' '.repeat(200_000)}Roe`])).toBe('Ada Roe')
  expect(risName(`{${'Ada '.repeat(50_000)}`)).toMatch(/^Ada Ada /)
})
