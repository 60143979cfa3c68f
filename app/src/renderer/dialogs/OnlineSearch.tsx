// Searches the hosted sources of publications and imports what the user picks, one hit after the other.

import { useState } from 'react'
import { ONLINE_SOURCES, type OnlineResult } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { Modal } from '../parts/Modal.tsx'
import { useStore, useT } from '../state/store.ts'
import type { DialogProps } from './index.tsx'

/**
 * Sends the query to the chosen source and lists the hits, each with an import button. search
 * clears the last answer before it asks, so old hits never stand under a new query's progress, and
 * take imports one hit through the store. Hits are told apart by object identity: the list of
 * imported ones holds the same objects as the results, and it decides whether a button is disabled
 * and what it says.
 */
export function OnlineSearch({ onClose }: DialogProps) {
  const t = useT()
  const importOnline = useStore(state => state.importOnline)
  // Starts with the first source listed, so that list must not be empty.
  const [source, setSource] = useState<string>(ONLINE_SOURCES[0].id)
  const [query, setQuery] = useState('')
  /** Undefined until a search has been answered. */
  const [results, setResults] = useState<OnlineResult[]>()
  const [searching, setSearching] = useState(false)
  const [error, setError] = useState<string>()
  const [imported, setImported] = useState<OnlineResult[]>([])

  async function search() {
    // The disabled button does not cover a submit from the modal, which calls this function
    // directly, so a running search is checked here as well. A blank query is not sent.
    if (searching || !query.trim()) return
    setSearching(true)
    setError(undefined)
    setResults(undefined)
    // The hits of the next answer are new objects, so the old marks could match none of them.
    setImported([])
    try {
      const answer = await globalThis.tomarel.searchOnline({ source, query })
      setResults(answer.results)
      // Set from the answer even when there are results, so hits and a message can show together.
      setError(answer.error)
    } catch (failure) {
      setError(messageOf(failure))
    }
    // Reached after an answer and after a failure alike, since the catch does not throw again.
    setSearching(false)
  }

  async function take(hit: OnlineResult) {
    // Marked before the import is answered, which disables the button at once and keeps a second
    // click from importing the hit twice.
    setImported(hits => [...hits, hit])
    // A failed import takes back only its own mark. Working from the current list keeps others
    // that run meanwhile: with A and B under way, a failure of A leaves B marked.
    if (!(await importOnline(hit))) setImported(hits => hits.filter(each => each !== hit))
  }

  const count = results?.length ?? 0
  return (
    <Modal
      wide
      list={count > 0}
      title={t('online.title')}
      label={t('online.ariaLabel')}
      aside={count ? t(count === 1 ? 'footer.row' : 'footer.rows', { count }) : ''}
      failure={error}
      bar={
        <>
          <select
            className="tq-input"
            aria-label={t('online.title')}
            value={source}
            onChange={event => setSource(event.target.value)}
          >
            {ONLINE_SOURCES.map(({ id, label }) => (
              <option key={id} value={id}>
                {label}
              </option>
            ))}
          </select>
          <input
            className="tq-input"
            autoFocus
            value={query}
            placeholder={t('online.placeholder')}
            aria-label={t('online.placeholder')}
            onChange={event => setQuery(event.target.value)}
          />
          <button className="tq-btn tq-btn--primary" disabled={searching} onClick={() => void search()}>
            {t(searching ? 'online.searching' : 'online.search')}
          </button>
        </>
      }
      onSubmit={() => void search()}
      onClose={onClose}
    >
      <div role="status">
        {!searching && !results?.length && !error && (
          <p className="tq-modal__empty">{t(results ? 'table.empty' : 'online.prompt')}</p>
        )}
      </div>
      {results?.map((hit, index) => (
        <div className="tq-item" key={index}>
          <div className="tq-item__text">
            <div>{hit.title || t('common.untitled')}</div>
            <div className="tq-hint">
              {[hit.authorsDisplay, hit.year, hit.venue].filter(Boolean).join(' · ')}
              {hit.doi && ` · ${hit.doi}`}
            </div>
          </div>
          <button className="tq-btn tq-btn--small" disabled={imported.includes(hit)} onClick={() => void take(hit)}>
            {t(imported.includes(hit) ? 'online.imported' : 'online.import')}
          </button>
        </div>
      ))}
    </Modal>
  )
}
