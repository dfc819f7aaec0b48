/*
 * Shows one page of papers with the search field above and the page turner below. Typing, turning
 * and choosing go straight to the store, whose state comes back through useStore. The store delays
 * the request, not the state, so the field shows a key at once while the old rows stay until the
 * new ones have arrived.
 */
import { useStore } from '../../../base/index.ts'
import { Button, IconButton, PageTurner, RetryNotice, SearchInput } from '../../../ui/index.ts'
import { type LiteratureStore, selectHasNextPage } from '../literature-store.ts'
import { type LiteratureRecord, sourceOf, titleOf } from '../records.ts'

export function RecordList({ store, onShowSidebar }: { store: LiteratureStore; onShowSidebar: () => void }) {
  const state = useStore(store)
  const { keyword, records, selectedId, total, page, loading, error } = state
  // After a failed read, an empty list says nothing about the library.
  const isKnown = records.length > 0 || !error
  // The rows are keyed by page, so a turn builds their container anew and drops its scroll
  // position, while a refresh of the same page keeps it. With 51 records, page 1 has a next page
  // (50 < 51) and page 2 has none (100 < 51 is false).
  return (
    <section className="vrd-literature-list" aria-label="文献列表">
      <header className="vrd-bar">
        <IconButton className="vrd-narrow" icon="PanelLeft" label="展开文献分类" onClick={onShowSidebar} />
        <SearchInput
          aria-label="搜索文献"
          placeholder="搜索标题、期刊或 DOI"
          value={keyword}
          onChange={event => store.search(event.target.value)}
        />
        <Button variant="primary" onClick={() => store.showDialog({ kind: 'editor' })}>
          ＋ 新建文献
        </Button>
      </header>
      {error && (
        <RetryNotice data-flush onRetry={() => store.refresh()}>
          {error}
        </RetryNotice>
      )}
      <div key={page} className="vrd-literature-records" aria-busy={loading}>
        {records.length === 0 && isKnown && (
          <p className="vrd-literature-hint">
            {loading ? '正在读取文献…' : '暂无文献。新建题录后，可关联云盘中的 PDF 原件。'}
          </p>
        )}
        {records.map(record => (
          <RecordRow
            key={record.id}
            record={record}
            selected={record.id === selectedId}
            onSelect={() => store.select(record.id)}
          />
        ))}
      </div>
      <footer>
        {isKnown && <span>共 {total} 篇</span>}
        <span className="vrd-spacer" />
        <PageTurner
          hasPrevious={page > 1}
          hasNext={selectHasNextPage(state)}
          onTurn={step => store.turnTo(page + step)}
        >
          <span>{page}</span>
        </PageTurner>
      </footer>
    </section>
  )
}

interface RecordRowProps {
  record: LiteratureRecord
  selected: boolean
  onSelect: () => void
}

/**
 * The class name and `aria-current` are more than styling. RecordDetail finds the chosen row by
 * both before a deletion, and the library page finds it by `aria-current` when the reader closes,
 * each to give it the focus. Renaming either breaks that without a type error.
 */
function RecordRow({ record, selected, onSelect }: RecordRowProps) {
  const { authors, files, is_favorite } = record
  return (
    <button type="button" className="vrd-row vrd-literature-record" aria-current={selected} onClick={onSelect}>
      <b>{titleOf(record)}</b>
      <small>{authors.join(', ') || '未填写作者'}</small>
      <small>{sourceOf(record)}</small>
      <small>
        {files.length > 0 ? `${files.length} 个原件` : '仅题录'}
        {is_favorite && ' · 已收藏'}
      </small>
    </button>
  )
}
