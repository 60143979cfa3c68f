// The window's lowest line: how many entries the list shows, what is under way, what went wrong.

import { visibleRows } from '../state/listing.ts'
import { useStore, useT } from '../state/store.ts'

export function Footer() {
  const t = useT()
  const open = useStore(state => state.documentId !== undefined)
  const total = useStore(state => state.total)
  // While a large library loads, it has more rows than the list.
  const shown = useStore(state => (state.searched.trim() ? visibleRows(state).length : state.total))
  const group = useStore(state => state.groups.find(({ id }) => id === state.selectedGroupId)?.name)
  const loading = useStore(state => state.loading)
  const importing = useStore(state => state.importing)
  const summary = useStore(state => state.importSummary)
  const error = useStore(state => state.error)

  const count =
    shown === total
      ? t(total === 1 ? 'footer.row' : 'footer.rows', { count: total })
      : t('footer.rowsOf', { filtered: shown, total })
  const imported = summary
    ? (
        [
          ['footer.importCreated', summary.created],
          ['footer.importLinked', summary.linked],
          ['footer.importReview', summary.review],
        ] as const
      )
        .filter(([, number]) => number > 0)
        .map(([key, number]) => t(key, { count: number }))
    : []
  return (
    <footer className="tq-footer">
      <div role="status" aria-atomic={false}>
        {open && (
          <span>
            {group ? `${group}: ` : ''}
            {count}
          </span>
        )}
        {loading && <span>{t('common.loading')}</span>}
        {importing && <span>{t('footer.importing')}</span>}
        {!importing && imported.length > 0 && <span>{t('footer.imported', { parts: imported.join(', ') })}</span>}
      </div>
      {error && (
        <span className="tq-footer__error" role="alert">
          {t('footer.error', { error })}
        </span>
      )}
    </footer>
  )
}
