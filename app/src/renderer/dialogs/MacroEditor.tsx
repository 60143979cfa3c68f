// Edits the library's `@string` macros. Each change is sent at once, as an edit of its own.

import { useRef, useState } from 'react'
import { IconButton } from '../parts/IconButton.tsx'
import { Modal } from '../parts/Modal.tsx'
import { oneClick } from '../parts/oneClick.ts'
import { isEnter } from '../parts/isEnter.ts'
import { useStore, useStoreApi, useT } from '../state/store.ts'
import type { DialogProps } from './index.tsx'

/**
 * Lists the macros from the store and turns each change into an edit through the store's edit. The
 * value inputs are uncontrolled: they hold what is typed and send it on leaving the field, if it
 * differs from the stored value. The bottom row has state of its own and goes through add, from
 * its button or from Enter in the value field.
 */
export function MacroEditor({ onClose }: DialogProps) {
  const t = useT()
  const macros = useStore(state => state.macros)
  const edit = useStore(state => state.edit)
  // Values from the hooks are those of the last render, but add has to read the error as it stands
  // after its wait, which needs the store itself.
  const store = useStoreApi()
  const [newName, setNewName] = useState('')
  const [newValue, setNewValue] = useState('')
  const nameInput = useRef<HTMLInputElement>(null)

  async function add() {
    // The name is trimmed and a blank one sends nothing, while the value goes out as typed.
    const name = newName.trim()
    if (!name) return
    // Emptied before the edit is answered, so the next macro can be typed meanwhile.
    setNewName('')
    setNewValue('')
    nameInput.current!.focus()
    await edit({ kind: 'setMacro', name, value: newValue })
    // Refused, it is there to be mended, unless the next one is being typed.
    if (!store.getState().error || nameInput.current?.value) return
    // The closure still holds what was sent, although the inputs have been emptied since. The name
    // comes back trimmed.
    setNewName(name)
    setNewValue(newValue)
  }

  return (
    <Modal className="tq-macros" title={t('macro.title')} label={t('macro.ariaLabel')} onClose={onClose}>
      {!macros.length && <p className="tq-hint">{t('macro.none')}</p>}
      {macros.map(({ name, value }) => (
        <div className="tq-formrow" key={name}>
          <code className="tq-formrow__name tq-cut" title={name}>
            {name}
          </code>
          <input
            key={value} // what was loaded anew replaces what it held
            className="tq-input"
            aria-label={name}
            defaultValue={value}
            onBlur={event =>
              event.target.value !== value && void edit({ kind: 'setMacro', name, value: event.target.value })
            }
          />
          <IconButton
            icon="close"
            label={t('macro.remove', { name })}
            className="tq-btn--quiet"
            onClick={oneClick(() => edit({ kind: 'removeMacro', name }))}
          />
        </div>
      ))}
      <div className="tq-formrow">
        <input
          ref={nameInput}
          className="tq-input tq-mono tq-formrow__name"
          placeholder={t('macro.namePlaceholder')}
          aria-label={t('macro.namePlaceholder')}
          spellCheck={false}
          value={newName}
          onChange={event => setNewName(event.target.value)}
        />
        <input
          className="tq-input"
          placeholder={t('macro.valuePlaceholder')}
          aria-label={t('macro.valuePlaceholder')}
          value={newValue}
          onChange={event => setNewValue(event.target.value)}
          onKeyDown={event => isEnter(event) && void add()}
        />
        <IconButton icon="plus" label={t('macro.add')} className="tq-btn--quiet" onClick={() => void add()} />
      </div>
    </Modal>
  )
}
