import type { RecoveryRecord } from '../../../common/conversation/index.ts'
import { isQuotaError } from '../../../common/turn-failures/index.ts'
import { ChargeFailureNote, ErrorReportNotice, useGuardedNavigate, useStore } from '../../base/index.ts'
import { Button } from '../../ui/index.ts'
import { selectSessionId } from '../workbench/selectors.ts'
import type { WorkbenchState, WorkbenchStore } from '../workbench/workbench-store.ts'

/** What went wrong in the current turn, below its last item. */
export function ConversationNotices({ workbench }: { workbench: WorkbenchStore }) {
  const issues = useStore(workbench, selectSubTaskIssues)
  const toolsNotice = useStore(workbench, ({ view }) => view?.state?.browserToolsNotice)
  const sessionId = useStore(workbench, selectSessionId)
  const failure = useStore(workbench, selectFailure)
  const navigate = useGuardedNavigate()

  return (
    <>
      {issues.length > 0 && (
        <p role="status" className="vrd-conversation-note">
          子任务汇总未完整：{issues.join('；')}
        </p>
      )}
      {toolsNotice && (
        // It speaks of this session, so dismissing it in another hides nothing here.
        <ErrorReportNotice key={sessionId} noticeKey={toolsNotice}>
          {toolsNotice}
        </ErrorReportNotice>
      )}
      {failure && (
        <ErrorReportNotice
          role="alert"
          noticeKey={failure.text}
          errorId={failure.errorId}
          reportContext={failure.context}
          details={failure.modelFailure && <ChargeFailureNote failure={failure.modelFailure} />}
        >
          {failure.text}
          {isQuotaError(failure.text) && (
            <Button size="sm" onClick={() => navigate('/billing')}>
              查看额度与账单
            </Button>
          )}
        </ErrorReportNotice>
      )}
    </>
  )
}

function selectSubTaskIssues({ view }: WorkbenchState): string[] {
  const summary = view?.agentTree?.summary
  // Every session that opens is in this state for a moment, and nothing is wrong with it.
  if (summary?.revision === 0 && summary.syncing) return []
  if (!summary?.turns?.length) return summary?.issues ?? []
  return summary.turns.find(({ rootTurnId }) => rootTurnId === view?.state?.turnId)?.issues ?? []
}

/** In these phases the recovery's banner tells the failure. */
const bannerPhases: (RecoveryRecord['phase'] | undefined)[] = ['waiting', 'checking', 'failed']

function selectFailure({ view }: WorkbenchState) {
  if (!view?.state?.error || bannerPhases.includes(view.state.recovery?.phase)) return undefined
  const { error: text, errorRecordId: errorId, modelFailure, turnId } = view.state
  // The queue shows its own errors, but has no way to the billing page.
  if (view.composer.items.some(({ error }) => error === text) && !isQuotaError(text)) return undefined
  const context = { conversationId: view.sessionId ?? undefined, turnId: turnId ?? undefined }
  return { text, errorId, modelFailure, context }
}
