/*
 * Draws a plan as a list of steps, and wraps that same list in a hover menu for the plan in
 * progress. The menu marks its list as live, which is what lets a step appear under way; elsewhere
 * the list stands still.
 */
import type { PlanUpdateRecord } from '../../../common/conversation/index.ts'
import { FloatingMenu, Icon } from '../../ui/index.ts'
import './outcome.css'

/**
 * Looked up by step status without a fallback, so each status a step can have needs an entry here.
 */
const stepStates = {
  completed: { icon: 'CircleCheck', tone: 'success', label: '已完成' },
  in_progress: { icon: 'LoaderCircle', tone: 'muted', label: '进行中' },
  pending: { icon: 'Circle', tone: 'muted', label: '待开始' },
  unknown: { icon: 'CircleHelp', tone: 'muted', label: '未确认' },
} as const

interface PlanStepsProps {
  value: PlanUpdateRecord
  /** In a turn that has ended, no step is under way any more, whatever the agent said last. */
  live?: boolean
}

export function PlanSteps({ value: { plan, explanation, invalid }, live = false }: PlanStepsProps) {
  // Without `live`, a step in progress loses its spin, its brand tone and `aria-current`, but
  // keeps its label and `data-status`.
  const isCurrent = (status: string) => live && status === 'in_progress'
  return (
    <div className="vrd-native-plan">
      {invalid && <p role="status">计划数据不完整</p>}
      {explanation && <p>{explanation}</p>}
      <ol>
        {plan.map(({ step, status }, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: Steps have nothing but their place.
          <li key={position} data-status={status} aria-current={isCurrent(status) ? 'step' : undefined}>
            <Icon
              name={stepStates[status].icon}
              tone={isCurrent(status) ? 'brand' : stepStates[status].tone}
              spin={isCurrent(status)}
            />
            <span>{step || '未提供步骤'}</span>
            <small className="vrd-plan-step-state">{stepStates[status].label}</small>
          </li>
        ))}
      </ol>
    </div>
  )
}

export function CurrentPlanPopover({ value }: { value: PlanUpdateRecord }) {
  const { plan } = value
  // An explanation alone doesn't bring up the menu.
  if (plan.length === 0) return null
  // Only completed steps count: one completed, one in progress and one pending read as 1/3.
  const done = plan.filter(({ status }) => status === 'completed').length
  const trigger = (
    <>
      <Icon name="ListChecks" size={14} />
      {`计划 ${done}/${plan.length}`}
    </>
  )
  return (
    <FloatingMenu
      label="当前计划"
      activation="hover"
      placement="above"
      className="vrd-plan-popover"
      triggerClass="vrd-plan-trigger"
      trigger={trigger}
    >
      <PlanSteps value={value} live />
    </FloatingMenu>
  )
}
