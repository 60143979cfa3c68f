// How long a text is that lz-string has packed as base64, told without unpacking it: a few kilobytes can stand for more
// text than there is memory. The packed text is a list of numbers, each of which stands for a word of a dictionary that
// grows as it is read: a new word is the last one with one character more.

const DIGITS = new Map(
  Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/', (digit, value) => [
    digit.charCodeAt(0),
    value,
  ]),
)

/** Numbers that stand for no word: a character of 8 or 16 bits follows, or the text ends. */
const [SHORT, LONG, END] = [0, 1, 2]

/** Counts no further than `limit`, and no further than the text makes sense. */
export function unpackedLength(packed: string, limit: number): number {
  let place = 0
  let digit = 0
  let left = 0
  const readNumber = (bits: number): number => {
    let number = 0
    for (let bit = 0; bit < bits; bit++) {
      if (!left) {
        digit = DIGITS.get(packed.charCodeAt(place++)) ?? NaN
        if (Number.isNaN(digit)) return END
        left = 6
      }
      number |= ((digit >> --left) & 1) << bit
    }
    return number
  }

  /** The lengths of the words, by their numbers. */
  const lengths = [0, 0, 0]
  let bits = 2
  let last = 0
  let length = 0
  while (length <= limit) {
    let number = readNumber(bits)
    if (number === END) break
    if (number === SHORT || number === LONG) {
      readNumber(number === SHORT ? 8 : 16)
      number = lengths.push(1) - 1
    }
    const word = lengths[number] ?? last + 1
    length += word
    if (last) lengths.push(last + 1)
    last = word
    bits = 32 - Math.clz32(lengths.length)
  }
  return length
}
