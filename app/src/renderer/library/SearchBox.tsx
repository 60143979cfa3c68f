// The box whose text decides which rows of the list are shown.

import { useRef } from 'react'
import { focusTable } from '../parts/focus.ts'
import { Icon } from '../parts/icons.tsx'
import { changing } from '../state/changing.ts'
import { visibleRows } from '../state/listing.ts'
import { useStore, useStoreApi, useT } from '../state/store.ts'

export function SearchBox() {
  const t = useT()
  const store = useStoreApi()
  const query = useStore(state => state.query)
  const setQuery = useStore(state => state.setQuery)
  const fullText = useStore(state => state.settings.fullTextSearch)
  const setFullTextSearch = useStore(state => state.setFullTextSearch)
  const found = useRef<Promise<void>>(undefined)

  /** Down leads from the search to its hits: to the first, unless commands act on one of them already. */
  async function selectHit() {
    await found.current
    const state = store.getState()
    const hits = visibleRows(state)
    if (hits[0] && !hits.some(({ id }) => id === state.selectedItemId)) void state.selectItem(hits[0].id)
  }

  return (
    <div className="tq-input tq-search">
      <button
        className={`tq-btn tq-btn--quiet tq-btn--small tq-btn--icon tq-search__pdf${fullText ? ' tq-search__pdf--on' : ''}`}
        aria-pressed={fullText}
        aria-label={t('search.pdfToggle')}
        title={t(fullText ? 'search.pdfOn' : 'search.pdfOff')}
        onClick={() => void setFullTextSearch(!fullText)}
      >
        <Icon name="pdf" />
      </button>
      <input
        className="tq-search__input"
        type="text"
        value={query}
        placeholder={t(fullText ? 'search.placeholderFull' : 'search.placeholder')}
        aria-label={t('search.filter')}
        spellCheck={false}
        onChange={event => {
          found.current = setQuery(event.target.value)
        }}
        onKeyDown={event => {
          if (event.key !== 'ArrowDown') return
          event.preventDefault() // it would scroll the list
          void changing(selectHit) // the next key is for the hit
          focusTable()
        }}
      />
    </div>
  )
}
