/*
 * Draws the header of the local session: its title, the actions on the conversation and the tabs.
 * The layout decides which actions show, and the workbench's state decides which are enabled.
 * Clicks go back to the page store, or to the workbench for stopping, and the header redraws from
 * the stores; it keeps no state of its own.
 */
import { ConversationHeader, useStore, WorkspaceTabButton, WorkspaceTabStrip } from '../../base/index.ts'
import { ConversationSearch } from '../../remote/index.ts'
import type { TimelineScroll } from '../../timeline/index.ts'
import { Button, Icon, IconButton } from '../../ui/index.ts'
import { jumpToMessage } from '../conversation/use-conversation-scroll.ts'
import { selectProject, selectRunning, selectSession } from '../workbench/selectors.ts'
import type { WorkbenchState } from '../workbench/workbench-store.ts'
import { isConversationVisible, isWide, showsLocalSession } from './workspace-layout.ts'
import type { WorkspaceStore } from './workspace-store.ts'

export function WorkspaceHeader({ page, scroll }: { page: WorkspaceStore; scroll: TimelineScroll }) {
  const { workbench } = page
  const tab = useStore(page, state => state.tab)
  const isShown = useStore(page, showsLocalSession)
  const { title, hasProject, sessionId, canShare, onlyChildrenRun } = useStore(workbench, selectHeader)
  // Sharing and searching concern the visible conversation, so both go away when it is folded,
  // hidden by a narrow page, or replaced by the project manager or a cloud session.
  const showsConversation = useStore(page, isConversationVisible)
  // For files and web the same button opens and closes: clicked while open, it returns to the
  // chat. Files need a project and web needs a session, while chat and apps can be chosen without
  // either.
  const showsFiles = tab === 'files'
  const showsWeb = tab === 'web'

  return (
    <ConversationHeader title={title} active={isShown}>
      {showsConversation && (
        <IconButton
          icon="Share2"
          label="分享对话"
          disabled={!canShare}
          onClick={() => sessionId && page.share({ sessionId })}
        />
      )}
      {showsConversation && <ConversationSearch sessionId={sessionId} onJump={id => jumpToMessage(page, scroll, id)} />}
      {sessionId && onlyChildrenRun && (
        <Button onClick={() => workbench.execute({ kind: 'stop', sessionId })}>停止全部</Button>
      )}
      {tab === 'apps' && <ConversationToggle page={page} />}
      <WorkspaceTabStrip>
        <WorkspaceTabButton isOpen={tab === 'chat'} onClick={() => page.selectTab('chat')}>
          对话
        </WorkspaceTabButton>
        <WorkspaceTabButton
          closes
          isOpen={showsFiles}
          title={showsFiles ? '收起文件区' : '展开项目文件'}
          disabled={!hasProject}
          onClick={() => page.selectTab(showsFiles ? 'chat' : 'files')}
        >
          文件
        </WorkspaceTabButton>
        <WorkspaceTabButton
          closes
          isOpen={showsWeb}
          title={showsWeb ? '收起网页' : '展开网页'}
          disabled={!sessionId}
          onClick={() => page.selectTab(showsWeb ? 'chat' : 'web')}
        >
          网页
        </WorkspaceTabButton>
        <WorkspaceTabButton isOpen={tab === 'apps'} onClick={() => page.selectTab('apps')}>
          应用
        </WorkspaceTabButton>
      </WorkspaceTabStrip>
    </ConversationHeader>
  )
}

/**
 * Switches the wish to have the conversation beside the apps, which isn't the same as its being
 * visible. On a narrow page the wish can be on while there is no room; it is kept, and takes
 * effect once the page is wide enough. The button then shows only its icon, with the label left to
 * assistive technology.
 */
function ConversationToggle({ page }: { page: WorkspaceStore }) {
  const { shown, wide } = useStore(page, state => ({ shown: state.showConversation, wide: isWide(state) }))
  const label = shown ? '隐藏对话' : '显示对话'
  return (
    <Button
      variant="ghost"
      aria-label={label}
      aria-pressed={shown}
      aria-controls="vrd-task-conversation"
      title={wide ? undefined : '窗口加宽后自动恢复双栏；当前可通过“对话”切换阅读'}
      onClick={() => page.setShowConversation(!shown)}
    >
      <Icon name="MessageCircle" size={14} />
      {wide && label}
    </Button>
  )
}

/**
 * An empty session name falls through to the project's name, and without a project to the fixed
 * text. Sharing needs a thread and no running turn. The button that stops everything appears only
 * when children run while the session itself doesn't.
 */
function selectHeader(state: WorkbenchState) {
  const project = selectProject(state)
  return {
    title: selectSession(state)?.name || project?.name || '开始本地研究',
    hasProject: project !== undefined,
    sessionId: state.view?.sessionId,
    canShare: Boolean(state.view?.state?.threadId) && !selectRunning(state),
    onlyChildrenRun: state.view?.agentTree?.treeStatus === 'children_running' && !selectRunning(state),
  }
}
