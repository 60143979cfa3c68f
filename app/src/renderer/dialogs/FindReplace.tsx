// Finds text in the fields of the entries on show and replaces it, after a look at what would change.

import { useState } from 'react'
import type { FindReplaceResult } from '#core/shared/contract.ts'
import { FormRow } from '../parts/FormRow.tsx'
import { Modal } from '../parts/Modal.tsx'
import { isEnter } from '../parts/isEnter.ts'
import { oneClick } from '../parts/oneClick.ts'
import { Rich } from '../parts/Rich.tsx'
import { useStore, useT } from '../state/store.ts'
import { visibleRows } from '../state/listing.ts'
import type { DialogProps } from './index.tsx'

/**
 * Sends a search to the store's findReplace, first without applying it for a preview, then with
 * apply set once the user presses the replace button. Both ways go through run, and the answer
 * lands in one result state that Result draws. A change to the search drops that result, whereas a
 * change to the replacement text asks again for the entries already listed, so that their excerpts
 * follow the typing. These names are the fields that the search can be narrowed to.
 */
const FIELD_OPTIONS =
  'Title Author Editor Journal Booktitle Year Publisher Keywords Abstract Note Annote Doi Url'.split(' ')

/**
 * Length of an excerpt in UTF-16 units, not counting the ellipses.
 */
const EXCERPT = 60

/** Two texts up to a length, each from a little before the place where they begin to differ. */
function excerpts(before: string, after: string): [string, string] {
  let start = 0
  // Stops at the first unit that differs. When the second text is the shorter one, reading past
  // its end gives undefined, which differs too.
  while (start < before.length && before[start] === after[start]) start++
  // A difference within the first 30 units is in view anyway, so the excerpt starts at 0, as it
  // does for equal texts. Otherwise 20 units of shared text lead up to it: a difference at 100
  // gives a start of 80 and shows 80 to 139.
  start = start < EXCERPT / 2 || before === after ? 0 : start - EXCERPT / 3
  // Both texts are cut from the same start, so that they line up. An ellipsis marks a side only
  // where something was left out.
  const excerpt = (text: string) =>
    (start ? '…' : '') + text.slice(start, start + EXCERPT) + (text.length > start + EXCERPT ? '…' : '')
  return [excerpt(before), excerpt(after)]
}

export function FindReplace({ onClose }: DialogProps) {
  const t = useT()
  const findReplace = useStore(state => state.findReplace)
  const group = useStore(state => state.groups.find(({ id }) => id === state.selectedGroupId)?.name)
  // Undefined stands for no search text in the library, which differs from a search that leaves 0
  // rows: the latter is still told in the aside.
  const filtered = useStore(state => (state.searched.trim() ? visibleRows(state).length : undefined))
  const [search, setSearch] = useState({ field: '', find: '', regex: false, caseSensitive: false })
  const [replace, setReplace] = useState('')
  const [result, setResult] = useState<FindReplaceResult>()
  const [busy, setBusy] = useState(false)

  const { field, find, regex, caseSensitive } = search
  // The field key is left out altogether unless a field is picked.
  const options = { find, replace, regex, caseSensitive, ...(field && { field }) }

  async function run(apply: boolean) {
    if (!find) return
    setBusy(true)
    // The preview and the real replacement are the same call and differ only in apply, so both
    // work on the same options.
    setResult(await findReplace({ ...options, apply }))
    setBusy(false)
  }

  /** What was found for another search says nothing about this one. */
  function change(part: Partial<typeof search>) {
    setSearch({ ...search, ...part })
    setResult(undefined)
  }

  /** The entries found show at once what would become of them. */
  async function changeReplacement(text: string) {
    setReplace(text)
    // Without matches on show, or once the replacement has been applied, there is no preview to
    // renew and the new text is just kept for the next run.
    if (!result?.matches.length || result.applied) return
    const itemIds = result.matches.map(({ itemId }) => itemId)
    // The new text is passed explicitly, because options still holds the one from the last render.
    // The ids keep the request to the entries already listed.
    const { matches } = await findReplace({ ...options, replace: text, itemIds, apply: false })
    // Only the matches are exchanged, the totals stay. If the search was changed during the wait,
    // the result is gone by now and must not come back.
    setResult(now => now && { ...now, matches })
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
          <button className="tq-btn tq-btn--primary" disabled={busy || !find} onClick={oneClick(() => run(true))}>
            {t('fr.replaceAll')}
          </button>
        </>
      }
    >
      <FormRow label={t('fr.field')}>
        {id => (
          <select id={id} className="tq-input" value={field} onChange={event => change({ field: event.target.value })}>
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
            onChange={event => change({ find: event.target.value })}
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
            onChange={event => void changeReplacement(event.target.value)}
          />
        )}
      </FormRow>
      <div className="tq-formrow tq-formrow--tick">
        <label>
          <input type="checkbox" checked={regex} onChange={event => change({ regex: event.target.checked })} />{' '}
          {t('fr.regex')}
        </label>
        <label>
          <input
            type="checkbox"
            checked={caseSensitive}
            onChange={event => change({ caseSensitive: event.target.checked })}
          />{' '}
          {t('fr.caseSensitive')}
        </label>
      </div>
      {result && !result.error && <Result {...result} />}
    </Modal>
  )
}

/**
 * Rendered only for a result without an error. The matches may be fewer than the fields counted:
 * with 50 matches for 120 fields, the last line tells of 70 more. Once applied, the summary stands
 * alone.
 */
function Result({ matches, fields, total, applied }: FindReplaceResult) {
  const t = useT()
  return (
    <>
      <p role="status">
        <Rich text={t(applied ? 'fr.resultSummary' : 'fr.resultPreview', { total, fields })} />
      </p>
      {!applied && fields > 0 && (
        <ul className="tq-matches">
          {matches.map(({ itemId, citeKey, field, before, after }) => {
            const [was, becomes] = excerpts(before, after)
            return (
              <li key={`${itemId} ${field}`} className="tq-match" title={after}>
                <code>{citeKey}</code> · <span className="tq-hint">{field}:</span> <del>{was}</del> →{' '}
                <ins>{becomes}</ins>
              </li>
            )
          })}
          {fields > matches.length && (
            <li className="tq-match tq-hint">{t('fr.andMore', { count: fields - matches.length })}</li>
          )}
        </ul>
      )}
    </>
  )
}
