// The buttons above the list.

import type { MouseEvent } from 'react'
import type { MenuCommand } from '#core/shared/commands.ts'
import type { TextKey } from '#core/shared/i18n.ts'
import { focusTable } from '../parts/focus.ts'
import { Icon, type IconName } from '../parts/icons.tsx'
import { oneClick } from '../parts/oneClick.ts'
import { visibleRows } from '../state/listing.ts'
import { useStore, useStoreApi, useT } from '../state/store.ts'
import { runCommand } from './menuCommands.ts'

export function Toolbar() {
  const store = useStoreApi()
  const itemId = useStore(state => state.selectedItemId)
  // False when nothing is selected, and also when the current search leaves the selected entry out
  // of the rows. Delete depends on this, so it can't remove an entry that the list doesn't show;
  // Duplicate asks only for a selected id.
  const isShown = useStore(state => visibleRows(state).some(({ id }) => id === state.selectedItemId))
  /** The keys that follow belong to the table. */
  const press = (act: (event: MouseEvent) => unknown) => (event: MouseEvent) => {
    // Focus moves before the action runs, so an action that moves the focus itself has the last
    // word.
    focusTable()
    void act(event)
  }
  // `oneClick` makes the handler that `press` calls, which is why `press` hands the mouse event
  // on. The macros button goes without `press` and so leaves the focus alone.
  const run = (command: MenuCommand) => press(oneClick(() => runCommand(command, store)))
  return (
    <div className="tq-toolbar" role="toolbar">
      <Tool icon="plus" label="toolbar.new" onClick={run('newPublication')} />
      <Tool icon="duplicate" label="toolbar.duplicate" disabled={!itemId} onClick={run('duplicate')} />
      <Tool
        icon="trash"
        label="toolbar.delete"
        disabled={!isShown}
        // The primary entry alone; the menu's Delete takes the whole selection.
        onClick={press(() => itemId && store.getState().edit({ kind: 'deleteEntry', itemId }))}
      />
      <span className="tq-gap" />
      <Tool icon="online" label="toolbar.online" onClick={run('online')} />
      <Tool label="toolbar.macros" onClick={() => void runCommand('editMacros', store)} />
    </div>
  )
}

function Tool({
  icon,
  label,
  ...button
}: {
  /**
   * Optional: the macros button has a label only.
   */
  icon?: IconName
  label: TextKey
  disabled?: boolean
  onClick: (event: MouseEvent) => void
}) {
  const t = useT()
  return (
    <button className="tq-btn tq-btn--quiet" {...button}>
      {icon && <Icon name={icon} />}
      {t(label)}
    </button>
  )
}
