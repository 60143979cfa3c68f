// The conversation with the assistant, beside the table. What it shows goes when it is hidden; the assistant remembers the
// conversation until a new one is begun.

import { Fragment, useEffect, useId, useRef, useState, type ReactNode } from 'react'
import type { AgentKeyStatus } from '#core/shared/contract.ts'
import { FAILURES } from '#core/shared/failures.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { Icon } from '../parts/icons.tsx'
import { isEnter } from '../parts/isEnter.ts'
import { useStoreApi, useT } from '../state/store.ts'

interface Message {
  kind: 'user' | 'assistant' | 'error'
  text: string
  /** A line for each tool that the assistant has used. */
  toolLog?: string[]
}

/** The service refuses the stored key, or the keyring can't read it any more: it has to be typed again. */
const needsKey = (error: string) => ['HTTP 401:', FAILURES.noApiKey].some(start => error.startsWith(start))

/** The field for the key and that for messages take each other's place, and the keyboard with it. */
const isInUse = () => !!document.activeElement?.closest('.tq-assistant')

export function AssistantPanel({ closeButton }: { closeButton: ReactNode }) {
  const t = useT()
  const store = useStoreApi()
  const [key, setKey] = useState<Partial<AgentKeyStatus>>({})
  const [refusal, setRefusal] = useState<string>()
  const [messages, setMessages] = useState<Message[]>([])
  const [text, setText] = useState('')
  const [busy, setBusy] = useState(false)
  const list = useRef<HTMLDivElement>(null)

  useEffect(() => {
    globalThis.tomarel.agentKeyStatus().then(setKey, () => {}) // a message then says what is wrong
  }, [])
  useEffect(() => {
    list.current?.scrollTo(0, list.current.scrollHeight)
  }, [messages, busy])

  const add = (message: Message) => setMessages(before => [...before, message])

  async function send() {
    const message = text.trim()
    if (!message || busy) return
    setText('')
    add({ kind: 'user', text: message })
    setBusy(true)
    const { reply, toolLog, error } = await store.getState().agentSend(message)
    add({ kind: error ? 'error' : 'assistant', text: reply || error || t('assistant.noReply'), toolLog })
    setBusy(false)
    if (!error || !needsKey(error)) return
    setRefusal(error)
    setKey(before => ({ ...before, hasKey: false }))
  }

  function startAnew() {
    const { documentId } = store.getState()
    if (documentId) void globalThis.tomarel.agentReset({ documentId })
    setMessages([])
  }

  return (
    <section className="tq-assistant" role="complementary" aria-label={t('assistant.aria')}>
      <div className="tq-panebar">
        <Icon name="assistant" />
        <span className="tq-cut">{t('assistant.titleBar')}</span>
        <span className="tq-gap" />
        {key.hasKey && (
          <button
            className="tq-btn tq-btn--quiet tq-btn--small"
            title={t('assistant.newChatTitle')}
            onClick={startAnew}
          >
            {t('assistant.newChat')}
          </button>
        )}
        {closeButton}
      </div>
      {key.hasKey === false ? (
        <KeySetup canSave={key.encryptionAvailable !== false} refusal={refusal} onSaved={setKey} />
      ) : (
        <>
          <div ref={list} className="tq-assistant__list" role="log">
            {!messages.length && <p className="tq-hint">{t('assistant.hint')}</p>}
            {messages.map(({ kind, text, toolLog }, index) => (
              <div key={index} className={`tq-msg tq-msg--${kind}`}>
                {!!toolLog?.length && <ToolLog lines={toolLog} />}
                {text}
              </div>
            ))}
            {busy && <div className="tq-msg tq-msg--busy">{t('assistant.thinking')}</div>}
          </div>
          <div className="tq-assistant__compose">
            <textarea
              className="tq-input"
              rows={2}
              autoFocus={isInUse()}
              placeholder={t('assistant.composePlaceholder')}
              aria-label={t('assistant.composePlaceholder')}
              value={text}
              onChange={event => setText(event.target.value)}
              onKeyDown={event => {
                // While a Japanese or Chinese word is composed, Enter picks it.
                if (!isEnter(event) || event.shiftKey) return
                event.preventDefault()
                void send()
              }}
            />
            <button className="tq-btn tq-btn--primary" disabled={busy || !text.trim()} onClick={() => void send()}>
              {t('assistant.send')}
            </button>
          </div>
        </>
      )}
    </section>
  )
}

const ToolLog = ({ lines }: { lines: string[] }) => (
  <code className="tq-msg__log">
    {lines.map((line, index) => (
      <Fragment key={index}>
        {index > 0 && '  '}
        <span>{line}</span>
      </Fragment>
    ))}
  </code>
)

function KeySetup({
  canSave,
  refusal,
  onSaved,
}: {
  canSave: boolean
  /** Why the stored key is no use. */
  refusal: string | undefined
  onSaved: (status: AgentKeyStatus) => void
}) {
  const t = useT()
  const textId = useId()
  const [typed, setTyped] = useState('')
  const [failure, setFailure] = useState(refusal)
  const ready = canSave && typed.trim() !== ''

  async function save() {
    if (!ready) return
    try {
      onSaved(await globalThis.tomarel.agentSetKey({ key: typed.trim() }))
    } catch (error) {
      setFailure(messageOf(error))
    }
  }
  return (
    <div className="tq-assistant__key">
      <p id={textId}>{t('assistant.connectKey', { suffix: canSave ? '' : t('assistant.encryptionUnavailable') })}</p>
      <input
        className="tq-input"
        type="password"
        autoFocus={isInUse()}
        autoComplete="off"
        placeholder="sk-ant-…"
        aria-labelledby={textId}
        value={typed}
        onChange={event => setTyped(event.target.value)}
        onKeyDown={event => event.key === 'Enter' && void save()}
      />
      <button className="tq-btn tq-btn--primary" disabled={!ready} onClick={() => void save()}>
        {t('assistant.saveKey')}
      </button>
      {failure && (
        <p className="tq-msg tq-msg--error" role="alert">
          {failure}
        </p>
      )}
    </div>
  )
}
