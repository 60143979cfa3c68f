/*
 * Checks how an entry's notes go from cite keys to finished citations. A real store holds an entry
 * citing two works, show reads its notes as plain text, and withCitations repeats show until
 * nothing is missing.
 */
import { expect, test } from 'vitest'
import { DEFAULT_SETTINGS } from '#core/shared/settings.ts'
import { addStyle } from '../render/cslProcessor.ts'
import { DocumentStore } from '../store/documentStore.ts'
import { withCitations } from './citation.ts'

/** An entry whose notes cite two works. */
function open(settings = DEFAULT_SETTINGS) {
  const store = new DocumentStore(() => settings)
  const { documentId } = store.openText(
    `@misc{n, annote = {\\citep{z}, \\citet{a}, \\nocite{z}[[a]]

@references}}
    @book{z, author = {Doe, Ann}, title = {Zebras}, year = 2020}
    @book{a, author = {Doe, Ann}, title = {Apes}, year = 2020}`,
    '',
  )
  const [itemId, , apes] = store.itemsOf(documentId).map(({ id }) => id)
  const show = () => {
    const { notesHtml, lacksCitations = false } = store.getItemDetail({ documentId, itemId: itemId! })
    return [
      lacksCitations,
      notesHtml
        .replace(/<[^>]*>/g, '')
        .replace(/\s+/g, ' ')
        .trim(),
    ]
  }
  const setYear = (value: string) =>
    store.applyEdit({ documentId, command: { kind: 'setField', itemId: apes!, field: 'Year', value } })
  return { show, setYear }
}

test('notes have cite keys until their citations are made, and never those of what has changed', async () => {
  const { show, setYear } = open()
  expect(show()).toEqual([true, 'z, a, a'])
  // Both works are by Doe in 2020, so letters in the order of titles tell them apart: Apes gets
  // 2020a, Zebras 2020b.
  const cited = [false, '(Doe, 2020b), Doe (2020a), a Doe, A. (2020a). Apes. Doe, A. (2020b). Zebras.']
  expect(await withCitations(show)).toEqual(cited)
  expect(show()).toEqual(cited)

  setYear('2021')
  expect(show()).toEqual([true, 'z, a, a'])
  // This runs up to its first wait at once, so it asks with 2021 before the next line sets 2022.
  // Only a second round can give the expected 2022.
  const late = withCitations(show)
  setYear('2022')
  expect(await late).toEqual([false, '(Doe, 2020), Doe (2022), a Doe, A. (2020). Zebras. Doe, A. (2022). Apes.'])
})

test('notes are shown in a style that fails, with cite keys', async () => {
  addStyle('broken', '<style')
  const { show } = open({ ...DEFAULT_SETTINGS, inlineCiteStyle: 'broken' })
  // The keys are stored in place of the citations that failed, so nothing counts as missing and
  // the loop ends.
  expect(await withCitations(show)).toEqual([false, 'z, a, a'])
})
