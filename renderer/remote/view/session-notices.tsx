/*
 * Shows up to two notices above the conversation: one error with the way out of it, and the state
 * of a computer that can't be reached. Both read the view's stores and hand their buttons' actions
 * back to them: operations are retried or confirmed, the view turns to another session, or a
 * computer start is requested and confirmed.
 */
import { useStore, windowNavigation } from '../../base/index.ts'
import { Button, Notice, NoticeFooter, RetryNotice } from '../../ui/index.ts'
import { type CloudSessionTarget, canBeStarted, cloudComputerStateLabels, cloudTargetKey } from '../client/index.ts'
import type { OfSession } from '../conversation/cloud-item.tsx'
import { CloudStartTermsDialog } from '../new-project/start-terms-dialog.tsx'
import { isTaskSubmissionPath } from '../operations/pending-operation.ts'
import { pendingOperationTarget } from '../sending/operation-forms.ts'

/** What stands between the header and the conversation. */
export function SessionNotices(props: OfSession) {
  return (
    <>
      <ErrorLine {...props} />
      <ComputerLine {...props} />
    </>
  )
}

function ErrorLine({ view, open }: OfSession) {
  const { operations } = view
  const { phase, operation, error: operationError } = useStore(operations)
  const linkError = useStore(open, state => state.linkError)
  const loadError = useStore(open.refresh, ({ error, snapshot }) => error || snapshot?.error)
  const draftsError = useStore(view.drafts, state => state.error)
  // One error is shown at a time, the first that isn't empty. The operation's comes first and
  // hides a load or draft error until it is gone.
  const error = operationError || linkError || loadError || draftsError
  if (!error) return null

  // The operation is still being followed, so the button asks for the same one again instead of
  // making a new one.
  if (phase === 'following' && operation) {
    const retryLabel = isTaskSubmissionPath(operation) ? '核对发送进度' : '重试原操作'
    return (
      <RetryNotice data-flush="" retryLabel={retryLabel} onRetry={() => operations.retry()}>
        {error}
      </RetryNotice>
    )
  }

  /** It may lie in another project, and its files then take the place of those that are open. */
  async function leaveFor(target: CloudSessionTarget) {
    // Unsaved edits can register a guard. If the user declines, the view stays where it is.
    if (await windowNavigation.confirmLeaveGuards()) view.turnTo(target)
  }

  // Set only for an operation whose outcome is uncertain. If its session is `s1` and `s2` is open,
  // the button leads to `s1`; there the keys match and the confirming button takes its place. So
  // the user sees the session in question before the operation is released. Without a session id
  // there is nowhere to go, and confirming is offered at once.
  const doubted = phase === 'uncertain' && operation && pendingOperationTarget(operation)
  return (
    <Notice flush role="alert">
      <span>{error}</span>
      {doubted && (
        <NoticeFooter>
          {doubted.sessionId && cloudTargetKey(doubted) !== open.key ? (
            <Button size="sm" onClick={() => leaveFor(doubted)}>
              查看待确认的会话
            </Button>
          ) : (
            <Button size="sm" onClick={() => operations.confirmUncertain()}>
              已查看原会话，继续操作
            </Button>
          )}
        </NoticeFooter>
      )}
    </Notice>
  )
}

function ComputerLine({ view }: OfSession) {
  const { computerStart } = view
  const { computer, isReachable, busy } = useStore(view, ({ conditions: { computer, isReachable, busy } }) => ({
    computer,
    isReachable,
    busy,
  }))
  const { asking } = useStore(computerStart)
  // Also takes the terms dialog away as soon as the computer can be reached.
  if (!computer || isReachable) return null
  // A state without a label is shown by its raw name. Pressing start only makes a request; the
  // dialog appears while the store is asking, and the computer is started from there by
  // confirming.
  return (
    <>
      <Notice flush icon="Cloud">
        <span>云端电脑{cloudComputerStateLabels[computer.state] ?? computer.state}，项目和会话记录仍保留。</span>
        {canBeStarted(computer) && (
          <NoticeFooter>
            <Button size="sm" disabled={busy} onClick={() => computerStart.request(computer)}>
              启动电脑
            </Button>
          </NoticeFooter>
        )}
      </Notice>
      {asking && (
        <CloudStartTermsDialog
          busy={busy}
          onCancel={() => computerStart.cancel()}
          onStart={() => computerStart.confirm()}
        />
      )}
    </>
  )
}
