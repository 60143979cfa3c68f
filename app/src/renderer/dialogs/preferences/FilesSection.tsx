// Where attached files go, and how notes and abstracts are stored.

import { messageOf } from '#core/shared/messageOf.ts'
import { IconButton } from '../../parts/IconButton.tsx'
import { oneClick } from '../../parts/oneClick.ts'
import { useStoreApi, useT } from '../../state/store.ts'
import type { SectionProps } from '../Preferences.tsx'
import { FormRow } from '../../parts/FormRow.tsx'
import { ChoiceRow, Hint, TextRow, TickRow } from './rows.tsx'

/**
 * Each control saves a patch with just its own setting and shows what comes back through
 * `settings`. Clearing the folder stores an empty string. That also hides the clear button and
 * disables the tick for filing on adding, but leaves the stored tick as it was, so it shows again
 * once a folder is chosen.
 */
export function FilesSection({ settings, save }: SectionProps) {
  const t = useT()
  const store = useStoreApi()
  const { rezazuFolder } = settings

  // Picks the folder through the preload bridge and stores it. The saving is awaited inside the
  // `try`, so a failure of either step ends up as the error in the store.
  async function choose() {
    try {
      const { path } = await globalThis.tomarel.chooseFolder()
      // Without a path nothing is saved, and the folder chosen before stays.
      if (path) await save({ rezazuFolder: path })
    } catch (failure) {
      store.setState({ error: messageOf(failure) })
    }
  }

  // The `as const` on the lists of forms keeps their literal types, which the translation keys are
  // built from and which `save` takes back. A form added to a list therefore needs a text under
  // the same key.
  return (
    <>
      <h2>{t('prefs.autofile')}</h2>
      <FormRow label={t('prefs.rezazuFolder')}>
        {id => (
          <>
            <input id={id} className="tq-input" readOnly value={rezazuFolder} placeholder={t('prefs.folderNone')} />
            <button className="tq-btn" onClick={oneClick(choose)}>
              {t('prefs.choose')}
            </button>
            {rezazuFolder && (
              <IconButton
                icon="close"
                label={t('prefs.clear')}
                className="tq-btn--quiet"
                onClick={() => void save({ rezazuFolder: '' })}
              />
            )}
          </>
        )}
      </FormRow>
      <TextRow
        mono
        label={t('prefs.fileName')}
        stored={settings.autoFileFormat}
        save={autoFileFormat => save({ autoFileFormat })}
      />
      <TickRow
        label={t('prefs.autoFileOnAdd')}
        checked={settings.autoFileOnAdd}
        disabled={!rezazuFolder}
        save={autoFileOnAdd => save({ autoFileOnAdd })}
      />
      <Hint under text={t('prefs.autoFileHint')} />
      <h2>{t('prefs.annotationStorage')}</h2>
      <ChoiceRow
        label={t('prefs.writeNotesAs')}
        value={settings.annotationStorage}
        options={(['compressed', 'readable'] as const).map(form => [form, t(`prefs.annotation.${form}`)])}
        save={annotationStorage => save({ annotationStorage })}
      />
      <Hint under text={t('prefs.annotationStorageHint')} />
      <h2>{t('prefs.abstractStorage')}</h2>
      <ChoiceRow
        label={t('prefs.writeAbstractAs')}
        value={settings.abstractStorage}
        options={(['plain', 'readable', 'compressed'] as const).map(form => [form, t(`prefs.abstract.${form}`)])}
        save={abstractStorage => save({ abstractStorage })}
      />
      <Hint under text={t('prefs.abstractStorageHint')} />
    </>
  )
}
