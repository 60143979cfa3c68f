// How cite keys are made.

import { useT } from '../../state/store.ts'
import type { SectionProps } from '../Preferences.tsx'
import { Hint, TextRow } from './rows.tsx'

/**
 * Offers the cite key format as a single text row that saves to `citeKeyFormat`, followed by two
 * hints; the text is neither checked nor trimmed here.
 */
export function CiteKeysSection({ settings, save }: SectionProps) {
  const t = useT()
  return (
    <>
      <h2>{t('prefs.citeKeys')}</h2>
      <TextRow
        mono
        label={t('prefs.format')}
        stored={settings.citeKeyFormat}
        save={citeKeyFormat => save({ citeKeyFormat })}
      />
      <Hint under text={t('prefs.citeKeyFormatHint')} />
      <Hint under text={t('prefs.citeKeyRecipeHint')} />
    </>
  )
}
