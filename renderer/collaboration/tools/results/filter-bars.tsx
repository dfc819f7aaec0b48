/*
 * Draws the filter bars above the search results, the pinned messages and the files, from the same
 * few controls. They hold no state: each control reads its value from the `ToolResultStore` and
 * sends edits to `changeFilter`, so the bar and the list share one filter.
 */
import { useStore } from '../../../base/index.ts'
import { Button, Icon, IconButton, Input, isEnter, NativeSelect, SearchInput, Segmented } from '../../../ui/index.ts'
import { emptyFilter, isFiltered } from './tool-filter.ts'
import { maxRows, type ToolResultStore, type ToolResults } from './tool-result-store.ts'

interface BarProps {
  store: ToolResultStore
}

/**
 * Has no entry for 'all', unlike the list for files below, though both write to the same
 * `category` field.
 */
const messageCategories = [
  { value: 'message', label: '消息' },
  { value: 'file', label: '文件' },
  { value: 'image', label: '图片' },
  { value: 'link', label: '链接' },
]

const fileCategories = [
  { value: 'all', label: '全部' },
  { value: 'document', label: '文档' },
  { value: 'image', label: '图片' },
  { value: 'other', label: '其他' },
]

/** A full list has dropped its newest rows. */
const refreshLabel = ({ rows }: ToolResults) => (rows.length >= maxRows ? '刷新，返回最新结果' : '刷新')

export function SearchHeader({ store }: BarProps) {
  // 'all' has no segment in this bar, so it is shown as 'message'. That affects the display alone;
  // the stored filter stays 'all' until the user picks something.
  const { category } = useStore(store).fields
  return (
    <div className="collaboration-filters">
      <QueryField store={store} label="搜索当前会话内容" />
      <Segmented
        aria-label="历史消息类型"
        options={messageCategories}
        value={category === 'all' ? 'message' : category}
        onChange={category => store.changeFilter({ category })}
      />
      <div>
        <SenderAndTime store={store} />
        <ClearFilters store={store} />
      </div>
      <ResultCount store={store} />
    </div>
  )
}

/**
 * Offers the query and the count but no category, sender or time.
 */
export function PinHeader({ store }: BarProps) {
  return (
    <div className="collaboration-filters">
      <QueryField store={store} label="搜索 Pin 消息" />
      <ResultCount store={store} />
    </div>
  )
}

export function ConversationFilesHeader({ store }: BarProps) {
  const results = useStore(store)
  const { fields, rows, olderCursor, loading } = results
  // With older pages left the count is a lower bound: 50 rows and a cursor give "50+ 个文件". No rows
  // give an empty text, and the list below explains why.
  const count = rows.length > 0 ? `${rows.length}${olderCursor ? '+' : ''} 个文件` : ''
  // Clearing is offered here only while a filter is set; the search bar always shows it.
  // Refreshing is disabled during a load, so clicks can't pile up requests.
  return (
    <section className="collaboration-filters" aria-label="会话文件">
      <div>
        <Segmented
          aria-label="文件类型"
          options={fileCategories}
          value={fields.category}
          onChange={category => store.changeFilter({ category })}
        />
        <QueryField store={store} label="搜索会话内的文件" />
        <IconButton label="刷新文件" title={refreshLabel(results)} disabled={loading} onClick={() => store.refresh()}>
          <Icon name="RefreshCw" data-spin={loading ? '' : undefined} />
        </IconButton>
      </div>
      <div>
        <SenderAndTime store={store} />
        {isFiltered(fields) && <ClearFilters store={store} />}
        <span className="vrd-spacer" />
        <small role="status">{loading ? '正在加载…' : count}</small>
        <small>从近到远</small>
      </div>
    </section>
  )
}

/**
 * Each keystroke goes into the filter, and Enter asks the store to apply the query. The field
 * shows what the store holds, so clearing the filters elsewhere empties it too.
 */
function QueryField({ store, label }: BarProps & { label: string }) {
  return (
    <SearchInput
      aria-label={label}
      placeholder={label}
      maxLength={200}
      value={useStore(store).fields.q}
      onChange={event => store.changeFilter({ q: event.target.value })}
      onClear={() => store.changeFilter({ q: '' })}
      onKeyDown={event => isEnter(event) && store.applyQuery()}
    />
  )
}

function SenderAndTime({ store }: BarProps) {
  // Senders come in pages of their own. The button for more stays as long as `authorCursor` is
  // set, whatever the state of the results.
  const { fields, authors, authorCursor } = useStore(store)
  // Ties a control to the filter field of the same name, for both its value and its edits. Each
  // name must therefore be a key of the filter.
  const bound = (name: 'sender' | 'range' | 'from' | 'to') => ({
    value: fields[name],
    // The event is typed by the one part that is read, so the same handler fits the selects and
    // the date inputs. Values arrive as strings, so a range of seven days is '7' and not a number.
    onChange: (event: { target: { value: string } }) => store.changeFilter({ [name]: event.target.value }),
  })
  // An empty value stands for no restriction. The two dates appear only for the range 'custom'.
  return (
    <>
      <NativeSelect size="sm" aria-label="发送人" {...bound('sender')}>
        <option value="">全部发送人</option>
        {authors.map(({ principal_id, display_name }) => (
          <option key={principal_id} value={principal_id}>
            {display_name}
          </option>
        ))}
      </NativeSelect>
      {authorCursor && (
        <Button variant="ghost" size="sm" onClick={() => store.loadAuthors()}>
          更多发送人
        </Button>
      )}
      <NativeSelect size="sm" aria-label="发送时间" {...bound('range')}>
        <option value="">全部时间</option>
        <option value="7">最近 7 天</option>
        <option value="30">最近 30 天</option>
        <option value="custom">自定义日期</option>
      </NativeSelect>
      {fields.range === 'custom' && (
        <span className="collaboration-date-range">
          <Input type="date" aria-label="开始日期" title="开始日期" {...bound('from')} />
          <Input type="date" aria-label="结束日期（含）" title="结束日期（含）" {...bound('to')} />
        </span>
      )}
    </>
  )
}

/**
 * Hands over the whole empty filter in one call, on the same path as a single edit.
 */
function ClearFilters({ store }: BarProps) {
  return (
    <Button variant="ghost" size="sm" onClick={() => store.changeFilter(emptyFilter)}>
      清除筛选
    </Button>
  )
}

function ResultCount({ store }: BarProps) {
  const results = useStore(store)
  const { rows, olderCursor, loading } = results
  // `role="status"` lets a screen reader announce the new count without moving the focus. Beside
  // it, the refresh button's label tells the user when a full list has lost its newest rows.
  return (
    <div>
      <small role="status">
        {loading ? '正在加载…' : `已显示 ${rows.length}${olderCursor ? ' 条以上' : ''} 个结果`}
      </small>
      <span className="vrd-spacer" />
      <Button variant="ghost" size="sm" disabled={loading} onClick={() => store.refresh()}>
        {refreshLabel(results)}
      </Button>
    </div>
  )
}
