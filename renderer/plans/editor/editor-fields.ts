/*
 * Turns a plan into the ordered list of fields that edit it. The list is derived from the plan
 * alone, together with the known computers, and holds no state. Each field brings its value and a
 * `change` that answers with a patch, so after a patch is applied the list has to be computed
 * again. Choosing a type or trigger thereby decides which fields follow.
 */
import {
  type CloudPlanConfig,
  dedupeRunTargets,
  findPlanTarget,
  newSessionPolicy,
  type PlanTarget,
  planPermissionLabels,
  planStateLabel,
} from '../../../common/plans/index.ts'
import { choice, type EditorField, when } from './field-kinds.ts'
import { cloudStartFields, executionFields, manualStart } from './place-fields.ts'
import { conditionFields, scheduleFields } from './schedule-fields.ts'

/** The fields that the editor shows for this plan, in their order. */
export function editorFields(config: CloudPlanConfig, targets: readonly PlanTarget[]): EditorField[] {
  const { execution_target, schedule, associations } = config
  const computers = dedupeRunTargets(targets, [execution_target, schedule.condition?.source])
  const isForAgent = config.type === 'agent'
  // A to-do passes no computer to the cloud fields, so the permission to start one is not shown.
  // `when` yields an empty list for a false condition, and spreading it adds nothing.
  return [
    ...headFields(config),
    ...when(isForAgent, ...executionFields(config, computers), ...conductFields(config)),
    ...scheduleFields(config),
    ...conditionFields(config, computers),
    ...when(isForAgent, ...limitFields(config)),
    ...cloudStartFields(config, isForAgent ? findPlanTarget(computers, execution_target) : undefined),
    { kind: 'associations', label: `关联资源（${associations.length}）` },
    statusField(config),
  ]
}

function headFields({ title, type, note, schedule }: CloudPlanConfig): EditorField[] {
  // What a plan has to give up on becoming a to-do: its computer, session, consent and condition,
  // for which a to-do shows no fields. Date, time and time zone survive through the spread
  // schedule.
  const asToDo = {
    execution_target: null,
    session_policy: newSessionPolicy('point'),
    ...manualStart,
    stop_after_run: false,
    schedule: { ...schedule, mode: 'point', trigger: 'time', condition: null },
  } as const
  return [
    {
      kind: 'text',
      label: '名称',
      value: title,
      maxLength: 100,
      required: true,
      wide: true,
      isFirst: true,
      change: title => ({ title }),
    },
    choice({
      label: '类型',
      value: type,
      choices: [
        ['human', '个人待办'],
        ['agent', '智能体计划'],
      ],
      wide: true,
      // Only the way to a to-do resets anything. Turning a to-do into an agent plan changes the
      // type alone, and the fields that then appear start from what the plan holds.
      change: type => (type === 'human' ? { type, ...asToDo } : { type }),
    }),
    {
      kind: 'note',
      label: '计划事项',
      value: note,
      maxLength: 10_000,
      placeholder: '要完成什么，有哪些要求…',
      wide: true,
      change: note => ({ note }),
    },
  ]
}

/**
 * `Object.entries` types its keys as plain strings. The cast restores the permission type, which
 * `choice` needs to tie `change` to the values.
 */
function conductFields({ permission, effort }: CloudPlanConfig): EditorField[] {
  return [
    choice({
      label: '权限',
      value: permission,
      choices: Object.entries(planPermissionLabels) as [typeof permission, string][],
      change: permission => ({ permission }),
    }),
    choice({
      label: '思考强度',
      value: effort,
      choices: [
        ['low', '低'],
        ['medium', '中'],
        ['high', '高'],
      ],
      change: effort => ({ effort }),
    }),
    { kind: 'hint', label: '本地电脑需要 VRD 运行并开启多端互联。权限审批或网页登录会显示“等待你处理”。' },
  ]
}

function limitFields({ schedule, max_run_minutes, result_required }: CloudPlanConfig): EditorField[] {
  return [
    {
      kind: 'minutes',
      label: '等待电脑（分钟）',
      value: schedule.max_wait_minutes,
      // A patch replaces `schedule` as a whole, so the other settings must be spread in or they
      // would be lost.
      change: max_wait_minutes => ({ schedule: { ...schedule, max_wait_minutes } }),
    },
    {
      kind: 'minutes',
      label: '单次最长执行（分钟）',
      value: max_run_minutes,
      change: max_run_minutes => ({ max_run_minutes }),
    },
    {
      kind: 'flag',
      label: '完成后必须有结果摘要',
      value: result_required,
      change: result_required => ({ result_required }),
    },
  ]
}

function statusField({ status }: CloudPlanConfig): EditorField {
  // A closed status is offered only while the plan has it, so that the select can show it. With
  // `done` there are four choices; once `active` is chosen, three remain and `done` can't be
  // picked again.
  const isClosed = status === 'done' || status === 'archived'
  return choice({
    label: '保存状态',
    value: status,
    choices: [
      ['draft', '草稿'],
      ['active', '启用计划'],
      ['paused', '暂停'],
      ...when(isClosed, [status, planStateLabel(status)] as const),
    ],
    wide: true,
    change: status => ({ status }),
  })
}
