// The bar that floats over the list while several entries are selected, and changes them all.

import { useEffect, useRef, useState } from 'react'
import { focusTable } from '../parts/focus.ts'
import { Icon } from '../parts/icons.tsx'
import { isEnter } from '../parts/isEnter.ts'
import { useStore, useT } from '../state/store.ts'

/** The gap between the batch bar and a bottom panel below it. */
const PANEL_GAP_PX = 12

export function BatchBar() {
  const t = useT()
  const count = useStore(state => state.selectedIds.length)
  const batchEdit = useStore(state => state.batchEdit)
  const panel = useStore(state => state.settings.layout.bottomPanelVisible)
  const [field, setField] = useState('')
  const [value, setValue] = useState('')
  const [keyword, setKeyword] = useState('')
  const [place, setPlace] = useState<{ left: number; bottom: number }>()
  const bar = useRef<HTMLDivElement>(null)
  const shown = count > 1

  useEffect(() => {
    const centre = document.querySelector('.tq-centre')
    const below = document.querySelector('.tq-bottompanel')
    if (!shown || !panel || !centre || !below) return undefined
    const measure = () => {
      const { left, width } = centre.getBoundingClientRect()
      const half = bar.current!.offsetWidth / 2 + 8
      setPlace({
        left: Math.min(Math.max(left + width / 2, half), innerWidth - half),
        bottom: innerHeight - below.getBoundingClientRect().top + PANEL_GAP_PX,
      })
    }
    const observer = new ResizeObserver(measure)
    observer.observe(centre)
    observer.observe(below)
    addEventListener('resize', measure)
    return () => {
      observer.disconnect()
      removeEventListener('resize', measure)
    }
  }, [shown, panel])

  if (!shown) return null
  const set = () => {
    if (!field.trim()) return
    focusTable()
    void batchEdit({ kind: 'setField', field: field.trim(), value })
    setField('')
    setValue('')
  }
  const changeKeyword = (kind: 'addKeyword' | 'removeKeyword') => {
    if (!keyword.trim()) return
    focusTable()
    void batchEdit({ kind, keyword: keyword.trim() })
    setKeyword('')
  }
  return (
    <div
      ref={bar}
      className="tq-batchbar"
      role="toolbar"
      aria-label={t('batch.actions')}
      style={panel ? place : undefined}
    >
      <span className="tq-batchbar__count" role="status">
        {t('common.itemsSelected', { count })}
      </span>
      <input
        className="tq-input"
        placeholder={t('batch.field')}
        aria-label={t('batch.field')}
        value={field}
        onChange={event => setField(event.target.value)}
      />
      <input
        className="tq-input"
        placeholder={t('batch.value')}
        aria-label={t('batch.value')}
        value={value}
        onChange={event => setValue(event.target.value)}
        onKeyDown={event => isEnter(event) && set()}
      />
      <button className="tq-btn" disabled={!field.trim()} onClick={set}>
        {t('batch.set')}
      </button>
      <input
        className="tq-input"
        style={{ marginLeft: 12 }}
        placeholder={t('batch.keyword')}
        aria-label={t('batch.keyword')}
        value={keyword}
        onChange={event => setKeyword(event.target.value)}
        onKeyDown={event => isEnter(event) && changeKeyword('addKeyword')}
      />
      <button className="tq-btn" disabled={!keyword.trim()} onClick={() => changeKeyword('addKeyword')}>
        <Icon name="plus" />
        {t('batch.addKeyword')}
      </button>
      <button className="tq-btn" disabled={!keyword.trim()} onClick={() => changeKeyword('removeKeyword')}>
        <Icon name="removeMinus" />
        {t('batch.removeKeyword')}
      </button>
    </div>
  )
}
