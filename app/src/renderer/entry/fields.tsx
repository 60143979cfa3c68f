// The controls of the entry form, one for each kind of field. They show what the main process answered and send a change
// as one edit, so each is one undo step; a control that the user has not touched follows the stored value.

import {
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from 'react'
import { fieldKindOf } from '#core/model/fieldKind.ts'
import { isFieldName, typedFieldName } from '#core/model/fieldName.ts'
import { splitList } from '#core/model/lists.ts'
import type { FieldKind, FieldView } from '#core/shared/contract.ts'
import { IconButton } from '../parts/IconButton.tsx'
import { Icon } from '../parts/icons.tsx'
import { isEnter } from '../parts/isEnter.ts'
import { oneClick } from '../parts/oneClick.ts'
import { useStore, useT } from '../state/store.ts'
import { SuggestingBox } from './SuggestingBox.tsx'

/** Fields whose values are rarely used twice. */
const NO_AUTOCOMPLETE_FIELDS = new Set(
  'title subtitle abstract note annote doi url eprint pages isbn date-added date-modified'.split(' '),
)
const LONG_VALUE = 60
/** Fields with a box that grows, however short their text is. */
const GROWING = new Set(['title', 'author', 'booktitle'])

/** The kind of a field that the entry lacks; that of its own fields comes with them. */
export const fieldEditorKind = (name: string): FieldKind => fieldKindOf(name.trim())

export function triStateUi(stored: string): '' | '0' | '2' {
  const value = stored.trim().toLowerCase()
  if (['2', 'yes', 'on'].includes(value)) return '2'
  return ['0', 'no', 'off'].includes(value) ? '0' : ''
}

/** The same keyword always has the same colour. */
function keywordHue(keyword: string): number {
  let hash = 0
  for (let i = 0; i < keyword.length; i++) hash = (Math.imul(hash, 31) + keyword.charCodeAt(i)) >>> 0
  return hash % 360
}

/**
 * What a control shows of a stored text while the user works on it. A change made elsewhere replaces it, unless the user
 * has typed since the last commit. While a commit is under way, the control is ahead of the stored text and keeps its own.
 */
export function useDraft<T = string>(
  stored: string,
  save: (text: string) => Promise<void>,
  read: (stored: string) => T = text => text as T,
) {
  const [draft, setDraft] = useState({ value: read(stored), seen: stored, sent: stored, typed: false, saving: 0 })
  if (!draft.saving && draft.seen !== stored) {
    // What comes back as it was sent is shown already, with the place where the user types.
    const value = draft.typed || draft.sent === stored ? draft.value : read(stored)
    setDraft({ ...draft, value, seen: stored, sent: stored })
  }
  return {
    value: draft.value,
    type: (value: T) => setDraft(before => ({ ...before, value, typed: true })),
    /** Shows the value and sends its text, if that changes anything. */
    commit: (value: T, text: string) => {
      const changed = text !== (draft.saving ? draft.sent : stored)
      const under = Number(changed)
      setDraft(before => ({ ...before, value, typed: false, sent: text, saving: before.saving + under }))
      if (changed) void save(text).then(() => setDraft(before => ({ ...before, saving: before.saving - 1 })))
    },
  }
}

const REST_MS = 5000

/** Commits a text that rests while its box has the focus: a sudden end of the program would take all that is in it. */
export function useCommitAtRest(text: string, commit: (value: string, text: string) => void): void {
  const send = useEffectEvent(() => commit(text, text))
  useEffect(() => {
    if (!text.trim()) return // an emptied field would leave the window under the user's hands
    const timer = setTimeout(send, REST_MS)
    return () => clearTimeout(timer)
  }, [text])
}

/**
 * Ends the editing, which commits it; not at the Enter that picks a Japanese or Chinese word. In a box that holds several
 * lines, Shift+Enter begins one.
 */
export function leaveOnEnter(event: KeyboardEvent<HTMLInputElement | HTMLTextAreaElement>): void {
  const { shiftKey, currentTarget } = event
  if (!isEnter(event) || (shiftKey && currentTarget instanceof HTMLTextAreaElement)) return
  event.preventDefault()
  currentTarget.blur()
}

interface EditorProps {
  field: FieldView
  save: (value: string) => Promise<void>
}

export function FieldRow({
  itemId,
  field,
  template = false,
}: {
  itemId: string
  field: FieldView
  template?: boolean
}) {
  const t = useT()
  const edit = useStore(state => state.edit)
  const { name, isInherited, required } = field
  const save = (value: string) => edit({ kind: 'setField', itemId, field: name, value })
  return (
    <div className={`tq-field${template ? ' tq-field--template' : ''}`}>
      <label className="tq-field__name">
        {name}
        {isInherited && <span className="tq-field__badge"> {t('view.inherited')}</span>}
      </label>
      <div className="tq-field__editor">
        <FieldEditor key={`${itemId} ${name}`} field={field} save={save} />
        {!isInherited && !required && !template && (
          <IconButton
            icon="removeMinus"
            label={t('detail.removeField', { name })}
            className="tq-btn--quiet tq-field__del"
            tabIndex={-1} // whoever goes on by Tab would remove the field with the next key; emptying it does the same
            onClick={oneClick(() => edit({ kind: 'removeField', itemId, field: name }))}
          />
        )}
        {required && (
          <span className="tq-field__req" title={t('detail.requiredTitle')}>
            {t('detail.req')}
          </span>
        )}
      </div>
    </div>
  )
}

const EDITORS: Partial<Record<FieldKind, (props: EditorProps) => ReactNode>> = {
  rating: ({ field, save }) => <RatingStars value={field.rawValue} onChange={text => void save(text)} />,
  boolean: ({ field, save }) => (
    <input
      type="checkbox"
      aria-label={field.name}
      checked={['yes', 'true', '1', 'on'].includes(field.rawValue.trim().toLowerCase())}
      onChange={event => void save(event.target.checked ? 'Yes' : '')}
    />
  ),
  triState: TriStateSelect,
  keywords: KeywordTokens,
}

function FieldEditor(props: EditorProps) {
  const Editor = EDITORS[props.field.kind] ?? TextEditor
  return <Editor {...props} />
}

function TriStateSelect({ field, save }: EditorProps) {
  const t = useT()
  return (
    <select
      className="tq-input"
      aria-label={field.name}
      value={triStateUi(field.rawValue)}
      onChange={event => void save(event.target.value)}
    >
      <option value="">—</option>
      <option value="0">{t('detail.triStateNo')}</option>
      <option value="2">{t('detail.triStateYes')}</option>
    </select>
  )
}

function TextEditor({ field: { name, rawValue, kind }, save }: EditorProps) {
  const { value, type, commit } = useDraft(rawValue, save)
  useCommitAtRest(value, commit)
  const fieldSuggestions = useStore(state => state.fieldSuggestions)
  const [suggestions, setSuggestions] = useState<string[]>([])
  const listId = useId()
  const onBlur = () => commit(value, value)
  const key = name.toLowerCase()
  // A value with a line break needs a box that can hold one.
  const hasLines = rawValue.includes('\n')
  // Decided when the row appears: a box that changed once its text is committed would move away from under a click, or
  // from under the keys.
  const [isLong] = useState(GROWING.has(key) || key === 'abstract' || rawValue.length > LONG_VALUE || hasLines)
  const suggests = !NO_AUTOCOMPLETE_FIELDS.has(key)
  if (GROWING.has(key) && suggests)
    return (
      <SuggestingBox
        name={name}
        value={value}
        load={() => fieldSuggestions(name)}
        onType={type}
        onBlur={onBlur}
        onKeyDown={leaveOnEnter}
      />
    )
  if (isLong || hasLines)
    return (
      <textarea
        className="tq-input"
        rows={1}
        aria-label={name}
        // Without it each key would write the text into the page anew, and Ctrl+Z take back one letter at a time.
        defaultValue=""
        value={value}
        onChange={event => type(event.target.value)}
        onBlur={onBlur}
        onKeyDown={GROWING.has(key) || kind === 'url' ? leaveOnEnter : undefined}
      />
    )
  return (
    <>
      <input
        className="tq-input"
        aria-label={name}
        value={value}
        list={suggestions.length ? listId : undefined}
        onChange={event => type(event.target.value)}
        onFocus={() => {
          if (suggests && !suggestions.length) void fieldSuggestions(name).then(setSuggestions)
        }}
        onBlur={onBlur}
        onKeyDown={leaveOnEnter}
      />
      {suggestions.length > 0 && (
        <datalist id={listId}>
          {suggestions.map(text => (
            <option key={text} value={text} />
          ))}
        </datalist>
      )}
    </>
  )
}

function RatingStars({ value, onChange }: { value: string; onChange: (value: string) => void }) {
  const t = useT()
  const rating = Math.min(5, Number(/^\s*(\d+)/.exec(value)?.[1] ?? 0))
  return (
    <div className="tq-stars" role="radiogroup" aria-label={t('column.rating')}>
      {[1, 2, 3, 4, 5].map(star => (
        <button
          key={star}
          role="radio"
          aria-checked={star === rating}
          aria-label={t(star === 1 ? 'detail.starCount' : 'detail.starCountPlural', { count: star })}
          onClick={oneClick(() => onChange(star === rating ? '' : String(star)))}
        >
          <Icon name={star <= rating ? 'starOn' : 'starOff'} />
        </button>
      ))}
    </div>
  )
}

function KeywordTokens({ field: { rawValue }, save }: EditorProps) {
  const t = useT()
  return <TokenInput stored={rawValue} placeholder={t('detail.addKeyword')} save={save} />
}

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

function TokenInput({
  stored,
  placeholder,
  save,
}: {
  stored: string
  placeholder: string
  /** Gets the keywords joined by commas. */
  save: (text: string) => Promise<void>
}) {
  const t = useT()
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
  const report = (next: Tokens) => commit(next, textOf(next) === textOf(chipsOf(stored)) ? stored : textOf(next))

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
    report(result.state)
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
        onBlur={() => report(settled(state))}
      />
      {chips('after')}
    </div>
  )
}

