/*
 * Decides whether a plan's configuration may be saved, and finds the projects and sessions it
 * points to. `checkConfig` asks little of drafts and to-dos; for an active agent plan it goes on
 * to the times, the condition, the place and the session, and throws a refusal at the first thing
 * wrong. Computers are looked up through the `findTarget` that the caller passes in. The two
 * lookups skip archived entries.
 */
import { isDeepStrictEqual } from 'node:util'
import type { Target } from '../hosts/targets.ts'
import { refusal } from '../refusals.ts'
import type { Place, PlanConfig, Schedule } from './plan-config.ts'
import { isOnCalendar, windowOf } from './schedule.ts'

type FindTarget = (place: Place) => Target | undefined

export const startsByItself = ({ type, status }: PlanConfig) => type === 'agent' && status === 'active'

/** A draft may be incomplete. What is to start by itself must say when, where and on what. */
export function checkConfig(config: PlanConfig, findTarget: FindTarget): void {
  if (!config.title.trim()) throw refusal('PLAN_INVALID', { message: '请填写计划名称。' })
  // Comes before the early return, so even a draft can't hold a day or zone that doesn't exist.
  // Missing dates pass.
  if (!isOnCalendar(config.schedule))
    throw refusal('PLAN_INVALID', { message: '日期或时区无效，时区应写作 Asia/Shanghai 这样的名称。' })
  if (!startsByItself(config)) return
  const { schedule, execution_target, session_policy } = config
  // The trigger `both` passes through this check and the next one.
  if (schedule.trigger !== 'event') checkTimes(schedule)
  if (schedule.trigger !== 'time') checkCondition(schedule, findTarget)
  const target = checkPlace(execution_target, findTarget)
  if (session_policy.mode === 'existing') checkSession(target, execution_target, session_policy.session_id)
}

/** Whether runs would go elsewhere, or with other rights. */
export function isRebinding(before: PlanConfig, after: PlanConfig): boolean {
  // Title, note and schedule are left out, so changing them is no rebinding. The comparison is by
  // content, not by object identity.
  const bindingOf = (it: PlanConfig) => [it.type, it.execution_target, it.session_policy, it.permission]
  return !isDeepStrictEqual(bindingOf(before), bindingOf(after))
}

export function hasProject({ projects }: Target, id: string): boolean {
  return projects.some(project => project.id === id && !project.archived)
}

/** A session that was empty when it was chosen has got another id with its first message. */
export function findSession({ sessions }: Target, projectId: string | undefined, id: string | null | undefined) {
  const isIt = (session: Target['sessions'][number]) => session.id === id || session.former_ids.some(it => it === id)
  return sessions.find(session => isIt(session) && session.project_id === projectId && !session.archived)
}

function checkTimes(schedule: Schedule): void {
  if (!schedule.start_date || !schedule.local_time)
    throw refusal('PLAN_INVALID', { message: '请填写执行的日期和时间。' })
  if (schedule.mode !== 'window') return
  if (schedule.repeat !== 'once')
    throw refusal('PLAN_INVALID', { message: '时间窗口不能重复，请为每个窗口各建一个计划。' })
  const window = windowOf(schedule)
  // An end equal to the start is refused too: 09:00 to 09:00 would leave no time in the window.
  if (!window || window.endAt <= window.startAt)
    throw refusal('PLAN_INVALID', { message: '时间窗口的结束必须晚于开始。' })
}

function checkCondition({ condition }: Schedule, findTarget: FindTarget): void {
  if (!condition) throw refusal('PLAN_INVALID', { message: '请选择触发条件。' })
  // A confirmation comes from a person, so its source, session and path may all be null.
  if (condition.predicate === 'confirmed') return
  checkSession(checkPlace(condition.source, findTarget), condition.source, condition.session_id)
  const path = condition.path?.trim() ?? ''
  // Refuses an empty path, a leading slash or backslash, a drive such as `C:`, and `..` as a whole
  // segment. `a/../b` is refused, while `a..b` and `./out/a.csv` pass.
  if (condition.predicate === 'artifact' && /^$|^[/\\]|^\w:|(^|[/\\])\.\.([/\\]|$)/.test(path)) {
    throw refusal('PLAN_INVALID', { message: '请填写项目内文件的相对路径。' })
  }
}

function checkPlace(place: Place | null, findTarget: FindTarget): Target {
  const target = place && findTarget(place)
  // A missing place, an unknown computer and an archived project all give the same refusal.
  if (!target || !hasProject(target, place.project_id)) throw refusal('PLAN_TARGET_UNAVAILABLE')
  if (!target.plans_v1) throw refusal('PLAN_EXECUTOR_UPGRADE_REQUIRED')
  return target
}

function checkSession(target: Target, place: Place | null, id: string | null): void {
  if (!findSession(target, place?.project_id, id)) throw refusal('PLAN_SESSION_UNAVAILABLE')
}
