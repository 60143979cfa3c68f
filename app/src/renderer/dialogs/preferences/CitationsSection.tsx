// How references and cite commands are written.

import { useStore, useT } from '../../state/store.ts'
import { CitationStyles } from './CitationStyles.tsx'
import type { SectionProps } from '../Preferences.tsx'
import { ChoiceRow, Hint, TextRow, TickRow } from './rows.tsx'

/**
 * Puts together the citation preferences from three parts: the choice of styles, the list of the
 * user's own styles, and the TeX settings. The first and last get the settings and the save action
 * as props and save one setting per row, while the middle one works on the store by itself. The
 * choices and the list read the same styles from the store, so a style installed in the list also
 * turns up in the choices.
 */
export const CitationsSection = (props: SectionProps) => (
  <>
    <CitationStylesSection {...props} />
    <CitationStyles />
    <TexSection {...props} />
  </>
)

/** In which style references are written. */
function CitationStylesSection({ settings, save }: SectionProps) {
  const t = useT()
  // Pairs of id and label, used by both choices below. A star marks the user's own styles, so a
  // custom style labelled "Lab" is offered as "Lab ★". The second choice puts one more option
  // ahead of them, for following the default style.
  const styles = useStore(state => state.citationStyles).map(
    ({ id, label, custom }) => [id, custom ? `${label} ★` : label] as const,
  )
  return (
    <>
      <h2>{t('prefs.citations')}</h2>
      <ChoiceRow
        label={t('prefs.defaultStyle')}
        value={settings.defaultCiteStyle}
        options={styles}
        save={defaultCiteStyle => save({ defaultCiteStyle })}
      />
      <Hint under text={t('prefs.defaultStyleHint')} />
      <ChoiceRow
        label={t('prefs.inlineStyle')}
        value={settings.inlineCiteStyle}
        options={[['', t('prefs.inlineStyleSameAsDefault')], ...styles]}
        save={inlineCiteStyle => save({ inlineCiteStyle })}
      />
      <Hint under text={t('prefs.inlineStyleHint')} />
      <TickRow
        label={t('prefs.citationAutolink')}
        checked={settings.citationAutolink}
        save={citationAutolink => save({ citationAutolink })}
      />
      <Hint under text={t('prefs.citationAutolinkHint')} />
      <TextRow
        label={t('prefs.contactEmail')}
        type="email"
        placeholder={t('prefs.contactEmailPlaceholder')}
        stored={settings.contactEmail}
        read={text => text.trim()}
        save={contactEmail => save({ contactEmail })}
        always
      />
      <Hint under text={t('prefs.contactEmailHint')} />
    </>
  )
}

/** What TeX editors and the preview get. */
function TexSection({ settings, save }: SectionProps) {
  // The rows differ in how they read text. The cite command has no `read`, so nothing is trimmed
  // here; the folder is trimmed; the bibliography style is trimmed and, if nothing is left,
  // becomes `plain`, which its placeholder also shows.
  const t = useT()
  return (
    <>
      <h2>{t('prefs.citeCommand')}</h2>
      <TextRow
        mono
        label={t('prefs.dragCopyCite')}
        stored={settings.citeCommandTemplate}
        save={citeCommandTemplate => save({ citeCommandTemplate })}
      />
      <Hint under text={t('prefs.citeCommandHint')} />
      <h2>{t('prefs.texPreview')}</h2>
      <TextRow
        mono
        label={t('prefs.texBibStyle')}
        placeholder="plain"
        stored={settings.texBibStyle}
        read={text => text.trim() || 'plain'}
        save={texBibStyle => save({ texBibStyle })}
      />
      <TextRow
        mono
        label={t('prefs.texBinDir')}
        placeholder="/Library/TeX/texbin"
        stored={settings.texBinDir}
        read={text => text.trim()}
        save={texBinDir => save({ texBinDir })}
      />
      <Hint under text={t('prefs.texPreviewHint')} />
    </>
  )
}
