import { type CloudPlanConfig, type CloudPlanRun, planStateLabel } from '../../../common/plans/index.ts'

export type PlanAction = 'pause' | 'activate' | 'complete' | 'reopen' | 'archive' | 'delete' | 'confirm'

/** What can be done with a plan in its state. `run` starts it at once. */
export function offeredActions({ type, status, schedule }: CloudPlanConfig) {
  const isActive = status === 'active'
  const isOpen = status !== 'archived' && status !== 'done'
  const actions = [
    { action: 'pause', label: '暂停', isOffered: isActive },
    { action: 'activate', label: '启用', isOffered: isOpen && !isActive },
    { action: 'complete', label: '标记完成', isOffered: type === 'human' && isOpen },
    { action: 'reopen', label: '重新打开', isOffered: type === 'human' && status === 'done' },
    { action: 'run', label: '立即执行', isOffered: type === 'agent' && isActive },
    {
      action: 'confirm',
      label: '确认条件已满足',
      isOffered: isActive && schedule.condition?.predicate === 'confirmed',
    },
  ] as const
  return actions.filter(({ isOffered }) => isOffered)
}

/** The result's status says more than the run's state, where it has a label. */
export function outcomeLabel({ latest_result, state }: CloudPlanRun): string {
  return planStateLabel(latest_result?.status ?? '', planStateLabel(state))
}
