import { useRef } from 'react'
import { useStore } from '../../base/index.ts'
import { EmptyState } from '../../ui/index.ts'
import { isConversationVisible } from '../page/workspace-layout.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { selectProject, selectSessionId } from '../workbench/selectors.ts'
import type { WorkbenchState } from '../workbench/workbench-store.ts'
import { ComposerHost } from './composer-host.tsx'
import { ConversationNotices } from './conversation-notices.tsx'
import { SessionTurns } from './session-turns.tsx'
import { useSeenMark } from './use-seen-mark.ts'
import './conversation.css'

export function ConversationView({ page }: { page: WorkspaceStore }) {
  const { workbench } = page
  const visible = useStore(page, isConversationVisible)
  const screen = useStore(workbench, selectScreen)
  const sessionId = useStore(workbench, selectSessionId)
  const viewport = useRef<HTMLDivElement>(null)
  useSeenMark(page, visible)

  return (
    <div id="vrd-task-conversation" className="vrd-pane vrd-chat-workspace" hidden={!visible}>
      <div ref={viewport} className="vrd-message-scroll">
        <div className="vrd-timeline">
          {screen === 'start' && (
            <EmptyState icon="FolderOpen" heading="在本地项目中开始">
              <p>选择一个文件夹，Virelo 将在该目录中协助你。</p>
            </EmptyState>
          )}
          {screen === 'project' && <p className="vrd-conversation-hint">选择会话，或新建一个会话。</p>}
          {sessionId && <SessionTurns key={sessionId} page={page} sessionId={sessionId} />}
          {sessionId && <ConversationNotices workbench={workbench} />}
        </div>
      </div>
      <ComposerHost page={page} onFollow={() => viewport.current?.scrollTo(0, viewport.current.scrollHeight)} />
    </div>
  )
}

function selectScreen(state: WorkbenchState): 'loading' | 'start' | 'project' | 'session' {
  if (!state.view) return 'loading'
  if (state.view.sessionId) return 'session'
  return selectProject(state) ? 'project' : 'start'
}
