import { expect, test } from 'vitest'
import { toCslItem } from './cslItem.ts'
import { DocumentStore } from './documentStore.ts'

test('the record for the citation processor', () => {
  const store = new DocumentStore()
  const text = `
    @inproceedings{c, crossref = {p}, author = {van der M{\\"u}ller, Jr., Al and {CERN} and others}, pages = {1--10}, year = {2001a}}
    @proceedings{p, title = {{P}roc}, booktitle = {{P}roc}, editor = {E}, doi = { 10.1/a_b }}
    @glossdef{g, year = {c. 2001}}`
  const [item, , plain] = store.itemsOf(store.openText(text, '').documentId)
  expect(toCslItem(item!)).toEqual({
    id: 'c',
    type: 'paper-conference',
    title: 'Proc',
    'container-title': 'Proc',
    page: '1–10',
    DOI: '10.1/a_b',
    author: [
      { family: 'Müller', given: 'Al', 'non-dropping-particle': 'van der', suffix: 'Jr.' },
      { family: 'CERN' },
      { literal: 'others' },
    ],
    issued: { 'date-parts': [[2001]] },
  })
  expect(toCslItem(plain!)).toEqual({ id: 'g', type: 'document' })
})
