// What a window without a library shows.

import { Icon } from '../parts/icons.tsx'
import { oneClick } from '../parts/oneClick.ts'
import { useT } from '../state/store.ts'

/**
 * Takes nothing from the store but the translations, so it can be drawn while no library is open.
 * `oneClick` turns each call on `globalThis.tomarel` into the click handler; nothing here reads
 * the result.
 */
export function Welcome() {
  const t = useT()
  return (
    <main className="tq-welcome">
      <Icon name="emblem" className="tq-welcome__emblem" />
      <h1>Quireworks</h1>
      <p>{t('welcome.tagline')}</p>
      <div className="tq-welcome__actions">
        <button className="tq-btn tq-btn--primary" onClick={oneClick(() => globalThis.tomarel.openDialog())}>
          {t('welcome.open')}
        </button>
        <button className="tq-btn" onClick={oneClick(() => globalThis.tomarel.newDocument())}>
          {t('welcome.new')}
        </button>
      </div>
      <p>{t('welcome.hint')}</p>
    </main>
  )
}
