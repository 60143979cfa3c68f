// The user's own citation styles, as a group of the preferences: install one from a file, remove one.

import { IconButton } from '../../parts/IconButton.tsx'
import { oneClick } from '../../parts/oneClick.ts'
import { useStore, useT } from '../../state/store.ts'

/**
 * Lists the custom citation styles from the store, each with a button that removes it by id, and
 * offers one button to install another. Both actions belong to the store and no state is kept
 * here, so the list changes when the store's styles do.
 */
export function CitationStyles() {
  const t = useT()
  // The filter stands outside the selector: it makes a new array on each call, which a selector
  // should not hand to a store that compares results by identity.
  const styles = useStore(state => state.citationStyles).filter(({ custom }) => custom)
  const install = useStore(state => state.installCitationStyle)
  const remove = useStore(state => state.removeCitationStyle)
  return (
    <>
      <h2>{t('prefs.manageStyles')}</h2>
      {styles.length ? (
        <ul className="tq-listbox">
          {styles.map(({ id, label }) => (
            <li key={id} className="tq-row">
              <span className="tq-gap tq-cut">{label}</span>
              <IconButton
                icon="close"
                label={t('prefs.removeStyle')}
                className="tq-btn--quiet tq-btn--small"
                onClick={oneClick(() => remove(id))}
              />
            </li>
          ))}
        </ul>
      ) : (
        <p className="tq-prefs__hint">{t('prefs.noCustomStyles')}</p>
      )}
      <div className="tq-formrow">
        <button className="tq-btn" title={t('prefs.installStyleTitle')} onClick={oneClick(install)}>
          {t('prefs.installStyle')}
        </button>
      </div>
      <p className="tq-prefs__hint">{t('prefs.installStyleHint')}</p>
    </>
  )
}
