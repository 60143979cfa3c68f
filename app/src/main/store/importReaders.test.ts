/*
 * Feeds small RIS and EndNote texts to the two exported parsers and compares whole records, so a
 * field that turns up unasked fails a test as much as a missing one. The texts pack many odd cases
 * into few lines. Later tests vary one tag at a time, to show how type, dates and article numbers
 * decide which field a value lands in.
 */
import { expect, test } from 'vitest'
import { parseEndnote, parseRis } from './importReaders.ts'

test('RIS', () => {
  // The first TI is dropped because no TY has opened a record yet. "TI - in a line that is none"
  // has one blank too few: it must start a nameless value, or it would be appended to the title as
  // a further line.
  const text = `TI  - before any record
TY  - JOUR
TI  - Copied\u2028title
that goes on
TI - in a line that is none
AU  - Doe, A.
A1  - Food and Agriculture Organization
T2  - Things
PY  - 2019/05/01/
Y1  - 27-30 June 2019
SP  - 12
EP  - 19
KW  - x
y
KW  - z
DO  - https://doi.org/10.1002/(SICI)1%3C2
AB  - first line

second line
ER  - 
TY  - CHAP\r
TI  - <i>E. coli</i> in CO<sub>2</sub>, p<0.1\r
T2  - Book\r
PY  - May 2019\r
EP  - 19\r
TY  - NEW
`
  // Y1 doesn't start with four digits, so the year comes from PY. In the second record no date
  // does, so "May 2019" stays whole, and an EP without SP gives no Pages.
  expect(parseRis(text)).toEqual([
    {
      entryType: 'article',
      fields: {
        Title: 'Copied\u2028title that goes on',
        Author: 'Doe, A. and {Food and Agriculture Organization}',
        Journal: 'Things',
        Year: '2019',
        Pages: '12--19',
        Keywords: 'x, y, z',
        Doi: '10.1002/(SICI)1<2',
        Abstract: 'first line\n\nsecond line',
      },
    },
    {
      entryType: 'incollection',
      fields: { Title: '\\emph{E. coli} in CO$_{2}$, p<0.1', Booktitle: 'Book', Year: 'May 2019' },
    },
    { entryType: 'misc', fields: {} },
  ])
})

test('EndNote tagged: records end at blank lines too, empty ones are dropped', () => {
  // The blank line after "d" closes the first record, so %T opens one without a %0 and gets the
  // type misc.
  const text = `%0 Journal Article
%A Doe, A. and Roe, B.
%D May 1999-2001
%P 12 – 19
%R doi: 10.1/x
%@ 1234-567X
%K a; b, c
d

%T Alone
and long

%0 Book
`
  expect(parseEndnote(text)).toEqual([
    {
      entryType: 'article',
      fields: {
        Author: 'Doe, A. and Roe, B.',
        Year: '2001',
        Pages: '12--19',
        Doi: '10.1/x',
        Issn: '1234-567X',
        Keywords: 'a, b, c, d',
      },
    },
    { entryType: 'misc', fields: { Title: 'Alone and long' } },
  ])
})

test('EndNote XML: text in styles, leading zeros, entities; what is broken is refused', () => {
  const text = `<?xml version="1.0"?><xml><records><record>
<ref-type name="Book">6</ref-type>
<contributors><authors><author><style face="x">Doe, A.</style></author><author>Roe, B.</author></authors></contributors>
<titles><title><style>A </style><style>&amp; B</style></title><secondary-title>Series</secondary-title></titles>
<isbn>0123456789</isbn><dates><year>2001</year></dates></record><record/></records></xml>`
  // An empty XML record is kept, unlike an empty tagged one.
  expect(parseEndnote(text)).toEqual([
    {
      entryType: 'book',
      fields: { Author: 'Doe, A. and Roe, B.', Title: 'A & B', Series: 'Series', Year: '2001', Isbn: '0123456789' },
    },
    { entryType: 'misc', fields: {} },
  ])
  expect(() => parseEndnote('<xml><records></xml>')).toThrow('line 1')
})

test('what stands where BibTeX looks for it depends on the type', () => {
  const ris = (type: string) => {
    const [record] = parseRis(`TY  - ${type}\nBT  - Book\nPB  - Who\nT3  - Row`)
    return record!.fields
  }
  expect(ris('CHAP')).toEqual({ Booktitle: 'Book', Publisher: 'Who', Series: 'Row' })
  expect(ris('BOOK')).toEqual({ Title: 'Book', Publisher: 'Who', Series: 'Row' })
  expect(ris('THES')).toMatchObject({ School: 'Who' })
  expect(ris('RPRT')).toMatchObject({ Institution: 'Who' })
  expect(parseRis('TY  - BOOK\nTI  - Own\nBT  - Book')[0]!.fields).toEqual({ Title: 'Own' })
  expect(parseEndnote('%0 Thesis\n%I Who')[0]!.fields).toEqual({ School: 'Who' })
})

test.each([
  ['NEWS', '1912/04/16/', 'April 16'],
  ['NEWS', '1912 Apr 16', 'April 16'],
  ['NEWS', '1912-04-06', 'April 6'],
  ['NEWS', '16 April 1912', '16 April'],
  ['NEWS', '1912, April 16', 'April 16'],
  ['MGZN', '1912///Spring', 'Spring'],
  ['MGZN', '1912 Apr-May', 'Apr-May'],
  ['PCOMM', '1912/04//', 'April'],
  ['NEWS', '1912///', undefined],
  ['JOUR', '1912/04/16/', undefined],
])('%s of %s has the month %s', (type, date, month) => {
  const monthIn = (ris: string) => parseRis(`TY  - ${type}\n${ris}`)[0]!.fields.Month
  // The date must give the same month from DA beside a bare year as from PY alone.
  expect([monthIn(`DA  - ${date}\nPY  - 1912`), monthIn(`PY  - ${date}`)]).toEqual([month, month])
  expect(parseRis(`TY  - ${type}\nDA  - ${date}`)[0]!.fields.Year).toBe('1912')
})

test('an article is found by its number when it has no pages, or only counts its own', () => {
  const fields = (ris: string) => parseRis(ris)[0]!.fields
  // A lone number fills Pages. It becomes Eid beside 1--9, since such ranges start anew in every
  // paper, but is dropped beside 15--19, which already tells the place.
  expect(fields('TY  - JOUR\nC7  - e12\nDA  - 2019/05/01')).toEqual({ Pages: 'e12', Year: '2019' })
  expect(fields('TY  - JOUR\nC7  - e12\nSP  - 1\nEP  - 9')).toEqual({ Eid: 'e12', Pages: '1--9' })
  expect(fields('TY  - JOUR\nC7  - 9298765\nSP  - 15\nEP  - 19')).toEqual({ Pages: '15--19' })
  expect(fields('TY  - JOUR\nC7  - e12\nSP  - e12')).toEqual({ Pages: 'e12' })
  expect(fields('TY  - JOUR\nC7  - 41\nSP  - 20')).toEqual({ Eid: '41', Pages: '20' })
  expect(fields('TY  - CHAP\nC7  - e12')).toEqual({})
})

test('blanks and slashes without end do not hold a record up', { timeout: 5000 }, () => {
  // NEWS matters here, as only dated types have their dates searched for a month. Patterns that
  // tried again from every blank or slash would need time growing with the square of 200,000.
  const [record] = parseRis(`TY  - NEWS\nTI  - A${' '.repeat(200_000)}B\nDA  - ${'/'.repeat(200_000)}`)
  expect(record!.fields.Title).toHaveLength(200_002)
})
