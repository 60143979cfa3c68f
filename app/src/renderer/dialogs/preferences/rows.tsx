// What the sections are made of: a label with its control, and the hints below them.

import { startTransition, useOptimistic, type InputHTMLAttributes } from 'react'
import { useDraft } from '../../parts/draft.ts'
import { FormRow } from '../../parts/FormRow.tsx'
import { isEnter } from '../../parts/isEnter.ts'
import { Rich } from '../../parts/Rich.tsx'

/** `under` sets it below the controls instead of their labels. */
export const Hint = ({ text, under = false }: { text: string; under?: boolean }) => (
  <p className={`tq-prefs__hint${under ? ' tq-prefs__hint--under' : ''}`}>
    <Rich text={text} />
  </p>
)

/** A value that is saved as soon as it is chosen. It shows at once, and goes back when it can't be saved. */
export function useChoice<Value>(stored: Value, save: (value: Value) => Promise<void>) {
  const [value, show] = useOptimistic(stored)
  const choose = (chosen: Value) =>
    startTransition(async () => {
      show(chosen)
      await save(chosen)
    })
  return [value, choose] as const
}

export function ChoiceRow<Value extends string>(props: {
  label: string
  value: Value
  options: readonly (readonly [value: Value, text: string])[]
  save: (value: Value) => Promise<void>
}) {
  const { label, options } = props
  const [value, choose] = useChoice(props.value, props.save)
  return (
    <FormRow label={label}>
      {id => (
        <select id={id} className="tq-input" value={value} onChange={event => choose(event.target.value as Value)}>
          {/* A value that isn't offered stays until another is chosen. */}
          {options.some(([offered]) => offered === value) || <option value={value}>{value}</option>}
          {options.map(([offered, text]) => (
            <option key={offered} value={offered}>
              {text}
            </option>
          ))}
        </select>
      )}
    </FormRow>
  )
}

/** Adds what is chosen, and shows its prompt again. */
export const AddChoice = (props: {
  prompt: string
  title?: string
  options: readonly (readonly [value: string, text: string])[]
  add: (value: string) => void
}) => (
  <select
    className="tq-input"
    aria-label={props.prompt}
    title={props.title}
    value=""
    onChange={event => props.add(event.target.value)}
    onKeyDown={event => {
      // Keys that would choose unseen open the list instead.
      if (event.ctrlKey || event.metaKey || event.altKey || !/^(Arrow\w+|.)$/.test(event.key)) return
      event.preventDefault()
      event.currentTarget.showPicker()
    }}
  >
    <option value="">{props.prompt}</option>
    {props.options.map(([value, text]) => (
      <option key={value} value={value}>
        {text}
      </option>
    ))}
  </select>
)

export function TickRow(props: {
  label: string
  checked: boolean
  disabled?: boolean
  save: (checked: boolean) => Promise<void>
}) {
  const [checked, choose] = useChoice(props.checked, props.save)
  return (
    <label className="tq-formrow tq-formrow--tick">
      <input
        type="checkbox"
        checked={checked}
        disabled={props.disabled}
        onChange={event => choose(event.target.checked)}
      />{' '}
      {props.label}
    </label>
  )
}

interface TextFieldProps extends Omit<InputHTMLAttributes<HTMLInputElement>, 'value'> {
  stored: string
  save: (text: string) => Promise<void>
  /** What is taken of the text that was typed. */
  read?: (typed: string) => string
  /** Saves also what hasn't changed. */
  always?: boolean
  mono?: boolean
}

/** A text that is saved when the field is left, or at Enter. */
export function TextField({ stored, save, read = text => text, always, mono, ...input }: TextFieldProps) {
  const { value, type, commit } = useDraft(stored, save)
  const leave = () => {
    const text = read(value)
    commit(text, text)
    if (always && text === stored) void save(text)
  }
  return (
    <input
      {...input}
      className={`tq-input${mono ? ' tq-mono' : ''} ${input.className ?? ''}`}
      spellCheck={false}
      value={value}
      onChange={event => type(event.target.value)}
      onBlur={leave}
      onKeyDown={event => isEnter(event) && leave()}
    />
  )
}

export const TextRow = ({ label, ...field }: TextFieldProps & { label: string }) => (
  <FormRow label={label}>{id => <TextField id={id} {...field} />}</FormRow>
)

/** The names between the commas. */
const namesIn = (text: string): string[] =>
  text
    .split(',')
    .map(name => name.trim())
    .filter(Boolean)

/** A list of field names, as text. */
export const NamesRow = (props: { label: string; names: string[]; save: (names: string[]) => Promise<void> }) => (
  <TextRow
    label={props.label}
    stored={props.names.join(', ')}
    read={text => namesIn(text).join(', ')}
    save={text => props.save(namesIn(text))}
    always
  />
)