/** One goes on with the text: the Tab key selects it, and the next letter would replace it. */
function goToEnd({ target }: FocusEvent): void {
  if (!target.matches('textarea, input:not([type=checkbox])')) return
  const box = target as HTMLInputElement
  box.setSelectionRange(box.value.length, box.value.length)
}

/**
 * Adds one field. It closes when the focus leaves it, and then sends what was entered, unless BibTeX refuses the name.
 * With the name of a field that the entry has, it edits that one.
 */
export function NewFieldRow({
  itemId,
  fields,
  onDone,
}: {
  itemId: string
  /** Those that the entry has. */
  fields: FieldView[]
  onDone: () => void
}) {
  const t = useT()
  const edit = useStore(state => state.edit)
  const [name, setName] = useState('')
  const [value, setValue] = useState('')
  // The focus may leave before the page has drawn what was entered last.
  const latest = useRef('')
  // Removing the focused input blurs it once more.
  const finished = useRef(false)
  const kind = fieldEditorKind(name)
  const field = typedFieldName(name)
  const there = fields.find(each => each.name.toLowerCase() === field.toLowerCase())
  const refused = field !== '' && !there && !isFieldName(field)

  const finish = (send: boolean) => {
    if (finished.current) return
    // Without a value there is nothing to add; sent, it would remove a field of this name.
    const adds = send && field !== '' && !there && latest.current !== ''
    if (adds) void edit({ kind: 'setField', itemId, field, value: latest.current })
    // The answer says what is wrong with the name, and the row stays for another one.
    if (adds && refused) return
    finished.current = true
    onDone()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    const { target } = event
    const takesEnter = target instanceof HTMLButtonElement || target instanceof HTMLTextAreaElement
    if (event.key === 'Enter' && !takesEnter) finish(true)
    if (event.key === 'Escape') finish(false)
  }
  const onBlur = (event: FocusEvent) => {
    if (event.currentTarget.contains(event.relatedTarget)) return
    // While the window rests, its focused control stays the active one: the user may be fetching the value.
    if (latest.current || document.activeElement !== event.target) finish(true)
  }
  const take = async (text: string) => {
    latest.current = text
    setValue(text)
  }
  const rename = (text: string) => {
    setName(text)
    // A tick box shows nothing of what was typed before.
    if (fieldEditorKind(text) === 'boolean') void take('')
  }

  return (
    <div className="tq-field tq-field--new" onBlur={onBlur} onKeyDown={onKeyDown}>
      <input
        className={`tq-input${refused ? ' tq-input--warn' : ''}`}
        autoFocus
        aria-invalid={refused}
        placeholder={t('detail.fieldNamePlaceholder')}
        aria-label={t('detail.fieldNamePlaceholder')}
        value={name}
        onChange={event => rename(event.target.value)}
      />
      <div className="tq-field__editor" onFocus={there && goToEnd}>
        {there ? (
          <FieldEditor
            key={there.name}
            field={there}
            save={async text => {
              if (!finished.current) await edit({ kind: 'setField', itemId, field: there.name, value: text })
            }}
          />
        ) : kind === 'keywords' ? (
          <TokenInput stored={value} placeholder={t('detail.addKeyword')} save={take} />
        ) : kind === 'boolean' ? (
          <input type="checkbox" aria-label={name} onChange={event => void take(event.target.checked ? 'Yes' : '')} />
        ) : (
          <input
            className="tq-input"
            placeholder={t('detail.valuePlaceholder')}
            aria-label={t('detail.valuePlaceholder')}
            value={value}
            onChange={event => void take(event.target.value)}
          />
        )}
        <IconButton
          icon="removeMinus"
          label={t('detail.discardField')}
          className="tq-btn--quiet tq-field__del"
          tabIndex={-1}
          onMouseDown={event => event.preventDefault()}
          onClick={() => finish(false)}
        />
      </div>
    </div>
  )
}
