import { isActiveStatus, type SessionInteractions } from '../../../common/conversation/index.ts'
import { isHitlOpen } from '../../../common/questions/index.ts'
import type { ExecutionReceipt } from '../../../common/workbench/index.ts'
import { interruptRecord } from '../../agent/index.ts'
import { repairQueueAfterRestart } from '../queue/index.ts'
import { type DesktopState, setReceipt } from './desktop-state.ts'

/** Whatever was on its way when the state was last saved has an unknown outcome now. */
export function repairAfterRestart(data: DesktopState): void {
  for (const [id, receipt] of Object.entries(data.sessionExecutions ?? {})) setReceipt(data, id, repaired(receipt))
  for (const queue of Object.values(data.composers)) repairQueueAfterRestart(queue)
  for (const interactions of Object.values(data.interactions)) repairInteractions(interactions)
}

function repaired(receipt: ExecutionReceipt): ExecutionReceipt {
  const { cancelRequest, phase, turnId } = receipt
  // Its start was cut off. If there is a turn after all, the history tells; otherwise nothing else ever would.
  if (phase === 'starting' && !turnId) {
    return { ...receipt, phase: 'interrupted', freshness: 'stale', cancelRequest: undefined }
  }
  if (cancelRequest?.status === 'pending') {
    return { ...receipt, freshness: 'uncertain', cancelRequest: { ...cancelRequest, status: 'uncertain' } }
  }
  return isActiveStatus(phase) ? { ...receipt, freshness: 'stale' } : receipt
}

function repairInteractions({ hitl = {}, answers = {} }: SessionInteractions): void {
  for (const question of Object.values(hitl).filter(isHitlOpen)) interruptRecord(question)
  for (const answer of Object.values(answers).filter(({ status }) => status === 'sending')) {
    answer.status = 'uncertain'
    answer.error = '上次发送结果未确认，请核对历史。'
  }
}
