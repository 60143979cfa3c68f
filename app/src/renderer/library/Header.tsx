// The window's uppermost line: the library's name and size, the search box, the switch between light and dark.

import { Icon } from '../parts/icons.tsx'
import { useStore, useStoreApi, useT } from '../state/store.ts'
import { shownThemeIsDark } from '../state/theme.ts'
import { runCommand } from './menuCommands.ts'
import { SearchBox } from './SearchBox.tsx'

/**
 * A null or undefined displayName gives the fallback title, and without a name neither the save
 * mark nor the count is drawn. The warnings and the search box don't depend on the name.
 */
export function Header() {
  const t = useT()
  const name = useStore(state => state.displayName)
  const count = useStore(state => state.itemCount)
  const warnings = useStore(state => state.warnings)
  const saving = useStore(state => state.saving)
  // Saving takes precedence over dirty: with both true the text for saving is shown, and the dot
  // appears for dirty alone.
  const dirty = useStore(state => state.dirty)
  return (
    <header className="tq-header">
      <span className="tq-header__name">
        {name ?? 'Quireworks'}
        {name && (saving || dirty) && (
          <span title={t(saving ? 'header.saving' : 'header.unsaved')}>{saving ? t('header.savingInline') : ' •'}</span>
        )}
      </span>
      {name && (
        <span className="tq-header__count">
          {t(count === 1 ? 'header.publication' : 'header.publications', { count })}
        </span>
      )}
      <span className="tq-gap" />
      {warnings > 0 && (
        <span className="tq-header__warnings">
          <Icon name="warning" />{' '}
          {t(warnings === 1 ? 'header.parseWarning' : 'header.parseWarnings', { count: warnings })}
        </span>
      )}
      <SearchBox />
      <ThemeToggle />
    </header>
  )
}

function ThemeToggle() {
  const t = useT()
  const store = useStoreApi()
  // The stored setting goes through shownThemeIsDark first, so the button follows the theme that
  // is on display. Title and icon stand for the other theme: when dark is true, they are
  // 'theme.switchLight' and 'themeLight'.
  const dark = shownThemeIsDark(useStore(state => state.settings.theme))
  return (
    <button
      className="tq-btn tq-btn--quiet tq-btn--icon"
      aria-label={t('theme.toggle')}
      title={t(dark ? 'theme.switchLight' : 'theme.switchDark')}
      onClick={() => void runCommand('toggleTheme', store)}
    >
      <Icon name={dark ? 'themeLight' : 'themeDark'} />
    </button>
  )
}
