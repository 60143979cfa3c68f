// A box that grows with its text and offers what other entries have in the same field. The browser's own list of
// suggestions only knows boxes of one line.

import { useId, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'

const MOST_SHOWN = 8

/** Those that begin with the text first, then those that hold it. */
export function matching(values: string[], text: string): string[] {
  const sought = text.trim().toLowerCase()
  if (!sought) return []
  const found = values.filter(value => value.toLowerCase().includes(sought) && value !== text)
  const begins = (value: string) => Number(value.toLowerCase().startsWith(sought))
  return found.sort((a, b) => begins(b) - begins(a)).slice(0, MOST_SHOWN)
}

export function SuggestingBox({
  name,
  value,
  load,
  onType,
  onBlur,
  onKeyDown,
}: {
  name: string
  value: string
  load: () => Promise<string[]>
  onType: (text: string) => void
  onBlur: () => void
  onKeyDown: (event: KeyboardEvent<HTMLTextAreaElement>) => void
}) {
  const id = useId()
  const [values, setValues] = useState<string[]>()
  /** The list is open while the user types; -1 is the box itself. */
  const [at, setAt] = useState<number>()
  const offered = at === undefined || !values ? [] : matching(values, value)

  // Who comes by the Tab key replaces the text, as in a box of one line; also one that is filled in just then.
  const box = useRef<HTMLTextAreaElement>(null)
  /** Whether the box was empty when the user came to it from another, and still is. */
  const untouched = useRef(false)
  useLayoutEffect(() => {
    if (!untouched.current || !value) return
    untouched.current = false
    if (document.activeElement === box.current) box.current!.select()
  }, [value])

  const type = (text: string) => {
    untouched.current = false
    onType(text)
  }
  const choose = (text: string) => {
    type(text)
    setAt(undefined)
  }

  function keyDown(event: KeyboardEvent<HTMLTextAreaElement>) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step && offered.length) setAt(Math.max(-1, Math.min(at! + step, offered.length - 1)))
    else if (event.key === 'Enter' && offered[at!]) choose(offered[at!]!)
    else if (event.key === 'Escape' && offered.length) setAt(undefined)
    else return onKeyDown(event)
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div className="tq-suggesting">
      <textarea
        ref={box}
        className="tq-input"
        rows={1}
        role="combobox"
        aria-label={name}
        aria-autocomplete="list"
        aria-expanded={offered.length > 0}
        aria-controls={id}
        aria-activedescendant={offered[at!] ? `${id}-${at}` : undefined}
        // Without it each key would write the text into the page anew, and Ctrl+Z take back one letter at a time.
        defaultValue=""
        value={value}
        onFocus={({ target, relatedTarget }) => {
          if (relatedTarget) untouched.current = !value
          // A click puts the caret, and who comes back to the window goes on with the text.
          if (relatedTarget && !target.matches(':active')) target.select()
          if (!values) void load().then(setValues)
        }}
        onChange={event => {
          type(event.target.value)
          setAt(-1)
        }}
        onBlur={() => {
          setAt(undefined)
          onBlur()
        }}
        onKeyDown={keyDown}
      />
      {offered.length > 0 && (
        <div className="tq-menu" role="listbox" id={id} aria-label={name}>
          {offered.map((text, index) => (
            <div
              key={text}
              id={`${id}-${index}`}
              role="option"
              aria-selected={index === at}
              className="tq-menu__item tq-cut"
              onMouseDown={event => {
                event.preventDefault() // the box keeps the focus
                choose(text)
              }}
            >
              {text}
            </div>
          ))}
        </div>
      )}
    </div>
  )
}
