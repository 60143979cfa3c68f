// The panel below the list: the notes of the selected entries, or how LaTeX sets them.

import { AnnotationBody } from '../entry/panes.tsx'
import { TexPreviewPane } from '../entry/TexPreview.tsx'
import { useStore, useT } from '../state/store.ts'
import { HideButton, PaneSwitch } from './PaneBar.tsx'

export function BottomPanel() {
  const t = useT()
  const setLayout = useStore(state => state.setLayout)
  const height = useStore(state => state.settings.layout.bottomPanelHeight)
  const content = useStore(state => state.settings.layout.bottomPaneContent)
  return (
    <section className="tq-bottompanel" style={{ height }}>
      <div className="tq-panebar">
        <PaneSwitch
          label={t('panel.content')}
          value={content}
          options={[
            ['annotation', t('panel.annotation')],
            ['tabbed', t('panel.tabbed')],
            ['texPreview', t('panel.texPreview')],
          ]}
          onChange={bottomPaneContent => setLayout({ bottomPaneContent })}
        />
        <span className="tq-gap" />
        <HideButton label={t('panel.hideBottom')} onClick={() => setLayout({ bottomPanelVisible: false })} />
      </div>
      {content === 'texPreview' ? <TexPreviewPane /> : <AnnotationBody tabbed={content === 'tabbed'} />}
    </section>
  )
}
