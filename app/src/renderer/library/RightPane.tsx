// The pane beside the list: the details of the selected entries, or the assistant.

import { ViewPane } from '../entry/panes.tsx'
import { Icon } from '../parts/icons.tsx'
import { useStore, useT } from '../state/store.ts'
import { AssistantPanel } from './AssistantPanel.tsx'
import { HideButton, PaneSwitch } from './PaneBar.tsx'
import { usePaneWidth } from './Splitter.tsx'

/**
 * Upper limit, in pixels, of the pane's minimum width. With a layout width of 400 the minimum is
 * 260; with 240 it is min(240, 260) = 240, so the minimum never exceeds the width itself.
 */
const LEAST_SIDE_PANE = 260

/**
 * The `rightPaneContent` setting alone decides the body, so the choice lives in the layout and not
 * in this component. The assistant is keyed by `documentId`: another document mounts a new panel,
 * and local state of the old one is not carried over. Its close button leads back to the details,
 * while the bar's hide button puts away the whole pane.
 */
export function RightPane() {
  const t = useT()
  const setLayout = useStore(state => state.setLayout)
  const size = usePaneWidth('rightPaneWidth')
  const content = useStore(state => state.settings.layout.rightPaneContent)
  const documentId = useStore(state => state.documentId)
  const assistant = content === 'assistant'
  const showDetails = () => setLayout({ rightPaneContent: 'details' })
  return (
    <aside className="tq-rightpane" style={{ ...size, minWidth: Math.min(size.width, LEAST_SIDE_PANE) }}>
      <div className="tq-panebar">
        <PaneSwitch
          label={t('panel.content')}
          value={content}
          options={[['details', t('panel.details')]]}
          onChange={showDetails}
        />
        <button
          className={`tq-rptab${assistant ? ' tq-rptab--on' : ''}`}
          aria-pressed={assistant}
          onClick={() => (assistant ? showDetails() : setLayout({ rightPaneContent: 'assistant' }))}
        >
          <Icon name="assistant" />
          {t('panel.claude')}
        </button>
        <span className="tq-gap" />
        <HideButton label={t('panel.hide')} onClick={() => setLayout({ rightPaneVisible: false })} />
      </div>
      {assistant ? (
        <AssistantPanel key={documentId} closeButton={<HideButton label={t('common.close')} onClick={showDetails} />} />
      ) : (
        <ViewPane />
      )}
    </aside>
  )
}
