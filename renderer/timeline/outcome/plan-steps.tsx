import type { PlanUpdateRecord } from '../../../common/conversation/index.ts'
import { FloatingMenu, Icon } from '../../ui/index.ts'
import './outcome.css'

const stepStates = {
  completed: { icon: 'CircleCheck', tone: 'success', label: '已完成' },
  in_progress: { icon: 'LoaderCircle', tone: 'brand', label: '进行中' },
  pending: { icon: 'Circle', tone: 'muted', label: '待开始' },
  unknown: { icon: 'CircleHelp', tone: 'muted', label: '未确认' },
} as const

export function PlanSteps({ value: { plan, explanation, invalid } }: { value: PlanUpdateRecord }) {
  return (
    <div className="vrd-native-plan">
      {invalid && <p role="status">计划数据不完整</p>}
      {explanation && <p>{explanation}</p>}
      <ol>
        {plan.map(({ step, status }, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: Steps have nothing but their place.
          <li key={position} data-status={status}>
            <Icon name={stepStates[status].icon} tone={stepStates[status].tone} />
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
  if (plan.length === 0) return null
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
      <PlanSteps value={value} />
    </FloatingMenu>
  )
}
