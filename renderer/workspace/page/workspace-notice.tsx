/*
 * Shows one notice above the local session, chosen from the workbench's state, the connection's
 * failure and whether the conversation is visible. A connection notice offers to connect again,
 * and a load notice opens the same session once more.
 */
import { ErrorReportNotice, useStore } from '../../base/index.ts'
import { Button } from '../../ui/index.ts'
import { pageNoticeOf } from './page-notice.ts'
import { isConversationVisible } from './workspace-layout.ts'
import type { WorkspaceStore } from './workspace-store.ts'

export function WorkspaceNotice({ page }: { page: WorkspaceStore }) {
  const { workbench } = page
  const { connection } = workbench
  const visible = useStore(page, isConversationVisible)
  const { failure, recovering } = useStore(connection)
  const { notice, sessionId, busy } = useStore(workbench, state => ({
    notice: pageNoticeOf(state, failure?.message, visible),
    sessionId: state.view?.sessionId ?? undefined,
    busy: state.busy,
  }))

  // Clears both places a notice can come from, whichever one is showing. Otherwise the message
  // left in the other could take its place.
  function dismiss() {
    workbench.setError('')
    connection.dismiss()
  }

  // Stays below the hooks, which React needs in the same order on every render.
  if (!notice) return null
  return (
    <ErrorReportNotice
      flush
      role="alert"
      noticeKey={notice.text}
      reportContext={{ conversationId: sessionId }}
      onDismiss={dismiss}
    >
      {notice.text}
      {notice.source === 'connection' && (
        <Button size="sm" disabled={busy || recovering} onClick={() => connection.retry()}>
          {recovering ? '正在连接…' : '重试连接'}
        </Button>
      )}
      {notice.source === 'load' && sessionId && (
        <Button size="sm" disabled={busy} onClick={() => workbench.execute({ kind: 'sessionOpen', id: sessionId })}>
          重试加载
        </Button>
      )}
    </ErrorReportNotice>
  )
}
