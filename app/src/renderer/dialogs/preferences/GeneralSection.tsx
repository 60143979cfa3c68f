// Language, theme, saving by itself, and the search in PDFs.

import { useRef, useState } from 'react'
import { LOCALES } from '#core/shared/i18n.ts'
import { DEFAULT_SETTINGS } from '#core/shared/settings.ts'
import { useT } from '../../state/store.ts'
import type { SectionProps } from '../Preferences.tsx'
import { ChoiceRow, Hint, TickRow, useChoice } from './rows.tsx'

/**
 * Language, theme and autosave are plain rows that save one key each. The page limit has a
 * component of its own, because its number box and two radio buttons share state. In the language
 * options, `as const` keeps each pair a tuple, as `ChoiceRow` wants them.
 */
export function GeneralSection({ settings, save }: SectionProps) {
  const t = useT()
  return (
    <>
      <h2>{t('prefs.appearance')}</h2>
      <ChoiceRow
        label={t('prefs.language')}
        value={settings.locale}
        options={[['system', t('prefs.language.system')], ...LOCALES.map(({ code, name }) => [code, name] as const)]}
        save={locale => save({ locale })}
      />
      <Hint under text={t('prefs.language.hint')} />
      <ChoiceRow
        label={t('prefs.theme')}
        value={settings.theme}
        options={(['system', 'light', 'dark'] as const).map(theme => [theme, t(`prefs.theme.${theme}`)])}
        save={theme => save({ theme })}
      />
      <h2>{t('prefs.saving')}</h2>
      <TickRow label={t('prefs.autosave')} checked={settings.autosave} save={autosave => save({ autosave })} />
      <Hint under text={t('prefs.autosaveHint')} />
      <FullTextSection pageLimit={settings.ftsPageLimit} save={save} />
    </>
  )
}

/**
 * A limit of 0 means that all pages are searched, and any number above it is the most pages.
 */
function FullTextSection({ pageLimit: stored, save }: { pageLimit: number; save: SectionProps['save'] }) {
  const t = useT()
  const [pageLimit, setPageLimit] = useChoice(stored, ftsPageLimit => save({ ftsPageLimit }))
  const atMost = useRef<HTMLInputElement>(null)
  // `count` is the text in the box, which may be half typed, and `seen` is the limit it was last
  // matched with. With no limit stored, the box starts from the default.
  const [{ count, seen }, setShown] = useState({
    count: String(pageLimit || DEFAULT_SETTINGS.ftsPageLimit),
    seen: pageLimit,
  })
  // Setting state while rendering is allowed here because `seen` stops it after one round. A new
  // limit replaces the text, also when a failed save brings the old one back. A change to 0 keeps
  // it: from 50 to all pages, the box still says 50, and going back saves 50.
  if (pageLimit !== seen) setShown({ count: pageLimit ? String(pageLimit) : count, seen: pageLimit })

  // Takes whole pages, at least one: 12.7 becomes 12, and an empty box becomes 1.
  function saveCount() {
    const pages = Math.max(1, Math.floor(Number(count)))
    // Needed even if the limit stays the same: with 50 stored, 50.9 gives 50 again, so the check
    // above sees no change and wouldn't tidy the text.
    setShown({ count: String(pages), seen })
    setPageLimit(pages)
  }

  // Enter only moves the focus to the radio button, and the blur that follows saves, so the count
  // is saved once.
  return (
    <>
      <h2>{t('prefs.fullText')}</h2>
      <div className="tq-formrow" role="radiogroup" aria-label={t('prefs.ftsPageLimit')}>
        <span className="tq-formrow__name">{t('prefs.ftsPageLimit')}</span>
        <label>
          <input type="radio" name="fts" ref={atMost} checked={pageLimit > 0} onChange={saveCount} />{' '}
          {t('prefs.ftsAtMost')}
        </label>
        <input
          className="tq-input"
          type="number"
          min={1}
          aria-label={t('prefs.ftsPages')}
          disabled={!pageLimit}
          value={count}
          onChange={event => setShown({ count: event.target.value, seen })}
          onBlur={saveCount}
          onKeyDown={event => event.key === 'Enter' && atMost.current!.focus()}
        />
        {t('prefs.ftsPages')}
        <label>
          <input type="radio" name="fts" checked={!pageLimit} onChange={() => setPageLimit(0)} /> {t('prefs.ftsAll')}
        </label>
      </div>
      <Hint under text={t('prefs.ftsPageLimitHint')} />
    </>
  )
}
