// Catalog texts with marks in them, as hints have.

/** Bold, emphasis and code runs in catalog texts: `**bold**`, `*emphasis*`, and code between backquotes. */
const RUN = /\*\*[^*]+\*\*|\*[^*]+\*|`[^`]+`/g

/** The text's runs and the plain pieces between them, each with the element that shows it. */
function markupRuns(text: string): { text: string; as: 'b' | 'em' | 'code' | null }[] {
  const runs: { text: string; as: 'b' | 'em' | 'code' | null }[] = []
  let end = 0
  const plain = (to: number) => {
    if (to > end) runs.push({ text: text.slice(end, to), as: null })
  }
  for (const { 0: run, index } of text.matchAll(RUN)) {
    plain(index)
    const mark = run.startsWith('**') ? 2 : 1
    runs.push({ text: run.slice(mark, -mark), as: run[0] === '`' ? 'code' : mark === 2 ? 'b' : 'em' })
    end = index + run.length
  }
  plain(text.length)
  return runs
}

/** Draws the text with its bold, emphasised and code runs. */
export const Rich = ({ text }: { text: string }) =>
  markupRuns(text).map(({ text: run, as: Tag }, index) => (Tag ? <Tag key={index}>{run}</Tag> : run))
