// What the table shows.

import { useState } from 'react'
import { COLUMNS, isBuiltinColumn, type ColumnKey } from '#core/shared/columns.ts'
import { IconButton } from '../../parts/IconButton.tsx'
import { oneClick } from '../../parts/oneClick.ts'
import { isEnter } from '../../parts/isEnter.ts'
import { useT } from '../../state/store.ts'
import type { SectionProps } from '../Preferences.tsx'
import { AddChoice, Hint } from './rows.tsx'

/**
 * Lists the table's columns in their stored order and lets the user remove one, add a builtin one
 * that is not shown, or type the name of a field. Both ways of adding go through one function.
 * Additions and removals are handed to `save` as functions of the settings at that moment, so
 * quick changes in a row build on each other and not on the columns last drawn.
 */
const BUILTIN = Object.keys(COLUMNS) as ColumnKey[]

export const DisplaySection = ({ settings, save }: SectionProps) => (
  <ColumnsSection columns={settings.columns} save={save} />
)

/** Which columns the table shows. */
function ColumnsSection({ columns, save }: { columns: string[]; save: SectionProps['save'] }) {
  const t = useT()
  const [field, setField] = useState('')
  // Choices for the add list, which is left out altogether once every builtin column is shown.
  const hidden = BUILTIN.filter(key => !columns.includes(key))

  function add(typed: string) {
    const name = typed.trim()
    // A builtin column is found whatever the case of the typed letters and takes its own spelling,
    // so it cannot be added a second time in another case. Any other name is kept as typed,
    // without the spaces around it.
    const key = BUILTIN.find(builtin => builtin.toLowerCase() === name.toLowerCase()) ?? name
    // Blank input adds nothing. A column that is already there gives undefined in place of a
    // patch, as it is also the React key of its row and must be unique.
    if (key) void save(now => (now.columns.includes(key) ? undefined : { columns: [...now.columns, key] }))
  }

  return (
    <>
      <h2>{t('prefs.columns')}</h2>
      <ul className="tq-listbox">
        {columns.map(key => (
          <li key={key} className="tq-row">
            <span className="tq-gap tq-cut">{isBuiltinColumn(key) ? t(COLUMNS[key].label) : key}</span>
            <IconButton
              icon="close"
              label={t('prefs.removeColumn')}
              className="tq-btn--quiet tq-btn--small"
              onClick={oneClick(() => save(now => ({ columns: now.columns.filter(column => column !== key) })))}
            />
          </li>
        ))}
      </ul>
      <div className="tq-formrow">
        {hidden.length > 0 && (
          <AddChoice
            prompt={t('prefs.addColumn')}
            options={hidden.map(key => [key, t(COLUMNS[key].label)])}
            add={add}
          />
        )}
        <input
          className="tq-input"
          placeholder={t('prefs.addFieldColumn')}
          aria-label={t('prefs.addFieldColumn')}
          spellCheck={false}
          value={field}
          onChange={event => setField(event.target.value)}
          onKeyDown={event => {
            if (!isEnter(event)) return
            add(field)
            // Emptied even if the name was blank or already a column.
            setField('')
          }}
        />
      </div>
      <Hint text={t('prefs.columnsHint')} />
    </>
  )
}
