/*
 * Turns phases, billing states, stop codes and remaining seconds into the short Chinese texts of
 * the status display. The functions are pure and keep no state; billingNoteOf builds its notes
 * from the time and stop reason texts.
 */
import type { BrowserLease } from '../../../common/workbench/index.ts'
import type { CloudBillingSnapshot } from '../client/index.ts'

/** The overview carries the browser's whole record, of which its type names only what the sessions read. */
type Lease = Pick<BrowserLease, 'phase'> & { userHold?: boolean; resumePhase?: string }

const phaseLabels = { agent: '智能体操作中', pausing: '正在确认暂停', idle: '已结束' }

export function browserTaskPhaseLabel({ phase, userHold, resumePhase }: Lease): string {
  if (phase === 'human') return userHold ? '网页操作已暂停' : '需要你完成网页操作'
  // Once 'human' and 'resuming' are ruled out, the remaining phases are the keys of `phaseLabels`,
  // which the type check relies on.
  if (phase !== 'resuming') return phaseLabels[phase]
  if (resumePhase === 'waiting_dispatch') return '等待执行调度'
  return resumePhase === 'notifying' ? '正在通知智能体继续' : '正在安全地重新观察网页'
}

export function quotaTimeText(seconds: number | undefined): string {
  if (seconds === undefined || !Number.isFinite(seconds)) return '额度同步中'
  // Zero and negative values also end here. Without this, anything below a minute would give an
  // empty text.
  if (seconds < 60) return '不足 1 分钟'
  const hours = Math.floor(seconds / 3600)
  const minutes = Math.floor(seconds / 60) % 60
  // Zero parts are falsy and drop out: 3660 seconds give “1 小时 1 分钟”, 7200 just “2 小时”.
  return [hours && `${hours} 小时`, minutes && `${minutes} 分钟`].filter(Boolean).join(' ')
}

export function stopReasonText(code: string): string {
  if (code === 'CLOUD_SCHEDULED_SHUTDOWN') return '已到定时关机时间'
  if (/^CLOUD_(QUOTA|ADVANCE)_/.test(code)) return '额度不足'
  return code === 'CLOUD_BILLING_REVIEW_REQUIRED' ? '运行用量待核对' : '运行许可已结束'
}

/** Of a computer that hasn't stopped. */
export function billingNoteOf(computer: CloudBillingSnapshot['computers'][number]): string | undefined {
  // An advance or a review takes precedence over a stop reason, which is told only when neither
  // applies.
  const { billing_state, advance_remaining_seconds, stop_reason } = computer
  if (billing_state === 'advance') return `预支中 · 约剩 ${quotaTimeText(advance_remaining_seconds)}`
  if (billing_state === 'review') return '运行用量待核对'
  return stop_reason && `${stopReasonText(stop_reason)}，正在结束运行`
}

/** Empty while all is up to date. */
export function staleLineOf(localStale: boolean, cloudError: string, loaded: boolean): string {
  let what = cloudError
  // Stale local state replaces the cloud's own error text with a common one, since one line then
  // has to speak for both.
  if (localStale) what = cloudError ? '状态暂未更新' : '本地状态暂未更新'
  return what && `${what}，${loaded ? '显示上次结果' : '请稍后重试'}`
}
