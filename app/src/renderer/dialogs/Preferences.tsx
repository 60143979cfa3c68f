// The user's preferences in nine sections. There is nothing to confirm: each control saves as soon as it is set or left.

import { useState, type ComponentType } from 'react'
import type { TextKey } from '#core/shared/i18n.ts'
import type { Settings } from '#core/shared/settings.ts'
import { Icon, type IconName } from '../parts/icons.tsx'
import { Modal } from '../parts/Modal.tsx'
import type { SettingsActions } from '../state/settingsActions.ts'
import { useStore, useT } from '../state/store.ts'
import type { DialogProps } from './index.tsx'
import { AssistantSection } from './preferences/AssistantSection.tsx'
import { CitationsSection } from './preferences/CitationsSection.tsx'
import { CiteKeysSection } from './preferences/CiteKeysSection.tsx'
import { DisplaySection } from './preferences/DisplaySection.tsx'
import { FieldsSection } from './preferences/FieldsSection.tsx'
import { FilesSection } from './preferences/FilesSection.tsx'
import { GeneralSection } from './preferences/GeneralSection.tsx'
import { PanelsSection } from './preferences/PanelsSection.tsx'
import { TemplatesSection } from './preferences/TemplatesSection.tsx'

/**
 * Shows one section of the preferences at a time, beside a rail of buttons that switch between
 * them. Rail and pane are drawn from the same table, and one index in component state says which
 * row of it is shown. The section gets the store's current settings and its save action as props,
 * so what it saves comes back to it as new settings through the store. Nothing is collected here
 * for a final save, which is why closing needs no more than `onClose`.
 */
export interface SectionProps {
  settings: Settings
  save: SettingsActions['saveSettings']
}

/**
 * The order of the rows is the order of the rail. The label also serves as the React key of its
 * button, so two rows must not share one.
 */
const SECTIONS: { label: TextKey; icon: IconName; Section: ComponentType<SectionProps> }[] = [
  { label: 'prefs.section.general', icon: 'prefGeneral', Section: GeneralSection },
  { label: 'prefs.section.display', icon: 'prefDisplay', Section: DisplaySection },
  { label: 'prefs.citations', icon: 'prefCitation', Section: CitationsSection },
  { label: 'prefs.citeKeys', icon: 'prefCiteKeys', Section: CiteKeysSection },
  { label: 'prefs.section.files', icon: 'prefFiles', Section: FilesSection },
  { label: 'prefs.section.fields', icon: 'prefFields', Section: FieldsSection },
  { label: 'prefs.section.templates', icon: 'prefTemplates', Section: TemplatesSection },
  { label: 'prefs.panels', icon: 'prefPanels', Section: PanelsSection },
  { label: 'prefs.assistant', icon: 'prefAssistant', Section: AssistantSection },
]

export function Preferences({ onClose }: DialogProps) {
  const t = useT()
  const settings = useStore(state => state.settings)
  const save = useStore(state => state.saveSettings)
  // Lives as long as the dialog is mounted, so the preferences open at the first row again the
  // next time.
  const [shown, setShown] = useState(0)
  // The index is either 0 or one that the rail took from this same table, so the row exists. The
  // pane below is keyed by it: another section mounts afresh.
  const { Section } = SECTIONS[shown]!
  return (
    <Modal className="tq-prefs" title={t('prefs.title')} onClose={onClose}>
      <div className="tq-modal__columns">
        <nav className="tq-rail" aria-label={t('prefs.title')}>
          {SECTIONS.map(({ label, icon }, index) => (
            <button
              key={label}
              className="tq-row"
              autoFocus={index === 0}
              aria-current={index === shown ? 'page' : undefined}
              onClick={() => setShown(index)}
            >
              <Icon name={icon} />
              {t(label)}
            </button>
          ))}
        </nav>
        <div className="tq-prefs__pane" key={shown}>
          <Section settings={settings} save={save} />
        </div>
      </div>
    </Modal>
  )
}
