// Finds text in the fields of the entries on show and replaces it, after a look at what would change.

import { useState } from 'react'
import type { FindReplaceResult } from '#core/shared/contract.ts'
import { FormRow } from '../parts/FormRow.tsx'
import { Modal } from '../parts/Modal.tsx'
import { isEnter } from '../parts/isEnter.ts'
import { Rich } from '../parts/Rich.tsx'
import { useStore, useT } from '../state/store.ts'
import { visibleRows } from '../state/listing.ts'
import type { DialogProps } from './index.tsx'

const FIELD_OPTIONS =
  'Title Author Editor Journal Booktitle Year Publisher Keywords Abstract Note Annote Doi Url'.split(' ')

const truncate = (text: string, limit = 60) => (text.length > limit ? `${text.slice(0, limit)}…` : text)

export function FindReplace({ onClose }: DialogProps) {
  const t = useT()
  const findReplace = useStore(state => state.findReplace)
  const group = useStore(state => state.groups.find(({ id }) => id === state.selectedGroupId)?.name)
  const filtered = useStore(({ rows, query, ftsIds }) =>
    query.trim() ? visibleRows(rows, query, ftsIds).length : undefined,
  )
  const [field, setField] = useState('')
  const [find, setFind] = useState('')
  const [replace, setReplace] = useState('')
  const [regex, setRegex] = useState(false)
  const [caseSensitive, setCaseSensitive] = useState(false)
  const [result, setResult] = useState<FindReplaceResult>()
  const [busy, setBusy] = useState(false)

  async function run(apply: boolean) {
    if (!find) return
    setBusy(true)
    setResult(await findReplace({ find, replace, regex, caseSensitive, apply, ...(field && { field }) }))
    setBusy(false)
  }

  const scope = [
    group === undefined ? '' : t('fr.inGroup', { name: group }),
    filtered === undefined ? '' : t('fr.filteredScope', { count: filtered }),
  ]
  return (
    <Modal
      className="tq-findreplace"
      title={t('fr.title')}
      label={t('fr.aria')}
      aside={scope.join('')}
      failure={result?.error && t('fr.opError', { error: result.error })}
      onClose={onClose}
      footer={
        <>
          <button className="tq-btn" disabled={busy || !find} onClick={() => void run(false)}>
            {t('fr.find')}
          </button>
          <button className="tq-btn tq-btn--primary" disabled={busy || !find} onClick={() => void run(true)}>
            {t('fr.replaceAll')}
          </button>
        </>
      }
    >
      <FormRow label={t('fr.field')}>
        {id => (
          <select id={id} className="tq-input" value={field} onChange={event => setField(event.target.value)}>
            <option value="">{t('fr.allFields')}</option>
            {FIELD_OPTIONS.map(name => (
              <option key={name}>{name}</option>
            ))}
          </select>
        )}
      </FormRow>
      <FormRow label={t('fr.find')}>
        {id => (
          <input
            id={id}
            className="tq-input"
            autoFocus
            spellCheck={false}
            value={find}
            onChange={event => setFind(event.target.value)}
            onKeyDown={event => isEnter(event) && void run(false)}
          />
        )}
      </FormRow>
      <FormRow label={t('fr.replace')}>
        {id => (
          <input
            id={id}
            className="tq-input"
            spellCheck={false}
            value={replace}
            onChange={event => setReplace(event.target.value)}
          />
        )}
      </FormRow>
      <div className="tq-formrow tq-formrow--tick">
        <label>
          <input type="checkbox" checked={regex} onChange={event => setRegex(event.target.checked)} /> {t('fr.regex')}
        </label>
        <label>
          <input type="checkbox" checked={caseSensitive} onChange={event => setCaseSensitive(event.target.checked)} />{' '}
          {t('fr.caseSensitive')}
        </label>
      </div>
      {result && !result.error && <Result {...result} />}
    </Modal>
  )
}

function Result({ matches, fields, total, applied }: FindReplaceResult) {
  const t = useT()
  return (
    <>
      <p role="status">
        <Rich text={t(applied ? 'fr.resultSummary' : 'fr.resultPreview', { total, fields })} />
      </p>
      {!applied && fields > 0 && (
        <ul className="tq-matches">
          {matches.map(({ itemId, citeKey, field, before, after }) => (
            <li key={`${itemId} ${field}`} className="tq-match" title={after}>
              <code>{citeKey}</code> · <span className="tq-hint">{field}:</span> <del>{truncate(before)}</del> →{' '}
              <ins>{truncate(after)}</ins>
            </li>
          ))}
          {fields > matches.length && (
            <li className="tq-match tq-hint">{t('fr.andMore', { count: fields - matches.length })}</li>
          )}
        </ul>
      )}
    </>
  )
}
