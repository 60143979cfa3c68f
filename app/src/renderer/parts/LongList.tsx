// A list that may have thousands of rows: only those near the viewport exist in the page. What it stands in scrolls.

import { defaultRangeExtractor, useVirtualizer, type Range } from '@tanstack/react-virtual'
import { useRef, type KeyboardEvent, type ReactNode } from 'react'

const OVERSCAN = 8

export function LongList({
  count,
  rowHeight,
  children: row,
}: {
  count: number
  /** That of most rows; each is measured once it is drawn. */
  rowHeight: number
  children: (index: number) => ReactNode
}) {
  const list = useRef<HTMLUListElement>(null)
  const focused = useRef(0)
  const virtual = useVirtualizer({
    count,
    getScrollElement: () => list.current?.parentElement ?? null,
    estimateSize: () => rowHeight,
    overscan: OVERSCAN,
    // The row with the focus stays in the page when it is scrolled away, or the focus would be lost.
    rangeExtractor: (range: Range) =>
      [...new Set([...defaultRangeExtractor(range), Math.min(focused.current, count - 1)])].sort((a, b) => a - b),
  })
  // The browser's own way to an end stops where rows on it turn out to be higher than others.
  function onKeyDown(event: KeyboardEvent) {
    const end = { Home: 0, End: count - 1 }[event.key]
    if (end === undefined) return
    event.preventDefault()
    virtual.scrollToIndex(end)
  }

  return (
    <ul
      ref={list}
      className="tq-longlist"
      style={{ height: virtual.getTotalSize() }}
      tabIndex={-1} // a press on its text gives it the keys
      onKeyDown={onKeyDown}
    >
      {virtual.getVirtualItems().map(({ index, start }) => (
        // Keyed by its place: when a row goes, the focus stays where it was, now on the next one.
        <li
          key={index}
          ref={virtual.measureElement}
          data-index={index}
          style={{ top: start }}
          onFocus={() => {
            focused.current = index
          }}
        >
          {row(index)}
        </li>
      ))}
    </ul>
  )
}
