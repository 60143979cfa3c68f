// The blocks that show one entry: preview card, citation, cite key and type, fields, notes, attachments.

import { useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { isInvalidCiteKeyChar, UNREADABLE_IN_CITE_KEY } from '#core/formats/sanitize.ts'
import { nameInBiblatex } from '#core/model/biblatex.ts'
import type { FieldView, FileRef, ItemDetail } from '#core/shared/contract.ts'
import { leaveOnEnter, useCommitWhileTyping, useDraft } from '../parts/draft.ts'
import { CodeEditor, getEditorReady } from '../parts/lazyEditor.tsx'
import { FieldRow, NewFieldRow, fieldEditorKind } from './fields.tsx'
import { IconButton } from '../parts/IconButton.tsx'
import { Icon } from '../parts/icons.tsx'
import { hasMath, typesetMath } from '../parts/math.tsx'
import { oneClick } from '../parts/oneClick.ts'
import { attachedFiles, clickMarked, openFile, openFilesMenu } from './panel.tsx'
import { citeStyleLabel, useStore, useT } from '../state/store.ts'

/** Offered while the page holds no entry types from the main process. */
export const ENTRY_TYPES =
  'article book inbook incollection inproceedings conference proceedings phdthesis mastersthesis techreport manual misc unpublished booklet'.split(
    ' ',
  )

/** Links in rendered HTML have no address that a browser knows, so the Tab key would pass them by. */
function reachLinks(host: HTMLElement): void {
  // `pressLink` goes by this role, so an element that is not marked here doesn't answer to Enter.
  for (const link of host.querySelectorAll<HTMLElement>('a, [data-cite], [data-thumb]')) {
    link.tabIndex = 0
    link.role = 'link'
  }
}

/** More than anyone reads in one paragraph. Each formula that is typeset lays out anew all that stands around it. */
const MOST_CHARACTERS = 50_000

/** Shows HTML that the main process rendered, and of a paragraph without end its beginning. */
export function showHtml(host: HTMLElement, html: string): void {
  // What is parsed into a template is not laid out, so overlong text can be cut before it costs
  // anything.
  const content = document.createElement('template')
  content.innerHTML = html
  const texts = document.createTreeWalker(content.content, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    // The limit holds for each text node, not for the whole: one of 60,000 characters keeps 50,000
    // and an ellipsis, while two of 40,000 each stay as they are.
    if (text.length > MOST_CHARACTERS) text.data = `${text.data.slice(0, MOST_CHARACTERS)}…`
  }
  // Moves the nodes out of the template and drops what the host showed before. `reachLinks`
  // searches the host, so it has to come after.
  host.replaceChildren(content.content)
  reachLinks(host)
}

/** Enter does what the pointer does there: files open with a double click. */
export function pressLink({ key, target }: KeyboardEvent): void {
  // Only a link that has the focus itself counts. Enter in any other element is left to that
  // element.
  if (key !== 'Enter' || !(target instanceof HTMLElement) || target.role !== 'link') return
  // Compared with undefined because the attribute may be there without a value, which reads as an
  // empty string and still means a double click.
  const press = target.dataset.thumb === undefined ? 'click' : 'dblclick'
  // It has to bubble, since the click handlers sit on the elements around the link and not on the
  // link itself.
  target.dispatchEvent(new MouseEvent(press, { bubbles: true, cancelable: true }))
}

/** HTML that the main process rendered, its math typeset. React must not redraw what the typesetter changed. */
function RenderedHtml({
  html,
  className,
  onClick,
}: {
  html: string
  className: string
  onClick: (event: MouseEvent) => void
}) {
  const host = useRef<HTMLDivElement>(null)
  // Runs again only when the HTML differs. A render for any other reason leaves the typeset
  // formulas in place.
  useLayoutEffect(() => {
    showHtml(host.current!, html)
    // Typesetting works on what is already in the host, so it follows `showHtml`. It isn't
    // awaited: the text can be read meanwhile.
    if (hasMath(html)) void typesetMath(host.current!)
  }, [html])
  return <div ref={host} className={className} onClick={event => onClick(event.nativeEvent)} onKeyDown={pressLink} />
}

export function PreviewCard({ detail }: { detail: ItemDetail }) {
  if (!detail.previewHtml) return null
  return (
    <RenderedHtml
      className="tq-preview"
      html={detail.previewHtml}
      onClick={event => {
        // The click may land on an icon or a word inside the mark, so the nearest marked ancestor
        // decides. A mark for files opens their menu; all else goes to `clickMarked`, which is
        // told to heed `open-url` only.
        const mark = (event.target as Element).closest('[data-open-url], [data-open-files]')
        if (mark?.hasAttribute('data-open-files')) openFilesMenu(mark, attachedFiles(detail))
        else clickMarked(event, ['open-url'])
      }}
    />
  )
}

export function CitationBlock({ detail }: { detail: ItemDetail }) {
  const t = useT()
  const documentId = useStore(state => state.documentId)
  const styleId = useStore(state => state.settings.defaultCiteStyle)
  const styles = useStore(state => state.citationStyles)
  // Empty until the first answer arrives, and until then the block shows its heading without a
  // body.
  const [html, setHtml] = useState('')

  useEffect(() => {
    if (!documentId) return
    // Answers may arrive in another order than they were asked for. The cleanup clears this flag
    // when the entry, document or style changes, so a late answer can't replace a newer citation.
    let current = true
    globalThis.tomarel.formatCitation({ documentId, itemId: detail.id, styleId }).then(
      answer => current && setHtml(answer.html),
      () => {},
    )
    return () => {
      current = false
    }
  }, [documentId, detail, styleId])

  return (
    <div className="tq-cite">
      <div className="tq-cite__head">
        {t('detail.citation')}
        <span className="tq-cite__style" title={t('detail.citationStyleTitle')}>
          {citeStyleLabel(styles, styleId)}
        </span>
      </div>
      {html && (
        <RenderedHtml className="tq-cite__body" html={html} onClick={event => clickMarked(event, ['open-url'])} />
      )}
    </div>
  )
}

/**
 * These characters are allowed but bring a warning: `smith&jones` can be saved, and the user is
 * told that it is fragile.
 */
const FRAGILE = /[&$^]/

/** Drops what no cite key can hold. */
const filterCiteKeyInput = (text: string): string =>
  Array.from(text)
    .filter(character => !isInvalidCiteKeyChar(character.codePointAt(0)!))
    .join('')

export function Identity({ detail }: { detail: ItemDetail }) {
  const t = useT()
  const edit = useStore(state => state.edit)
  const entryTypes = useStore(state => state.entryTypes)
  const itemId = detail.id
  // `text` is what stands in the input, which may differ from the stored key until the blur
  // commits it. Enter leaves the input through `leaveOnEnter`, so it takes the same way.
  const {
    value: text,
    type,
    commit,
  } = useDraft(detail.citeKey, citeKey => edit({ kind: 'setCiteKey', itemId, citeKey }))
  // Spaces around the key don't count: `knuth84 ` is the same key as `knuth84`. If nothing is
  // left, the blur commits the stored key, so an entry never loses its key by an emptied input.
  const key = text.trim()
  // For the stored key the detail already says whether it is taken. The other keys are fetched
  // only once the text differs.
  const isOther = key !== detail.citeKey
  const otherKeys = useOtherKeys(detail, isOther)
  // Only the first that applies is told, the gravest before the others: `a&b` that another entry
  // has is reported as a duplicate, not as fragile. Until the other keys have arrived their set is
  // empty, and no duplicate is reported.
  const warning = !key
    ? t('detail.citeKeyEmpty')
    : (isOther ? otherKeys.has(key) : detail.citeKeyTaken)
      ? t('detail.citeKeyDuplicate')
      : UNREADABLE_IN_CITE_KEY.test(key)
        ? t('detail.citeKeyUnreadable')
        : FRAGILE.test(key)
          ? t('detail.citeKeyFragile')
          : undefined

  // If the entry's own type is not among these names, the select puts it in front of them.
  // Otherwise the select would have no option for its value.
  const names = entryTypes.length ? entryTypes.map(({ name }) => name) : ENTRY_TYPES
  return (
    <section className="tq-identity">
      <div className="tq-field">
        <label className="tq-field__name" htmlFor="cite-key">
          {t('column.citeKey')}
        </label>
        <div className="tq-field__editor">
          <input
            id="cite-key"
            className={`tq-input tq-mono${warning ? ' tq-input--warn' : ''}`}
            aria-invalid={warning !== undefined}
            aria-describedby="cite-key-warning"
            value={text}
            spellCheck={false}
            onChange={({ target }) => {
              const allowed = filterCiteKeyInput(target.value)
              // Assigning `value` sends the caret to the end, so its place is worked out from the
              // text before it. When a forbidden character is typed between `ab` and `cd`, the
              // text up to the caret has three characters, of which two remain, and the caret goes
              // to 2.
              if (allowed !== target.value) {
                // The caret stays where the dropped characters were typed.
                const caret = filterCiteKeyInput(target.value.slice(0, target.selectionStart!)).length
                // Set on the element before `type` is called, so that React finds the value it
                // wants already there and doesn't assign it again, which would move the caret.
                target.value = allowed
                target.setSelectionRange(caret, caret)
              }
              type(allowed)
            }}
            onBlur={() => commit(key || detail.citeKey, key || detail.citeKey)}
            onKeyDown={leaveOnEnter}
          />
          <span id="cite-key-warning" className="tq-identity__warning" role="status">
            {warning && (
              <span role="img" aria-label={warning} title={warning}>
                <Icon name="warning" />
              </span>
            )}
          </span>
          <button
            className="tq-btn"
            title={t('detail.generateTitle')}
            onClick={oneClick(() => edit({ kind: 'generateCiteKey', itemId }))}
          >
            {t('detail.generate')}
          </button>
        </div>
      </div>
      <div className="tq-field">
        <label className="tq-field__name" htmlFor="entry-type">
          {t('column.type')}
        </label>
        <div className="tq-field__editor">
          <select
            id="entry-type"
            className="tq-input"
            value={detail.type}
            onChange={event => void edit({ kind: 'setType', itemId, entryType: event.target.value })}
          >
            {(names.includes(detail.type) ? names : [detail.type, ...names]).map(name => (
              <option key={name}>{name}</option>
            ))}
          </select>
        </div>
      </div>
    </section>
  )
}

/** The cite keys of the document's other entries, once they are wanted: a window for one entry lists no rows. */
function useOtherKeys(detail: ItemDetail, wanted: boolean): ReadonlySet<string> {
  const documentId = useStore(state => state.documentId)
  const [keys, setKeys] = useState<ReadonlySet<string>>(new Set())
  useEffect(() => {
    // Most visits to an entry end here, without a request. Keys fetched earlier are kept, but
    // `Identity` doesn't look at them while its text is the stored key.
    if (!documentId || !wanted) return
    let current = true
    // The entry's own row is left out by id, not by key, so that another entry with the same key
    // still counts as a duplicate.
    globalThis.tomarel.listPublications({ documentId, offset: 0, limit: -1 }).then(
      ({ rows }) => current && setKeys(new Set(rows.flatMap(row => (row.id === detail.id ? [] : [row.citeKey])))),
      () => {},
    )
    // An answer that comes after the entry has changed or the component has gone is dropped.
    return () => {
      current = false
    }
  }, [documentId, detail, wanted])
  return keys
}

/** The fields in places that they keep while the entry is shown, whichever of them are filled or emptied meanwhile. */
function useKeptPlaces(entry: string, fields: FieldView[]): FieldView[] {
  const [kept, keep] = useState({ entry, names: [] as string[] })
  // Another entry, or another type of the same one, starts without remembered places, since the
  // caller puts both into `entry`.
  const before = kept.entry === entry ? kept.names : []
  // Names are only added, never taken away. After `title, year`, fields `year, doi` give `title,
  // year, doi`: if `title` comes back, it stands first again. Lower case makes `DOI` and `doi` one
  // place.
  const names = [...new Set([...before, ...fields.map(({ name }) => name.toLowerCase())])]
  // Setting state during a render makes React render again at once. The condition keeps that from
  // going on forever: the second time the entry is the same and no name is new.
  if (kept.entry !== entry || names.length > before.length) keep({ entry, names })
  const place = ({ name }: FieldView) => names.indexOf(name.toLowerCase())
  // `toSorted` leaves the given array alone and returns the same field objects. `Fields` needs
  // that, because it finds its templates again by identity.
  return fields.toSorted((a, b) => place(a) - place(b))
}

/** The field of the notes, which `fields` leaves out: they have a section of their own. */
const notesOf = ({ notesRaw: text }: ItemDetail): FieldView[] =>
  text ? [{ name: 'Annote', value: text, rawValue: text, isInherited: false, kind: 'plain', required: false }] : []

export function Fields({ detail }: { detail: ItemDetail }) {
  const t = useT()
  const entryTypes = useStore(state => state.entryTypes)
  const [newRows, setNewRows] = useState<{ itemId: string; rows: number[] }>({ itemId: detail.id, rows: [] })
  // Rows opened for another entry are ignored by their id, so no effect has to clear them when the
  // selection changes.
  const rows = newRows.itemId === detail.id ? newRows.rows : []
  const setRows = (next: number[]) => setNewRows({ itemId: detail.id, rows: next })
  // Undefined while the types are not loaded or when the type is unknown. Then nothing is offered,
  // and only the fields that the entry has are shown.
  const type = entryTypes.find(({ name }) => name.toLowerCase() === detail.type.toLowerCase())

  // What the type offers and the entry lacks.
  const there = new Set(detail.fields.map(field => field.name.toLowerCase()))
  const offered: FieldView[] = []
  // Required names go first, so a name that stands in both lists is offered once and as required.
  for (const [names, required] of [
    [type?.required ?? [], true],
    [type?.optional ?? [], false],
  ] as const)
    for (const name of names) {
      // A field counts as present under its own name or under the one that `nameInBiblatex` gives
      // for it, so the same thing isn't offered twice.
      if (there.has(name.toLowerCase()) || there.has(nameInBiblatex(name) ?? '')) continue
      there.add(name.toLowerCase())
      offered.push({ name, value: '', rawValue: '', isInherited: false, kind: fieldEditorKind(name), required })
    }

  // One list: a row keeps the focus when its first value makes it a field of the entry.
  const shown = useKeptPlaces(`${detail.id} ${detail.type}`, [...detail.fields, ...offered])

  // A new entry is written from its first empty field on.
  const section = useRef<HTMLElement>(null)
  // Inherited values and the `crossref` that brings them don't count as written, so an entry with
  // nothing else is still new. One without fields is new too.
  const isNew = detail.fields.every(({ name, isInherited }) => isInherited || name.toLowerCase() === 'crossref')
  const isOffered = offered.length > 0
  // The entry types may arrive after the entry, so this runs again once there is something
  // offered. `isNew` is left out of the dependencies on purpose: the focus must not jump when the
  // user empties the last field.
  useEffect(() => {
    if (isNew) section.current!.querySelector<HTMLElement>('.tq-field--template :is(input, textarea)')?.focus()
  }, [detail.id, isOffered])

  // The number of a new row is one more than that of the last open one, not the count of rows:
  // when row 1 of `1, 2` closes, the next is 3, and no key occurs twice. The new rows are also
  // given the notes, which `detail.fields` lacks.
  return (
    <section ref={section}>
      <h3 className="tq-detail__section">{t('view.fields')}</h3>
      {shown.map(field => (
        <FieldRow
          key={`${detail.id} ${field.name}`}
          itemId={detail.id}
          field={field}
          template={offered.includes(field)}
        />
      ))}
      {rows.map(row => (
        <NewFieldRow
          key={row}
          itemId={detail.id}
          fields={[...detail.fields, ...notesOf(detail)]}
          onDone={() => setRows(rows.filter(other => other !== row))}
        />
      ))}
      <div>
        <IconButton
          icon="plus"
          label={t('detail.addField')}
          className="tq-btn--round"
          // An open row that closed at the press would move the button away from under the pointer.
          onMouseDown={event => event.preventDefault()}
          onClick={oneClick(() => setRows([...rows, (rows.at(-1) ?? 0) + 1]))}
        />
      </div>
    </section>
  )
}

const SectionHead = ({ title, action }: { title: string; action?: ReactNode }) => (
  <h3 className="tq-detail__section tq-detail__section--withaction">
    {title}
    {action}
  </h3>
)

export function NotesSection({ detail, readOnly = false }: { detail: ItemDetail; readOnly?: boolean }) {
  // Kept here, outside the keyed `Notes`, so that the editor stays open when another entry is
  // selected, while the draft starts anew with that entry's text.
  const [editing, setEditing] = useState(false)
  return <Notes key={detail.id} detail={detail} readOnly={readOnly} editing={editing} setEditing={setEditing} />
}

/** The notes of one entry. What could not be saved is still there when the editing goes on. */
function Notes(props: { detail: ItemDetail; readOnly: boolean; editing: boolean; setEditing: (on: boolean) => void }) {
  const { readOnly, editing, setEditing } = props
  const { id: itemId, notesRaw, notesHtml } = props.detail
  const t = useT()
  const edit = useStore(state => state.edit)
  const selectByCiteKeys = useStore(state => state.selectByCiteKeys)
  const save = (text: string) => edit({ kind: 'setField', itemId, field: 'Annote', value: text })
  // The draft outlives the editor: pressing the button only swaps what is shown, and `Notes`
  // itself stays mounted.
  const draft = useDraft(notesRaw, save)
  const { value, type, commit } = draft
  useCommitWhileTyping(draft)

  const section = useRef<HTMLElement>(null)
  // Asked for as soon as the notes can be edited, before the button is pressed. Read-only notes
  // don't need it.
  useEffect(() => {
    if (!readOnly) getEditorReady()
  }, [readOnly])
  useEffect(() => {
    // With `nearest` the page moves no further than it must, and not at all if the section is in
    // full view.
    if (editing) section.current!.scrollIntoView({ block: 'nearest' })
  }, [editing])

  return (
    <section ref={section}>
      <SectionHead
        title={t('panel.annotation')}
        action={
          !readOnly && (
            <button className="tq-btn tq-btn--small" onClick={oneClick(() => setEditing(!editing))}>
              {t(editing ? 'detail.done' : 'detail.edit')}
            </button>
          )
        }
      />
      {editing && !readOnly ? (
        <CodeEditor
          label={t('panel.annotation')}
          value={value}
          onChange={type}
          onBlur={text => commit(text, text)}
          placeholder={t('detail.notesPlaceholder')}
          minHeight="160px"
          autoFocus
        />
      ) : notesHtml ? (
        <RenderedHtml
          className="tq-notes"
          html={notesHtml}
          onClick={event => {
            // A citation is looked for first; only a click outside one is handed on as a possible
            // link. One mark can name several entries: `knuth84,lamport94` selects both.
            const cited = (event.target as Element).closest<HTMLElement>('[data-cite]')?.dataset.cite
            if (!cited) return clickMarked(event, ['open-url'])
            event.preventDefault()
            void selectByCiteKeys(cited.split(','))
          }}
        />
      ) : (
        <p className="tq-notes__empty">{t(readOnly ? 'detail.noAnnotation' : 'detail.noAnnotationHint')}</p>
      )}
    </section>
  )
}

export function Attachments({ detail, readOnly = false }: { detail: ItemDetail; readOnly?: boolean }) {
  const t = useT()
  const addAttachment = useStore(state => state.addAttachment)
  const files = attachedFiles(detail)
  // Web links get a list of their own below the files, always read-only, so they have no remove
  // button even in the editor.
  const links = detail.files.filter(file => file.kind === 'url')
  return (
    <section>
      <SectionHead
        title={t('column.attachments')}
        action={
          !readOnly && (
            <button
              className="tq-btn tq-btn--small"
              title={t('detail.attachTitle')}
              onClick={oneClick(() => addAttachment(detail.id))}
            >
              <Icon name="plus" />
              {t('detail.add')}
            </button>
          )
        }
      />
      {files.length ? (
        <FileList itemId={detail.id} files={files} readOnly={readOnly} />
      ) : (
        <p className="tq-files__empty">{t('detail.noAttachments')}</p>
      )}
      {links.length > 0 && (
        <>
          <h3 className="tq-detail__section">{t('detail.links')}</h3>
          <FileList itemId={detail.id} files={links} readOnly />
        </>
      )}
    </section>
  )
}

function FileList({ itemId, files, readOnly }: { itemId: string; files: FileRef[]; readOnly: boolean }) {
  const t = useT()
  const removeAttachment = useStore(state => state.removeAttachment)
  // A file is removed by the name of its field, so one without a field has no remove button. The
  // field also serves as key, with the address in its place where there is none.
  return (
    <ul className="tq-files">
      {files.map(file => (
        <li key={file.field ?? file.url} className="tq-file">
          <button
            className="tq-file__btn"
            title={t('detail.openFile', { name: file.displayName })}
            onClick={() => openFile(file)}
          >
            <Icon name={file.kind === 'url' ? 'link' : 'file'} />
            <span className="tq-file__name">{file.displayName}</span>
          </button>
          {!readOnly && file.field && (
            <IconButton
              icon="close"
              label={t('detail.removeAttachment')}
              className="tq-btn--quiet tq-btn--small"
              onClick={oneClick(() => removeAttachment(itemId, file.field!))}
            />
          )}
        </li>
      ))}
    </ul>
  )
}
