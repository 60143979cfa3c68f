// Where users write a script and run it on the window's library. What a script changes stays when the console closes.

import { useEffect, useRef, useState } from 'react'
import type { ScriptRunReply } from '#core/shared/contract.ts'
import { CodeEditor } from '../parts/lazyEditor.tsx'
import { Modal } from '../parts/Modal.tsx'
import { oneClick } from '../parts/oneClick.ts'
import { useStore, useT } from '../state/store.ts'
import type { DialogProps } from './index.tsx'

const STARTER = `// JavaScript. The quireworks object is global.
const doc = quireworks.activeDocument
console.log(doc.count() + ' entries')

// Change a field of every entry; one Undo reverts the whole run:
// for (const entry of doc.entries())
//   entry.setField('Keywords', entry.field('Keywords').toUpperCase())

return doc.entries().slice(0, 5).map(entry => entry.citeKey)
`

export function ScriptConsole({ onClose }: DialogProps) {
  const t = useT()
  const hasDocument = useStore(state => state.documentId !== undefined)
  const runScript = useStore(state => state.runScript)
  const [code, setCode] = useState(STARTER)
  const [running, setRunning] = useState(false)
  const [last, setLast] = useState<Partial<ScriptRunReply>>()
  const output = useRef<HTMLDivElement>(null)

  // A result or an error stands last.
  useEffect(() => {
    if (last) output.current!.lastElementChild!.scrollIntoView({ block: 'nearest' })
  }, [last])

  async function run() {
    if (!hasDocument || running) return
    setRunning(true)
    setLast(await runScript(code))
    setRunning(false)
  }

  return (
    <Modal wide title={t('scripting.title')} onClose={onClose}>
      <p className="tq-hint">{t('scripting.hint')}</p>
      <div
        onKeyDownCapture={event => {
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
          event.preventDefault()
          event.stopPropagation() // the editor would begin a new line
          if (!event.repeat) void run()
        }}
      >
        <CodeEditor
          label={t('scripting.code')}
          value={code}
          onChange={setCode}
          language="javascript"
          minHeight="220px"
          autoFocus
        />
      </div>
      <div className="tq-script__run">
        <span className="tq-hint">{t('scripting.runHint')}</span>
        <button className="tq-btn tq-btn--primary" disabled={!hasDocument || running} onClick={oneClick(run)}>
          {t(running ? 'scripting.running' : 'scripting.run')}
        </button>
      </div>
      <div className="tq-output" role="log" aria-label={t('scripting.output')} ref={output}>
        {last ? <Output {...last} /> : <span className="tq-hint">{t('scripting.outputEmpty')}</span>}
      </div>
    </Modal>
  )
}

function Output({ output = [], result, error, errorLine: line }: Partial<ScriptRunReply>) {
  const t = useT()
  if (!output.length && result === undefined && error === undefined)
    return <span className="tq-hint">{t('scripting.ranNoOutput')}</span>
  return (
    <>
      {output.length > 0 && <Lines text={output.join('\n')} />}
      {result !== undefined && <Lines text={`⇒ ${result}`} />}
      {error !== undefined && (
        <div className="tq-error">{line === undefined ? error : t('scripting.errorAt', { line, error })}</div>
      )}
    </>
  )
}

const BLOCK_LENGTH = 10_000
/** A line that is longer still is broken: as a whole it would hold the window for many seconds. */
const LONGEST_BLOCK = 1_000_000

/** A script may print a million lines, or long ones: they are drawn in blocks, and those out of sight not at all. */
function Lines({ text }: { text: string }) {
  const blocks: string[] = []
  for (let start = 0; start <= text.length;) {
    const lineEnd = text.indexOf('\n', start + BLOCK_LENGTH)
    const end = Math.min(lineEnd < 0 ? text.length : lineEnd, start + LONGEST_BLOCK)
    blocks.push(text.slice(start, end))
    start = text[end] === '\n' || end === text.length ? end + 1 : end
  }
  return (
    <div>
      {blocks.map((block, index) => (
        <div key={index} className="tq-output__block">
          {block}
        </div>
      ))}
    </div>
  )
}
