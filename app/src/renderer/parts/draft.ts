// What boxes share in which the user changes a stored text: when they show it, when they send it, and how one leaves them.

import { useEffect, useEffectEvent, useState, type KeyboardEvent } from 'react'
import { isEnter } from './isEnter.ts'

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
    /** Whether the user has typed since the last commit. */
    typed: draft.typed,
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
/** How long a text may go unsent while it is typed without a rest. */
export const UNSENT_MS = 15_000

/**
 * Commits a text while its box has the focus, when it rests and every now and then while it doesn't: a sudden end of the
 * program would take all that is in it.
 */
export function useCommitWhileTyping(
  { value, typed, commit }: ReturnType<typeof useDraft<string>>,
  isText = true,
): void {
  const send = useEffectEvent(() => {
    if (isText && value.trim()) commit(value, value) // an emptied field would leave the window under the user's hands
  })
  useEffect(() => {
    const timer = setTimeout(send, REST_MS)
    return () => clearTimeout(timer)
  }, [value])
  useEffect(() => {
    if (!typed) return
    const timer = setInterval(send, UNSENT_MS)
    return () => clearInterval(timer)
  }, [typed])
}

/** Whether a box loses the focus for a moment only: a command asks for what is being typed. It sends that and isn't left. */
export const isAsked = (): boolean => document.documentElement.dataset.asked !== undefined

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
