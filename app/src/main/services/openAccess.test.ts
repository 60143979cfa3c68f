/*
 * Checks how a work is matched with candidate records and which DOIs are asked for a PDF on the
 * way, with no network. The helper gives locateOa two scripted look-ups: one answers the
 * candidates of the row, the other notes the DOI and finds a PDF only if it is listed. A row
 * states the status and the DOIs asked, so a look-up too many fails it just as a wrong status
 * does.
 */
import { expect, test } from 'vitest'
import { firstAuthorSurname, locateOa, type OaCandidate } from './openAccess.ts'

const TITLE = 'Scaling limits of loop-erased random walks'
const known = (changes: Partial<OaCandidate> = {}): OaCandidate => ({
  doi: '10.1/x',
  title: TITLE,
  year: 2000,
  authors: ['Oded Schramm'],
  ...changes,
})

/** Looks up a work of Schramm's of 2000, where the service knows the candidates, and PDFs of the DOIs given. */
async function locate(candidates: OaCandidate[], pdfs: string[], work = {}) {
  const asked: string[] = []
  const outcome = await locateOa(
    { doi: '', title: TITLE, year: '2000', authorLast: 'Schramm', ...work },
    {
      oaPdfForDoi: async doi => {
        asked.push(doi)
        return pdfs.includes(doi) ? { pdfUrl: `https://x.org/${doi}` } : undefined
      },
      resolveByTitle: async () => candidates,
    },
  )
  // The order of asking is kept: “a b” means that a came first.
  return { ...outcome, asked: asked.join(' ') }
}

// “Random walks” shares 2 of the 4 words of “Random walks on graphs”: 0.5 passes the 0.45 for
// showing but not the 0.7 for attaching, and coverage counts only from three words on. Where the
// best match decides alone, both records score 1, as the longer title covers the wanted one too;
// the stable sort keeps the record of 1980 first, and its year rules it out.
test.each([
  ['a DOI is asked alone', [known()], [], { doi: '10.1/own' }, 'none', '10.1/own'],
  ['the work itself', [known()], ['10.1/x'], {}, 'attach', '10.1/x'],
  [
    'the same in TeX',
    [known()],
    ['10.1/x'],
    { title: `{Scaling} limits of \\emph{loop-erased} random walks $x$` },
    'attach',
    '10.1/x',
  ],
  ['one year away', [known({ year: 2001 })], ['10.1/x'], {}, 'attach', '10.1/x'],
  ['two years away', [known({ year: 2002 })], ['10.1/x'], {}, 'none', ''],
  ['somebody else’s', [known({ authors: ['Greg Lawler'] })], ['10.1/x'], {}, 'candidate', '10.1/x'],
  [
    'a short title inside another',
    [known({ title: 'Random walks on graphs' })],
    ['10.1/x'],
    { title: 'Random walks' },
    'candidate',
    '10.1/x',
  ],
  [
    'the best match decides alone',
    [known({ year: 1980 }), known({ doi: '10.1/y', title: `${TITLE} revisited` })],
    ['10.1/y'],
    {},
    'none',
    '',
  ],
  ['without a DOI none counts', [{ title: TITLE, authors: [] }], [], {}, 'none', ''],
  ['two are asked at most', ['a', 'b', 'c'].map(doi => known({ doi })), ['c'], {}, 'none', 'a b'],
  [
    'a title in another script matches nothing',
    [known({ title: '' })],
    ['10.1/x'],
    { title: 'Случайные блуждания' },
    'none',
    '',
  ],
])('%s', async (_, candidates, pdfs, work, status, asked) => {
  expect(await locate(candidates, pdfs, work)).toMatchObject({ status, asked })
})

test.each([
  ['Schramm, Oded and Lawler, Greg', 'Schramm'],
  ['Oded Schramm AND Greg Lawler', 'Schramm'],
  ['', ''],
])('the first author of “%s”', (authors, surname) => expect(firstAuthorSurname(authors)).toBe(surname))
