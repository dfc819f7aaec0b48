/*
 * Shows the results of one tool as a filter bar over a virtual list, with a button for older
 * pages. A `ToolResultStore` made here holds the filter and the rows; the bar and the rows receive
 * that store and act on it directly. Jumps, previews and forwarding go up to the caller.
 */
import { useRef } from 'react'
import { useOwnedStore, useStore } from '../../../base/index.ts'
import { Button, Notice, RetryNotice } from '../../../ui/index.ts'
import type { GallerySource } from '../../gallery/gallery-source.ts'
import type { CollaborationFileEntry } from '../../history/file-entries.ts'
import { VirtualMessageList } from '../../stream/virtual-message-list.tsx'
import { filesGallerySource } from './files-gallery-source.ts'
import { ConversationFilesHeader, PinHeader, SearchHeader } from './filter-bars.tsx'
import { ConversationFileRow, PinRow, SearchRow } from './result-rows.tsx'
import { type ToolResultDependencies, ToolResultStore, type ToolResults } from './tool-result-store.ts'
import './results.css'

interface ConversationToolResultsProps extends ToolResultDependencies {
  onLocate: (messageId: string) => void
  onPreview: (file: CollaborationFileEntry, source?: GallerySource) => void
  onForward?: (messageId: string) => void
}

/**
 * Picks the bar and the row by tool, so the component below needs no branches for them. A further
 * tool needs an entry here.
 */
const views = {
  search: { Header: SearchHeader, Row: SearchRow },
  'message-pins': { Header: PinHeader, Row: PinRow },
  files: { Header: ConversationFilesHeader, Row: ConversationFileRow },
}

/** One tool of one conversation: another needs another `key`. */
export function ConversationToolResults({
  onLocate,
  onPreview,
  onForward,
  ...dependencies
}: ConversationToolResultsProps) {
  const { conversation, tool } = dependencies
  // Built from the props by a factory, which is why a change of conversation or tool has to come
  // with a new `key`.
  const store = useOwnedStore(() => new ToolResultStore(dependencies))
  const results = useStore(store)
  const { rows, olderCursor, listRevision, loading, error } = results
  const viewport = useRef<HTMLDivElement>(null)
  const { Header, Row } = views[tool]

  // Only the files tool lets the preview page on to neighbouring files. The source starts from
  // `store.state` as it is at the click, not as it was when this was drawn.
  const preview = (file: CollaborationFileEntry) =>
    onPreview(file, tool === 'files' ? filesGallerySource(conversation, store.state) : undefined)

  // A new `listRevision` mounts a new list. Reading positions are reported with the revision they
  // were seen in, so one from a replaced list can be told apart. The button for more depends on
  // the cursor and not on the rows, so an empty page still lets the user go on.
  return (
    <>
      <Header store={store} />
      {error && (
        <RetryNotice data-flush="" onRetry={() => store.retry()}>
          {error}
        </RetryNotice>
      )}
      {results.lacksNames && (
        <Notice flush>部分历史附件缺少名称元数据，可能无法按名称匹配。可按类型或时间浏览。</Notice>
      )}
      <div ref={viewport} className="collaboration-results">
        {rows.length > 0 && (
          <VirtualMessageList
            key={listRevision}
            items={rows}
            viewport={viewport}
            follower={{ following: false }}
            reading={store.reading}
            onReading={position => store.noteReading(listRevision, position)}
          >
            {({ entry }) => (
              <Row
                conversation={conversation}
                store={store}
                entry={entry}
                onForward={onForward}
                onLocate={() => onLocate(entry.message_id)}
                onPreview={preview}
              />
            )}
          </VirtualMessageList>
        )}
        {rows.length === 0 && !loading && !error && <p>{emptyTextOf(results)}</p>}
        {olderCursor && (
          <Button variant="ghost" disabled={loading} onClick={() => store.loadMore()}>
            {loading ? '正在加载…' : '加载更多'}
          </Button>
        )}
      </div>
    </>
  )
}

/**
 * Called only with no rows, no loading and no error. A missing filter is checked first, because
 * nothing has been searched for yet.
 */
function emptyTextOf({ requiresFilter, olderCursor }: ToolResults): string {
  if (requiresFilter) return '输入关键词，或选择类型、发送人及时间查找历史消息。'
  // A remaining cursor means that older pages may still hold something, so the text must not say
  // that nothing matches.
  return olderCursor ? '本页资源已不可用，可继续加载。' : '暂无符合条件的内容'
}
