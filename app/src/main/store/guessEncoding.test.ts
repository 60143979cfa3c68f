/*
 * Encodes known texts with `iconv-lite` and checks which encoding `guessEncoding` names for the
 * bytes, or that it names none when two readings are too close.
 */
import iconv from 'iconv-lite'
import { expect, test } from 'vitest'
import { guessEncoding } from './guessEncoding.ts'

/**
 * Pure ASCII, so it adds no words to the evidence: the guess must rest on the one title between
 * the two copies.
 */
const ENGLISH = `@article{smith, author = {Smith, John and Miller, Anne}, title = {The structure of science},
  journal = {Journal of Applied Physics}, publisher = {Cambridge University Press}}\n`

// Curly quotes and dashes decide between close relatives: in Turkish they are bytes from 0x80 to
// 0x9f, which turns `latin5` into `windows1254`.
test.each<[string, ...encodings: string[]]>([
  ['Współczesna myśl, Stanisław Leśniewski', 'windows1250', 'latin2'],
  ['Jiří Matoušek, Dějiny české literatury, Růžička', 'windows1250', 'latin2'],
  ['Чебышёв, Теория вероятностей. — М.: «Наука»', 'windows1251', 'koi8r'],
  ['Καραθεοδωρή, Εισαγωγή στη θεωρία', 'greek'],
  ['Άγγελος, Αθήνα', 'greek', 'windows1253'],
  ['Μανώλης, Όμηρος', 'greek'],
  ['Şevket Yıldız, Türkiye üzerine düşünceler', 'latin5'],
  ['Yıldız, Aydın – “İstanbul”', 'windows1254'],
  ['李建国, 自然语言处理综述', 'gb18030'],
  ['王小明, 經濟發展與社會變遷', 'big5'],
  ['山田太郎, 日本語の研究とデータベース', 'shiftjis', 'eucjp'],
  ['김철수, 자연어 처리 입문', 'euckr'],
  ['李建国', 'gb18030'],
  ['김철수', 'euckr'],
  ['Petrović, Šimić, García, Müller, Łukasiewicz, Dvořák, Björk', 'windows1250', 'latin2'],
  ['Erdoğan, García, Müller, Jørgensen, Işık, François', 'latin5'],
  ['Novotný, García, Jørgensen, Guðmundsson, Genève, Simões, Žižek', 'windows1252'],
  ['Thérèse Lefèvre, L’économie française à Genève', 'windows1252', 'macroman'],
  ['Història de la llengua catalana, edició crítica', 'windows1252', 'macroman'],
  ['Müller, Über die Größe', 'windows1252', 'macroman'],
  ['Søren Jørgensen, Ørsted, Åse', 'windows1252', 'macroman'],
  ['García Núñez', 'windows1252', 'macroman'],
  ['“Don’t” – 25 °C', 'windows1252'],
])('recognises %s among English text', (text, ...encodings) => {
  for (const encoding of encodings) {
    const bytes = iconv.encode(`${ENGLISH}@book{other, title = {${text}}}\n${ENGLISH}`, encoding)
    expect(guessEncoding(bytes)).toBe(encoding)
  }
})

test.each(['Genève', 'Pérez', 'Élie', 'Muñoz', 'Jørgensen', 'João', 'naïve', 'Alzheimer’s', 'structure–function'])(
  'needs no other word than %s',
  word => {
    expect(guessEncoding(iconv.encode(word, 'windows1252'))).toBe('windows1252')
  },
)

test('is unsure of words that two encodings can hold', () => {
  // The last byte is ù in Western and ů in Central European text. These score 0.15 and 0.27, and a
  // lead of 0.12 is below the 0.15 required.
  expect(guessEncoding(iconv.encode('più', 'windows1252'))).toBeUndefined()
  expect(guessEncoding(iconv.encode('Čech', 'windows1250'))).toBeUndefined()
  expect(guessEncoding(iconv.encode('sõnaraamat, õpetaja, mõõtmine, öö', 'windows1252'))).toBeUndefined()
})

test('takes a lone symbol for no Chinese', () => {
  // Mac OS writes the degree sign as 0xA1, which together with `C` forms a valid Big5 pair.
  expect(guessEncoding(iconv.encode('25 °C', 'macroman'))).not.toBe('big5')
})
