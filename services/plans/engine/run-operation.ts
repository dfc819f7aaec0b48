/*
 * Builds the operation that carries one run of a plan to a host. The plan's config gives the
 * settings, the run gives the place and the deadline, and taskText joins the message, in which the
 * associations get only the length that the task and the closing leave over. Nothing is stored or
 * sent here.
 */
import type { Operation } from '../../relay/host-operations.ts'
import type { PlanConfig } from '../config/plan-config.ts'
import type { Plan } from '../records/plan-store.ts'
import type { Run } from '../records/run-store.ts'
import { unixSeconds } from '../views.ts'

const longestText = 12_000

const roleNames = {
  execution: '执行位置说明',
  context: '上下文',
  input: '输入资料',
  watch: '观察目标',
  notification: '通知对象',
  result: '结果',
}

/**
 * Derived from the run's id alone, so building the operation again for the same run gives the same
 * id.
 */
export const runOperationId = ({ id }: Run) => `plan_${id}`

export function runOperation(plan: Plan, run: Run, sessionId: string | undefined): Operation {
  const { title, permission, effort, max_run_minutes, result_required } = plan.config
  return {
    operation_id: runOperationId(run),
    kind: 'plan.run',
    project_id: run.place.project_id,
    ...(sessionId ? { session_id: sessionId } : { name: title.trim() }),
    text: taskText(plan, run),
    permission,
    effort,
    plan_context: {
      plan_id: plan.id,
      execution_id: run.id,
      binding_revision: plan.bindingRevision,
      expires_at: unixSeconds(run.deadline),
      max_run_minutes,
      result_required,
    },
  }
}

function taskText({ id, config }: Plan, run: Run): string {
  const task = config.note.trim() || config.title
  const closing = `【计划执行上下文】计划 ${id}，本次执行 ${run.id}。完成全部工作后，使用 vrd_local_plan_record_result 回填最终结果摘要。`
  // The four line breaks stand for the two joins below. A task of 100 characters and a closing of
  // 90 leave 12,000 - 194 = 11,806.
  const associations = listAssociations(config, longestText - `${task}\n\n\n\n${closing}`.length)
  return [task, associations, closing].filter(Boolean).join('\n\n')
}

/** As many as fit. */
function listAssociations({ associations }: PlanConfig, room: number): string {
  const heading = '关联资源：'
  let list = heading
  for (const { role, label, ref } of associations) {
    const line = `\n- ${roleNames[role]}：${label}（${ref}）`
    // A line that doesn't fit is passed over, and a shorter one after it may still get in.
    if ((label || ref) && list.length + line.length <= room) list += line
  }
  return list === heading ? '' : list
}
