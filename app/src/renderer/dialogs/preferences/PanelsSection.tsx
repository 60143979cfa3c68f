// Templates of the user’s own for the detail pane and the bottom panel.

import { defaultPanelBody, PANEL_PRESETS, uniqueForkName } from '#core/shared/panels.ts'
import type { PanelFork, Settings } from '#core/shared/settings.ts'
import { oneClick } from '../../parts/oneClick.ts'
import { useT } from '../../state/store.ts'
import type { SectionProps } from '../Preferences.tsx'
import { useNamedList, type ListPlace } from './namedList.ts'
import { AddChoice, Hint } from './rows.tsx'
import { TemplateRow } from './TemplateRow.tsx'

/**
 * `forks` and `active` are keys of the settings: the list of a panel's templates, and the name of
 * the one in use. `as const` keeps them literal, so that `settings[forks]` has a type.
 */
const PANELS = [
  { which: 'details', label: 'prefs.detailPane', forks: 'detailsForks', active: 'activeDetailsFork' },
  { which: 'bottom', label: 'prefs.bottomPanel', forks: 'bottomForks', active: 'activeBottomFork' },
] as const

type Panel = (typeof PANELS)[number]

/** A new fork is the active one at once; the active one stays so under another name. */
const forksOf = ({ forks, active }: Panel): ListPlace<PanelFork> => ({
  // Gives `useNamedList` the way to one panel's list. It holds no state, so making it anew at each
  // render does no harm.
  read: settings => settings[forks],
  write: (list, settings, from, to) => {
    // With A and B in the list and A active, renaming A to C makes C active, and removing A sets
    // the active name to undefined, which stands for the built-in template. Changes to B leave the
    // active name alone. `from` is undefined only for a new fork.
    const follows = from === undefined || from === settings[active]
    // The list and the active name go into one patch, so they are never saved apart. The cast is
    // there because computed keys lose their exact type.
    return { [forks]: list, ...(follows && { [active]: to }) } as Partial<Settings>
  },
})

/**
 * Each panel gets its own manager, and with it its own row ids, so the two lists may use the same
 * names.
 */
export function PanelsSection(props: SectionProps) {
  const t = useT()
  return (
    <>
      <h2>{t('prefs.panels')}</h2>
      <Hint text={t('prefs.panelForksHint')} />
      <Hint text={t('prefs.panelTabsHint')} />
      {PANELS.map(panel => (
        <PanelForkManager key={panel.which} {...props} panel={panel} />
      ))}
    </>
  )
}

/** The templates of one panel, and which of them is in use. */
function PanelForkManager({ panel, ...props }: SectionProps & { panel: Panel }) {
  const { which, label, active } = panel
  const { settings, save } = props
  const t = useT()
  // Rows are keyed by id and not by name, which lets a row live on when its template is renamed.
  const { rows, add, change, remove } = useNamedList(props, forksOf(panel))
  const names = rows.map(({ member }) => member.name)
  // An active name that is no longer in the list shows as the built-in default, whose option has
  // an empty value.
  const inUse = names.find(name => name === settings[active]) ?? ''
  const presets = PANEL_PRESETS.filter(preset => preset.for === which || preset.for === 'both')

  // The free name is sought within `add`, in the list as it is at the time of saving, so that a
  // fork added just before counts too.
  const addFork = (base: string, body: string) => void add(list => ({ name: uniqueForkName(base, list), body }))

  // Fits the answer of the bridge to what `TemplateRow` expects, where the result is called
  // `text`, and fills in which panel it is for.
  async function render(documentId: string, body: string) {
    const { html: text, error } = await globalThis.tomarel.previewPanel({ documentId, which, body })
    return { text, error }
  }

  // Choosing the built-in default saves undefined instead of the empty value of its option.
  return (
    <section className="tq-prefs__group" aria-label={t(label)}>
      <div className="tq-formrow">
        <b>{t(label)}</b>
        <span className="tq-gap" />
        <span>{t('prefs.activeTemplate')}</span>
        <select
          className="tq-input"
          aria-label={t('prefs.activeTemplate')}
          value={inUse}
          onChange={({ target }) => void save({ [active]: target.value || undefined })}
        >
          <option value="">{t('prefs.builtinDefault')}</option>
          {names.map(name => (
            <option key={name} value={name}>
              {name}
            </option>
          ))}
        </select>
      </div>
      {rows.length === 0 && <Hint text={t('prefs.noForks')} />}
      {rows.map(({ id, member }) => (
        <TemplateRow
          key={id}
          template={member}
          taken={names.filter(name => name !== member.name)}
          mode="html"
          frameTitle={t('prefs.panelPreview')}
          render={render}
          onChange={patch => change(id, patch)}
          onRemove={() => void remove(id)}
        />
      ))}
      <div className="tq-formrow">
        <button
          className="tq-btn"
          title={t('prefs.forkDefaultTitle')}
          onClick={oneClick(() => addFork(t('prefs.forkBaseName'), defaultPanelBody(which)))}
        >
          {t('prefs.forkDefault')}
        </button>
        <AddChoice
          prompt={t('prefs.newForkFromPreset')}
          title={t('prefs.loadPresetTitle')}
          options={presets.map(({ name }) => [name, name])}
          add={chosen => addFork(chosen, presets.find(({ name }) => name === chosen)!.body)}
        />
      </div>
    </section>
  )
}
