/*
 * Narrows a list of plans to those that meet every choice of a filter, and tells which plans have
 * no fixed day.
 */
import { type CloudPlan, planTargetKey } from '../../../common/plans/index.ts'

export const noPlanFilter = { search: '', type: 'all', status: 'all', computer: 'all', project: 'all' }

/** `computer` is a `planTargetKey`. */
export type PlanFilter = typeof noPlanFilter

/**
 * `all` also admits a plan without a value, such as one without a target; a definite choice
 * doesn't.
 */
const admits = (choice: string, value: string | null | undefined) => choice === 'all' || choice === value

/**
 * For the status, `all` still leaves out archived plans. The search may run across the space
 * between title and note.
 */
export function filterPlans(plans: readonly CloudPlan[], filter: PlanFilter): CloudPlan[] {
  const search = filter.search.toLowerCase()
  return plans.filter(
    ({ config: { status, type, execution_target: target, title, note } }) =>
      (filter.status === 'all' ? status !== 'archived' : status === filter.status) &&
      admits(filter.type, type) &&
      admits(filter.computer, target && planTargetKey(target)) &&
      admits(filter.project, target?.project_id) &&
      `${title} ${note}`.toLowerCase().includes(search),
  )
}

/**
 * A plan that waits for an event counts as unscheduled even with a start date.
 */
export function isUnscheduled({ config: { schedule } }: CloudPlan): boolean {
  return !schedule.start_date || schedule.trigger === 'event'
}
