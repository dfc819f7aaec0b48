/*
 * Lays out the conversation pane: the message list, the rail of user messages and the composer,
 * all inside the split with the sub-agents. The state of the workbench chooses between a start
 * page, a hint and the messages of a session. One scroll object is shared by the parts, so the
 * rail and the composer can move the list that the scroll view draws. Coming near the top of the
 * list loads older history.
 */
import { useAfterFirstFrame, useStore } from '../../base/index.ts'
import { UserMessageRail } from '../../composer/index.ts'
import { MessageScroll, type TimelineScroll } from '../../timeline/index.ts'
import { Button, EmptyState } from '../../ui/index.ts'
import { isConversationVisible } from '../page/workspace-layout.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { selectProject, selectSessionId } from '../workbench/selectors.ts'
import type { WorkbenchState } from '../workbench/workbench-store.ts'
import { AgentsSplit } from './agents-split.tsx'
import { ComposerHost } from './composer-host.tsx'
import { SessionMessages } from './session-messages.tsx'
import { jumpToMessage } from './use-conversation-scroll.ts'
import { useSeenMark } from './use-seen-mark.ts'
import './conversation.css'

interface ConversationViewProps {
  page: WorkspaceStore
  scroll: TimelineScroll
}

export function ConversationView({ page, scroll }: ConversationViewProps) {
  // An invisible pane is hidden and not unmounted, so its components keep their state when the
  // user comes back.
  const visible = useStore(page, isConversationVisible)
  const screen = useStore(page.workbench, selectScreen)
  // An archived view gets a composer even without a session id, so one can stand below the start
  // page or the hint.
  const hasComposer = useStore(page.workbench, ({ view }) => Boolean(view?.sessionId || view?.archived))
  const shared = { page, scroll, visible }
  // Runs in hidden panes too, since a hook can't be skipped, and is told whether the conversation
  // can be seen.
  useSeenMark(page, visible)

  return (
    <AgentsSplit {...shared}>
      <div id="vrd-task-conversation" className="vrd-pane vrd-chat-workspace" hidden={!visible}>
        <MessageScroll scroll={scroll} onNearTop={() => page.history.loadOlder()}>
          {screen === 'start' && (
            <EmptyState icon="FolderOpen" heading="在本地项目中开始">
              <p>选择一个文件夹，Virelo 将在该目录中协助你。</p>
              <Button variant="primary" onClick={() => page.projectDialogs.startNew()}>
                新建项目
              </Button>
            </EmptyState>
          )}
          {screen === 'project' && <p className="vrd-conversation-hint">选择会话，或新建一个会话。</p>}
          {screen === 'session' && <SessionMessages page={page} scroll={scroll} />}
        </MessageScroll>
        {screen === 'session' && <Rail {...shared} />}
        {hasComposer && <ComposerHost {...shared} />}
      </div>
    </AgentsSplit>
  )
}

function Rail({ page, scroll, visible }: ConversationViewProps & { visible: boolean }) {
  const state = useStore(page.workbench, ({ view }) => view?.state)
  const hasEarlier = useStore(page.workbench, ({ view }) => view?.hasMoreHistory === true)
  // Takes the session id, so the wait belongs to the session that is open and the rail doesn't
  // hold up the drawing of its messages.
  const isDue = useAfterFirstFrame(useStore(page.workbench, selectSessionId))
  // A view may be there before its state is, and the rail has nothing to list until then.
  if (!state || !isDue) return null
  const { items, navigation, interactions } = state
  return (
    <UserMessageRail
      items={items}
      navigation={navigation}
      interactions={interactions}
      visible={visible}
      hasEarlier={hasEarlier}
      viewport={scroll.viewport}
      content={scroll.content}
      onJump={id => jumpToMessage(page, scroll, id)}
    />
  )
}

/**
 * The order matters: an open session wins over a selected project, and the start page is left for
 * a view with neither. Until there is a view the answer is `loading`, for which nothing is drawn,
 * so the invitation to create a project doesn't flash up at launch.
 */
function selectScreen(state: WorkbenchState): 'loading' | 'start' | 'project' | 'session' {
  if (!state.view) return 'loading'
  if (state.view.sessionId) return 'session'
  return selectProject(state) ? 'project' : 'start'
}
