// Entry types of the user's own, with the fields that the editor offers for them.

import { useState } from 'react'
import { canBeType } from '#core/shared/entryTypes.ts'
import type { CustomType } from '#core/shared/settings.ts'
import { IconButton } from '../../parts/IconButton.tsx'
import { oneClick } from '../../parts/oneClick.ts'
import { isEnter } from '../../parts/isEnter.ts'
import { useStore, useT } from '../../state/store.ts'
import type { SectionProps } from '../Preferences.tsx'
import { useNamedList, type ListPlace } from './namedList.ts'
import { Hint, NamesRow, TextField } from './rows.tsx'

/**
 * Edits the user's own entry types as a list of named rows, although the settings keep them as an
 * object keyed by name. This pair of functions converts between the two forms, and `useNamedList`
 * uses it to provide the rows and the functions that add, change and remove them. New names and
 * changed names pass the same check against the standard types and the user's own. The standard
 * types come from the store and are only shown.
 */
const CUSTOM_TYPES: ListPlace<CustomType & { name: string }> = {
  read: ({ customTypes }) => Object.entries(customTypes).map(([name, fields]) => ({ name, ...fields })),
  // The name turns back into the key and is left out of the value. Two types of the same name
  // would collapse into the later one, which is why names are checked before they get here.
  write: types => ({ customTypes: Object.fromEntries(types.map(({ name, ...fields }) => [name, fields])) }),
}

export function EntryTypesSection(props: SectionProps) {
  const t = useT()
  const standardTypes = useStore(state => state.entryTypes).filter(({ standard }) => standard)
  // Rows are addressed by `id` and not by name, since the name itself can be edited.
  const { rows, add, change, remove } = useNamedList(props, CUSTOM_TYPES)
  const [typed, setTyped] = useState('')

  /** The name that was typed, if a new type can have it. */
  function readName(text: string, types: readonly { name: string }[] = rows.map(({ member }) => member)) {
    const name = text.trim()
    // Compared without regard to case: with a type "Dataset" present, "dataset" is refused. When a
    // row is renamed its own name is in the list too, so unchanged text gives undefined and the
    // row falls back on its stored name.
    const taken = [...standardTypes, ...types].some(type => type.name.toLowerCase() === name.toLowerCase())
    return canBeType(name) && !taken ? name : undefined
  }

  function addTyped() {
    // Clears the box even if the name is then refused. `typed` still holds the text in the
    // callback below, because it belongs to this render.
    setTyped('')
    // The name is checked against the types passed to the callback, not the rows last drawn, so a
    // type added in the meantime counts as taken.
    void add(types => {
      const name = readName(typed, types)
      // Undefined stands for no new type. A new one starts with both field lists empty, to be
      // filled in its box.
      return name === undefined ? undefined : { name, required: [], optional: [] }
    })
  }

  return (
    <>
      <h2>{t('prefs.entryTypes')}</h2>
      <Hint text={t('prefs.customTypesHint')} />
      {rows.length === 0 && <Hint text={t('prefs.noCustomTypes')} />}
      {rows.map(({ id, member: { name, required, optional } }) => (
        <div key={id} className="tq-prefs__box" role="group" aria-label={name}>
          <div className="tq-formrow">
            <TextField
              mono
              aria-label={t('prefs.typeName')}
              stored={name}
              read={text => readName(text) ?? name}
              save={to => change(id, { name: to })}
            />
            <IconButton
              icon="close"
              label={t('prefs.deleteType')}
              className="tq-btn--quiet"
              onClick={oneClick(() => remove(id))}
            />
          </div>
          <NamesRow label={t('prefs.required')} names={required} save={names => change(id, { required: names })} />
          <NamesRow label={t('prefs.optional')} names={optional} save={names => change(id, { optional: names })} />
        </div>
      ))}
      <div className="tq-formrow">
        <input
          className="tq-input"
          placeholder={t('prefs.newTypePlaceholder')}
          aria-label={t('prefs.newTypePlaceholder')}
          spellCheck={false}
          value={typed}
          onChange={event => setTyped(event.target.value)}
          onKeyDown={event => isEnter(event) && addTyped()}
        />
        <IconButton icon="plus" label={t('prefs.addEntryType')} className="tq-btn--round" onClick={addTyped} />
      </div>
      <details className="tq-prefs__types">
        <summary>{t('prefs.standardTypes')}</summary>
        {standardTypes.map(({ name, required, optional }) => (
          <p key={name}>
            <b>{name}</b>
            <br />
            {t('prefs.requiredLabel')} {required.join(', ') || '—'}
            <br />
            {t('prefs.optionalLabel')} {optional.join(', ') || '—'}
          </p>
        ))}
      </details>
    </>
  )
}
