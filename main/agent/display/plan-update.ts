import type { PlanUpdateRecord } from '../../../common/conversation/index.ts'
import { fieldsOf, lookUp } from '../../../lib/pure/records.ts'
import { clipItemText, isNonBlank, listOf } from './item-text.ts'

const maxSteps = 100

const stepStatuses = {
  pending: 'pending',
  inProgress: 'in_progress',
  in_progress: 'in_progress',
  completed: 'completed',
} as const

/** From the parameters of `turn/plan/updated`. */
export function planUpdateInteraction(params: unknown): PlanUpdateRecord {
  const { plan: given, explanation } = fieldsOf(params)
  const plan = listOf(given).slice(0, maxSteps).map(stepOf)
  const isReliable =
    Array.isArray(given) &&
    given.length <= maxSteps &&
    plan.every(({ step, status }) => isNonBlank(step) && status !== 'unknown') &&
    plan.filter(({ status }) => status === 'in_progress').length <= 1
  return {
    plan,
    ...(typeof explanation === 'string' && { explanation: clipItemText(explanation, 4000) }),
    ...(!isReliable && { invalid: true }),
  }
}

function stepOf(entry: unknown): PlanUpdateRecord['plan'][number] {
  const { step, status } = fieldsOf(entry)
  return { step: clipItemText(step, 2000), status: lookUp(stepStatuses, status) ?? 'unknown' }
}
