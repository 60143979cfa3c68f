/*
 * Checks the reader and writer of property lists against each other and against handmade XML, both
 * odd and malformed, and then the escaping of groups inside a comment.
 */
import { expect, it } from 'vitest'
import { parseGroup, parsePlist, plistInteger, type PlistValue, serializeGroup, serializePlist } from './plist.ts'

it('writes values with sorted keys and reads them back', () => {
  const value: PlistValue = [
    { b: '', a: 'x & <y> &amp;', '&': plistInteger('007') },
    { list: [], dict: {}, yes: true, no: false, whole: -12, half: 0.5 },
  ]
  const xml = serializePlist(value)
  expect(xml).toContain(`<plist version="1.0">
<array>
	<dict>
		<key>&amp;</key>
		<integer>007</integer>
		<key>a</key>
		<string>x &amp; &lt;y&gt; &amp;amp;</string>
		<key>b</key>
		<string></string>
	</dict>
	<dict>
		<key>dict</key>
		<dict/>
`)
  // Compared as text, since the values differ in form: the number -12 comes back as an integer
  // element that keeps its text.
  expect(serializePlist(parsePlist(xml))).toBe(xml)
})

it.each<[string, PlistValue]>([
  ['', []],
  ['<?xml?><!-- <string>no</string> --><plist><string> a </string></plist>', ' a '],
  ['<string>&quot;&apos;&#65;&#x42;&amp;lt;&nope;</string>', `"'AB&lt;&nope;`],
  ['<string>  </string>', ''],
  ['<array><real> 2.0 </real><date> 2020 </date><data> a\n b </data></array>', [2, '2020', 'ab']],
  ['<dict><key>a</key><true></true><key>a</key><false/></dict>', { a: false }],
  ['<dict><key>__proto__</key><string>a</string>', Object.fromEntries([['__proto__', 'a']])],
])('reads %s', (xml, value) => expect(parsePlist(xml)).toEqual(value))

// A missing closing tag alone is accepted, as in the last case above; here the value after the key
// is missing. The nested lists fail at level 501.
it.each([
  ['<dict><key>a</key>', 'Unexpected end of plist'],
  ['<array><b>a</b></array>', 'Unsupported plist element <b>'],
  ['<dict><string>a</string></dict>', 'Expected <key> in <dict>'],
  ['<array>'.repeat(2700), 'Too many levels in plist'],
])('refuses %s', (xml, message) => expect(() => parsePlist(xml)).toThrow(message))

it('writes groups whose names cannot break their comment', () => {
  // The name holds what would end the comment or begin an entry, and texts that look like escapes
  // already. As `%` is escaped too, `%7B` is written as `%257B` and comes back unchanged.
  const data = [{ 'group name': '}} @misc{x, 100% <b> %7B & %257B' }]
  const text = serializeGroup({ kind: 'url', data })
  expect(text).toMatch(/^\n\n@comment\{Tomarel URL Groups\{\n<\?xml [^{}@]*<\/plist>\n\}\}$/)
  expect(parseGroup('url', text.slice(text.indexOf('<'), -2))).toEqual({ kind: 'url', data })
})
