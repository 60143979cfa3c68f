// Which model the assistant asks. Its key is given to the assistant itself.

import { useT } from '../../state/store.ts'
import type { SectionProps } from '../Preferences.tsx'
import { Hint, TextRow } from './rows.tsx'

export function AssistantSection({ settings, save }: SectionProps) {
  const t = useT()
  return (
    <>
      <h2>{t('prefs.assistant')}</h2>
      <TextRow mono label={t('prefs.model')} stored={settings.agentModel} save={agentModel => save({ agentModel })} />
      <Hint under text={t('prefs.assistantHint')} />
    </>
  )
}
