/*
 * Builds the fields that choose a computer, a project on it and a session in that project, and
 * those that let a plan start a cloud computer. The three choices depend on each other in that
 * order, so a change higher up clears what was chosen below. The callers pass a `change` that says
 * where the place is stored, which lets the execution target and the source of a condition share
 * the same fields.
 */
import {
  type CloudPlanConfig,
  findPlanTarget,
  isSameSession,
  newSessionPolicy,
  type PlanExecutionTarget,
  type PlanTarget,
  planTargetKey,
  planTargetLabel,
} from '../../../common/plans/index.ts'
import { type ConfigPatch, choice, type EditorField, when } from './field-kinds.ts'

type Place = PlanExecutionTarget | null

/** A computer and one of its projects, being chosen among `computers`. */
export interface PlaceChoice {
  place: Place
  computers: readonly PlanTarget[]
}

/**
 * Policy and consent are reset together, so that no consent outlives the automatic start it was
 * given for.
 */
export const manualStart = { cloud_start_policy: 'manual', billing_consent: null } as const

export function computerField(label: string, { place, computers }: PlaceChoice, change: (place: Place) => ConfigPatch) {
  return choice({
    label,
    value: place ? planTargetKey(place) : '',
    choices: [['', '选择电脑'], ...computers.map(it => [planTargetKey(it), planTargetLabel(it, computers)] as const)],
    required: true,
    wide: true,
    change(key) {
      // The select deals in string keys, so the computer is looked up again by its key. The empty
      // choice matches none and gives null. A project belongs to one computer, hence the empty
      // `project_id` for a new one.
      const computer = computers.find(it => planTargetKey(it) === key)
      return change(computer ? { kind: computer.kind, target_id: computer.id, project_id: '' } : null)
    },
  })
}

export function projectField(label: string, { place, computers }: PlaceChoice, change: (place: Place) => ConfigPatch) {
  // Without a place, or with a computer that is not found, there are no projects and only the
  // empty choice is left.
  const projects = findPlanTarget(computers, place)?.projects.filter(({ archived }) => !archived) ?? []
  return choice({
    label,
    value: place?.project_id ?? '',
    choices: [['', '选择项目'], ...projects.map(({ id, name }) => [id, name || id] as const)],
    required: true,
    // With no computer chosen the place stays null, as a project alone makes no place.
    change: project_id => change(place && { ...place, project_id }),
  })
}

export function sessionField(
  label: string,
  { place, computers, sessionId }: PlaceChoice & { sessionId: string | null },
  change: (sessionId: string | null) => ConfigPatch,
) {
  const all = findPlanTarget(computers, place)?.sessions ?? []
  // Sessions are listed per computer, so they are narrowed to the chosen project here. Archived
  // ones are not offered.
  const sessions = all.filter(({ project_id, archived }) => project_id === place?.project_id && !archived)
  const chosen = sessions.find(session => isSameSession(session, sessionId))
  // A session that matches by `isSameSession` supplies its own id, so that the value equals one of
  // the choices. If none matches, the stored id is kept as the value and not silently replaced by
  // the empty choice.
  return choice({
    label,
    value: chosen?.id ?? sessionId ?? '',
    choices: [['', '选择会话'], ...sessions.map(({ id, title }) => [id, title || id] as const)],
    required: true,
    change: id => change(id || null),
  })
}

export function executionFields(config: CloudPlanConfig, computers: readonly PlanTarget[]): EditorField[] {
  const { mode, session_id: sessionId } = config.session_policy
  const isWindow = config.schedule.mode === 'window'
  const chosen = { place: config.execution_target, computers }
  // A session belongs to its project, so moving elsewhere starts over with the default policy for
  // the schedule's mode. A change of computer also withdraws the consent; a change of project on
  // the same computer leaves it.
  const moveTo = (place: Place) => ({ execution_target: place, session_policy: newSessionPolicy(config.schedule.mode) })
  return [
    computerField('执行电脑', chosen, place => ({ ...moveTo(place), ...manualStart })),
    projectField('项目', chosen, moveTo),
    choice({
      label: '会话',
      value: mode,
      choices: [
        ['new_per_occurrence', '每次新建会话'],
        ['existing', '在已有会话继续'],
        ...when(isWindow, ['new_per_window', '每个窗口新建会话'] as const),
      ],
      disabled: isWindow,
      // Any session chosen before is dropped. With `existing` the id stays null until the next
      // field is filled in.
      change: mode => ({ session_policy: { mode, session_id: null } }),
    }),
    ...when(
      mode === 'existing',
      sessionField('选择已有会话', { ...chosen, sessionId }, session_id => ({ session_policy: { mode, session_id } })),
    ),
  ]
}

export function cloudStartFields(config: CloudPlanConfig, computer: PlanTarget | undefined): EditorField[] {
  const isAutomatic = config.cloud_start_policy === 'automatic'
  const billing = computer?.billing
  return [
    ...when<EditorField>(
      computer?.kind === 'cloud_computer',
      {
        kind: 'flag',
        label: '允许计划自动启动这台云电脑',
        value: isAutomatic,
        disabled: !billing,
        change(isAllowed) {
          // Without billing terms there is nothing to consent to, so the start stays manual.
          // Otherwise the consent records the versions on show, for example `r1` and 3, but not
          // their label.
          if (!isAllowed || !billing) return manualStart
          const { billing_rules_version, tariff_version } = billing
          return { cloud_start_policy: 'automatic', billing_consent: { billing_rules_version, tariff_version } }
        },
      },
      { kind: 'hint', label: billing?.label || '当前电脑暂无可确认的计费规则，请手动启动。' },
    ),
    ...when<EditorField>(isAutomatic, {
      kind: 'flag',
      label: '执行或窗口结束后停止本计划启动的电脑',
      value: config.stop_after_run,
      // This flag depends on the policy alone, so it appears as soon as automatic start is
      // allowed.
      change: stop_after_run => ({ stop_after_run }),
    }),
  ]
}
