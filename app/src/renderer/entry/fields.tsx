// The controls of the entry form, one for each kind of field. They show what the main process answered and send a change
// as one edit, so each is one undo step; a control that the user has not touched follows the stored value.

import { useId, useLayoutEffect, useRef, useState, type FocusEvent, type KeyboardEvent, type ReactNode } from 'react'
import { fieldKindOf } from '#core/model/fieldKind.ts'
import { isFieldName, typedFieldName } from '#core/model/fieldName.ts'
import type { FieldKind, FieldView } from '#core/shared/contract.ts'
import { isAsked, leaveOnEnter, useCommitWhileTyping, useDraft } from '../parts/draft.ts'
import { IconButton } from '../parts/IconButton.tsx'
import { Icon } from '../parts/icons.tsx'
import { oneClick } from '../parts/oneClick.ts'
import { useStore, useT } from '../state/store.ts'
import { SuggestingBox } from './SuggestingBox.tsx'
import { TokenInput } from './TokenInput.tsx'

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
  keywords: ({ field, save }) => <TokenInput stored={field.rawValue} save={save} />,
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

function TextEditor({ field: { name, rawValue, kind, isComposed }, save }: EditorProps) {
  const draft = useDraft(rawValue, save)
  const { value, type, commit } = draft
  // Half of a composed value would be taken for text, and so would all of it from then on.
  useCommitWhileTyping(draft, !isComposed)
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
  /** Whether the field was sent while one goes on typing: at a command, or when the window came to rest. */
  const [sent, setSent] = useState(false)
  /** How many characters stood behind the caret when the box lost the focus. */
  const behind = useRef(0)
  const row = useRef<HTMLDivElement>(null)
  const kind = fieldEditorKind(name)
  const field = typedFieldName(name)
  const isHalfKeyword = sent && kind === 'keywords' // which can be typed to its end here only
  const there = isHalfKeyword ? undefined : fields.find(each => each.name.toLowerCase() === field.toLowerCase())
  const refused = field !== '' && !there && !isFieldName(field)

  const finish = (send: boolean, stays = isAsked()) => {
    if (finished.current) return
    // Without a value there is nothing to add; sent, it would remove a field of this name.
    const adds = send && field !== '' && !there && latest.current !== ''
    if (adds) void edit({ kind: 'setField', itemId, field, value: latest.current })
    if (stays) return setSent(adds)
    // The answer says what is wrong with the name, and the row stays for another one.
    if (adds && refused) return
    finished.current = true
    onDone()
  }
  useLayoutEffect(() => {
    // The box in which one types has gone: one goes on in that of the field that has come of it.
    if (!there || !sent || document.activeElement !== document.body) return
    const box = row.current!.parentElement!.querySelector<HTMLInputElement>(
      `:is(input, textarea)[aria-label="${CSS.escape(there.name)}"]`,
    )
    box?.focus()
    box?.select()
    document.execCommand('insertText', false, latest.current)
    const caret = Math.max(0, latest.current.length - behind.current)
    if (box && box.selectionStart !== null) box.setSelectionRange(caret, caret)
    // Fields without a box elsewhere in the window are edited in this row.
    if (!row.current!.contains(box)) finish(false)
  }, [there, sent])
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    const { target } = event
    const takesEnter = target instanceof HTMLButtonElement || target instanceof HTMLTextAreaElement
    if (event.key === 'Enter' && !takesEnter) finish(true)
    if (event.key === 'Escape') finish(false)
  }
  const onBlur = (event: FocusEvent) => {
    if (event.currentTarget.contains(event.relatedTarget)) return
    const { value = '', selectionEnd } = event.target as Partial<HTMLInputElement>
    behind.current = value.length - (selectionEnd ?? value.length)
    // While the window rests, its focused control stays the active one: the user may be fetching the value.
    finish(true, isAsked() || document.activeElement === event.target)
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
    <div className="tq-field tq-field--new" ref={row} onBlur={onBlur} onKeyDown={onKeyDown}>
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
          <TokenInput stored={value} save={take} />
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
