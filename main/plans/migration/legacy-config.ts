/*
 * Converts a stored local plan into a cloud config in two steps. The first maps the fields and
 * falls back to a simpler schedule or condition where the original can't be carried over; the
 * second takes that config and clears the project or session that the given computer doesn't have.
 * Both append a remark to the note for what was lost, so the user can complete the plan before
 * enabling it.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import {
  type CloudPlanAssociation,
  type CloudPlanConfig,
  defaultCloudPlanConfig,
  isSameSession,
  type LocalPlan,
  newSessionPolicy,
  type PlanAssociation,
  type PlanTarget,
  sanitizeLocalPlan,
} from '../../../common/plans/index.ts'
import { matches } from '../../../lib/pure/records.ts'

/**
 * Each begins with a line break because it is appended directly to the note, where several can
 * follow one another.
 */
const remarks = {
  window: '\n[迁移待核对] 原时间窗口不完整，请重新设置。',
  condition: '\n[迁移待核对] 原条件按会话名称匹配，请重新选择明确的来源电脑、项目、会话与条件。',
  place: '\n[执行位置待补齐] 旧计划已自动保存到云端，启用前请选择电脑和项目。',
  session: '\n[执行会话待补齐] 原会话不可用，请重新选择。',
}

/** Always paused. What the cloud can't express is said in the note. */
export function legacyPlanToCloudConfig(stored: unknown, targetId: string): CloudPlanConfig {
  const plan = sanitizeLocalPlan(stored)
  if (!plan) throw new DesktopError('PLAN_LEGACY_INVALID', '旧计划格式异常，原始记录已保留。')
  const { title, type, sessionId, projectId } = plan
  const schedule = scheduleOf(plan)
  // A window plan gets a new session policy even if it names an existing session.
  const continues = schedule.mode === 'point' && plan.sessionTarget === 'existing' && sessionId
  // The modes differ when `scheduleOf` had to turn an incomplete window into a point, so the
  // difference decides on the remark.
  const windowRemark = schedule.mode === plan.scheduleMode ? '' : remarks.window
  // An event plan with 'confirmed' passes without a remark. Any other predicate, such as 'turn',
  // is replaced by 'confirmed' in the schedule, and the note says so.
  const conditionRemark = plan.trigger === 'time' || plan.predicate === 'confirmed' ? '' : remarks.condition
  return {
    ...defaultCloudPlanConfig(),
    title,
    type,
    status: 'paused',
    schedule,
    note: plan.note + windowRemark + conditionRemark,
    max_run_minutes: plan.duration,
    result_required: plan.resultRequired,
    session_policy: continues ? { mode: 'existing', session_id: sessionId } : newSessionPolicy(schedule.mode),
    execution_target: projectId ? { kind: 'desktop', target_id: targetId, project_id: projectId } : null,
    associations: plan.associations.map(associationOf),
  }
}

/** Takes out the project or session that `computer`, this one as the service knows it, doesn't have. */
export function withoutLostPlaces(config: CloudPlanConfig, computer: PlanTarget | undefined): CloudPlanConfig {
  const { execution_target, session_policy, schedule, note } = config
  const projectId = execution_target?.project_id
  // Used for both kinds of loss: without its project a plan can't continue the old session either,
  // so a lost project brings one remark, not two.
  const renewed = { ...config, session_policy: newSessionPolicy(schedule.mode) }
  // An archived project counts as lost. So does every project when `computer` is undefined.
  if (projectId && !computer?.projects.some(it => it.id === projectId && !it.archived)) {
    return { ...renewed, execution_target: null, note: note + remarks.place }
  }
  const session = computer?.sessions.find(it => isSameSession(it, session_policy.session_id))
  // The session must also belong to the plan's project; one found under a different project is
  // treated as unavailable.
  const hasSession = session && session.project_id === projectId && !session.archived
  return session_policy.session_id && !hasSession ? { ...renewed, note: note + remarks.session } : config
}

function scheduleOf(plan: LocalPlan): CloudPlanConfig['schedule'] {
  const { date, time, endDate = null, endTime = null, trigger, intervalMinutes = 5 } = plan
  // Holds the last string or a falsy value and is used just as a condition. With an end date but
  // no end time, the mode is 'point' and the plan's repeat stays, while the end date is still
  // copied.
  const isWindow = plan.scheduleMode === 'window' && date && time && endDate && endTime
  return {
    ...defaultCloudPlanConfig().schedule,
    trigger,
    start_date: date,
    local_time: time,
    end_date: endDate,
    end_time: endTime,
    mode: isWindow ? 'window' : 'point',
    repeat: isWindow ? 'once' : plan.repeat,
    interval_minutes: intervalMinutes,
    condition: trigger === 'time' ? null : { predicate: 'confirmed', source: null, session_id: null, path: null },
  }
}

function associationOf({
  id,
  kind,
  role,
  label,
  ref,
  versionId,
  contentDigest,
}: PlanAssociation): CloudPlanAssociation {
  // Optional fields are left out instead of being set to undefined. A digest must be exactly 64
  // lower-case hexadecimal digits, so 'md5' is dropped and the association itself stays.
  return {
    id,
    kind,
    role,
    label,
    ref,
    ...(versionId && { version_id: versionId }),
    ...(matches(contentDigest, /^[0-9a-f]{64}$/) && { content_digest: contentDigest }),
  }
}
