// The box for keywords: chips, and a place between them where one types.

import { useLayoutEffect, useRef, type KeyboardEvent, type MouseEvent } from 'react'
import { splitList } from '#core/model/lists.ts'
import { isAsked, useDraft } from '../parts/draft.ts'
import { Icon } from '../parts/icons.tsx'
import { oneClick } from '../parts/oneClick.ts'
import { useT } from '../state/store.ts'

/** Chips with a text input between them: the keywords before and after the place where one types. */
interface Tokens {
  before: string[]
  draft: string
  after: string[]
}

const listOf = ({ before, draft, after }: Tokens): string[] => [
  ...before,
  ...(draft.trim() ? [draft.trim()] : []),
  ...after,
]

/** Splits what was typed into keywords, leaving out those that are there already. */
export function settled({ before, draft, after }: Tokens): Tokens {
  const taken = new Set([...before, ...after].map(token => token.toLowerCase()))
  const added = splitList(draft).filter(token => {
    const fresh = !taken.has(token.toLowerCase())
    taken.add(token.toLowerCase())
    return fresh
  })
  return { before: [...before, ...added], draft: '', after }
}

/** What a key does, with where the caret goes; nothing when the key belongs to the text. */
export function tokenKey(
  state: Tokens,
  key: string,
  caret: { atStart: boolean; atEnd: boolean },
): { state: Tokens; caret?: 'start' | 'end' } | undefined {
  const { before, draft, after } = state
  const blank = !draft.trim()
  if (key === ',' || key === 'Enter') return { state: settled(state) }
  if (key === 'ArrowLeft' && caret.atStart && (before.length || !blank)) {
    const parts = settled(state).before.slice(before.length)
    return {
      state: { before: before.slice(0, -1), draft: before.at(-1) ?? '', after: [...parts, ...after] },
      caret: 'end',
    }
  }
  if (key === 'ArrowRight' && caret.atEnd && (after.length || !blank)) {
    const next = settled(state)
    const [draft = '', ...rest] = after
    return { state: { ...next, draft, after: rest }, caret: 'start' }
  }
  if (key === 'Backspace' && !draft && before.length) return { state: { ...state, before: before.slice(0, -1) } }
  if (key === 'Delete' && !draft && after.length) return { state: { ...state, after: after.slice(1) } }
  return undefined
}

const chipsOf = (stored: string): Tokens => ({ before: splitList(stored), draft: '', after: [] })

export function TokenInput({
  stored,
  save,
}: {
  stored: string
  /** Gets the keywords joined by commas. */
  save: (text: string) => Promise<void>
}) {
  const t = useT()
  const placeholder = t('detail.addKeyword')
  const input = useRef<HTMLInputElement>(null)
  const { value: state, type, commit } = useDraft(stored, save, chipsOf)
  const caret = useRef<'start' | 'end'>(undefined)

  useLayoutEffect(() => {
    if (!caret.current) return
    const at = caret.current === 'start' ? 0 : input.current!.value.length
    input.current!.setSelectionRange(at, at)
    caret.current = undefined
  })

  const textOf = (tokens: Tokens) => listOf(tokens).join(', ')
  // Who only passes by leaves the text as the file has it, whatever parts its keywords.
  const report = (next: Tokens, shown = next) =>
    commit(shown, textOf(next) === textOf(chipsOf(stored)) ? stored : textOf(next))

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing) return
    const { selectionStart, selectionEnd, value } = event.currentTarget
    const collapsed = selectionStart === selectionEnd
    const place = { atStart: collapsed && selectionStart === 0, atEnd: collapsed && selectionEnd === value.length }
    const result = tokenKey(state, event.key, place)
    if (!result) return
    event.preventDefault()
    event.stopPropagation()
    caret.current = result.caret
    // Without keywords the field would leave the window under the user's hands: that is sent when one goes on.
    if (textOf(result.state)) report(result.state)
    else type(result.state)
  }

  const onBackground = (event: MouseEvent) => {
    if (event.target !== event.currentTarget) return
    event.preventDefault()
    if (state.after.length) report({ ...state, before: [...state.before, ...state.after], after: [] })
    input.current!.focus()
  }

  const chips = (side: 'before' | 'after') =>
    state[side].map((keyword, index) => (
      <span key={`${side} ${index}`} className="tq-token" style={{ ['--kw-h' as string]: keywordHue(keyword) }}>
        {keyword}
        <button
          className="tq-token__del"
          tabIndex={-1} // as on a row's own; Backspace and Delete do the same
          aria-label={t('detail.removeKeyword', { keyword })}
          onMouseDown={event => event.preventDefault()}
          onClick={oneClick(() => report({ ...state, [side]: state[side].filter((_, i) => i !== index) }))}
        >
          <Icon name="close" />
        </button>
      </span>
    ))

  return (
    <div className="tq-input tq-tokens" onMouseDown={onBackground}>
      {chips('before')}
      <input
        key="draft"
        ref={input}
        aria-label={placeholder}
        placeholder={state.before.length + state.after.length ? undefined : placeholder}
        value={state.draft}
        onChange={event => type({ ...state, draft: event.target.value })}
        onKeyDown={onKeyDown}
        onBlur={() => report(settled(state), isAsked() ? state : undefined)}
      />
      {chips('after')}
    </div>
  )
}

/** The same keyword always has the same colour. */
function keywordHue(keyword: string): number {
  let hash = 0
  for (let i = 0; i < keyword.length; i++) hash = (Math.imul(hash, 31) + keyword.charCodeAt(i)) >>> 0
  return hash % 360
}
