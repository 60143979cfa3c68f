// Which entry types there are, and how the fields are treated.

import type { FieldTypeSettings } from '#core/shared/settings.ts'
import { ENTRY_TYPES } from '../../entry/sections.tsx'
import { useStore, useT } from '../../state/store.ts'
import type { SectionProps } from '../Preferences.tsx'
import { EntryTypesSection } from './EntryTypesSection.tsx'
import { ChoiceRow, Hint, NamesRow } from './rows.tsx'

/**
 * Sets the type that new entries get, the user's own entry types, and which fields belong to each
 * of these categories. A category is a key of `fieldTypes` and also the end of its text key, so a
 * new one needs both.
 */
const FIELD_CATEGORIES: (keyof FieldTypeSettings)[] = [
  'person',
  'remoteURL',
  'localFile',
  'rating',
  'boolean',
  'triState',
  'citation',
]

export function FieldsSection(props: SectionProps) {
  const { settings, save } = props
  const t = useT()
  const entryTypes = useStore(state => state.entryTypes)
  // The built-in list stands in while the store has no entry types, so the choice is not empty.
  const names = entryTypes.length ? entryTypes.map(({ name }) => name) : ENTRY_TYPES
  // Field categories are saved through a function that spreads the current `fieldTypes`, as a
  // patch with one category alone would lose the others.
  return (
    <>
      <h2>{t('prefs.newEntries')}</h2>
      <ChoiceRow
        label={t('prefs.defaultType')}
        value={settings.defaultEntryType}
        options={names.map(name => [name, name])}
        save={defaultEntryType => save({ defaultEntryType })}
      />
      <EntryTypesSection {...props} />
      <h2>{t('prefs.fieldTypes')}</h2>
      <Hint text={t('prefs.fieldTypesHint')} />
      {FIELD_CATEGORIES.map(category => (
        <NamesRow
          key={category}
          label={t(`prefs.fieldType.${category}`)}
          names={settings.fieldTypes[category]}
          save={fields => save(({ fieldTypes }) => ({ fieldTypes: { ...fieldTypes, [category]: fields } }))}
        />
      ))}
    </>
  )
}
