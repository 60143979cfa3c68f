// One template that the user writes, for an export or for a panel: its name, its text, and what it makes of the library.

import { useState } from 'react'
import type { PanelFork } from '#core/shared/settings.ts'
import { useDraft } from '../../parts/draft.ts'
import { IconButton } from '../../parts/IconButton.tsx'
import { oneClick } from '../../parts/oneClick.ts'
import { CodeEditor } from '../../parts/lazyEditor.tsx'
import { useStore, useT } from '../../state/store.ts'
import { TextField } from './rows.tsx'

/**
 * The way a result is shown: as its source, or set as a page in a frame.
 */
type Mode = 'text' | 'html'

/** What a template makes of the library, or why it can't. */
export interface TemplatePreview {
  /**
   * Looked at only when there is no `error`. An empty text is a valid result, for which the text
   * view shows a note.
   */
  text?: string | undefined
  error?: string | undefined
}

interface TemplateRowProps {
  /**
   * Forks of a panel have no `extension`, and their rows leave out that field. An empty string
   * would still show it.
   */
  template: PanelFork & { extension?: string }
  /** Names that other templates have. */
  taken: string[]
  /**
   * Just the view to begin with; the user can switch it.
   */
  mode: Mode
  frameTitle: string
  /**
   * Gets the text as it stands in the editor, which may not be saved yet.
   */
  render: (documentId: string, body: string) => Promise<TemplatePreview>
  /**
   * Gets only the fields that changed, and the caller merges them into the member.
   */
  onChange: (patch: { name?: string; extension?: string; body?: string }) => Promise<void>
  onRemove: () => void
}

/**
 * The name, the extension and the body are saved separately, each when its field is left. What
 * remains of the props goes on to the preview untouched.
 */
export function TemplateRow({ template, taken, onChange, onRemove, ...preview }: TemplateRowProps) {
  const t = useT()
  const { name, extension } = template
  // The draft holds what is typed until the editor loses the focus. The preview reads the same
  // draft, so it can be tried before it is saved.
  const { value: body, type, commit } = useDraft(template.body, text => onChange({ body: text }))

  // A name that is empty or taken gives way to the old one, since names must be unique in a list.
  // For a template APA beside MLA, " MLA " gives APA again, while " Chicago " gives Chicago.
  function readName(text: string) {
    const typed = text.trim()
    return typed && !taken.includes(typed) ? typed : name
  }

  // An extension loses its leading dot, so ".md" becomes "md", and an empty one becomes "txt". The
  // key on the preview makes a renamed template start over, with no result and in its first view.
  return (
    <div className="tq-prefs__box" role="group" aria-label={name}>
      <div className="tq-formrow">
        <TextField
          aria-label={t('prefs.templateName')}
          stored={name}
          read={readName}
          save={to => onChange({ name: to })}
          always
        />
        {extension !== undefined && (
          <TextField
            mono
            className="tq-prefs__ext"
            aria-label={t('prefs.fileExtension')}
            title={t('prefs.outputExtTitle')}
            stored={extension}
            read={text => text.replace(/^\./, '').trim() || 'txt'}
            save={to => onChange({ extension: to })}
            always
          />
        )}
        <IconButton
          icon="close"
          label={t('prefs.deleteTemplate')}
          className="tq-btn--quiet"
          onClick={oneClick(onRemove)}
        />
      </div>
      <CodeEditor
        label={name}
        language="html"
        minHeight="140px"
        value={body}
        onChange={type}
        onBlur={text => commit(text, text)}
      />
      <Preview key={name} {...preview} body={body} />
    </div>
  )
}

function Preview({
  mode: firstMode,
  frameTitle,
  render,
  body,
}: Pick<TemplateRowProps, 'mode' | 'frameTitle' | 'render'> & { body: string }) {
  const t = useT()
  const documentId = useStore(state => state.documentId)
  // The prop counts only when the preview mounts. A later change of the extension doesn't switch
  // the view.
  const [mode, setMode] = useState(firstMode)
  const [preview, setPreview] = useState<TemplatePreview>()

  // Runs on a click, not while typing, so the result shown may be older than the text in the
  // editor. Without an open library it sets an error and never calls `render`.
  function show() {
    if (!documentId) return setPreview({ error: t('prefs.openLibraryToPreview') })
    // A result that carries an error arrives here as well and is shown. When the promise itself is
    // rejected, the earlier preview stays.
    render(documentId, body).then(setPreview, () => {})
  }

  return (
    <>
      <div className="tq-formrow">
        <button className="tq-btn" onClick={show}>
          {t('prefs.preview')}
        </button>
        <span className="tq-gap" />
        {preview && !preview.error && (
          <div className="tq-switch" role="group" aria-label={t('prefs.previewMode')}>
            {(['text', 'html'] as const).map(each => (
              <button
                key={each}
                className={`tq-rptab${each === mode ? ' tq-rptab--on' : ''}`}
                aria-pressed={each === mode}
                onClick={() => setMode(each)}
              >
                {t(each === 'text' ? 'prefs.text' : 'prefs.html')}
              </button>
            ))}
          </div>
        )}
      </div>
      {preview &&
        (preview.error ? (
          <pre className="tq-output tq-error" role="alert">
            {preview.error}
          </pre>
        ) : mode === 'text' ? (
          <pre className="tq-output">{preview.text || t('prefs.empty')}</pre>
        ) : (
          // Scripts, forms and links of the template do nothing here. Each text gets a frame of its own: Chrome leaves one
          // blank whose text changes while it loads.
          <iframe
            key={preview.text}
            className="tq-prefs__frame"
            sandbox=""
            title={frameTitle}
            srcDoc={preview.text ?? ''}
          />
        ))}
    </>
  )
}
