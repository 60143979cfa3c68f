import { expect, test } from 'vitest'
import { changeLinkedFiles, linkedFiles } from './linkedFiles.ts'

test.each([
  [':papers/y.pdf:PDF', ['papers/y.pdf']],
  [
    'Full Text PDF:/home/a/x.pdf:application/pdf;Snapshot:/home/a/x.html:text/html',
    ['/home/a/x.pdf', '/home/a/x.html'],
  ],
  [String.raw`A\: b\; c:C\:\\papers\\x\;1.pdf:PDF;`, [String.raw`C:\papers\x;1.pdf`]],
  [':a.pdf:;:b.docx:Word 2007+', ['a.pdf', 'b.docx']],
  ['::PDF', []],
  [String.raw`:C$\backslash$:/Users/a.pdf:pdf`, ['C:/Users/a.pdf']],
  ['/x/a.pdf;/x/s.html', ['/x/a.pdf', '/x/s.html']],
  [String.raw`C:\x;1.pdf; D:/y.pdf;file:///z.pdf`, [String.raw`C:\x;1.pdf`, 'D:/y.pdf', 'file:///z.pdf']],
  ...[
    String.raw`C:\x.pdf`,
    '/home/a/x; y.pdf',
    '/home/a/1: 2: 3',
    'file:///C:/x.pdf',
    'file://localhost/a:b:c',
    'http://x:80/a',
    'x: a: b.pdf',
  ].map((path): [string, string[]] => [path, [path]]),
  [' ', []],
])('%s', (value, paths) => expect(linkedFiles(value)).toEqual(paths))

test('a new path is written in the form of the old one', () => {
  const change = (path: string) => (path.endsWith('.pdf') ? String.raw`D:\new;1.pdf` : undefined)
  expect(changeLinkedFiles(String.raw`A\:b:x.pdf:PDF;Snapshot:y.html:text/html`, change)).toBe(
    String.raw`A\:b:D\:\\new\;1.pdf:PDF;Snapshot:y.html:text/html`,
  )
  expect(changeLinkedFiles('/x.pdf;/y.html', change)).toBe(String.raw`D:\new;1.pdf;/y.html`)
  expect(changeLinkedFiles(' x.pdf ', change)).toBe(String.raw`D:\new;1.pdf`)
  expect(changeLinkedFiles(' y.html ', change)).toBe(' y.html ')
})
