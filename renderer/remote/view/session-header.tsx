/*
 * Draws the header of a cloud session: its title, sharing, search, and the two buttons that switch
 * between messages and files. What it shows comes from the view's conditions and tab store, and
 * the buttons change the tab through the view.
 */
import { ConversationHeader, useStore, WorkspaceTabButton, WorkspaceTabStrip } from '../../base/index.ts'
import type { TimelineScroll } from '../../timeline/index.ts'
import type { OfSession } from '../conversation/cloud-item.tsx'
import { CloudShareButton } from '../conversation/cloud-sharing.tsx'
import { jumpToItem } from '../conversation/jump-to-item.ts'
import { ConversationSearch } from '../search/conversation-search.tsx'

export function SessionHeader({ view, open, scroll }: OfSession & { scroll: TimelineScroll }) {
  const { sessionId } = open.target
  // Search is offered unless the capability is explicitly false, so a computer that doesn't
  // mention it still gets the button. An untitled session falls back to the project's name.
  const { title, hidden, offersSearch } = useStore(view, ({ conditions, hidden }) => ({
    title: conditions.session?.title || conditions.project?.name || '选择会话',
    hidden,
    offersSearch: conditions.conversationVisible && conditions.capabilities.search !== false,
  }))
  const showsFiles = useStore(view.tabs, () => view.tabs.of(open.key).tab === 'files')

  // Keyed by the open session, the search starts afresh for another one, and its pages are read
  // from that session's history. The files button works both ways, back to the messages when files
  // are shown, and is disabled until a session is chosen.
  return (
    <ConversationHeader title={title} active={!hidden}>
      <CloudShareButton view={view} open={open} />
      {sessionId && offersSearch && (
        <ConversationSearch
          key={open.key}
          sessionId={sessionId}
          readPage={({ query, cursor }, signal) => open.history.search(query, cursor ?? undefined, signal)}
          onJump={id => jumpToItem(scroll, id)}
        />
      )}
      <WorkspaceTabStrip>
        <WorkspaceTabButton isOpen={!showsFiles} onClick={() => view.changeTab({ tab: 'messages' })}>
          对话
        </WorkspaceTabButton>
        <WorkspaceTabButton
          closes
          isOpen={showsFiles}
          title={showsFiles ? '收起文件区' : '展开项目文件'}
          disabled={!sessionId}
          onClick={() => view.changeTab({ tab: showsFiles ? 'messages' : 'files' })}
        >
          文件
        </WorkspaceTabButton>
      </WorkspaceTabStrip>
    </ConversationHeader>
  )
}
